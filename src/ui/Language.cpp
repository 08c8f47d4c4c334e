/*
 * Turns the language of the interface into a locale, a date form, an order of names and
 * translators for Qt. The functions ask for the language at each call, so they follow a change by
 * themselves. The translators have to be told: an observer runs LoadToolkitTexts again.
 */
#include "ui/Language.h"
#include "shared/Loc.h"
#include "shared/ValueForms.h"
#include <QCoreApplication>
#include <QLibraryInfo>
#include <QTranslator>
#include <cstring>

namespace {
/// The interface calls English "us"; a user's own table has a code that Qt may not know.
QString ToolkitLanguage() {
  const std::string language = InterfaceLanguage();
  return QString::fromStdString(std::string(CommonLanguageCode(language)));
}

/// Keys as keyboards have them: in Spanish the toolkit spells them out.
class TSpanishKeys : public QTranslator {
public:
  using QTranslator::QTranslator;
  // Without a loaded file the base class would call itself empty, and Qt tells the widgets of no
  // new language when an empty translator is installed.
  bool isEmpty() const override { return false; }
  QString translate(const char *context, const char *source, const char *, int) const override {
    // A null string sends Qt on to the translator that was installed before this one.
    if (InterfaceLanguage() != "es" || std::strcmp(context, "QShortcut") != 0) return {};
    for (const auto &[name, key] : {std::pair("Ctrl", "Ctrl"), {"Del", "Supr"}, {"Ins", "Insert"}, {"Shift", "Mayús"}})
      if (std::strcmp(source, name) == 0) return key;
    return {};
  }
};

void LoadToolkitTexts() {
  static QTranslator *texts = nullptr, *keys = nullptr;
  if (!texts) {
    texts = new QTranslator(QCoreApplication::instance());
    keys = new TSpanishKeys(QCoreApplication::instance());
  }
  QCoreApplication::removeTranslator(keys);
  QCoreApplication::removeTranslator(texts);
  // When the file cannot be loaded, `texts` stays out and Qt shows its built-in English.
  if (texts->load("qtbase_" + ToolkitLanguage(), QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
    QCoreApplication::installTranslator(texts);
  QCoreApplication::installTranslator(keys); // asked first
}
} // namespace

QLocale InterfaceLocale() {
  const auto language = ToolkitLanguage();
  return language == "en" ? QLocale(QLocale::English, QLocale::UnitedStates) : QLocale(language);
}

QString InterfaceDateFormat() { return QString::fromStdString(std::string(ShortDateForm(LanguageOfValues()))); }

const QCollator &NameOrder() {
  static QCollator order(QLocale::c());
  // Made anew only when the locale differs. Callers hold a reference to this one object, so its
  // order can change under them.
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
