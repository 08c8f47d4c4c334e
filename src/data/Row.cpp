/*
 * Reads and changes one row through its table. The getters work on the stored line, whose fields
 * are joined by tabs, and find fields by scanning it anew. The setters build a complete new line
 * before they hand it to the table, so that a value may point into the very line it replaces; they
 * skip the table when nothing would change.
 */
#include "data/Row.h"
#include "data/CustomDataList.h"
#include "data/Folding.h"
#include "data/SortKeys.h"
#include "data/TabFields.h"
#include "data/TextPattern.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include <algorithm>
#include <charconv>

TRow::operator bool() const { return table_ && table_->Has(id_); }

std::string_view TRow::TabLine() const { return table_ ? table_->Line(id_) : std::string_view(); }

std::string_view TRow::GetField(int field) const {
  return field < 0 ? std::string_view() : FieldOfLine(TabLine(), field);
}

/// Line breaks and tabs become blanks.
static void AppendValue(std::string &line, std::string_view value) {
  for (size_t i = 0; i < value.size(); ++i) {
    // CR LF gives one blank, not two: "a\r\nb" becomes "a b".
    if (value[i] == '\n' && i && value[i - 1] == '\r') continue;
    line += value[i] == '\t' || value[i] == '\r' || value[i] == '\n' ? ' ' : value[i];
  }
}

void TRow::SetField(int field, std::string_view value) const {
  if (!*this || field < 0 || field >= table_->GetfieldCount()) return;
  const std::string_view line = TabLine();
  const std::string_view old = FieldOfLine(line, field);
  // An empty value for a field beyond the line's end stops here too, so the line isn't padded for
  // nothing.
  if (old == value) return;
  thread_local std::string changed;
  changed.clear();
  // A null pointer tells a field the line doesn't reach from one that is there but empty.
  if (old.data()) {
    changed.append(line.data(), old.data());
  } else { // the line ends before the field
    changed.append(line);
    // Field 4 of "a\tb", which has one tab, needs 4 - 1 = 3 more before the value.
    changed.append(static_cast<size_t>(field - std::count(line.begin(), line.end(), '\t')), '\t');
  }
  const size_t start = changed.size();
  AppendValue(changed, value);
  if (old.data()) {
    // The value can differ from the old one and still be stored alike, such as "a\nb" over "a b".
    if (changed.compare(start, std::string::npos, old) == 0) return;
    changed.append(old.data() + old.size(), line.data() + line.size());
  }
  table_->SetLine(id_, changed);
}

// The whole field must be the number: "12a", " 12", "+5", an empty field and a number too large
// for 64 bits all give 0.
int64_t TRow::GetInteger(int field) const {
  const std::string_view text = GetField(field);
  int64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size() ? number : 0;
}

// A blank counts as a value. A removed row is empty as well.
bool TRow::IsEmpty() const { return TabLine().find_first_not_of('\t') == std::string_view::npos; }

int TRow::GetfieldCount() const {
  if (!*this) return 0;
  const std::string_view line = TabLine();
  // A line may have more fields than the table has columns, or fewer.
  return std::max(table_->GetfieldCount(), 1 + static_cast<int>(std::count(line.begin(), line.end(), '\t')));
}

// Gives at least one field, and empty ones up to the table's column count when the line is
// shorter. The views point into the table, so they last until its next change.
void TRow::GetFields(std::vector<std::string_view> &fields) const {
  fields.clear();
  std::string_view line = TabLine();
  for (size_t stop; (stop = line.find('\t')) != std::string_view::npos; line.remove_prefix(stop + 1))
    fields.push_back(line.substr(0, stop));
  fields.push_back(line);
  if (table_) fields.resize(std::max(fields.size(), static_cast<size_t>(table_->GetfieldCount())));
}

// Replaces the whole line: fields beyond those given are dropped.
void TRow::SetFields(std::span<const std::string_view> fields) const {
  if (!*this) return;
  std::string line;
  for (const std::string_view &value : fields) {
    if (&value != fields.data()) line += '\t';
    AppendValue(line, value);
  }
  if (line != TabLine()) table_->SetLine(id_, line);
}

