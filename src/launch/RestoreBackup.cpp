/*
 * Puts an earlier copy of the lists back after two questions: which copy, and whether to go on now
 * that the number of people it frees is known. CountFreed works on the folder, so the lists are
 * loaded and go through DirtyWorkAll before it. Nothing is restored until the second answer is
 * yes; then the pool is set up again and lists that are open are reloaded.
 */
#include "launch/RestoreBackup.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "deliverability/Blacklists.h"
#include "launch/ListBackups.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "workspace/Workspace.h"

namespace {

std::optional<std::string> ChooseBackup(TWorkspace &workspace) {
  const std::vector<TListBackup> backups = ListBackups(workspace.Folders.Blacklists);
  if (backups.empty()) {
    workspace.Ask.Tell(Loc("qsNoListBackups"));
    return std::nullopt;
  }
  TChoiceQuestion question{.text = Loc("qsChooseListBackup"), .caption = Loc("qsRestoreLists")};
  // The choices stand in the order of the backups, so the answered index picks the path directly.
  // Changed counts in microseconds: 5'000'000 becomes the Unix second 5.
  for (const TListBackup &backup : backups)
    question.choices.push_back(InterfaceDateTime(UTCToLocal(TDateTime::FromUnixTime(backup.Changed / 1'000'000))));
  const std::optional<int> choice = workspace.Ask.AskChoice(question);
  if (!choice || *choice < 0) return std::nullopt;
  return backups[static_cast<size_t>(*choice)].Path;
}

bool IsWanted(TWorkspace &workspace, int freed) {
  // With nobody freed the question has its own text and isn't marked as destroying; from one
  // person on it is.
  const TActQuestion question{.text =
                                  freed ? LocFormat("qsRestoreListsFrees", freed) : Loc("qsRestoreListsFreesNobody"),
                              .caption = Loc("qsRestoreLists"),
                              .acts = {"qsRestoreListsYes"},
                              .enterLeaves = true,
                              .destroys = freed > 0};
  return AskAct(workspace.Ask, question).has_value();
}

} // namespace

bool RestoreBackup(TWorkspace &workspace) try {
  TBlacklists &lists = workspace.Blacklists;
  const std::string &folder = workspace.Folders.Blacklists;
  const std::optional<std::string> backup = ChooseBackup(workspace);
  if (!backup) return false;
  lists.Load();
  lists.DirtyWorkAll(TBlacklists::Question::None);
  int freed = 0;
  workspace.Ask.RunWithProgress(Loc("qsRestoreLists"), false,
                                [&](TProgress &) { freed = CountFreed(folder, *backup); });
  if (!IsWanted(workspace, freed)) return false;
  workspace.Ask.RunWithProgress(Loc("qsRestoreLists"), false, [&](TProgress &) {
    // Must come before RestoreLists, or the present lists would be gone without a copy.
    BackUpLists(folder, true);
    RestoreLists(folder, *backup);
  });
  lists.Pool.InitPool();
  for (TBlacklists::TList *list : {&lists.Blacklist, &lists.Bounces, &lists.Abuses})
    if (list->Edited.IsOpen()) lists.Reload(*list);
  workspace.Ask.Tell(Loc("qsListsRestored"));
  return true;
} catch (const EAbort &) {
  // An abort ends quietly; the errors below are told.
  return false;
} catch (const ETovarelle &error) {
  workspace.Ask.Tell(error.what(), Picture::Error);
  return false;
}
