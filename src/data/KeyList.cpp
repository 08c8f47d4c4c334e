/*
 * Keeps the distinct keys in one long text, with small entries that point into it and a hash table
 * that finds an entry by its folded value. AddKey either raises a count or appends text and entry.
 * Arrange then sorts the entries and rebuilds the table, while the text stays where it is. So an
 * index holds until the next sorting, and between BeginUpdate and the last EndUpdate new keys
 * stand at the end.
 */
#include "data/KeyList.h"
#include "data/Folding.h"
#include "data/SortKeys.h"
#include "shared/Charsets.h"
#include <utility>

namespace {
uint64_t HashOfKey(std::string_view value) {
  TFolder fold;
  return std::hash<std::string_view>()(fold(value));
}
} // namespace

std::string_view TKeyList::getKeyValue(int index) const {
  return index >= 0 && index < GetCount() ? ValueOf(keys_[static_cast<size_t>(index)]) : std::string_view();
}

int TKeyList::GetKeyCount(int index) const {
  return index >= 0 && index < GetCount() ? keys_[static_cast<size_t>(index)].count : 0;
}

int TKeyList::IndexOf(std::string_view value) const {
  // A free slot holds 0, which becomes -1 here; without slots there is nothing that SlotOf could
  // probe.
  return slots_.empty() ? -1 : static_cast<int>(slots_[SlotOf(value, HashOfKey(value))]) - 1;
}

void TKeyList::AddKey(std::string_view value, int count) {
  // At most half of the slots are taken, so the search in SlotOf ends. Growing comes before the
  // reference to a slot is taken, as it refills the vector.
  if (keys_.size() * 2 >= slots_.size()) MakeSlots(std::max<size_t>(64, slots_.size() * 2));
  const uint64_t hash = HashOfKey(value);
  uint32_t &slot = slots_[SlotOf(value, hash)];
  if (slot) {
    keys_[slot - 1].count += count;
  } else {
    keys_.push_back({text_.size(), hash, static_cast<uint32_t>(value.size()), count});
    text_ += value;
    slot = static_cast<uint32_t>(keys_.size());
  }
  if (!updating_) Arrange();
}

void TKeyList::Clear() {
  text_.clear();
  keys_.clear();
  slots_.clear();
}

void TKeyList::SetKeySort(KeySort sort) {
  if (std::exchange(sort_, sort) != sort && !updating_) Arrange();
}

void TKeyList::EndUpdate() {
  if (--updating_ == 0) Arrange();
}

/// The slot that holds the value, or the free one where it belongs.
size_t TKeyList::SlotOf(std::string_view value, uint64_t hash) const {
  size_t slot = hash & (slots_.size() - 1);
  for (; slots_[slot]; slot = (slot + 1) & (slots_.size() - 1)) {
    const TKey &key = keys_[slots_[slot] - 1];
    if (key.hash == hash && SameText(ValueOf(key), value)) break;
  }
  return slot;
}

void TKeyList::MakeSlots(size_t size) {
  slots_.assign(size, 0);
  for (size_t i = 0; i < keys_.size(); ++i) {
    size_t slot = keys_[i].hash & (size - 1);
    while (slots_[slot]) slot = (slot + 1) & (size - 1);
    slots_[slot] = static_cast<uint32_t>(i + 1);
  }
}

void TKeyList::Arrange() {
  const std::vector<uint32_t> order = SortedByKeys(keys_.size(), [&](std::string &out, uint32_t index) {
    // Inverted bytes, highest first, put large counts in front: 2 gives FF FF FF FD, 1 gives FF FF
    // FF FE. Equal counts go by value.
    if (sort_ == KeySort::ByCount)
      for (int shift = 24; shift >= 0; shift -= 8) out += static_cast<char>(~keys_[index].count >> shift);
    AppendFolded(out, ValueOf(keys_[index]));
  });
  std::vector<TKey> sorted;
  sorted.reserve(keys_.size());
  for (uint32_t index : order) sorted.push_back(keys_[index]);
  keys_.swap(sorted);
  // The slots hold positions in keys_, and these have just changed.
  if (!slots_.empty()) MakeSlots(slots_.size());
}