std::string TRow::Getline() const {
  std::string line(TabLine());
  if (const char separator = table_ ? table_->GetSplit() : '\t'; separator != '\t')
    for (char &c : line) c = c == separator ? ' ' : c == '\t' ? separator : c;
  return line;
}

void TRow::SetLine(std::string_view line) const {
  std::string room;
  if (*this) table_->SetLine(id_, table_->Stored(line, room));
}

bool TRow::GetFlag(RowFlag flag) const {
  if (!*this) return false;
  const unsigned flags = table_->flags_[id_];
  // The other flags are bit numbers, but this one stands for bits 0 and 1 together, so FlagMask,
  // which would give 8, doesn't fit it.
  if (flag == RowFlag::ShownMarked) return (flags & 3) == 3;
  return flags & FlagMask(flag);
}

void TRow::SetFlag(RowFlag flag, bool value) const {
  if (!*this || flag == RowFlag::ShownMarked || GetFlag(flag) == value) return;
  // Flipping the bit sets the wanted value only because the test above has returned when it was
  // already there.
  table_->flags_[id_] ^= static_cast<uint8_t>(FlagMask(flag));
  table_->Changed(flag == RowFlag::Shown || flag == RowFlag::ShownInSecond ? TCustomDataList::ManyRows
                                                                           : TCustomDataList::OneRow,
                  id_, false);
}

// Compares the bytes of the two sort keys, under the sort type of this row's table. The last
// comparison yields 1 or 0.
int TRow::Compare(const TRow &other, int field, CompareType type) const {
  const TSortKey key{field, type, false};
  const TSortType sortType = table_ ? OwnSortType(*table_, field) : TSortType();
  std::string mine, others;
  AppendSortKey(mine, *this, key, sortType);
  AppendSortKey(others, other, key, sortType);
  return mine.compare(others) < 0 ? -1 : mine != others;
}

std::string TRow::GetCalcField(int field, const KeySpec &spec) const {
  if (spec.Kind == KeyKind::Mark) return Loc(GetFlag(RowFlag::Marked) ? "qsDTL_Marked" : "qsDTL_NotMarked");
  return std::string(KeyText(GetField(field), spec));
}

namespace {

/// The difference of the first characters that differ, else that of the lengths.
int FoldedDifference(std::string_view a, std::string_view b) {
  if (a.empty() || b.empty()) return static_cast<int>(CharacterCount(a)) - static_cast<int>(CharacterCount(b));
  size_t same = 0;
  while (same < std::min(a.size(), b.size()) && a[same] == b[same]) ++same;
  // One text begins with the other, so the rest starts at a whole character: "ab" against "abcd"
  // gives 0 - 2 = -2.
  if (same == a.size() || same == b.size())
    return static_cast<int>(CharacterCount(a.substr(same))) - static_cast<int>(CharacterCount(b.substr(same)));
  // Without the casts a signed char would put letters beyond ASCII before "a".
  return static_cast<unsigned char>(a[same]) - static_cast<unsigned char>(b[same]); // UTF-8 sorts like its characters
}

} // namespace

// The result reads two ways: 0 means equal for most kinds, but not found for Contains, which also
// ignores `reverse`. KeyKind::None gives 0 for every row.
int TRow::CompareToValue(int field, const KeySpec &spec, bool reverse, std::string_view value) const {
  TFolder foldField, foldValue;
  const std::string_view text = foldField(KeyText(GetField(field), spec)), sought = foldValue(value);
  if (spec.Kind == KeyKind::None) return 0;
  if (spec.Kind == KeyKind::Contains) {
    const size_t at = sought.empty() ? std::string_view::npos : text.find(sought);
    // Counts characters, not bytes: "c" in "äbc" stands at byte 3, after two characters, so the
    // result is 3.
    return at == std::string_view::npos ? 0 : 1 + static_cast<int>(CharacterCount(text.substr(0, at)));
  }
  const int difference = FoldedDifference(text, sought);
  return reverse ? -difference : difference;
}

bool TRow::RegExpr(int field, std::string_view pattern) const {
  // The pattern is built on each call, and only after the row and field have passed, so a faulty
  // one doesn't throw for a removed row.
  return *this && field >= 0 && field < table_->GetfieldCount() && TTextPattern(pattern).Matches(GetField(field));
}
