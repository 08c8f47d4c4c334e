/*
 * Keeps byte-string keys with a number each in an open hash table. A key's hash gives a start
 * slot; entries that collide go into the slots that follow, and FindFrom walks the same way to
 * find them. Slots hold offsets into keys_, where the key bytes lie one after another. SetCapacity
 * rebuilds both, and InsertKey grows the table when it is full, so slot indexes and key blocks got
 * earlier hold only until then. Hashing and comparing both use the byte table that Conversion
 * picks.
 */
#include "engine/scoring/hashing/HashTab.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <stdexcept>

namespace {

constexpr uint32_t hashFactor = 131;
constexpr int32_t smallestCapacity = 32;

// For the bytes 97 and 98 the hash is 97 * 131 + 98 = 12805; sums beyond 32 bits wrap.
uint32_t AddToHash(uint32_t hash, uint8_t byte) { return hash * hashFactor + byte; }

uint32_t HashOf(TBlock key, const TByteTable &conversion) {
  uint32_t hash = 0;
  for (char c : key.View())
    hash = AddToHash(hash, conversion[c]);
  return hash;
}

/// The factor is odd, so there is a number that undoes it: the hash of a text gives that of its beginnings.
constexpr uint32_t undoFactor = [] {
  // An odd number is its own inverse in the lowest three bits, and each turn doubles the bits that
  // are right: 6, 12, 24, 48. All 32 hold before the loop ends.
  uint32_t inverse = hashFactor;
  for (int i = 0; i < 5; ++i)
    inverse *= 2 - hashFactor * inverse;
  return inverse;
}();
static_assert(hashFactor * undoFactor == 1);

uint32_t RemoveFromHash(uint32_t hash, uint8_t byte) { return (hash - byte) * undoFactor; }

} // namespace

const TByteTable &THashTab::Conversion() const {
  static constexpr std::array<const TByteTable *, 4> tables = {&IdentityTable, &LowerTable, &AsciiTable, &AsciiLowerTable};
  return *tables[options_ & 3];
}

/// Files hold keys at these places, so the product must be rounded as it always was: to 64 bits. A plain
/// double puts keys of large tables elsewhere.
int32_t THashTab::StartIndex(uint32_t hash) const {
  static_assert(std::numeric_limits<long double>::digits == 64);
  constexpr double golden = 0.61803398874989490; // (sqrt(5) - 1) / 2
  // Widened before abs, since the smallest 32-bit number has no positive counterpart. The fraction
  // of the product, times the table size, is the slot: hash 12805 gives 7913.925, which in 40
  // slots is slot 37.
  const int64_t number = std::abs(int64_t(static_cast<int32_t>(hash)));
  const long double product = static_cast<long double>(number) * golden;
  return static_cast<int32_t>((product - static_cast<long double>(static_cast<int64_t>(product))) * TableSize());
}

bool THashTab::SameKey(const TSlot &slot, TBlock key) const {
  if (slot.KeyLength != static_cast<uint32_t>(key.Len))
    return false;
  const TByteTable &conversion = Conversion();
  const char *stored = keys_.data() + slot.Key;
  return std::equal(stored, stored + key.Len, key.Ptr, [&](char a, char b) { return a == b || conversion[a] == conversion[b]; });
}

/// Searches the slots from `index` to the first empty one, at most `steps` of them.
int32_t THashTab::FindFrom(int32_t index, int32_t steps, TBlock key) const {
  // Deleted slots are stepped over, as the key may have been put behind them; an empty one ends
  // the search, since Fill would have used it.
  for (; steps > 0 && Slot(index).State != emptySlot; --steps) {
    if (Slot(index).State != deletedSlot && SameKey(Slot(index), key))
      return index;
    index = After(index);
  }
  return -1;
}

bool THashTab::Insert(TBlock key, uint32_t data) {
  int32_t index;
  return InsertKey(key, data, index);
}

bool THashTab::InsertKey(TBlock key, uint32_t data, int32_t &index) {
  index = -1;
  if (IsReadOnly() || IsEmptyBlock(key))
    return false;
  // Growing comes first because the start slot depends on the table size. It also gives a table
  // without slots its first 40.
  if (count_ >= capacity_)
    Grow();
  const int32_t start = StartIndex(HashOf(key, Conversion()));
  // With Duplicates the search is skipped and an equal key gets a further slot. Otherwise index
  // comes back with the existing entry.
  if (!(options_ & Duplicates))
    index = FindFrom(start, TableSize(), key);
  if (index >= 0)
    return false;
  index = Fill(start, key, data);
  return true;
}

/// Puts the entry into the first free slot from `index` on.
int32_t THashTab::Fill(int32_t index, TBlock key, uint32_t data) {
  while (IsUsed(index))
    index = After(index);
  if (keys_.size() + static_cast<size_t>(key.Len) > std::numeric_limits<uint32_t>::max())
    throw std::length_error("hash table keys");
  const auto offset = static_cast<uint32_t>(keys_.size()), length = static_cast<uint32_t>(key.Len);
  keys_.append(key.Ptr, length);
  if (convertsKeys_)
    BlockConvert(TBlock(keys_.data() + offset, key.Len), Conversion());
  slots_[static_cast<size_t>(index)] = {index, length, offset, data};
  longestKey_ = std::max(longestKey_, length);
  ++count_;
  Changed();
  return index;
}

