/*
 * Cuts text into words and tells their kinds. GetNextWord skips separators, tries mail address,
 * number, file and web address in that order, and takes anything else up to the next separator; a
 * test that fails leaves the text where it was. ParseBlockWords and ParseLinesWords call it until
 * the text or the room for words runs out. Parts of words written together are appended behind
 * WordSeparatorMark, where CountListWords stops. Money and letters drawn with signs are rewritten
 * in place without changing the length, so blocks that point into the text stay valid.
 */
#include "engine/scoring/reading/ParseWords.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/reading/ByteGroups.h"
#include "engine/scoring/words/WordSplit.h"
#include <algorithm>
#include <array>

namespace {

constexpr int32_t mostWords = 4096, longestMergedWord = 50, longestMoneyLine = 8191;
// Longer runs aren't tried at each of their words again.
constexpr int32_t longestAddress = 320, longestFile = 1024, longestUrl = 512;

constexpr std::string_view urlBegins[] = {"http://", "cid:", "mailto:", "www."};
constexpr std::string_view urlEnds[] = {".com", ".net", ".org", ".fr"};

/// The leading bytes of the classes, `longest` and one at most.
TBlock LeadingRun(TBlock text, uint32_t mask, int32_t longest) {
  if (IsEmptyBlock(text)) return TBlock();
  // The extra byte lets callers tell a run that fits from a longer one, which they refuse instead
  // of cutting it short.
  text.Len = std::min(text.Len, longest + 1);
  return TBlock(text.Ptr, BlockLeftBitCount(text, mask));
}

bool Take(TBlock &text, TBlock &word, TBlock found) {
  word = found;
  OffsetBlock(text, found.Len);
  return true;
}

bool IsAddress(TBlock run) {
  TBlock user, label;
  if (run.Len > longestAddress || BlockCharCount(run, '@') != 1) return false;
  BlockBeforeChar(run, user, '@');
  return BlockBeforeChar(run, label, '.') && IsNotEmptyBlock(user) && IsNotEmptyBlock(label) && IsNotEmptyBlock(run);
}

/// What the words of one line are.
struct TLineCount {
  int Words = 0, Numbers = 0, Urls = 0, Emails = 0, Files = 0, Images = 0, CidImages = 0;

