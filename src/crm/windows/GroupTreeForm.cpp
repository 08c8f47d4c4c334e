#include "crm/windows/GroupTreeForm.h"
#include "crm/windows/GroupTree.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/OkCancel.h"
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>

TGroupTreeForm::TGroupTreeForm(TCRM &crm, TCrmGroups &groups, const TMembership &chosen, std::optional<GroupMode> mode)
    : TTradForm("GroupTree"), crm_(crm), groups_(groups), tree_(new TGroupTree(crm, groups)),
      mode_(Named<QComboBox>("CBModeGroup")) {
  QWidget *tools = tree_->MakeTools();
  tools->layout()->setContentsMargins(0, 0, 0, 0); // the page has some
  tree_->Show(chosen);
  tree_->setMinimumSize(420, 260);
  mode_->addItem(QString::fromStdString(Loc("qsModeGroupReplace")), int(GroupMode::Replace));
  mode_->addItem(QString::fromStdString(Loc("qsModeGroupComplete")), int(GroupMode::Add));
  const auto label = Named<QLabel>("LModeGroup");
  label->setBuddy(mode_);
  const auto modeRow = new QHBoxLayout;
  modeRow->addWidget(label);
  modeRow->addWidget(mode_, 1);
  if (mode) mode_->setCurrentIndex(mode_->findData(int(*mode)));
  label->setVisible(mode.has_value());
  mode_->setVisible(mode.has_value());
  const auto buttons = MakeOkCancel(*this, [this] { done(Modal::Ok); }).Box;
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Row);
  column->addWidget(tools);
  column->addWidget(tree_, 1);
  column->addLayout(modeRow);
  column->addWidget(buttons);
  connect(tree_, &TGroupTree::GroupsChanged, this, [this] { hasChanged_ = true; });
  TradControls();
  tree_->setFocus();
}

bool TGroupTreeForm::Execute() {
  groups_.BeginDraft();
  const bool isConfirmed = ShowModal() == Modal::Ok;
  chosen_ = tree_->Chosen();
  if (isConfirmed && groups_.CommitDraft(chosen_)) return true;
  if (isConfirmed) crm_.TellError("qsCRMUpdateContactError");
  hasChanged_ = false;
  groups_.CreateGroupTree();
  return false;
}

GroupMode TGroupTreeForm::Mode() const { return static_cast<GroupMode>(mode_->currentData().toInt()); }
