/*
 * Keeps a whole QDB file in memory: one string with the data of all items, and two sorted lists of
 * entries, for items and for settings, that point into it by offset and size. SetFileName closes
 * the old file, then loads, checks and sorts the new one; CloseQDB writes everything anew if it
 * may. Finding or walking only moves the current item, and Get then cuts out its bytes, expands
 * them if needed and keeps the result in the cache. Each change of the current item, the editing
 * flags or the open state should end in UpdateNavigator, which tells the controls.
 */
#include "campaign/projects/QDB.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/projects/QDBFilter.h"
#include "shared/Charsets.h"
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <stdexcept>
#include <unistd.h>

namespace {

// Without a limit a small damaged item could fill the memory, since a few coded bytes can stand
// for thousands.
constexpr size_t itemLimit = 1 << 29; // of one expanded item
constexpr size_t longestKey = 255;
constexpr size_t entryNumbers = 12; // bytes behind a key
const std::string fileMark("QDB\0", 4), passwordMark("QPW\0", 4), indexMark("QIX\0", 4);

std::string NotValid(const std::string &name) { return "The file " + name + " is not a valid QDB file"; }

/// Takes parts off the front of a file's bytes. Throws std::out_of_range when there is less.
class TReader {
public:
  explicit TReader(std::string_view bytes) : rest_(bytes) {}
  // Takes nothing when the mark isn't there, so an optional part such as the password can be asked
  // for first.
  bool TakeMark(std::string_view mark) {
    if (!rest_.starts_with(mark)) return false;
    rest_.remove_prefix(mark.size());
    return true;
  }
  std::string_view Bytes(size_t length) {
    if (length > rest_.size()) throw std::out_of_range("the file ends too early");
    const std::string_view bytes = rest_.substr(0, length);
    rest_.remove_prefix(length);
    return bytes;
  }
  // Put together byte by byte, so the machine's own byte order doesn't matter: 1, 2, 0, 0 gives 1
  // + 2 * 256 = 513.
  uint32_t Number() {
    uint32_t number = 0;
    const std::string_view bytes = Bytes(4);
    for (size_t i = 0; i < 4; ++i) number |= uint32_t{static_cast<unsigned char>(bytes[i])} << (i * 8);
    return number;
  }
  std::string Key() {
    // Looks at 256 bytes at most, so a key of 255 bytes and its closing zero just fit. An empty
    // key is refused.
    const size_t end = rest_.substr(0, longestKey + 1).find('\0');
    if (end == rest_.npos || end == 0) throw std::out_of_range("a key has no end");
    std::string key(Bytes(end));
    Bytes(1);
    return key;
  }
  size_t Left() const { return rest_.size(); }

private:
  std::string_view rest_;
};

void PutNumber(std::string &out, size_t number) {
  for (size_t i = 0; i < 4; ++i) out += static_cast<char>(number >> (i * 8));
}

std::string_view View(const TQDBDigest &digest) {
  return {reinterpret_cast<const char *>(digest.data()), digest.size()};
}

} // namespace

// The cache

const std::string *TCacheList::Fetch(const std::string &key) {
  // Only a hit is counted here. A miss is counted by Store, which Get calls once it has read the
  // item, so each look-up counts once. The pointer holds until the entry is removed.
  const auto found = items_.find(key);
  if (found == items_.end()) return nullptr;
  ++Hits, ++LookUps;
  found->second.stamp = ++uses_;
  return &found->second.item;
}

void TCacheList::Store(const std::string &key, const std::string &item) {
  // Since the item is smaller than Limit, the loop below ends at the latest when the cache is
  // empty, and so never looks for the oldest of none.
  if (item.size() >= Limit) return;
  ++LookUps;
  // An older item under this key goes first, or its bytes would stay in the sum after it is
  // replaced.
  Remove(key);
  while (bytes_ + item.size() > Limit) {
    const auto oldest = std::min_element(items_.begin(), items_.end(),
                                         [](const auto &a, const auto &b) { return a.second.stamp < b.second.stamp; });
    // Copied, because Remove would otherwise hold a reference to a key inside the node that it
    // erases.
    Remove(std::string(oldest->first));
    ++Evictions;
  }
  items_[key] = {++uses_, item};
  bytes_ += item.size();
}

