#include "crm/windows/ContactImports.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "crm/windows/AssocChp.h"
#include "crm/windows/CampaignDialogs.h"
#include "recipients/windows/ImportFileName.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include <utility>

bool TContactImports::CanChoose(RecipientSource source) const {
  return source == RecipientSource::Campaign || workspace_.Sources.IsOpen(source);
}

std::vector<TNamedContacts> TContactImports::Import(RecipientSource source) {
  source == RecipientSource::Campaign ? ImportCampaigns() : ImportFrom(source);
  return std::exchange(named_, {});
}

/// Which birth dates were read how: nobody would find those that are wrong.
static std::string ReportOnDates(const TImportCounts &counts) {
  std::string text;
  if (!counts.OpenDate.empty()) {
    const bool isDayFirst = counts.DateOrder == TDateReader::Order::Language
                                ? IsDayFirstLanguage()
                                : counts.DateOrder == TDateReader::Order::DayFirst;
    const char *const key = counts.DateOrder == TDateReader::Order::Mixed ? "qsCRMDatesMixed"
                            : isDayFirst                                  ? "qsCRMDatesDayFirst"
                                                                          : "qsCRMDatesMonthFirst";
    text += "\n\n" + LocFormat(key, counts.OpenDate);
  }
  if (counts.DatesNotRead)
    text += "\n\n" + LocFormat("qsCRMDatesNotRead", counts.DatesNotRead, counts.FirstDateNotRead);
  return text;
}

bool TContactImports::Run(const std::string &name, const char *problem, const TImportedList &from,
                          const TWork &import) {
  TImportCounts counts;
  bool succeeded = false;
  workspace_.Ask.RunWithProgress(LocFormat("qsActionProgressImportCampaignCRMCaption", name), true,
                                 [&](TProgress &progress) { succeeded = import(progress, counts); });
  const auto line = [](const char *what, int count) { return Loc(what) + " " + NumberText(count); };
  std::string numbers = line("qsCRMNbAddedContact", counts.Added) + "\n" +
                        line("qsCRMNbUpdatedContact", counts.Updated) + "\n" +
                        line("qsCRMNbErrorContact", counts.Errors);
  if (counts.Others) numbers += "\n" + line("qsCRMNbOthersAtAddress", counts.Others) + counts.FirstOthers;
  if (counts.NewOwners) numbers += "\n" + line("qsCRMNbNewOwners", counts.NewOwners) + counts.FirstNewOwners;
  if (counts.Skipped) numbers += "\n" + line("qsCRMNbSkippedContact", counts.Skipped) + counts.FirstSkipped;
  if (counts.Deleted) numbers += "\n" + line("qsCRMNbDeletedContact", counts.Deleted);
  if (from.HiddenRows) numbers += "\n\n" + LocFormat("qsImportHiddenRows", from.HiddenRows);
  if (from.StruckRows) numbers += "\n\n" + LocFormat("qsImportStruckRows", from.StruckRows);
  if (counts.GreetingsNotRead)
    numbers += "\n\n" + LocFormat("qsCRMGreetingsNotRead", counts.GreetingsNotRead, counts.FirstGreetingNotRead);
  numbers += ReportOnDates(counts);
  if (crm_.History() && crm_.History()->HasJustEnded()) numbers += "\n\n" + Loc("qsCRMHistoryEnded");
  const std::string caption = Loc("qsCRMImportResultTitle");
  if (!succeeded)
    workspace_.Ask.Ask({.text = Loc(problem) + "\n" + name + "\n\n" + crm_.LastError(),
                        .caption = caption,
                        .picture = Picture::Error});
  else if (counts.Stopped)
    workspace_.Ask.Ask(
        {.text = Loc("qsCRMMsgBreakImport") + "\n\n" + numbers, .caption = caption, .picture = Picture::Stopped});
  else workspace_.Ask.Ask({.text = name + "\n\n" + numbers, .caption = caption, .picture = Picture::Information});
  if (succeeded) named_.push_back(std::move(counts.People));
  return !counts.Stopped;
}

void TContactImports::ImportFrom(RecipientSource source) {
  const auto imported = workspace_.Sources.Read(
      source, {.Start = workspace_.Campaign.Preferences.LastImportFile, .OffersRefresh = false});
  if (!imported) return;
  const std::string name =
      imported->Source.starts_with('/') ? FileNameOf(imported->Source) : SourceName(imported->Source);
  const auto choice = TAssocChp(crm_, groups_, imported->List, name).Execute();
  if (!choice) return;
  Run(name, "qsCRMImportContactError", *imported, [&](TProgress &progress, TImportCounts &counts) {
    return ImportList(crm_, imported->List, *choice, progress, counts);
  });
}

void TContactImports::ImportCampaigns() {
  std::vector<std::string> empty;
  for (const std::string &name : TSelectCampaignCRM(workspace_).Execute())
    if (!ImportCampaign(name, empty)) break;
  if (empty.empty()) return;
  std::string names;
  for (const std::string &name : empty) names += (names.empty() ? "" : "\n") + name;
  workspace_.Ask.Ask({.text = names,
                      .caption = Loc(empty.size() == 1 ? "qsCRMCampaignEmptyS" : "qsCRMCampaignEmptyP"),
                      .picture = Picture::Information});
}

/// The open one is taken as it is in memory: others may be writing its files just now.
std::optional<TCampaignDocument> TContactImports::Load(const std::string &folder) {
  if (folder == workspace_.Campaign.Folder) return workspace_.Campaign.Copy();
  TCampaignDocument document;
  try {
    workspace_.Ask.RunWithProgress(Loc("qsActionProgressLoadingTrackingCaption"), false,
                                   [&](TProgress &) { document.Load(folder); });
    return document;
  } catch (const ETovarelle &error) {
    workspace_.Ask.Tell(Loc("qsCRMMsgErrorLoadTracking") + "\n" + LastFolder(folder) + "\n\n" + error.what(),
                        Picture::Error);
    return {};
  }
}

bool TContactImports::ImportCampaign(const std::string &name, std::vector<std::string> &empty) {
  const std::string folder = AddEndSlash(workspace_.Folders.Campaigns + name);
  if (folder == workspace_.Campaign.Folder && !workspace_.Campaigns.DirtyWork()) return false;
  const auto campaign = Load(folder);
  if (!campaign) return true;
  if (!campaign->Recipients.GetCount()) {
    empty.push_back(name);
    return true;
  }
  const auto choice = TAssocChp(crm_, groups_, campaign->Recipients, name).Execute();
  if (!choice) return false;
  return Run(name, "qsCRMImportResultError", {}, [&](TProgress &progress, TImportCounts &counts) {
    return ImportFullCampaignIntoBase(crm_, *campaign, *choice, progress, counts,
                                      UnsubscribeJudgeOf(*campaign, workspace_.Folders.Blacklists));
  });
}
