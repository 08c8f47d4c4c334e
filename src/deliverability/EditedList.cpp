/*
 * Holds the rows a person edits and keeps them in step with a file that others may write
 * meanwhile. Open fills the rows and keeps a copy of them as the common base; Save and Merge
 * compare that base, the file and the rows, so that changes from both sides survive. Three file
 * times steer this: what was last read or written, what the person knows about, and what the last
 * look saw. Typed, pasted and imported text passes through Cleaned before it becomes an entry. The
 * kind of the list comes from its path, so the path must be set before entry or source columns are
 * asked for.
 */
#include "deliverability/EditedList.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "data/Folding.h"
#include "data/TabFields.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListEntries.h"
#include "deliverability/lists/LostEntries.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_map>

namespace {

/// For each column of `list` the field of `other` that holds the same.
std::vector<int> SameColumns(const TCustomDataList &list, const TCustomDataList &other) {
  // Looks first for the same kind of content, then for the same caption; a column found neither
  // way gets a negative number, which LineFor turns into an empty field.
  std::vector<int> map;
  for (const TFieldDef &field : list.Fields()) {
    const int same = other.GetFieldByContent(field.Content, field.ContentOption);
    map.push_back(field.Content != ContentKind::None && same >= 0 ? same : other.Fields().FindByCaption(field.FName));
  }
  return map;
}

// Puts a row of another table into the column order of `columns`. Only lines built this way can be
// compared as text or given to KeyOf, which counts fields as Rows does.
std::string LineFor(const TRow &row, const std::vector<int> &columns) {
  std::string line;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (i) line += '\t';
    if (columns[i] >= 0) line += row.GetField(columns[i]);
  }
  return line;
}

/// Of "Ann" <ann@x.example>; bob@x.example, as mail programs and spreadsheets give them: look-ups know bare addresses.
std::vector<std::string_view> AddressesIn(std::string_view text) {
  constexpr std::string_view Around = " \t\r\n,;:<>()\"";
  std::vector<std::string_view> addresses;
  for (size_t from = 0; (from = text.find_first_not_of(Around, from)) != std::string_view::npos;) {
    const std::string_view word = text.substr(from, text.find_first_of(Around, from) - from);
    if (IsEmail(word) && std::ranges::find(addresses, word) == addresses.end()) addresses.push_back(word);
    from += word.size();
  }
  return addresses;
}

} // namespace

int64_t TEditedList::FileTimeNow() const { return FileTime(path_); }

// On failure the path is emptied, so that no list counts as open, and the update and the state are
// ended before the error goes on.
void TEditedList::Open(const std::string &path) {
  Rows.BeginUpdate();
  Rows.SetState(1); // what is mended while loading is no change of the person's
  try {
    // Taken before reading: when somebody writes during the load, the file's time differs from
    // this one and the list counts as behind.
    const int64_t time = FileTime(path);
    LoadList(Rows, path);
    path_ = path;
    savedTime_ = knownTime_ = seenTime_ = time;
    // Needs path_, from which the kind and the entry column follow.
    if (HasSources()) DropRowsWithoutEntry();
  } catch (const ETovarelle &) {
    path_.clear();
    Rows.Clear(true);
    Rows.ClearState(1);
    Rows.EndUpdate();
    throw;
  }
  Rows.SetDirtyQev(false);
  Rows.ClearState(1);
  // The base for later merging, taken after the mending, so that dropped rows don't look like
  // changes.
  saved_ = std::make_unique<TCustomDataList>(Rows);
  ++changes_;
  Rows.EndUpdate();
}

void TEditedList::Close() {
  path_.clear();
  saved_.reset();
  Rows.Clear(true);
  Rows.SetDirtyQev(false);
  ++changes_;
}

bool TEditedList::HasChangedOnDisk() {
  if (!IsOpen()) return false;
  const int64_t time = FileTimeNow();
  // A new time must be seen at two looks running before it counts. With 100 known and 120 on disk,
  // the first look stores 120 and says no, the second finds 120 again and says yes. A time of 0 is
  // never reported.
  const bool isDone = std::exchange(seenTime_, time) == time;
  return isDone && time && time != knownTime_;
}

