/*
 * Brings block lists from one place into another: a copy that lies beside a list goes into that
 * list, and a whole folder goes into another folder. Copies are told by file names alone, not by
 * what they hold. In both cases AddList carries the entries over and leaves its source as it is;
 * only TakeCopies then deletes the copy. A folder also brings along what stands beside its lists:
 * refusals, sent messages, unsettled people and changed addresses.
 */
#include "deliverability/lists/ListsElsewhere.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "data/TabFields.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/CompanyLists.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/RoutingBounces.h"
#include "deliverability/lists/RowRefusals.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <functional>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// A list without its expected column gives no entries rather than an error. What `take` gets lasts
// no longer than this call, for `list` is local: whoever keeps an entry has to copy it.
void ForEachEntry(const std::string &path, const std::function<void(std::string_view)> &take) {
  TDataList list;
  LoadList(list, path);
  const int column = LookUpColumn(list, KindOfList(path));
  if (column < 0) return;
  for (const TRow row : list.Rows()) take(row.GetField(column));
}

/// One row for each address and source.
void AddBounces(const std::string &from, const std::string &to) {
  TDataList source;
  LoadList(source, from);
  ChangeList(to, [&](TDataList &list) {
    // Each list has its columns looked up for itself, so the two files may have them in a
    // different order.
    const TBounceColumns theirs(source), own(list);
    const auto keyOf = [](const TRow &row, const TBounceColumns &columns) {
      // One address with two sources makes two keys and so two rows. The address is trimmed, but
      // the source is taken as it stands.
      return std::string(TrimView(row.GetField(columns.Email))) + "\t" + std::string(row.GetField(columns.Source));
    };
    TEntrySet known;
    for (const TRow row : list.Rows()) known.Add(keyOf(row, own));
    bool isNew = false;
    for (const TRow row : source.Rows()) {
      // Add also notes the key, so a row that stands twice in the source is taken over once.
      if (!known.Add(keyOf(row, theirs))) continue;
      // The new row begins empty and gets these four fields only. A pointer to member names the
      // same column in both lists, whatever its position in each.
      const TRow added = list.AddLine("");
      for (const auto column :
           {&TBounceColumns::Email, &TBounceColumns::Source, &TBounceColumns::Cause, &TBounceColumns::Date})
        added.SetField(own.*column, row.GetField(theirs.*column));
      isNew = true;
    }
    return isNew;
  });
}

void AddList(const std::string &from, const std::string &to) {
  // The kind comes from the source alone, so `to` has to be a list of the same kind. The callers
  // see to that by the same extension or the same file name.
  const ListKind kind = KindOfList(from);
  if (kind == ListKind::Bounces || kind == ListKind::Abuses) return AddBounces(from, to);
  std::vector<std::string> entries;
  ForEachEntry(from, [&](std::string_view entry) { entries.emplace_back(entry); });
  AddEntries(to, entries);
}

} // namespace

std::string OriginalOfCopy(const std::string &path) {
  const std::string name = ExtractFilenameNoExt(path), extension = ExtensionOf(path);
  std::string original;
  for (const std::string &other : GetFiles(FolderOf(path), "*." + extension)) {
    const std::string stem = ExtractFilenameNoExt(other);
    // The original's name has to be a shorter beginning of this one. So the file never matches
    // itself, and `rest` has at least one character for rest[0].
    if (stem.size() >= name.size() || !BeginsNoCase(name, stem)) continue;
    const std::string rest = LowerText(name.substr(stem.size()));
    // "DefaultEmails2" is no copy of "DefaultEmails", as its rest begins with a digit and not with
    // one of these separators.
    const bool isAdded = std::string_view(" .-_(").find(rest[0]) != std::string_view::npos;
    // Some tools only add a number or a computer's name. No person calls his lists so.
    const bool isOfProgram = std::ranges::any_of(
        std::array{ListName::DefaultEmails, ListName::DefaultDomains, ListName::Bounces, ListName::Abuses},
        [&](const char *list) { return EqualNoCase(FileNameOf(other), list); });
    // With the rest "-pc7" or " (1)" a list of the program counts as a copy. "Customers (1)"
    // beside "Customers" stays a list of its own, unless its name also has one of the words below.
    const bool isNumbered =
        rest[0] == '-' || (rest.starts_with(" (") && rest.size() > 2 && rest[2] >= '0' && rest[2] <= '9');
    const bool isCopy = (isOfProgram && isNumbered) ||
                        std::ranges::any_of(std::array{"conflict", "conflit", "konflikt"},
                                            [&](const char *word) { return rest.find(word) != std::string::npos; });
    if (isAdded && isCopy && (original.empty() || stem.size() < ExtractFilenameNoExt(original).size()))
      original = other; // the shortest: there may be copies of copies
  }
  return original;
}

bool HasCopies(const std::string &folder) {
  return std::ranges::any_of(ListsIn(folder), [](const std::string &path) { return !OriginalOfCopy(path).empty(); });
}

