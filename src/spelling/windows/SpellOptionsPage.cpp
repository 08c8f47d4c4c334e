/*
 * Lets people change the spelling settings without touching the running checker at first. The
 * constructor copies the settings, the personal words and the corrections out of TSpelling and
 * builds the widgets over these copies. Each box writes to the copied settings as it is toggled,
 * and Remove takes entries out of the copied words. Apply hands both over, so a page dropped
 * without Apply leaves the checker as it was.
 */
#include "spelling/windows/SpellOptionsPage.h"
#include "shared/Loc.h"
#include "spelling/Spelling.h"
#include "ui/FormTexts.h"
#include "ui/Look.h"
#include <QApplication>
#include <QCheckBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QSignalBlocker>

TSpellOptionsPage::TSpellOptionsPage(TSpelling &spelling)
    : spelling_(spelling), settings_(spelling.Settings()), words_(spelling.Personal().Words()),
      corrections_(spelling.Personal().Corrections()), list_(new QListWidget), remove_(new QPushButton) {
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(2, 2, 2, 2);
  column->setSpacing(Space::Near);
  AddDictionaries(*column);
  column->addSpacing(Space::Row);
  // Binds a box to a field of settings_ by reference. The field is a member of the page, and the
  // connection ends with the page, so the reference stays valid as long as it can be used.
  const auto add = [&](const char *name, bool &value) {
    Add(name, value, *column, [&value](bool checked) { value = checked; });
  };
  add("LiveSpelling", settings_.LiveSpelling);
  add("RepeatedWords", settings_.Rules.RepeatedWords);
  add("InternetAddresses", settings_.Rules.InternetAddresses);
  add("Abbreviations", settings_.Rules.Abbreviations);
  add("LiveCorrection", settings_.LiveCorrection);
  add("TwoInitialCaps", settings_.TwoInitialCapitals);
  column->addSpacing(Space::Row);
  AddWords(*column);
  (new TFormTexts(this, "SpellOptionsPage"))->Fill();
}

QCheckBox *TSpellOptionsPage::Add(const char *name, bool checked, QBoxLayout &layout, std::function<void(bool)> set) {
  const auto box = new QCheckBox;
  box->setObjectName(name);
  // Set before the connection is made, so the starting value isn't reported as a change.
  box->setChecked(checked);
  layout.addWidget(box);
  if (set) connect(box, &QCheckBox::toggled, this, std::move(set));
  return box;
}

void TSpellOptionsPage::AddDictionaries(QVBoxLayout &column) {
  const auto label = new QLabel;
  label->setObjectName("DictionariesLabel");
  column.addWidget(label);
  const auto row = new QHBoxLayout;
  row->setSpacing(Space::Page);
  column.addLayout(row);
  bool isMissing = false;
  for (size_t i = 0; i < MainDictionaries.size(); ++i) {
    // No setter is passed, since the handler below needs the box itself to undo a refused change.
    const auto box = Add(MainDictionaries[i].Action, settings_.Dictionaries[i], *row, {});
    const bool isInstalled = TSpelling::IsInstalled(MainDictionaries[i]);
    // A dictionary that is chosen but not installed stays enabled, so that it can still be
    // switched off.
    box->setEnabled(isInstalled || settings_.Dictionaries[i]);
    isMissing |= !isInstalled;
    connect(box, &QCheckBox::toggled, this, [this, box, i] {
      if (settings_.Toggle(i)) return;
      QApplication::beep(); // the last one stays
      // Without the blocker, ticking the box again would emit toggled and run Toggle a second
      // time.
      const QSignalBlocker blocker(box);
      box->setChecked(true);
    });
  }
  row->addStretch();
  if (!isMissing) return;
  const auto hint = new QLabel;
  hint->setObjectName("MissingHint");
  hint->setWordWrap(true);
  hint->setForegroundRole(QPalette::PlaceholderText);
  column.addWidget(hint);
}

void TSpellOptionsPage::AddWords(QVBoxLayout &column) {
  const auto label = new QLabel;
  label->setObjectName("WordsLabel");
  label->setBuddy(list_);
  list_->setObjectName("Words");
  list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
  list_->setMinimumHeight(110);
  remove_->setObjectName("RemoveWords");
  remove_->setEnabled(false);
  column.addWidget(label);
  column.addWidget(list_, 1);
  column.addWidget(remove_, 0, Qt::AlignLeft);
  connect(list_, &QListWidget::itemSelectionChanged, this,
          [this] { remove_->setEnabled(!list_->selectedItems().empty()); });
  connect(remove_, &QPushButton::clicked, this, &TSpellOptionsPage::Remove);
  ShowWords();
}

/// Each entry knows its word; a correction is shown with what it becomes.
void TSpellOptionsPage::ShowWords() {
  list_->clear();
  const auto add = [this](const std::string &text, const std::string &word, bool isCorrection) {
    const auto item = new QListWidgetItem(QString::fromStdString(text), list_);
    item->setData(Qt::UserRole, QString::fromStdString(word));
    // The same word may stand both in words_ and in corrections_, so the item also tells which of
    // them it came from.
    item->setData(Qt::UserRole + 1, isCorrection);
  };
  for (const std::string &word : words_) add(word, word, false);
  // For "teh" corrected to "the" the line reads "teh → the", while the item keeps just "teh", the
  // key that Remove erases.
  for (const auto &[wrong, right] : corrections_) add(wrong + " → " + right, wrong, true);
}

void TSpellOptionsPage::Remove() {
  for (const QListWidgetItem *item : list_->selectedItems()) {
    const std::string word = item->data(Qt::UserRole).toString().toStdString();
    if (item->data(Qt::UserRole + 1).toBool()) corrections_.erase(word);
    else words_.erase(word);
  }
  // Waits until the loop is over, because clearing the list deletes the items that the loop still
  // points to.
  ShowWords();
}

void TSpellOptionsPage::Apply() {
  spelling_.SetPersonal(words_, corrections_);
  spelling_.ChangeSettings(settings_);
}
