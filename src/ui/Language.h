// The language of the interface for what Qt writes: dates, numbers and the texts of its own dialogs.
#pragma once
#include <QCollator>
#include <QLocale>

QLocale InterfaceLocale();
/// For fields that hold a date: "dd.MM.yyyy" in German.
QString InterfaceDateFormat();
/// The order of names in lists, by people's numbers: "Spring 2" before "Spring 10".
const QCollator &NameOrder();
/// Gives Qt's own dialogs and menus their texts, now and after each change of language.
void StartToolkitTexts();