// Saving

void TEditedList::DropRowsWithoutEntry() {
  const int column = EntryColumn();
  for (const TRow row : Rows.Rows()) {
    const bool isEmpty = TrimView(row.GetField(column)).empty();
    // Also takes the flag from rows that have an entry, since packing removes whatever is flagged,
    // for whatever reason it was.
    if (isEmpty || row.GetFlag(RowFlag::ToDelete)) row.SetFlag(RowFlag::ToDelete, isEmpty);
  }
  Rows.Rows().PackToDelete();
}

/// What tells a row from the others: the entry, and its source when there are any.
std::string TEditedList::KeyOf(std::string_view line) const {
  // Folded, so that another spelling of the same entry finds the same row; the tab keeps entry and
  // source apart.
  TFolder fold;
  std::string key(fold(TrimView(FieldOfLine(line, EntryColumn()))));
  if (HasSources()) (key += '\t') += fold(FieldOfLine(line, Columns().Source));
  return key;
}

/// Rows that others have added to the file since it was read come here too, and what they have renewed, unless the
/// person has changed the same row. Rows that others have removed stay: rather a person too many on such a list.
void TEditedList::KeepForeignRows(const TDataList &disk) {
  // All three tables are brought into the columns of Rows, our own rows too, so that equal rows
  // give equal lines.
  const std::vector<int> columns = SameColumns(Rows, disk), savedColumns = SameColumns(Rows, *saved_),
                         ownColumns = SameColumns(Rows, Rows);
  std::unordered_map<std::string, std::string> before;
  for (const TRow row : saved_->Rows()) {
    std::string line = LineFor(row, savedColumns);
    before.emplace(KeyOf(line), std::move(line));
  }
  ++changes_;
  std::unordered_map<std::string, TRow> mine;
  for (const TRow row : Rows.Rows()) mine.emplace(KeyOf(row.TabLine()), row);
  for (const TRow row : disk.Rows()) {
    const std::string line = LineFor(row, columns), key = KeyOf(line);
    const auto was = before.find(key);
    // Unchanged on disk since the last reading: whatever the person did with it stands, even its
    // removal.
    if (was != before.end() && was->second == line) continue;
    const auto own = mine.find(key);
    // A row that is new or renewed on disk and isn't here is added, also when the person had
    // removed it before it was renewed. Where both have it, the disk wins only if our row still
    // equals the base: with base 1 and disk 2, our 1 becomes 2, but our 3 stays.
    if (own == mine.end()) Rows.AddLine(line);
    else if (was != before.end() && LineFor(own->second, ownColumns) == was->second) own->second.SetLine(line);
  }
}

void TEditedList::Merge() {
  const int64_t time = FileTimeNow();
  TDataList disk;
  // Loads before anything is changed, so a file that can't be read leaves rows and base as they
  // were.
  LoadList(disk, path_);
  Rows.BeginUpdate();
  KeepForeignRows(disk);
  Rows.EndUpdate();
  // The base is what the disk holds, not Rows: unsaved changes must still differ from it at the
  // next merge.
  saved_ = std::make_unique<TCustomDataList>(disk);
  savedTime_ = knownTime_ = time;
}

void TEditedList::Save() {
  Rows.BeginUpdate();
  try {
    DropRowsWithoutEntry();
    // The foreign rows must come into Rows before Rows replaces the contents of `disk`, or they
    // would be lost.
    ChangeList(path_, [this](TDataList &disk) {
      if (IsBehindDisk()) KeepForeignRows(disk);
      if (!IsWatchedForLosses(path_)) KeepRemoved(path_, disk, Rows); // else ChangeList does it
      static_cast<TCustomDataList &>(disk) = Rows;
      return true;
    });
  } catch (const ETovarelle &) {
    Rows.EndUpdate();
    throw;
  }
  Rows.Saved(path_);
  Rows.SetDirtyQev(false);
  saved_ = std::make_unique<TCustomDataList>(Rows);
  // Reads the time of the file just written, so that our own saving isn't reported as somebody
  // else's; the next line relies on it.
  KeepAgainstDisk();
  savedTime_ = knownTime_;
  Rows.EndUpdate();
}

