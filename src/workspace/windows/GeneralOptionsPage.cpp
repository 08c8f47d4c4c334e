/*
 * Shows the language of the program and three further options, and stores them in Apply(). The
 * language goes to workspace_.Settings and sets newLanguage_, which HasNewLanguage() reports; the
 * others go through Options.Change(). Widgets are filled once, in the constructor, and nothing is
 * stored before Apply().
 */
#include "workspace/windows/GeneralOptionsPage.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "ui/Language.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QVBoxLayout>
#include <algorithm>
#include <cmath>

namespace {

/// Each language in its own words, so that people find theirs in any.
constexpr std::pair<const char *, const char *> InterfaceLanguages[] = {
    {"de", "Deutsch"}, {"us", "English"}, {"es", "Español"}, {"fr", "Français"}};

} // namespace

TGeneralOptionsPage::TGeneralOptionsPage(TWorkspace &workspace)
    : workspace_(workspace), language_(new QComboBox), destFirst_(new QCheckBox), shortGreetings_(new QCheckBox),
      hintPause_(new QDoubleSpinBox) {
  const auto languageLabel = new QLabel;
  languageLabel->setObjectName("LanguageLabel");
  languageLabel->setBuddy(language_);
  language_->setObjectName("Language");
  // The code travels as the data of the entry, so Apply() doesn't depend on the name that is
  // shown.
  for (const auto &[code, name] : InterfaceLanguages) language_->addItem(name, code);
  // Somebody's own table is none of these: it stays until one is chosen.
  language_->setCurrentIndex(language_->findData(QString::fromStdString(InterfaceLanguage())));
  destFirst_->setObjectName("DestFirst");
  destFirst_->setChecked(workspace.Options.DestFirst);
  shortGreetings_->setObjectName("UseShortGreeting");
  shortGreetings_->setChecked(workspace.Options.UseShortGreeting);
  const auto pauseLabel = new QLabel;
  pauseLabel->setObjectName("HintHidePauseLabel");
  pauseLabel->setBuddy(hintPause_);
  hintPause_->setObjectName("HintHidePause");
  hintPause_->setLocale(InterfaceLocale());
  hintPause_->setDecimals(1);
  hintPause_->setRange(0.5, 60);
  // The option counts in tenths: 25 shows as 2.5. The range is set before, so a stored 2 shows as
  // 0.5 and would be stored as 5.
  hintPause_->setValue(workspace.Options.HintHidePause / 10.0);

  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(2, 2, 2, 2);
  column->setSpacing(Space::Near);
  column->addWidget(languageLabel);
  column->addWidget(language_, 0, Qt::AlignLeft);
  column->addSpacing(Space::Row);
  column->addWidget(destFirst_);
  column->addWidget(shortGreetings_);
  column->addSpacing(Space::Row);
  column->addWidget(pauseLabel);
  column->addWidget(hintPause_, 0, Qt::AlignLeft);
  column->addStretch();
  (new TFormTexts(this, "GeneralOptionsPage"))->Fill();
}

void TGeneralOptionsPage::Apply() {
  // With no entry selected the data is empty, and the language settings stay as they are.
  const auto chosen = language_->currentData().toString().toStdString();
  if (!chosen.empty() && chosen != InterfaceLanguage()) {
    workspace_.Settings.Write("", "lng", UpperText(chosen));
    workspace_.Settings.Write("", "lngFile", "");
    newLanguage_ = true;
    // The pages that customers see are in the same one, unless the person has chosen another.
    const auto indexOf = [](std::string_view code) {
      // For a code that isn't in Languages, find() stops at the end and the index equals
      // Languages.size(), which the check below refuses for the chosen language.
      return static_cast<int>(std::ranges::find(Languages, code) - Languages.begin());
    };
    // A reference: the assignment below changes the program's settings directly.
    int &ofPages = workspace_.Program.Language.Mode;
    // Compares with the language used so far, so it relies on InterfaceLanguage() not yet giving
    // the chosen one after the writes above.
    if (ofPages == indexOf(InterfaceLanguage()) && indexOf(chosen) < static_cast<int>(Languages.size()))
      ofPages = indexOf(chosen);
  }
  workspace_.Options.Change(workspace_.Folders.ApplicationData(), [this](TOptions &options) {
    options.DestFirst = destFirst_->isChecked();
    options.UseShortGreeting = shortGreetings_->isChecked();
    // Back to whole tenths, the reverse of the constructor: 2.5 is stored as 25.
    options.HintHidePause = static_cast<int>(std::lround(hintPause_->value() * 10));
  });
}
