/*
 * Builds one long text out of cells, a line a row with tabs between the columns, and turns it into
 * a list at the end. Cell extends the row that begins at rowStart_, LeaveOut may cut it away again
 * and EndRow closes it; a reader calls them in this order, with the rows from top to bottom.
 * Meanwhile hasValue_ gathers which columns got a value. TakeList and TakeRows use that to give
 * the lines the same number of fields.
 */
#include "exchange/sheets/SheetRows.h"
#include "base/Errors.h"
#include "base/LargePages.h"
#include "data/TabFields.h"
#include "recipients/ListImport.h"
#include "shared/Loc.h"
#include <algorithm>
#include <climits>

namespace {

constexpr int RowsOfStep = 1 << 8;
constexpr size_t BytesOfStep = 1 << 24;

/// A value with a quote in front would be taken for a quoted one.
void AppendCell(std::string &line, std::string_view value, bool keepsBreaks = false) {
  // The quotes within are doubled and a pair goes around: "A" with its quotes becomes """A""".
  const bool isQuoted = value.starts_with('"');
  const auto isPlain = [](char c) { return static_cast<unsigned char>(c) >= ' '; };
  if (!isQuoted && std::ranges::all_of(value, isPlain)) { // nearly all of a million
    line += value;
    return;
  }
  if (isQuoted) line += '"';
  for (size_t i = 0; i < value.size(); ++i) {
    const char c = value[i];
    // Of a Windows line end the \r is dropped here; the \n after it looks back at it and becomes
    // one mark or one blank, not two.
    if (c == '\r' && i + 1 < value.size() && value[i + 1] == '\n') continue;
    if (c == '\n' && keepsBreaks) line += i && value[i - 1] == '\r' ? TSheetRows::WindowsBreak : TSheetRows::Break;
    else line += c == '\r' || c == '\n' || c == '\t' || c == '\0' ? ' ' : c;
    if (isQuoted && c == '"') line += '"';
  }
  if (isQuoted) line += '"';
}

/// "BC" for column 54.
std::string LetterOf(int column) {
  std::string letters;
  // There is no letter for zero, hence the shift by one: 54 becomes 55, gives C and leaves 2,
  // which gives B.
  for (++column; column > 0; column = (column - 1) / 26)
    letters.insert(letters.begin(), static_cast<char>('A' + (column - 1) % 26));
  return letters;
}

std::string LettersOf(const std::set<int> &columns) {
  std::string letters;
  for (const int column : columns) letters += (letters.empty() ? "" : ", ") + LetterOf(column);
  return letters;
}

/// Takes no memory before it is used; the system hands it out much faster in large pages.
void Reserve(std::string &text, size_t size) {
  text.reserve(size);
  PreferLargePages(text.data(), text.capacity());
}

} // namespace

std::string TSheetRows::WithBreaks(std::string_view value) {
  std::string text;
  for (const char c : value) {
    if (c == WindowsBreak) text += '\r';
    text += c == WindowsBreak || c == Break ? '\n' : c;
  }
  return text;
}

void TSheetRows::SetNames(const std::vector<std::string> &names) {
  names_ = names;
  text_.clear();
  for (const std::string &name : names_) {
    if (&name != names_.data()) text_ += '\t';
    AppendCell(text_, name);
  }
  text_ += '\n';
  // TakeRows cuts the text here, so that the names don't come back as a row.
  firstRow_ = rowStart_ = text_.size();
}

/// The merged cell that this row has there; those above have ended.
TSheetRows::TMergedCells::value_type *TSheetRows::MergedAt(int column) {
  // Ended cells are erased for good, so the rows told to StartRow may not go back.
  const auto found = merged_.find(column);
  if (found == merged_.end()) return nullptr;
  TMergedCells &cells = found->second;
  while (!cells.empty() && cells.begin()->second.Last < row_) cells.erase(cells.begin());
  return !cells.empty() && cells.begin()->first <= row_ ? &*cells.begin() : nullptr;
}

void TSheetRows::Cell(int column, std::string_view value) {
  // Cells that go back to the left are dropped, since a line grows at its end alone.
  if (value.empty() || column < column_) return;
  ++cells_;
  if (isStruck_) ++struckCells_, hasStruckAddress_ |= value.find('@') != value.npos;
  if (!merged_.empty()) {
    FillMerged(column);
    if (auto *merged = MergedAt(column)) {
      // The top cell lends its value to the rows below; if it never comes, they stay empty there.
      if (merged->first == row_) merged->second.Value = value;
      else value = merged->second.Value; // what a row had before the cells were merged isn't seen
    }
  }
  Append(column, value);
}

/// In the columns before this one. A row that has nothing else stays empty.
void TSheetRows::FillMerged(int end) {
  // column_ is 0 both in a new row and after a value in column 0; the length of the text tells
  // them apart.
  const int next = text_.size() > rowStart_ ? column_ + 1 : 0;
  for (auto at = merged_.lower_bound(next); at != merged_.end() && at->first < end; ++at)
    if (const auto *merged = MergedAt(at->first); merged && merged->first < row_)
      Append(at->first, merged->second.Value);
}

void TSheetRows::Append(int column, std::string_view value) {
  if (value.empty()) return;
  const auto index = static_cast<size_t>(column);
  if (hasValue_.size() <= index) hasValue_.resize(index + 1);
  hasValue_[index] = true;
  // From column 1 to 4 go three tabs, which leave 2 and 3 empty.
  text_.append(static_cast<size_t>(column - column_), '\t');
  column_ = column;
  AppendCell(text_, value, keepsBreaks_);
  breaks_ += static_cast<int>(std::ranges::count(value, '\n'));
  unasked_ += value.size();
  CheckSize(text_.size());
}

