/*
 * Fills, edits and searches an ordered list of text views. Every way of adding goes through
 * Accepts, which applies the limit, the trimming and the refusal of empty blocks in one place. The
 * free functions use their own copy of the source block as a cursor: each cut shortens it, and the
 * piece goes to a list or a vector of strings until nothing is left.
 */
#include "engine/blocks/BlockList.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/blocks/FoldedKey.h"
#include <algorithm>
#include <unordered_set>

// Trims the caller's own block, so the step that stores it afterwards sees the trimmed text.
bool TBlockList::Accepts(TBlock &block, bool allowEmpty, bool trim) const {
  if (MaxCount > 0 && Count() >= MaxCount) return false;
  if (trim) BlockTrim(block);
  return allowEmpty || !IsEmptyBlock(block);
}

TBlock *TBlockList::AddBlock(TBlock block, bool allowEmpty, bool trim) {
  return Accepts(block, allowEmpty, trim) ? &blocks_.emplace_back(block) : nullptr;
}

TBlock *TBlockList::AddStr(std::string_view text, bool allowEmpty, bool trim) {
  TBlock block;
  StrToBlock(text, block);
  return AddBlock(block, allowEmpty, trim);
}

bool TBlockList::AddUniqueBlock(TBlock block, bool allowEmpty, bool trim) {
  // Accepts has to run first: with `trim`, " abc " is then looked up as "abc".
  if (!Accepts(block, allowEmpty, trim) || Exists(block)) return false;
  blocks_.push_back(block);
  return true;
}

TBlock *TBlockList::InsertBlock(int32_t index, TBlock block, bool trim, bool allowEmpty) {
  return Accepts(block, allowEmpty, trim) ? &*blocks_.insert(blocks_.begin() + std::min(index, Count()), block)
                                          : nullptr;
}

void TBlockList::AddBlockList(const TBlockList &other, bool allowEmpty, bool trim) {
  const int32_t count = other.Count(); // the list may be added to itself
  for (int32_t i = 0; i < count; ++i) AddBlock(other[i], allowEmpty, trim);
}

void TBlockList::LoadFromStrings(const std::vector<std::string> &strings) {
  Clear();
  blocks_.reserve(strings.size());
  for (const std::string &text : strings) AddStr(text, false, true);
}

void TBlockList::getBlock(int32_t index, TBlock &block) const {
  block = index >= 0 && index < Count() ? (*this)[index] : TBlock();
}

void TBlockList::SetBlock(int32_t index, TBlock block) {
  if (index >= 0 && index < Count()) blocks_[static_cast<size_t>(index)] = block;
}

int32_t TBlockList::Find(TBlock block) const {
  const auto found = std::find_if(begin(), end(), [&](TBlock item) { return BlockCompare(item, block); });
  return found == end() ? -1 : static_cast<int32_t>(found - begin());
}

int32_t TBlockList::FindMatch(TBlock block) const {
  // The listed items are the patterns and `block` is the text: a listed "news*" finds
  // "newsletter".
  const auto found = std::find_if(begin(), end(), [&](TBlock item) { return BlockMatch(block, item); });
  return found == end() ? -1 : static_cast<int32_t>(found - begin());
}

void TBlockList::Deduplicate() {
  std::unordered_set<TBlock, TFoldedHash, TFoldedEqual> seen(blocks_.size());
  // A failed insert marks a repeated text. Items with a null pointer bypass the set, so all of
  // them stay.
  std::erase_if(blocks_, [&](TBlock item) { return item.Ptr && !seen.insert(item).second; });
}

void BlockToBlockList(TBlock block, TBlockList &list, char separator, bool trim) {
  list.Clear();
  list.Reserve(BlockCharCount(block, separator) + 1);
  while (IsNotEmptyBlock(block)) {
    TBlock piece;
    BlockBeforeChar(block, separator, trim, piece);
    list.AddBlock(piece, false, true);
  }
}

void GetBlockWordList(TBlock block, TBlockList &list, uint32_t mask) {
  while (IsNotEmptyBlock(block)) {
    TBlock word;
    // The cut leaves the delimiter at the front of `block`. Passing true skips it on the next
    // pass; otherwise the loop would stand still there.
    BlockBeforeBitSet(block, mask, true, word);
    list.AddBlock(word, false, true);
  }
}

void BlockToStringlist(TBlock block, std::vector<std::string> &strings) {
  constexpr std::string_view lineEnds("\r\n\0", 3);
  while (IsNotEmptyBlock(block) && *block.Ptr != 0) {
    TBlock line;
    BlockBeforeSetofChars(block, line, lineEnds, false);
    strings.push_back(line.Str());
    // At most one "\r" and then one "\n" go, so "a\r\n\r\nb" gives "a", "" and "b". A zero byte is
    // not skipped and ends the outer loop.
    for (char skipped : {'\r', '\n'})
      if (IsNotEmptyBlock(block) && *block.Ptr == skipped) OffsetBlock(block, 1);
  }
}
