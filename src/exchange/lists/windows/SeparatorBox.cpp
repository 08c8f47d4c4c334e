#include "exchange/lists/windows/SeparatorBox.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include <QComboBox>
#include <QHBoxLayout>
#include <QLineEdit>

TSeparatorBox::TSeparatorBox(const char *name, bool canBeNone) : list_(new QComboBox), other_(new QLineEdit) {
  list_->setObjectName(name);
  for (int code = canBeNone ? 0 : 1; code < SeparatorCount; ++code)
    list_->addItem(QString::fromStdString(Loc(NameOf(static_cast<SeparatorCode>(code)))), code);
  other_->setObjectName(QString(name) + "Other");
  other_->setFixedWidth(90);
  other_->setAccessibleName(list_->itemText(list_->count() - 1));
  const auto row = new QHBoxLayout(this);
  row->setContentsMargins(0, 0, 0, 0);
  row->setSpacing(Space::Near);
  row->addWidget(list_, 1);
  row->addWidget(other_);
  setFocusProxy(list_);
  connect(list_, &QComboBox::currentIndexChanged, this, &TSeparatorBox::Update);
  connect(list_, &QComboBox::activated, this, [this] {
    if (Value().Code == SeparatorCode::Other) return other_->setFocus();
    emit Changed();
  });
  connect(other_, &QLineEdit::editingFinished, this, &TSeparatorBox::Changed);
  Update();
}

void TSeparatorBox::Update() { other_->setVisible(Value().Code == SeparatorCode::Other); }

TSeparator TSeparatorBox::Value() const {
  return {static_cast<SeparatorCode>(list_->currentData().toInt()), other_->text().toStdString()};
}

void TSeparatorBox::SetValue(const TSeparator &value) {
  list_->setCurrentIndex(list_->findData(static_cast<int>(value.Code)));
  other_->setText(QString::fromStdString(value.Custom));
}