void TCacheList::Remove(const std::string &key) {
  const auto found = items_.find(key);
  if (found == items_.end()) return;
  bytes_ -= found->second.item.size();
  items_.erase(found);
}

void TCacheList::Flush() {
  items_.clear();
  bytes_ = 0;
  Hits = LookUps = Evictions = 0;
  uses_ = 0;
}

int TQDB::CacheFrequency() const {
  // Adding half the divisor rounds to the nearest: 2 hits in 3 look-ups give (400 + 3) / 6 = 67.
  return Cache.LookUps ? (Cache.Hits * 200 + Cache.LookUps) / (Cache.LookUps * 2) : 0;
}

// The file

TQDB::~TQDB() {
  try {
    CloseQDB();
  } catch (const ETovarelle &) {
    // The old file is whole; who wants to know of the failure closes it before.
  }
}

void TQDB::SetFileName(const std::string &name) {
  std::string wanted =
      name.empty() || !ExpandedFileNames ? name : MakeFilename(name, std::filesystem::current_path().string());
  // The same name again keeps the open file and its current item. Any other name, also an empty
  // one, closes and thereby saves the old file first.
  if (wanted == fileName_) return;
  CloseQDB();
  fileName_.clear();
  if (wanted.empty()) return;
  if (ExtensionOf(wanted).empty()) wanted += ".QDB";
  fileName_ = wanted;
  try {
    OpenQDB();
    if (OnFileAssigned) OnFileAssigned();
  } catch (...) {
    // If the name stayed, a second try with it would return at the comparison above as if the file
    // were open.
    fileName_.clear();
    isOpen_ = false;
    data_.clear();
    items_.clear();
    admin_.clear();
    throw;
  }
}

void TQDB::OpenQDB() {
  std::optional<std::string> file = ReadFileIfExists(fileName_);
  if (!file) {
    // An empty store as SaveIndex would write it: no data, then an index of 5 bytes, which are the
    // count 0 and one byte more.
    file = fileMark + std::string(4, '\0') + indexMark + std::string("\5\0\0\0\0\0\0\0\0", 9);
    WriteFile(fileName_, *file);
  }
  // TargetName compares time and size when the file is closed, to see whether somebody else has
  // written it.
  fileTime_ = FileTime(fileName_);
  fileSize_ = FileSize(fileName_); // two programs may write within one tick of the clock
  writeProtected_ = access(fileName_.c_str(), W_OK) != 0;
  LoadIndex(*file);
  isOpen_ = true;
  current_ = 0;
  currentKey_ = items_.empty() ? "" : items_.front().key;
  UpdateNavigator();
}

void TQDB::LoadIndex(const std::string &file) {
  key_.reset();
  try {
    TReader reader(file);
    if (!reader.TakeMark(fileMark)) throw std::out_of_range("another file");
    if (reader.TakeMark(passwordMark)) {
      // The password's hash is the key, and the file holds only the hash of that hash. So a wrong
      // password is found before anything is deciphered.
      key_ = Hash(OnDemandPassword ? OnDemandPassword() : "");
      if (reader.Bytes(key_->size()) != View(Hash(View(*key_))))
        throw EQDBInvalidPW("The password you have provided is invalid");
    }
    data_ = reader.Bytes(reader.Number());
    if (!reader.TakeMark(indexMark)) throw std::out_of_range("no index");
    std::string index(reader.Bytes(reader.Number()));
    // Marks and lengths are never enciphered, so both parts can be cut out first. Each is
    // deciphered on its own, just as SaveIndex enciphers them.
    if (key_) Shroud(data_, *key_), Shroud(index, *key_);
    ReadEntries(index);
  } catch (const std::logic_error &) {
    throw EQDBFileError(NotValid(fileName_));
  }
}

