// Spam that hides from statistical filters carries long runs of ordinary words in small letters, which say nothing.
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/LsMsg.h"
#include <algorithm>

namespace {

constexpr int32_t PointsPerWord = 10, MostPoints = 200, MostTextPoints = 300;

/// Runs of at least `shortestRun` words of one case; the number of words in them.
int32_t CountWordRuns(TBlock text, int32_t shortestWord, int32_t shortestRun, int32_t longestWord) {
  int32_t run = 0, total = 0;
  const auto close = [&] {
    // A run counts with all its words once it is long enough: with a shortest run of 6, runs of 7
    // and 4 words give 7.
    if (run >= shortestRun) total += run;
    run = 0;
  };
  TBlock word;
  while (BlockFirstAtom(text, word, cbBlank | cbDot | cbNbsp), IsNotEmptyBlock(word)) {
    const bool oneCase = BlockTestAllBitSet(word, cbLower | cbEqual) || BlockTestAllBitSet(word, cbUpper);
    if (oneCase && word.Len >= shortestWord && word.Len <= longestWord) ++run;
    else close();
  }
  close();
  return total;
}

/// The runs of filler words in a text. Only a line's runs that end inside it count, and those of the last line.
class TFillerRuns {
public:
  void StartLine() { single_ = medium_ = long_ = 0; }
  void AddWord(TBlock word, bool spaceFollows) {
    // Once a word isn't followed by a space, the line can no longer count as a row of fillers
    // alone.
    single_ = spaceFollows && single_ != Dead ? single_ + 1 : Dead;
    // Long words count in both runs. The long run is closed before the medium one grows, so a word
    // of five or six letters that ends it begins a new medium run at 1 if the long one counted.
    if (word.Len > 6) ++long_;
    else CloseLong();
    if (word.Len > 4) ++medium_;
    else CloseMedium();
  }
  void Break() {
    single_ = Dead;
    Close();
  }
  void EndLine() {
    // Only the part above 8 counts: 16 words give 8. Dead is -1 and so never passes.
    if (single_ >= 16) Lines += single_ - 8;
    single_ = 0;
  }
  void Close() {
    // The long run goes first because it clears medium_. Eight words of seven letters then give
    // Long 3 and Medium 0; the other way round they would give 3 twice.
    CloseLong();
    CloseMedium();
  }

  int32_t Lines = 0, Medium = 0, Long = 0;
  int32_t Total() const { return Lines + Medium + Long; }

private:
  static constexpr int32_t Dead = -1, ShortestRun = 6;
  void CloseMedium() {
    if (medium_ >= ShortestRun) Medium += medium_ - (ShortestRun - 1);
    medium_ = 0;
  }
  void CloseLong() {
    if (long_ >= ShortestRun) {
      Long += long_ - (ShortestRun - 1);
      medium_ = 0; // they count once
    }
    long_ = 0;
  }

  int32_t single_ = 0, medium_ = 0, long_ = 0;
};

/// "lskdjfkwjesdkfjwaaaaa": one long row of small letters, filled up at its end.
bool IsLetterRow(TBlock line) {
  if (line.Len <= 40 || !BlockTestAllBitSet(line, cbLower | cbQuote)) return false;
  // Repeats of the last letter go first, so a row of one single letter leaves nothing and fails
  // the test below.
  BlockRightTrimChars(line, std::string(1, line.Ptr[line.Len - 1]));
  return BlockCountChars(line) > 5;
}

/// "house, garden . window, tree . ": words strung together, a period after each comma.
bool IsCommaChain(TBlock line) {
  constexpr uint32_t between = cbComma | cbDot | cbBlank;
  if (!BlockTestAllBitSet(line, cbLower | cbQuote | between)) return false;
  int32_t words = 0, commas = 0, periods = 0;
  while (IsNotEmptyBlock(line)) {
    TBlock word;
    BlockBeforeBitSet(line, between, true, word);
    if (IsEmptyBlock(word)) break;
    ++words;
    if (line.View().starts_with(", ")) ++commas;
    if (line.View().starts_with(" . ") || line.View() == " .") {
      // Each period must follow exactly one new comma, so a second period without a comma before
      // it ends the test.
      if (++periods != commas) return false;
    }
  }
  return words >= 10 && commas >= 2 && periods == commas;
}

} // namespace

