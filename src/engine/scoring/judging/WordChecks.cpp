// What the words of a message say: single ones and phrases that the dictionary lists, and groups of lists that add up
// their evidence.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/CapitalWord.h"
#include "engine/scoring/judging/LsMsg.h"
#include "engine/scoring/words/FilterUtil.h"
#include "engine/scoring/words/WordSplit.h"
#include <algorithm>
#include <cstdlib>

namespace {

/// What may stand between the letters of a word that is written "v.i.p".
constexpr std::string_view BetweenLetters = " .,-_*'/\\|+~";
constexpr int32_t BlackWordsStop = 200;
constexpr int DeepestGroup = 8;

} // namespace

// The test for a dictionary here also covers EvalWordGroup and its helpers, which use Dico without
// asking.
bool TlsMsg::CheckWordGroups(std::string_view section) {
  bool fired = false;
  if (!Dico) return fired;
  for (const TLsLine &line : Dico->Lines(section)) {
    const std::string name = Dico->LineStringBlock(&line).Str();
    TWordGroup group;
    if (!EvalWordGroup(name, group, 0)) continue;
    // A group that fires on a clean message starts the score anew, so that earlier points do not
    // weigh against it. Clear would also end the white phase, hence the copy.
    if (SpamState.State == lsClean) {
      const bool white = SpamState.WhitePhase;
      SpamState.Clear();
      SpamState.WhitePhase = white;
    }
    // The cause names the group and the inner groups that added something: "Loans" with the path
    // "Bank" gives "*Loans-Bank".
    AddLine(&line, "*" + name + (group.Path.empty() ? "" : "-" + group.Path));
    fired = true;
  }
  return fired;
}

// Adds the scores of the rule lines that hold. A rule that holds more than once still counts once.
int32_t TlsMsg::SumFiredRules(std::string_view section) {
  int32_t sum = 0;
  TBlock name;
  for (const TLsLine &line : Dico->Lines(section))
    if (EvalRuleLine(line, name) > 0) sum += line.Score;
  return sum;
}

// One match is enough for the score of the section, and further matches add nothing.
int32_t TlsMsg::ScoreGroupWords(const std::string &name, const TBlockList &words, int32_t limit) {
  return CountSectionMatches(name, words, limit, false) > 0 ? Dico->GetSectionScore(name, 2) : 0;
}

/// A group G is described by the sections G-Group, G-GroupRegex and the groups in G, one of which must have found
/// something before G-Words, G-SubjectWords, G-AliasWords and G-Regex count too.
bool TlsMsg::EvalWordGroup(std::string name, TWordGroup &group, int depth) {
  constexpr int32_t mostWords = 150;
  // A leading "+" passes 0 as the word limit instead of 150. It is not part of the name and must
  // go before the section names are built.
  const bool plain = name.starts_with('+');
  if (plain) name.erase(0, 1);
  const int32_t limit = plain ? 0 : mostWords;
  // The depth limit also ends groups that contain each other. A rule "No-G-Regex" that holds
  // switches off the group G.
  if (depth > DeepestGroup || Holds("No-" + name + "-Regex")) return false;

  for (const TBlockList *words : {&BodyWords, &SubjectWords, &NameWords})
    group.Total += ScoreGroupWords(name + "-Group", *words, limit);
  group.Total += SumFiredRules(name + "-GroupRegex");
  const TLsSection *nested = Dico->SectionByName(name);
  if (nested && nested->Kind == TSectionKind::Sections) {
    int32_t sum = 0;
    for (const TLsLine &line : Dico->Lines(nested)) {
      std::string inner = Dico->LineStringBlock(&line).Str();
      const bool innerPlain = inner.starts_with('+');
      if (innerPlain) inner.erase(0, 1);
      // The inner group starts with the total of the outer one, so evidence found outside opens
      // its word lists too. With 40 outside and 30 found inside, part ends at 70 and added is 30.
      TWordGroup part{group.Total, group.Path};
      // The result is ignored: an inner group below the threshold still adds its points. Its
      // sections carry the full path, such as "Loans\Bank-Words", and a "+" is handed down to it.
      EvalWordGroup((plain || innerPlain ? "+" : "") + name + "\\" + inner, part, depth + 1);
      const int32_t added = part.Total - group.Total;
      if (added != 0) group.Path = group.Path.empty() ? inner : inner + "-" + group.Path;
      sum += added;
    }
    // Added only after the loop, so that each inner group starts from the same total and their
    // order does not change the points.
    group.Total += sum;
  }
  if (group.Total <= 0) return false;

  group.Total += ScoreGroupWords(name + "-Words", BodyWords, limit);
  const auto addWords = [&](const std::string &own, const TBlockList &words) {
    // Without a list of its own, the subject or the sender's name is matched against "-Words" at
    // double weight: a section score of 30 counts 60.
    group.Total +=
        Dico->SectionByName(own) ? ScoreGroupWords(own, words, 0) : 2 * ScoreGroupWords(name + "-Words", words, 0);
  };
  addWords(name + "-SubjectWords", SubjectWords);
  addWords(name + "-AliasWords", NameWords);
  group.Total += SumFiredRules(name + "-Regex");
  return group.Total >= SpamThreshold;
}

