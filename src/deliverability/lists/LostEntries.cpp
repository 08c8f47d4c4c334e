/*
 * Finds entries that have vanished from a list without anybody's taking them off. LostEntries
 * compares the list with the removals noted beside it and with a record in the person's own data
 * of what the list has held. Whoever stands in the record alone, with no new removal that frees
 * him, is reported and stays in the record, so he is reported again until he is back or taken off.
 * The KeepRemoved functions write the removals, ExpectEntries puts entries into the record ahead
 * of saving, and TRemovals tells whether a message is older than a removal.
 */
#include "deliverability/lists/LostEntries.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "data/TabFields.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "shared/Ciphers.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include <algorithm>
#include <chrono>
#include <ctime>
#include <fstream>
#include <functional>
#include <optional>
#include <unordered_set>

namespace {

// Also gives a last line without a line break, and skips empty ones. The views point into `text`,
// which has to outlive them.
void ForEachLine(std::string_view text, const std::function<void(std::string_view line)> &take) {
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    // A last line without a break would otherwise take off one character too many: for "ab" it is
    // min(3, 2) = 2.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (!line.empty()) take(line);
  }
}

/// What the list has held.
std::string KnownFile(const std::string &listPath, const std::string &ownData) {
  // Named after the path, so a list that moves to another folder begins a new record. A '/' in the
  // hash would be read as a folder.
  std::string name = lowercaseStringToMd5(listPath);
  std::ranges::replace(name, '/', '_');
  return AddEndSlash(ownData) + "Blocked/" + name + ".txt";
}

// The record holds entries and removals in one file, and the tab alone tells them apart.
bool IsRemoval(std::string_view line) { return line.find('\t') != line.npos; }

/// In seconds since 1970. Of a day that is still to come it is none: it would free people for ever.
int64_t MomentOf(std::string_view removal) {
  // The file holds raw ticks of system_clock, as RemovalOf writes them. With ticks of a
  // nanosecond, 1700000000000000000 becomes 1700000000 seconds.
  const std::chrono::system_clock::duration moment(converttoint(FieldOfLine(removal, 1), 0));
  return std::chrono::duration_cast<std::chrono::seconds>(moment).count();
}
bool IsToCome(std::string_view removal) {
  // A removal stamped 23 hours ahead still counts, one stamped 25 hours ahead doesn't.
  constexpr int64_t wrong = 24 * 60 * 60; // clocks of colleagues
  return MomentOf(removal) > std::time(nullptr) + wrong;
}

/// When each has last said no by a link or a mail, by key.
std::unordered_map<std::string, int64_t> LatestNos(const std::string &blacklistsFolder) {
  std::unordered_map<std::string, int64_t> moments;
  const std::string text = ReadFileIfExists(blacklistsFolder + BesideLists::SaidNo).value_or("");
  ForEachLine(text, [&](std::string_view line) {
    // Here the moment stands first and the key second, the other way round than in removals. A new
    // key begins at 0, so the order of the lines doesn't matter.
    int64_t &latest = moments[std::string(FieldOfLine(line, 1))];
    latest = std::max(latest, converttoint(FieldOfLine(line, 0), 0));
  });
  return moments;
}

/// Bounces and complaints have no file before the first one is saved. Whoever misses another list, or all of them, is told so
/// elsewhere.
bool IsThere(const std::string &listPath) {
  const ListKind kind = KindOfList(listPath);
  const bool mayBeginWithoutFile = kind == ListKind::Bounces || kind == ListKind::Abuses;
  return FileExists(listPath) || (mayBeginWithoutFile && FileExists(FolderOf(listPath) + ListName::DefaultEmails));
}

} // namespace

bool IsWatchedForLosses(const std::string &listPath) { return KindOfList(listPath) != ListKind::Bounces; }

