/*
 * Shows the candidate columns beside four languages and lets one edit, language by language, the
 * words that tell each. words_ holds all four lists, while the text field holds just the one whose
 * index is shown_; KeepWords carries the text into words_ and ShowWords goes the other way, so
 * edits must be kept before another language is shown. Nothing reaches the disk before the form is
 * accepted: then done lets it close only if SaveRules succeeds, and SelectColLng hands the choice
 * to its caller.
 */
#include "recipients/windows/SelectAutoColLng.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "recipients/ColumnRules.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/TextEdit.h"
#include "workspace/Workspace.h"
#include <QComboBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>

namespace {

// The position is the language's number throughout: in words_, in the rows of both lists, in
// IfNotFound and in the conflict that SaveRules reports. Another order here would pair words with
// the wrong names.
constexpr const char *LanguageNames[] = {"qsUSBFrench", "qsUSBEnglish", "qsUSBGerman", "qsUSBSpanish"};

std::string LanguageName(int language) { return Loc(LanguageNames[language]); }

QLabel *NamedLabel(const char *name) {
  const auto label = new QLabel;
  label->setObjectName(name);
  label->setWordWrap(true);
  return label;
}

} // namespace

TSelectAutoColLng::TSelectAutoColLng(const std::vector<std::string> &captions, const TAutoLanguage &language,
                                     const std::string &rulesFile, const std::string &defaultFile)
    : TTradForm("SelectAutoColLng"), language_(language), rulesFile_(rulesFile), defaultFile_(defaultFile),
      words_(TLanguageRules::FromText(ReadFileIfExists(rulesFile).value_or("")).Words()), columns_(new QListWidget),
      languages_(new QListWidget), text_(new TTextEdit), notFound_(new QComboBox) {
  columns_->setObjectName("ColsList");
  languages_->setObjectName("LBLNG");
  text_->setObjectName("Words");
  notFound_->setObjectName("cbLngNotFound");
  for (const std::string &caption : captions) {
    columns_->addItem(QString::fromStdString(caption));
    // Case doesn't matter, so "Language" finds a column "LANGUAGE". When no caption matches, no
    // row is chosen here.
    if (!QString::fromStdString(caption).compare(QString::fromStdString(language.Column), Qt::CaseInsensitive))
      columns_->setCurrentRow(columns_->count() - 1);
  }
  for (int i = 0; i < 4; ++i) {
    languages_->addItem(QString::fromStdString(LanguageName(i)));
    notFound_->addItem(QString::fromStdString(LanguageName(i)));
  }
  notFound_->setCurrentIndex(language.IfNotFound >= 0 && language.IfNotFound < 4 ? language.IfNotFound : 0);

  const auto defaults = new QPushButton;
  defaults->setObjectName("BtnDefault");
  const auto buttons = new QDialogButtonBox;
  buttons->addButton("", QDialogButtonBox::AcceptRole)->setObjectName("Button1");
  buttons->addButton("", QDialogButtonBox::RejectRole)->setObjectName("BtnCancel");
  const auto grid = new QGridLayout(this);
  grid->setHorizontalSpacing(Space::Page);
  grid->setVerticalSpacing(Space::Near);
  grid->addWidget(NamedLabel("MsgLabel1"), 0, 0, 1, 3);
  grid->addWidget(NamedLabel("lblcolumns"), 1, 0);
  grid->addWidget(NamedLabel("lblRules"), 1, 1);
  grid->addWidget(NamedLabel("lblWords"), 1, 2);
  grid->addWidget(columns_, 2, 0);
  grid->addWidget(languages_, 2, 1);
  grid->addWidget(text_, 2, 2);
  grid->addWidget(NamedLabel("lblLngIfNotFnd"), 3, 0);
  grid->addWidget(notFound_, 4, 0);
  grid->addWidget(defaults, 4, 2, Qt::AlignRight);
  grid->addWidget(buttons, 5, 0, 1, 3);
  grid->setRowStretch(2, 1);
  for (int i = 0; i < 3; ++i) grid->setColumnStretch(i, 1);

  // When the signal comes, the list already stands on the new row, but shown_ still names the old
  // one; that is how the edited text gets to the right language before it is replaced.
  connect(languages_, &QListWidget::currentRowChanged, this, [this] {
    KeepWords();
    ShowWords();
  });
  connect(defaults, &QPushButton::clicked, this, [this] {
    // Replaces the words of all four languages, not only those on screen, and drops what was
    // typed, since KeepWords isn't called. The person's own file changes only on acceptance.
    words_ = TLanguageRules::FromText(ReadFileIfExists(defaultFile_).value_or("")).Words();
    ShowWords();
  });
  connect(buttons, &QDialogButtonBox::accepted, this, [this] { done(Modal::Ok); });
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  TradControls();
  ShowWords();
  languages_->setCurrentRow(0);
  columns_->setFocus();
  resize(720, 480);
}

