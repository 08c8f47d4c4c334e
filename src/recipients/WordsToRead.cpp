/*
 * Finds the cells where words stand beside addresses, has a person decide about them, and writes
 * the outcome into a list. The constructor sorts the cells into open_, with one address that
 * stands apart, and others_; what the known list tells already moves to read_ or is dropped. Ask
 * adds the ticked ones to read_ and returns both. With that result UseReadAddresses cleans the
 * cells and has KeepWords store the words, and MayRefuse finds possible refusals among the rest.
 * The trimmed text of a cell is the key throughout.
 */
#include "recipients/WordsToRead.h"
#include "campaign/RowAddress.h"
#include "data/ColumnNames.h"
#include "data/RowsWhere.h"
#include "deliverability/bounces/Wishes.h"
#include "recipients/Placeholders.h"
#include "recipients/RecipientRules.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>
#include <tuple>
#include <unordered_set>
#include <utility>

namespace {

// Brackets stay, as WordsBesideAddress unwraps them later. A text of signs alone becomes empty.
std::string TrimSigns(std::string_view text) {
  constexpr std::string_view signs = " \t,;:-/|";
  const size_t first = text.find_first_not_of(signs);
  return first == text.npos ? "" : std::string(text.substr(first, text.find_last_not_of(signs) + 1 - first));
}

std::vector<std::string> CellsWithWords(const TDataList &list, int email) {
  std::vector<std::string> cells;
  // A list without an address column has no such cells.
  if (email < 0) return cells;
  for (const TRow &row : RowsWhere(list.Rows(), [email](const TRow &each) {
         const std::string_view cell = each.GetField(email);
         return cell.find('@') != cell.npos && !CanBeWrittenTo(cell);
       }))
    cells.emplace_back(TrimView(row.GetField(email)));
  return cells;
}

/// "kurt@x.example; lisa@x.example (both want nothing more)"
std::vector<TWordsBeside> PeopleWithWords(const std::string &cell) {
  std::vector<TWordsBeside> people;
  if (cell.find('@') == cell.npos || CanBeWrittenTo(cell)) return people;
  std::string words = cell;
  // The words are what remains when all addresses are out, so they are filled in only after this
  // loop: both people of the example get "(both want nothing more)". An address is looked for
  // regardless of case, as the cell may write it differently.
  for (const std::string &address : EmailsBesideNote(cell)) {
    people.push_back({address, ""});
    if (const size_t at = PosFromNoCase(address, words); at != words.npos) words.replace(at, address.size(), " ");
  }
  words = TrimSigns(words);
  for (TWordsBeside &person : people) person.Words = words;
  return people;
}

/// Where KeepWords puts them, in whatever list.
bool IsForWords(std::string_view caption) { return caption.starts_with(Loc("qsWordsColumn")); }

// Compares whole notes in the way KeepWords joins them: "Lyon; Paris" has "Paris", but "near
// Paris" hasn't.
bool HasWords(const TRow &row, int field, const std::string &words) {
  const std::string_view value = row.GetField(field);
  return value == words || value.ends_with("; " + words);
}

} // namespace

std::optional<TWordsBeside> WordsBesideAddress(std::string_view cell) {
  if (cell.find('@') == cell.npos || CanBeWrittenTo(cell)) return std::nullopt;
  const std::vector<std::string> addresses = EmailsBesideNote(cell);
  if (addresses.size() != 1) return std::nullopt;
  // A no-break space takes two bytes, and the tests of single characters below would not know it
  // as a blank.
  const std::string text = Replace(cell, "\u00A0", " ");
  const size_t at = PosFromNoCase(addresses[0], text);
  if (at == text.npos) return std::nullopt;
  std::string before = text.substr(0, at), behind = text.substr(at + addresses[0].size());
  // The address must be bounded by a blank, sign or bracket on both sides. Otherwise it may be a
  // piece of something longer, and the cell is left alone.
  constexpr std::string_view opening = " \t<([,;:/|\"", closing = " \t>)],;:/|\"";
  if ((!before.empty() && opening.find(before.back()) == opening.npos) ||
      (!behind.empty() && closing.find(behind[0]) == closing.npos) || behind.find('@') != behind.npos ||
      before.find('@') != before.npos)
    return std::nullopt;
  const std::string_view last = TrimView(before);
  const bool mayBeCut =
      before.ends_with(' ') && !last.empty() && std::string_view(":;,-/|)>]").find(last.back()) == last.npos;
  std::string words = TrimSigns(Replace(Replace(before + behind, "<>", ""), "()", ""));
  UnWrap(words, '(', ')');
  words = Trim(Replace(words, "  ", " "));
  if (words.empty()) return std::nullopt;
  return TWordsBeside{text.substr(at, addresses[0].size()), std::move(words), mayBeCut};
}

