/*
 * Judges and mends the addresses of a recipient list, and decides what becomes of rows that share
 * one. Rows count as copies when their trimmed, lower-case addresses are equal; TellsMore picks
 * the one that stays, and KeepValuesOfCopies can hand on values and refusals of the others while
 * they are still in the list. FindMarks reports rows and corrections without changing the list,
 * while CorrectAddresses, UseFirstAddresses and TakeRefusals write to it between BeginUpdate and
 * EndUpdate.
 */
#include "recipients/RecipientRules.h"
#include "base/Errors.h"
#include "campaign/RowAddress.h"
#include "data/ColumnNames.h"
#include "data/DataContents.h"
#include "data/DictionaryList.h"
#include "data/RowsWhere.h"
#include "deliverability/bounces/Wishes.h"
#include "deliverability/lists/RowRefusals.h"
#include "engine/hashing/HashTab.h"
#include "recipients/Mailboxes.h"
#include "recipients/Namesakes.h"
#include "recipients/NotedAddresses.h"
#include "recipients/PersonNumbers.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

/// Which rows go when each address stays once: of its copies the one that tells most stays. Rows without an address may be
/// different people.
std::vector<bool> FindCopies(const TDataList &list, int email, TProgress *progress) {
  std::vector<bool> goes(static_cast<size_t>(list.GetCount()));
  THashTab staying(THashTab::ExactKeys); // the index of the row by its lower-case address
  staying.SetCapacity(std::max(list.GetCount(), 100));
  for (int i = 0; i < list.GetCount(); ++i) {
    StepRow(progress, i, list.GetCount());
    const std::string_view address = TrimView(list.Get(i).GetField(email));
    if (address.empty()) continue;
    const std::string lower = LowerText(address);
    int32_t place = -1;
    // A new address is simply remembered. For a known one `place` leads to the row that stays so
    // far, and the winner takes its entry, so a third copy is compared with the best of the first
    // two: if row 7 beats row 3, row 3 goes and row 9 meets row 7.
    if (staying.InsertKey(TBlock(lower.data(), static_cast<int32_t>(lower.size())), static_cast<uint32_t>(i), place))
      continue;
    const int other = static_cast<int>(staying.GetData(place));
    const bool isBetter = TellsMore(list.Get(i), list.Get(other), email);
    goes[static_cast<size_t>(isBetter ? other : i)] = true;
    if (isBetter) staying.SetData(place, static_cast<uint32_t>(i));
  }
  return goes;
}

// `Address` is the corrected one. It is kept here because the decision about the name falls after
// all rows have been read.
struct TNameOfRow {
  TRow Row;
  std::string Name, Address;
};

/// The name in "Anne Martin <anne@x.example>" or "anne@x.example (Anne Martin)", when no other column of the row holds its
/// words; else empty.
std::string UnheldName(const TRow &row, int email, std::string_view address) {
  const std::string_view typed = row.GetField(email);
  const bool isBeside = typed.find_first_of("<(") != typed.npos && typed.find(address) != typed.npos;
  std::string name = Trim(Replace(Replace(Replace(typed, address, ""), "<>", ""), "()", ""));
  if (!isBeside || name.find('@') != name.npos) return "";
  std::string_view unlabelled = name;
  if (TakeMailLabel(unlabelled) == MailLabel::People) name = std::string(unlabelled);
  UnWrap(name, '(', ')');
  name = Unquote(name);
  // Joined with spaces, so that no word arises across two columns. With "Anne" in one column and
  // "Martin" in another, nothing is left to keep; if "Martin" is missing, the whole name is
  // returned and not just that word.
  std::string others;
  for (int field = 0; field < row.GetfieldCount(); ++field)
    if (field != email) others.append(row.GetField(field)).append(" ");
  const std::vector<std::string> words = ParseTokens(name, " ,");
  const auto isHeld = [&](const std::string &word) { return PosFromNoCase(word, others) != std::string::npos; };
  return std::all_of(words.begin(), words.end(), isHeld) ? "" : name;
}

