/*
 * Cuts a text into words, then adds behind them the parts of words with a dash or an elision.
 */
#include "engine/scoring/words/WordSplit.h"
#include "engine/blocks/BlockSearch.h"

namespace {

bool IsFull(const TBlockList &words, int32_t max) { return max > 0 && words.Count() >= max; }

} // namespace

void BlockToWords(TBlock text, TBlockList &words, int32_t max) {
  for (TBlock word; !IsFull(words, max);) {
    BlockFirstWord(text, word);
    if (IsEmptyBlock(word)) return;
    words.AddBlock(word, false, false);
  }
}

void ParseDashWords(TBlockList &words, int32_t max) {
  // Counted before the loop adds anything, so marks and parts aren't split in their turn.
  const int32_t count = words.Count();
  TBlockList parts;
  // The limit is looked at between words: one word's mark and parts may go beyond it.
  for (int32_t i = 0; i < count && !IsFull(words, max); ++i) {
    const TBlock word = words[i];
    const std::string_view tail = word.View().substr(std::min<size_t>(1, word.View().size()));
    if (tail.find('.') != std::string_view::npos) continue;
    parts.Clear();
    if (word.Len > 2 && tail.front() == '\'') parts.AddBlock(word.View().substr(2), false, false);
    if (tail.find('-') != std::string_view::npos)
      for (TBlock rest = word, part; IsNotEmptyBlock(rest);) {
        BlockBeforeChar(rest, '-', false, part);
        // Pieces of one byte are dropped: "e-mail" adds only "mail" behind its mark.
        if (part.Len > 1) parts.AddBlock(part, false, false);
      }
    if (parts.Count() == 0) continue;
    words.AddBlock(WordSeparatorMark, false, false);
    words.AddBlockList(parts, false, false);
  }
}