void KeepRemoved(const std::string &listPath, const TCustomDataList &before, const TCustomDataList &now) {
  const ListKind kind = KindOfList(listPath);
  const int column = LookUpColumn(before, kind), nowColumn = LookUpColumn(now, kind);
  if (column < 0) return;
  // Mostly a few were added or taken off: only what lies between the first difference and the last one is compared.
  int first = 0, end = before.GetCount(), nowEnd = now.GetCount();
  // With a, b, c, d before and a, c, d now, `first` stops at 1, `end` goes from 4 to 2 and
  // `nowEnd` from 3 to 1. Only b is left to look at.
  const auto isSame = [&](int row, int nowRow) {
    return before.Get(row).GetField(column) == now.Get(nowRow).GetField(nowColumn);
  };
  while (first < end && first < nowEnd && isSame(first, first)) ++first;
  while (first < end && first < nowEnd && isSame(end - 1, nowEnd - 1)) --end, --nowEnd;
  // Whoever only changed his place within this stretch is found here, so sorting a list notes no
  // removals.
  TEntrySet present;
  for (int i = first; i < nowEnd; ++i) present.Add(now.Get(i).GetField(nowColumn));
  std::vector<std::string> gone;
  for (int i = first; i < end; ++i)
    if (const std::string_view entry = before.Get(i).GetField(column); present.Add(entry))
      gone.emplace_back(TrimView(entry));
  KeepRemoved(listPath, gone);
}

static std::string RemovalOf(const std::string &entry, std::chrono::system_clock::duration moment) {
  return entry + "\t" + std::to_string(moment.count()) + "\n";
}

static void AddRemovals(const std::string &listPath, const std::string &added) {
  if (added.empty()) return;
  // Reading and writing belong in one hold: otherwise lines that another program adds in between
  // would be overwritten.
  WhileNoListChanges(FolderOf(listPath), [&] {
    const std::string path = listPath + BesideLists::Removed;
    WriteFile(path, ReadFileIfExists(path).value_or("") + added);
  });
}

void KeepRemoved(const std::string &listPath, const std::vector<std::string> &entries) {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  std::string added;
  for (const std::string &entry : entries) added += RemovalOf(entry, now);
  AddRemovals(listPath, added);
}

void KeepRemoved(const std::string &listPath, const std::map<std::string, int64_t> &entries) {
  // An entry whose noted removal is as late or later gets no new line, so the file doesn't grow
  // when the same is learned again. With a removal at 200, a moment of 150 adds nothing and 250
  // does.
  const TRemovals known(listPath);
  std::string added;
  for (const auto &[entry, moment] : entries)
    if (moment > 0 && !known.IsFreedSince(entry, moment)) added += RemovalOf(entry, std::chrono::seconds(moment));
  AddRemovals(listPath, added);
}

std::vector<std::string> RemovedEntries(const std::string &listPath) {
  const std::string text = ReadFileIfExists(listPath + BesideLists::Removed).value_or("");
  std::vector<std::string> entries;
  ForEachLine(text, [&](std::string_view line) {
    // An entry taken off several times comes several times.
    if (!IsToCome(line)) entries.emplace_back(FieldOfLine(line, 0));
  });
  return entries;
}

TRemovals::TRemovals(const std::string &listPath) {
  const std::string text = ReadFileIfExists(listPath + BesideLists::Removed).value_or("");
  ForEachLine(text, [&](std::string_view line) {
    if (IsToCome(line)) return;
    // Keyed trimmed and in small letters, as IsFreedSince looks them up. The latest removal
    // counts, wherever it stands in the file.
    int64_t &latest = moments_[LowerText(TrimView(FieldOfLine(line, 0)))];
    latest = std::max(latest, MomentOf(line));
  });
}

bool TRemovals::IsFreedSince(std::string_view entry, int64_t moment) const {
  const auto found = moments_.find(LowerText(TrimView(entry)));
  // A message from the very second of the removal still counts as older.
  return moment > 0 && found != moments_.end() && moment <= found->second;
}

void ExpectEntries(const std::string &listPath, const std::string &ownData, const std::vector<std::string> &entries) {
  const std::string path = KnownFile(listPath, ownData), folder = FolderOf(path);
  ForcePath(folder);
  // LostEntries takes the same lock and rewrites the whole file. Without it, an entry appended
  // between its reading and writing would vanish.
  const TFolderLock otherLooks(folder);
  // Made here first, because a file that the stream creates would get the usual permissions.
  if (!FileExists(path)) WritePrivateFile(path, "");
  std::ofstream file(path,
                     std::ios::app | std::ios::binary); // the whole may be long, and each typed address comes alone
  for (const std::string &entry : entries) file << entry << '\n';
}

