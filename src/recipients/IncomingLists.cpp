/*
 * Brings people from files, pasted text and database answers into the campaign's list: in its
 * place (ReplaceWith), behind it (Complete) or by renewing it (Renew). On each way addresses are
 * settled first, then people who have had the message elsewhere are looked for by key, number and
 * name. The key column links a row to TReachedPeople: a row with the key of a former address
 * counts as reached from there. On these three ways the questions come before the list is
 * exchanged, so a cancelled one leaves its rows as they were. TListHistory gets functions that put
 * back what belongs to the list.
 */
#include "recipients/IncomingLists.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/DeletedPeople.h"
#include "campaign/FirstSending.h"
#include "campaign/Record.h"
#include "campaign/RowAddress.h"
#include "data/ColumnNames.h"
#include "data/ColumnPairs.h"
#include "data/RowsWhere.h"
#include "recipients/FilledColumns.h"
#include "recipients/GreetingColumn.h"
#include "recipients/ListImport.h"
#include "recipients/Namesakes.h"
#include "recipients/NumberedPeople.h"
#include "recipients/Placeholders.h"
#include "recipients/RecipientRules.h"
#include "recipients/RenewedPeople.h"
#include "recipients/RowTexts.h"
#include "recipients/SameValues.h"
#include "recipients/WordsToRead.h"
#include "shared/Acts.h"
#include "shared/Ciphers.h"
#include "shared/Dates.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

/// How many of the first rows have an address in each of these columns.
std::vector<int> CountAddresses(const TDataList &list, const std::vector<int> &columns) {
  std::vector<int> counts;
  for (const int column : columns) {
    // One count for each column, in the order of `columns`: AskEmailColumn uses the position of
    // the largest count as a position among its captions.
    counts.push_back(0);
    for (int row = 0; row < std::min(list.GetCount(), 100); ++row)
      counts.back() += IsEmail(CorrectEmailWithNote(list.Get(row).GetField(column)));
  }
  return counts;
}

/// The first ones in full: people see whether they mean the same person.
std::string WithFirstOf(const std::vector<std::string> &corrected, std::string text) {
  constexpr size_t shown = 10;
  // Ten of twelve are shown, with "|..." behind them. Exactly ten come without it.
  for (size_t i = 0; i < std::min(corrected.size(), shown); ++i) text += "|" + corrected[i];
  return corrected.size() > shown ? text + "|..." : text;
}

/// `others`: the column that has those to which nothing is sent; empty when the person has left it out.
std::string TextOfAddresses(const TImportedList &imported, const std::vector<std::string> &corrected,
                            const std::string &others) {
  // Either empty or beginning with "||", so that callers can append it to other text. Complete
  // cuts the first two characters off in the end.
  std::string text;
  if (!imported.Several.empty())
    text +=
        "||" + WithFirstOf(imported.Several, LocFormat("qsImportFirstAddresses", imported.Several.size()) +
                                                 (others.empty() ? "" : " " + LocFormat("qsImportOthersIn", others)));
  if (!corrected.empty())
    text += "||" + WithFirstOf(corrected, LocFormat("qsCorrectedAddresses", static_cast<int>(corrected.size())));
  return text;
}

/// Of people whose words somebody has read here: the list has these in a column of its own.
void UseKnownAddresses(std::vector<TFetchedTable> &tables, const TDataList &known) {
  // Renew does this before anything else, because the later steps find and compare people by the
  // address in these cells. Tables that don't fill the list's address column are passed over.
  for (TFetchedTable &table : tables)
    if (const int email = TFilledColumns(table.Infos, known).Address(); email != TFilledColumns::None)
      if (const TReadWords read = TWordsToRead(table.People, email, known).Read(); !read.empty())
        for (const TRow row : table.People.Rows())
          if (const auto person = read.find(Trim(row.GetField(email))); person != read.end())
            row.SetField(email, person->second.Address);
}

/// They have the campaign from a former address, and their rows have its key.
std::vector<TMovedPerson> MovedBefore(const TDataList &list) {
  // Former is a key here, not an address. Other sources of TMovedPerson give an address, and
  // ReachedMistyped and DropKnown have to tell the two apart.
  std::vector<TMovedPerson> moved;
  const int email = list.GetFieldByContent(ContentKind::Email), md5 = list.GetFieldByContent(ContentKind::Md5);
  for (const TRow row : RowsWithForeignKeys(list, true))
    if (IsEmail(row.GetField(email)))
      moved.push_back({std::string(row.GetField(md5)), std::string(row.GetField(email))});
  return moved;
}

/// Those from `first` on get nothing at their present address, and nothing but their names tells so.
std::vector<std::string> AddressesOfMoved(const TDataList &list, size_t first) {
  std::vector<std::string> addresses;
  for (const TMovedPerson &person : MovedBefore(list)) addresses.push_back(person.Address);
  // `first` has to be the number of moved people before rows were added behind the others: with 3
  // before and 5 now, the last 2 stay. The minimum covers a list that has fewer of them now.
  addresses.erase(addresses.begin(), addresses.begin() + static_cast<ptrdiff_t>(std::min(first, addresses.size())));
  return addresses;
}

std::unordered_map<std::string_view, std::string_view> AddressesByKey(const TDataList &list) {
  // The map holds views, so the list has to outlive it and its cells mustn't change meanwhile. Of
  // several rows with one key the first counts.
  std::unordered_map<std::string_view, std::string_view> addresses;
  const int md5 = list.GetFieldByContent(ContentKind::Md5), email = list.GetFieldByContent(ContentKind::Email);
  for (const TRow row : list.Rows()) addresses.emplace(row.GetField(md5), row.GetField(email));
  return addresses;
}

/// Who comes with an address that stood beside his first one, by the key of that.
std::vector<TMovedPerson> AtOtherAddresses(const TDataList &list, int email, const TDataList &known) {
  const int others = ColumnOfOthers(known), emailBefore = known.GetFieldByContent(ContentKind::Email),
            md5 = known.GetFieldByContent(ContentKind::Md5);
  if (others < 0) return {};
  std::unordered_map<std::string, std::string_view> keys;
  for (const TRow &row : RowsWhere(known.Rows(), [others](const TRow &row) { return !row.IsEmptyField(others); }))
    for (const std::string &address : OtherAddressesOf(row, others))
      keys.emplace(LowerText(address), row.GetField(md5));
  // An address that is somebody's own first address here is taken out again, since the newcomer
  // may be that one.
  if (!keys.empty()) // somebody else may have it, and stand here
    for (const TRow row : known.Rows()) keys.erase(LowerText(TrimView(row.GetField(emailBefore))));
  std::vector<TMovedPerson> people;
  if (!keys.empty())
    for (const TRow row : list.Rows())
      if (const auto first = keys.find(LowerText(TrimView(row.GetField(email)))); first != keys.end())
        people.push_back({std::string(first->second), std::string(TrimView(row.GetField(email)))});
  return people;
}

void UseFirstAddressesOf(TImportedList &imported, const TDataList &known) {
  TReachedPeople people; // of this list alone
  TDataList &list = imported.List;
  // A column for further addresses would be added at this index. It exists only if one was made,
  // so callers look at Several, Beside or the unused columns before they use the number.
  imported.OtherAddresses = list.GetfieldCount();
  imported.Beside =
      UseFirstAddresses(list, list.GetFieldByContent(ContentKind::Email), known, people, &imported.Several);
  std::ranges::move(AtOtherAddresses(list, list.GetFieldByContent(ContentKind::Email), known),
                    std::back_inserter(imported.Beside));
}

/// The list gets a column for the others when it has none.
std::vector<TMovedPerson> FirstAddressesOf(std::vector<TFetchedTable> &tables, TDataList &known) {
  TReachedPeople none;
  std::vector<TMovedPerson> people;
  for (TFetchedTable &table : tables)
    if (const int email = TFilledColumns(table.Infos, known).Address(); email != TFilledColumns::None) {
      // Others is set only when this table has grown by a column, which then stands right behind
      // the former ones. The list gets its column once: after that ColumnOfOthers finds it for the
      // following tables.
      const int columns = table.People.GetfieldCount();
      std::ranges::move(UseFirstAddresses(table.People, email, known, none), std::back_inserter(people));
      if (table.People.GetfieldCount() > columns) table.Others = columns;
      if (table.Others >= 0 && ColumnOfOthers(known) < 0)
        known.InsertColumn(
            -1, FieldType::Str, ContentKind::None,
            GetNextFreeColumnNameFrom(known, known.getFieldCaption(known.GetFieldByContent(ContentKind::Email))));
      std::ranges::move(AtOtherAddresses(table.People, email, known), std::back_inserter(people));
    }
  return people;
}

/// What is known of them at their other addresses holds for them, and nobody is asked whether they are the same.
void KnowBeside(TImportedList &imported) {
  // The set holds views into Beside, which is left unchanged. It has to run before
  // AskAboutNamesakes, or people would be asked about pairs that are settled already. As part of
  // Moved they then keep the former key like the others.
  std::set<std::pair<std::string_view, std::string_view>> known;
  for (const auto &[key, address] : imported.Beside) known.emplace(key, address);
  std::erase_if(imported.Namesakes, [&](const TNamesake &person) {
    return known.contains({person.Key, person.Address});
  });
  std::ranges::copy(imported.Beside, std::back_inserter(imported.Moved));
}

std::unordered_set<std::string> AddressesOf(const TDataList &list) {
  std::unordered_set<std::string> addresses;
  const int email = list.GetFieldByContent(ContentKind::Email);
  for (const TRow row : list.Rows()) addresses.insert(LowerText(TrimView(row.GetField(email))));
  return addresses;
}

/// Beside people who are added.
bool AllStay(const TRow &) { return true; }

/// This campaign's own list may come back with corrected addresses, and says that their people have the message.
std::vector<TMovedPerson> FreeMistyped(const TDataList &list, const TReachedPeople &reached,
                                       const std::unordered_map<std::string_view, std::string_view> &addresses) {
  // This changes the rows: they get the key of their present address and lose the sent state, as
  // if the message had not arrived. The pairs go back to FindMoved, which puts them among the
  // namesakes, so a question decides whether they keep the former key after all.
  std::vector<TMovedPerson> people;
  const int md5 = list.GetFieldByContent(ContentKind::Md5), email = list.GetFieldByContent(ContentKind::Email);
  for (const TRow &row : RowsWithForeignKeys(list, true)) {
    const std::string address(row.GetField(email));
    const auto former = addresses.find(row.GetField(md5));
    if (former == addresses.end() || !IsMistyped(former->second, address) || reached.Has(KeyOfAddress(address, list)))
      continue;
    people.push_back({std::string(row.GetField(md5)), address});
    row.SetField(md5, KeyOfAddress(address, list));
    row.SetField(list.GetFieldByContent(ContentKind::Sent), "");
  }
  return people;
}

} // namespace

void TIncomingLists::RunLong(const char *caption, const TDataList &list, const std::function<void(TProgress *)> &work,
                             bool canStop) {
  // Short work runs without a progress window and gets a null pointer, which each `work` has to
  // bear. The length of either list is enough for a window.
  if (!list.IsLong() && !List().IsLong()) return work(nullptr);
  ask_.RunWithProgress(Loc(caption), canStop, [&](TProgress &progress) { work(&progress); });
}

