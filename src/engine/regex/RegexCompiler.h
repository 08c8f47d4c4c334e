// Turns the text of a pattern into a RegexProgram.
//
// The dialect works on bytes: literals and escapes, ".", classes, "^" and "$", groups, "(?:", "|", "?", "*",
// "+" and "{m,n}" with lazy forms, "\1" to "\9", "(?i)" and "(?-i)". A switch of case holds to the next switch
// or the pattern's end, whatever groups stand between.
#pragma once
#include <cstdint>
#include <string_view>

#include "engine/regex/RegexProgram.h"

/// Callers and stored logs know the numbers.
enum class RegexError : uint32_t {
  None = 0,
  NoMatch = 1,
  NothingToRepeat = 2,
  BadRange = 3,
  BadEscape = 4,
  BadBackReference = 5,
  MissingBrace = 6,
  MissingParenthesis = 7,
  MissingBracket = 8,
  BadInterval = 9,
  NoMemory = 10, // the pattern's program would be unreasonably large
  Unspecific = 11,
  BadClosingParenthesis = 12,
  ForbiddenCharacter = 13,
};

/// Fills a new program from the pattern, which ends at its first zero byte. After an error the program holds
/// the nodes made so far, for the error's text, and can't be matched with.
RegexError RegexCompile(RegexProgram &program, std::string_view pattern, bool ignoreCase = false);

/// "message apres pattern <-", the pattern written from the program's nodes; at most maxLength bytes.
std::string RegexErrorText(RegexError code, const RegexProgram &program, size_t maxLength = 100);
