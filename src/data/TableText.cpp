/*
 * Appends lines to the block at tail_ and counts in each block how many bytes still belong to
 * living lines. When that count falls to zero in a block other than the tail, FreeIfDead gives up
 * the bytes and keeps the index for reuse. Copies share the bytes, and sharedBelow_ keeps the
 * original from overwriting what a copy reads.
 */
#include "data/TableText.h"
#include "base/Errors.h"
#include <algorithm>
#include <cstring>
#include <sys/mman.h>
#include <utility>

namespace {
constexpr uint32_t SmallBlock = 1 << 14; // of a small table; larger ones grow by larger blocks
}

std::shared_ptr<char[]> NewTextBlock(size_t size) {
  constexpr size_t page = 1 << 21;
  if (size < 2 * page) return std::make_shared_for_overwrite<char[]>(size);
  const size_t length = (size + page - 1) / page * page;
  void *const mapped = mmap(nullptr, length + page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (mapped == MAP_FAILED) throw std::bad_alloc();
  char *const start = static_cast<char *>(mapped);
  // Example: for 5 MiB, 6 MiB are kept of 8 MiB mapped. If the mapping starts 0.5 MiB past a
  // boundary, 1.5 MiB go in front and 0.5 MiB behind.
  const size_t before = (page - reinterpret_cast<uintptr_t>(start) % page) % page;
  if (before) munmap(start, before);
  munmap(start + before + length, page - before);
  madvise(start + before, length, MADV_HUGEPAGE); // only a wish
  return {start + before, [length](char *block) { munmap(block, length); }};
}

TTableText::TTableText() { blocks_.push_back({std::make_shared<char[]>(1), 0, 0, 0, false}); }

TTableText::TTableText(const TTableText &other)
    : blocks_(other.blocks_), freeBlocks_(other.freeBlocks_), living_(other.living_), held_(other.held_) {
  // The copy keeps tail_ at 0 and so writes into a block of its own, while the original goes on
  // behind this mark.
  other.sharedBelow_ = other.blocks_[other.tail_].used;
}

TTableText &TTableText::operator=(const TTableText &other) { return *this = TTableText(other); }

TLineRef TTableText::Add(std::string_view line) {
  if (line.empty()) return 0;
  if (line.size() > UINT32_MAX) throw ETovarelle("row table: line too long");
  const auto length = static_cast<uint32_t>(line.size());
  const bool alone = length > BlockSize;
  uint32_t target = tail_;
  if (alone) {
    target = NewBlock(length);
  } else if (!tail_ || blocks_[tail_].size - blocks_[tail_].used < length) {
    // With nothing held a short line gets 16384 bytes; once 32768 are held, the next block has
    // 32768, up to BlockSize.
    const size_t fitting = std::clamp<size_t>(held_, std::max(SmallBlock, length), BlockSize);
    target = NewBlock(static_cast<uint32_t>(fitting));
    const uint32_t before = std::exchange(tail_, target);
    sharedBelow_ = 0;
    // Drop spares the tail, so a tail whose lines have died is freed here, after tail_ has moved
    // on.
    FreeIfDead(before);
  }
  TBlockOfLines &block = blocks_[target];
  const uint32_t offset = block.used;
  // Replace may pass a piece of the old line, which then overlaps its new place.
  std::memmove(block.bytes.get() + offset, line.data(), length);
  block.used += length;
  block.living += length;
  living_ += length;
  return uint64_t(target) << 46 | uint64_t(offset) << 24 | std::min(length, WholeBlock);
}

TLineRef TTableText::Replace(TLineRef old, std::string_view line) {
  const uint32_t offset = old >> 24 & MaxOffset, length = old & WholeBlock;
  TBlockOfLines &tail = blocks_[tail_];
  const bool isLast = old && old >> 46 == tail_ && offset + length == tail.used && offset >= sharedBelow_;
  if (isLast && !line.empty() && line.size() <= tail.size - offset) { // rows filled field by field stay in place
    tail.used = offset;
    tail.living -= length;
    living_ -= length;
    return Add(line);
  }
  // Add comes first: `line` may lie in the block that Drop frees.
  const TLineRef added = Add(line);
  Drop(old);
  return added;
}

void TTableText::Drop(TLineRef line) {
  if (!line) return;
  // Get knows the true length of a line whose reference holds WholeBlock.
  const auto length = static_cast<uint32_t>(Get(line).size());
  const auto block = static_cast<uint32_t>(line >> 46);
  blocks_[block].living -= length;
  living_ -= length;
  if (block != tail_) FreeIfDead(block);
}

void TTableText::MarkSparse() {
  // A block of 4 MiB is sparse below 3 MiB of living text.
  for (TBlockOfLines &block : blocks_) block.sparse = block.bytes && block.living < block.size - block.size / 4;
  blocks_[tail_].sparse = false;
}

TLineRef TTableText::Moved(TLineRef line) {
  return line && blocks_[line >> 46].sparse ? Replace(line, Get(line)) : line;
}

uint32_t TTableText::AddBlock(std::shared_ptr<char[]> bytes, uint32_t used) {
  held_ += used;
  TBlockOfLines block{std::move(bytes), used, used, 0, false};
  if (!freeBlocks_.empty()) {
    const uint32_t index = freeBlocks_.back();
    freeBlocks_.pop_back();
    blocks_[index] = std::move(block);
    return index;
  }
  if (blocks_.size() >> 18) throw ETovarelle("row table: too large");
  blocks_.push_back(std::move(block));
  return static_cast<uint32_t>(blocks_.size() - 1);
}

size_t TTableText::BytesBeside(std::unordered_set<const char *> &known) const {
  size_t bytes = 0;
  for (const TBlockOfLines &block : blocks_)
    if (known.insert(block.bytes.get()).second) bytes += block.size;
  return bytes;
}

uint32_t TTableText::NewBlock(uint32_t size) {
  const uint32_t index = AddBlock(NewTextBlock(size), size);
  // AddBlock takes the block for full; it starts empty, though held_ counts its whole size.
  blocks_[index].used = 0;
  return index;
}

void TTableText::FreeIfDead(uint32_t index) {
  TBlockOfLines &block = blocks_[index];
  if (!index || block.living) return;
  held_ -= block.size;
  block = TBlockOfLines();
  freeBlocks_.push_back(index);
}