TAutoLanguage TSelectAutoColLng::Language() const {
  // Starts from the value the form was given, so that only the column and the fallback can differ.
  // Column is empty when no row is current.
  TAutoLanguage language = language_;
  language.Column = columns_->currentItem() ? columns_->currentItem()->text().toStdString() : "";
  language.IfNotFound = notFound_->currentIndex();
  return language;
}

void TSelectAutoColLng::KeepWords() {
  // Unedited text is left alone, so words_ keeps its lines as they were read. Of edited text,
  // blank lines are dropped and the others are stored with their outer spaces.
  if (!text_->document()->isModified()) return;
  auto &words = words_[static_cast<size_t>(shown_)];
  words.clear();
  for (const QString &line : text_->toPlainText().split('\n'))
    if (!line.trimmed().isEmpty()) words.push_back(line.toStdString());
}

void TSelectAutoColLng::ShowWords() {
  shown_ = std::max(languages_->currentRow(), 0);
  QStringList lines;
  for (const std::string &word : words_[static_cast<size_t>(shown_)]) lines += QString::fromStdString(word);
  text_->setPlainText(lines.join('\n'));
  // The text now equals words_; clearing the flag keeps KeepWords from taking it for an edit.
  text_->document()->setModified(false);
}

bool TSelectAutoColLng::SaveRules() {
  // The language on screen may hold edits that no change of row has carried over yet.
  KeepWords();
  const TLanguageRules rules(words_);
  if (const auto conflict = rules.FindConflict(); !conflict.Word.empty()) {
    ModalMessage(LocFormat("qsSelectColLngWordError", conflict.Word, LanguageName(conflict.First),
                           LanguageName(conflict.Second)),
                 Loc("qsDialogCaptionAttention"), Picture::Error);
    return false;
  }
  try {
    WriteFile(rulesFile_, rules.Text());
  } catch (const EFileError &error) {
    ErrorMessage(error.what());
    return false;
  }
  return true;
}

void TSelectAutoColLng::done(int result) {
  // Cancelling passes without a check; a refused or failed save leaves the form open with the
  // edits in it.
  if (result != Modal::Ok || SaveRules()) TTradForm::done(result);
}

int SelectColLng(TWorkspace &workspace, TAutoLanguage &language) {
  const TDataList &list = workspace.Campaign.Recipients;
  std::vector<std::string> captions;
  for (const int column : PlaceholderColumns(list))
    if (list.GetFieldContent(column) != ContentKind::Email) captions.push_back(list.getFieldCaption(column));
  if (captions.empty()) {
    ModalMessage(Loc("qsSelectColLngNoColumn"), Loc("qsDialogCaptionAttention"), Picture::Error);
    return Modal::None;
  }
  TSelectAutoColLng form(captions, language, workspace.Folders.ApplicationData() + "lngrules.dat",
                         AssetsFolder() + "Loc/lngrules.dat");
  const int result = form.ShowModal();
  if (result == Modal::Ok) language = form.Language();
  return result;
}
