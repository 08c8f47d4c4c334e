/*
 * Saves a hash table as one flat image and takes it back without inserting the keys again.
 * WriteImage lays out header, slots, keys and records. Loading goes through LoadInPlace, where
 * TakeImage checks the header and TakeSlots the slots; a failure there empties the table. Loaded
 * keys point into the image, which must therefore live as long as the slots. The Data of a slot is
 * the number of its key or, with records, the offset of its record in records_.
 */
#include "engine/hashing/HashFile.h"
#include "base/Files.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>

namespace {

static_assert(std::endian::native == std::endian::little, "images are copied as they stand");

struct THashArea {
  uint32_t Offset, Size;
};

// Twelve numbers in the order of the file, copied to and from it as one piece: moving or adding a
// field changes the format.
struct THashHeader {
  uint32_t Total, Options, TableSize, Capacity, Count, RecSize;
  THashArea Slots, Keys, Records;
};
static_assert(sizeof(THashHeader) == 48);

struct TFileSlot {
  int32_t State;
  uint32_t KeyLength, Key, Data;
};
constexpr int32_t emptySlot = -1, deletedSlot = -2; // the State of a slot in use is its index

// Added in 64 bits: an offset of 4294967295 and a size of 2 would otherwise wrap to 1 and pass.
bool LiesInside(THashArea area, std::string_view image) { return uint64_t(area.Offset) + area.Size <= image.size(); }

std::string_view BytesOf(THashArea area, std::string_view image) { return image.substr(area.Offset, area.Size); }

template <class T> std::string_view AsBytes(const T &value) {
  return std::string_view(reinterpret_cast<const char *>(&value), sizeof value);
}

} // namespace

void THashFile::SetRecSize(int32_t size) {
  if (size != recordSize_ && count_ > 0) throw std::logic_error("Recsize override");
  recordSize_ = size;
}

bool THashFile::NewKey(TBlock key, int32_t &index) {
  if (records_.size() > UINT32_MAX) throw std::length_error("hash file records");
  // A new record is appended at the present end of records_, so that end is its offset: with
  // records of 8 bytes, the third key added gets 16. A known or refused key adds no record.
  if (!InsertKey(key, static_cast<uint32_t>(records_.size()), index)) return false;
  if (HasRecords()) records_.resize(records_.size() + static_cast<size_t>(recordSize_));
  return true;
}

bool THashFile::insertData(TBlock key, uint32_t &data) {
  int32_t index;
  const bool added = NewKey(key, index);
  if (added && !HasRecords()) SetData(index, data);
  // A refused key has the index -1, for which GetData gives 0. With records, the caller gets the
  // offset of the record.
  data = GetData(index);
  return added;
}

bool THashFile::Insert(TBlock key, uint32_t data) {
  int32_t index;
  const bool added = NewKey(key, index);
  if (!HasRecords()) SetData(index, data);
  return added;
}

void THashFile::Clear() {
  // Tested here too, since the base class would keep the slots while the lines below dropped what
  // they point to.
  if (IsReadOnly()) return;
  THashTab::Clear();
  records_ = {};
  image_ = {};
}

char *THashFile::GetRecord(int32_t index) {
  return HasRecords() && IsUsed(index) ? records_.data() + Slot(index).Data : nullptr;
}

void THashFile::SaveToFile(const std::string &path) {
  if (!path.empty()) fileName_ = path;
  if (fileName_.empty() || count_ == 0) return;
  TSafeFile file(fileName_);
  WriteImage([&](std::string_view bytes) { file.Write(bytes); });
  file.Commit();
}

void THashFile::SaveToStream(std::string &image) const {
  image.clear();
  WriteImage([&](std::string_view bytes) { image.append(bytes); });
}

template <class TWrite> void THashFile::WriteImage(TWrite write) const {
  const uint32_t recordSize = HasRecords() ? static_cast<uint32_t>(recordSize_) : 0;
  uint64_t keyBytes = 0;
  for (const TSlot &slot : slots_) keyBytes += slot.KeyLength;
  const uint64_t slotBytes = slots_.size() * sizeof(TFileSlot),
                 recordBytes = uint64_t(recordSize) * static_cast<uint32_t>(count_);
  const uint64_t total = sizeof(THashHeader) + slotBytes + keyBytes + recordBytes;
  // Must come before the sizes are cut to 32 bits. With 40 slots and 8 bytes of keys, the slots
  // start at 48, the keys at 688 and the records at 696.
  if (total > UINT32_MAX) throw std::length_error("hash file size");
  const THashArea slots{sizeof(THashHeader), static_cast<uint32_t>(slotBytes)};
  const THashArea keys{slots.Offset + slots.Size, static_cast<uint32_t>(keyBytes)};
  const THashArea records{recordBytes > 0 ? keys.Offset + keys.Size : 0, static_cast<uint32_t>(recordBytes)};
  write("H");
  write(AsBytes(THashHeader{static_cast<uint32_t>(total), options_ & ~ReadOnly, static_cast<uint32_t>(slots_.size()),
                            static_cast<uint32_t>(capacity_), static_cast<uint32_t>(count_), recordSize, slots, keys,
                            records}));
  uint32_t key = 0, record = 0;
  for (int32_t i = 0; i < TableSize(); ++i) {
    const TSlot &slot = Slot(i);
    if (!slot.IsUsed()) {
      // A deleted slot must stay distinct: searches pass over it but stop at an empty one, so keys
      // stored behind it would be lost.
      write(AsBytes(TFileSlot{slot.EndsSearch() ? emptySlot : deletedSlot, 0, 0, 0}));
      continue;
    }
    // Offsets are counted anew, which leaves out the records of deleted entries. The two loops
    // below must follow the same slot order.
    write(AsBytes(TFileSlot{i, slot.KeyLength, key, recordSize > 0 ? record : slot.Data}));
    key += slot.KeyLength;
    record += recordSize;
  }
  for (const TSlot &slot : slots_)
    if (slot.IsUsed()) write(slot.KeyBlock().View());
  for (const TSlot &slot : slots_)
    if (slot.IsUsed() && recordSize > 0) write(std::string_view(records_).substr(slot.Data, recordSize));
}

