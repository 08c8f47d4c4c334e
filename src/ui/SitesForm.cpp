/*
 * A list of named entries beside the fields of the chosen one, while the entries themselves are
 * kept behind Names, AddSite, DeleteSite, TakeSite, ShowSite and Rename. Choosing a row fills the
 * fields, and a change in them is taken over at once and shown in the list. Rows and names share
 * their indices, so after adding or deleting the list is filled again. `former_` holds the names
 * as they were at first, in the same order, from which Renamed tells what has changed.
 */
#include "ui/SitesForm.h"
#include "base/Errors.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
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
  // The buttons of the form share one name, so while one command waits or runs, the others do
  // nothing.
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
  // NameField must be set before Build, or the end of typing is never noticed here.
  if (const auto line = qobject_cast<QLineEdit *>(NameField))
    connect(line, &QLineEdit::editingFinished, this, &TSitesForm::NumberName);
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
  // Buttons added before Build stand to the left of this stretch, "BtnClose" to the right.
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
  // Add and Delete change `former_` in step with the names, so a different size means that the
  // names changed elsewhere. Then the comparison starts afresh.
  if (!former_ || former_->size() != Names().size()) former_ = Names(); // other programs may have added some
  list_->clear();
  for (const std::string &name : Names())
    list_->addItem(new QListWidgetItem(Icon(icon_), QString::fromStdString(name)));
  // After deleting row 2 of three, the last row, 1, is chosen; an empty list gives -1, which is no
  // row.
  list_->setCurrentRow(std::min(selected, list_->count() - 1));
  // If the row was and stays -1 no signal comes, so the fields are refreshed here by hand.
  Show();
}

void TSitesForm::Show() {
  // Filling the fields may set off their change signals; the flag keeps FieldChanged and
  // NumberName from taking that for typing.
  isShowing_ = true;
  for (QWidget *widget : {fields_, static_cast<QWidget *>(remove_)}) widget->setEnabled(Index() >= 0);
  ShowSite();
  isShowing_ = false;
}

// Shows the form until `store` gets through. EAbort brings the form back with what was entered; an
// ETovarelle is told and ends it; other exceptions go to the caller.
void TSitesForm::ShowUntilStored(const std::function<void()> &store) {
  for (;;) {
    ShowModal();
    // Closing needn't end the typing in the name field, so the last name is made unique here
    // before it is stored.
    NumberName();
    try {
      return store();
    } catch (const EAbort &) {
    } catch (const ETovarelle &error) {
      return ask_.Tell(error.what(), Picture::Error);
    }
  }
}

void TSitesForm::FieldChanged() {
  if (Index() < 0 || isShowing_) return;
  TakeSite();
  list_->currentItem()->setText(QString::fromStdString(Names()[static_cast<size_t>(Index())]));
}

void TSitesForm::NumberName() {
  const int index = Index();
  if (index < 0 || isShowing_) return;
  const std::vector<std::string> names = Names();
  const auto isTaken = [&](const std::string &name) {
    for (int i = 0; i < static_cast<int>(names.size()); ++i)
      if (i != index && EqualNoCase(names[static_cast<size_t>(i)], name)) return true;
    return false;
  };
  const std::string typed = names[static_cast<size_t>(index)];
  std::string name = typed;
  // The number is always put after the typed name: if "shop" and "Shop (1)" exist, "Shop" becomes
  // "Shop (2)". Case makes no difference.
  for (int number = 1; isTaken(name); ++number) name = typed + " (" + std::to_string(number) + ")";
  if (name == typed) return;
  Rename(index, name);
  list_->currentItem()->setText(QString::fromStdString(name));
  if (const auto line = qobject_cast<QLineEdit *>(NameField)) line->setText(QString::fromStdString(name));
}

// Pairs old and new names by index: from "A", "B" and an empty one to "A", "C", "D" only B to C is
// reported. The empty one stands for an added entry, which had no former name. FillList sees to it
// that both lists are equally long.
std::vector<std::pair<std::string, std::string>> TSitesForm::Renamed() const {
  std::vector<std::pair<std::string, std::string>> renamed;
  const std::vector<std::string> names = Names();
  for (size_t i = 0; former_ && i < former_->size(); ++i)
    if (!(*former_)[i].empty() && (*former_)[i] != names[i]) renamed.emplace_back((*former_)[i], names[i]);
  return renamed;
}

void TSitesForm::Add() {
  AddSite();
  // Keeps the sizes equal, so that FillList doesn't replace the former names and lose the
  // renamings so far.
  if (former_) former_->emplace_back();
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
  // The same index goes from both lists, so the entries behind it stay paired with their former
  // names. It must happen before FillList compares the sizes.
  if (former_) former_->erase(former_->begin() + index);
  // The same index now means the entry that followed the deleted one.
  FillList(index);
}