  char Kind() const {
    // Only a line without plain words is named after its contents, and the first sort found in
    // this order wins. Otherwise words and numbers are added up: four words and three numbers make
    // 7 and so "A". A line with nothing in it gives "0".
    if (Words == 0) {
      if (Numbers > 0) return 'N';
      if (Urls > 0) return 'U';
      if (CidImages > 0) return 'E';
      if (Images > 0) return 'I';
      if (Emails > 0) return 'M';
      if (Files > 0) return 'F';
    }
    const int count = Words + Numbers;
    if (count <= 5) return static_cast<char>('0' + count);
    return count < 10 ? 'A' : count < 20 ? 'B' : count < 30 ? 'C' : 'D';
  }
};

void AddWord(TWordKind kind, TBlock word, TBlockList &words, TBlockList *emails) {
  if (kind == wkEmail && emails) emails->AddBlock(word, false, false);
  words.AddBlock(word, false, false);
}

void CountWord(TWordKind kind, TLineCount &count) {
  switch (kind) {
  case wkNone: break;
  case wkWord: ++count.Words; break;
  case wkEmail: ++count.Emails; break;
  case wkUrl: ++count.Urls; break;
  case wkFile: ++count.Files; break;
  case wkNumber: ++count.Numbers; break;
  }
}

/// The marks that stand for pictures in the text of an HTML message are no words.
bool CountImageMark(TBlock word, TLineCount &count) {
  const bool isImage = word.View() == "%IMG%", isCid = word.View() == "%CID%";
  count.Images += isImage;
  count.CidImages += isCid;
  return isImage || isCid;
}

void Overwrite(TBlock target, std::string_view text) {
  // Spaces pad a text that is too short, and one that is too long is cut, so "us$" becomes "$" and
  // two spaces.
  for (int32_t i = 0; i < target.Len; ++i)
    target.Writable()[i] = static_cast<size_t>(i) < text.size() ? text[static_cast<size_t>(i)] : ' ';
}

/// Overwrites what the group matched, wherever the pattern matches in the line.
void OverwriteMatches(TBlock line, std::string_view pattern, int group, std::string_view text) {
  TRegExpr expression = NewRegex(pattern);
  // Match positions count from 1, hence the subtractions. The search goes on behind each match, so
  // a pattern must not match empty text, or the loop would stand still.
  while (IsNotEmptyBlock(line) && expression.ExecInPlace(line)) {
    const int32_t end = expression.MatchPos(0) - 1 + expression.MatchLen(0);
    Overwrite(TBlock(line.Ptr + expression.MatchPos(group) - 1, expression.MatchLen(group)), text);
    OffsetBlock(line, end);
  }
}

/// "US$" becomes "$", amounts of a hundred thousand and more a mark that listed phrases know.
void NormaliseMoney(TBlock line) {
  if (line.Len > longestMoneyLine) return;
  if (BlockContainStr(line, " u")) OverwriteMatches(line, "(?i) (u(s|sd)?[0-9\\$])", 1, "$");
  // Each number that the pattern accepts contains "000", so these cheap tests spare most lines the
  // expression. "250,000" has seven bytes and becomes the six of the mark and a space.
  if (BlockContainStr(line, "000") || BlockContainStr(line, "hundred thousand"))
    OverwriteMatches(line,
                     "[0-9]+[\\.\\,][0-9][0-9]0[\\.\\,]000[\\.\\,]?0?0?|[0-9]{3}[\\.\\,]000[\\.\\,]?0?0?|"
                     "[0-9]+00000[\\.\\,]?0?0?|(?i)hundred thousand",
                     0, " %%0%%");
  for (TBlock rest = line, before; BlockBeforeStr(rest, before, "//ars ", true); OffsetBlock(rest, 2))
    Overwrite(TBlock(rest.Ptr, 2), "||");
}

struct TForgedLetter {
  std::string_view Drawn;
  char Letter;
  bool AmongCapitals; // only at the end, or before what may follow a capital
};
// The first row that fits wins, so the drawn "W" must stand before the "V" with which it begins.
// The first byte of a new row must also be added to `forgedBegins`, or it is never tried.
constexpr TForgedLetter forgedLetters[] = {{"<>", 'X', false},     {":D", 'D', false},  {";D", 'D', false},
                                           {"|-|", 'H', true},     {"|\\|", 'N', true}, {"|_", 'L', true},
                                           {"\\/\\/", 'W', false}, {"\\/", 'V', false}};
constexpr TByteSet forgedBegins("!<:;|\\Vv");
constexpr TForgedLetter doubleV[] = {{"VV", 'W', false}, {"vv", 'w', false}};

bool Drew(const TForgedLetter &forged, std::string_view text) {
  if (!text.starts_with(forged.Drawn)) return false;
  if (!forged.AmongCapitals || text.size() == forged.Drawn.size()) return true;
  return HasClass(text[forged.Drawn.size()], cbBlank | cbUpper | cbDigit | cbDot);
}

/// The letter stands where it is read, the filler takes the other places.
void WriteLetter(const TForgedLetter &forged, char *at) {
  std::fill_n(at, forged.Drawn.size(), ForgedFiller);
  // In ":D" and ";D" the letter already stands in second place and stays there; the others put
  // theirs first, so "|-|" becomes "H" and two fillers.
  at[forged.Drawn[1] == 'D' ? 1 : 0] = forged.Letter;
}

} // namespace

bool CheckWordEmail(TBlock &text, TBlock &word) {
  const TBlock run = LeadingRun(text, AllLetters | cbDigit | cbMailSpecial, longestAddress);
  return IsAddress(run) && Take(text, word, run);
}

bool CheckWordNumber(TBlock &text, TBlock &word) {
  const std::string_view view = text.View();
  const auto isAt = [&](size_t i, uint32_t mask) { return i < view.size() && HasClass(view[i], mask); };
  // A currency sign before a digit is a number word of its own: "$50" gives "$" and, on the next
  // call, "50".
  if (isAt(0, cbCurrency) && isAt(1, cbDigit)) return Take(text, word, TBlock(text.Ptr, 1));
  size_t length = isAt(0, cbSign) ? 1 : 0;
  if (!isAt(length, cbDigit)) return false;
  while (isAt(length, cbDigit | cbDot | cbComma)) ++length;
  // A lone digit that runs on into something else is no number, so "4you" stays one word, while
  // "5%" still gives "5". Longer numbers are cut off regardless: "42nd" gives "42" and then "nd".
  if (length == 1 && length < view.size() && !isAt(1, WordSeparators | cbCurrency) && view[1] != '%') return false;
  return Take(text, word, TBlock(text.Ptr, static_cast<int32_t>(length)));
}