void TSheetRows::NoteResult(int column, double value) {
  TResults &results = results_[column];
  value == 0 ? void(++results.Zeros) : void(results.HasOthers = true);
}

std::string TSheetRows::ZeroColumns() const {
  std::set<int> columns;
  for (const auto &[column, results] : results_)
    if (results.Zeros > 1 && !results.HasOthers) columns.insert(column);
  return LettersOf(columns);
}

void TSheetRows::CheckSize(size_t bytes) {
  constexpr size_t most = size_t{1} << 29;
  if (bytes > most) throw ETovarelle(Loc("qsSheetTooLarge"));
}

bool TSheetRows::LeaveOut(bool isHidden, int times) {
  // Three struck cells of four are enough, two of four aren't; a single one with an @ is.
  const bool isStruck = hasStruckAddress_ || struckCells_ * 2 > cells_;
  if (takesHidden_ || (!isHidden && !isStruck)) return false;
  if (text_.size() > rowStart_) (isHidden ? hidden_ : struck_) += times;
  // With its text gone, EndRow takes the row for an empty one. It still has to be called, to reset
  // the counters.
  text_.resize(rowStart_);
  return true;
}

bool TSheetRows::EndRow(int64_t done, int64_t total) {
  if (text_.size() > rowStart_) {
    FillMerged(INT_MAX);
    if (const int last = static_cast<int>(names_.size()) - 1; last > column_)
      text_.append(static_cast<size_t>(last - column_), '\t');
    text_ += '\n';
    ++count_;
    constexpr size_t ahead = 1 << 20; // a long text is hardly ever copied while it grows
    if (text_.size() > ahead && text_.capacity() - text_.size() < ahead) Reserve(text_, text_.size() * 4);
  }
  rowStart_ = text_.size();
  column_ = cells_ = struckCells_ = 0;
  hasStruckAddress_ = false;
  if (count_ >= most_) return false;
  // The person is asked at every 256th row, empty ones included, and earlier once 16 MiB of values
  // came in.
  if (++seen_ % RowsOfStep && unasked_ < BytesOfStep) return true;
  unasked_ = 0;
  return WantsMore(done, total);
}

bool TSheetRows::WantsMore(int64_t done, int64_t total) const {
  if (progress_ && !progress_->Step(done, total)) throw EAbort();
  return true;
}

/// Of lines with any number of fields; all get the same. A stray value far to the right makes only its own line long.
std::string TSheetRows::FilledColumns(std::string_view lines) const {
  const auto columns = static_cast<size_t>(std::count(hasValue_.begin(), hasValue_.end(), true));
  // Counts one byte for each field, its tab or line end: 16384 columns and 40000 rows make 655
  // million, more than the 512 MiB allowed, and throw before anything is built.
  CheckSize(columns * static_cast<size_t>(count_)); // one long row makes all others as long
  std::string filled;
  Reserve(filled, lines.size() + lines.size() / 8);
  while (!lines.empty()) {
    std::string_view line = lines.substr(0, lines.find('\n'));
    lines.remove_prefix(line.size() + 1);
    if (columns == hasValue_.size() && static_cast<size_t>(std::ranges::count(line, '\t')) + 1 == columns) {
      filled.append(line) += '\n'; // it has them all
      continue;
    }
    size_t written = 0;
    for (size_t column = 0; column < hasValue_.size() && !line.empty(); ++column) {
      const std::string_view field = line.substr(0, line.find('\t'));
      line.remove_prefix(std::min(field.size() + 1, line.size()));
      // Drops the name of an empty column along with its fields, as the names are a line like the
      // others.
      if (!hasValue_[column]) continue;
      if (written++) filled += '\t';
      filled += field;
    }
    // The first field has no tab in front: with 2 of 5 columns written one tab is there and three
    // are missing; with none written it takes four.
    if (columns) filled.append(columns - std::max<size_t>(written, 1), '\t');
    filled += '\n';
  }
  return filled;
}

TImportedList TSheetRows::TakeList(const std::string &name) {
  TImportedList imported;
  text_.resize(rowStart_);
  if (lackingCells_) throw ETovarelle(LocFormat("qsSheetNotCalculated", name, lackingCells_, LettersOf(lacking_)));
  if (count_) {
    // Marks the named columns as used, so that FilledColumns keeps them.
    if (keepsColumns_) hasValue_.assign(names_.size(), true);
    // With names and no empty column, EndRow has already made the lines equally long.
    const bool isFilled = hasValue_.size() == names_.size() && std::ranges::count(hasValue_, false) == 0;
    if (!isFilled) text_ = FilledColumns(text_);
    if (names_.empty()) imported = RecipientsTextImport(std::move(text_), name, '\t');
    else if (!imported.List.LoadFromText(text_, {.Separator = '\t', .Header = HeaderLine::Present}))
      throw ETovarelle(imported.List.LastError());
    text_ = {};
  }
  imported.HiddenRows = hidden_;
  imported.StruckRows = struck_;
  imported.LineBreaks = breaks_;
  imported.UnevenRows = 0; // values can't have shifted between cells
  return imported;
}

TDataList TSheetRows::TakeRows() {
  TDataList list;
  // Marks each column as used, so that none is dropped. Unlike TakeList, this leaves the text in
  // place.
  hasValue_.assign(std::max<size_t>({names_.size(), hasValue_.size(), 1}), true);
  if (count_)
    list.LoadFromText(FilledColumns(std::string_view(text_).substr(firstRow_)),
                      {.Separator = '\t', .Header = HeaderLine::Absent});
  return list;
}
