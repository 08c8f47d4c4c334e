#include "launch/ListBackups.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListsElsewhere.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "shared/Archive.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/OwnFiles.h"
#include "shared/WorkFolder.h"
#include <algorithm>
#include <iterator>
#include <set>

namespace {

const std::vector<std::string> listMasks{"*.dbe", "*.dbd", "*.dbb", "*.dba"};

bool IsDayFirst() { return InterfaceLanguage() != "us"; }

/// "31-12-2026", "1-31-2026", and the same with " (2)" behind.
bool IsBackupName(const std::string &path) {
  std::string name = ExtractFilenameNoExt(path);
  const size_t number = name.find(" (");
  if (number != std::string::npos && (number + 3 > name.size() - 1 || !name.ends_with(')') ||
                                      name.find_first_not_of("0123456789", number + 2) != name.size() - 1))
    return false;
  name = name.substr(0, number);
  if (name.size() < 9 || name.size() > 10 || name[name.size() - 5] != '-') return false;
  std::ranges::replace(name, '-', '/');
  return ReadDate(name, true) || ReadDate(name, false);
}

std::string DayOf(TDateTime time) { return FormatDateTime("yyyymmdd", time); }
std::string DayOf(const TListBackup &backup) {
  return DayOf(UTCToLocal(TDateTime::FromUnixTime(backup.Changed / 1'000'000)));
}

std::vector<TArchiveEntry> FilesToKeep(const std::string &folder) {
  std::vector<TArchiveEntry> entries;
  for (const std::string &path : ListsIn(folder))
    if (const std::string file = FileInside(folder, path); !file.empty()) // a link may lead to anybody's private file
      entries.push_back({.name = FileNameOf(path), .file = file});
  if (!entries.empty() && FileExists(folder + BesideLists::Unsettled))
    entries.push_back({.name = BesideLists::Unsettled, .file = folder + BesideLists::Unsettled});
  return entries;
}

/// The lists of a backup in a folder of their own.
class TOpenedBackup {
public:
  TOpenedBackup(const std::string &blacklistsFolder, const std::string &backup) : work_(blacklistsFolder) {
    std::vector<std::string> masks = listMasks;
    masks.push_back(BesideLists::Unsettled);
    Names = ExtractArchive(backup, Folder, {.masks = masks, .keepPaths = false});
    std::erase(Names, BesideLists::Unsettled);
  }

private:
  const TWorkFolder work_;

public:
  const std::string &Folder = work_.Path();
  std::vector<std::string> Names; // without that of the unsettled people
};

/// The person was asked about them.
void NoteFreed(const std::string &list, const std::string &restored) {
  if (!IsWatchedForLosses(list)) return;
  try {
    TDataList before, now;
    LoadList(before, list);
    LoadList(now, restored);
    KeepRemoved(list, before, now);
  } catch (const ETovarelle &) { // a damaged list is what backups are for
  }
}

} // namespace

std::vector<TListBackup> ListBackups(const std::string &blacklistsFolder) {
  std::vector<TListBackup> backups;
  for (const std::string &path : GetFiles(blacklistsFolder, "*.zip"))
    if (IsBackupName(path)) backups.push_back({path, FileTime(path)});
  std::ranges::stable_sort(backups, std::greater(), &TListBackup::Changed);
  return backups;
}

std::string BackUpLists(const std::string &blacklistsFolder, bool again, TDateTime now) {
  const std::vector<TArchiveEntry> entries = FilesToKeep(blacklistsFolder);
  if (entries.empty()) return "";
  if (!again)
    for (const TListBackup &backup : ListBackups(blacklistsFolder)) // a colleague's language names it otherwise
      if (DayOf(backup) == DayOf(now)) return backup.Path;
  const std::string day = blacklistsFolder + FormatDateTime(IsDayFirst() ? "dd-mm-yyyy" : "m-dd-yyyy", now);
  std::string path = day + ".zip";
  for (int number = 2; FileExists(path); ++number) path = day + " (" + std::to_string(number) + ").zip";
  WhileNoListChanges(blacklistsFolder, [&] { CompressStreams(path, entries, {.prove = true}); });
  return path;
}

void KeepBackups(const std::string &blacklistsFolder, int days) {
  std::set<std::string> kept;
  for (const TListBackup &backup : ListBackups(blacklistsFolder)) {
    kept.insert(DayOf(backup));
    if (std::ssize(kept) > std::max(days, 1)) DeleteFile(backup.Path);
  }
}

int CountFreed(const std::string &blacklistsFolder, const std::string &backup) {
  const TOpenedBackup opened(blacklistsFolder, backup);
  std::vector<std::string> replaced, kept;
  for (const std::string &name : opened.Names) kept.push_back(opened.Folder + name);
  for (const std::string &path : ListsIn(blacklistsFolder)) // who stays in another list isn't freed
    (std::ranges::find(opened.Names, FileNameOf(path)) != opened.Names.end() ? replaced : kept).push_back(path);
  return CountMissing(replaced, kept);
}

void RestoreLists(const std::string &blacklistsFolder, const std::string &backup) {
  const TOpenedBackup opened(blacklistsFolder, backup);
  if (opened.Names.empty()) throw ETovarelle(LocFormat("qsArchiveDamaged", FileNameOf(backup)));
  const TUnsettledPeople before = LoadUnsettled(opened.Folder);
  ChangeUnsettled(blacklistsFolder, [&](TUnsettledPeople &people) { // first: whatever happens then, nobody is lost
    for (const TUnsettledPerson &person : before)
      if (std::ranges::find(people, person) == people.end()) people.push_back(person);
  });
  WhileNoListChanges(blacklistsFolder, [&] {
    TFileSet lists(blacklistsFolder);
    for (const std::string &name : opened.Names) {
      NoteFreed(blacklistsFolder + name, opened.Folder + name);
      lists.Put(name, ReadFile(opened.Folder + name));
    }
    lists.Commit();
  });
}
