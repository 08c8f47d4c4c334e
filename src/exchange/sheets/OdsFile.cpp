/*
 * Reads spreadsheets from the XML in their archive as a stream of events, without ever holding a
 * whole sheet. One pass collects the names of the visible sheets; another follows the styles that
 * strike cells out and then hands the rows of the chosen sheet to TSheetRows. Styles have to come
 * before the cells that use them, which is why "styles.xml" is read first and with the same object
 * as "content.xml". Dates are taken as shown, but corrected with the stored day where the century
 * is missing or the order of day and month would mislead.
 */
#include "exchange/sheets/OdsFile.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "shared/DateReader.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include <algorithm>
#include <charconv>
#include <set>
#include <utility>

namespace {

int CountOf(std::string_view text) {
  // from_chars leaves the 1 in place when the attribute is missing, no number or too large for an
  // int, and the maximum turns 0 and negative numbers into 1. Leading zeros don't matter: "08"
  // gives 8.
  int count = 1;
  std::from_chars(text.data(), text.data() + text.size(), count);
  return std::max(count, 1);
}

/// "04.03.43" is 04.03.1943 when the cell holds that `day`, "1943-03-04".
std::string WithCentury(const std::string &text, std::string_view day) {
  constexpr std::string_view digits = "0123456789";
  if (day.size() != std::string_view("yyyy-mm-dd").size()) return text;
  const std::string_view century = day.substr(0, 2), year = day.substr(2, 2);
  const auto isDigit = [&](size_t at) { return at < text.size() && digits.find(text[at]) != digits.npos; };
  // From the right, as the year mostly stands last: in "04.03.04" for 2004-03-04 the last "04" is
  // tried first. Index 0 ends the search by itself, since at - 1 would wrap round and begin again
  // at the end.
  for (size_t at = text.rfind(year); at != text.npos; at = at ? text.rfind(year, at - 1) : text.npos) {
    // Digits beside it mean that this is part of a longer number, such as the "43" in a year
    // already written as "1943".
    if ((at && isDigit(at - 1)) || isDigit(at + year.size())) continue;
    // The century is kept only if the completed text, read in one of both orders, gives exactly
    // the day of the cell; otherwise the next place to the left is tried.
    const std::string whole = std::string(text).insert(at, century);
    for (const auto order : {TDateReader::Order::DayFirst, TDateReader::Order::MonthFirst})
      if (FormatDateTime("yyyy-mm-dd", TDateReader(TDateReader::Years::Near, order).Read(whole)) == day) return whole;
  }
  return text;
}

/// "10/05/2004" is 05/10/2004 for readers who begin with the day, when the cell holds "2004-10-05", and "05/10/2004" is
/// 05.10.2004 for the others: with points the day is always the first.
std::string InOrder(std::string text, std::string_view day) {
  constexpr std::string_view digits = "0123456789";
  // The first two numbers and the sign between them: in "10/05/2004" they begin at 0, with the
  // sign at 2 and the end at 5.
  const size_t first = text.find_first_of(digits), sign = std::min(text.find_first_not_of(digits, first), text.size()),
               end = std::min(text.find_first_not_of(digits, sign + 1), text.size());
  if (first == text.npos || day.size() != std::string_view("yyyy-mm-dd").size() || sign + 1 >= end ||
      std::string_view("/-.").find(text[sign]) == std::string_view::npos)
    return text;
  const std::string one = text.substr(first, sign - first), other = text.substr(sign + 1, end - sign - 1);
  const auto isNumber = [](const std::string &number, std::string_view part) {
    // "5" equals "05", but a number of more than two digits never fits, so "2004-10-05" isn't
    // touched.
    return number.size() <= 2 && CountOf(number) == CountOf(part);
  };
  const std::string_view month = day.substr(5, 2), ofMonth = day.substr(8, 2);
  // With equal numbers, as in 05/05, both orders mean the same day.
  if (month == ofMonth) return text;
  // The text has the month first though its reader will take it for the day, so the two numbers
  // change places: "10/05/2004" becomes "05/10/2004".
  if (text[sign] == '.' || IsDayFirstLanguage()) {
    if (isNumber(one, month) && isNumber(other, ofMonth)) text.replace(first, end - first, other + text[sign] + one);
  } else if (isNumber(one, ofMonth) && isNumber(other, month)) {
    // Here the day stands first for readers who begin with the month, so points mark it as such.
    // The second sign is changed only if it is there and like the first.
    if (end < text.size() && text[end] == text[sign]) text[end] = '.';
    text[sign] = '.';
  }
  return text;
}

} // namespace