/// Where the list comes from returns with it. `moved`: who counts as reached at these addresses because of the step alone.
TListHistory::TBeside TIncomingLists::Source(std::vector<std::string> moved) {
  // The outer function takes down the present state and gives the one that puts it back. The
  // shared flag tells on which side of the step this was: a state from before the step frees
  // `moved` when it returns, one from after it counts them as reached again. Each sets the flag
  // back to what it found, so the step can go back and forth.
  return [this, moved = std::move(moved), areReached = std::make_shared<bool>(false)] {
    const TCampaignPreferences &now = campaign_.Preferences;
    const bool wereReached = std::exchange(*areReached, true); // the step follows, or its return
    return [this, file = now.LastImportFile, since = now.PeopleSince, owners = now.PeopleOf, tables = now.AutoUpdate,
            renewed = campaign_.Renewed, moved, areReached, wereReached, leftOut = LeftOut()()] {
      leftOut();
      *areReached = wereReached;
      if (!moved.empty() && wereReached) campaign_.Reached.ReachElsewhere(List(), moved);
      if (!wereReached) campaign_.Reached.Free(List(), moved);
      campaign_.Renewed = renewed;
      campaign_.ChangePreferences([&](TCampaignPreferences &settings) {
        settings.LastImportFile = file;
        settings.PeopleSince = since;
        settings.PeopleOf = owners;
        settings.AutoUpdate = tables;
      });
    };
  };
}

TListHistory::TBeside TIncomingLists::LeftOut() {
  return [this] {
    return [this, people = PeopleLeftOut(campaign_.Folder)] { SetPeopleLeftOut(campaign_.Folder, people); };
  };
}

/// Whoever gets the message again with another list has it all the same when that was the wrong one, and gets it when the list
/// returns.
TListHistory::TBeside TIncomingLists::SourceAnd(const TReachedPeople &reached, int reachedBefore) {
  // KeepReached has changed the count of those reached before by the time this first runs, so the
  // old number has to be handed in. Later runs read it from the preferences. The first state takes
  // the clearing back with `reached`, a later one frees the same people again.
  return [=, this, source = Source(), hasCome = std::make_shared<bool>(false)] {
    const bool returns = std::exchange(*hasCome, true);
    return [=, this, putBack = source(), now = campaign_.Reached,
            count = returns ? campaign_.Preferences.Tracking.ReachedBefore : reachedBefore] {
      putBack();
      *hasCome = returns;
      if (returns) campaign_.Reached.FreeAgain(reached, now);
      else campaign_.Reached.TakeBackClearing(reached);
      campaign_.ChangePreferences([&](TCampaignPreferences &settings) { settings.Tracking.ReachedBefore = count; });
    };
  };
}

std::optional<int> TIncomingLists::AskEmailColumn(const TDataList &list) const {
  const std::vector<int> columns = PlaceholderColumns(list);
  // A single column whose first row has an address needs no question. Without dialogs other lists
  // give nothing.
  if (columns.size() == 1 && list.GetCount() && IsEmail(CorrectEmailWithNote(list.Get(0).GetField(columns[0]))))
    return columns[0]; // nothing but addresses
  if (!Dialogs || columns.empty()) return std::nullopt;
  std::vector<std::string> captions;
  for (const int column : columns) captions.push_back(list.getFieldCaption(column));
  const std::vector<int> counts = CountAddresses(list, columns);
  const auto filled = std::ranges::count_if(counts, [](int count) { return count > 0; });
  const auto likely = static_cast<int>(std::ranges::max_element(counts) - counts.begin());
  const std::optional<int> chosen =
      Dialogs->AskEmailColumn(Loc(filled > 1 ? "qsImportEmailCols" : "qsImportEmailColNotFound"), captions,
                              filled ? std::optional(likely) : std::nullopt);
  // The answer is a position among the captions, not a column: with columns 2 and 5 the answer 1
  // means 5.
  return chosen ? std::optional(columns.at(static_cast<size_t>(*chosen))) : std::nullopt;
}

/// False when the person wants this list to stay.
bool TIncomingLists::AskAboutResults() {
  // Replace and KeepReached read this later, and KeepReached sets it back. An answer from an
  // earlier import must not hold for this one, so it starts with Keep, also where nothing is
  // asked.
  results_ = OldResults::Keep;
  if (!List().GetCount() || !HasResultsOfPeople(campaign_)) return true;
  const std::optional<OldResults> answer = ::AskAboutResults(campaign_, ask_);
  results_ = answer.value_or(OldResults::Keep);
  return answer.has_value();
}

int TIncomingLists::SrcSelectText(const std::string &path) {
  // The results are settled before the file is read, because ReplaceWith relies on `results_`. -1
  // means that nothing has come in; otherwise the result is the length of the new list.
  if (!AskAboutResults()) return -1;
  std::optional<TImportedList> imported = ReadListFile(path, campaign_.Preferences.LastImportFile, ask_);
  return imported ? ReplaceWith(std::move(*imported)) : -1;
}

int TIncomingLists::ImportText(const std::string &text) {
  if (!AskAboutResults()) return -1;
  try {
    return ReplaceWith(RecipientsTextImport(text, Loc("qsClipboard")));
  } catch (const ETovarelle &error) {
    TellImport(error.what(), Picture::Error);
    return -1;
  }
}

TIncomingLists::ImportMode TIncomingLists::AddorReplaceDests(int count) {
  // An empty list has nothing to lose, so nobody is asked. Adding leaves the results alone; only
  // replacing goes on to ask about them, and leaving that question open cancels the whole import.
  if (!List().GetCount()) return ImportMode::Replace;
  const std::string people = count ? LocFormat("qsRecipientsToImport", count) + "|" : "";
  const TAct act = AskAct(ask_, {.text = people + Loc("qsReplaceOrAddDests"),
                                 .caption = Loc("qsDialogCaptionAttention"),
                                 .acts = {"qsComplete", "qsReplace"},
                                 .destroys = true});
  if (act == "qsComplete") return ImportMode::Complete;
  return act && AskAboutResults() ? ImportMode::Replace : ImportMode::Cancel;
}

void TIncomingLists::TellImport(const std::string &text, int picture) {
  ask_.Ask({.text = text, .caption = Loc("qsImportCaption"), .picture = picture});
}

static std::vector<std::string> KnowMoved(TDataList &list, int first, TReachedPeople &reached,
                                          const std::vector<TMovedPerson> &moved);

/// Of these rows, by their keys, those at whose addresses `renewed` knows somebody: whether he is one of them.
static std::map<TRowId, bool> KnownThere(const std::unordered_multimap<std::string, TRow> &rows,
                                         std::string_view renewed) {
  // There are three outcomes for a row. It is missing when no number has its key, true when one of
  // the persons with that key shares a trait with each of its names, and false when none does. A
  // row without names passes as the same person, since there is nothing to contradict.
  std::map<TRowId, bool> found;
  if (rows.empty()) return found;
  const TRenewedPeople before(renewed);
  for (const auto &[number, person] : before.Numbers())
    for (auto [row, end] = rows.equal_range(person.Key); row != end; ++row)
      found[row->second.Id()] |=
          std::ranges::all_of(NamesOfRow(row->second), [&traits = person.Traits](const std::string &name) {
            return CountCommonTraits(TTraits(name).Text(), traits) > 0;
          });
  return found;
}

/// Of the rows from `first` on, who gets nothing because somebody else has had the message at his address. `known` remembers them.
/// `renewed`: the text of TRenewedPeople before they came.
static std::vector<std::string> ReachedAsOthers(const TDataList &list, const TDataList &before, TReachedPeople &known,
                                                std::string_view renewed, int first = 0) {
  // Works in two passes over the rows marked as sent. The first compares names with the former
  // rows of the same key and the same address and sorts out who is the same person. The second
  // asks the remembered numbers about those that remain. IsSent has to be right beforehand, so
  // callers restore the flags first.
  const int sent = list.GetFieldByContent(ContentKind::Sent), email = list.GetFieldByContent(ContentKind::Email),
            md5 = list.GetFieldByContent(ContentKind::Md5), emailBefore = before.GetFieldByContent(ContentKind::Email),
            md5Before = before.GetFieldByContent(ContentKind::Md5);
  std::vector<TRow> reached = RowsWhere(list.Rows(), [sent](const TRow &row) { return IsSent(row, sent); });
  if (first > 0) {
    // Rows are matched by their ids, since `reached` no longer knows positions.
    std::unordered_set<int> added;
    for (int row = first; row < list.GetCount(); ++row) added.insert(list.Get(row).Id());
    std::erase_if(reached, [&](const TRow &row) { return !added.contains(row.Id()); });
  }
  if (reached.empty() || emailBefore < 0) return {};
  std::unordered_multimap<std::string_view, TRow> byKey;
  std::unordered_multimap<std::string, TRow> byAddress;
  for (const TRow row : before.Rows())
    if (!row.IsEmptyField(emailBefore)) {
      byKey.emplace(row.GetField(md5Before), row);
      byAddress.emplace(LowerText(row.GetField(emailBefore)), row);
    }
  // Filled only for addresses at which a row with a former key stands; the check below needs no
  // others.
  std::unordered_multimap<std::string, TRow> beside; // by their addresses, who share one with somebody who has moved
  std::unordered_set<std::string> ofMoved;
  for (const TRow &row : RowsWithForeignKeys(list, true)) ofMoved.insert(LowerText(row.GetField(email)));
  for (const TRow row : list.Rows())
    if (std::string address = ofMoved.empty() ? "" : LowerText(row.GetField(email)); ofMoved.contains(address))
      beside.emplace(std::move(address), row);
  std::vector<std::string> people;
  std::unordered_multimap<std::string, TRow> perhaps; // by their keys
  std::unordered_set<TRowId> succeeding;
  for (const TRow &row : reached) {
    // An empty range passes, as nobody there contradicts. The counter lets 99 comparisons through
    // and fails at the hundredth, so an address shared by 100 rows makes nobody a successor, and
    // the work stays bounded.
    const auto areOthers = [&row](const auto &rows) { // couples have had it together
      int most = 100;                                 // else it is everybody's
      return std::all_of(rows.first, rows.second,
                         [&](const auto &other) { return --most > 0 && IsSuccessorOf(row, other.second); });
    };
    const auto isEmpty = [](const auto &rows) { return rows.first == rows.second; };
    const std::string_view key = row.GetField(md5), address = row.GetField(email);
    const auto former = byKey.equal_range(key);
    if (!areOthers(former)) continue;
    const auto there = byAddress.equal_range(LowerText(address));
    const bool isOwn = key == KeyOfAddress(address, list); // else he has got it at his former address
    if (isOwn && !areOthers(there)) continue;
    // For a row with a former key: the former person counts as here when he had this address
    // before, or when a row at this address may still be him. If no former person is here, the row
    // is taken for him with a new name, after a marriage say, and keeps its message.
    const auto isHere = [&](const auto &other) { // else he is that one under another name
      const auto [one, end] = beside.equal_range(LowerText(address));
      return EqualNoCase(other.second.GetField(emailBefore), address) ||
             std::any_of(one, end, [&](const auto &each) { return !IsSuccessorOf(each.second, other.second); });
    };
    if (!isOwn && !isEmpty(former) && std::none_of(former.first, former.second, isHere)) continue;
    // Former rows with other names are evidence enough for `succeeding`. A row with its own key
    // and no former row at all is only put into `perhaps`, for the remembered numbers to decide.
    const bool wereOthers = !isEmpty(former) || !isEmpty(there);
    if (wereOthers || isOwn) perhaps.emplace(key, row);
    if (wereOthers) succeeding.insert(row.Id());
  }
  const std::map<TRowId, bool> there = KnownThere(perhaps, renewed); // who has left comes back
  // A remembered person with the same names means he has come back, and the row is passed over.
  // One with other names makes the row a successor. Without a remembered person the evidence of
  // the first pass decides. If that is missing too, rows are reported when another one with the
  // same key has other names, but nobody is noted as successor, since it is open which of them has
  // the message.
  for (const TRow &row : reached) {
    const auto person = there.find(row.Id());
    const auto [one, end] = perhaps.equal_range(std::string(row.GetField(md5)));
    const auto isOther = [&row](const auto &other) { return IsSuccessorOf(row, other.second); };
    if (person == there.end() ? succeeding.contains(row.Id()) : !person->second)
      known.NoteSuccessor(row.GetField(md5), row);
    else if (person != there.end() || std::none_of(one, end, isOther)) continue; // else nobody can tell who has it
    people.emplace_back(row.GetField(email));
  }
  return people;
}