/// Before an address may also stand what people know of its owner: "DO NOT MAIL <ann@x.example>". No list of words ends that,
/// so something has to speak for a name: the address, the other columns, a known first name, or that the row has none yet.
/// `areCapitalsUsual` says how this list writes names.
bool IsName(const TNameOfRow &found, int email, const TDicoPrenoms *firstNames, bool areCapitalsUsual) {
  if (IsEmail(CorrectEmail(found.Address + " (" + found.Name + ")"))) return true; // the address knows it
  // Starts with a space and gets one after each value, so that the search below matches whole
  // words: "Lee" is found in " lee " but not in " leeds ".
  std::string others = " ";
  bool hasName = false;
  for (int field = 0; field < found.Row.GetfieldCount(); ++field) {
    const TFieldDef &column = found.Row.Table().Fields()[field];
    if (field == email || column.IsOwn() || found.Row.IsEmptyField(field)) continue;
    others.append(FoldText(found.Row.GetField(field))).append(" ");
    const ContentKind content = found.Row.Table().GetFieldContent(field);
    hasName |= content == ContentKind::FirstName || content == ContentKind::LastName;
  }
  constexpr size_t shortestName = 3; // "Lee"
  for (const std::string &word : ParseTokens(found.Name, " ,.;:\"")) {
    TDicoPrenoms::TPrenom known;
    if (word.size() < shortestName) continue;
    if (others.find(" " + FoldText(word) + " ") != others.npos) return true;
    if (firstNames && firstNames->GetBestPrenom(word, known)) return true;
  }
  // Nothing has spoken for a name so far. It is believed if the row has no first or last name yet,
  // unless it is in capitals in a list that doesn't usually write names so; "DO NOT MAIL" fails
  // there.
  return !hasName && (areCapitalsUsual || !IsInCapitals(found.Name));
}

/// Into the column of last names, or a new one when that holds something else.
void KeepNames(TDataList &list, const std::vector<TNameOfRow> &names) {
  if (names.empty()) return;
  int field = list.GetFieldByContent(ContentKind::LastName);
  const auto isTaken = [&](const TNameOfRow &name) { return !name.Row.IsEmptyField(field); };
  // One filled cell among these rows is enough for a new column, so no last name is overwritten.
  // `isTaken` needs a valid index and is reached only when there is one. The new column gets the
  // content LastName only if no other has it.
  if (field < 0 || std::any_of(names.begin(), names.end(), isTaken)) {
    const std::string caption = Replace(TDataContents::NameFromContent(ContentKind::LastName), " ", "_");
    const bool isFree = CanMakeColWithCaption(caption, list);
    field = list.InsertColumn(-1, FieldType::Str, field < 0 ? ContentKind::LastName : ContentKind::None,
                              isFree ? caption : GetNextFreeColumnNameFrom(list, caption));
  }
  for (const auto &[row, name, address] : names) row.SetField(field, name);
}

bool HaveSameValue(const TRow &one, const TRow &other, int field) {
  const std::string_view value = one.GetField(field), known = other.GetField(field);
  if (value == known) return true;
  std::string compared, comparedKnown;
  AppendCompared(compared, value);
  AppendCompared(comparedKnown, known);
  return compared == comparedKnown;
}

/// Of two rows with one address; `fields` are those that both fill. People marry and move, and keep their number or first name.
bool AreOnePerson(const TRow &one, const TRow &other, const std::vector<int> &fields) {
  const auto isSame = [&](int field) { return HaveSameValue(one, other, field); };
  // The order of the tests matters. Equal values in all common fields settle it, also when there
  // are no common fields; different first names then rule it out, even with an equal number. One
  // equal number is enough after that. At the end any numbers are known to differ, so a shared
  // first name counts only if MayBeOthers doesn't object.
  if (std::ranges::all_of(fields, isSame)) return true;
  if (HaveOtherFirstNames(one, other)) return false; // a household may share a number
  std::vector<int> numbers;
  for (const int field : fields)
    if (NumbersPeople(one.Table().getFieldCaption(field))) numbers.push_back(field);
  if (std::ranges::any_of(numbers, isSame)) return true;
  return ShareFirstName(one, other) && (numbers.empty() || !MayBeOthers(one, other));
}

/// "A. Berg" for "Anna Berg", "Hauptstr. 5" for "Hauptstraße 5", and "-" for anything: it tells nothing new.
bool IsShortFor(std::string_view value, std::string_view known) {
  const auto wordsOf = [](std::string_view text) {
    std::vector<std::string> words;
    for (const std::string &word : ParseTokens(text, " .,;-?/")) AppendCompared(words.emplace_back(), word);
    return words;
  };
  const std::vector<std::string> words = wordsOf(value), full = wordsOf(known);
  auto at = full.begin();
  // Words must appear in the same order, as each search starts behind the last match: "Berg Anna"
  // isn't short for "Anna Berg", because nothing follows "Berg" there. A word with a digit has to
  // match whole, or house number 5 would pass for 55. Without any words the answer is yes.
  return std::ranges::all_of(words, [&](const std::string &word) {
    const bool isNumber = word.find_first_of("0123456789") != word.npos;
    at = std::find_if(at, full.end(),
                      [&](const std::string &other) { return isNumber ? other == word : other.starts_with(word); });
    return at != full.end() && (++at, true);
  });
}

