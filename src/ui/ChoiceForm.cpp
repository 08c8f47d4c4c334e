#include "ui/ChoiceForm.h"
#include "ui/Look.h"
#include <QButtonGroup>
#include <QComboBox>
#include <QRadioButton>
#include <QVBoxLayout>

TChoiceForm::TChoiceForm(const TChoiceQuestion &question, int buttons, const std::vector<std::string> &items)
    : TBoxForm("ChoiceForm", question.caption, question.picture), choices_(new QButtonGroup(this)) {
  SetText(question.text);
  const auto column = new QVBoxLayout;
  column->setSpacing(Space::Near);
  for (const auto &choice : question.choices) {
    const int index = int(choices_->buttons().size());
    const auto radio = new QRadioButton(QString::fromStdString(choice));
    radio->setObjectName("Choice" + QString::number(index));
    radio->setChecked(index == question.chosen);
    choices_->addButton(radio, index);
    column->addWidget(radio);
    if (index > 0 || items.empty()) continue;
    items_ = new QComboBox;
    items_->setObjectName("Items");
    items_->setAccessibleName(radio->text());
    for (const auto &item : items) items_->addItem(QString::fromStdString(item));
    items_->setEnabled(radio->isChecked());
    connect(radio, &QRadioButton::toggled, items_, &QWidget::setEnabled);
    column->addWidget(items_);
  }
  Content()->addLayout(column);
  SetButtons(buttons);
  SetDefault(Modal::Ok);
  if (const auto chosen = choices_->checkedButton()) chosen->setFocus();
}

std::optional<int> TChoiceForm::Run() {
  if (ShowModal() != Modal::Ok || choices_->checkedId() < 0) return {};
  return choices_->checkedId();
}

int TChoiceForm::ChosenItem() const { return items_ ? items_->currentIndex() : -1; }
