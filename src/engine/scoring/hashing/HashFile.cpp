/*
 * Stores a hash table with optional fixed-size records and turns it into one block of bytes and
 * back. With records, a slot's Data is an offset into records_; without them it is the caller's
 * number. NewKey keeps slots and records in step for both insert methods. SaveToStream writes the
 * letter H, a header, the slots, the keys and the records, and LoadFromBuf checks such an image
 * before it takes it over. The record size has to be set before the first entry.
 */
#include "engine/scoring/hashing/HashFile.h"
#include "shared/Files.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>

namespace {

static_assert(std::endian::native == std::endian::little, "images are copied as they stand");

struct THashArea {
  uint32_t Offset, Size;
};

struct THashHeader {
  uint32_t Total, Options, TableSize, Capacity, Count, RecSize;
  THashArea Slots, Keys, Records;
};
static_assert(sizeof(THashHeader) == 48);

bool LiesInside(THashArea area, std::string_view image) { return uint64_t(area.Offset) + area.Size <= image.size(); }

std::string_view BytesOf(THashArea area, std::string_view image) { return image.substr(area.Offset, area.Size); }

template <class T> std::string_view AsBytes(const T &value) { return std::string_view(reinterpret_cast<const char *>(&value), sizeof value); }

} // namespace

void THashFile::SetRecSize(int32_t size) {
  // The size decides what Data means in each slot, so it can't change while there are entries.
  // Setting the same size again is allowed.
  if (size != recordSize_ && count_ > 0)
    throw std::logic_error("Recsize override");
  recordSize_ = size;
}

bool THashFile::NewKey(TBlock key, int32_t &index) {
  if (records_.size() > UINT32_MAX)
    throw std::length_error("hash file records");
  // The present end of records_ is the offset of the new record. It goes in as Data before the
  // resize below adds the zero-filled bytes, so a key that is refused adds none.
  if (!InsertKey(key, static_cast<uint32_t>(records_.size()), index))
    return false;
  if (HasRecords())
    records_.resize(records_.size() + static_cast<size_t>(recordSize_));
  return true;
}

bool THashFile::insertData(TBlock key, uint32_t &data) {
  int32_t index;
  // A key that exists keeps its number and hands it back in data; with records, data becomes the
  // record's offset. For an empty key or a read-only table index is -1 and data 0.
  const bool added = NewKey(key, index);
  if (added && !HasRecords())
    SetData(index, data);
  data = GetData(index);
  return added;
}

bool THashFile::Insert(TBlock key, uint32_t data) {
  int32_t index;
  // Here an existing key gets the new number although the result is false. With records the number
  // is ignored.
  const bool added = NewKey(key, index);
  if (!HasRecords())
    SetData(index, data);
  return added;
}

void THashFile::Clear() {
  if (IsReadOnly())
    return;
  THashTab::Clear();
  records_ = {};
}

// The pointer goes into records_ and holds only until the next insertion, which may move the
// string.
char *THashFile::GetRecord(int32_t index) { return HasRecords() && IsUsed(index) ? records_.data() + Slot(index).Data : nullptr; }

void THashFile::SaveToFile(const std::string &path) {
  if (!path.empty())
    fileName_ = path;
  if (fileName_.empty() || count_ == 0)
    return;
  std::string image;
  SaveToStream(image);
  WriteFile(fileName_, image);
}