void TQDB::ReadEntries(const std::string &index) {
  TReader reader(index);
  const uint32_t count = reader.Number();
  // An entry takes at least 14 bytes: a key of one, its zero and three numbers. So 28 bytes left
  // allow a count of 2, and a damaged count is refused before the loop.
  if (count > reader.Left() / (entryNumbers + 2)) throw std::out_of_range("too many entries");
  items_.clear();
  admin_.clear();
  for (uint32_t i = 0; i < count; ++i) {
    TIndex entry{.key = reader.Key()};
    entry.offset = reader.Number();
    entry.size = reader.Number();
    entry.flags = reader.Number();
    // The size is compared first so that the subtraction can't go below zero. The sum of offset
    // and size could wrap round in 32 bits and let a bad entry pass.
    if (entry.size > data_.size() || entry.offset > data_.size() - entry.size)
      throw std::out_of_range("an item lies outside");
    (entry.flags & Admin ? admin_ : items_).push_back(std::move(entry));
    ReportProgress(i, count, Progress::Loading);
  }
  // Settings go first, because one of them says how the items are to be compared, and FindAdmin
  // needs the sort keys that Sort fills in. Their own keys never depend on case.
  Sort(admin_, false);
  caseSensitive_ = AdminKeyExists("QDBCaseSensitive") && AdminGetBoolean("QDBCaseSensitive");
  Sort(items_, caseSensitive_);
}

// Sort and the searches must both build their keys here, or ExactMatch would search in another
// order than the list has.
std::string TQDB::SortKey(std::string_view key, bool caseSensitive) {
  return caseSensitive ? std::string(key) : LowerText(DecodeText(key, WindowsCodePage));
}

/// Who has written the file may have compared keys in another way. Of equal ones the first holds.
void TQDB::Sort(TIndexList &list, bool caseSensitive) const {
  for (TIndex &entry : list) entry.sortKey = SortKey(entry.key, caseSensitive);
  // Has to be a stable sort: it leaves equal keys in the file's order, and std::unique keeps the
  // first of them.
  std::stable_sort(list.begin(), list.end(), [](const auto &a, const auto &b) { return a.sortKey < b.sortKey; });
  list.erase(std::unique(list.begin(), list.end(), [](const auto &a, const auto &b) { return a.sortKey == b.sortKey; }),
             list.end());
}

void TQDB::CloseQDB() {
  if (!isOpen_) return;
  // Cleared before saving, so that after a failed save neither a second call nor the destructor
  // tries again.
  isOpen_ = false;
  Cache.Flush();
  // Nothing records whether there were changes: a file that is open for writing is written anew
  // each time.
  if (!ReadOnly && !writeProtected_ && SaveOnClose) SaveIndex();
  data_.clear();
  items_.clear();
  admin_.clear();
  key_.reset();
  current_ = 0;
  currentKey_.clear();
  isEditing_ = isInserting_ = false;
  UpdateNavigator();
}

void TQDB::SaveIndex() {
  std::string index;
  PutNumber(index, admin_.size() + items_.size());
  size_t done = 0;
  for (const TIndexList *list : {&admin_, &items_})
    for (auto entry = list->rbegin(); entry != list->rend(); ++entry) { // descending, as readers expect it
      index += entry->key + '\0';
      for (const uint32_t number : {entry->offset, entry->size, entry->flags}) PutNumber(index, number);
      ReportProgress(done++, admin_.size() + items_.size(), Progress::Saving);
    }
  // An index without entries gets a fifth byte, like the one that OpenQDB writes for a new file.
  if (index.size() == 4) index += '\0';
  // Shroud works in place, so it gets a copy and data_ stays plain. The data goes out whole, also
  // the bytes of deleted items, which keeps the offsets of the others right.
  std::string file = fileMark, data = data_;
  if (key_) {
    file += passwordMark;
    file += View(Hash(View(*key_)));
    Shroud(data, *key_);
    Shroud(index, *key_);
  }
  PutNumber(file, data.size());
  file += data + indexMark;
  PutNumber(file, index.size());
  WriteFile(TargetName(), file + index);
}

/// A file that somebody else has written since isn't written over.
std::string TQDB::TargetName() const {
  std::string name = fileName_;
  const bool isOurs = FileTime(name) == fileTime_ && FileSize(name) == fileSize_;
  // Otherwise "1." is put before the name until it is free: "x.mlg" becomes "1.x.mlg", then
  // "1.1.x.mlg". A file that is gone is simply written again under its own name.
  if (isOurs || !FileExists(name) || (BeforeOverWrite && BeforeOverWrite())) return name;
  while (FileExists(name)) name = FolderOf(name) + "1." + FileNameOf(name);
  return name;
}

