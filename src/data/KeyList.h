// The distinct key values of a table's rows with their counts, sorted, as a key view shows them.
// Letter case and accents don't tell keys apart: the first form met is kept.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum class KeySort : uint8_t { ByCount = 0, ByValue = 1 };

class TKeyList {
public:
  int GetCount() const { return static_cast<int>(keys_.size()); }
  /// Empty outside the list.
  std::string_view getKeyValue(int index) const;
  int GetKeyCount(int index) const;
  /// -1 when there is no such key.
  int IndexOf(std::string_view value) const;

  /// Adds to the count of a key that is there already.
  void AddKey(std::string_view value, int count = 1);
  void Clear();
  void SetKeySort(KeySort sort);
  KeySort GetKeySort() const { return sort_; }
  /// The keys are sorted once, at the last EndUpdate.
  void BeginUpdate() { ++updating_; }
  void EndUpdate();

private:
  struct TKey {
    uint64_t start; // in the text
    uint64_t hash;  // of the folded value
    uint32_t length;
    int count;
  };
  std::string_view ValueOf(const TKey &key) const { return std::string_view(text_).substr(key.start, key.length); }
  size_t SlotOf(std::string_view value, uint64_t hash) const;
  void MakeSlots(size_t size);
  void Arrange();

  std::string text_;
  std::vector<TKey> keys_;
  std::vector<uint32_t> slots_; // a hash table of indexes into keys_, plus one; its size is a power of two
  KeySort sort_ = KeySort::ByValue;
  int updating_ = 0;
};
