/*
 * Keeps each row as one tab-separated line in shared text blocks: a row's id is its index in both
 * lines_ and flags_, while rows_ holds the order. A removed row leaves its id behind, marked Gone,
 * so ids go on meaning the same rows in a table and its copies until Clear starts again at 0.
 * Edits end in Changed, which counts the version, sets the dirty state and gathers news of rows in
 * pending_ until the outermost EndUpdate; news of columns goes out at once.
 */
#include "data/CustomDataList.h"
#include "base/Errors.h"
#include "data/TabFields.h"
#include "shared/EachAtOnce.h"
#include <algorithm>
#include <cstring>
#include <utility>

namespace {

/// Lines that one thread has written, in blocks of its own.
class TNewLines {
public:
  // A line must fit into one block. EditLines sees to that: it adds only lines that took at most
  // half a block, and inserting a column makes them longer by a single tab.
  void Add(std::string_view line) {
    if (blocks_.empty() || TTableText::BlockSize - blocks_.back().used < line.size())
      blocks_.push_back({NewTextBlock(TTableText::BlockSize)});
    TBlockOfLines &block = blocks_.back();
    std::memcpy(block.bytes.get() + block.used, line.data(), line.size());
    lines_.push_back({static_cast<uint32_t>(blocks_.size() - 1), block.used, static_cast<uint32_t>(line.size())});
    block.used += static_cast<uint32_t>(line.size());
  }
  /// In their order.
  template <class TTake> void MoveInto(TTableText &text, const TTake &take) {
    std::vector<uint32_t> blocks;
    for (TBlockOfLines &block : blocks_) blocks.push_back(text.AddBlock(std::move(block.bytes), block.used));
    for (const TLine &line : lines_) take(text.NameLine(blocks[line.block], line.offset, line.length));
  }

private:
  struct TBlockOfLines {
    std::shared_ptr<char[]> bytes;
    uint32_t used = 0;
  };
  struct TLine {
    uint32_t block, offset, length;
  };
  std::vector<TBlockOfLines> blocks_;
  std::vector<TLine> lines_;
};

/// Each line as `edit` changes it; the rows of a long table are shared out between threads.
template <class TEdit>
void EditLines(const TRowList &rows, TTableText &text, std::vector<TLineRef> &lines, const TEdit &edit) {
  const auto count = static_cast<size_t>(rows.GetCount());
  const auto eachOf = [&](size_t first, size_t last, const auto &take) {
    std::string line;
    for (size_t i = first; i < last; ++i) {
      const TRow row = rows[static_cast<int>(i)];
      line = row.TabLine();
      edit(line);
      take(row, line);
    }
  };
  // The low 24 bits of a ref hold the line's length. One long line is enough to send the whole
  // table through Replace, row by row on the calling thread.
  const auto isLong = [](TLineRef line) { return (line & 0xFFFFFF) > TTableText::BlockSize / 2; };
  if (PartsOf(count) == 1 || std::any_of(lines.begin(), lines.end(), isLong))
    return eachOf(0, count, [&](const TRow &row, const std::string &line) {
      lines[row.Id()] = text.Replace(lines[row.Id()], line);
    });
  std::vector<TNewLines> written(PartsOf(count));
  EachPart(count, [&](size_t part, size_t first, size_t end) {
    eachOf(first, end, [&](const TRow &, const std::string &line) { written[part].Add(line); });
  });
  // Counts on through all parts, which must therefore follow one another in the order of the rows:
  // the n-th new line belongs to rows[n]. Only here, after the threads' work, do text and lines
  // change.
  int place = 0;
  for (TNewLines &part : written)
    part.MoveInto(text, [&](TLineRef line) { text.Drop(std::exchange(lines[rows[place++].Id()], line)); });
}

} // namespace

TCustomDataList::TCustomDataList() : rows_(*this) {}