// Rows

/// As it is looked up, also from "Ann Lee ann@x.example": the person sees what becomes of it. What is no entry yet stays as it
/// was typed.
std::string TEditedList::Cleaned(std::string_view entry) const {
  // Tried in this order: exactly one readable entry, a domain typed into a list of emails
  // (x.example becomes *@x.example), a single address among other words. With two addresses none
  // is chosen and the trimmed text stays.
  entry = TrimView(entry);
  const std::vector<std::string> entries = ReadEntries(entry, Kind());
  if (entries.size() == 1) return entries.front();
  if (const std::string domain = TypedDomain(entry); Kind() == ListKind::Emails && !domain.empty())
    return "*@" + domain;
  const auto addresses =
      entries.empty() && Kind() != ListKind::Domains ? AddressesIn(entry) : std::vector<std::string_view>();
  return std::string(addresses.size() == 1 ? addresses.front() : entry);
}

// An index of -1 puts the row at the end. Empty entries are not noted as entered, since nobody has
// typed anything yet.
TRow TEditedList::NewRow(int index, std::string_view entry) {
  const TRow row = Rows.InsertLine(index, "");
  row.SetField(EntryColumn(), entry);
  if (HasSources()) row.SetField(Columns().Date, ListDate());
  touched_.push_back(row);
  if (!entry.empty()) entered_.emplace_back(entry);
  return row;
}

TRow TEditedList::Insert(const TRow &before) {
  const int column = EntryColumn();
  for (const TRow row : Rows.Rows())
    if (row.IsEmptyField(column)) return row;
  // An empty row alone must not make the list dirty, but changes made earlier must stay marked.
  const bool wasDirty = Rows.IsDirty();
  const TRow row = NewRow(before ? Rows.IndexOf(before) : -1, "");
  if (!wasDirty) Rows.SetDirty(false);
  return row;
}

void TEditedList::DropInserted() {
  const bool wasDirty = Rows.IsDirty();
  DropRowsWithoutEntry();
  if (!wasDirty) Rows.SetDirty(false);
}

TRow TEditedList::Duplicate(const TRow &row) {
  const TRow copy = Rows.InsertLine(Rows.IndexOf(row) + 1, "");
  copy.SetLine(row.Getline());
  touched_.push_back(copy);
  return copy;
}

/// Of lines copied elsewhere: the address among what else is known of a person, or several in one field.
std::vector<std::string_view> TEditedList::EntriesOf(std::string_view line) const {
  // Such lists have further columns of their own, so the line is taken as one row and not searched
  // for addresses.
  if (!HasSources() && Rows.GetfieldCount() > 1) return {FieldOfLine(line, EntryColumn())};
  // The first field with any address wins, and all addresses in it count. A field without data
  // marks the end of the line.
  for (int field = 0; Kind() != ListKind::Domains && FieldOfLine(line, field).data(); ++field)
    if (auto addresses = AddressesIn(FieldOfLine(line, field)); !addresses.empty()) return addresses;
  return {FieldOfLine(line, 0)};
}

// Cleans as Paste does, so what is chosen from these can be passed to it as `leftOut`, which is
// compared letter by letter.
std::vector<std::string> TEditedList::EntriesToPaste(std::string_view text) const {
  std::vector<std::string> entries;
  for (const std::string &line : StringToList(text, '\n'))
    for (const std::string_view entry : EntriesOf(line))
      if (!TrimView(entry).empty()) entries.push_back(Cleaned(entry));
  return entries;
}