TWordsToRead::TWordsToRead(const TDataList &list, int email, const TDataList &known)
    : TWordsToRead(CellsWithWords(list, email), known) {}

TWordsToRead::TWordsToRead(const std::vector<std::string> &cells, const TDataList &known) {
  // Cells of both kinds, each taken once however often it occurs.
  std::unordered_set<std::string> met;
  std::unordered_multimap<std::string, size_t> people; // by addresses
  for (const std::string &cell : cells)
    if (std::optional<TWordsBeside> words = WordsBesideAddress(cell); words && met.insert(Trim(cell)).second) {
      // The size before the insertion is the index of the new entry. One address may stand in
      // several cells with different words, hence the multimap.
      people.emplace(LowerText(words->Address), open_.size());
      open_.emplace_back(Trim(cell), std::move(*words));
    } else if (!words && met.insert(Trim(cell)).second) {
      for (TWordsBeside &person : PeopleWithWords(Trim(cell))) others_.emplace_back(Trim(cell), std::move(person));
    }
  const int email = known.GetFieldByContent(ContentKind::Email);
  if ((open_.empty() && others_.empty()) || email < 0) return;
  // ColumnForWords may have numbered its caption, and so several columns can begin alike.
  std::vector<int> columns;
  for (int field = 0; field < known.GetfieldCount(); ++field)
    if (IsForWords(known.getFieldCaption(field))) columns.push_back(field);
  std::unordered_set<std::string> settled;
  for (const TRow row : known.Rows()) {
    const std::string cell(TrimView(row.GetField(email)));
    if (met.contains(cell)) settled.insert(cell); // he may not be written to
    const auto [first, end] =
        columns.empty() ? std::pair(people.end(), people.end()) : people.equal_range(LowerText(cell));
    for (auto person = first; person != end; ++person)
      if (const auto &[typed, words] = open_[person->second];
          std::ranges::any_of(columns, [&](int field) { return HasWords(row, field, words.Words); }))
        read_.emplace(typed, words);
  }
  // Only now, since a later row may still settle a cell that an earlier one has put into read_;
  // settled wins. `people` also holds indexes into open_, which must not shrink before the loop is
  // over.
  std::erase_if(read_, [&](const auto &person) { return settled.contains(person.first); });
  std::erase_if(others_, [&](const auto &person) { return settled.contains(person.first); });
  std::erase_if(open_,
                [&](const auto &person) { return settled.contains(person.first) || read_.contains(person.first); });
}