/// Rows that go, each with the one that stays at its address.
std::vector<std::pair<TRow, TRow>> CopiesOf(const TDataList &list, const std::vector<TRow> &going,
                                            const TPresentAddresses &moved) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  // Rows in `moved` are matched by their present address instead of the one in the cell.
  const auto keyOf = [&](const TRow &row) {
    const auto present = moved.find(row.Id());
    return LowerText(TrimView(present == moved.end() ? row.GetField(email) : present->second));
  };
  std::unordered_map<std::string, TRow> staying;
  std::unordered_set<int> gone;
  for (const TRow &row : going) {
    gone.insert(list.IndexOf(row));
    // Enters the wanted addresses with an empty row, which the pass over the list fills in. An
    // address whose rows all go keeps the empty one and yields no pair.
    if (std::string key = keyOf(row); !key.empty()) staying.emplace(std::move(key), TRow());
  }
  // `gone` keeps a row that goes from being taken for the one that stays. If several stay at an
  // address, the last of them is used.
  for (int i = 0; i < list.GetCount() && !staying.empty(); ++i)
    if (const auto copy = staying.find(keyOf(list.Get(i))); copy != staying.end() && !gone.contains(i))
      copy->second = list.Get(i);
  std::vector<std::pair<TRow, TRow>> copies;
  for (const TRow &row : going) {
    const auto found = staying.find(keyOf(row));
    if (found != staying.end() && found->second) copies.emplace_back(row, found->second);
  }
  return copies;
}

/// Beside the address.
bool IsSaid(const TRow &row, int field, int email) {
  return field != email && !row.Table().Fields()[field].IsOwn() && !row.IsEmptyField(field);
}

/// What both say, and what the first one alone does.
struct TSaid {
  std::vector<int> Both, Missing;
  TSaid(const TRow &row, const TRow &other) {
    const int email = row.Table().GetFieldByContent(ContentKind::Email);
    for (int field = 0; field < row.GetfieldCount(); ++field)
      if (IsSaid(row, field, email)) (other.IsEmptyField(field) ? Missing : Both).push_back(field);
  }
};

} // namespace

bool TellsMore(const TRow &later, const TRow &earlier, int email) {
  // Turned round so that `later` has the higher Id, which makes the result independent of the
  // order of the arguments.
  if (later.Id() < earlier.Id()) return !TellsMore(earlier, later, email); // somebody has sorted the list
  int more = 0;
  bool isSame = true;
  for (int field = 0; field < later.GetfieldCount(); ++field) {
    if (field == email || later.Table().Fields()[field].IsOwn()) continue;
    // Adds 1 for a field that only the later row fills and takes 1 off for one that only the
    // earlier row fills. With 4 fields against 3 the later row wins. On a tie it wins if any value
    // differs, being newer; if all are equal the earlier one stays.
    more += earlier.IsEmptyField(field) - later.IsEmptyField(field);
    isSame &= earlier.GetField(field) == later.GetField(field);
  }
  return more > 0 || (more == 0 && !isSame);
}

