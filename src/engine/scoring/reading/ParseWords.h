// Cuts text into words, addresses, numbers and files, tells what each line is made of, and reads letters that
// are drawn with punctuation.
#pragma once
#include "engine/blocks/BlockList.h"
#include <string>
#include <vector>

enum TWordKind : uint8_t {
  wkNone,
  wkWord,
  wkEmail,
  wkUrl,
  wkFile,
  wkNumber,
};

/// Cuts the next word off a text.
TWordKind GetNextWord(TBlock &text, TBlock &word);

// What begins at the start of the text? On success it is cut off.

bool CheckWordEmail(TBlock &text, TBlock &word);
bool CheckWordNumber(TBlock &text, TBlock &word);
bool CheckWordUrl(TBlock &text, TBlock &word);
bool CheckWordFile(TBlock &text, TBlock &word);

/// Adds the words of a text, then the parts of merged ones. A list of words takes no more than 4,096 from texts.
void ParseBlockWords(TBlock block, TBlockList &words, TBlockList *emails);
/// The same for lines, which lose their money amounts. `lineKinds` gets a character for each line:
///   N, U, E, I, M, F   only numbers, addresses of the web, attached pictures, pictures, mail addresses, files
///   0 to 5, A to D     words: up to 5, from 6, 10, 20, 30 on
///   ?                  not read, for there were too many words before
void ParseLinesWords(const TBlockList &lines, TBlockList &words, TBlockList *emails, std::string &lineKinds);
/// Adds the parts of words such as "BuyNowCheap", each with at least `minLen` small letters but the last.
void ParseMergedWords(TBlockList &words, int32_t minLen);

/// How many words hold a letter that is repeated at least `minRun` times, "freeeeed".
int32_t CountListWords(const TBlockList &words, int32_t minRun);
/// The sum of the repetitions in such a word, 0 for others.
int32_t RepeatedLetterScore(TBlock word, int32_t minRun);

/// Stands behind a letter that several characters were read as.
inline constexpr char ForgedFiller = '\xAF';
/// Reads "|-|OT" as "HOT", in place. `joinDoubleV` also reads "VV" as "W".
void CheckForgedChars(TBlock block, bool joinDoubleV = false);

/// A character for each of the 95 printable ones: how often it occurs in the text (0-9, A-Z, a-z), and whether ("0", "x").
void GetBlockCharAdn(TBlock text, std::string &counts, std::string &presence);
