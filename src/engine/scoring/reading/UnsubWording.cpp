/*
 * Finds the words that lead to a link for leaving a list. BlockFindUnsub compares the words before
 * an address with a dictionary, while GetUnsubText goes by layout alone and keeps short texts
 * before an address.
 */
#include "engine/scoring/reading/UnsubWording.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"

namespace {

constexpr int mostWords = 31;
constexpr int32_t longestLead = 25, shortestLead = 5;

bool IsLead(TBlock line) {
  return line.Len >= 1 && line.Len <= longestLead && (line.Ptr[line.Len - 1] == ':' || line.Ptr[line.Len - 1] == '?');
}

} // namespace

bool BlockFindUnsub(TBlock url, TBlock text, TBlock &found, TBlockList &words, TLsDico *dico) {
  found = TBlock();
  if (!dico) return false;
  if (dico->SectionByName("UnsubWords")) {
    const char *end = text.Ptr + text.Len;
    words.Clear();
    // Words come off the end and go in at the front, so the list stays in reading order. Later
    // matches overwrite earlier ones: the longest wording wins.
    for (int i = 0; i < mostWords; ++i) {
      TBlock word;
      BlockAfterLastBitSet(text, WordSeparators, true, word);
      if (IsEmptyBlock(word)) break;
      words.InsertBlock(0, word, false, false);
      if (dico->MatchListStart("UnsubWords", words, TBlock()))
        found = TBlock(word.Ptr, static_cast<int32_t>(end - word.Ptr));
    }
  }
  // The address alone may decide; then the result is true with `found` empty.
  return IsNotEmptyBlock(found) || dico->MatchRegex("UnsubRule", url);
}

void AddUnsubText(TBlock text, std::vector<std::string> &list) {
  BlockTrim(text);
  if (BlockBeginByStr(text, "ps:")) OffsetBlock(text, 3);
  std::string letters;
  for (char c : text.View())
    if (const char plain = static_cast<char>(AsciiLowerTable[c]); CharClassTable.Has(plain, cbLower | cbDigit))
      letters += plain;
  if (!letters.empty()) list.push_back(std::move(letters));
}

void GetUnsubText(TBlock text, std::vector<std::string> &list) {
  list.clear();
  TBlock line, previous;
  while (IsNotEmptyBlock(text)) {
    BlockNextLine(text, line);
    if (IsEmptyBlock(BlockTrim(line))) continue;
    int32_t at = BlockStrPos(line, "http://");
    if (at < 0) at = BlockStrPos(line, "www.");
    if (at < 0) {
      previous = line;
      continue;
    }
    if (!BlockTestAllBitSet(TBlock(line.Ptr + at, line.Len - at), UrlBytes)) continue;
    // "Unsubscribe here:" counts on the line above or, with the address at 18, on the same line;
    // both give "unsubscribehere".
    if (at == 0 && IsLead(previous)) AddUnsubText(previous, list);
    if (at >= shortestLead && at <= longestLead) AddUnsubText(TBlock(line.Ptr, at), list);
  }
}
