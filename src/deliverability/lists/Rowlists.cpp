/*
 * Gathers blacklists, bounces and complaints into one TRowlists that tells whether an address is
 * in them. ReadRowlists reads the blacklists it is given, then the unsubscribed people who aren't
 * in one yet and, if doubtful cases are to wait, other addresses of those who said no; bounces and
 * complaints come last. A list that fails is named in the answer's Error while the others are
 * still read, so the sets may be incomplete when there is an Error.
 */
#include "deliverability/lists/Rowlists.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "data/RowsWhere.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListEntries.h"
#include "deliverability/lists/ListTexts.h"
#include "deliverability/lists/ListsElsewhere.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/SeenAddresses.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "shared/Ciphers.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <optional>

namespace {

/// Names of lists in a sentence for the person, one a line.
void AddName(std::string &names, const std::string &path, const std::string &reason = "") {
  names += "\r\n" + NameOfList(path) + (reason.empty() ? "" : " (" + reason + ")");
}

} // namespace

void TRowlists::Add(ListKind kind, const TDataList &rows) {
  // Indexed by the value of ListKind, so the order here has to follow that of the enum.
  TEntrySet *const sets[] = {&emails_, &domains_, &bounces_, &abuses_};
  TEntrySet &set = *sets[static_cast<size_t>(kind)];
  const int column = LookUpColumn(rows, kind);
  if (column < 0) return;
  set.Reserve(rows.GetCount());
  for (const TRow row : rows.Rows()) set.Add(row.GetField(column));
  const auto read = [&](const TRow &row) { return ReadEntries(TrimView(row.GetField(column)), kind); };
  const auto meansOthers = [&](const TRow &row) {
    const std::vector<std::string> meant = read(row);
    return !meant.empty() && (meant.size() > 1 || meant[0] != TrimView(row.GetField(column)));
  };
  // The raw cells are in the set already. This adds what a cell means beyond its own text: several
  // entries, or one that is written differently.
  for (const TRow &row : RowsWhere(rows.Rows(), meansOthers))
    for (const std::string &meant : read(row)) set.Add(meant);
  // Only a list of addresses can have whole domains among its entries; these go to domains_ as
  // well.
  if (kind != ListKind::Emails) return;
  const auto domainsOf = [&](const TRow &row) {
    std::vector<std::string> domains = WholeDomainsIn(row.GetField(column));
    if (std::string typed = TypedDomain(TrimView(row.GetField(column))); !typed.empty()) // by an earlier version
      domains.push_back(std::move(typed));
    return domains;
  };
  for (const TRow &row : RowsWhere(rows.Rows(), [&](const TRow &row) { return !domainsOf(row).empty(); }))
    for (const std::string &domain : domainsOf(row)) domains_.Add(domain);
}

bool TRowlists::IsInBlackList(std::string_view address) const {
  const std::string_view folded = TEntrySet::Folded(address);
  if (emails_.HasFolded(folded)) return true;
  // The check for an empty set spares an MD5 for each address when there are no keys.
  if (!keys_.empty() && keys_.contains(lowercaseStringToMd5(TrimView(address)))) return true;
  if (!seen_.empty() && seen_.contains(SeenAddress(address))) return true;
  const size_t at = folded.find('@'), dot = folded.rfind('.');
  if (domains_.HasFolded(TrimView(at == folded.npos ? folded : folded.substr(at + 1)))) return true;
  return dot != folded.npos && domains_.HasFolded(folded.substr(dot));
}

bool TRowlists::IsInBounceList(std::string_view address) const { return bounces_.Has(address); }

bool TRowlists::IsInAbusesList(std::string_view address) const { return abuses_.Has(address); }

/// Who has unsubscribed and isn't in a blacklist yet. Gives them, but for those whose other address it may be.
static std::vector<std::string> AddUnsettled(TRowlists &lists, const std::string &folder,
                                             const std::vector<std::string> &blacklists, Doubtful doubtful,
                                             const TIsOfAnother &isOfAnother) {
  // By file name alone, whatever the case or the folder.
  const auto isTicked = [&](const std::string &name) {
    return std::ranges::any_of(blacklists,
                               [&](const std::string &path) { return EqualNoCase(FileNameOf(path), name); });
  };
  const auto isReadOrOfAnother = [&](const TUnsettledPerson &person) { // by anybody, when nobody says who sends
    return isOfAnother ? isOfAnother(person.To) : person.To != ToWhom(person);
  };
  std::vector<std::string> added;
  for (const TUnsettledPerson &person : LoadUnsettled(folder)) {
    const bool isDoubtful = person.Claim == TClaim::Doubtful || person.Claim == TClaim::Moved || IsByMail(person.Claim);
    // Dismissed and told claims never block. Doubtful and moved ones and those by mail block
    // unless the caller lets them be written to; those by mail don't either when they are an order
    // or concern another sender.
    const bool isFree = person.Claim == TClaim::Dismissed || person.Claim == TClaim::Told ||
                        (isDoubtful && doubtful == Doubtful::MayBeWrittenTo) ||
                        (IsByMail(person.Claim) && (person.IsOrder || isReadOrOfAnother(person)));
    if (isFree || !isTicked(person.List)) continue;
    if (IsKeyOfPerson(person.Who)) lists.AddKey(person.Who);
    else lists.AddEntry(person.Who);
    // A moved person is blocked but not returned, so nobody goes on to look for further addresses
    // of his.
    if (person.Claim != TClaim::Moved) added.push_back(person.Who);
  }
  return added;
}