/// They count as having the message from their former addresses, and have other names now: a number may have gone to somebody else.
static std::vector<std::string> RenamedWithMessage(const TDataList &before, const TDataList &now,
                                                   const std::vector<TMovedPerson> &moved) {
  if (moved.empty()) return {};
  // Former has to be an address here; a key finds no row and is passed over. Where several rows
  // share an address, the first stands for it.
  const auto byAddress = [](const TDataList &list) {
    std::unordered_map<std::string, TRow> rows;
    const int email = list.GetFieldByContent(ContentKind::Email);
    for (const TRow row : list.Rows()) rows.emplace(LowerText(row.GetField(email)), row);
    return rows;
  };
  const auto former = byAddress(before), present = byAddress(now);
  std::vector<std::string> people;
  for (const TMovedPerson &person : moved)
    if (const auto one = former.find(LowerText(person.Former)), other = present.find(LowerText(person.Address));
        one != former.end() && other != present.end() && IsSent(other->second) &&
        MayBeOthers(one->second, other->second))
      people.push_back(person.Address);
  return people;
}

TReadWords TIncomingLists::AskWhomToWriteTo(const TWordsToRead &words) {
  TReadWords read = words.Ask(ask_);
  if (const std::vector<TWordsBeside> people = words.MayRefuse(read); !people.empty()) emit PeopleMayRefuse(people);
  return read;
}

/// Asks who may be written to, before anything else is looked up by the addresses. The column that has the words then.
int TIncomingLists::ReadWordsBeside(TImportedList &imported) {
  // The question stands between two long steps instead of inside one. Rows of the present list
  // serve as known answers only when its people belong to the same sender. Without any answer the
  // result is -1, and Complete then makes no column for the words.
  TDataList &list = imported.List;
  std::optional<TWordsToRead> words;
  RunLong("qsCorrectingAddresses", list, [&, known = ArePeopleOwn() ? List() : TDataList()](TProgress *) {
    words.emplace(list, list.GetFieldByContent(ContentKind::Email), known);
  });
  const TReadWords read = AskWhomToWriteTo(*words);
  int column = -1;
  if (!read.empty())
    RunLong("qsCorrectingAddresses", list,
            [&, caption = ColumnForWords(list, campaign_, imported.Refresh.IsPresent())](TProgress *) {
              column = UseReadAddresses(list, read, caption);
            });
  return column;
}

// Compares rows by their ids, which works after Append because the longer list began as a copy of
// the former one. ReplaceWith hands in an empty list, so that each marked row counts as new.
std::string TIncomingLists::AboutMarked(const TDataList &former) const {
  std::vector<std::string> cells;
  const int email = List().GetFieldByContent(ContentKind::Email);
  for (const TRow row : List().Rows())
    if (row.GetFlag(RowFlag::Marked) && !TRow(former, row.Id()).GetFlag(RowFlag::Marked))
      cells.emplace_back(row.GetField(email));
  return cells.empty() ? "" : LocFormat("qsImportMarked", cells.size()) + NamesOf(cells);
}

int TIncomingLists::ReplaceWith(TImportedList imported) {
  emit BeforeRefresh();
  // Captions, rows and the text of renewal are taken before Replace and RememberSource change
  // them. The comparisons and messages below need the state from before the import.
  std::vector<std::string> lost = campaign_.Captions(), corrected;
  const TDataList before = List();
  const std::string renewed = campaign_.Renewed;
  TEquivNames names;
  try {
    if (!imported.List.GetCount()) throw ETovarelle(Loc("qsNulResultImport"));
    ReleaseForeignCaptions(imported.List, campaign_.Content.Links);
    if (!Replace(imported, corrected, names)) return -1;
  } catch (const EAbort &) {
    return -1;
  } catch (const ETovarelle &error) {
    TellImport(error.what(), Picture::Error);
    return -1;
  }
  // One entry for each column that came in, in its order, with the caption that the list has given
  // it. RememberSource relies on that order.
  std::vector<std::vector<std::string>> filled;
  for (const TEquivName &name : names) filled.push_back({name.Modified});
  RememberSource(imported, filled);
  TellMoved(imported, MovedBefore(List()));
  emit DestFileChanged();
  std::string result = LocFormat("qsResultImportText", List().GetCount());
  if (imported.HiddenRows) result += "||" + LocFormat("qsImportHiddenRows", imported.HiddenRows);
  if (imported.StruckRows) result += "||" + LocFormat("qsImportStruckRows", imported.StruckRows);
  if (imported.LineBreaks) result += "||" + LocFormat("qsImportLineBreaks", imported.LineBreaks);
  if (imported.UnevenRows) result += "||" + LocFormat("qsImportUnevenRows", imported.UnevenRows, imported.FirstUneven);
  result += TextOfAddresses(imported, corrected,
                            imported.Several.empty() ? "" : List().getFieldCaption(imported.OtherAddresses));
  if (const std::string marked = AboutMarked({}); !marked.empty()) result += "||" + marked;
  // What remains are captions that the new list no longer has. They matter only where the message
  // uses them.
  std::erase_if(lost, [this](const std::string &caption) { return List().Fields().FindByCaption(caption) >= 0; });
  if (const std::string used = UsedPlaceholders(campaign_, lost); !used.empty())
    result += "||" + LocFormat("qsMessageLostCol", used);
  const TDataList &list = List();
  std::vector<std::string> reached, bounced; // somebody else's list may say so of his own letters
  const int sent = list.GetFieldByContent(ContentKind::Sent), email = list.GetFieldByContent(ContentKind::Email);
  for (const TRow &row : RowsWhere(list.Rows(), [sent](const TRow &row) { return IsSent(row, sent); })) {
    const bool hasBounced = ReadSentState(row.GetField(sent)) == SentState::Bounced || campaign_.Reached.IsBarred(row);
    (hasBounced ? bounced : reached).emplace_back(row.GetField(email));
  }
  const std::vector<std::string> moved = AddressesOfMoved(list, 0);
  const std::unordered_set<std::string_view> first(moved.begin(), moved.end());
  // Those who have the message from a former address come first among the names; otherwise the
  // order of the list stays.
  std::stable_partition(reached.begin(), reached.end(),
                        [&](const std::string &address) { return first.contains(address); });
  if (!reached.empty()) result += "||" + LocFormat("qsImportSentRows", reached.size(), NamesOf(reached));
  std::vector<std::string> others;
  // The successors are noted in a copy, which replaces the campaign's own when the work is done.
  TReachedPeople known = campaign_.Reached;
  if (!reached.empty())
    RunLong("qsCorrectingAddresses", list,
            [&](TProgress *) { others = ReachedAsOthers(list, before, known, renewed); });
  campaign_.Reached = std::move(known);
  if (!others.empty()) result += "||" + LocFormat("qsImportReachedAsOthers", others.size(), AllNamesOf(others));
  if (!bounced.empty()) result += "||" + LocFormat("qsImportBouncedRows", bounced.size(), NamesOf(bounced));
  TellImport(result, Picture::Information);
  return List().GetCount();
}

/// Of the rows from `first` on, who is new and gets nothing: somebody who isn't in the list any more has had it at his address.
static std::vector<std::string> ReachedBefore(const TDataList &list, int first) {
  const int sent = list.GetFieldByContent(ContentKind::Sent), email = list.GetFieldByContent(ContentKind::Email),
            md5 = list.GetFieldByContent(ContentKind::Md5);
  // Only rows with the key of their own address count: a former key belongs to somebody who has
  // moved and is reported elsewhere. If one of the rows before `first` has the same key, he still
  // stands in the list and is taken out again. The map names each address once.
  std::map<std::string, std::string, std::less<>> people; // addresses by keys
  for (int i = first; i < list.GetCount(); ++i)
    if (const TRow row = list.Get(i); IsSent(row, sent) && row.GetField(md5) == KeyOfAddress(row.GetField(email), list))
      people.emplace(row.GetField(md5), row.GetField(email));
  for (int i = 0; i < first && !people.empty(); ++i)
    if (const auto known = people.find(list.Get(i).GetField(md5)); known != people.end()) people.erase(known);
  std::vector<std::string> addresses;
  for (const auto &[key, address] : people) addresses.push_back(address);
  return addresses;
}

/// The names that come in are divided as those of this list, or not. Gives the columns from which new ones were made.
static std::vector<int> NamesAsIn(const TDataList &list, TDataList &source) {
  if (!AreNamesInOtherForm(source, list)) return {};
  // `names` has to be read before AddNamesInOtherForm adds columns, and the variables are
  // initialised in this order. The old columns lose their kind first, or the source would have two
  // columns of the same kind. Then the i-th new column takes caption and kind of the list's i-th
  // name column.
  const std::vector<int> names = source.Fields().OfNames(), own = list.Fields().OfNames(),
                         made = AddNamesInOtherForm(source);
  for (const int column : names) source.Fields()[column].Content = ContentKind::None;
  for (size_t i = 0; i < made.size(); ++i) {
    source.Fields()[made[i]].FName = list.getFieldCaption(own[i]);
    source.Fields()[made[i]].Content = list.GetFieldContent(own[i]);
  }
  return names;
}