// rows_ is tied to the table it was built for, so it is built anew and then takes over the order.
// OnDirty, state and version aren't copied.
TCustomDataList::TCustomDataList(const TCustomDataList &other)
    : fields_(other.fields_), text_(other.text_), lines_(other.lines_), flags_(other.flags_), rows_(*this),
      separator_(other.separator_), dirty_(other.dirty_), cleanFields_(other.cleanFields_) {
  rows_.Assign(other.rows_);
}

TCustomDataList::TCustomDataList(TCustomDataList &&other) : TCustomDataList() { *this = std::move(other); }

TCustomDataList &TCustomDataList::operator=(const TCustomDataList &other) {
  return &other == this ? *this : *this = TCustomDataList(other);
}

TCustomDataList &TCustomDataList::operator=(TCustomDataList &&other) {
  if (&other == this) return *this;
  fields_ = std::exchange(other.fields_, {});
  text_ = std::exchange(other.text_, {});
  lines_ = std::exchange(other.lines_, {});
  flags_ = std::exchange(other.flags_, {});
  rows_.TakeFrom(other.rows_);
  separator_ = other.separator_;
  dirty_ = std::exchange(other.dirty_, false);
  cleanFields_ = std::exchange(other.cleanFields_, {});
  // With state 1 set, the changes told below don't make the table dirty, and dirty_ stays as it
  // came from the other. version_ isn't taken over but rises, so whoever remembers this table's
  // version sees a change.
  const unsigned state = std::exchange(state_, state_ | 1); // nobody has edited anything
  BeginUpdate();
  ColumnsChanged(-1, -1);
  Changed(ManyRows);
  EndUpdate();
  state_ = state;
  return *this;
}

// A position outside the present columns appends and touches no line, since a row may have fewer
// fields than there are columns. Otherwise one tab goes in before the field now there: at 1, the
// fields a, b, c become a, empty, b, c.
int TCustomDataList::InsertColumn(int position, FieldType type, ContentKind kind, std::string_view name) {
  const int count = GetfieldCount();
  TFieldDef field;
  setFieldDef(field, type, kind, name);
  if (position < 0 || position >= count) {
    fields_.fields_.push_back(field);
    ColumnsChanged(count, -1);
    return count;
  }
  fields_.fields_.insert(fields_.fields_.begin() + position, field);
  EditLines(rows_, text_, lines_, [position](std::string &line) {
    const std::string_view next = FieldOfLine(line, position);
    if (next.data()) line.insert(static_cast<size_t>(next.data() - line.data()), 1, '\t'); // else the row ends before
  });
  ColumnsChanged(position, -1);
  Changed(ManyRows);
  return position;
}

// One tab goes with the field: the one after it, or for a line's last field the one before. Of a,
// b, c, deleting 1 erases b and the tab behind it; deleting 2 erases c and the tab before it.
void TCustomDataList::DeleteColumn(int field) {
  if (field < 0 || field >= GetfieldCount()) return;
  fields_.fields_.erase(fields_.fields_.begin() + field);
  EditLines(rows_, text_, lines_, [field](std::string &line) {
    const std::string_view value = FieldOfLine(line, field);
    if (!value.data()) return;
    const size_t start = static_cast<size_t>(value.data() - line.data()), stop = start + value.size();
    if (stop < line.size()) line.erase(start, value.size() + 1);
    else line.erase(start ? start - 1 : 0);
  });
  ColumnsChanged(-1, field);
  Changed(ManyRows);
}

// Looks for each column by name, then by kind and option, and last by caption; a single column
// without a match empties the whole map. Two tables without columns give an empty map, too.
std::vector<int> TCustomDataList::BuildFieldMapArray(const TCustomDataList &source) const {
  if (source.GetfieldCount() != GetfieldCount()) return {};
  std::vector<int> map;
  for (const TFieldDef &field : fields_) {
    int found = source.fields_.FindByName(field.FName);
    if (found < 0 && field.Content != ContentKind::None)
      found = source.GetFieldByContent(field.Content, field.ContentOption);
    if (found < 0) found = source.fields_.FindByCaption(field.GetCaption());
    if (found < 0) return {};
    map.push_back(found);
  }
  return map;
}