void THashFile::SaveToStream(std::string &image) const {
  std::vector<TSlot> slots = slots_;
  std::string keys, records;
  keys.reserve(keys_.size());
  records.reserve(records_.size());
  for (TSlot &slot : slots) {
    if (slot.State < 0)
      continue;
    // The key must be fetched before slot.Key gets its new offset. Only the keys and records of
    // used slots are copied, so bytes left by deleted entries don't reach the image, while every
    // slot keeps its index.
    const TBlock key = KeyOf(slot);
    slot.Key = static_cast<uint32_t>(keys.size());
    keys.append(key.View());
    if (HasRecords()) {
      const size_t record = slot.Data;
      slot.Data = static_cast<uint32_t>(records.size());
      records.append(records_, record, static_cast<size_t>(recordSize_));
    }
  }
  THashHeader header{};
  header.Options = options_ & ~ReadOnly;
  header.TableSize = static_cast<uint32_t>(slots.size());
  header.Capacity = static_cast<uint32_t>(capacity_);
  header.Count = static_cast<uint32_t>(count_);
  header.RecSize = HasRecords() ? static_cast<uint32_t>(recordSize_) : 0;
  const uint64_t slotBytes = slots.size() * sizeof(TSlot), total = sizeof header + slotBytes + keys.size() + records.size();
  if (total > UINT32_MAX)
    throw std::length_error("hash file size");
  header.Total = static_cast<uint32_t>(total);
  header.Slots = {sizeof header, static_cast<uint32_t>(slotBytes)};
  header.Keys = {header.Slots.Offset + header.Slots.Size, static_cast<uint32_t>(keys.size())};
  header.Records = {records.empty() ? 0 : header.Keys.Offset + header.Keys.Size, static_cast<uint32_t>(records.size())};

  image.clear();
  image.reserve(total + 1);
  image.append("H").append(AsBytes(header)).append(reinterpret_cast<const char *>(slots.data()), slotBytes).append(keys).append(records);
}

bool THashFile::LoadFromFile(const std::string &path) {
  const std::optional<std::string> image = ReadFileIfExists(path);
  if (!image)
    return false;
  fileName_ = path;
  return LoadFromBuf(*image);
}

/// A file comes from outside: nothing is taken from it before every slot is found to point into it.
bool THashFile::LoadFromBuf(std::string_view image) {
  THashHeader header;
  if (IsReadOnly() || image.size() <= sizeof header)
    return false;
  // From here on a refused image leaves the table empty; the refusals above leave it as it was.
  Clear();
  image.remove_prefix(1);
  std::memcpy(&header, image.data(), sizeof header);
  const uint64_t slotBytes = uint64_t(header.TableSize) * sizeof(TSlot);
  if (header.Total > image.size() || header.Total != sizeof header + slotBytes + header.Keys.Size + header.Records.Size)
    return false;
  image = image.substr(0, header.Total);
  if (header.Slots.Size != slotBytes || !LiesInside(header.Slots, image) || !LiesInside(header.Keys, image) || !LiesInside(header.Records, image))
    return false;
  // A table always keeps a free slot, or a search in it would have no end.
  if (header.Count > header.Capacity || header.Capacity >= std::max(header.TableSize, 1u) || header.RecSize > INT32_MAX)
    return false;

  std::vector<TSlot> slots(header.TableSize);
  std::memcpy(slots.data(), BytesOf(header.Slots, image).data(), slotBytes);
  uint32_t count = 0, longestKey = 0;
  for (size_t i = 0; i < slots.size(); ++i) {
    const TSlot &slot = slots[i];
    if (slot.State == emptySlot || slot.State == deletedSlot)
      continue;
    // A used slot holds its own index as State. The key's end is reckoned in 64 bits, so it can't
    // wrap.
    if (slot.State < 0 || static_cast<size_t>(slot.State) != i || uint64_t(slot.Key) + slot.KeyLength > header.Keys.Size)
      return false;
    if (header.RecSize > 0 && uint64_t(slot.Data) + header.RecSize > header.Records.Size)
      return false;
    ++count;
    longestKey = std::max(longestKey, slot.KeyLength);
  }
  if (count != header.Count || longestKey > INT32_MAX)
    return false;

  slots_ = std::move(slots);
  keys_ = BytesOf(header.Keys, image);
  records_ = BytesOf(header.Records, image);
  capacity_ = static_cast<int32_t>(header.Capacity);
  count_ = static_cast<int32_t>(count);
  recordSize_ = header.RecSize > 0 ? static_cast<int32_t>(header.RecSize) : -1;
  longestKey_ = longestKey;
  options_ = header.Options & (AsciiLowerKeys | Duplicates);
  return true;
}

// The bytes are copied, so the image may go afterwards. The table is read-only from then on even
// if the image was refused, and later loads, insertions and Clear leave its entries alone.
void THashFile::LoadFromConstBuf(std::string_view image) {
  LoadFromBuf(image);
  options_ |= ReadOnly;
}