std::vector<TTakenCopy> TakeCopies(const std::string &folder) {
  std::vector<TTakenCopy> taken;
  for (const std::string &path : ListsIn(folder)) {
    // Empty for most lists: they are no copies and stay untouched.
    const std::string original = OriginalOfCopy(path);
    if (original.empty()) continue;
    // Has to be counted before AddList, since afterwards the original would hold these entries and
    // the count would be 0. The copy is deleted last: when adding throws, it is still there for
    // the next try.
    const int entries = CountMissing({path}, {original});
    AddList(path, original);
    DeleteFile(path);
    taken.push_back({original, entries});
  }
  return taken;
}

/// In a shared folder somebody else could have this person's own files copied.
static bool IsLinkOfOthers(const std::string &path) {
  struct stat link;
  // lstat asks about the link itself, where stat would give the owner of the file behind it. Links
  // of this user and of root are accepted.
  return lstat(path.c_str(), &link) == 0 && S_ISLNK(link.st_mode) && link.st_uid != geteuid() && link.st_uid != 0;
}

std::vector<std::string> ListsIn(const std::string &folder) {
  std::vector<std::string> lists;
  for (const ListKind kind : {ListKind::Emails, ListKind::Domains, ListKind::Bounces, ListKind::Abuses})
    std::ranges::move(GetFiles(folder, "*" + std::string(ExtensionOfList(kind))), std::back_inserter(lists));
  std::erase_if(lists, IsLinkOfOthers);
  return lists;
}

int CountMissing(const std::vector<std::string> &lists, const std::vector<std::string> &others) {
  // Sets, so an entry that stands in several of the lists counts once: {a, b} and {b, c} against
  // {c} give 2.
  TEntrySet known, missing;
  for (const std::string &path : others) ForEachEntry(path, [&](std::string_view entry) { known.Add(entry); });
  for (const std::string &path : lists)
    ForEachEntry(path, [&](std::string_view entry) {
      if (!known.Has(entry)) missing.Add(entry);
    });
  return missing.Count();
}

/// To whom people have said no, and whose messages have gone out. `keyOf` tells the lines apart.
static void AddLines(const std::string &from, const std::string &to,
                     const std::function<std::string_view(const std::string &line)> &keyOf) {
  std::string text = ReadFileIfExists(to).value_or("");
  const size_t before = text.size();
  std::set<std::string, std::less<>> known;
  // The keys are kept as strings, because `line` is gone after each round and a view into it would
  // dangle.
  for (const std::string &line : ParseTokens(text, "\r\n")) known.emplace(keyOf(line));
  for (const std::string &line : ParseTokens(ReadFileIfExists(from).value_or(""), "\r\n"))
    if (known.emplace(keyOf(line)).second) text += line + "\r\n";
  // The text can only grow here, so an equal size means that nothing was added and the file
  // needn't be written.
  if (text.size() != before) WriteFile(to, text);
}

void TakeListsAlong(const std::string &from, const std::string &to) {
  ForcePath(to);
  WhileNoListChanges(to, [&] {
    // What stands beside the lists says more about them.
    std::vector<std::string> files = ListsIn(from);
    for (const std::string &mask : {std::string("*") + BesideLists::Renewed, std::string("*") + BesideLists::Earlier})
      std::ranges::move(GetFiles(from, mask), std::back_inserter(files));
    for (const std::string &path : files)
      if (const std::string target = to + FileNameOf(path); FileSize(target) <= 0) CopyFile(path, target);
    // Also runs for the files just copied whole. Where the target had a list already, this is the
    // step that brings in what it lacks.
    for (const std::string &path : ListsIn(from)) AddList(path, to + FileNameOf(path));
    AddLines(from + BesideLists::SaidNo, to + BesideLists::SaidNo,
             [](const std::string &line) { return std::string_view(line); });
    // The first field alone tells these lines apart: when both folders have it, the target's line
    // stays.
    AddLines(from + BesideLists::SentMessages, to + BesideLists::SentMessages,
             [](const std::string &line) { return FieldOfLine(line, 0); });
  });
  // Outside the block above, as KeepMoved and the like hold off other changes by themselves.
  const TUnsettledPeople before = LoadUnsettled(from);
  ChangeUnsettled(to, [&](TUnsettledPeople &people) {
    for (const TUnsettledPerson &person : before)
      if (std::ranges::find(people, person) == people.end()) people.push_back(person);
  });
  TakeCompanyKeys(from, to);
  TakeListsOfCompanies(from, to);
  KeepMoved(to, MovedPeople(from));
  // A pair that already counts as moved in the target isn't put among those who are merely alike.
  KeepAlike(to, PeopleAlike(from));
  KeepAtBoth(to, PeopleAtBoth(from));
  KeepAsked(to, AskedPeople(from));
  TakeOtherColumns(from, to);
}