TRow TEditedList::Paste(const TRow &before, std::string_view text, const std::vector<std::string> &leftOut) {
  TRow last;
  int index = before ? Rows.IndexOf(before) : -1;
  Rows.BeginUpdate();
  for (const std::string &line : StringToList(text, '\n'))
    for (const std::string_view part : EntriesOf(line)) {
      const std::string entry = Cleaned(part);
      if (entry.empty() || std::ranges::find(leftOut, entry) != leftOut.end()) continue;
      last = NewRow(index, entry);
      if (!HasSources() && Rows.GetfieldCount() > 1) last.SetLine(line);
      // Keeps the order of the text: pasted before row 5, three entries become 5, 6 and 7. At the
      // end the index stays -1.
      if (index >= 0) ++index;
    }
  Rows.EndUpdate();
  return last;
}

void TEditedList::SetEntry(const TRow &row, std::string_view text) {
  const int column = EntryColumn();
  // The old entry is read before any row changes, as the other rows are found by it.
  const std::string old(TEntrySet::Folded(row.GetField(column))), entry(Cleaned(text));
  Rows.BeginUpdate();
  // Without the check for an empty entry, all unfilled rows would get this text too.
  if (HasSources() && !old.empty())
    for (const TRow other : Rows.Rows())
      if (other != row && TEntrySet::Folded(other.GetField(column)) == old) {
        other.SetField(column, entry);
        touched_.push_back(other);
      }
  row.SetField(column, entry);
  touched_.push_back(row);
  if (!entry.empty()) entered_.push_back(entry);
  Rows.EndUpdate();
}

int TEditedList::DeleteFlagged() {
  const int before = Rows.GetCount();
  Rows.Rows().PackToDelete();
  return before - Rows.GetCount();
}

int TEditedList::Delete(const std::vector<TRow> &rows, const TPart &part) {
  const int column = EntryColumn();
  TEntrySet entries;
  Rows.BeginUpdate();
  // Flags left from elsewhere would otherwise delete rows nobody chose.
  Rows.SetFlagOfAll(RowFlag::ToDelete, false);
  for (const TRow &row : rows) {
    row.SetFlag(RowFlag::ToDelete, true);
    if (HasSources()) entries.Add(row.GetField(column));
  }
  if (HasSources())
    for (const TRow row : Rows.Rows())
      if (!row.GetFlag(RowFlag::ToDelete) && entries.Has(row.GetField(column)) && part(row))
        row.SetFlag(RowFlag::ToDelete, true);
  const int deleted = DeleteFlagged();
  Rows.EndUpdate();
  return deleted;
}

int TEditedList::DeleteAll(const TPart &part) {
  Rows.BeginUpdate();
  // Sets or clears the flag of each row, so no older flag survives.
  for (const TRow row : Rows.Rows()) row.SetFlag(RowFlag::ToDelete, part(row));
  const int deleted = DeleteFlagged();
  Rows.EndUpdate();
  return deleted;
}

int TEditedList::Import(const std::vector<std::string> &entries, std::vector<std::string> *added) {
  const bool areDomains = Kind() == ListKind::Domains;
  const int column = EntryColumn(), sourceColumn = Columns().Source;
  const std::string source(HasSources() ? ListSource::File : "");
  TEntrySet known;
  // With sources, only rows that came from a file count as known: an address that bounced for
  // another source gets a second row.
  for (const TRow row : Rows.Rows())
    if (!HasSources() || EqualNoCase(row.GetField(sourceColumn), source)) known.Add(row.GetField(column));
  int used = 0;
  Rows.BeginUpdate();
  for (const std::string &text : entries) {
    const std::string entry = Cleaned(text);
    if (entry.empty() || (!areDomains && !IsEmail(entry) && !IsWholeDomain(entry))) continue;
    // Counts repeated entries too: of the same address twice and one unusable word, two are of use
    // but only one row can be added.
    ++used;
    if (!known.Add(entry)) continue;
    if (added) added->push_back(entry);
    const TRow row = NewRow(-1, entry);
    if (HasSources()) row.SetField(sourceColumn, source);
  }
  // Sorting by source second keeps the rows of one address together in a steady order.
  if (HasSources()) Rows.Rows().SortByFields(std::vector{column, sourceColumn});
  else Rows.Rows().Sort(column, CompareType::Plain);
  ++changes_;
  Rows.EndUpdate();
  return used;
}
