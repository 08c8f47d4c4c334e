/*
 * Imports contacts from one source or from several sent campaigns and reports on them in one
 * message. Each list is read, gets its choice of columns from a dialog and goes through a common
 * step that works under a progress window. That step adds the numbers, names and date notes to the
 * members, from which the final message is built. These totals are never reset, so an object
 * serves for one import. Campaigns with the same columns share one choice.
 */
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
#include <algorithm>
#include <utility>

// Campaigns can be chosen at all times, as they are read from the program's own folder; for the
// others the workspace's sources decide.
bool TContactImports::CanChoose(RecipientSource source) const {
  return source == RecipientSource::Campaign || workspace_.Sources.IsOpen(source);
}

std::vector<TNamedContacts> TContactImports::Import(RecipientSource source) {
  // Both ways leave their people in named_, which is then handed over and emptied. It is empty
  // when everything was cancelled or failed.
  source == RecipientSource::Campaign ? ImportCampaigns() : ImportFrom(source);
  return std::exchange(named_, {});
}

/// Which birth dates were read how: nobody would find those that are wrong.
static std::string ReportOnDates(const TImportCounts &counts) {
  // An empty OpenDate means there is nothing to explain. Otherwise it is the example in the text:
  // if the order was left to the language and that puts the day first, the text is
  // "qsCRMDatesDayFirst". Mixed goes before either order.
  if (counts.OpenDate.empty()) return "";
  const bool isDayFirst = counts.DateOrder == TDateReader::Order::Language
                              ? IsDayFirstLanguage()
                              : counts.DateOrder == TDateReader::Order::DayFirst;
  const char *const key = counts.DateOrder == TDateReader::Order::Mixed ? "qsCRMDatesMixed"
                          : isDayFirst                                  ? "qsCRMDatesDayFirst"
                                                                        : "qsCRMDatesMonthFirst";
  return "\n\n" + LocFormat(key, counts.OpenDate);
}

static void AddTo(TImportCounts &all, const TImportCounts &list) {
  using T = TImportCounts;
  // Walks the fields through member pointers, one loop for each type of field. A new counter must
  // be entered here, or it is missing from the total. Two lists with 5 and 3 added give 8, while
  // of the examples the first one found is kept.
  for (const auto count : {&T::Added, &T::Updated, &T::Errors, &T::Skipped, &T::Others, &T::NewOwners, &T::Deleted,
                           &T::GreetingsNotRead, &T::DatesNotRead})
    all.*count += list.*count;
  for (const auto names : {&T::SkippedNames, &T::OthersNames, &T::NewOwnersNames})
    (all.*names).insert((all.*names).end(), (list.*names).begin(), (list.*names).end());
  for (const auto example : {&T::FirstGreetingNotRead, &T::FirstDateNotRead})
    if ((all.*example).empty()) all.*example = list.*example;
  all.Stopped |= list.Stopped;
}

bool TContactImports::Run(const std::string &name, const char *problem, const TWork &import) {
  TImportCounts counts;
  bool succeeded = false;
  workspace_.Ask.RunWithProgress(LocFormat("qsActionProgressImportCampaignCRMCaption", name), true,
                                 [&](TProgress &progress) { succeeded = import(progress, counts); });
  // A list that failed is told at once and leaves no trace in the totals. The result still says to
  // go on, unless the person stopped it, so one bad campaign doesn't hold up the rest.
  if (!succeeded) {
    workspace_.Ask.Ask({.text = Loc(problem) + "\n" + name + "\n\n" + crm_.LastError(),
                        .caption = Loc("qsCRMImportResultTitle"),
                        .picture = Picture::Error});
    return !counts.Stopped;
  }
  imported_.push_back(name);
  AddTo(counts_, counts);
  // Lists that were read alike give the same text, and it is added once. Three campaigns with the
  // same example and order make one paragraph.
  if (const std::string dates = ReportOnDates(counts); dates_.find(dates) == dates_.npos) dates_ += dates;
  // Moved only now that the counts have been added up; after this line the people are no longer in
  // counts.
  named_.push_back(std::move(counts.People));
  return !counts.Stopped;
}