int TIncomingLists::Complete(TImportedList imported) {
  emit BeforeRefresh();
  TDataList &source = imported.List;
  const std::string renewed = campaign_.Renewed;
  TEquivNames names;
  std::vector<std::string> corrected;
  int columns = 0; // that came in
  int words = -1;  // the one with those that stood beside addresses
  std::vector<int> ofNames;
  try {
    if (!source.GetCount()) throw ETovarelle(Loc("qsNulResultImport"));
    source.SetCodePage(List().GetCodePage());
    ReleaseForeignCaptions(source, campaign_.Content.Links);
    names = NormaliseColumns(source, campaign_.Content.Links,
                             [this](const TDataList &other) { return AskEmailColumn(other); });
    // Further addresses are parted from the first ones before the correction, which so meets one
    // address in a cell.
    RunLong("qsCorrectingAddresses", source, [&, list = List()](TProgress *progress) {
      UseFirstAddressesOf(imported, list);
      CorrectAddresses(source, progress, &corrected);
    });
    words = ReadWordsBeside(imported);
    // Deleted people are settled first, so that nobody is asked about namesakes of rows that don't
    // come in.
    if (!SettleDeleted(imported, List())) return -1;
    if (!imported.NeedsAddress) // contacts say it themselves
      FindMoved(imported, AllStay);
    KnowBeside(imported);
    if (!AskAboutNamesakes(imported, campaign_.Reached)) return -1;
    // Counted before NamesAsIn: indexes from here on belong to columns that were made from the
    // names, not to ones that came in.
    columns = source.GetfieldCount();
    RunLong("qsCorrectingAddresses", source, [&, list = List()](TProgress *) { ofNames = NamesAsIn(list, source); });
  } catch (const EAbort &) {
    return -1;
  } catch (const ETovarelle &error) {
    TellImport(error.what(), Picture::Error);
    return -1;
  }
  TColumnPairs pairs(List(), source);
  pairs.NeedsAddress = imported.NeedsAddress;
  // Further addresses and words beside addresses get a column of their own when no pair has taken
  // them up. This comes before the dialog, so the person sees these pairs and can undo them.
  // Without dialogs the pairs stay as they were found.
  if (const std::vector<int> unused = pairs.Unused();
      !imported.Beside.empty() && std::ranges::count(unused, imported.OtherAddresses))
    pairs.Choose(pairs.AddOneCol(), imported.OtherAddresses);
  if (words >= 0 && std::ranges::count(pairs.Unused(), words)) pairs.Choose(pairs.AddOneCol(), words);
  if ((Dialogs && !Dialogs->PairColumns(pairs)) || pairs.IsEmpty()) return -1;
  // Append exchanges the list, and the reports below have to tell the added rows from the former
  // ones.
  const TDataList former = List();
  const int before = former.GetCount();
  const size_t moved = MovedBefore(former).size();
  try {
    Append(imported, pairs);
  } catch (const EAbort &) {
    return -1;
  }
  InitEnumsGreetingColumn(List());
  // The renewal is remembered by the columns of the request. With four columns and the names in
  // column 2 divided into 4 and 5, a pair from 5 is therefore noted under 2. Pairs without a
  // source or without a column of the list have nothing to note.
  std::vector<std::vector<std::string>> filled(static_cast<size_t>(source.GetfieldCount()));
  for (const auto &[target, from] : pairs.Pairs())
    if (from != TColumnPairs::Nothing && target != TColumnPairs::New)
      for (const int column : from < columns ? std::vector{from} : ofNames)
        filled[static_cast<size_t>(column)].push_back(List().getFieldCaption(target));
  RememberSource(imported, filled, before);
  campaign_.SetDirty(true);
  TellMoved(imported, MovedBefore(List()));
  emit DestFileChanged();
  std::string result;
  if (imported.HiddenRows) result += "||" + LocFormat("qsImportHiddenRows", imported.HiddenRows);
  if (imported.StruckRows) result += "||" + LocFormat("qsImportStruckRows", imported.StruckRows);
  if (imported.LineBreaks) result += "||" + LocFormat("qsImportLineBreaks", imported.LineBreaks);
  if (imported.UnevenRows) result += "||" + LocFormat("qsImportUnevenRows", imported.UnevenRows, imported.FirstUneven);
  const std::vector<std::string> *const kept =
      imported.Several.empty() ? nullptr : &filled[static_cast<size_t>(imported.OtherAddresses)];
  result += TextOfAddresses(imported, corrected, kept && !kept->empty() ? kept->front() : "");
  if (const std::string marked = AboutMarked(former); !marked.empty()) result += "||" + marked;
  // Three groups are gathered: who has moved, who stood here formerly, and successors of others.
  // The last may overlap with the first two and are added only where missing.
  std::vector<std::string> reached = AddressesOfMoved(List(), moved);
  std::ranges::move(ReachedBefore(List(), before), std::back_inserter(reached));
  std::vector<std::string> others; // who had the message there may still stand in the list
  TReachedPeople known = campaign_.Reached;
  RunLong("qsCorrectingAddresses", List(),
          [&, list = List()](TProgress *) { others = ReachedAsOthers(list, former, known, renewed, before); });
  campaign_.Reached = std::move(known);
  for (const std::string &address : others)
    if (std::ranges::find(reached, address) == reached.end()) reached.push_back(address);
  if (!reached.empty()) result += "||" + LocFormat("qsImportSentRows", reached.size(), NamesOf(reached));
  if (!others.empty()) result += "||" + LocFormat("qsImportReachedAsOthers", others.size(), AllNamesOf(others));
  // Each part begins with "||", and the first one has nothing before it.
  if (!result.empty()) TellImport(result.substr(2), Picture::Information);
  return source.GetCount();
}

/// Who stands in the new list with an address that is known here, and with another one: he has the message there, or shall get it
/// but once. `known`: addresses by their keys.
static std::vector<TMovedPerson> AtKnownAddresses(const TDataList &list,
                                                  const std::unordered_map<std::string_view, std::string_view> &known) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::map<TRowId, std::set<std::string>> people; // their addresses, by the row with the latest one
  for (const auto &[former, present] :
       RowsAtTwoAddresses(list, [&](const TRow &row) { return IsEmail(row.GetField(email)); }))
    for (const TRow &row : {former, present}) people[present.Id()].emplace(row.GetField(email));
  std::vector<TMovedPerson> moved;
  for (const auto &[row, addresses] : people) {
    const auto isKnown = [&](const std::string &address) { return known.contains(KeyOfAddress(address, list)); };
    const auto former = std::ranges::find_if(addresses, isKnown);
    for (const std::string &address : addresses)
      if (former != addresses.end() && !isKnown(address)) moved.push_back({KeyOfAddress(*former, list), address});
  }
  return moved;
}

/// A shop's list of this month has other addresses for some who stand here with those of the last.
void TIncomingLists::FindMoved(TImportedList &imported, const TStays &stays) {
  // Each company numbers its people from 1 on, and who has said no to one hasn't to another.
  if (!ArePeopleOwn()) return;
  RunLong("qsCorrectingAddresses", imported.List, [&, before = List()](TProgress *) {
    TNumberedPeople people(campaign_.Renewed);
    if (people.IsEmpty()) people.Add(before); // older programs remembered none
    // Moved starts anew with the people who have moved already, while what the import brought
    // along goes to `sure` and is examined with the rest. `perhaps` has to exist before MovedIn
    // fills it.
    std::vector<TMovedPerson> perhaps, sure = std::exchange(imported.Moved, MovedBefore(before));
    std::ranges::move(people.MovedIn(imported.List, perhaps, imported.Successors), std::back_inserter(sure));
    std::unordered_set<std::string> found, known; // keys of former addresses; new addresses
    for (const auto *those : {&sure, &perhaps})
      for (const TMovedPerson &person : *those) found.insert(person.Former);
    for (const TMovedPerson &person : imported.Moved) known.insert(person.Address);
    const auto addresses = AddressesByKey(before);
    std::ranges::move(FreeMistyped(imported.List, campaign_.Reached, addresses), std::back_inserter(perhaps));
    // Somebody is taken as moved without a question if his former address is known here and the
    // new one doesn't look like a correction of it. A corrected one goes to `perhaps`, since the
    // message may not have arrived at the mistyped address. An unknown former address is enough
    // only where the import needs addresses.
    for (const TMovedPerson &person : sure) {
      if (known.contains(person.Address)) continue;
      const auto former = addresses.find(person.Former);
      const bool isSure = former == addresses.end() ? imported.NeedsAddress // contacts say it themselves
                                                    : !IsMistyped(former->second, person.Address);
      (isSure ? imported.Moved : perhaps).push_back(person);
    }
    for (TMovedPerson &person : AtKnownAddresses(imported.List, addresses))
      if (!known.contains(person.Address)) imported.Moved.push_back(std::move(person));
    for (const auto *those : {&imported.Moved, &perhaps})
      for (const TMovedPerson &person : *those) known.insert(person.Address);
    // Names come last, as the weakest evidence: whoever has been found by key or number above is
    // taken out of the result again.
    imported.Namesakes = NamesakesIn(before, imported.List, {}, stays);
    // Whom his number has found elsewhere isn't looked for by his name.
    std::erase_if(imported.Namesakes, [&](const TNamesake &person) {
      return known.contains(person.Address) || found.contains(person.Key);
    });
    // Added after the removal above, which would take them out, as their addresses are in `known`.
    // The flag says that they are the same person, so the question is only about the message.
    for (const auto &[key, address] : perhaps) {
      const auto former = addresses.find(key);
      imported.Namesakes.push_back({key, std::string(former == addresses.end() ? "" : former->second), address, true});
    }
  });
}

void TIncomingLists::TellStillBlocked(std::vector<std::string> people) {
  if (people.empty()) return;
  // Held until the end of the function, so that what Prepare has loaded lasts through the lookups.
  // Without a lookup the addresses are reported as they came.
  const std::shared_ptr<const void> lists = AddressLists.Prepare ? AddressLists.Prepare() : nullptr;
  if (const TAddressLists::THas &isBlocked = AddressLists.IsInBlackList)
    std::erase_if(people, [&](const std::string &address) { return !isBlocked(address); }); // freed since then
  if (!people.empty()) ask_.Tell(LocFormat("qsStillBlocked", NamesOf(people)));
}

bool TIncomingLists::ArePeopleOwn() const { return campaign_.OthersAmong(campaign_.Preferences.PeopleOf).empty(); }

/// Also who isn't in the campaign's list any more.
std::vector<TMovedPerson> TIncomingLists::MovedByNumber(const TDataList &now) const {
  // Certain, possible and succeeding people are put together, because SettleDeleted asks about
  // them anyway and a mere possibility is enough for that.
  std::vector<TMovedPerson> perhaps, successors,
      moved = TNumberedPeople(campaign_.Renewed).MovedIn(now, perhaps, successors);
  for (auto *others : {&perhaps, &successors}) std::ranges::move(*others, std::back_inserter(moved));
  return moved;
}