void TQDB::ReportProgress(size_t done, size_t total, Progress kind) const {
  // Gives at most ten calls: with 100 entries the step is 11, and entries 0, 11, 22 up to 99
  // report 0, 10, 20 up to 90.
  const size_t step = total / 10 + 1;
  if (ProgressUpdate && done % step == 0) ProgressUpdate(static_cast<int>(done * 10 / step), kind);
}

// Items

void TQDB::NeedFile() const {
  if (!isOpen_) throw EQDBNoFile("Illegal operation - no file assigned");
}

// A binary search, which relies on the order from Sort; DoDelete keeps it. A match becomes the
// current item, with OnNavigate called before OnFound. Without one the current item stays, and
// without a file the answer is false.
bool TQDB::ExactMatch(std::string_view key) {
  const std::string wanted = SortKey(key, caseSensitive_);
  const auto found =
      std::lower_bound(items_.begin(), items_.end(), wanted,
                       [](const TIndex &entry, const std::string &other) { return entry.sortKey < other; });
  if (found == items_.end() || found->sortKey != wanted) return false;
  SetItemIndex(static_cast<int>(found - items_.begin()));
  if (OnFound) OnFound();
  return true;
}

std::string TQDB::Get() {
  NeedFile();
  if (items_.empty()) throw EQDBNoData("File " + fileName_ + " is empty");
  // The cache knows items by key alone, so DoDelete must remove the key and CloseQDB must flush
  // everything.
  if (const std::string *cached = Cache.Fetch(currentKey_)) return *cached;
  const TIndex &entry = items_.at(static_cast<size_t>(current_));
  try {
    std::string item = entry.flags & Compressed ? Expand(Bytes(entry), itemLimit) : std::string(Bytes(entry));
    Cache.Store(currentKey_, item);
    return item;
  } catch (const std::invalid_argument &) {
    throw EQDBIndexError(NotValid(fileName_));
  }
}

std::string TQDB::GetStrByKey(std::string_view key) {
  if (!ExactMatch(key)) throw EQDBBadKey("The key '" + std::string(key) + "' does not exist");
  return Get();
}

std::string TQDB::GetKey(int index) const {
  if (items_.empty()) throw EQDBNoData("File " + fileName_ + " is empty");
  if (index < 0 || index >= GetCount()) throw EQDBOutOfBounds("The list index is out of bounds");
  return items_[static_cast<size_t>(index)].key;
}

void TQDB::SetItemIndex(int index) {
  // GetKey comes first because it throws for a bad index, and then the current item is unchanged.
  currentKey_ = GetKey(index);
  current_ = index;
  if (OnNavigate) OnNavigate();
}

bool TQDB::Passes(int index) const {
  const std::string &key = items_[static_cast<size_t>(index)].key;
  if (Filter.empty()) return true;
  return UseGrepMatch ? PassesPattern(key, Filter, caseSensitive_) : PassesSimply(key, Filter, caseSensitive_);
}

/// To the next item that the filter lets pass, from this one on.
void TQDB::Go(int from, int step, bool &atEnd) {
  while (from >= 0 && from < GetCount() && !Passes(from)) from += step;
  // When nothing passes, the current item stays and only the caller's flag is set. NextItem and
  // PrevItem hand in atLast_ and atFirst_ themselves, so with a filter an end shows once a step
  // has failed.
  if (from >= 0 && from < GetCount()) SetItemIndex(from);
  else atEnd = true;
  UpdateNavigator();
}

void TQDB::FirstItem() {
  atFirst_ = true;
  atLast_ = false;
  // A local flag, so that finding nothing becomes an exception here, while NextItem and PrevItem
  // only record the end.
  bool isNone = false;
  Go(0, 1, isNone);
  if (isNone) throw EQDBOutOfBounds("The list index is out of bounds");
}

