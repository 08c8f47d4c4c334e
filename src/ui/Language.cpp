#include "ui/Language.h"
#include "shared/Loc.h"
#include <QCoreApplication>
#include <QLibraryInfo>
#include <QTranslator>

namespace {
/// The interface calls English "us"; a user's own table has a code that Qt may not know.
QString ToolkitLanguage() {
  const auto code = QString::fromStdString(InterfaceLanguage()).toLower();
  return code == "us" ? "en" : code;
}

void LoadToolkitTexts() {
  static QTranslator *texts = nullptr;
  if (!texts) texts = new QTranslator(QCoreApplication::instance());
  QCoreApplication::removeTranslator(texts);
  if (texts->load("qtbase_" + ToolkitLanguage(), QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
    QCoreApplication::installTranslator(texts);
}
} // namespace

QLocale InterfaceLocale() {
  const auto language = ToolkitLanguage();
  return language == "en" ? QLocale(QLocale::English, QLocale::UnitedStates) : QLocale(language);
}

QString InterfaceDateFormat() {
  if (InterfaceLanguage() == "de") return "dd.MM.yyyy";
  return IsDayFirstLanguage() ? "dd/MM/yyyy" : "MM/dd/yyyy";
}

const QCollator &NameOrder() {
  static QCollator order(QLocale::c());
  if (const auto locale = InterfaceLocale(); order.locale() != locale) {
    order = QCollator(locale);
    order.setNumericMode(true);
    order.setCaseSensitivity(Qt::CaseInsensitive);
  }
  return order;
}

void StartToolkitTexts() {
  static const TLanguageObserver observer(LoadToolkitTexts);
  LoadToolkitTexts();
}