/// Whom somebody has deleted here himself doesn't come back unseen. False when nobody is to come in, or the person doesn't say.
bool TIncomingLists::SettleDeleted(TImportedList &imported, const TDataList &before) {
  TDeletedKeys deleted = PeopleLeftOut(campaign_.Folder);
  const std::string company = CompanyOf(Trim(campaign_.Content.HeaderInfos.FromMail));
  // Drops a deletion only when both senders are known and their companies differ. With either one
  // missing it goes on counting.
  std::erase_if(deleted, [&](const auto &person) { // an agency's copy: who has said no to one hasn't to another
    return !company.empty() && !person.second.empty() && CompanyOf(person.second) != company;
  });
  if (deleted.empty() || imported.ComesWithMessage) return true;
  TDataList &list = imported.List;
  const bool areOwn = ArePeopleOwn();
  std::vector<std::string> people, names;
  std::vector<TRow> rows;
  RunLong("qsCorrectingAddresses", list, [&, before = before](TProgress *) {
    std::unordered_set<std::string_view> keys;
    for (const auto &[key, sender] : deleted) keys.insert(key);
    std::unordered_set<std::string> present; // typed again, say
    const int email = list.GetFieldByContent(ContentKind::Email),
              emailBefore = before.GetFieldByContent(ContentKind::Email);
    // Whoever stands in the present list isn't returning, even if he was deleted once.
    for (const TRow row : before.Rows()) present.insert(LowerText(TrimView(row.GetField(emailBefore))));
    std::unordered_set<std::string> known, beside; // whose other or former address was
    std::vector<TMovedPerson> others = imported.Beside;
    if (areOwn) std::ranges::move(MovedByNumber(list), std::back_inserter(others));
    for (const TMovedPerson &person : others)
      if (keys.contains(person.Former)) beside.insert(LowerText(person.Address));
    for (const TRow row : list.Rows())
      if (std::string address = LowerText(TrimView(row.GetField(email)));
          (keys.contains(lowercaseStringToMd5(address)) || beside.contains(address)) && !present.contains(address)) {
        // Each row of a returning address is collected, but the address is named once. So two rows
        // with the same address both go, and the question counts one person.
        rows.push_back(row);
        if (!known.insert(std::move(address)).second) continue;
        people.emplace_back(TrimView(row.GetField(email)));
        std::string name;
        for (const int field : list.Fields().OfNames()) name.append(row.GetField(field)).append(" ");
        names.push_back(people.back() + (TrimView(name).empty() ? "" : " (" + Trim(name) + ")"));
      }
  });
  // With an empty list before and nobody but deleted people in the new one, the person is plainly
  // starting over and isn't asked.
  const bool isWhole = std::ssize(rows) == list.GetCount();
  if (people.empty() || (isWhole && !before.GetCount())) return true; // the list comes anew
  const TAct act = AskAct(ask_, {.text = LocFormat("qsDeletedReturn", names.size(), AllNamesOf(names)),
                                 .caption = Loc("qsDialogCaptionAttention"),
                                 .acts = {"qsDeletedStayOut", "qsDeletedComeBack"}});
  if (act == "qsDeletedStayOut") {
    // PackToDelete removes whatever has the flag, so flags from elsewhere are cleared first.
    // LeftOut then tells RememberSource whom the next refresh has to leave out as well.
    list.SetFlagOfAll(RowFlag::ToDelete, false);
    for (const TRow &row : rows) row.SetFlag(RowFlag::ToDelete, true);
    list.Rows().PackToDelete();
    imported.LeftOut = std::move(people);
  } else if (act && AddressLists.IsInBlackList) {
    TellStillBlocked(std::move(people));
  }
  // False has two meanings: no answer, or nobody left after the removal. SettlePasted tells them
  // apart by LeftOut.
  return act && list.GetCount() > 0;
}

/// Nobody is asked about them twice.
void TIncomingLists::ForgetReturned() {
  TDeletedKeys deleted = PeopleLeftOut(campaign_.Folder);
  if (deleted.empty()) return;
  // Has to run after the list has been exchanged: keys of addresses that stand in it now are
  // dropped from the record of deletions.
  RunLong("qsCorrectingAddresses", List(), [&, list = List()](TProgress *) {
    std::unordered_set<std::string> present;
    for (const TRow row : list.Rows())
      present.insert(lowercaseStringToMd5(TrimView(row.GetField(list.GetFieldByContent(ContentKind::Email)))));
    std::erase_if(deleted, [&](const auto &person) { return present.contains(person.first); });
  });
  SetPeopleLeftOut(campaign_.Folder, deleted);
}

/// At the former address, and not at this one.
static bool HasItThere(const TNamesake &person, const TReachedPeople &reached, const TDataList &list) {
  return reached.HasReceived(person.Key) && !reached.Has(KeyOfAddress(person.Address, list));
}

std::vector<TRow> TIncomingLists::SettleAdded(const TDataList &before, const std::vector<TRow> &added,
                                              bool areFromHere) {
  // The checks run on copies of the rows in a list of their own, so the campaign's list stays as
  // it is until the caller acts. What comes back are the rows of `added` that have to go: all of
  // them when the person leaves the question about deleted people or namesakes open.
  TImportedList rows{.List = List()};
  rows.List.Clear();
  std::vector<TRow> copies, unwanted;
  const int email = List().GetFieldByContent(ContentKind::Email);
  for (const TRow &row : added) {
    copies.push_back(rows.List.AddLine(row.TabLine()));
    if (email >= 0) copies.back().SetField(email, CorrectEmail(row.GetField(email)));
  }
  UseFirstAddressesOf(rows, before);
  if (!areFromHere && !added.empty() && !SettleDeleted(rows, before)) return added;
  // `copies` runs parallel to `added`. A copy that was packed away by SettleDeleted is no longer
  // valid, and so marks its original.
  for (size_t i = 0; i < added.size(); ++i)
    if (!copies[i]) unwanted.push_back(added[i]);
  if (campaign_.Reached.Count() == 0 || added.empty()) return unwanted;
  // Further addresses matter here only for people who have the message at the first one and not
  // yet at this one. They keep it without a question.
  std::erase_if(rows.Beside, [&](const TMovedPerson &person) {
    return !HasItThere({person.Former, "", person.Address}, campaign_.Reached, List());
  });
  if (!rows.Beside.empty()) StayReached(rows.Beside);
  RunLong("qsCorrectingAddresses", before,
          [&](TProgress *) { rows.Namesakes = NamesakesIn(before, rows.List, {}, AllStay); });
  std::erase_if(rows.Namesakes,
                [&](const TNamesake &person) { return !HasItThere(person, campaign_.Reached, List()); });
  return SettleNamesakes(std::move(rows.Namesakes)) ? unwanted : added;
}

std::optional<std::set<std::string>> TIncomingLists::SettlePasted(const std::vector<std::string> &addresses) {
  std::set<std::string> leftOut;
  if (addresses.size() < 2) return leftOut; // chosen by the person himself
  TImportedList rows{.List = List()};
  rows.List.Clear();
  std::vector<TRow> copies;
  for (const std::string &address : addresses) {
    copies.push_back(rows.List.AddLine(""));
    copies.back().SetField(List().GetFieldByContent(ContentKind::Email), CorrectEmail(address));
  }
  UseFirstAddressesOf(rows, List());
  // False along with LeftOut means that each pasted address stays out, which is an answer. Only
  // without LeftOut has the person cancelled, and then nothing is given.
  if (!SettleDeleted(rows, List()) && rows.LeftOut.empty()) return std::nullopt;
  for (size_t i = 0; i < addresses.size(); ++i)
    if (!copies[i]) leftOut.insert(addresses[i]);
  return leftOut;
}

std::optional<std::vector<TMovedPerson>> TIncomingLists::SettleNamesakes(std::vector<TNamesake> people) {
  // The list of `answers` stays empty, so AskWhetherAgain takes names from the campaign's list. No
  // value means that the question was left open; an empty vector means that nobody keeps the
  // message from a former address.
  TImportedList answers;
  if (!AskWhetherAgain(people, "qsKeepNamesakes", {"qsKeepReachedYes", "qsKeepReachedNo"}, answers)) return {};
  if (!answers.Moved.empty()) { // others may only be called so
    StayReached(answers.Moved);
    emit PeopleMoved(answers.Moved);
  }
  if (!answers.Again.empty()) emit PeopleAtBoth(answers.Again);
  return std::move(answers.Moved);
}

static std::vector<TNamesake> NamesakesWithIt(const TImportedList &imported, const TReachedPeople &reached) {
  std::vector<TNamesake> people = imported.Namesakes;
  std::erase_if(people, [&](const TNamesake &person) { return !HasItThere(person, reached, imported.List); });
  return people;
}

/// Who has the campaign at another address, if he is the same, and if it arrived there. False when the person leaves that open.
bool TIncomingLists::AskAboutNamesakes(TImportedList &imported, const TReachedPeople &reached) {
  std::vector<TNamesake> others = NamesakesWithIt(imported, reached);
  // TakeMistyped moves people out of `others`, so nobody is asked about in both questions. The
  // order of the acts differs on purpose: the first one also decides how the ticks are set in
  // ChooseAgain, and a corrected address suggests sending again. An open first question spares the
  // second.
  const std::vector<TNamesake> mistyped = TakeMistyped(others, imported.List);
  return AskWhetherAgain(mistyped, "qsWriteToMistyped", {"qsKeepReachedNo", "qsKeepReachedYes"}, imported) &&
         AskWhetherAgain(others, "qsKeepNamesakes", {"qsKeepReachedYes", "qsKeepReachedNo"}, imported);
}

/// One of them may be a namesake: a father and his son, say.
std::optional<std::vector<bool>> TIncomingLists::ChooseAgain(const std::vector<TNamesake> &people,
                                                             const TDataList &list, bool isLikely) {
  TTicksQuestion question{.text = Loc("qsAgainEach"),
                          .caption = Loc("qsDialogCaptionAttention"),
                          .names = Loc("qsAgainWho"),
                          .texts = Loc("qsAgainOther"),
                          .act = "qsAgainAct",
                          .none = "qsKeepReachedYes"};
  // Maps each address to its line in the question. Three people of whom two share an address give
  // two lines, and the result still has three values, because both read the same tick.
  // AskWhetherAgain needs this order parallel to `people`.
  std::unordered_map<std::string_view, size_t> rows;
  for (const auto &[key, former, address, isSure] : people)
    if (rows.emplace(address, rows.size()).second)
      question.rows.push_back({.name = address, .text = former, .ticked = isLikely});
  TellNames(question, list);
  const std::optional<std::vector<bool>> ticks = ask_.AskTicks(question);
  if (!ticks) return std::nullopt;
  std::vector<bool> again;
  for (const TNamesake &person : people) again.push_back(ticks->at(rows[person.Address]));
  return again;
}

/// The answer comes into `imported`. False without one.
bool TIncomingLists::AskWhetherAgain(const std::vector<TNamesake> &people, const char *text,
                                     std::vector<std::string> acts, TImportedList &imported) {
  constexpr size_t most = 1000; // nobody looks at each of more
  std::vector<std::string> names;
  std::unordered_set<std::string_view> known; // one may be like two of the others
  for (const auto &[key, former, address, isSure] : people)
    if (known.insert(address).second) names.push_back(former.empty() ? address : address + " (" + former + ")");
  if (names.empty()) return true;
  // Choosing one by one is offered for 2 to 1000 names; for a single one the two other acts say
  // the same.
  if (names.size() > 1 && names.size() <= most) acts.emplace_back("qsKeepReachedChoose");
  const TAct act = AskAct(ask_, {.text = LocFormat(text, names.size(), AllNamesOf(names)),
                                 .caption = Loc("qsDialogCaptionAttention"),
                                 .acts = acts});
  if (!act) return false;
  // Without a choice each person gets the same value. The answers go to Again or Moved by
  // position, and when the ticks are cancelled nothing is written and the result is false.
  const std::optional<std::vector<bool>> again =
      act == "qsKeepReachedChoose"
          ? ChooseAgain(people, imported.List.GetCount() ? imported.List : List(), acts[0] == "qsKeepReachedNo")
          : std::vector(people.size(), act == "qsKeepReachedNo");
  for (size_t i = 0; again && i < people.size(); ++i)
    (again->at(i) ? imported.Again : imported.Moved).push_back({people[i].Key, people[i].Address});
  return again.has_value();
}

/// `moved`: who is known to have, beside these.
void TIncomingLists::TellMoved(const TImportedList &imported, std::vector<TMovedPerson> moved) {
  std::vector<TMovedPerson> alike;
  // People whose identity is certain or confirmed are told as moved, the rest only as alike. The
  // former address is given where there is one, else its key. The set holds views into Moved,
  // which isn't changed here.
  std::set<std::pair<std::string_view, std::string_view>> same; // as the person has said
  for (const auto &[key, address] : imported.Moved) same.emplace(key, address);
  for (const TNamesake &person : imported.Namesakes)
    (person.IsSure || same.contains({person.Key, person.Address}) ? moved : alike)
        .push_back({person.Former.empty() ? person.Key : person.Former, person.Address});
  for (const auto *people : {&imported.Moved, &imported.Successors})
    std::ranges::copy(*people, std::back_inserter(moved));
  if (!moved.empty()) emit PeopleMoved(moved);
  if (!alike.empty()) emit PeopleAlike(alike);
  if (!imported.Again.empty()) emit PeopleAtBoth(imported.Again);
}

