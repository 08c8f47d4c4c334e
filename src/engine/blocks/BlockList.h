// An ordered list of text pieces: header lines, words, addresses. It holds views, never copies, so it is
// valid only while the text it was cut from lives unchanged.
#pragma once
#include "engine/blocks/Block.h"
#include <vector>

class TBlockList {
public:
  int32_t MaxCount = 0; // 0: no limit. A full list refuses every further block.

  int32_t Count() const { return static_cast<int32_t>(blocks_.size()); }
  TBlock operator[](int32_t index) const { return blocks_[static_cast<size_t>(index)]; }
  auto begin() const { return blocks_.begin(); }
  auto end() const { return blocks_.end(); }
  void Clear() { blocks_.clear(); }
  void Reserve(int32_t count) { blocks_.reserve(static_cast<size_t>(count)); }
  void Delete(int32_t index, int32_t count = 1) {
    blocks_.erase(blocks_.begin() + index, blocks_.begin() + index + count);
  }

  // `trim` trims the block first; without `allowEmpty` an empty block is refused. The result is the
  // listed block, valid until the list changes, or null when it was refused.
  TBlock *AddBlock(TBlock block, bool allowEmpty, bool trim);
  TBlock *AddStr(std::string_view text, bool allowEmpty, bool trim);
  /// Also refuses a text that is listed already, whatever its case.
  bool AddUniqueBlock(TBlock block, bool allowEmpty, bool trim);
  /// At `index`, or at the end when the list is shorter.
  TBlock *InsertBlock(int32_t index, TBlock block, bool trim, bool allowEmpty);
  void AddBlockList(const TBlockList &other, bool allowEmpty, bool trim);
  /// Replaces the content by views of the strings, trimmed, without empty ones.
  void LoadFromStrings(const std::vector<std::string> &strings);
  void LoadFromStrings(std::vector<std::string> &&strings) = delete; // they would be gone

  /// An empty block when there is no such item.
  void getBlock(int32_t index, TBlock &block) const;
  void SetBlock(int32_t index, TBlock block);

  /// The first equal item, whatever its case; -1 when there is none.
  int32_t Find(TBlock block) const;
  bool Exists(TBlock block) const { return Find(block) >= 0; }
  /// The first item that matches the block as a pattern ("news*"); -1 when there is none.
  int32_t FindMatch(TBlock block) const;
  /// Keeps the first of equal items, in their order.
  void Deduplicate();

private:
  bool Accepts(TBlock &block, bool allowEmpty, bool trim) const;
  std::vector<TBlock> blocks_;
};

/// Replaces the list by the pieces between the separators, without empty ones.
void BlockToBlockList(TBlock block, TBlockList &list, char separator, bool trim);
/// Adds the words between bytes whose class has the mask.
void GetBlockWordList(TBlock block, TBlockList &list, uint32_t mask);
/// Adds each line as a string of its own, up to a line that begins with a zero byte.
void BlockToStringlist(TBlock block, std::vector<std::string> &strings);