int64_t BytesToCompare(const std::string &listPath, const std::string &ownData) {
  const int64_t known = FileSize(KnownFile(listPath, ownData));
  // 0 where LostEntries would return before loading the list: nothing is watched and nothing
  // expected.
  return known > 0 || IsWatchedForLosses(listPath) ? FileSize(listPath) + known : 0;
}

std::vector<std::string> LostEntries(const std::string &listPath, const std::string &ownData) {
  if (!IsThere(listPath)) return {};
  const bool isWatched = IsWatchedForLosses(listPath);
  const std::string path = KnownFile(listPath, ownData), folder = FolderOf(path);
  ForcePath(folder);
  const TFolderLock otherLooks(folder);
  const std::string known = ReadFileIfExists(path).value_or("");
  if (!isWatched && known.empty()) return {};
  TDataList list;
  std::string removals;
  // Both are read in one hold. A list already without an entry, beside removals from before it was
  // noted, would make that entry look lost.
  WhileNoListChanges(FolderOf(listPath), [&] {
    LoadList(list, listPath);
    removals = ReadFileIfExists(listPath + BesideLists::Removed).value_or("");
  });
  // Entries, and the removals that were minded already: one that comes back with an older folder frees nobody.
  std::string text;
  const auto keep = [&text](std::string_view line) { (text += line) += '\n'; };
  // Holds views into `known` and `removals`, so neither may change from here on.
  std::unordered_set<std::string_view> minded;
  std::unordered_map<std::string, int64_t> removed; // when, by entry in small letters
  TEntrySet held;
  ForEachLine(known, [&](std::string_view line) {
    if (IsRemoval(line) && minded.insert(line).second) keep(line);
  });
  ForEachLine(removals, [&](std::string_view line) {
    // A removal that the record has already doesn't count again. It needn't: whoever it freed was
    // left out of the record at that time.
    if (!IsRemoval(line) || IsToCome(line) || !minded.insert(line).second) return;
    int64_t &latest = removed[LowerText(TrimView(FieldOfLine(line, 0)))];
    latest = std::max(latest, MomentOf(line));
    if (isWatched) keep(line);
  });
  const int column = LookUpColumn(list, KindOfList(listPath));
  if (isWatched)
    for (const TRow row : list.Rows()) keep(TrimView(row.GetField(column)));
  // For a watched list the record is then just what the list and the removals give, so nobody is
  // missing and the sets needn't be built.
  if (text == known) return {};
  held.Reserve(list.GetCount());
  for (const TRow row : list.Rows()) held.Add(row.GetField(column));
  // Who has said no since he was taken off belongs there: somebody may have changed the files.
  std::optional<std::unordered_map<std::string, int64_t>> nos;
  const auto isFreed = [&](std::string_view entry) {
    const auto removal = removed.find(LowerText(TrimView(entry)));
    if (removal == removed.end()) return false;
    if (KindOfList(listPath) != ListKind::Emails) return true;
    // Read only once a missing address turns out to have a removal, which spares most looks the
    // file.
    if (!nos) nos = LatestNos(FolderOf(listPath));
    const auto no = nos->find(KeyOfPerson(entry));
    // A "no" in the same second as the removal, or after it, keeps the address among the lost.
    return no == nos->end() || no->second < removal->second;
  };
  std::vector<std::string> lost;
  ForEachLine(known, [&](std::string_view line) {
    // Add is false for whoever is on the list, and notes the others, so a doubled line is reported
    // once. In an unwatched list, expected entries that have arrived drop out of the record here.
    if (IsRemoval(line) || !held.Add(line) || isFreed(line)) return;
    lost.emplace_back(line);
    keep(line);
  });
  if (text != known) WritePrivateFile(path, text);
  return lost;
}