/// `filled` are for each column that came in those of this list. A list that was added to others came behind them: `before`
/// is their number. One that isn't renewed leaves the renewal of the others alone.
void TIncomingLists::RememberSource(const TImportedList &imported, const std::vector<std::vector<std::string>> &filled,
                                    std::optional<int> before) {
  TAutoUpdateListInfos infos = imported.Refresh;
  // A replaced list starts without tables, so the renewals of the former one end. An added one
  // keeps them.
  std::vector<TAutoUpdateListInfos> tables = before ? campaign_.Preferences.AutoUpdate : decltype(tables)();
  size_t number = tables.size();
  const bool areOwn = ArePeopleOwn();
  // Another customer's people are nothing to those of this one, nor to whoever gets an archive.
  if (!before && !areOwn) campaign_.Renewed.clear();
  else if (tables.empty() && infos.IsPresent()) campaign_.Renewed = TNumberedPeople(campaign_.Renewed).Text();
  // With no table at all the numbers of the people are still remembered, so that FindMoved can
  // recognise them in the next list although their addresses have changed.
  if (tables.empty() && !infos.IsPresent())
    RunLong("qsCorrectingAddresses", List(), [&, list = List()](TProgress *) {
      TNumberedPeople people(campaign_.Renewed);
      people.Add(list);
      campaign_.Renewed = people.Text();
    });
  if (infos.IsPresent()) {
    infos.List = FileNameOf(List().GetFileName());
    infos.Completion = before.has_value();
    // `filled` moves on only at entries that have targets. With three entries of which the second
    // has none, the first gets filled[0] and the third filled[1].
    auto targets = filled.begin(); // in the order of the request
    for (TAutoUpdateListMapEntry &entry : infos.Mapping)
      if (!entry.Targets.empty() && targets != filled.end()) entry.Targets = *targets++;
    const auto isSame = [&](const TAutoUpdateListInfos &other) { return other.IsSameSource(infos); };
    const auto known = std::ranges::find_if(tables, isSame); // the same people once more
    // A source that is known already is replaced in its place and keeps its number. For a new one
    // the search ends behind the last table, which is the very index that push_back gives it.
    // RenewedWith and LeftOut below depend on this number.
    number = static_cast<size_t>(known - tables.begin());
    if (known == tables.end()) tables.push_back(infos);
    else *known = infos;
  }
  campaign_.ChangePreferences([&](TCampaignPreferences &settings) {
    settings.LastImportFile = imported.Source;
    // Time and owners are set anew for a replaced list. An addition leaves the time alone and
    // changes the owners only when the people are the sender's own and the import names some.
    if (!before) settings.PeopleSince = std::to_string(UTCTimeIn(campaign_.Folder).Milliseconds());
    if (!before || (areOwn && !imported.Owners.empty())) settings.PeopleOf = imported.Owners;
    settings.AutoUpdate = tables;
  });
  if (!tables.empty() && !infos.IsPresent()) {
    // People from a file who stand beside those of a table have to survive its next refresh. A
    // line to keep them is needed where the text already knows the key, or where the row has the
    // key of a former address.
    TRenewedPeople people(campaign_.Renewed);
    const int email = List().GetFieldByContent(ContentKind::Email), md5 = List().GetFieldByContent(ContentKind::Md5);
    for (int i = before.value_or(0); i < List().GetCount(); ++i) {
      const TRow row = List().Get(i);
      const std::string key = KeyOfAddress(row.GetField(email), List());
      if (people.Has(key) || row.GetField(md5) != key) people.Keep(key); // the others stay anyway
    }
    campaign_.Renewed = people.Text();
  }
  if (infos.IsPresent()) campaign_.Renewed = RenewedWith(campaign_.Renewed, List(), before.value_or(0), infos, number);
  // Those whom the person has left out are noted under the number of this table, after RenewedWith
  // has written its people.
  if (infos.IsPresent() && !imported.LeftOut.empty()) { // the next refresh leaves them out, too
    TRenewedPeople people(campaign_.Renewed);
    for (const std::string &address : imported.LeftOut) people.Add(KeyOfAddress(address, List()), false, number);
    campaign_.Renewed = people.Text();
  }
  ForgetReturned();
}

void TIncomingLists::Refresh(const std::vector<TFetchedTable> &tables, const TMayGo &mayGo) {
  if (const std::string text = Renew(tables, mayGo, true); !text.empty()) TellImport(text, Picture::Information);
}

/// Who has the message from an address that was corrected since.
static std::vector<TNamesake> ReachedMistyped(const TDataList &before, const TDataList &now,
                                              const std::vector<TMovedPerson> &moved, const TReachedPeople &reached) {
  const auto addresses = AddressesByKey(before);
  std::vector<TNamesake> people;
  // A digest has no "@", so that sign tells an address from a key. A key is of use only if the
  // former list still has its address, because TakeMistyped compares the two addresses. Who has
  // the message at the new one already is left out.
  for (const auto &[former, address] : moved) { // an address or its key
    const bool isAddress = former.find('@') != former.npos;
    const std::string key = isAddress ? KeyOfAddress(former, before) : former;
    const auto known = isAddress ? addresses.end() : addresses.find(key);
    if (reached.HasReceived(key) && !reached.Has(KeyOfAddress(address, before)) &&
        (isAddress || known != addresses.end()))
      people.push_back({key, isAddress ? former : std::string(known->second), address});
  }
  return TakeMistyped(people, now);
}

/// The rows of these have got the keys of their former addresses: by them the next refresh finds their rows.
static std::string WithFormerKeys(const std::string &renewed, const TDataList &list,
                                  const std::vector<TMovedPerson> &moved) {
  const auto addresses = AddressesByKey(list);
  TRenewedPeople people(renewed);
  // Only people whose row has the former key along with the new address are taken, so KnowMoved
  // has to run before. Where it gave no row the former key, nothing is renamed.
  std::unordered_map<std::string, std::string> former; // by the present ones
  for (const TMovedPerson &person : moved)
    if (const auto row = addresses.find(person.Former); row != addresses.end() && row->second == person.Address)
      former.emplace(KeyOfAddress(person.Address, list), person.Former);
  for (const auto &[key, before] : former) people.Rename(key, before, false);
  // Collected first and set afterwards, so that the numbers don't change while they are being
  // walked through.
  std::vector<std::pair<std::string, TRenewedPeople::TKnown>> numbers;
  for (const auto &[number, person] : people.Numbers())
    if (const auto key = former.find(person.Key); key != former.end())
      numbers.push_back({number, {key->second, person.Traits}});
  for (const auto &[number, person] : numbers) people.SetNumber(number, person);
  return people.Text();
}

/// What people have typed, and what the tables told before.
static std::vector<int> UnfilledColumns(const TDataList &list, const std::vector<TFetchedTable> &tables) {
  std::vector<int> columns;
  for (int field = 0; field < list.GetfieldCount(); ++field)
    if (std::ranges::none_of(tables, [&](const TFetchedTable &table) {
          return TFilledColumns(table.Infos, list)[field] != TFilledColumns::None;
        }))
      columns.push_back(field);
  return columns;
}

/// Since the last time the table has got other columns.
static bool ArePairedAnew(const std::vector<TFetchedTable> &tables, const std::vector<TAutoUpdateListInfos> &before) {
  // A different number or order of tables counts as a change too. Renew then also asks about
  // people without names, which it otherwise lets in.
  return !std::ranges::equal(
      tables, before, {}, [](const TFetchedTable &table) { return table.Infos.Mapping; },
      &TAutoUpdateListInfos::Mapping);
}

/// Newcomers who may have been deleted here stay away unless the person wants them. False when he doesn't say.
bool TIncomingLists::SettleReturned(TDataList &renewed, const std::vector<std::string> &people, bool isPersonHere) {
  if (people.empty()) return true;
  const TAct act = isPersonHere
                       ? AskAct(ask_, {.text = LocFormat("qsPerhapsDeleted", people.size(), AllNamesOf(people)),
                                       .caption = Loc("qsDialogCaptionAttention"),
                                       .acts = {"qsLeaveThemOut", "qsImportWriteToThem"}})
                       : TAct("qsLeaveThemOut");
  if (act == "qsLeaveThemOut") {
    const std::unordered_set<std::string_view> left(people.begin(), people.end());
    const int email = renewed.GetFieldByContent(ContentKind::Email);
    // Writes the flag for each row, true or false, so an old flag can't delete somebody else. With
    // nobody there to answer, these people stay out.
    for (const TRow row : renewed.Rows()) row.SetFlag(RowFlag::ToDelete, left.contains(row.GetField(email)));
    renewed.Rows().PackToDelete();
  }
  return act.has_value();
}

/// Whom his number has found elsewhere isn't looked for by his name. The others stay, each once.
static void DropKnown(std::vector<TNamesake> &people, const std::vector<TMovedPerson> &moved, const TDataList &list) {
  std::unordered_set<std::string> known; // keys of both addresses
  for (const auto &[former, address] : moved) {
    known.insert(IsKeyOfAddress(former) ? former : KeyOfAddress(former, list));
    known.insert(KeyOfAddress(address, list));
  }
  std::set<std::pair<std::string, std::string>> pairs;
  // The last condition also stores the pair, so a second one like it goes. Renew needs that: it
  // looks through two lists of the same people, which can find the same pair twice.
  std::erase_if(people, [&](const TNamesake &person) {
    return known.contains(person.Key) || known.contains(KeyOfAddress(person.Address, list)) ||
           !pairs.emplace(person.Key, person.Address).second;
  });
}

/// Of these rows the first ones alone.
static TDataList FirstOf(TDataList list, int count) {
  for (int row = count; row < list.GetCount(); ++row) list.Get(row).SetFlag(RowFlag::ToDelete, true);
  list.Rows().PackToDelete();
  return list;
}

