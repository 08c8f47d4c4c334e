#include "ui/ChoiceForm.h"
#include "ui/Look.h"
#include <QButtonGroup>
#include <QComboBox>
#include <QFontMetrics>
#include <QRadioButton>
#include <QVBoxLayout>

TChoiceForm::TChoiceForm(const TChoiceQuestion &question, int buttons, const std::vector<std::string> &items)
    : TBoxForm("ChoiceForm", question.caption, question.picture), choices_(new QButtonGroup(this)) {
  constexpr size_t mostButtons = 8; // more would leave the screen
  SetText(question.text);
  const auto column = new QVBoxLayout;
  column->setSpacing(Space::Near);
  Content()->addLayout(column);
  if (question.choices.size() > mostButtons && items.empty()) {
    column->addWidget(MakeList(question.choices));
    items_->setCurrentIndex(question.chosen);
  } else {
    AddButtons(*column, question, items);
  }
  SetButtons(buttons, "OkBut=qsContinue");
  SetDefault(Modal::Ok);
  if (const auto chosen = choices_->checkedButton()) chosen->setFocus();
  else if (items_) items_->setFocus();
}

/// Also the name of a table, which is as others have written it.
static QString Shown(const QString &choice, const QFontMetrics &font) {
  constexpr int widest = 640;
  return font.elidedText(choice.simplified(), Qt::ElideMiddle, widest);
}

QComboBox *TChoiceForm::MakeList(const std::vector<std::string> &items) {
  items_ = new QComboBox;
  items_->setObjectName("Items");
  for (const auto &item : items) items_->addItem(Shown(QString::fromStdString(item), fontMetrics()));
  return items_;
}

void TChoiceForm::AddButtons(QVBoxLayout &column, const TChoiceQuestion &question,
                             const std::vector<std::string> &items) {
  for (const auto &choice : question.choices) {
    const int index = int(choices_->buttons().size());
    const QString text = QString::fromStdString(choice);
    const auto radio = new QRadioButton(Shown(text, fontMetrics()).replace('&', "&&"));
    radio->setAccessibleName(text);
    radio->setObjectName("Choice" + QString::number(index));
    radio->setChecked(index == question.chosen);
    choices_->addButton(radio, index);
    column.addWidget(radio);
    if (index > 0 || items.empty()) continue;
    column.addWidget(MakeList(items));
    items_->setAccessibleName(text);
    items_->setEnabled(radio->isChecked());
    connect(radio, &QRadioButton::toggled, items_, &QWidget::setEnabled);
  }
}

std::optional<int> TChoiceForm::Run() {
  if (ShowModal() != Modal::Ok) return {};
  const int chosen = choices_->buttons().isEmpty() ? ChosenItem() : choices_->checkedId();
  return chosen < 0 ? std::nullopt : std::optional(chosen);
}

int TChoiceForm::ChosenItem() const { return items_ ? items_->currentIndex() : -1; }
