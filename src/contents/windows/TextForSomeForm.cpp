/*
 * Asks in one dialog who reads a text, what they read and what the others read. The condition
 * comes from TRuleFields. Two copies of the chosen HTML are held: words_ follows each edit of the
 * first text box, while chosen_ stays as it was and serves as the pattern for the text of the
 * others. Update runs after each change and decides whether the dialog can be accepted.
 */
#include "contents/windows/TextForSomeForm.h"
#include "contents/windows/RuleFields.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include "ui/Look.h"
#include "ui/TextEdit.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QTextDocument>
#include <QVBoxLayout>

namespace {

/// The stored files need these characters for themselves.
void RefuseMarks(const QPlainTextEdit &edit) {
  // Each search begins at the top again and ends when no mark is left. A removal changes the
  // document, so the slots connected to it run in between.
  for (const char16_t mark : {u'\u00A4', u'\u001F'})
    for (QTextCursor found; !(found = edit.document()->find(QString(QChar(mark)))).isNull();) {
      QApplication::beep();
      found.removeSelectedText();
    }
}

} // namespace

TTextForSomeForm::TTextForSomeForm(const TConditionalContents &contents, const std::string &html, bool isMore)
    : TTradForm("TextForSomeForm"), words_(html), chosen_(html), who_(new TRuleFields(contents)), text_(new TTextEdit),
      otherwise_(new TTextEdit) {
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Near);
  const auto add = [&](const char *name, QWidget *field) {
    const auto label = new QLabel;
    label->setObjectName(name);
    label->setFont(Face(Type::Strong));
    label->setBuddy(field);
    column->addWidget(label);
    column->addWidget(field);
    column->addSpacing(Space::Near);
  };
  text_->setObjectName("EditText");
  otherwise_->setObjectName("EditOtherwise");
  for (QPlainTextEdit *edit : {text_, otherwise_}) {
    edit->setTabChangesFocus(true);
    edit->setMinimumHeight(edit->fontMetrics().lineSpacing() * 4);
  }
  add("LabelWho", who_);
  add("LabelText", text_);
  if (isMore) {
    const auto more = new QLabel;
    more->setObjectName("LabelMore");
    more->setWordWrap(true);
    // Adding the text box has already put its label in the column, so this lands between the two.
    column->insertWidget(column->indexOf(text_), more);
  }
  add("LabelOtherwise", otherwise_);
  const auto buttons = new QDialogButtonBox;
  ok_ = buttons->addButton("", QDialogButtonBox::AcceptRole);
  ok_->setObjectName("BOK");
  buttons->addButton("", QDialogButtonBox::RejectRole)->setObjectName("BAnnuler");
  column->addWidget(buttons);
  resize(600, 460);
  TradControls();
  connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  connect(who_, &TRuleFields::Edited, this, &TTextForSomeForm::Update);
  // Filled before the edits are connected, as words_ has this text already and would otherwise get
  // it a second time.
  text_->setPlainText(words_.Text());
  connect(text_->document(), &QTextDocument::contentsChange, this,
          [this](int at, int removed, int added) { words_.Change(at, removed, text_->toPlainText().mid(at, added)); });
  // Done after connecting, so that marks removed from the starting text are removed from words_
  // too.
  RefuseMarks(*text_);
  for (QPlainTextEdit *edit : {text_, otherwise_})
    connect(edit, &QPlainTextEdit::textChanged, this, [this, edit] {
      RefuseMarks(*edit);
      Update();
    });
  // With a likely column among the captions, column and comparison are filled and the focus goes
  // to the value.
  TRegle rule{.Field = contents.LikelyField(), .Kind = SeekKind::Equal};
  who_->Show(rule);
  who_->FocusFirstEmpty();
  Update();
}

// Needs a complete condition and something to read: a picture is enough, blanks alone are not. The
// text for the others may stay empty.
void TTextForSomeForm::Update() {
  ok_->setEnabled(who_->Rule() && (words_.HasPicture() || !text_->toPlainText().trimmed().isEmpty()));
}

bool TTextForSomeForm::IsReady() const { return ok_->isEnabled(); }

// Without a complete condition the rule is a default one, so ask IsReady first.
TTextForSome TTextForSomeForm::Text() const { return {who_->Rule().value_or(TRegle{}), words_.Html(), Otherwise()}; }

/// On the same button, with the same link and look. A picture isn't everybody's.
std::string TTextForSomeForm::Otherwise() const {
  // Empty means there is nothing for the others. Blanks count as text here, since nothing is
  // trimmed.
  const QString typed = otherwise_->toPlainText();
  return typed.isEmpty() ? "" : chosen_.Instead(typed);
}
