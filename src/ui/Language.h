// The language of the interface for what Qt writes: dates, numbers and the texts of its own dialogs.
#pragma once
#include <QLocale>

QLocale InterfaceLocale();
/// Gives Qt's own dialogs and menus their texts. Called at start and on a change of language.
void LoadToolkitTexts();