void THashTab::Delete(int32_t index) {
  if (IsReadOnly() || !IsUsed(index))
    return;
  // Marked deleted and not empty, or keys behind this slot would no longer be found. The key's
  // bytes stay in keys_ until SetCapacity rebuilds it, and longestKey_ stays as an upper bound.
  slots_[static_cast<size_t>(index)] = {deletedSlot, 0, 0, 0};
  --count_;
  Changed();
}

void THashTab::Clear() {
  if (IsReadOnly())
    return;
  slots_ = {};
  keys_ = {};
  capacity_ = count_ = 0;
  longestKey_ = 0;
  Changed();
}

int32_t THashTab::FindKey(TBlock key) const {
  return count_ == 0 || IsEmptyBlock(key) ? -1 : FindFrom(StartIndex(HashOf(key, Conversion())), TableSize(), key);
}

int32_t THashTab::Find(TBlock key, uint32_t &data) const {
  const int32_t index = FindKey(key);
  data = GetData(index);
  return index;
}

void THashTab::FindPrefix(TBlock text, TBlock &prefix) const {
  prefix = TBlock();
  if (count_ == 0 || IsEmptyBlock(text))
    return;
  const TByteTable &conversion = Conversion();
  // Nothing longer than the longest key can be found. With keys "ab" and "abcd" the text "abcxy"
  // is tried as "abcx", "abc" and "ab"; each step takes the last byte back out of the hash instead
  // of hashing anew.
  TBlock tried(text.Ptr, static_cast<int32_t>(std::min(static_cast<uint32_t>(text.Len), longestKey_)));
  for (uint32_t hash = HashOf(tried, conversion); tried.Len > 0; --tried.Len) {
    if (FindFrom(StartIndex(hash), TableSize(), tried) >= 0) {
      prefix = tried;
      return;
    }
    hash = RemoveFromHash(hash, conversion[tried.Ptr[tried.Len - 1]]);
  }
}

void THashTab::NextSame(int32_t &index) const {
  if (!IsUsed(index)) {
    index = -1;
    return;
  }
  // The search ends where the one for the first entry began: a table may have no empty slot.
  const TBlock key = KeyOf(Slot(index));
  const int32_t start = StartIndex(HashOf(key, Conversion()));
  // Slots already searched from the start, this one included: from 37 to index 1 in a table of 40
  // these are 37, 38, 39, 0 and 1, so 1 - 37 + 1 + 40 = 5, and 35 are left.
  const int32_t searched = index >= start ? index - start + 1 : index - start + 1 + TableSize();
  index = FindFrom(After(index), TableSize() - searched, key);
}

int32_t THashTab::First() const {
  int32_t index = -1;
  Next(index);
  return index;
}

void THashTab::Next(int32_t &index) const {
  for (++index; index < TableSize(); ++index)
    if (IsUsed(index))
      return;
  index = -1;
}

void THashTab::getBlock(int32_t index, TBlock &key) const { key = IsUsed(index) ? KeyOf(Slot(index)) : TBlock(); }

void THashTab::getStr(int32_t index, std::string &key) const {
  TBlock block;
  getBlock(index, block);
  BlockToStr(block, key);
}

uint32_t THashTab::GetData(int32_t index) const { return IsUsed(index) ? Slot(index).Data : 0; }

void THashTab::SetData(int32_t index, uint32_t data) {
  if (IsReadOnly() || !IsUsed(index))
    return;
  slots_[static_cast<size_t>(index)].Data = data;
  Changed();
}

void THashTab::FillBlockList(TBlockList &list) const {
  for (int32_t index = First(); index >= 0; Next(index))
    list.AddBlock(KeyOf(Slot(index)), false, true);
}

void THashTab::SetCapacity(int32_t count) {
  const int32_t capacity = std::max(count, smallestCapacity);
  if (IsReadOnly() || count < count_ || capacity == capacity_)
    return;
  // A quarter more slots than entries, halves rounded to the even neighbour.
  const int64_t tableSize = std::max<int64_t>(std::llrint(capacity * 1.25), int64_t(capacity) + 1);
  if (tableSize > std::numeric_limits<int32_t>::max())
    throw std::length_error("hash table size");
  // Allocated before anything is changed, so a failure here leaves the table as it was.
  std::vector<TSlot> oldSlots(static_cast<size_t>(tableSize));
  oldSlots.swap(slots_);
  std::string oldKeys;
  oldKeys.swap(keys_);
  keys_.reserve(oldKeys.size());
  capacity_ = capacity;
  count_ = 0;
  for (const TSlot &slot : oldSlots) {
    if (slot.State < 0)
      continue;
    const TBlock key(oldKeys.data() + slot.Key, static_cast<int32_t>(slot.KeyLength));
    // Fill copies just the keys of used slots, which drops the bytes of deleted ones, and counts
    // the entries again from 0.
    Fill(StartIndex(HashOf(key, Conversion())), key, slot.Data);
  }
}

void THashTab::Grow() { SetCapacity(static_cast<int32_t>(std::min<int64_t>(int64_t(capacity_) * 2, std::numeric_limits<int32_t>::max()))); }
