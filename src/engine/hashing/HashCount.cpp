#include "engine/hashing/HashCount.h"
#include <utility>

void THashCount::incBlockCount(TBlock key, int32_t count) {
  int32_t index;
  NewKey(key, index);
  SetData(index, GetData(index) + static_cast<uint32_t>(count));
}

const std::vector<int32_t> &THashCount::Sort() {
  if (sortedAt_ == changes_) return sorted_;
  sorted_.clear();
  for (int32_t index = First(); index >= 0; Next(index)) sorted_.push_back(index);
  QuickSort(0, Count() - 1);
  sortedAt_ = changes_;
  return sorted_;
}

/// Written out, since the order in which it leaves equal counts decides which keys the scores see first.
void THashCount::QuickSort(int32_t left, int32_t right) {
  const auto value = [&](int32_t place) { return GetValue(sorted_[static_cast<size_t>(place)]); };
  while (left < right) {
    int32_t i = left, j = right, pivot = (left + right) / 2;
    do {
      while (value(i) > value(pivot)) ++i;
      while (value(j) < value(pivot)) --j;
      if (i <= j) {
        std::swap(sorted_[static_cast<size_t>(i)], sorted_[static_cast<size_t>(j)]);
        if (pivot == i) pivot = j;
        else if (pivot == j) pivot = i;
        ++i;
        --j;
      }
    } while (i <= j);
    // The parts don't touch each other: calling itself for the smaller one alone keeps the stack short.
    if (j - left < right - i) {
      QuickSort(left, j);
      left = i;
    } else {
      QuickSort(i, right);
      right = j;
    }
  }
}

int32_t THashCount::SortedIndex(int32_t place) {
  Sort();
  return place >= 0 && place < Count() ? sorted_[static_cast<size_t>(place)] : -1;
}

void THashCount::getSortedBlock(int32_t place, TBlock &key) { getBlock(SortedIndex(place), key); }

int32_t THashCount::getSortedValue(int32_t place) { return GetValue(SortedIndex(place)); }
