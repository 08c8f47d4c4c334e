/*
 * Matches the values in pasted lines with the fields of a list, and writes rows back as tabbed
 * text. The result pairs the lines with a vector of field numbers, in which the number at a
 * position belongs to the value at that position. Captions go through one lookup that may add a
 * column, so working out the rows can already change the list. The questions about the kind of a
 * text, about replaced people and about a single cell read their arguments and change nothing.
 */
#include "recipients/PastedRows.h"
#include "campaign/ReachedPeople.h"
#include "data/DataContents.h"
#include "data/ListParser.h"
#include "recipients/ColumnRules.h"
#include "recipients/ListImport.h"
#include "shared/Emails.h"
#include "shared/SheetFormulas.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>

namespace {

/// What another program or campaign says of sent messages isn't true of this one.
int IfNotOwn(int field, const TDataList &list) { return field >= 0 && list.Fields()[field].IsOwn() ? -1 : field; }

// Looks by name first and then by the kind of content, so that a column under another name is
// found before a new one is made. "First name" is sought as "First_name". An empty or reserved
// caption without a match gives a negative number.
int ColumnNamed(const std::string &caption, TDataList &list) {
  const std::string name = Replace(Trim(caption), " ", "_");
  const ContentKind kind = TDataContents::FromHeader(caption);
  int field = list.Fields().FindByCaption(name);
  if (field < 0 && kind != ContentKind::None) field = list.GetFieldByContent(kind);
  return field >= 0 || name.empty() || IsReservedCaption(name) ? field
                                                               : list.InsertColumn(-1, FieldType::Str, kind, name);
}

bool HasAddress(const std::string &value) { return IsEmail(CorrectEmailWithNote(value)); }

/// In which most of the first lines have one: others may name who has brought somebody. Of two it is the `usual` one; -1 without any.
std::ptrdiff_t ColumnOfAddresses(std::string_view lines, std::ptrdiff_t usual) {
  constexpr int looked = 100;
  std::map<std::ptrdiff_t, int> counts;
  for (int i = 0; i < looked && !lines.empty(); ++i) {
    const std::string_view line = lines.substr(0, lines.find('\n'));
    // The last line may have no line break; without the minimum one character too many would be
    // removed.
    lines.remove_prefix(std::min(line.size() + 1, lines.size()));
    const std::vector<std::string> values = StringToList(line, '\t');
    for (size_t column = 0; column < values.size(); ++column)
      if (HasAddress(values[column])) ++counts[static_cast<std::ptrdiff_t>(column)];
  }
  std::ptrdiff_t best = -1;
  // The map goes through the columns in ascending order, so a tie stays with the leftmost unless
  // the usual one is in it: with 5 addresses each in columns 1 and 3, a `usual` of 3 wins.
  for (const auto &[column, count] : counts)
    if (best < 0 || count > counts[best] || (count == counts[best] && column == usual)) best = column;
  return best;
}

/// No row of a spreadsheet: "Lyon" or "Dave unsubscribed" among them goes where people see that it is no address.
std::string WithWordsAt(std::ptrdiff_t address, std::string_view lines) {
  std::string rows;
  while (!lines.empty()) {
    // Keeps the line break with its line. Without one, `npos` is cut down to the last character
    // and the whole rest is taken.
    const std::string_view line = lines.substr(0, std::min(lines.find('\n'), lines.size() - 1) + 1);
    lines.remove_prefix(line.size());
    // With the addresses at position 2, "Lyon" becomes two tabs and "Lyon". Blank lines stay as
    // they are.
    if (line.find('\t') == line.npos && !TrimView(line).empty()) rows.append(static_cast<size_t>(address), '\t');
    rows += line;
  }
  return rows;
}

/// Copied in a campaign, though the clipboard doesn't say so any more.
bool AreWholeRows(const std::vector<std::string> &values, const TDataList &list) {
  // The equal count comes before the look at the key, as it also keeps the index within the
  // values.
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  return md5 >= 0 && static_cast<int>(values.size()) == list.GetfieldCount() &&
         IsKeyOfAddress(values[static_cast<size_t>(md5)]);
}

} // namespace