void TlsMsg::CheckBlackWords() {
  // The number is passed to MatchSectionScore along with the words. The same section may appear
  // twice, once for each source of words.
  const std::pair<std::string_view, std::pair<const TBlockList *, int32_t>> subjectAndName[] = {
      {"Blackwords", {&SubjectWords, 20}}, {"BlackSubjectWords", {&SubjectWords, 0}}, {"Blackwords", {&NameWords, 0}}};
  // Asked again before each further step, so that a message that is already over the limit is
  // spared the longer searches.
  if (IsOver(BlackWordsStop)) return;
  CheckAltBlackWords();
  for (const auto &[section, words] : subjectAndName) {
    if (IsOver(BlackWordsStop)) return;
    MatchSectionScore(section, *words.first, words.second, false, "=&%s");
  }
  if (IsOver(BlackWordsStop)) return;
  MatchSectionScore("Blackwords", BodyWords, 0, false, "=%s");
  if (!IsOver(BlackWordsStop)) CheckHardWords();
}

void TlsMsg::CheckAltBlackWords() {
  if (HtmlContext.AltTexts.Count() == 0) return;
  TBlockList words;
  // The words of all texts are gathered first and matched in one go, after ParseDashWords has
  // worked on the whole list.
  for (TBlock text : HtmlContext.AltTexts) BlockToWords(text, words);
  ParseDashWords(words);
  MatchSectionScore("Blackwords", words, 0, false, "=:%s");
}

void TlsMsg::CheckHardWords() {
  if (Mime.Unicode || !Dico) return;
  constexpr int32_t mostLines = 3;
  // Evidence from at most three lines is summed, and a rule "No-SadWords" that holds keeps it from
  // counting.
  const int32_t sad = SumSadWords(BodyWords, mostLines);
  if (sad != 0 && !Holds("No-SadWords")) SpamState.AddScore(sad, "Sad words");
  TBlock word;
  if (FindHardWord(word)) SpamState.AddScore(200, "$Hard word " + word.Str());
}

bool TlsMsg::FindHardWord(TBlock &word) {
  constexpr int32_t mostWords = 50;
  for (int32_t i = 0; i < std::min(BodyWords.Count(), mostWords); ++i) {
    word = BodyWords[i];
    // Cuts the word back to its last capital, so that small letters at the end do not count as
    // hidden ones inside.
    BlockRightTrimBitClear(word, cbUpper);
    const int32_t lower = BlockBitCount(word, cbLower);
    // Looks for a word in capitals with a few small letters strewn in: "CREDxIT" has six capitals
    // and one small letter and is looked up by its capitals. On success word keeps the find for
    // the caller's message.
    if (word.Len > 4 && BlockBitCount(word, cbUpper) >= 5 && lower >= 1 && lower <= 3 &&
        Dico->MatchWordLines("HardWords", CapitalsOf(word)))
      return true;
  }
  return false;
}

/// Is the word there in short pieces, without too many others between them?
bool TlsMsg::IsSpelledByPieces(TBlock word, const TBlockList &words) const {
  constexpr int32_t mostWords = 101, longestStart = 4, longestPiece = 7;
  int32_t used = 0, passed = 0;
  // Each fitting piece is cut off the front of word until nothing is left. For "mortgage" the
  // words "mort", "xx", "gage" give used 2 and passed 1. The first piece may have 4 letters at
  // most, so a longer word written whole does not count.
  for (int32_t i = 0; i < std::min(words.Count(), mostWords); ++i) {
    const TBlock piece = words[i];
    if (piece.Len >= 1 && piece.Len <= (used > 0 ? longestPiece : longestStart) && BlockBegin(word, piece)) {
      OffsetBlock(word, piece.Len);
      ++used;
      // The division drops the remainder: with two pieces, nine other words give 4 and pass, ten
      // give 5 and fail.
      if (IsEmptyBlock(word)) return passed / used < 5;
    } else if (used > 0) {
      ++passed;
    }
  }
  return false;
}