bool CheckWordUrl(TBlock &text, TBlock &word) {
  const bool begins = std::any_of(std::begin(urlBegins), std::end(urlBegins),
                                  [&](std::string_view begin) { return BlockBeginByStr(text, begin); });
  TBlock run = LeadingRun(text, AllLetters | cbDigit | cbUrlSpecial, begins ? text.Len : longestUrl);
  if (!begins && run.Len > longestUrl) return false;
  // The full stop of a sentence must go before the endings are compared, or "example.com." would
  // not be known by its ".com".
  BlockRightTrimBitSet(run, cbDot);
  const bool isUrl = begins || std::any_of(std::begin(urlEnds), std::end(urlEnds),
                                           [&](std::string_view end) { return BlockEndByStr(run, end); });
  return isUrl && IsNotEmptyBlock(run) && Take(text, word, run);
}

bool CheckWordFile(TBlock &text, TBlock &word) {
  if (text.Len < 5 || !HasClass(text.Ptr[0], AllLetters) || text.Ptr[1] != ':') return false;
  TBlock rest(text.Ptr, std::min(text.Len, longestFile + 1)), run;
  BlockBeforeBitSet(rest, cbBlank, false, run);
  // A path ends only at a blank, so it may contain other separators. Without a backslash it needs
  // exactly one dot.
  return run.Len <= longestFile && (BlockChrPos(run, '\\') >= 0 || BlockCharCount(run, '.') == 1) &&
         Take(text, word, run);
}

TWordKind GetNextWord(TBlock &text, TBlock &word) {
  word = TBlock();
  BlockTrimBitSet(text, WordSeparators);
  if (IsEmptyBlock(text)) return wkNone;
  if (CheckWordEmail(text, word)) return wkEmail;
  if (CheckWordNumber(text, word)) return wkNumber;
  if (CheckWordFile(text, word)) return wkFile;
  if (CheckWordUrl(text, word)) {
    if (!BlockBeginByStr(word, "mailto:")) return wkUrl;
    OffsetBlock(word, 7);
    return wkEmail;
  }
  // The trimming above leaves a first byte that is no separator, so this word has at least one
  // byte and callers' loops move on.
  BlockBeforeBitSet(text, WordSeparators, false, word);
  return wkWord;
}

void ParseBlockWords(TBlock block, TBlockList &words, TBlockList *emails) {
  while (IsNotEmptyBlock(block) && words.Count() < mostWords) {
    TBlock word;
    const TWordKind kind = GetNextWord(block, word);
    if (kind != wkNone) AddWord(kind, word, words, emails);
  }
  if (words.Count() < mostWords) ParseMergedWords(words, 1);
}

void ParseLinesWords(const TBlockList &lines, TBlockList &words, TBlockList *emails, std::string &lineKinds) {
  // Lines that the limit on words keeps from being read retain their "?".
  lineKinds.assign(static_cast<size_t>(lines.Count()), '?');
  for (int32_t i = 0; i < lines.Count() && words.Count() < mostWords; ++i) {
    TBlock line = lines[i], word;
    TLineCount count;
    NormaliseMoney(line);
    while (IsNotEmptyBlock(line) && words.Count() < mostWords) {
      const TWordKind kind = GetNextWord(line, word);
      if (kind == wkNone || CountImageMark(word, count)) continue;
      CountWord(kind, count);
      AddWord(kind, word, words, emails);
    }
    lineKinds[static_cast<size_t>(i)] = count.Kind();
  }
  if (words.Count() >= mostWords) return;
  ParseDashWords(words, 0);
  ParseMergedWords(words, 1);
}

