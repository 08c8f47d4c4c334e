#include "engine/hashing/HashTab.h"
#include "base/LargePages.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <limits>
#include <stdexcept>

namespace {

constexpr uint32_t hashFactor = 131;
constexpr int32_t smallestCapacity = 32;

/// The factor is odd, so there is a number that undoes it: the hash of a text gives that of its beginnings.
constexpr uint32_t undoFactor = [] {
  uint32_t inverse = hashFactor;
  for (int i = 0; i < 5; ++i) inverse *= 2 - hashFactor * inverse;
  return inverse;
}();
static_assert(hashFactor * undoFactor == 1);

uint32_t RemoveFromHash(uint32_t hash, uint8_t byte) { return (hash - byte) * undoFactor; }

} // namespace

const TByteTable &THashTab::Conversion() const {
  static constexpr std::array<const TByteTable *, 4> tables = {&IdentityTable, &LowerTable, &AsciiTable,
                                                               &AsciiLowerTable};
  return *tables[options_ & 3];
}

/// Each byte is added to the hash of the bytes before it times the factor. Four at a time, or every byte
/// would have to wait for the multiplication before it.
uint32_t THashTab::HashKey(TBlock key) const {
  const TByteTable &conversion = Conversion();
  constexpr uint32_t factor2 = hashFactor * hashFactor, factor3 = factor2 * hashFactor, factor4 = factor3 * hashFactor;
  uint32_t hash = 0;
  const char *c = key.Ptr, *end = c + key.Len;
  for (; end - c >= 4; c += 4)
    hash = hash * factor4 +
           (conversion[c[0]] * factor3 + conversion[c[1]] * factor2 + conversion[c[2]] * hashFactor + conversion[c[3]]);
  for (; c < end; ++c) hash = hash * hashFactor + conversion[*c];
  return hash;
}

/// Files hold keys at these places, so the product must be rounded as it always was: to 64 bits. A plain
/// double puts keys of large tables elsewhere.
int32_t THashTab::StartIndex(uint32_t hash) const {
  static_assert(std::numeric_limits<long double>::digits == 64);
  constexpr double golden = 0.61803398874989490; // (sqrt(5) - 1) / 2
  const int64_t number = std::abs(int64_t(static_cast<int32_t>(hash)));
  const long double product = static_cast<long double>(number) * golden;
  return static_cast<int32_t>((product - static_cast<long double>(static_cast<int64_t>(product))) * TableSize());
}

bool THashTab::SameKey(const TSlot &slot, TBlock key) const {
  if (std::memcmp(slot.Key, key.Ptr, slot.KeyLength) == 0) return true;
  const TByteTable &conversion = Conversion();
  return std::equal(slot.Key, slot.Key + slot.KeyLength, key.Ptr,
                    [&](char a, char b) { return conversion[a] == conversion[b]; });
}

