#include "ui/SitesForm.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>

TSitesForm::TSitesForm(const std::string &form, TAsk &ask, const char *icon)
    : TTradForm(form), ask_(ask), icon_(icon), list_(Named<QListWidget>("lbSites")), buttons_(new QHBoxLayout) {}

QPushButton *TSitesForm::AddButton(const char *name, std::function<void()> run) {
  const auto button = Named<QPushButton>(name);
  button->setAutoDefault(false);
  connect(button, &QPushButton::clicked, this, [this, run = std::move(run)] { PostOnce(this, "command", run); });
  buttons_->addWidget(button);
  return button;
}

void TSitesForm::AddRow(QFormLayout &form, const char *label, QWidget *field) {
  const auto text = Named<QLabel>(label);
  text->setBuddy(field);
  form.addRow(text, field);
}

void TSitesForm::Build(QWidget *fields, const char *addName, const char *deleteName) {
  fields_ = fields;
  list_->setMinimumWidth(200);
  connect(list_, &QListWidget::currentRowChanged, this, &TSitesForm::Show);
  const auto button = [this](const char *name, const char *icon, void (TSitesForm::*run)()) {
    const auto made = Named<QPushButton>(name);
    made->setIcon(Icon(icon));
    made->setAutoDefault(false);
    connect(made, &QPushButton::clicked, this,
            [this, run] { PostOnce(this, "command", [this, run] { (this->*run)(); }); });
    return made;
  };
  const auto row = new QHBoxLayout;
  row->addWidget(button(addName, "plus", &TSitesForm::Add));
  row->addWidget(remove_ = button(deleteName, "trash", &TSitesForm::Delete));
  const auto names = new QVBoxLayout;
  names->addWidget(list_, 1);
  names->addLayout(row);

  const auto middle = new QHBoxLayout;
  middle->setSpacing(Space::Group);
  middle->addLayout(names);
  middle->addWidget(fields, 1);
  buttons_->addStretch();
  AddButton("BtnClose", [this] { accept(); });
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Page);
  column->addLayout(middle);
  column->addLayout(buttons_);
  TradControls();
}

int TSitesForm::Index() const { return list_->currentRow(); }

void TSitesForm::FillList(int selected) {
  list_->clear();
  for (const std::string &name : Names())
    list_->addItem(new QListWidgetItem(Icon(icon_), QString::fromStdString(name)));
  list_->setCurrentRow(std::min(selected, list_->count() - 1));
  Show();
}

void TSitesForm::Show() {
  isShowing_ = true;
  for (QWidget *widget : {fields_, static_cast<QWidget *>(remove_)}) widget->setEnabled(Index() >= 0);
  ShowSite();
  isShowing_ = false;
}

void TSitesForm::FieldChanged() {
  if (Index() < 0 || isShowing_) return;
  TakeSite();
  list_->currentItem()->setText(QString::fromStdString(Names()[static_cast<size_t>(Index())]));
}

void TSitesForm::Add() {
  AddSite();
  FillList(static_cast<int>(Names().size()) - 1);
  NameField->setFocus();
  if (const auto line = qobject_cast<QLineEdit *>(NameField)) line->selectAll();
}

void TSitesForm::Delete() {
  const int index = Index();
  if (index < 0) return;
  const std::string name = Names()[static_cast<size_t>(index)];
  const TActQuestion question{.text = LocFormat("qsDeleteSiteFromManagerConfirmation", name),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsdestroy"},
                              .destroys = true};
  if (!AskAct(ask_, question)) return;
  DeleteSite(index);
  FillList(index);
}