void ParseMergedWords(TBlockList &words, int32_t minLen) {
  // Taken before the loop, since the parts are appended to the same list and must not be split
  // again.
  const int32_t count = words.Count();
  for (int32_t i = 0; i < count; ++i) {
    const TBlock word = words[i];
    if (word.Len <= minLen || word.Len > longestMergedWord || word.View().find('.', 1) != std::string_view::npos)
      continue;
    int32_t start = 0, small = 0;
    for (int32_t at = 0; at < word.Len; ++at) {
      // With a `minLen` of 1, "USA" stays whole because no lower-case letter precedes its
      // capitals. "BuyNowCheap" is cut before "N" and "C" and appends the mark, "Buy", "Now" and,
      // after the loop, "Cheap"; the word itself stays in the list.
      const bool cuts = HasClass(word.Ptr[at], cbUpper) && small >= minLen && at > start;
      if (cuts) {
        if (start == 0) words.AddBlock(WordSeparatorMark, false, false);
        words.AddBlock(TBlock(word.Ptr + start, at - start), false, false);
        start = at;
        small = 0;
      }
      small += HasClass(word.Ptr[at], cbLower);
    }
    if (start > 0) words.AddBlock(TBlock(word.Ptr + start, word.Len - start), false, false);
  }
}

int32_t RepeatedLetterScore(TBlock word, int32_t minRun) {
  if (word.Len >= 31) return 0;
  int32_t score = 0;
  for (int32_t start = 0, end = 0; start < word.Len; start = end) {
    const char c = word.Ptr[start];
    while (end < word.Len && word.Ptr[end] == c) ++end;
    // Runs at the end of a word, as in "sooo", don't count, nor do those of "w" and "x". With a
    // `minRun` of 3, "heeello" scores 3 and leaves 7 - 3 = 4 other letters, within the 2 to 7
    // demanded below.
    if (HasClass(c, cbLower) && c != 'w' && c != 'x' && end - start >= minRun && end < word.Len) score += end - start;
  }
  const int32_t rest = word.Len - score;
  return rest >= 2 && rest <= 7 ? score : 0;
}

int32_t CountListWords(const TBlockList &words, int32_t minRun) {
  int32_t count = 0;
  for (TBlock word : words) {
    // What follows the mark are parts of words already seen, which would otherwise be counted
    // twice.
    if (word.View() == WordSeparatorMark.View()) break;
    const bool endsInDigest = word.Len > 8 && BlockTestAllBitSet(TBlock(word.Ptr + word.Len - 8, 8), cbHexa);
    count += !endsInDigest && RepeatedLetterScore(word, minRun) > 0;
  }
  return count;
}

void CheckForgedChars(TBlock block, bool joinDoubleV) {
  const std::string_view text = block.View();
  for (size_t at = 0; at + 1 < text.size(); ++at) {
    const std::string_view rest = text.substr(at);
    if (!forgedBegins.Has(rest[0])) continue;
    // `text` and `block` are the same bytes, so the comparisons below already see the bar. "w!n"
    // becomes "w|n"; a "!" without a letter on both sides stays.
    if (rest[0] == '!' && at > 0 && HasClass(text[at - 1], AllLetters) && HasClass(rest[1], AllLetters))
      block.Writable()[at] = '|';
    const auto drew = [&](const TForgedLetter &forged) { return Drew(forged, rest); };
    const TForgedLetter *forged = std::find_if(std::begin(forgedLetters), std::end(forgedLetters), drew);
    if (forged == std::end(forgedLetters)) {
      forged = joinDoubleV ? std::find_if(std::begin(doubleV), std::end(doubleV), drew) : std::end(doubleV);
      if (forged == std::end(doubleV)) continue;
    }
    WriteLetter(*forged, block.Writable() + at);
    // Together with the step of the loop this passes the whole drawing, so its fillers aren't
    // looked at again.
    at += forged->Drawn.size() - 1;
  }
}

void GetBlockCharAdn(TBlock text, std::string &counts, std::string &presence) {
  constexpr std::string_view digits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  constexpr size_t first = 32, size = 95;
  std::array<size_t, 256> occurrences{};
  for (char c : text.View()) ++occurrences[static_cast<uint8_t>(c)];
  counts.resize(size);
  presence.resize(size);
  for (size_t i = 0; i < size; ++i) {
    // Position i stands for the character 32 + i, so "A" is at 33. Counts use 62 digits: 10 is
    // "A", 36 is "a", and 61 or more stay at "z".
    counts[i] = digits[std::min(occurrences[first + i], digits.size() - 1)];
    presence[i] = occurrences[first + i] > 0 ? 'x' : '0';
  }
}