/// Of the sheets that aren't hidden.
class TOdsFile::TNames : public TXmlEvents {
public:
  std::vector<std::string> Names;
  void Start(std::string_view name, const TAttributes &attributes) override {
    // The properties of a style stand inside it, so the name has to be remembered until they come.
    // Sheets refer to their style later, when `hidden_` is complete.
    if (name == "style") style_ = attributes["name"];
    else if (name == "table-properties" && attributes["display"] == "false") hidden_.insert(style_);
    else if (name == "table" && !hidden_.contains(attributes["style-name"])) Names.emplace_back(attributes["name"]);
  }
  void End(std::string_view) override {}
  void Text(std::string_view) override {}

private:
  std::string style_;
  std::set<std::string, std::less<>> hidden_;
};

/// Of one sheet.
class TOdsFile::TCells : public TXmlEvents {
public:
  TCells(std::string table, TSheetRows &rows) : table_(std::move(table)), rows_(rows) {}

  void Start(std::string_view name, const TAttributes &attributes) override {
    // Inside a cell all elements belong to its text, even a table, and mustn't touch the state of
    // rows and columns.
    if (isCell_) return StartInCell(name, attributes);
    if (name == "table") isTable_ = attributes["name"] == table_;
    if (!isTable_) return StartOfStyle(name, attributes);
    if (name == "table-column") {
      // Each element stands for a run of columns: after one repeated 3 times the next begins at
      // index 3. resize gives the style only to the new entries and leaves the earlier ones alone.
      const size_t end = struckColumns_.size() + static_cast<size_t>(CountOf(attributes["number-columns-repeated"]));
      struckColumns_.resize(std::min<size_t>(end, ColumnCount),
                            struck_.contains(attributes["default-cell-style-name"]));
    } else if (name == "table-row") {
      cells_.clear();
      column_ = 0;
      times_ = CountOf(attributes["number-rows-repeated"]);
      // Rows may be hidden by hand or by a filter; whatever isn't "visible" counts, and a missing
      // attribute means visible.
      isHidden_ = !attributes["visibility"].empty() && attributes["visibility"] != "visible";
    } else if (name == "table-cell" || name == "covered-table-cell") {
      isCell_ = true;
      text_.clear();
      width_ = CountOf(attributes["number-columns-repeated"]);
      const std::string_view style = attributes["style-name"];
      const auto column = static_cast<size_t>(column_);
      // A style named by the cell wins over that of its column, even if it doesn't strike out.
      isStruck_ = style.empty() ? column < struckColumns_.size() && struckColumns_[column] : struck_.contains(style);
      // The last row is included: a cell in row 4 that spans 3 rows covers 4 to 6.
      if (const int rows = CountOf(attributes["number-rows-spanned"]); rows > 1)
        rows_.Merge(row_, column_, row_ + std::min(rows, RowCount) - 1);
      hasFormula_ = !attributes["formula"].empty();
      const std::string_view text = attributes["string-value"];
      isError_ = hasFormula_ && text.data() && text.empty(); // it is there, and says nothing
      hasValue_ =
          !attributes["value"].empty() || !attributes["date-value"].empty() || !attributes["time-value"].empty();
      const std::string_view date = attributes["date-value"];
      // Only the date is kept, without a time: "1943-03-04T12:00:00" gives "1943-03-04".
      day_ = date.substr(0, date.find('T'));
      paragraphs_ = 0;
    }
  }
  void End(std::string_view name) override {
    // Each start inside the cell has raised the depth, so the end of the cell itself is the one
    // that arrives at depth 0.
    if (depth_ > 0) {
      if (depth_ == other_) other_ = 0;
      --depth_;
    } else if (isCell_) {
      EndCell();
    } else if (isTable_ && name == "table-row") {
      EndRow();
    } else if (isTable_ && name == "table") {
      IsDone = true;
    }
  }
  void Text(std::string_view text) override {
    // Blanks between the cell and its paragraphs lie at depth 0 and are dropped. Beyond
    // LongestCell the rest is cut off.
    if (depth_ > 0 && !other_) text_ += text.substr(0, LongestCell - std::min(LongestCell, text_.size()));
  }

private:
  static constexpr size_t LongestCell = 4 * 32'767;
  static constexpr int ColumnCount = 16'384, RowCount = 1 << 20;

  void StartOfStyle(std::string_view name, const TAttributes &attributes) {
    // Styles of other families, such as paragraphs, leave the name empty, so that their lines
    // through the text strike no cell.
    if (name == "style") style_ = attributes["family"] == "table-cell" ? attributes["name"] : "";
    if (style_.empty()) return;
    // Takes over from the parent first, so that a "none" of its own can undo it below.
    if (name == "style" && struck_.contains(attributes["parent-style-name"])) struck_.insert(style_);
    if (const std::string_view line = attributes["text-line-through-style"]; !line.empty())
      line == "none" ? void(struck_.erase(style_)) : void(struck_.insert(style_));
  }

