// A hash table that counts how often each key was seen, and lists the keys by descending count.
#pragma once
#include "engine/hashing/HashFile.h"

class THashCount : public THashFile {
public:
  using THashFile::THashFile;

  void incBlockCount(TBlock key, int32_t count);
  int32_t GetValue(int32_t index) const { return static_cast<int32_t>(GetData(index)); }

  /// The indexes of all entries by descending count.
  const std::vector<int32_t> &Sort();
  /// The place-th of them; empty and 0 when there are fewer.
  void getSortedBlock(int32_t place, TBlock &key);
  int32_t getSortedValue(int32_t place);

private:
  int32_t SortedIndex(int32_t place);
  void QuickSort(int32_t left, int32_t right);

  std::vector<int32_t> sorted_;
  uint64_t sortedAt_ = 0; // the change that sorted_ stands for
};