bool THashFile::LoadFromFile(const std::string &path) {
  std::optional<std::string> image = ReadFileIfExists(path);
  if (!image) return false;
  fileName_ = path;
  return LoadOwnImage(std::move(*image));
}

bool THashFile::LoadFromBuf(std::string_view image) { return LoadOwnImage(std::string(image)); }

void THashFile::LoadFromConstBuf(std::string_view image) {
  if (IsReadOnly()) return;
  Clear();
  // The keys keep pointing into the caller's bytes, which must outlive their use here; the records
  // are copied.
  LoadInPlace(image);
  // Set last, because TakeImage overwrites the options and Clear does nothing on a read-only
  // table.
  options_ |= ReadOnly;
}

bool THashFile::LoadOwnImage(std::string &&image) {
  if (IsReadOnly() || image.size() <= sizeof(THashHeader)) return false;
  Clear();
  image_ = std::move(image);
  return LoadInPlace(image_);
}

/// Fills the empty table; the keys stay in the image.
bool THashFile::LoadInPlace(std::string_view image) {
  // TakeImage replaces both before the slots are checked, so a failure has to bring them back.
  const uint32_t oldOptions = options_;
  const int32_t oldRecordSize = recordSize_;
  if (TakeImage(image)) return true;
  Clear();
  options_ = oldOptions;
  recordSize_ = oldRecordSize;
  return false;
}

/// An image comes from outside: false when its sizes don't fit together or a slot doesn't point into it.
bool THashFile::TakeImage(std::string_view image) {
  THashHeader header;
  if (image.size() <= sizeof header) return false;
  image.remove_prefix(1);
  std::memcpy(&header, image.data(), sizeof header);
  // In 64 bits, as 268435456 slots of 16 bytes would wrap to 0.
  const uint64_t slotBytes = uint64_t(header.TableSize) * sizeof(TFileSlot);
  if (header.Total > image.size() || header.Total != sizeof header + slotBytes + header.Keys.Size + header.Records.Size)
    return false;
  image = image.substr(0, header.Total);
  if (header.Slots.Size != slotBytes || !LiesInside(header.Slots, image) || !LiesInside(header.Keys, image) ||
      !LiesInside(header.Records, image))
    return false;
  // A table always keeps a free slot.
  if (header.Count > header.Capacity || header.Capacity >= std::max(header.TableSize, 1u) || header.RecSize > INT32_MAX)
    return false;

  // Needed before TakeSlots, where these options choose the conversion table for the hashes.
  options_ = header.Options & (AsciiLowerKeys | Duplicates);
  // Without entries nothing vouches for the size of their records.
  recordSize_ = header.RecSize > 0 && header.Count > 0 ? static_cast<int32_t>(header.RecSize) : -1;
  capacity_ = static_cast<int32_t>(header.Capacity);
  records_ = BytesOf(header.Records, image);
  return TakeSlots(BytesOf(header.Slots, image), BytesOf(header.Keys, image)) &&
         static_cast<uint32_t>(count_) == header.Count;
}

bool THashFile::TakeSlots(std::string_view slots, std::string_view keys) {
  slots_ = EmptySlots(slots.size() / sizeof(TFileSlot));
  for (size_t i = 0; i < slots_.size(); ++i) {
    TFileSlot slot;
    std::memcpy(&slot, slots.data() + i * sizeof slot, sizeof slot);
    if (slot.State == deletedSlot) slots_[i] = TSlot::Deleted();
    if (slot.State == emptySlot || slot.State == deletedSlot) continue;
    if (slot.State < 0 || static_cast<size_t>(slot.State) != i || slot.KeyLength == 0 || slot.KeyLength > INT32_MAX ||
        uint64_t(slot.Key) + slot.KeyLength > keys.size())
      return false;
    if (HasRecords() && uint64_t(slot.Data) + static_cast<uint32_t>(recordSize_) > records_.size()) return false;
    const TBlock key(keys.substr(slot.Key, slot.KeyLength));
    // The hash isn't in the file and is computed again, but the entry stays in the slot where the
    // file has it.
    slots_[i] = {key.Ptr, slot.KeyLength, slot.Data, HashKey(key)};
    // FindPrefix tries no beginning longer than this, so too small a value would hide keys.
    longestKey_ = std::max(longestKey_, slot.KeyLength);
    ++count_;
  }
  return true;
}
