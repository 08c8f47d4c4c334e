#include "engine/scoring/words/PhraseIndex.h"
#include "engine/blocks/BlockMatch.h"
#include <algorithm>

namespace {

constexpr uint32_t Any = 0xFFFFFFFF;
constexpr uint32_t DigitBit = 1U << 26, EndBit = 1U << 27, OtherBit = 1U << 28;

constexpr std::array<uint32_t, 256> LetterBits = [] {
  std::array<uint32_t, 256> bits{};
  for (unsigned c = 0; c < 256; ++c) {
    const uint8_t folded = LowerNoAccentTable[static_cast<char>(c)];
    bits[c] = folded >= 'a' && folded <= 'z'   ? 1U << (folded - 'a')
              : folded >= '0' && folded <= '9' ? DigitBit
                                               : OtherBit;
  }
  return bits;
}();

constexpr uint32_t BitOf(char c) { return LetterBits[static_cast<uint8_t>(c)]; }

constexpr std::array<uint32_t, 26> LookAlikeBits = [] {
  std::array<uint32_t, 26> bits{};
  for (size_t letter = 0; letter < bits.size(); ++letter)
    for (unsigned c = 0; c < 256; ++c)
      if (LookAlikeTable[letter].Has(static_cast<char>(c))) bits[letter] |= LetterBits[c];
  return bits;
}();

/// Follows a keyword through the letters of a word, with every way that the comparison (BlockMatchKeyword)
/// has to forgive something. A state is the number of keyword letters dealt with.
class TKeywordStart {
public:
  explicit TKeywordStart(const TPhraseIndex::TKeyword &keyword) : options_(keyword.Options) {
    std::string_view text = keyword.Word.View();
    openEnd_ = text.ends_with('*');
    if (openEnd_) text.remove_suffix(1);
    for (; text.ends_with('&'); text.remove_suffix(1)) options_ |= koFinalS;
    if (text.find('*') != std::string_view::npos) return; // no letter has its place
    for (const char c : text)
      if (c != '\\') letters_ += c;
    free_ = false;
  }

  /// What the next letter of the word can be.
  uint32_t Next() {
    if (free_) return Any;
    uint32_t bits = wordEnded_ ? EndBit : 0, next = 0;
    const auto take = [&](uint32_t letter, size_t to) {
      bits |= letter;
      if (letter) next |= 1U << to;
    };
    for (size_t state = 0; state <= letters_.size() && state < 32; ++state) {
      if (!(states_ >> state & 1)) continue;
      if (state == letters_.size()) {
        bits |= BehindKeyword();
        free_ = true;
      } else if (letters_[state] == '#') {
        free_ = true; // a number of any length
        return Any;
      } else {
        take(At(state), state + 1);
        if (options_ & koSwap) take(At(state + 1) | (state > 0 ? At(state - 1) : 0), state + 1);
        if (options_ & koExtraByte) take(Any, state);
        if (options_ & koMissingByte) take(At(state + 1), state + 2);
        for (size_t before = 0; before < state && (options_ & koDoubledLetter); ++before) take(At(before), state);
        wordEnded_ |= (options_ & koNextWord) && state > 0;
      }
    }
    if (wordEnded_) bits |= EndBit;
    states_ = next;
    return bits;
  }

private:
  uint32_t BehindKeyword() const {
    if (openEnd_ || (options_ & (koDoubledLetter | koFinalLetter))) return Any;
    return EndBit | OtherBit | (options_ & koFinalS ? BitOf('s') : 0);
  }

  uint32_t At(size_t index) const {
    if (index >= letters_.size()) return 0;
    const char c = letters_[index];
    if (c == '~' || c == '#') return Any;
    const uint8_t letter = LowerNoAccentTable[c];
    const bool disguised = (options_ & koLookAlike) && letter >= 'a' && letter <= 'z';
    return BitOf(c) | (disguised ? LookAlikeBits[letter - 'a'] : 0);
  }

  std::string letters_;
  uint32_t options_;
  uint32_t states_ = 1;
  bool openEnd_ = false;
  bool wordEnded_ = false; // the keyword may go on in the next word
  bool free_ = true;       // nothing can be told any more
};

/// Accent marks, bars and dashes are passed over, and so is a small letter among capitals: no letter has its place.
bool IsUnusual(TBlock word) {
  const TBlock start(word.Ptr, std::min<int32_t>(word.Len, TWordStart::Letters));
  return BlockBitCount(start, cbAccentMark | cbPipe | cbDash) > 0 ||
         start.View().find('\xAF') != std::string_view::npos ||
         (word.Len >= 6 && BlockBitCount(word, cbUpper) == word.Len - 1);
}

} // namespace

TWordStart::TWordStart(TBlock word) {
  Bits.fill(Any);
  if (IsUnusual(word)) return;
  for (size_t i = 0; i < Letters; ++i) Bits[i] = static_cast<int32_t>(i) < word.Len ? BitOf(word.Ptr[i]) : EndBit;
}

void TPhraseIndex::Add(const TLsLine &line, const std::vector<TKeyword> &keywords) {
  std::vector<TEntry> starts;
  for (const TKeyword &keyword : keywords) {
    TKeywordStart start(keyword);
    for (uint32_t &bits : starts.emplace_back(TEntry{{}, &line}).Bits) bits = start.Next();
  }
  if (keywords.empty()) starts.emplace_back(TEntry{{}, &line}).Bits.fill(Any);
  /// What those of them can begin with that begin with one of the letters.
  const auto join = [&](uint32_t letters) {
    TEntry entry{{}, &line};
    for (const TEntry &start : starts)
      for (size_t i = 0; i < entry.Bits.size() && (start.Bits[0] & letters); ++i) entry.Bits[i] |= start.Bits[i];
    return entry;
  };
  entries_.push_back(join(Any));
  for (size_t letter = 0; letter < keyless_.size() && line.Key == 0; ++letter)
    if (const TEntry entry = join(1U << letter); entry.Bits[0] != 0) keyless_[letter].push_back(entry);
  ++keyStarts_[line.Key + 1U];
}

void TPhraseIndex::Finish() {
  std::stable_sort(entries_.begin(), entries_.end(),
                   [](const TEntry &a, const TEntry &b) { return a.Line->Key < b.Line->Key; });
  for (size_t key = 1; key < keyStarts_.size(); ++key) keyStarts_[key] += keyStarts_[key - 1];
}