int32_t TlsMsg::SumSadWords(const TBlockList &words, int32_t mostLines) {
  int32_t sum = 0;
  const TKeywordBase *base = Dico->Base().get();
  for (const TLsLine &line : Dico->Lines("SadWords")) {
    bool spelled = false;
    for (const TLsTerm &term : base->Terms(line))
      for (const TLsGroup &group : base->Groups(term))
        for (const TLsElement &element : base->Elements(group))
          spelled = spelled || IsSpelledByPieces(base->String(element.Offset, element.Length), words);
    // One spelled element is enough for the line, and only lines that count use up mostLines.
    if (!spelled) continue;
    sum += line.Score;
    if (--mostLines == 0) break;
  }
  return sum;
}

void TlsMsg::CheckTipsWords() {
  MatchSectionScore("TipsWords", SubjectWords, 0, true, "=&!%s");
  MatchSectionScore("TipsWords", BodyWords, 0, true, "=!%s");
  MatchSectionScore("TipsWords", NameWords, 0, true, "=&!%s");
  if (!Dico) return;
  SpamState.AddScore(MatchPhrasesWithoutChars("PhrasesWithoutChars", BodyText), "Forged phrase");
  SpamState.AddScore(SumWordsWithoutChars("WordsWithoutChars", BodyText), "Forged words");
}

/// The score of the first phrase found; "^" wants it at the start.
int32_t TlsMsg::MatchPhrasesWithoutChars(std::string_view section, TBlock text) {
  for (const TLsLine &line : Dico->Lines(section)) {
    TBlock phrase = Dico->LineStringBlock(&line);
    // An empty line ends the list, since there would be no first character to test for "^".
    if (IsEmptyBlock(phrase)) break;
    const bool atStart = *phrase.Ptr == '^';
    if (atStart) OffsetBlock(phrase, 1);
    if (atStart ? BlockBeginBySpacedWord(text, phrase, BetweenLetters)
                : BlockContainSpacedWord(text, phrase, BetweenLetters))
      return line.Score;
  }
  return 0;
}

// Unlike the phrases, every word found adds its score.
int32_t TlsMsg::SumWordsWithoutChars(std::string_view section, TBlock text) {
  int32_t sum = 0;
  for (const TLsLine &line : Dico->Lines(section))
    if (BlockContainSpacedWord(text, Dico->LineStringBlock(&line), BetweenLetters)) sum += line.Score;
  return sum;
}

/// One linked picture with nonsense beside it.
void TlsMsg::CheckMsgByNature() {
  if (!Mime.HtmlPart) return;
  constexpr int32_t shortMessage = 10000, mostTrigrams = 50;
  if (HtmlContext.LinkedImages >= 1 && HtmlContext.CidImages == 0 && GetMsgSize() < shortMessage) {
    int32_t sum = 0;
    for (TBlock word : BodyWords) {
      // Host names and addresses are full of odd letter sequences without being nonsense.
      if (BlockChrPos(word, '.') >= 0 || BlockChrPos(word, '@') >= 0) continue;
      if (BlockContainStr(word, "card") || BlockContainStr(word, "birthday") ||
          BlockContainStr(word, "DomainKey-Signature")) {
        // A greeting card or a quoted signature explains the odd strings, so the whole sum is
        // dropped and not just this word.
        sum = 0;
        break;
      }
      const int32_t odd = CountOddTrigrams(word);
      if (odd > 2) sum += odd;
    }
    // A sum of 9 adds nothing, 10 adds 100, and from 50 on the score stays at 500.
    AddScoreIf(sum > 9, 10 * std::min(sum, mostTrigrams), "bad strings");
  }
  AddScoreIf(BlockCompareStr(HtmlTextBlock, "."), 200, "$DotOnly");
}

void TlsMsg::CheckRegex() {
  CheckRuleSection("=SpamRegex", !NoEarlyLimits);
  CheckRuleSection("=UceRegex", !NoEarlyLimits);
  ScoreCountedRegex("RegexCount");
}

/// Lines "section=number": the rules of the section that hold must reach the number together.
void TlsMsg::ScoreCountedRegex(std::string_view section) {
  if (!Dico) return;
  for (const TLsLine &line : Dico->Lines(section)) {
    TBlock number = Dico->LineStringBlock(&line), name;
    // Splits "Loans=30" into the name and the number that remains. If two rules of "Loans" hold
    // with 20 and 15, their 35 reach the 30 and the line counts. A number of 0 or less switches
    // the line off.
    BlockBeforeChar(number, name, '=');
    BlockTrim(name);
    const int32_t needed = BlockToInt(number, 0);
    if (needed > 0 && SumRuleHits(name.View()) >= needed) AddLine(&line, name.View());
  }
}

int32_t TlsMsg::SumRuleHits(std::string_view section) { return SumFiredRules(section); }