void TCustomDataList::Clear(bool columnsToo) {
  const bool hadRows = GetCount() > 0;
  rows_.Clear();
  lines_.clear();
  flags_.clear();
  text_ = TTableText();
  if (columnsToo) {
    fields_ = TFieldList();
    ColumnsChanged(-1, -1);
  }
  if (hadRows) Changed(ManyRows);
}

// The sizes count removed rows as well, since their ids stay. If they differ, it throws before
// anything has changed. Flags and order remain this table's own.
void TCustomDataList::TakeFields(const TCustomDataList &copy) {
  if (copy.lines_.size() != lines_.size()) throw ETovarelle("row table: no copy of these rows");
  text_ = copy.text_;
  lines_ = copy.lines_;
  Changed(ManyRows);
}

void TCustomDataList::ReturnTo(const TCustomDataList &copy) {
  constexpr uint8_t shown = FlagMask(RowFlag::Shown) | FlagMask(RowFlag::ShownInSecond);
  // If the copy knows 10 ids and this table 12, ids 10 and 11 become Gone with an empty ref, and
  // the next new row gets 12.
  const size_t rows = std::max(lines_.size(), copy.lines_.size()); // no number is given to a second row
  std::vector<uint8_t> flags = copy.flags_;
  flags.resize(rows, Gone);
  // A row that both tables have keeps its present flags. One removed here since comes back with
  // the copy's flags, but shown in both views and no longer to be deleted.
  for (size_t id = 0; id < flags.size(); ++id)
    if (!(flags[id] & Gone))
      flags[id] = Has(static_cast<TRowId>(id))
                      ? flags_[id]
                      : (flags[id] | shown) & static_cast<uint8_t>(~FlagMask(RowFlag::ToDelete));
  BeginUpdate();
  text_ = copy.text_;
  lines_ = copy.lines_;
  lines_.resize(rows);
  flags_ = std::move(flags);
  rows_.Assign(copy.rows_);
  std::vector<int> origins;
  // Finds each column of the copy among the present ones. With A, B, C now and A, C in the copy
  // the origins are 0, 2, and the columns are replaced. If all are in place, the present
  // definitions stay.
  for (const TFieldDef &field : copy.fields_) {
    const auto same = std::ranges::find_if(
        fields_, [&](const TFieldDef &own) { return own.FName == field.FName && own.Content == field.Content; });
    origins.push_back(same == fields_.end() ? -1 : static_cast<int>(same - fields_.begin()));
  }
  bool areSame = origins.size() == fields_.fields_.size();
  for (size_t i = 0; i < origins.size(); ++i) areSame &= origins[i] == static_cast<int>(i);
  if (!areSame) {
    fields_ = copy.fields_;
    TellColumns(origins);
  }
  Changed(ManyRows);
  EndUpdate();
}

static constexpr unsigned Marks = FlagMask(RowFlag::Marked) | FlagMask(RowFlag::MarkedInSecond);

std::vector<TRowId> TCustomDataList::MarkedOtherwise(const TCustomDataList &copy) const {
  std::vector<TRowId> rows;
  const size_t count = std::min(flags_.size(), copy.flags_.size());
  for (size_t id = 0; id < count; ++id)
    if ((flags_[id] ^ copy.flags_[id]) & Marks && !((flags_[id] | copy.flags_[id]) & Gone))
      rows.push_back(static_cast<TRowId>(id));
  return rows;
}

void TCustomDataList::TakeMarks(const TCustomDataList &copy, const std::vector<TRowId> &rows) {
  for (const TRowId id : rows)
    if (Has(id) && copy.Has(id)) flags_[id] = static_cast<uint8_t>((flags_[id] & ~Marks) | (copy.flags_[id] & Marks));
  if (!rows.empty()) Changed(ManyRows, 0, false);
}

bool TCustomDataList::IsLong() const {
  constexpr int manyRows = 50'000;
  constexpr size_t muchText = 10'000'000;
  return GetCount() >= manyRows || TextBytes() >= muchText;
}