// Works in two rounds. The first fills empty fields of the rows that stay and notes how old each
// value is; the second replaces filled ones with newer values. The rows in `going` must still be
// in the list, as CopiesOf looks up their indexes.
void KeepValuesOfCopies(TDataList &list, const std::vector<TRow> &going, const TPresentAddresses &moved,
                        const TIsRenewed &isRenewed) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (email < 0) return;
  std::vector<std::pair<TRow, TRow>> copies = CopiesOf(list, going, moved), people, former;
  // Keeps the values as they were, because a refusal may stand in a cell that the second round
  // overwrites.
  const TDataList before = list;
  list.BeginUpdate();
  // The highest Id comes first, so the newest copy fills a gap and older ones find it filled.
  std::ranges::sort(copies, std::greater(), [](const auto &copy) { return copy.first.Id(); });
  // Pairs compare by their first part, so a renewed value beats any that isn't, whatever the Ids;
  // among equals the higher Id is newer.
  const auto ageOf = [&](const TRow &row, int field) { // later rows have newer values
    return std::pair(isRenewed && isRenewed(row, field), row.Id());
  };
  std::map<std::pair<TRowId, int>, std::pair<bool, TRowId>> latest; // of what rows that stay have from others
  for (const auto &[row, other] : copies) {
    const auto &[both, missing] = TSaid(row, other);
    // A row that has moved came with another address, so it is turned away only if the names
    // contradict each other and the birthdays don't agree. A row at the same address has to pass
    // AreOnePerson.
    if (moved.contains(row.Id())
            ? (HaveOtherNames(row, other) || HaveOtherFirstNames(row, other)) && !HaveSameBirthday(row, other)
            : !AreOnePerson(row, other, both))
      continue;
    for (const int field : missing) {
      other.SetField(field, std::string(row.GetField(field)));
      latest.emplace(std::pair(other.Id(), field), ageOf(row, field));
    }
    // Moved rows fill gaps but replace nothing. Without `isRenewed` the Id alone decides the age,
    // so older rows can be left out here.
    if (!moved.contains(row.Id()) && (isRenewed || row.Id() > other.Id())) people.emplace_back(row, other);
  }
  for (const auto &[row, other] : people) // once it is clear who is who: their names may change
    for (int field = 0; field < row.GetfieldCount(); ++field) {
      if (!IsSaid(row, field, email)) continue;
      const std::string value(row.GetField(field));
      const auto known = latest.find({other.Id(), field});
      const auto age = ageOf(row, field);
      // If row 5 stays and row 12 goes, age 12 beats 5 and the value is replaced. If row 12 had
      // filled that gap in the first round, `latest` holds 12: row 12 itself is no newer and row 9
      // is older, so both are passed over.
      if (age <= (known == latest.end() ? ageOf(other, field) : known->second)) continue;
      if (!HaveSameValue(row, other, field)) {
        // An abbreviation doesn't replace the full form, and the age stays too, so that another
        // copy is still measured against the value that is there.
        if (IsShortFor(value, other.GetField(field))) continue;
        other.SetField(field, value);
        if (former.empty() || former.back().second != other) former.emplace_back(TRow(before, other.Id()), other);
      }
      latest.insert_or_assign({other.Id(), field}, age);
    }
  // `copies` still has the pairs that were judged to be different people, since refusals go by the
  // mailbox and not by the person.
  std::ranges::move(former, std::back_inserter(copies)); // what says no there stays, too
  KeepRefusals(copies, {CellSaysNo, MayBeNo});           // whoever reads that mailbox
  list.EndUpdate();
}

std::vector<TRow> OthersAmongCopies(const TDataList &list, const std::vector<TRow> &going) {
  std::vector<TRow> others;
  for (const auto &[row, other] : CopiesOf(list, going, {}))
    if (!AreOnePerson(row, other, TSaid(row, other).Both)) others.push_back(row);
  return others;
}

void TakeRefusals(TDataList &part, const TDataList &whole) {
  const int email = part.GetFieldByContent(ContentKind::Email);
  if (email < 0) return;
  std::unordered_multimap<std::string, TRow> people;
  const TNotedAddresses noted(whole);
  TReachedPeople reached;
  part.BeginUpdate();
  for (const TRow row : part.Rows()) {
    // A copy of the text, because SetAddress may replace the cell while the bare address is still
    // needed as the key.
    const std::string address(TrimView(row.GetField(email)));
    if (IsEmail(address)) people.emplace(LowerText(address), row);
    // A cell with a note isn't equal to the bare address and would be missed by the search below,
    // so the noted form is taken over here.
    if (const std::string_view cell = noted.CellOf(address); !cell.empty() && cell != address)
      SetAddress(reached, part, row, std::string(cell), PersonOfRow::Same);
  }
  std::vector<std::pair<TRow, TRow>> rows;
  for (const TRow row : whole.Rows()) {
    const auto [first, end] = people.equal_range(LowerText(TrimView(row.GetField(email))));
    // Rows with the same line have nothing to tell each other and are skipped.
    for (auto person = first; person != end; ++person)
      if (person->second.TabLine() != row.TabLine()) rows.emplace_back(row, person->second);
  }
  KeepRefusals(rows, {CellSaysNo, MayBeNo});
  part.EndUpdate();
}

