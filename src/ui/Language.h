// The language of the interface for what Qt writes: dates, numbers and the texts of its own dialogs.
#pragma once
#include <QLocale>

QLocale InterfaceLocale();
/// Gives Qt's own dialogs and menus their texts, now and after each change of language.
void StartToolkitTexts();