std::string TIncomingLists::Renew(std::vector<TFetchedTable> tables, const TMayGo &mayGo, bool isPersonHere) {
  emit BeforeRefresh();
  // Opened before anything changes, so that Source takes down the former state.
  const TListHistory::TStep step(History, Source(), TListHistory::Rows::Others);
  TDataList old = List();
  campaign_.Reached.Remember(old);
  TDataList renewed;
  std::vector<TMovedPerson> moved;
  TUnnamedPeople gone;
  std::vector<std::string> others; // addresses
  std::set<std::string> again;
  std::vector<TNamesake> corrected;
  TImportedList beside; // who may stand there with their former rows, which no table names any more
  std::string known = campaign_.Renewed;
  TReachedPeople reached = campaign_.Reached;
  // A long table decides on the progress window; otherwise the present list does.
  const auto table = std::ranges::find_if(tables, [](const TFetchedTable &each) { return each.People.IsLong(); });
  RunLong("qsCorrectingAddresses", table == tables.end() ? old : table->People, [&](TProgress *) {
    // The order matters: read addresses first, then the parting of further ones, and only then the
    // matching in RefreshedList. FirstAddressesOf may add a column to `old`, which is why `old` is
    // a copy.
    UseKnownAddresses(tables, old);
    const std::vector<TMovedPerson> atOthers = FirstAddressesOf(tables, old);
    renewed = RefreshedList(old, tables, known, reached, moved, gone);
    // The rows that stay although no table names them stand at the end: with 120 rows of which 20
    // stay, rows 0 to 99 come from the tables. `named` is taken before the extra columns are cut
    // off, because these may hold further names.
    const int count = renewed.GetCount() - gone.Staying;
    const TDataList named = FirstOf(renewed, count); // by the tables, with all names that these tell
    while (renewed.GetfieldCount() > old.GetfieldCount()) renewed.DeleteColumn(old.GetfieldCount());
    // The flags have to be back before ReachedAsOthers, which looks only at rows marked as sent.
    // It gets the campaign's text from before the refresh, not `known`.
    reached.Restore(renewed);
    others = ReachedAsOthers(renewed, old, reached, campaign_.Renewed);
    for (std::string &address : RenamedWithMessage(old, renewed, moved)) again.insert(std::move(address));
    corrected = ReachedMistyped(old, renewed, moved, reached);
    for (const TNamesake &person : corrected)
      if (!isPersonHere) again.insert(person.Address);
    // Who has registered anew, with another number and address. Nobody may be there to ask.
    std::set<std::pair<std::string, std::string>> found; // keys and new addresses
    const TDataList own = FirstOf(renewed, count);
    std::vector<const TDataList *> lists{&own}; // the old one may know as little of their names
    const std::vector<int> typed = UnfilledColumns(old, tables);
    if (named.GetfieldCount() > renewed.GetfieldCount()) lists.push_back(&named);
    std::unordered_set<std::string_view> staying; // keys
    const int md5 = renewed.GetFieldByContent(ContentKind::Md5);
    for (int row = count; row < renewed.GetCount(); ++row) staying.insert(renewed.Get(row).GetField(md5));
    const auto stays = [&](const TRow &former) { return staying.contains(former.GetField(md5)); };
    // A namesake whose former row stays in the list is kept for a question, since both rows would
    // stand there. One whose former row has gone counts only if he has the message at the former
    // address and not at the new one.
    for (const TDataList *list : lists)
      if ((reached.Count() > 0 || !staying.empty()) &&
          !list->Fields().OfNames().empty()) // a town isn't taken for a name
        for (const TNamesake &person : NamesakesIn(old, *list, typed, stays)) {
          if (staying.contains(person.Key)) beside.Namesakes.push_back(person);
          else if (HasItThere(person, reached, renewed)) found.emplace(person.Key, person.Address);
        }
    DropKnown(beside.Namesakes, moved, renewed);
    std::vector<TMovedPerson> alike;
    for (const auto &[former, address] : gone.Renumbered)
      if (HasItThere({former, "", address}, reached, renewed)) found.emplace(former, address);
    for (const auto &[former, address] : gone.Unreached) found.erase({former, address});
    // Each new address takes one former person at most, and the other way round. One person with
    // two possible addresses gives 2 against 1 and stays undecided. Two people for one address
    // give 1 against 2, and the first of them gets it. Two for the same two addresses give 2
    // against 2, and two pairs are made. It goes by the order of keys, so the result is the same
    // each time.
    std::map<std::string_view, int> come, went; // how many each of them may be
    for (const auto &[former, address] : found) ++come[former], ++went[address];
    std::set<std::string_view> taken;
    for (const auto &[former, address] : found)
      if (come[former] <= went[address] && !taken.contains(former) && taken.insert(address).second) {
        taken.insert(former);
        alike.push_back({former, address});
      }
    const std::unordered_set<std::string> before =
        atOthers.empty() ? std::unordered_set<std::string>() : AddressesOf(old);
    // Whoever comes with a further address that wasn't in the list before keeps the message from
    // his first one. The others are merely told as moved.
    for (const TMovedPerson &person : atOthers) {
      const bool isNew = !before.contains(LowerText(person.Address)); // else it is known since he came
      (isNew && HasItThere({person.Former, "", person.Address}, reached, renewed) ? alike : moved).push_back(person);
    }
    if (alike.empty()) return;
    for (const TMovedPerson &person : alike) again.insert(person.Address);
    std::ranges::copy(alike, std::back_inserter(moved));
    // These steps depend on each other: KnowMoved writes the former keys into the rows,
    // WithFormerKeys looks for them there, and Restore sets the flags by them.
    KnowMoved(renewed, 0, reached, alike);
    known = WithFormerKeys(known, renewed, alike);
    reached.Restore(renewed);
  });
  // Up to the assignments below the new rows and texts are held in local variables, so each EAbort
  // leaves the campaign's list and its text of renewal as they were.
  if (mayGo && !mayGo(gone)) throw EAbort();
  std::vector<std::string> returned = std::move(gone.Alike);
  if (ArePairedAnew(tables, campaign_.Preferences.AutoUpdate))
    std::ranges::move(gone.Nameless, std::back_inserter(returned));
  if (!SettleReturned(renewed, returned, isPersonHere)) throw EAbort();
  if (TImportedList answers; isPersonHere) {
    if (!AskWhetherAgain(corrected, "qsWriteToMistyped", {"qsKeepReachedNo", "qsKeepReachedYes"}, answers))
      throw EAbort();                // the next refresh asks again
    std::vector<std::string> former; // nobody has got it there
    if (!answers.Again.empty())
      for (const TNamesake &person : corrected) former.push_back(person.Former);
    reached.Free(renewed, former);
  }
  beside.List = renewed;
  if (isPersonHere && !AskAboutNamesakes(beside, reached)) throw EAbort();
  // With a person there, the answers are in Moved. With nobody there, whoever has the message at
  // the former address is counted as reached: a missing letter is reported, while a second one
  // couldn't be taken back.
  std::vector<TMovedPerson> staying = beside.Moved;
  for (const TNamesake &person : beside.Namesakes) {
    if (isPersonHere || !HasItThere(person, reached, renewed)) continue;
    staying.push_back({person.Key, person.Address});
    again.insert(person.Address);
  }
  KnowMoved(renewed, 0, reached, staying);
  reached.Restore(renewed);
  campaign_.Renewed = std::move(known);
  campaign_.Reached = std::move(reached);
  // Equal lines leave the list as it is. The assignment goes through the base class, so what
  // TDataList has of its own isn't overwritten.
  if (!HasSameLines(old, renewed)) static_cast<TCustomDataList &>(List()) = renewed;
  campaign_.ChangePreferences([&](TCampaignPreferences &settings) {
    settings.PeopleSince = std::to_string(UTCTimeIn(campaign_.Folder).Milliseconds());
    settings.AutoUpdate.clear();
    for (const TFetchedTable &table : tables) settings.AutoUpdate.push_back(table.Infos);
  });
  ForgetReturned();
  campaign_.SetDirty(true);
  TellMoved(beside, std::move(moved));
  emit DestFileChanged();
  emit Refreshed();
  std::vector<std::string> left(again.begin(), again.end());
  std::ranges::copy(others, std::back_inserter(left));
  std::string text;
  if (!left.empty())
    text += "||" + LocFormat("qsImportSentRows", left.size(), AllNamesOf(left)); // one may be a namesake
  if (!others.empty()) text += "||" + LocFormat("qsImportReachedAsOthers", others.size(), AllNamesOf(others));
  if (!isPersonHere && !returned.empty())
    text += "||" + LocFormat("qsPerhapsDeletedLeft", returned.size(), AllNamesOf(returned));
  return text.empty() ? "" : text.substr(2);
}

/// Who has the campaign from a former address keeps its key, and so what is known of him: rows from `first` on. Unless a
/// successor has that address now: then he counts as reached at the new one, and these are returned.
static std::vector<std::string> KnowMoved(TDataList &list, int first, TReachedPeople &reached,
                                          const std::vector<TMovedPerson> &moved) {
  // Only people who have the message at the former address and not at the present one are of
  // interest. The two maps lead both ways. The keys in the first are views into `moved`, so it has
  // to outlast this function's work.
  std::unordered_map<std::string, std::string_view> formerKeys; // by the present ones
  std::unordered_map<std::string_view, std::string> addresses;  // by the former ones
  for (const auto &[former, address] : moved)
    if (const std::string key = KeyOfAddress(address, list); reached.HasReceived(former) && !reached.Has(key)) {
      formerKeys.emplace(key, former);
      addresses.emplace(former, address);
    }
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  std::vector<std::string> succeeded;
  // A row that still has the former key belongs to somebody who stands at the former address now.
  // Two rows mustn't share the key, so the moved person is taken out of `formerKeys` and counted
  // as reached at his new address instead. extract lets each address be handled once.
  for (int row = first; !formerKeys.empty() && row < list.GetCount(); ++row)
    if (const auto known = addresses.extract(list.Get(row).GetField(md5)); known) {
      formerKeys.erase(KeyOfAddress(known.mapped(), list));
      succeeded.push_back(known.mapped());
    }
  if (!succeeded.empty()) reached.ReachElsewhere(list, succeeded); // at the former one: the record calls this one free
  // The remaining rows swap the key of their present address for the former one, and with it get
  // what is known there. A row noted as successor of that key is another person and keeps its own.
  for (int row = first; !formerKeys.empty() && row < list.GetCount(); ++row)
    if (const auto known = formerKeys.find(std::string(list.Get(row).GetField(md5)));
        known != formerKeys.end() && !reached.IsSuccessor(known->second, list.Get(row)))
      list.Get(row).SetField(md5, known->second);
  return succeeded;
}

void TIncomingLists::StayReached(const std::vector<TMovedPerson> &people) {
  // Follow makes the change belong to the history, and Restore writes the flags that go with the
  // new keys.
  History.Follow([&] {
    KnowMoved(List(), 0, campaign_.Reached, people);
    campaign_.Reached.Restore(List());
  });
  if (!campaign_.Preferences.AutoUpdate.empty()) {
    const TRenewedPeople known(campaign_.Renewed);
    for (const TMovedPerson &person : people)
      if (const std::string key = KeyOfAddress(person.Address, List()); !known.Has(key))
        campaign_.Renewed += TRenewedPeople::KeptLine(key); // no table has brought him there
  }
  campaign_.SetDirty(true);
  emit DestFileChanged();
}

/// Who has received the campaign, in whatever list, has done so here too.
void TIncomingLists::Append(const TImportedList &imported, TColumnPairs &pairs) {
  TDataList list = List(); // windows go on showing the other one
  TReachedPeople reached = campaign_.Reached;
  std::vector<std::string> moved;
  RunLong("qsCorrectingAddresses", imported.List, [&](TProgress *progress) {
    AppendTo(list, reached, imported.List, pairs, progress);
    // The campaign's list is still the short one here, so its length is the index of the first
    // added row. Whoever is returned counts as reached at the new address and is handed to Source,
    // which frees him when the step is taken back.
    moved = KnowMoved(list, List().GetCount(), reached, imported.Moved);
    reached.Restore(list);
  });
  // Opened after the long work and right before the exchange: if that work ends with an exception,
  // neither the list nor the history has changed.
  const TListHistory::TStep step(History, Source(std::move(moved)));
  static_cast<TCustomDataList &>(List()) = std::move(list); // its file stays the campaign's
  campaign_.Reached = std::move(reached);
}

