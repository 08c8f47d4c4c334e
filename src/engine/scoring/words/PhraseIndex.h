// Leads from a word of a text to the few lines of words that may begin there. It looks at the first
// letters of the word, with all that a line's options forgive; whether the line matches is decided elsewhere.
#pragma once
#include "engine/blocks/Block.h"
#include "engine/scoring/words/KeywordFormat.h"
#include <array>
#include <bit>
#include <vector>

/// The first letters of a word as bits, one for each class of letters that keywords tell apart.
struct TWordStart {
  static constexpr size_t Letters = 4;
  std::array<uint32_t, Letters> Bits;

  explicit TWordStart(TBlock word);
};

class TPhraseIndex {
public:
  /// `word` is an element of a line with these options.
  struct TKeyword {
    TBlock Word;
    uint32_t Options;
  };
  /// A line can begin with each of the keywords; none: with any word.
  void Add(const TLsLine &line, const std::vector<TKeyword> &keywords);
  void Finish();

  /// Calls `use` for the lines with this key that may begin at the word, in their order.
  template <class TUse> void ForEach(uint8_t key, const TWordStart &start, TUse use) const {
    const bool usual = std::has_single_bit(start.Bits[0]);
    if (key == 0 && usual) {
      for (const TEntry &entry : keyless_[static_cast<size_t>(std::countr_zero(start.Bits[0]))])
        if (entry.MayBegin(start)) use(*entry.Line);
      return;
    }
    for (uint32_t i = keyStarts_[key]; i < keyStarts_[key + 1U]; ++i)
      if (entries_[i].MayBegin(start)) use(*entries_[i].Line);
  }

  /// The same for the lines of every key, in no order.
  template <class TUse> void ForEach(const TWordStart &start, TUse use) const {
    for (const TEntry &entry : entries_)
      if (entry.MayBegin(start)) use(*entry.Line);
  }

private:
  struct TEntry {
    std::array<uint32_t, TWordStart::Letters> Bits; // what each letter can be
    const TLsLine *Line;

    bool MayBegin(const TWordStart &start) const {
      return (Bits[0] & start.Bits[0]) && (Bits[1] & start.Bits[1]) && (Bits[2] & start.Bits[2]) &&
             (Bits[3] & start.Bits[3]);
    }
  };
  std::vector<TEntry> entries_; // by key
  std::array<uint32_t, 257> keyStarts_{};
  std::array<std::vector<TEntry>, 32> keyless_; // those without a key again, by each first letter that they can have
};
