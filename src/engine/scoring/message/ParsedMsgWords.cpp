// The words of a message, and which of them the sender takes from his own name.
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/message/ParsedMsg.h"
#include "engine/scoring/reading/ParseWords.h"
#include "engine/scoring/words/WordSplit.h"
#include <algorithm>

namespace {

// Splits a message's subject, body and sender name into word lists, after the forged character
// check and the guilty word score have been taken from the text. From these lists it works out
// which parts of the sender's name or domain turn up again in his address, the subject or the
// body, and collects them in SenderList. ParseWords sets the order: the sender step compares lists
// that must be filled by then, and the remembered rule values are dropped last, when the lists are
// final.
constexpr int32_t MostBodyWords = 1'024;
constexpr int32_t MostNameWords = 100;

bool EndsRun(TBlock word) { return BlockBeginByStr(word, "/"); }

/// How many words from `start` on stand in the text.
int32_t RunInText(const TBlockList &words, int32_t start, TBlock text) {
  // Each word only has to occur somewhere in the text, in any order: "John Smith" gives 2 for the
  // text "smithjohn". A word that begins with "/" ends the run, and an empty text gives 0.
  int32_t end = start;
  while (end < words.Count() && !EndsRun(words[end]) && IsNotEmptyBlock(text) && BlockContain(text, words[end])) ++end;
  return end - start;
}

/// How many words from `start` on follow each other in the other list too.
int32_t RunInWords(const TBlockList &words, int32_t start, const TBlockList &others) {
  int32_t longest = 0;
  // Each place in the other list is tried as a beginning and the longest run wins, so the cost
  // grows with the length of that list.
  for (int32_t at = 0; at < others.Count(); ++at) {
    int32_t length = 0;
    while (start + length < words.Count() && at + length < others.Count() && !EndsRun(words[start + length]) &&
           BlockCompare(words[start + length], others[at + length]))
      ++length;
    longest = std::max(longest, length);
  }
  return longest;
}

} // namespace

void TParsedMsg::ParseWords() {
  GuiltyScore = CheckGuiltyWords();
  SubjectWords.Clear();
  BodyWords.Clear();
  NameWords.Clear();
  ParseBlockWords(Subject, SubjectWords, nullptr);
  ParseLinesWords(BodyLines, BodyWords, &EmailList, LineWords);
  ParseBlockWords(FromBox.Name, NameWords, nullptr);
  BuildLinesAdn();
  EmailList.Deduplicate();
  // With 1500 words, 477 go from index 512 on, which leaves the first 512 and the last 511. The
  // list thus ends below the limit, which bounds the searches in AddSenderWords.
  if (BodyWords.Count() >= MostBodyWords) // beginning and end tell most
    BodyWords.Delete(MostBodyWords / 2, BodyWords.Count() - MostBodyWords + 1);
  AddSenderWords();
  ForgetRuleValues();
}

/// Where a line holds words, the letter that the dictionary gives it.
void TParsedMsg::BuildLinesAdn() {
  constexpr std::string_view wordLines = "123456789ABCD";
  LinesAdn = LineWords;
  // The two lengths may differ, so only lines that have both a letter and a text are visited.
  const auto count = std::min(LinesAdn.size(), static_cast<size_t>(BodyLines.Count()));
  for (size_t i = 0; i < count; ++i) {
    TBlock line = BodyLines[static_cast<int32_t>(i)];
    if (wordLines.find(LinesAdn[i]) != std::string_view::npos)
      LinesAdn[i] = NamedLetter("AdnLines", BlockTrim(line), '#');
  }
}

int32_t TParsedMsg::CheckGuiltyWords() {
  constexpr std::string_view section = "GuiltyWords";
  constexpr int32_t mostWords = 200;
  CheckForgedChars(Subject, Mime.Profile.JoinDoubleV);
  CheckForgedChars(BodyText, Mime.Profile.JoinDoubleV);
  if (!Dico) return 0;
  // Counts of an earlier search would otherwise add to this message's score.
  Dico->ClearMatchCount(section);
  TBlock subject = Subject;
  if (BlockBeginByStr(subject, "re:") || BlockBeginByStr(subject, "tr:")) OffsetBlock(subject, 3);
  if (!SubjectCharset.CheckZone(tzForeign)) Dico->BrokenSearch(subject, section, 0);
  // A body without a known charset is searched too; only one known to be foreign is left out.
  if (!BodyCharset || !BodyCharset->CheckZone(tzForeign)) Dico->BrokenSearch(BodyText, section, mostWords);
  return Dico->GetSectionScore(section, 1);
}

void TParsedMsg::AddSenderWords() {
  SenderList.Clear();
  TBlock domainName, user, address = FromBox.Address;
  BlockBeforeLastChar(FromBox.Domain, '.', false, domainName);
  BlockBeforeChar(address, user, '@');
  // The limit holds for where a run begins, not for where it ends.
  for (int32_t i = 0; i < std::min(NameWords.Count(), MostNameWords) && !EndsRun(NameWords[i]);) {
    const int32_t run = std::max({RunInText(NameWords, i, domainName), RunInText(NameWords, i, user),
                                  RunInWords(NameWords, i, SubjectWords), RunInWords(NameWords, i, BodyWords)});
    if (run > 0) AddSenderText(NameWords[i], NameWords[i + run - 1]);
    // A run is taken whole: one of 2 words at index 0 continues at 2. A word found nowhere still
    // moves the loop on by 1.
    i += std::max(run, 1);
  }
  if (IsEmptyBlock(FromBox.Domain)) return;
  if (NameWords.Exists(FromBox.Domain) || SubjectWords.Exists(FromBox.Domain))
    SenderList.AddUniqueBlock(FromBox.Domain, false, false);
  else if (SubjectWords.Exists(domainName) || BodyWords.Exists(domainName))
    SenderList.AddUniqueBlock(domainName, false, false);
}

/// A short text that is a small part of the name tells nothing.
void TParsedMsg::AddSenderText(TBlock firstWord, TBlock lastWord) {
  constexpr int32_t shortText = 10;
  // The text reaches from the first word to the end of the last with all that stands between, so
  // both must point into the same buffer.
  const TBlock text(firstWord.Ptr, static_cast<int32_t>(lastWord.Ptr + lastWord.Len - firstWord.Ptr));
  // Up to 30% counts as small: 6 characters are dropped from a name of 20 (60 >= 60) but kept from
  // one of 19 (57 < 60).
  if (text.Len < shortText && FromBox.Name.Len * 3 >= text.Len * 10) return;
  SenderList.AddUniqueBlock(text, false, false);
}