void TQDB::LastItem() {
  atFirst_ = false;
  atLast_ = true;
  bool isNone = false;
  Go(GetCount() - 1, -1, isNone);
  if (isNone) throw EQDBOutOfBounds("The list index is out of bounds");
}

void TQDB::NextItem() {
  atFirst_ = atLast_ = false;
  Go(current_ + 1, 1, atLast_);
}

void TQDB::PrevItem() {
  atFirst_ = atLast_ = false;
  Go(current_ - 1, -1, atFirst_);
}

void TQDB::DoDelete() {
  NeedFile();
  if (ReadOnly || writeProtected_) throw EQDBReadOnly(fileName_ + " is marked as read-only");
  if (items_.empty()) throw EQDBNoData("File " + fileName_ + " is empty");
  isEditing_ = isInserting_ = false;
  // Needs the old currentKey_, so it comes before the key changes. Only the index entry goes, and
  // the file keeps the item until CloseQDB saves.
  Cache.Remove(currentKey_);
  items_.erase(items_.begin() + current_);
  // The item before becomes the current one. After deleting the first, index 0 stays and now means
  // the former second.
  current_ = std::max(current_ - 1, 0);
  currentKey_ = items_.empty() ? "" : items_[static_cast<size_t>(current_)].key;
  if (OnDeleted) OnDeleted();
  UpdateNavigator();
}

void TQDB::DoEdit() {
  isEditing_ = true;
  UpdateNavigator();
}

void TQDB::DoInsert() {
  isInserting_ = true;
  UpdateNavigator();
}

void TQDB::DoPost() {
  isEditing_ = isInserting_ = false;
  UpdateNavigator();
}

void TQDB::DoCancel() { DoPost(); }

void TQDB::UpdateNavigator() {
  if (Filter.empty()) {
    atFirst_ = GetCount() > 0 && current_ == 0;
    atLast_ = GetCount() > 0 && current_ == GetCount() - 1;
  } else if (AggressiveUpdate) {
    // Both ends are assumed until a passing item on that side disproves it. This tests the keys of
    // all other items on each call, hence the option; without it the flags stay as the last step
    // left them.
    atFirst_ = atLast_ = true;
    for (int i = 0; i < GetCount(); ++i)
      if (i != current_ && Passes(i)) (i < current_ ? atFirst_ : atLast_) = false;
  }
  if (!QDBStateChanged) return;
  const bool isFree = isOpen_ && !ReadOnly && !writeProtected_, changes = isEditing_ || isInserting_;
  QDBStateChanged({.AtFirst = atFirst_,
                   .AtLast = atLast_,
                   .CanInsert = isFree && !isInserting_,
                   .CanDelete = isFree && GetCount() > 0,
                   .CanEdit = isFree && !changes && GetCount() > 0,
                   .CanPost = isOpen_ && changes,
                   .IsOpen = isOpen_});
}

// Settings

const TQDB::TIndex *TQDB::FindAdmin(std::string_view key) const {
  const std::string wanted = SortKey(key, false);
  const auto found =
      std::find_if(admin_.begin(), admin_.end(), [&](const TIndex &entry) { return entry.sortKey == wanted; });
  return found == admin_.end() ? nullptr : &*found;
}

const TQDB::TIndex &TQDB::Setting(std::string_view key) const {
  const TIndex *found = FindAdmin(key);
  if (!found) throw EQDBBadKey("The key '" + std::string(key) + "' does not exist");
  return *found;
}

std::string TQDB::AdminGetItem(std::string_view key) const { return std::string(Bytes(Setting(key))); }

// True only for a single byte 1; other contents, also longer ones, are false.
bool TQDB::AdminGetBoolean(std::string_view key) const { return AdminGetItem(key) == "\1"; }

int32_t TQDB::AdminGetInteger(std::string_view key) const {
  const std::string item = AdminGetItem(key);
  // An item that isn't exactly four bytes long reads as 0 instead of throwing.
  return item.size() == 4 ? static_cast<int32_t>(TReader(item).Number()) : 0;
}

std::string TQDB::AdminGetString(std::string_view key) const {
  const std::string item = AdminGetItem(key);
  // Ends at the first zero byte; without one the whole item is the string.
  return item.substr(0, item.find('\0'));
}