TPastedRows RowsOfCampaign(std::string_view lines, const std::vector<std::string> &captions, bool isSameCampaign,
                           TDataList &list) {
  TPastedRows rows{std::string(lines), {}, isSameCampaign};
  for (const std::string &caption : captions) {
    const int field = ColumnNamed(caption, list);
    rows.Columns.push_back(isSameCampaign ? field : IfNotOwn(field, list));
  }
  return rows;
}

std::string TextForSpreadsheet(const std::vector<TRow> &rows, const std::vector<int> &columns) {
  std::string text;
  for (const TRow &row : rows) {
    if (&row != rows.data()) text += "\r\n";
    for (const int column : columns) {
      // Compares field numbers and not positions, so a field is expected once in `columns`.
      if (column != columns.front()) text += '\t';
      const std::string value = AsTextInSheets(row.GetField(column));
      // A quote at the beginning would open a quoted cell, so such a value is wrapped and its
      // quotes are doubled: "Bob" Lee is written as """Bob"" Lee". A quote further on needs
      // nothing.
      text += value.starts_with('"') ? '"' + Replace(value, "\"", "\"\"") + '"' : value;
    }
  }
  return text;
}

std::string TextOfSpreadsheet(std::string text) {
  TListFormat format;
  format.Quoted = Quotes::WhereNeeded;
  size_t taken = 0;
  text.resize(TListParser(format).Parse(text.data(), text.size(), true, taken));
  std::erase_if(text, [](char c) { return TrimCtrlChars({&c, 1}).empty() && c != '\t' && c != '\r' && c != '\n'; });
  // Without any of these signs there is neither an error value nor a text mark to remove, and the
  // second pass is spared.
  if (text.find_first_of("#'") == text.npos && text.find("Err") == text.npos) return text;
  std::string cells;
  // A cell with an error becomes empty while its separator is copied, so the values after it stay
  // in their columns. The last cell ends at the size of the text, which puts `at` past it and ends
  // the loop.
  for (size_t at = 0; at <= text.size();) {
    const size_t end = std::min(text.find_first_of("\t\r\n", at), text.size());
    if (const std::string_view cell = std::string_view(text).substr(at, end - at); !IsSheetError(cell))
      cells += WithoutTextMark(cell);
    if (end < text.size()) cells += text[end];
    at = end + 1;
  }
  return cells;
}

PastedKind KindOfPasted(std::string_view cells) {
  const std::vector<std::string> values = ParseTokens(cells, "\t\r\n"), lines = ParseTokens(cells, "\r\n");
  const bool areRows = cells.find('\t') != cells.npos;
  const auto isAddress = [](const std::string &value) { return IsEmail(CorrectEmail(value)); }; // and no note
  if (areRows && std::ranges::any_of(values, HasAddress)) return PastedKind::People;
  if (std::ranges::any_of(values, isAddress)) return PastedKind::Addresses;
  const auto named =
      std::ranges::count_if(lines, [](const std::string &line) { return !EmailsBesideNote(line).empty(); });
  // More than half of the lines must name somebody: 3 of 4 do, 2 of 4 don't. An empty text gives 0
  // > 0 and so counts as values.
  return named * 2 > std::ssize(lines) ? PastedKind::People : PastedKind::Values;
}

bool WouldReplacePeople(std::string_view cells, const std::vector<TRow> &rows, const std::vector<int> &fields,
                        int all) {
  // A line break at the end would otherwise count as one more line and spoil the comparison with
  // `all`.
  const std::vector<std::string> lines = StringToList(TrimRightChars(cells, "\r\n"), '\n');
  const bool areRows = cells.find('\t') != cells.npos;
  if (rows.empty() || fields.empty()) return false;
  const ContentKind kind = rows[0].Table().GetFieldContent(fields[0]);
  const bool areNames = kind == ContentKind::FirstName || kind == ContentKind::LastName,
             isForAll = std::ssize(lines) == all && std::ssize(rows) >= all;
  // A single column is compared with what is there if it goes over the addresses, or over names
  // without filling all rows. Several columns are compared in any case.
  if (!areRows && kind != ContentKind::Email && (!areNames || isForAll)) return false;
  for (size_t i = 0; i < std::min(lines.size(), rows.size()); ++i) {
    const std::vector<std::string> values = StringToList(lines[i], '\t');
    for (size_t column = 0; column < std::min(values.size(), fields.size()); ++column)
      if (const std::string_view there = TrimView(rows[i].GetField(fields[column]));
          !there.empty() && there != TrimView(values[column]))
        return true;
  }
  return false;
}