size_t TCustomDataList::BytesBeside(std::unordered_set<const char *> &known) const {
  return text_.BytesBeside(known) + lines_.size() * (sizeof(TLineRef) + 1) + rows_.ids_.size() * sizeof(TRowId);
}

void TCustomDataList::LoadFromDatalist(const TCustomDataList &source, unsigned flagMask) {
  if (&source == this) return;
  BeginUpdate();
  Clear(true);
  SetColumns(source.fields_.fields_);
  separator_ = source.separator_;
  rows_.AddRows(source.rows_, flagMask, {});
  EndUpdate();
}

int TCustomDataList::GetFlagCount(RowFlag flag) const {
  const unsigned mask = flag == RowFlag::ShownMarked ? 3 : FlagMask(flag); // the flags of removed rows are cleared
  return static_cast<int>(
      std::count_if(flags_.begin(), flags_.end(), [&](uint8_t flags) { return (flags & mask) == mask; }));
}

void TCustomDataList::SetFlagOfAll(RowFlag flag, bool value) {
  if (flag != RowFlag::ShownMarked) SetFlags(flag, [value](const TRow &) { return value; });
}

void TCustomDataList::EndUpdate() {
  if (!updating_ || --updating_) return;
  // Emptied before anybody is told, so that what a listener changes in turn is gathered anew and
  // told in a round of its own.
  const unsigned change = std::exchange(pending_, NoChange);
  const std::vector<TTableListener *> listeners = listeners_; // one may leave while it is told
  for (TTableListener *listener : listeners) {
    if (change & ManyRows) listener->RowsChanged();
    else if (change & OneRow) listener->RowChanged(TRow(*this, pendingRow_));
  }
}

// Needs fields_ in its new form already. After an insertion at 1 into three columns the origins
// are 0, -1, 1, 2; after deleting 1 of four they are 0, 2, 3. With -1 for both arguments every
// column counts as new.
void TCustomDataList::ColumnsChanged(int insertedAt, int deletedAt) {
  std::vector<int> origins(fields_.fields_.size(), -1);
  if (insertedAt >= 0 || deletedAt >= 0)
    for (int i = 0, from = 0; i < GetfieldCount(); ++i) {
      if (from == deletedAt) ++from;
      if (i != insertedAt) origins[static_cast<size_t>(i)] = from++;
    }
  TellColumns(origins);
}

void TCustomDataList::TellColumns(const std::vector<int> &origins) {
  for (TTableListener *listener : std::vector<TTableListener *>(listeners_)) listener->ColumnsChanged(origins);
  Changed(NoChange);
}

void TCustomDataList::AddListener(TTableListener &listener) { listeners_.push_back(&listener); }
void TCustomDataList::RemoveListener(TTableListener &listener) { std::erase(listeners_, &listener); }

// Edits of rows 4 and 9 within one update become ManyRows, as only one row can be remembered. The
// closing pair of BeginUpdate and EndUpdate tells listeners at once outside an update and merely
// counts up and down inside one.
void TCustomDataList::Changed(unsigned change, TRowId row, bool counts) {
  version_ += counts;
  if (counts && !(state_ & 1) && !dirty_) SetDirty(true);
  if ((pending_ & OneRow) && (change & OneRow) && row != pendingRow_) change |= ManyRows;
  pending_ |= change;
  pendingRow_ = row;
  BeginUpdate();
  EndUpdate();
}

// Fields() lets callers edit columns without passing through Changed, so these are compared with
// the clean ones.
bool TCustomDataList::IsDirty() const { return dirty_ || fields_ != cleanFields_; }

void TCustomDataList::SetDirty(bool dirty) {
  SetDirtyQev(dirty);
  if (OnDirty) OnDirty();
}

void TCustomDataList::SetDirtyQev(bool dirty) {
  dirty_ = dirty;
  if (!dirty) cleanFields_ = fields_;
}

// Columns set up while loading become the clean ones; otherwise IsDirty would take them for an
// edit.
void TCustomDataList::ClearState(unsigned state) {
  state_ &= ~state;
  if (!dirty_) cleanFields_ = fields_;
}

