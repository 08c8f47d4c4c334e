// The lines of a row table, packed into blocks of a few megabytes; a line is named by 8 bytes. An edited line
// is written anew at the end, and a block without a living line is freed. So a copy of the whole text
// costs no more than its list of blocks, which both copies share.
#pragma once
#include <cstdint>
#include <memory>
#include <string_view>
#include <unordered_set>
#include <vector>

/// Block 18 bits, offset 22 bits, length 24 bits. 0 is the empty line.
using TLineRef = uint64_t;

/// Room for text, without a value yet. Large ones lie on large pages, which the system hands out much faster.
std::shared_ptr<char[]> NewTextBlock(size_t size);

class TTableText {
public:
  static constexpr uint32_t BlockSize = 1 << 22;

  TTableText();
  /// Shares the text. Not to be made while another thread changes the original.
  TTableText(const TTableText &other);
  TTableText &operator=(const TTableText &other);
  TTableText(TTableText &&) = default;
  TTableText &operator=(TTableText &&) = default;

  /// Lives until the line is replaced or dropped, or lines are moved.
  std::string_view Get(TLineRef line) const {
    const TBlockOfLines &block = blocks_[line >> 46];
    const uint32_t length = line & WholeBlock;
    return {block.bytes.get() + (line >> 24 & MaxOffset), length == WholeBlock ? block.used : length};
  }
  TLineRef Add(std::string_view line);
  /// `line` may lie inside the old one.
  TLineRef Replace(TLineRef old, std::string_view line);
  void Drop(TLineRef line);

  /// Takes a block filled by the caller, at most BlockSize long, whose lines it then names.
  uint32_t AddBlock(std::shared_ptr<char[]> bytes, uint32_t used);
  TLineRef NameLine(uint32_t block, uint32_t offset, uint32_t length) {
    if (!length) return 0;
    blocks_[block].living += length;
    living_ += length;
    return uint64_t(block) << 46 | uint64_t(offset) << 24 | length;
  }

  /// Dead lines take so much room that the living ones should move together: MarkSparse, then Moved for each line.
  bool IsWasteful() const { return held_ > living_ + living_ / 2 + 4 * BlockSize; }
  void MarkSparse();
  TLineRef Moved(TLineRef line);

  size_t HeldBytes() const { return held_; }
  /// What this text holds beyond the blocks that are known already; from now on they are, too.
  size_t BytesBeside(std::unordered_set<const char *> &known) const;

private:
  static constexpr uint32_t WholeBlock = (1 << 24) - 1;
  static constexpr uint32_t MaxOffset = BlockSize - 1;
  struct TBlockOfLines {
    std::shared_ptr<char[]> bytes;
    uint32_t used = 0, size = 0, living = 0;
    bool sparse = false;
  };
  uint32_t NewBlock(uint32_t size);
  void FreeIfDead(uint32_t block);

  std::vector<TBlockOfLines> blocks_; // the first one is where the empty line points
  std::vector<uint32_t> freeBlocks_;
  uint32_t tail_ = 0;                // new lines are written here; 0 when there is no such block yet
  mutable uint32_t sharedBelow_ = 0; // a copy reads the tail up to here
  size_t living_ = 0, held_ = 0;
};
