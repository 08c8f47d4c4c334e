#include "engine/scoring/reading/EmailShape.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"

namespace {

constexpr uint32_t shapeBytes = SmallLetters | cbUpper | cbDigit;
// Other marks, such as "-" and "_", still part words but leave no trace in the signature.
constexpr TByteSet keptMarks(" ,;.:!?\"&=<>(){}[]/\\+*~@#");
constexpr int32_t mostSeenWords = 64;

class TEmailShape {
public:
  TEmailShape(const TLsDico *dico, std::string &signature) : dico_(dico), signature_(signature) {
    seen_.MaxCount = mostSeenWords;
  }

  void Add(TBlock text) {
    while (IsNotEmptyBlock(text)) {
      TBlock marks, word;
      BlockBeforeBitSet(text, shapeBytes, false, marks);
      for (char c : marks.View())
        if (keptMarks.Has(c)) signature_ += c;
      BlockBeforeBitClear(text, shapeBytes, word);
      AddWord(word, text);
    }
  }

private:
  void AddWord(TBlock word, TBlock rest) {
    std::string tail;
    for (int32_t i = 0; i < seen_.Count() && IsNotEmptyBlock(word); ++i) {
      const TBlock seen = seen_[i];
      if (BlockBegin(word, seen)) {
        signature_ += Repetition(TBlock(word.Ptr, seen.Len), i);
        OffsetBlock(word, seen.Len);
      }
      if (IsNotEmptyBlock(word) && BlockEndBy(word, seen)) {
        word.Len -= seen.Len;
        // Each later cut lies further inside the word, so it is put before the earlier ones. The
        // tail is written last, behind what remains in the middle.
        tail = Repetition(TBlock(word.Ptr + word.Len, seen.Len), i) + tail;
      }
    }
    // Only what is left after the cuts is remembered, and a single letter is not: it would turn up
    // at the ends of too many words.
    if (word.Len > 1) seen_.AddBlock(word, false, true);
    const bool endsAddress = IsEmptyBlock(rest) || *rest.Ptr == '>' || *rest.Ptr == ' ';
    const bool isEnding = signature_.ends_with('.') && endsAddress && IsListed("TLD", word);
    if (isEnding || (IsNotEmptyBlock(rest) && *rest.Ptr == '@' && IsListed("AdnEmailUsers", word))) AddLower(word);
    else AddRuns(word);
    signature_ += tail;
  }

  std::string Repetition(TBlock word, int32_t index) const {
    // A repeat wholly in small letters is "w" even when it is equal; "W" needs something else in
    // it, such as a capital or a digit.
    const bool isExact = word.View() == seen_[index].View() && !BlockTestAllBitSet(word, SmallLetters);
    return (isExact ? "W" : "w") + std::to_string(index);
  }

  bool IsListed(std::string_view section, TBlock word) const {
    return dico_ && IsNotEmptyBlock(word) && dico_->HashFind(section, word);
  }

  void AddLower(TBlock word) {
    for (char c : word.View()) signature_ += static_cast<char>(c >= 'A' && c <= 'Z' ? c + 32 : c);
  }

  void AddRuns(TBlock word) {
    constexpr struct {
      uint32_t First, All;
      std::string_view Letters;
    } kinds[] = {{cbDigit, cbDigit, "ndD"}, {cbUpper, cbUpper, "muU"}, {cbLower, SmallLetters, "clL"}};
    while (IsNotEmptyBlock(word)) {
      TBlock run;
      for (const auto &kind : kinds)
        if (IsEmptyBlock(run) && CharClassTable.Has(*word.Ptr, kind.First)) {
          BlockBeforeBitClear(word, kind.All, run);
          // Lengths from three on share the last letter: "2024" gives "D", "ab" gives "l".
          signature_ += kind.Letters[static_cast<size_t>(std::min(run.Len, 3) - 1)];
          break;
        }
      // No kind begins with this byte, for example an accented small letter. It is dropped, or the
      // loop would never end.
      if (IsEmptyBlock(run)) OffsetBlock(word, 1);
    }
  }

  const TLsDico *dico_;
  std::string &signature_;
  TBlockList seen_;
};

} // namespace

void GetEmailRegex(TBlock text, const TLsDico *dico, std::string &signature) {
  signature.clear();
  // The space is a kept mark, so blanks around the text would otherwise enter the signature.
  TEmailShape(dico, signature).Add(BlockTrim(text));
}