/// The other addresses of whoever says no while nobody can be asked about them. The next send of a person asks.
static void AddOtherAddresses(TRowlists &lists, const std::string &folder, const std::vector<std::string> &blacklists,
                              std::vector<std::string> saidNo) {
  const std::optional<std::string> stored = ReadFileIfExists(folder + BesideLists::Seen);
  if (!stored) return;
  // The search starts from the addresses in the blacklists as well, not just from those who said
  // no and aren't settled.
  std::ranges::move(BlockedAddresses(folder, blacklists), std::back_inserter(saidNo));
  std::unordered_set<uint64_t> addresses;
  for (const std::string &who : saidNo) addresses.insert(SeenAddress(who));
  // Pairs of addresses from dismissed claims, handed over so that one isn't taken for the other's.
  TSeenAddresses::TPairs different;
  for (const TUnsettledPerson &person : LoadUnsettled(folder))
    if (person.Claim == TClaim::Dismissed) different.emplace(SeenAddress(person.Message), SeenAddress(person.Who));
  lists.AddSeen(TSeenAddresses(*stored).OthersOf(addresses, different));
}

TRowlistsAnswer ReadRowlists(const std::string &blacklistsFolder, const std::vector<std::string> &blacklists,
                             const TEditedRows &edited, Doubtful doubtful, const TIsOfAnother &isOfAnother) {
  const auto lists = std::make_shared<TRowlists>();
  std::string unreadable, missing;
  const auto add = [&](const std::string &path) {
    // Rows that the caller has open take the place of the file, which isn't read then.
    if (const TDataList *open = edited ? edited(path) : nullptr) return lists->Add(KindOfList(path), *open);
    TDataList rows;
    try {
      // Has to be asked before LoadList, as such a file is read in its own way.
      if (IsBlockedElsewhereFile(path)) return AddBlockedElsewhere(*lists, path);
      LoadList(rows, path);
      lists->Add(KindOfList(path), rows);
    } catch (const ETovarelle &error) {
      AddName(unreadable, path, error.what());
    }
  };
  try {
    // A failure here is noted like that of a list, and the lists are read nevertheless.
    TakeCopies(blacklistsFolder);
  } catch (const ETovarelle &error) {
    AddName(unreadable, blacklistsFolder, error.what());
  }
  for (const std::string &path : blacklists) {
    // When the path is gone but was a copy, its original is read instead. It is reported as
    // missing only if there is no original either.
    const std::string original = FileExists(path) ? "" : OriginalOfCopy(path); // a campaign may still name the copy
    if (original.empty() && !FileExists(path)) AddName(missing, path);
    add(original.empty() ? path : original);
  }
  try {
    if (doubtful == Doubtful::Wait) FindBlockedBefore(blacklistsFolder, blacklists);
    const std::vector<std::string> saidNo = AddUnsettled(*lists, blacklistsFolder, blacklists, doubtful, isOfAnother);
    // Needs the people whom AddUnsettled has just returned. When doubtful ones may be written to,
    // other addresses aren't looked for.
    if (doubtful == Doubtful::Wait) AddOtherAddresses(*lists, blacklistsFolder, blacklists, saidNo);
  } catch (const ETovarelle &error) {
    AddName(unreadable, "Unsubscribed", error.what());
  }
  // Bounces and complaints are read whichever blacklists were given.
  add(blacklistsFolder + ListName::Bounces);
  add(blacklistsFolder + ListName::Abuses);
  TRowlistsAnswer answer{.Lists = lists};
  if (!unreadable.empty()) answer.Error = LocFormat("qsListsUnreadable", unreadable);
  if (!missing.empty()) answer.Missing = LocFormat("qsListsMissing", missing);
  return answer;
}