  void StartInCell(std::string_view name, const TAttributes &attributes) {
    ++depth_;
    if (other_) return;
    if (depth_ == 1 && name == "p") {
      // The first paragraph begins without a line break, each further one with it.
      if (paragraphs_++) text_ += '\n';
    } else if (depth_ > 1 && name == "s") {
      // One element stands for several blanks. The number comes from the file, so it is held to
      // the room left: at 131,000 bytes only 68 more fit into 131,068.
      text_.append(std::min<size_t>(CountOf(attributes["c"]), LongestCell - std::min(LongestCell, text_.size())), ' ');
    } else if (depth_ > 1 && (name == "tab" || name == "line-break")) {
      text_ += name == "tab" ? '\t' : '\n';
    } else if (depth_ == 1 || (name != "span" && name != "a")) { // a note or a drawing, with texts of their own
      // Everything below this depth is skipped until End comes back to it; the depth goes on being
      // counted meanwhile.
      other_ = depth_;
    }
  }

  void EndCell() {
    isCell_ = false;
    TSheetRows::CheckSize(rowBytes_ += text_.size());
    if (!paragraphs_ && hasValue_) throw ETovarelle(Loc("qsSheetWithoutTexts"));     // 1035 may be the postcode 01035
    if (hasFormula_ && !paragraphs_ && !isHidden_) rows_.NoteMissingResult(column_); // a calculated text may be empty
    if (!day_.empty()) text_ = InOrder(WithCentury(text_, day_), day_);
    // The width is limited before it is added, so that a huge number can't overflow. Column 3 with
    // a width of 5 ends at 8 and fills 3 to 7.
    const int end = std::min(column_ + std::min(width_, ColumnCount), ColumnCount);
    if (!text_.empty() && !isError_ && column_ < end)
      cells_.push_back({column_, end, isStruck_, text_}); // "#N/A" is no value
    // Empty cells and errors aren't kept but still take up their columns, else the following ones
    // would slip to the left.
    column_ = end;
  }
  void EndRow() {
    rowBytes_ = 0;
    // Rows with values are handed over as often as they repeat, empty ones once.
    int times = cells_.empty() ? 1 : std::min(times_, RowCount); // a sheet ends with a million empty rows
    for (int i = 0; i < times && !IsDone; ++i) {
      rows_.StartRow(row_ + i);
      for (const auto &[column, end, isStruck, text] : cells_) {
        rows_.SetStruck(isStruck);
        for (int next = column; next < end; ++next) rows_.Cell(next, text);
      }
      // A row that is left out needn't be offered again for its repetitions.
      if (rows_.LeaveOut(isHidden_, times)) times = 1;
      IsDone = !rows_.EndRow(BytesRead, BytesTotal);
    }
    // Moves on by all repetitions, even those not handed over, so that later rows and merged cells
    // keep their true numbers: 1,000,000 empty rows after row 20 lead to 1,000,020.
    row_ = std::min(row_ + std::min(times_, RowCount), RowCount);
  }

  const std::string table_;
  TSheetRows &rows_;
  struct TCell {
    int Column, End; // equal ones up to there
    bool IsStruck;
    std::string Text;
  };
  std::vector<TCell> cells_; // of the present row
  size_t rowBytes_ = 0;
  std::string text_, style_, day_;
  std::set<std::string, std::less<>> struck_; // styles that strike cells out
  std::vector<bool> struckColumns_;           // whose cells have such a style when they name none
  int row_ = 0, column_ = 0, width_ = 1, times_ = 1, paragraphs_ = 0;
  int depth_ = 0, other_ = 0; // in the cell, and where something begins that isn't its text
  bool isTable_ = false, isCell_ = false, isHidden_ = false, isStruck_ = false, hasFormula_ = false, isError_ = false,
       hasValue_ = false;
};

TOdsFile::TOdsFile(const std::string &path) : archive_(path) {
  struct : TXmlEvents {
    bool IsProtected = false;
    void Start(std::string_view name, const TAttributes &) override { IsProtected |= name == "encryption-data"; }
    void End(std::string_view) override {}
    void Text(std::string_view) override {}
  } manifest;
  // An encrypted file still opens as an archive, but its content is no readable XML, so this is
  // found out before anything else is read.
  if (constexpr const char *file = "META-INF/manifest.xml"; archive_.Has(file)) archive_.Read(file, manifest);
  if (manifest.IsProtected) throw ETovarelle(LocFormat("qsSheetProtected", FileNameOf(path)));
}

std::vector<std::string> TOdsFile::Tables() {
  TNames names;
  archive_.Read("content.xml", names, Wait);
  return names.Names;
}

void TOdsFile::Read(const std::string &table, TSheetRows &rows) {
  TCells cells(table, rows);
  if (constexpr const char *named = "styles.xml"; archive_.Has(named)) archive_.Read(named, cells);
  archive_.Read("content.xml", cells, [&] { return rows.WantsMore(cells.BytesRead, cells.BytesTotal); });
}
