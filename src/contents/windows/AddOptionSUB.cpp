/*
 * Shows the fields of one rule and closes with OK only once they make up a whole rule. The
 * constructor fills them from the given rule, or from an empty one that seeks equality. What is
 * typed lives in `fields_` alone; the caller reads it by Rule() after the dialog was confirmed.
 */
#include "contents/windows/AddOptionSUB.h"
#include "contents/windows/NameBox.h"
#include "contents/windows/RuleFields.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

TFAddOptionSUB::TFAddOptionSUB(const TConditionalContents &contents, const std::string &reference,
                               const std::string &content, const TRegle *rule)
    : TTradForm("FAddOptionSUB"), fields_(new TRuleFields(contents)), isNew_(!rule) {
  const auto name = new TNameBox("chat-circle-text");
  name->setObjectName("pbReferenceName");
  name->Show({{QString::fromStdString(reference)}, {QString::fromStdString(content), TNameBox::Look::Muted}});
  const auto label = new QLabel;
  label->setObjectName("LabelChamps");
  label->setBuddy(fields_);
  const auto buttons = new QDialogButtonBox;
  buttons->addButton("", QDialogButtonBox::AcceptRole)->setObjectName("BOK");
  buttons->addButton("", QDialogButtonBox::RejectRole)->setObjectName("BAnnuler");
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Near);
  for (QWidget *widget : std::initializer_list<QWidget *>{name, label, fields_}) column->addWidget(widget);
  column->addSpacing(Space::Group);
  column->addWidget(buttons);
  // Goes to the override below, which can keep the dialog open.
  connect(buttons, &QDialogButtonBox::accepted, this, &TFAddOptionSUB::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  fields_->Show(rule ? *rule : TRegle{.Kind = SeekKind::Equal});
  fields_->FocusFirstEmpty();
  setMinimumWidth(560);
  TradControls();
  LanguageChanged();
}

void TFAddOptionSUB::LanguageChanged() {
  // `isNew_` is remembered because the pointer to the rule isn't kept after the constructor.
  setWindowTitle(QString::fromStdString(Loc(isNew_ ? "qsSUBAddRuleCaption" : "qsSUBEditRuleCaption")));
}

// Unfinished fields give an empty rule. After OK that can't happen, since accept() has checked
// them.
TRegle TFAddOptionSUB::Rule() const { return fields_->Rule().value_or(TRegle{}); }

// An unfinished rule brings a message and puts the cursor into the first gap.
void TFAddOptionSUB::accept() {
  if (fields_->Rule()) return TTradForm::accept();
  ModalMessage(Loc("qsUFSFillAllOptionFieldsMsg"), Loc("qsUFSFillAllOptionFieldsTitle"));
  fields_->FocusFirstEmpty();
}
