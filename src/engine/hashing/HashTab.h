// A set of text keys with one number for each, in an open-addressing table. Keys are compared through a
// conversion table, so a set can ignore letter case or accents. Keys are bytes of single-byte text.
//
// The place of a key in the table is part of the file format of THashFile: neither the hash nor the sizes
// that a table grows through may change. An entry is known by the index of its slot, which holds until the
// table grows; the blocks of keys hold until Clear, which also frees those of deleted entries.
#pragma once
#include "engine/blocks/BlockList.h"
#include "engine/hashing/KeyArena.h"
#include <string>
#include <vector>

class THashTab {
public:
  enum TOption : uint32_t {
    ExactKeys = 0,
    LowerKeys = 1,      // letter case is ignored
    AsciiKeys = 2,      // accents are ignored
    AsciiLowerKeys = 3, // both
    ReadOnly = 4,       // every change is refused
    Duplicates = 8,     // a key may be inserted more than once
  };

  explicit THashTab(uint32_t options = LowerKeys) : options_(options) {}
  virtual ~THashTab() = default;
  THashTab(const THashTab &) = delete;
  THashTab &operator=(const THashTab &) = delete;

  int32_t Count() const { return count_; }
  /// How many entries the table takes before it grows, and its slots.
  int32_t Capacity() const { return capacity_; }
  int32_t TableSize() const { return static_cast<int32_t>(slots_.size()); }
  uint32_t Options() const { return options_; }

  /// True when the key was added. An empty key is refused.
  bool Insert(TBlock key, uint32_t data);
  /// Also tells the index of the key, new or not; -1 when it was refused.
  bool InsertKey(TBlock key, uint32_t data, int32_t &index);
  void Delete(int32_t index);
  virtual void Clear();

  /// The index of the key, -1 when it isn't there.
  int32_t FindKey(TBlock key) const;
  int32_t Find(TBlock key, uint32_t &data) const;
  bool Exists(TBlock key) const { return FindKey(key) >= 0; }
  /// The longest beginning of the text that is a key.
  void FindPrefix(TBlock text, TBlock &prefix) const;
  /// Moves on to the next entry with the same key, or to -1.
  void NextSame(int32_t &index) const;

  /// All entries in the order of their slots: for (int32_t i = First(); i >= 0; Next(i))
  int32_t First() const;
  void Next(int32_t &index) const;

  /// Empty, or 0, when there is no such entry.
  void getBlock(int32_t index, TBlock &key) const;
  void getStr(int32_t index, std::string &key) const;
  uint32_t GetData(int32_t index) const;
  void SetData(int32_t index, uint32_t data);
  void FillBlockList(TBlockList &list) const;

  /// Makes room for `count` entries; never less than there are.
  void SetCapacity(int32_t count);
  void Compress() { SetCapacity(count_); }

protected:
  struct TSlot {
    const char *Key = nullptr; // of a free slot: set when it held an entry once
    uint32_t KeyLength = 0;    // 0: the slot is free
    uint32_t Data = 0;
    uint32_t Hash = 0;

    static TSlot Deleted() { return {"", 0, 0, 0}; }
    bool IsUsed() const { return KeyLength > 0; }
    bool EndsSearch() const { return !Key; }
    TBlock KeyBlock() const { return TBlock(Key, static_cast<int32_t>(KeyLength)); }
  };

  bool IsReadOnly() const { return (options_ & ReadOnly) != 0; }
  bool IsUsed(int32_t index) const { return index >= 0 && index < TableSize() && Slot(index).IsUsed(); }
  const TSlot &Slot(int32_t index) const { return slots_[static_cast<size_t>(index)]; }
  const TByteTable &Conversion() const;
  uint32_t HashKey(TBlock key) const;
  static std::vector<TSlot> EmptySlots(size_t count);
  /// Called after every change.
  void Changed() { ++changes_; }

  uint32_t options_;
  int32_t capacity_ = 0, count_ = 0;
  std::vector<TSlot> slots_;
  TKeyArena keys_;
  uint32_t longestKey_ = 0;
  bool convertsKeys_ = false; // keys are stored as their images in the conversion table
  uint64_t changes_ = 0;

private:
  void Grow();
  int32_t StartIndex(uint32_t hash) const;
  int32_t After(int32_t index) const { return index + 1 == TableSize() ? 0 : index + 1; }
  int32_t FindFrom(int32_t index, int32_t steps, TBlock key, uint32_t hash) const;
  int32_t FindHashed(TBlock key, uint32_t hash) const { return FindFrom(StartIndex(hash), TableSize(), key, hash); }
  bool SameKey(const TSlot &slot, TBlock key) const;
  TBlock AddKey(TBlock key);
  int32_t Fill(const TSlot &entry);
};
