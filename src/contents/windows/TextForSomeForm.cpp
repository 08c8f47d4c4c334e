#include "contents/windows/TextForSomeForm.h"
#include "contents/windows/RuleFields.h"
#include "message/TextOfHtml.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include "ui/Look.h"
#include <QDialogButtonBox>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

/// Without the characters that the stored files need for themselves.
std::string TypedIn(const QPlainTextEdit &edit) {
  return Replace(Replace(edit.toPlainText().toStdString(), "¤", ""), "\x1F", "");
}

} // namespace

TTextForSomeForm::TTextForSomeForm(const TConditionalContents &contents, const std::string &html)
    : TTradForm("TextForSomeForm"), html_(html), plain_(Replace(TextOfContent(html), "\r\n", "\n")),
      who_(new TRuleFields(contents)), text_(new QPlainTextEdit), otherwise_(new QPlainTextEdit) {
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
  connect(text_, &QPlainTextEdit::textChanged, this, &TTextForSomeForm::Update);

  text_->setPlainText(QString::fromStdString(plain_));
  TRegle rule{.Field = contents.LikelyField(), .Kind = SeekKind::Equal};
  who_->Show(rule);
  who_->FocusFirstEmpty();
  Update();
}

void TTextForSomeForm::Update() {
  const auto rule = who_->Rule();
  ok_->setEnabled(rule && !rule->Value.empty() && !text_->toPlainText().trimmed().isEmpty());
}

TTextForSome TTextForSomeForm::Text() const {
  const std::string typed = TypedIn(*text_);
  return {who_->Rule().value_or(TRegle{}), typed == plain_ ? html_ : HtmlToText(typed),
          HtmlToText(TypedIn(*otherwise_))};
}