// A block that fits is kept and its lines are named in place; a longer one is copied line by line.
// The bytes a, CR, LF, b, LF give two rows: the last break adds none, while a blank line in
// between gives an empty row.
void TCustomDataList::AddLoadedRows(std::shared_ptr<char[]> bytes, size_t length) {
  char *const begin = bytes.get(), *const end = begin + length;
  const bool fits = length <= TTableText::BlockSize;
  const uint32_t block = fits ? text_.AddBlock(std::move(bytes), static_cast<uint32_t>(length)) : 0;
  for (char *line = begin; line < end;) {
    char *next = static_cast<char *>(std::memchr(line, '\n', static_cast<size_t>(end - line)));
    char *stop = next ? next : end;
    if (stop > line && stop[-1] == '\r') --stop;
    if (std::memchr(line, '\r', static_cast<size_t>(stop - line)))
      std::replace(line, stop, '\r', ' '); // no value holds a line break
    const auto size = static_cast<size_t>(stop - line);
    const TLineRef ref = fits ? text_.NameLine(block, static_cast<uint32_t>(line - begin), static_cast<uint32_t>(size))
                              : text_.Add({line, size});
    rows_.ids_.push_back(NewRow(ref));
    line = next ? next + 1 : end;
  }
  rows_.places_.clear();
  Changed(ManyRows);
}

// Stops at the last row that has any text; one made of tabs alone isn't empty and stays. Listeners
// aren't told, and the version stays the same.
void TCustomDataList::DropEmptyEnd() {
  while (GetCount() && rows_[GetCount() - 1].TabLine().empty()) {
    RemoveRow(rows_.ids_.back());
    rows_.ids_.pop_back();
  }
  rows_.places_.clear();
}

void TCustomDataList::SetColumns(std::vector<TFieldDef> columns) {
  fields_.fields_ = std::move(columns);
  ColumnsChanged(-1, -1);
}

void TCustomDataList::ReserveRows(size_t count) {
  lines_.reserve(count);
  flags_.reserve(count);
  rows_.ids_.reserve(count);
}

// lines_ and flags_ must grow together, as the id indexes both. The row has no place in the order
// until the caller puts its id into ids_.
TRowId TCustomDataList::NewRow(TLineRef line) {
  lines_.push_back(line);
  flags_.push_back(FlagMask(RowFlag::Shown) | FlagMask(RowFlag::ShownInSecond));
  return static_cast<TRowId>(lines_.size() - 1);
}

// Expects a line in stored form. CompactText must come after the new ref is in lines_, since it
// moves the refs that it finds there.
void TCustomDataList::SetLine(TRowId id, std::string_view tabLine) {
  if (text_.Get(lines_[id]) == tabLine) return;
  lines_[id] = text_.Replace(lines_[id], tabLine);
  if (text_.IsWasteful()) CompactText();
  Changed(OneRow, id);
}

void TCustomDataList::RemoveRow(TRowId id) {
  if (!Has(id)) return;
  text_.Drop(lines_[id]);
  lines_[id] = 0;
  flags_[id] = Gone;
}

void TCustomDataList::CompactText() {
  text_.MarkSparse();
  for (TLineRef &line : lines_) line = text_.Moved(line);
}

// The result points into `line` or into `room`, so both must outlive it. With ";" as separator a
// tab inside a value turns into a blank, or it would split the field in two; with a tab as
// separator tabs stay.
std::string_view TCustomDataList::Stored(std::string_view line, std::string &room) const {
  while (!line.empty() && (line.back() == '\n' || line.back() == '\r')) line.remove_suffix(1);
  if (separator_ == '\t' && line.find_first_of("\r\n") == std::string_view::npos) return line;
  room = line;
  for (char &c : room) c = c == separator_ ? '\t' : c == '\t' || c == '\r' || c == '\n' ? ' ' : c;
  return room;
}

int AddContent(TCustomDataList &table, ContentKind kind, std::string_view caption) {
  return table.InsertColumn(-1, FieldType::Str, kind, caption);
}
