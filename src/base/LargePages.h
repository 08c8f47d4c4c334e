// Memory of many megabytes costs a fault for each 4 KB when it is first written, and searches in it miss the
// processor's page tables. Pages of 2 MB spare most of both.
#pragma once
#include <cstddef>
#include <cstdint>
#include <sys/mman.h>

/// Call it after the memory was taken and before it is written. Only a hint: nothing depends on it.
inline void PreferLargePages(const void *memory, size_t size) {
  constexpr uintptr_t page = 2 * 1024 * 1024;
  const auto start = reinterpret_cast<uintptr_t>(memory);
  const uintptr_t first = (start + page - 1) / page * page, end = (start + size) / page * page;
  if (first < end) madvise(reinterpret_cast<void *>(first), end - first, MADV_HUGEPAGE);
}