void TIncomingLists::AppendTo(TDataList &list, TReachedPeople &reached, const TDataList &source, TColumnPairs &pairs,
                              TProgress *progress) {
  list.BeginUpdate();
  const char separator = list.GetSplit();
  // The lines below are put together with tabs, so the list has to divide them by tabs as well.
  // Its own separator comes back after the loop.
  list.SetSplit('\t');
  // This may add columns to `list`, so the address column is looked up afterwards. A column
  // without a source has a negative number and stays empty.
  const std::vector<int> sources = pairs.MakeColumns(list);
  const int email = list.GetFieldByContent(ContentKind::Email), before = list.GetCount();
  std::string line;
  std::vector<std::string_view> fields;
  const auto valueOf = [&](int field) {
    const int from = sources[static_cast<size_t>(field)];
    return from < 0 ? std::string_view() : fields[static_cast<size_t>(from)];
  };
  int done = 0;
  for (const TRow row : source.Rows()) {
    StepRow(progress, done++, source.GetCount());
    row.GetFields(fields);
    const std::string address = email < 0 ? "" : CorrectEmail(valueOf(email));
    line.clear();
    for (int field = 0; field < list.GetfieldCount(); ++field) {
      if (field) line += '\t';
      line += field == email ? address : valueOf(field);
    }
    // The line has the address as text only; this call deals with its key and what is known of it.
    // The check for unusable addresses below starts at `before` and so leaves the former rows
    // alone.
    SetAddress(reached, list, list.AddLine(line), address, PersonOfRow::Same);
  }
  list.SetSplit(separator);
  MarkUnusableAddresses(list, before);
  list.EndUpdate();
}

/// An older list has the former addresses of people who were corrected by hand since: `corrected`, by keys.
static void KeepCorrected(TDataList &list, const TDataList &before, const std::map<std::string, std::string> &corrected,
                          std::vector<std::string> &changed) {
  if (corrected.empty()) return;
  const auto rowsOf = [](const TDataList &table) {
    std::unordered_map<std::string, TRow> rows;
    for (const TRow row : table.Rows())
      rows.emplace(lowercaseStringToMd5(TrimView(row.GetField(table.GetFieldByContent(ContentKind::Email)))), row);
    return rows;
  };
  const auto present = rowsOf(before), coming = rowsOf(list);
  const int email = list.GetFieldByContent(ContentKind::Email);
  TReachedPeople people; // of this list alone
  for (const TRow row : list.Rows()) {
    const std::string former(row.GetField(email));
    const auto known = corrected.find(lowercaseStringToMd5(TrimView(former)));
    if (known == corrected.end() || present.contains(known->first) || coming.contains(known->second)) continue;
    const auto person = present.find(known->second);
    if (person == present.end() || IsSuccessorOf(row, person->second)) continue;
    const std::string address(person->second.GetField(before.GetFieldByContent(ContentKind::Email)));
    SetAddress(people, list, row, address, PersonOfRow::Another);
    changed.push_back(former + " → " + address);
  }
}

bool TIncomingLists::Replace(TImportedList &imported, std::vector<std::string> &changed, TEquivNames &names) {
  TDataList &list = imported.List;
  list.SetCodePage(List().GetCodePage());
  names =
      NormaliseColumns(list, campaign_.Content.Links, [this](const TDataList &other) { return AskEmailColumn(other); });
  // Unknown keys go before anything is matched by them. Each long step works with copies of the
  // reached people and the present list, as the campaign isn't to change before the questions are
  // answered.
  RunLong("qsCorrectingAddresses", list, [&, reached = campaign_.Reached, former = List()](TProgress *progress) {
    DropUnknownKeys(list, reached);
    UseFirstAddressesOf(imported, former);
    CorrectAddresses(list, progress, &changed);
  });
  if (!imported.ComesWithMessage) ReadWordsBeside(imported);
  RunLong("qsCorrectingAddresses", list, [&, former = List()](TProgress *) {
    if (!imported.ComesWithMessage && !imported.Refresh.IsPresent()) // databases know whom they renew
      KeepCorrected(list, former, CorrectedPeople(campaign_.Folder), changed);
    ShareSentFlags(list);
    MarkUnusableAddresses(list);
  });
  if (!SettleDeleted(imported, List())) return false;
  FindMoved(imported);
  KnowBeside(imported);
  if (!imported.ComesWithMessage && !AskAboutForeignFlags(list)) return false;
  // Read now, because KeepReached sets `results_` back.
  const bool startsAnew = results_ == OldResults::Delete;
  // An empty function means that the person has left a question open, and the present list stays.
  TListHistory::TBeside beside = KeepReached(imported);
  if (!beside) return false;
  InitEnumsGreetingColumn(list);
  list.SetSplit('\t');
  {
    // The braces end the step before the history is cleared for a new letter.
    const TListHistory::TStep step(History, std::move(beside), TListHistory::Rows::Others);
    static_cast<TCustomDataList &>(List()) = list; // its file stays the campaign's
  }
  if (startsAnew) History.Clear(); // the former people belong to the former letter
  campaign_.Reached.Remember(List());
  campaign_.SetDirty(true);
  return true;
}

/// The results of another campaign say whom that one has reached. False when the person leaves open what these say.
bool TIncomingLists::AskAboutForeignFlags(const TDataList &list) {
  campaign_.Reached.Remember(List());
  // The present list was remembered just before, so its own people count as known. Of the rows
  // marked as sent those with an unknown key remain; bounced ones aren't asked about. Either
  // answer lets the import go on.
  const int sent = list.GetFieldByContent(ContentKind::Sent), md5 = list.GetFieldByContent(ContentKind::Md5);
  const std::vector<TRow> unknown = RowsWhere(list.Rows(), [&](const TRow &row) {
    return ReadSentState(row.GetField(sent)) == SentState::Sent && !campaign_.Reached.Has(row.GetField(md5));
  });
  if (unknown.empty()) return true;
  std::vector<std::string> names;
  for (const TRow &row : unknown) names.emplace_back(row.GetField(list.GetFieldByContent(ContentKind::Email)));
  const TAct act = AskAct(ask_, {.text = LocFormat("qsImportForeignFlags", names.size(), NamesOf(names)),
                                 .caption = Loc("qsDialogCaptionAttention"),
                                 .acts = {"qsImportWriteToThem", "qsKeepReachedYes"}});
  if (act == "qsImportWriteToThem")
    for (const TRow &row : unknown) row.SetField(sent, "");
  return act.has_value();
}

/// Who has received the campaign may be in the new list without its saying so, or with another address. Whoever is to get
/// it again is free; those whom the new list doesn't name stay reached. Gives what takes this back with the list, and
/// nothing when the person leaves it open.
TListHistory::TBeside TIncomingLists::KeepReached(TImportedList &imported) {
  TDataList &list = imported.List;
  campaign_.Reached.Remember(List());
  const TReachedPeople before = campaign_.Reached;
  TReachedPeople reached = before;
  const int sent = list.GetFieldByContent(ContentKind::Sent), md5 = list.GetFieldByContent(ContentKind::Md5);
  TDataList restored;             // the list in which they have their flags
  std::vector<TRow> known;        // its rows of people who have the message
  std::vector<std::string> moved; // who counts as reached at these addresses from now on
  bool areAllFlagged = true;      // the new list says so itself
  // Writes into a copy of the new list who has the message, and gathers these rows in `known`. It
  // may run twice: the second run starts from `list` again, after the answers about namesakes have
  // been added to Moved. Rows are compared with `list` by id, which the copy shares. If the new
  // list says the same by itself, no question is needed.
  const auto restore = [&](TProgress *) {
    const auto isFlagged = [&](const TRow &row) { return IsSent(TRow(list, row.Id()), sent); };
    restored = list;
    reached.Remember(restored);
    std::ranges::move(KnowMoved(restored, 0, reached, imported.Moved), std::back_inserter(moved));
    reached.Restore(restored);
    known = reached.Among(restored);
    std::erase_if(known, [&](const TRow &row) { // AskAboutForeignFlags has asked about these
      return isFlagged(row) && !before.Has(row.GetField(md5));
    });
    areAllFlagged = std::ranges::all_of(known, isFlagged);
  };
  RunLong("qsCorrectingAddresses", list, restore);
  TAct act = "qsKeepReachedYes";
  std::vector<TNamesake> alike;
  if (!areAllFlagged) {
    alike = NamesakesWithIt(imported, reached);
    std::vector<TNamesake> likely = alike;
    TakeMistyped(likely, list);
    // 40 known rows and 3 different addresses of likely namesakes make 43 people in the question.
    // Mistyped ones were taken out before, as they have a question of their own.
    std::unordered_set<std::string_view> addresses; // one may be like two of the others
    for (const TNamesake &person : likely) addresses.insert(person.Address);
    const size_t people = known.size() + addresses.size();
    const TDateTime first = FirstSending(campaign_.Preferences);
    const bool isPlanned = IsPlanned(first, campaign_.RecordPlaces()); // nobody has received it yet
    act = AskAct(ask_, {.text = isPlanned ? LocFormat("qsKeepPlanned", DateAndTimeInWords(first), people)
                                          : LocFormat("qsKeepReached", people),
                        .caption = Loc("qsDialogCaptionAttention"),
                        .acts = {"qsKeepReachedYes", "qsKeepReachedNo"}});
  }
  const size_t sure = imported.Moved.size();
  // The empty result tells Replace to stop. Namesakes are asked about only if people keep the
  // message; otherwise each of them gets it again anyway.
  if (!act || (act == "qsKeepReachedYes" && !AskAboutNamesakes(imported, reached))) return {};
  if (imported.Moved.size() > sure) RunLong("qsCorrectingAddresses", list, restore);
  // The answer is used up here, so that it can't count for the next import.
  const bool startsAnew = std::exchange(results_, OldResults::Keep) == OldResults::Delete;
  if (startsAnew) campaign_.BeginLetter();
  if (act == "qsKeepReachedYes") {
    list = restored;
    campaign_.Reached = std::move(reached);
    return Source(std::move(moved));
  }
  for (const TNamesake &person : alike) imported.Again.push_back({person.Key, person.Address});
  const int reachedBefore = campaign_.Preferences.Tracking.ReachedBefore;
  // Starts again from the state before, because `restore` has already counted people as reached.
  // For a new letter nobody is reached. Otherwise each known row loses its flag in `list`, found
  // by its id, and its key is set to not sent if it was known before. Restore then writes back
  // what still holds for the others.
  reached = before;
  RunLong("qsCorrectingAddresses", list, [&](TProgress *) {
    if (startsAnew) return reached.Clear(); // nobody has the new letter
    list.BeginUpdate();
    restored.BeginUpdate();
    for (const TRow &row : known) {
      const TRow free(list, row.Id());
      free.SetField(sent, "");
      if (before.Has(row.GetField(md5))) reached.SetState(row, SentState::NotSent);
    }
    restored.EndUpdate();
    list.EndUpdate();
    reached.Restore(list);
  });
  campaign_.Reached = std::move(reached);
  campaign_.ChangePreferences([&](TCampaignPreferences &settings) {
    // The number of those reached before can't be larger than that of the people who still count
    // as reached.
    settings.Tracking.ReachedBefore = std::min(reachedBefore, campaign_.Reached.Count());
  });
  // The preference has just changed, so the old number goes along for taking the step back.
  return SourceAnd(before, reachedBefore);
}