bool MayHold(const TRow &row, int field, std::string_view line) {
  const ContentKind kind = row.Table().GetFieldContent(field);
  return kind == ContentKind::Email || IsEmail(TrimView(line)) || EmailsBesideNote(line).empty() ||
         (kind == ContentKind::None && row.IsEmptyField(field)); // a remark: "moved from ann@x.example"
}

TPastedRows RowsOfSpreadsheet(std::string lines, std::vector<int> shown, TDataList &list, int chosen) {
  TPastedRows rows{.Lines = std::move(lines), .Columns = std::move(shown)};
  const std::string first = rows.Lines.substr(0, rows.Lines.find('\n'));
  const std::vector<std::string> values = StringToList(first, '\t');
  const int email = list.GetFieldByContent(ContentKind::Email);
  // When the addresses aren't shown this is the number of shown columns, a position that no column
  // has.
  const auto usual = std::find(rows.Columns.begin(), rows.Columns.end(), email) - rows.Columns.begin();
  const std::ptrdiff_t address =
      values.size() == 1 && !EmailsBesideNote(first).empty() ? 0 : ColumnOfAddresses(rows.Lines, usual);
  const auto isEmail = [](const std::string &value) { return TDataContents::FromHeader(value) == ContentKind::Email; };
  // A header needs a caption for addresses, no address of its own and further text below it. A
  // lone line "Email" is therefore a value.
  if (std::ranges::none_of(values, HasAddress) && first.size() < rows.Lines.size() &&
      std::ranges::any_of(values, isEmail)) {
    rows.Columns.clear();
    for (const std::string &caption : values) rows.Columns.push_back(IfNotOwn(ColumnNamed(caption, list), list));
    rows.Lines.erase(0, first.size() + 1);
  } else if (AreWholeRows(values, list)) {
    rows.Columns.clear();
    for (int field = 0; field < list.GetfieldCount(); ++field) rows.Columns.push_back(IfNotOwn(field, list));
  } else if (address >= 0 && email >= 0) {
    if (address > 0) rows.Lines = WithWordsAt(address, rows.Lines);
    if (address == usual) return rows;
    // Shown are first name, last name and address, and pasted is "Martin" with an address: `usual`
    // is 2 and `address` 1, so one column is dropped and "Martin" meets the last name.
    if (chosen == email && usual >= address) { // the addresses meet, and names come before them in both
      rows.Columns.erase(rows.Columns.begin(), rows.Columns.begin() + (usual - address));
      return rows;
    }
    const auto from = std::find(rows.Columns.begin(), rows.Columns.end(), chosen);
    // The address has its own column, hence one more than `room` fits. With two other columns from
    // the chosen one on, three values begin there; four begin at the first shown column.
    const auto room = std::count_if(from, rows.Columns.end(), [&](int column) { return column != email; });
    if (room + 1 >= std::ssize(values)) rows.Columns.erase(rows.Columns.begin(), from);
    // Taken out before it is put back, so that `place` counts the other columns only and the field
    // doesn't occur twice.
    std::erase(rows.Columns, email);
    const auto place = std::min(address, std::ssize(rows.Columns));
    rows.Columns.insert(rows.Columns.begin() + place, email);
  } else if (chosen >= 0) {
    rows.Columns.erase(rows.Columns.begin(), std::ranges::find(rows.Columns, chosen));
    if (rows.Lines.find('@') == rows.Lines.npos) std::erase(rows.Columns, email); // a name there would be no address
  }
  return rows;
}