void StepRow(TProgress *progress, int row, int count) {
  constexpr int rows = 1 << 12;
  // Reports at rows 0, 4096, 8192 and so on, to keep the cost low in long loops. When Step returns
  // false, EAbort leaves the caller's loop.
  if (progress && row % rows == 0 && !progress->Step(row, count)) throw EAbort();
}

void CorrectAddresses(TDataList &list, TProgress *progress, std::vector<std::string> *changed) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (email < 0 || list.GetFieldByContent(ContentKind::Md5) < 0) return;
  list.BeginUpdate();
  int done = 0;
  std::vector<TNameOfRow> names;
  TReachedPeople people; // of this list alone
  for (const TRow row : list.Rows()) {
    StepRow(progress, done++, list.GetCount());
    const std::string_view typed = row.GetField(email);
    if (typed.empty()) continue;
    const std::string address = CorrectEmail(typed);
    if (address != typed) {
      const bool isSame = LowerText(ReadableEmail(address)) == LowerText(TrimView(typed)); // "jan@müller.example"
      if (changed && !isSame && !TrimView(typed).empty() && PosFromNoCase(address, typed) == std::string::npos)
        changed->push_back(std::string(typed) + " → " + address);
      // Has to run before SetAddress, while the cell still holds the name.
      if (std::string name = UnheldName(row, email, address); !name.empty())
        names.push_back({row, std::move(name), address});
    }
    SetAddress(people, list, row, address, PersonOfRow::Same);
  }
  // Behind an address a note is taken for one everywhere.
  const auto inCapitals =
      std::ranges::count_if(names, [](const TNameOfRow &found) { return IsInCapitals(found.Name); });
  // More than half is needed: 2 of 3 names in capitals make it usual, 2 of 4 don't.
  const bool areCapitalsUsual = 2 * inCapitals > std::ssize(names);
  const auto firstNames = names.empty() ? nullptr : LockDictionaries().GetDefault(2);
  // What isn't a name goes back behind its address in brackets, so it isn't lost. This is finished
  // before KeepNames writes, because IsName looks at the other columns and would take a name just
  // filled in for an old one.
  std::erase_if(names, [&](const TNameOfRow &found) {
    if (IsName(found, email, firstNames.get(), areCapitalsUsual)) return false;
    SetAddress(people, list, found.Row, found.Address + " (" + found.Name + ")", PersonOfRow::Same);
    return true;
  });
  KeepNames(list, names);
  list.EndUpdate();
}

int ColumnOfOthers(const TCustomDataList &list) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  return email < 0 ? -1 : list.Fields().FindByCaption(list.getFieldCaption(email) + "_1");
}

std::vector<std::string> OtherAddressesOf(const TRow &row, int others) {
  if (others < 0 || row.IsEmptyField(others)) return {};
  std::vector<std::string> addresses = SeveralEmails(row.GetField(others));
  // When SeveralEmails finds nothing, the cell may still hold a single address, so it is tried as
  // one.
  if (std::string address = CorrectEmail(row.GetField(others)); addresses.empty() && IsEmail(address))
    addresses.push_back(std::move(address));
  return addresses;
}

std::vector<TMovedPerson> UseFirstAddresses(TDataList &list, int email, const TDataList &known, TReachedPeople &reached,
                                            std::vector<std::string> *changed, int others) {
  const std::vector<TRow> rows = RowsWhere(list.Rows(), [email](const TRow &row) {
    const size_t count = SeveralEmails(row.GetField(email)).size();
    return count > 0 && count <= TNotedAddresses::MostOfOnePerson;
  });
  std::vector<TMovedPerson> people;
  if (rows.empty()) return people;
  const TNotedAddresses noted(list, email), notedBefore(known);
  const bool areRecipients = list.GetFieldByContent(ContentKind::Md5) >= 0;
  // If even one of these rows has something in the given column, it isn't used, so that nothing is
  // overwritten.
  if (others >= 0 && std::ranges::any_of(rows, [others](const TRow &row) { return !row.IsEmptyField(others); }))
    others = -1;
  list.BeginUpdate();
  for (const TRow &row : rows) {
    const std::string typed(row.GetField(email));
    const std::vector<std::string> addresses = SeveralEmails(typed);
    const auto isNoted = [&](const std::string &address) { return noted.Has(address) || notedBefore.Has(address); };
    // One noted address is enough to leave the cell whole, since splitting it could separate the
    // note from the person.
    if (std::ranges::any_of(addresses, isNoted)) continue;
    // Made for the first row that needs it, so no empty column appears when all rows are skipped.
    // It goes to the end, which leaves `email` valid.
    if (others < 0)
      others = list.InsertColumn(-1, FieldType::Str, ContentKind::None,
                                 GetNextFreeColumnNameFrom(list, list.getFieldCaption(email)));
    if (areRecipients) SetAddress(reached, list, row, addresses[0], PersonOfRow::Same);
    else row.SetField(email, addresses[0]);
    std::string rest;
    // Of the addresses a, b and c, a stays in the cell, "b; c" goes into the other column, and b
    // and c are each returned with a as the address the person has now.
    for (size_t i = 1; i < addresses.size(); ++i) {
      rest += (rest.empty() ? "" : "; ") + addresses[i];
      people.push_back({KeyOfAddress(addresses[i], known), addresses[0]});
    }
    row.SetField(others, rest);
    if (changed) changed->push_back(typed + " → " + addresses[0]);
  }
  list.EndUpdate();
  return people;
}

