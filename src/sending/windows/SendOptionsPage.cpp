#include "sending/windows/SendOptionsPage.h"
#include "ui/FormTexts.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QCheckBox>
#include <QVBoxLayout>

TSendOptionsPage::TSendOptionsPage(TWorkspace &workspace) : workspace_(workspace) {
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(2, 2, 2, 2);
  column->setSpacing(Space::Near);
  for (const auto &[name, option] : {std::pair("DelDupes", &TOptions::DelDupes),
                                     {"SendingPackets", &TOptions::SendingPackets},
                                     {"LogCmpSending", &TOptions::LogCmpSending}})
    boxes_.emplace_back(option, Add(name, workspace.Options.*option));
  column->addSpacing(Space::Group);
  askAgain_ = Add("AskAgain", false);
  askAgain_->setEnabled(workspace.Questions.AreSomeOff());
  column->addStretch();
  (new TFormTexts(this, "SendOptionsPage"))->Fill();
}

QCheckBox *TSendOptionsPage::Add(const char *name, bool isChecked) {
  const auto box = new QCheckBox;
  box->setObjectName(name);
  box->setChecked(isChecked);
  layout()->addWidget(box);
  return box;
}

void TSendOptionsPage::Apply() {
  workspace_.Options.Change(workspace_.Folders.ApplicationData(), [this](TOptions &options) {
    for (const auto &[option, box] : boxes_) options.*option = box->isChecked();
  });
  if (askAgain_->isChecked()) workspace_.Questions.AskAllAgain();
}
