/*
 * Builds two parts of the same shape, each a box for "all campaigns" and a frame in which single
 * ones are ticked. The box stands for a bool in the options, the ticks for a section of the
 * options file. Add fills both and notes the ticks in parts_; Apply goes through parts_ and writes
 * them back.
 */
#include "launch/windows/CampaignsOptionsPage.h"
#include "shared/OptionsFile.h"
#include "shared/OptionsIni.h"
#include "ui/FormTexts.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include "workspace/windows/SelCmpFrame.h"
#include <QCheckBox>
#include <QVBoxLayout>

TCampaignsOptionsPage::TCampaignsOptionsPage(TWorkspace &workspace) : workspace_(workspace) {
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(2, 2, 2, 2);
  column->setSpacing(Space::Near);
  Add("AllForTracking", &TOptions::UseAllCmpOnLaunch, "AutoUpdCampaign", true, *column);
  column->addSpacing(Space::Row);
  Add("AllForRouting", &TOptions::UseAllCmpOnLaunchKDW, "AutoUpdCampaignKDW", false, *column);
  (new TFormTexts(this, "CampaignsOptionsPage"))->Fill();
}

void TCampaignsOptionsPage::Add(const char *name, bool TOptions::*all, const char *section, bool onlyTracked,
                                QVBoxLayout &column) {
  const std::string &data = workspace_.Folders.ApplicationData();
  const auto box = new QCheckBox;
  const auto campaigns = new TSelCmpFrame(workspace_.Jobs, data);
  box->setObjectName(name);
  campaigns->Execute({.CampaignsFolder = workspace_.Folders.Campaigns,
                      .OpenCampaign = workspace_.Campaign.Folder,
                      .Ticks = true,
                      .OnlyTracked = onlyTracked,
                      .StatusLine = false});
  for (const std::string &campaign : CleanIniSectionListIdx(TOptionsFile(data).Read().Lines(section)))
    campaigns->SetMarked(campaign, true);
  // Connected before setChecked, so that an option that is on disables the frame at once. One that
  // is off sends no signal, and the frame stays enabled.
  connect(box, &QCheckBox::toggled, campaigns, &QWidget::setDisabled);
  box->setChecked(workspace_.Options.*all);
  column.addWidget(box);
  column.addWidget(campaigns, 1);
  // The ticks are read back from the frame, not taken from the file, so that Apply compares like
  // with like.
  parts_.push_back({all, section, box, campaigns, campaigns->GetMarkedCampaigns()});
}

void TCampaignsOptionsPage::Apply() {
  const std::string &data = workspace_.Folders.ApplicationData();
  workspace_.Options.Change(data, [this](TOptions &options) {
    for (const TPart &part : parts_) options.*part.All = part.Box->isChecked();
  });
  TOptionsFile(data).Change([this](TIni &options) {
    for (const TPart &part : parts_) {
      const std::vector<std::string> chosen = part.Campaigns->GetMarkedCampaigns();
      // An untouched choice leaves its section as it is in the file.
      if (chosen == part.Chosen) continue;
      std::vector<std::string> lines;
      // The keys count from 1: two chosen campaigns become "1=first" and "2=second".
      for (const std::string &campaign : chosen) lines.push_back(std::to_string(lines.size() + 1) + "=" + campaign);
      options.SetLines(part.Section, lines);
    }
  });
}