void TlsMsg::CheckAntiBayesRule() {
  textAntiBayes_ = CheckAntiBayes();
  subjectAntiBayes_ = CheckSubjectAntiBayes();
  CheckInvisibleAntiBayes();
}

bool TlsMsg::CheckAntiBayes() {
  // A hit here has added its points already, so the runs aren't counted and AntiBayesCount isn't
  // set.
  if (CheckAntiBayesLines()) return true;
  constexpr int32_t mostFillers = 200, fewWords = 3;
  TFillerRuns runs;
  int32_t fillers = 0;
  TBlock text = BodyText;
  while (IsNotEmptyBlock(text) && fillers <= mostFillers) {
    TBlock line, word;
    BlockFirstLine(text, line);
    runs.StartLine();
    while (IsNotEmptyBlock(line) && fillers <= mostFillers) {
      const char end = BlockFirstAtom(line, word, cbBlank | cbDot | cbNbsp);
      if (IsEmptyBlock(word)) break;
      if (word.Len >= 3 && word.Len <= 20 && BlockTestAllBitSet(word, cbLower | cbEqual)) {
        runs.AddWord(word, end == ' ' || IsEmptyBlock(line));
        ++fillers;
      } else {
        runs.Break();
      }
    }
    runs.EndLine();
  }
  runs.Close();
  AntiBayesCount = runs.Total();
  return AddScoreIf(AntiBayesCount > fewWords, std::min(AntiBayesCount * PointsPerWord, MostTextPoints),
                    "$ANTIBAYES-" + std::to_string(runs.Lines) + "-" + std::to_string(runs.Medium) + "-" +
                        std::to_string(runs.Long));
}

bool TlsMsg::CheckAntiBayesLines() {
  constexpr int32_t mostLines = 10;
  // Goes through the last ten lines from the bottom, or all if there are fewer, and stops at the
  // first hit, so the points are given once.
  for (int32_t i = BodyLines.Count() - 1; i >= std::max(0, BodyLines.Count() - mostLines); --i)
    if (IsLetterRow(BodyLines[i]) || IsCommaChain(BodyLines[i])) {
      SpamState.AddScore(MostTextPoints, "$ANTIBAYES-2");
      return true;
    }
  return false;
}

bool TlsMsg::CheckSubjectAntiBayes() {
  constexpr int32_t longRun = 10;
  SubjectAntiBayesCount = 0;
  int32_t run = 0;
  const auto close = [&] {
    if (run >= longRun) SubjectAntiBayesCount += run;
    run = 0;
  };
  TBlock rest = Subject, word;
  while (BlockFirstAtom(rest, word, cbBlank), IsNotEmptyBlock(word)) {
    const bool oneCase = BlockTestAllBitSet(word, cbLower | cbEqual) || BlockTestAllBitSet(word, cbUpper | cbEqual);
    if (oneCase && word.Len >= 4 && word.Len <= 19) ++run;
    else close();
  }
  close();
  // The count is 0 or at least 10, since shorter runs add nothing, so a hit gives from 100 to 200
  // points.
  return AddScoreIf(SubjectAntiBayesCount >= longRun, std::min(SubjectAntiBayesCount * PointsPerWord, MostPoints),
                    "$SUBJECT ANTIBAYES");
}

bool TlsMsg::CheckInvisibleAntiBayes() {
  int32_t words = 0;
  // Six hidden words in a row are enough here, while comments need ten; six give 60 points.
  for (TBlock text : HtmlContext.InvisibleTexts) words += CountWordRuns(text, 5, 6, 20);
  return AddScoreIf(words > 0, std::min(words * PointsPerWord, MostPoints), "$INVISIBLE ANTIBAYES");
}

void TlsMsg::CheckCommentAntiBayes() {
  constexpr std::string_view section = "HtmlComments";
  // Cleared once before the loop, so that the matches of all comments of this message count
  // together.
  if (Dico) Dico->ClearMatchCount(section);
  int32_t words = 0;
  for (TBlock comment : HtmlContext.Comments) {
    if (Dico) Dico->CompareStringAll(section, comment, false);
    words += CountWordRuns(comment, 5, 10, 20);
  }
  ScoreSectionLines(section, 0, "");
  AddScoreIf(words > 0, std::min(words * PointsPerWord, MostPoints), "Antibayes Comment");
}