/// Searches the slots from `index` to the first that never held an entry, at most `steps` of them.
int32_t THashTab::FindFrom(int32_t index, int32_t steps, TBlock key, uint32_t hash) const {
  for (; steps > 0 && !Slot(index).EndsSearch(); --steps) {
    const TSlot &slot = Slot(index);
    if (slot.Hash == hash && slot.KeyLength == static_cast<uint32_t>(key.Len) && SameKey(slot, key)) return index;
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
  if (IsReadOnly() || IsEmptyBlock(key)) return false;
  if (count_ >= capacity_) Grow();
  const uint32_t hash = HashKey(key);
  if (!(options_ & Duplicates)) index = FindHashed(key, hash);
  if (index >= 0) return false;
  index = Fill({AddKey(key).Ptr, static_cast<uint32_t>(key.Len), data, hash});
  return true;
}

TBlock THashTab::AddKey(TBlock key) {
  const TBlock stored = keys_.Add(key);
  if (convertsKeys_) BlockConvert(stored, Conversion());
  longestKey_ = std::max(longestKey_, static_cast<uint32_t>(key.Len));
  return stored;
}

/// Puts the entry into the first free slot from its place on.
int32_t THashTab::Fill(const TSlot &entry) {
  int32_t index = StartIndex(entry.Hash);
  while (IsUsed(index)) index = After(index);
  slots_[static_cast<size_t>(index)] = entry;
  ++count_;
  Changed();
  return index;
}

void THashTab::Delete(int32_t index) {
  if (IsReadOnly() || !IsUsed(index)) return;
  slots_[static_cast<size_t>(index)] = TSlot::Deleted();
  --count_;
  Changed();
}

void THashTab::Clear() {
  if (IsReadOnly()) return;
  slots_ = {};
  keys_.Clear();
  capacity_ = count_ = 0;
  longestKey_ = 0;
  Changed();
}

int32_t THashTab::FindKey(TBlock key) const {
  return count_ == 0 || IsEmptyBlock(key) ? -1 : FindHashed(key, HashKey(key));
}

int32_t THashTab::Find(TBlock key, uint32_t &data) const {
  const int32_t index = FindKey(key);
  data = GetData(index);
  return index;
}

void THashTab::FindPrefix(TBlock text, TBlock &prefix) const {
  prefix = TBlock();
  if (count_ == 0 || IsEmptyBlock(text)) return;
  const TByteTable &conversion = Conversion();
  TBlock tried(text.Ptr, static_cast<int32_t>(std::min(static_cast<uint32_t>(text.Len), longestKey_)));
  for (uint32_t hash = HashKey(tried); tried.Len > 0; --tried.Len) {
    if (FindHashed(tried, hash) >= 0) {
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
  const TSlot &entry = Slot(index);
  const int32_t start = StartIndex(entry.Hash);
  const int32_t searched = index >= start ? index - start + 1 : index - start + 1 + TableSize();
  index = FindFrom(After(index), TableSize() - searched, entry.KeyBlock(), entry.Hash);
}

int32_t THashTab::First() const {
  int32_t index = -1;
  Next(index);
  return index;
}

void THashTab::Next(int32_t &index) const {
  for (++index; index < TableSize(); ++index)
    if (IsUsed(index)) return;
  index = -1;
}

void THashTab::getBlock(int32_t index, TBlock &key) const { key = IsUsed(index) ? Slot(index).KeyBlock() : TBlock(); }

void THashTab::getStr(int32_t index, std::string &key) const {
  TBlock block;
  getBlock(index, block);
  BlockToStr(block, key);
}

uint32_t THashTab::GetData(int32_t index) const { return IsUsed(index) ? Slot(index).Data : 0; }

void THashTab::SetData(int32_t index, uint32_t data) {
  if (IsReadOnly() || !IsUsed(index)) return;
  slots_[static_cast<size_t>(index)].Data = data;
  Changed();
}

void THashTab::FillBlockList(TBlockList &list) const {
  for (int32_t index = First(); index >= 0; Next(index)) list.AddBlock(Slot(index).KeyBlock(), false, true);
}

std::vector<THashTab::TSlot> THashTab::EmptySlots(size_t count) {
  std::vector<TSlot> slots;
  slots.reserve(count);
  PreferLargePages(slots.data(), count * sizeof(TSlot));
  slots.resize(count);
  return slots;
}

void THashTab::SetCapacity(int32_t count) {
  const int32_t capacity = std::max(count, smallestCapacity);
  if (IsReadOnly() || count < count_ || capacity == capacity_) return;
  // A quarter more slots than entries, halves rounded to the even neighbour.
  const int64_t tableSize = std::max<int64_t>(std::llrint(capacity * 1.25), int64_t(capacity) + 1);
  if (tableSize > std::numeric_limits<int32_t>::max()) throw std::length_error("hash table size");
  std::vector<TSlot> oldSlots = EmptySlots(static_cast<size_t>(tableSize));
  oldSlots.swap(slots_);
  capacity_ = capacity;
  count_ = 0;
  for (const TSlot &slot : oldSlots)
    if (slot.IsUsed()) Fill(slot);
}

void THashTab::Grow() {
  SetCapacity(static_cast<int32_t>(std::min<int64_t>(int64_t(capacity_) * 2, std::numeric_limits<int32_t>::max())));
}