void TContactImports::TellResult(const std::string &others) {
  const TImportCounts &counts = counts_;
  const auto line = [](const char *what, int count) { return Loc(what) + " " + NumberText(count); };
  std::string numbers = line("qsCRMNbAddedContact", counts.Added) + "\n" +
                        line("qsCRMNbUpdatedContact", counts.Updated) + "\n" +
                        line("qsCRMNbErrorContact", counts.Errors);
  // The three lines above are there even at 0; from here on a line appears only when it has
  // something to count.
  if (counts.Others) numbers += "\n" + line("qsCRMNbOthersAtAddress", counts.Others) + AllNamesOf(counts.OthersNames);
  if (counts.NewOwners)
    numbers += "\n" + line("qsCRMNbNewOwners", counts.NewOwners) + AllNamesOf(counts.NewOwnersNames);
  if (counts.Skipped) numbers += "\n" + line("qsCRMNbSkippedContact", counts.Skipped) + AllNamesOf(counts.SkippedNames);
  if (counts.Deleted) numbers += "\n" + line("qsCRMNbDeletedContact", counts.Deleted);
  numbers += others;
  if (counts.GreetingsNotRead)
    numbers += "\n\n" + LocFormat("qsCRMGreetingsNotRead", counts.GreetingsNotRead, counts.FirstGreetingNotRead);
  numbers += dates_;
  if (counts.DatesNotRead)
    numbers += "\n\n" + LocFormat("qsCRMDatesNotRead", counts.DatesNotRead, counts.FirstDateNotRead);
  // The store may have no history, so that is checked first.
  if (crm_.History() && crm_.History()->HasJustEnded()) numbers += "\n\n" + Loc("qsCRMHistoryEnded");
  workspace_.Ask.Ask({.text = (counts.Stopped ? Loc("qsCRMMsgBreakImport") : NamesInLine(imported_)) + "\n\n" + numbers,
                      .caption = Loc("qsCRMImportResultTitle"),
                      .picture = counts.Stopped ? Picture::Stopped : Picture::Information});
}

void TContactImports::ImportFrom(RecipientSource source) {
  const auto imported = workspace_.Sources.Read(
      source, {.Start = workspace_.Campaign.Preferences.LastImportFile, .OffersRefresh = false});
  if (!imported) return;
  // A source that begins with a slash is a file path and is shortened to the file name; others get
  // their name from SourceName.
  const std::string name =
      imported->Source.starts_with('/') ? FileNameOf(imported->Source) : SourceName(imported->Source);
  const auto choice = TAssocChp(crm_, groups_, imported->List, name).Execute();
  if (!choice) return;
  Run(name, "qsCRMImportContactError", [&](TProgress &progress, TImportCounts &counts) {
    return ImportList(crm_, imported->List, *choice, progress, counts);
  });
  std::string missing;
  if (imported->HiddenRows) missing += "\n\n" + LocFormat("qsImportHiddenRows", imported->HiddenRows);
  if (imported->StruckRows) missing += "\n\n" + LocFormat("qsImportStruckRows", imported->StruckRows);
  // After a failure imported_ is empty and Run has already told the reason, so no second message
  // follows.
  if (!imported_.empty()) TellResult(missing);
}

void TContactImports::ImportCampaigns() {
  std::vector<std::string> empty;
  // A false result ends the series, but what came in before it is still reported below.
  for (const std::string &name : TSelectCampaignCRM(workspace_).Execute())
    if (!ImportCampaign(name, empty)) break;
  std::string names;
  for (const std::string &name : empty) names += "\n" + name;
  const std::string caption = Loc(empty.size() == 1 ? "qsCRMCampaignEmptyS" : "qsCRMCampaignEmptyP");
  // Each name begins with a line break, so "A" and "B" give "\nA\nB". Under a caption that fits;
  // where the names stand alone, substr(1) takes the first break away.
  if (!imported_.empty()) TellResult(empty.empty() ? "" : "\n\n" + caption + names);
  else if (!empty.empty())
    workspace_.Ask.Ask({.text = names.substr(1), .caption = caption, .picture = Picture::Information});
}

/// The open one is taken as it is in memory: others may be writing its files just now.
std::optional<TCampaignDocument> TContactImports::Load(const std::string &folder) {
  if (folder == workspace_.Campaign.Folder) return workspace_.Campaign.Copy();
  TCampaignDocument document;
  // A campaign that can't be read is told here and gives an empty result, which ImportCampaign
  // takes as a reason to go on with the next.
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
  // The slash at the end is needed for the comparison with the open campaign's folder, here and in
  // Load.
  const std::string folder = AddEndSlash(workspace_.Folders.Campaigns + name);
  // For the open campaign its unsaved work is settled first. If that is refused, the whole series
  // ends.
  if (folder == workspace_.Campaign.Folder && !workspace_.Campaigns.DirtyWork()) return false;
  const auto campaign = Load(folder);
  if (!campaign) return true;
  if (!campaign->Recipients.GetCount()) {
    empty.push_back(name);
    return true;
  }
  const std::vector<TSourceField> columns = TFieldMapping::ForImport(campaign->Recipients).Sources;
  // The columns are the key to earlier choices. With campaigns of columns X, Y and X again, the
  // dialog opens for the first two and the third takes the first one's choice.
  auto choice = std::ranges::find(choices_, columns, [](const TImportChoice &made) { return made.Mapping.Sources; });
  if (choice == choices_.end()) {
    const auto made = TAssocChp(crm_, groups_, campaign->Recipients, name).Execute();
    if (!made) return false;
    // Inserting may move the vector's elements, so the iterator has to be taken anew from the
    // result.
    choice = choices_.insert(choice, *made);
  }
  return Run(name, "qsCRMImportResultError", [&](TProgress &progress, TImportCounts &counts) {
    return ImportFullCampaignIntoBase(crm_, *campaign, *choice, progress, counts,
                                      UnsubscribeJudgeOf(*campaign, workspace_.Folders.Blacklists),
                                      MovedPeople(workspace_.Folders.Blacklists));
  });
}