TReadWords TWordsToRead::Ask(TAsk &ask) const {
  constexpr size_t few = 100, most = 10'000; // nobody reads each of more
  TReadWords read = read_;
  TTicksQuestion question{.text = Loc("qsWords"),
                          .caption = Loc("qsDialogCaptionAttention"),
                          .names = Loc("qsWordsWho"),
                          .texts = Loc("qsWordsBeside"),
                          .act = "qsWordsAct",
                          .none = "qsWordsActNobody",
                          .enterLeaves = true}; // nobody knows all words for a "no"
  std::map<std::tuple<size_t, std::string, bool>, std::vector<size_t>>
      kinds; // of many, those with the same words are one
  for (size_t i = 0; i < open_.size(); ++i) {
    const TWordsBeside &person = open_[i].second;
    // Up to 100 cells, the index keeps each a row of its own, in the order of the list. With more,
    // it is 0 for all: 300 cells with "Annecy" become one row that names the first address and
    // mentions 299 others.
    kinds[{open_.size() > few ? 0 : i, person.Words, person.MayBeCut}].push_back(i);
  }
  // With nothing to ask or too many kinds, only the earlier answers hold and no dialog appears.
  if (kinds.empty() || kinds.size() > most) return read;
  for (const auto &[kind, people] : kinds) {
    const TWordsBeside &person = open_[people[0]].second;
    question.rows.push_back({.name = person.Address,
                             .remark = people.size() > 1 ? LocFormat("qsWordsOthers", people.size() - 1) : "",
                             .text = person.Words,
                             .ticked = kinds.size() <= few && !person.MayBeCut && !MayBeNo(person.Words)});
  }
  const std::optional<std::vector<bool>> ticks = ask.AskTicks(question);
  // Without an answer nobody is added, not even those who were ticked beforehand.
  if (!ticks) return read;
  // The ticks come in the order of question.rows, which was filled from the same map; both loops
  // must go through it alike.
  size_t row = 0;
  for (const auto &[kind, people] : kinds)
    if (ticks->at(row++))
      for (const size_t i : people) read.insert(open_[i]);
  return read;
}

std::vector<TWordsBeside> TWordsToRead::MayRefuse(const TReadWords &read) const {
  std::vector<TWordsBeside> people;
  // Those in others_ are looked at as well, though Ask shows none of them.
  for (const auto *const cells : {&open_, &others_})
    for (const auto &[cell, person] : *cells)
      if (!read.contains(cell) && MayBeNo(person.Words)) people.push_back(person);
  return people;
}

std::string ColumnForWords(const TDataList &list, const TCampaignDocument &message, bool isRenewed) {
  // When the whole list is renewed, each column that it has counts as filled; otherwise only the
  // targets of the mappings do.
  const auto isOfDatabase = [&](const std::string &caption) {
    if (isRenewed && list.Fields().FindByCaption(caption) >= 0) return true;
    for (const TAutoUpdateListInfos &infos : message.Preferences.AutoUpdate)
      for (const TAutoUpdateListMapEntry &entry : infos.Mapping)
        if (std::ranges::find(entry.Targets, caption) != entry.Targets.end()) return true;
    return false;
  };
  const std::string name = Loc("qsWordsColumn");
  std::string caption = name;
  // Tries the plain name, then "_1", "_2" and so on, until no database fills the column and the
  // message doesn't show it.
  for (int i = 1; isOfDatabase(caption) || !UsedPlaceholders(message, {caption}).empty(); ++i)
    caption = name + "_" + std::to_string(i);
  return caption;
}

int KeepWords(TDataList &list, const std::vector<std::pair<TRow, std::string>> &words, const std::string &caption) {
  // Returns before a column is made, so a list without words gets no empty one.
  if (words.empty()) return -1;
  int column = list.Fields().FindByCaption(caption);
  if (column < 0) column = list.InsertColumn(-1, FieldType::Str, ContentKind::None, caption);
  // Further words go behind those that are there, as in "Lyon; Paris". Words that already stand
  // last aren't added again.
  for (const auto &[row, text] : words)
    if (!HasWords(row, column, text))
      row.SetField(column, row.IsEmptyField(column) ? text : std::string(row.GetField(column)) + "; " + text);
  return column;
}

int UseReadAddresses(TDataList &list, const TReadWords &read, const std::string &caption) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::vector<std::pair<TRow, std::string>> words;
  TReachedPeople people; // of this list alone
  list.BeginUpdate();
  for (const TRow row : list.Rows())
    if (const auto person = read.find(Trim(row.GetField(email))); person != read.end()) {
      SetAddress(people, list, row, person->second.Address, PersonOfRow::Same);
      words.emplace_back(row, person->second.Words);
    }
  // After the loop, when it is known whether anybody has words at all.
  const int column = KeepWords(list, words, caption);
  list.EndUpdate();
  return column;
}
