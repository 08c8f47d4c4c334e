// The shape of a text, one letter a word: it tells values that machines make from each other, whatever they say.
//
//   d digits           l lower case    t hexadecimal time near the reference   e a line feed
//   h upper-case hex   u upper case    f date near it, or in its month         @ a mail address
//   x lower-case hex   c capitalised   g the same with day and month swapped   w z addresses of the web
//   v digits and upper case            b time in decimal seconds near it       i an IP address
//   m digits and lower case            j its beginning in base 36
//   s other mixtures   a other letters   r random ones
//
// Listed words stand for themselves, listed prefixes as their number, other characters as they are.
#pragma once
#include "engine/blocks/BlockList.h"
#include "engine/scoring/mime/BlockDate.h"

enum TShapeOption : uint8_t {
  soRepeat = 0x01,   // a letter for each byte of a word
  soSplit = 0x02,    // split words that mix digits and letters, tell random ones
  soUrls = 0x04,     // recognise addresses of the web
  soNoSpaces = 0x08, // leave out the spaces between words
  soIps = 0x10,
  soEmails = 0x20,
};

/// `words`: texts with commas between them, "*" at either end matches anything. `prefixes` lose marks at their start.
void AdnFromBlock(TBlock text, std::string_view words, uint8_t options, const TBlockDate *reference,
                  TBlockList *prefixes, std::string &adn);
/// Appends the letters of one word.
void AdnFromWord(std::string &adn, TBlock word, uint8_t options, const TBlockDate *reference);
/// Does it look made up?
bool isBlockRandom(TBlock block);