bool CanBeWrittenTo(std::string_view address) {
  // An empty address passes, and so does one that CorrectEmail can mend.
  return address.empty() || IsEmail(address) || IsEmail(CorrectEmail(address));
}

void MarkUnusableAddresses(TDataList &list, std::span<const TRow> rows) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  const TNotedAddresses noted(list);
  list.BeginUpdate();
  for (const TRow &row : rows)
    if (!CanBeWrittenTo(row.GetField(email))) row.SetFlag(RowFlag::Marked, true);
  // Goes through the whole list, not just the given rows, because a note may concern an address
  // that stands in older rows too.
  for (const TRow row : list.Rows())
    if (noted.Has(row.GetField(email))) row.SetFlag(RowFlag::Marked, true);
  list.EndUpdate();
}

void MarkUnusableAddresses(TDataList &list, int first) {
  std::vector<TRow> rows;
  for (int i = first; i < list.GetCount(); ++i) rows.push_back(list.Get(i));
  MarkUnusableAddresses(list, rows);
}

unsigned TAddressLists::UsableRules() const {
  unsigned rules = MarkRule::Duplicates | MarkRule::Invalid;
  if (IsInBlackList) rules |= MarkRule::Blacklist;
  if (IsInBounceList) rules |= MarkRule::Bounces;
  if (IsInAbusesList) rules |= MarkRule::Abuses;
  return rules;
}

TMarks FindMarks(const TDataList &list, unsigned rules, const TAddressLists &lists, TProgress *progress) {
  TMarks marks;
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (email < 0) return marks;
  const auto isListed = [&](unsigned rule, const TAddressLists::THas &has, std::string_view address) {
    return (rules & rule) && has && has(address);
  };
  // Stays empty without the rule for duplicates, which is why the index is checked against its
  // size below.
  const std::vector<bool> isCopy =
      rules & MarkRule::Duplicates ? FindCopies(list, email, progress) : std::vector<bool>();
  const TNotedAddresses noted(list);
  int done = 0;
  for (const TRow row : list.Rows()) {
    const auto index = static_cast<size_t>(done++);
    StepRow(progress, static_cast<int>(index), list.GetCount());
    const std::string_view address = TrimView(row.GetField(email));
    if (rules & MarkRule::Correct)
      if (std::string mended = CorrectEmail(address); !EqualNoCase(mended, address))
        marks.Corrections.push_back({row.Id(), std::move(mended)});
    const bool isDuplicate = index < isCopy.size() && isCopy[index];
    marks.Duplicates += isDuplicate;
    // For an address with a note, KeepNoted decides, and IsEmail isn't asked.
    const bool isNoted = noted.Has(address), isInvalid = isNoted ? !(rules & MarkRule::KeepNoted) : !IsEmail(address);
    // A row is reported once, and the lists come last: a copy that is also blacklisted counts in
    // Duplicates and not in Listed, and one that is on two lists adds 1 to Listed.
    if (isDuplicate || ((rules & MarkRule::Invalid) && isInvalid)) {
      marks.Rows.push_back(row.Id());
    } else if (isListed(MarkRule::Blacklist, lists.IsInBlackList, address) ||
               isListed(MarkRule::Bounces, lists.IsInBounceList, address) ||
               isListed(MarkRule::Abuses, lists.IsInAbusesList, address)) {
      marks.Rows.push_back(row.Id());
      ++marks.Listed;
    }
  }
  return marks;
}
