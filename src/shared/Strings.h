// The small change of text handling: searching without letter case, replacing, splitting, trimming, testing.
// Positions count bytes from 0 and npos means "not found", as with std::string, whose own find and rfind do
// the rest. Whatever takes a set of characters takes it as a text that holds them.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Searching and comparing without letter case; accents count

bool EqualNoCase(std::string_view a, std::string_view b);
bool BeginsNoCase(std::string_view text, std::string_view beginning);
/// The first occurrence that begins at or behind `from` and ends before `to`.
size_t PosFromNoCase(std::string_view sub, std::string_view text, size_t from = 0, size_t to = std::string_view::npos);

// Replacing. What was inserted is not searched again; an empty pattern changes nothing.

std::string Replace(std::string_view text, std::string_view pattern, std::string_view replacement);
/// With `skipReferences` an "&" stays that begins a character reference of HTML.
std::string ReplaceNoCase(std::string_view text, std::string_view pattern, std::string_view replacement,
                          bool skipReferences = false);
/// The first occurrence, found without letter case.
std::string ReplaceTextOnce(std::string_view text, std::string_view pattern, std::string_view replacement);

// Splitting

/// The fields of a delimited line. `quoted`: a field may stand between quotes, which are dropped; in it a
/// separator is text and a doubled quote is one.
std::vector<std::string> StringToList(std::string_view line, char separator, bool quoted = false, char quote = '"');
/// Trimmed fields between any of the separators. Double quotes are dropped, separators between them are text.
std::vector<std::string> ParseFields(std::string_view text, std::string_view separators, bool noQuotes = false);
/// The fields of a service's answer, which end at a separator or a line end; empty ones are dropped, and double
/// quotes as in ParseFields. `decode` undoes form encoding, so that the bytes are those that the sender encoded.
std::vector<std::string> ExtractHTTPFields(std::string_view separators, std::string_view text, bool decode);

enum TTokenFlag { TokenUnquote = 1, TokenLower = 2, TokenAscii = 4 };
/// The texts between any of the separators, empty ones dropped.
std::vector<std::string> ParseTokens(std::string_view text, std::string_view separators, int flags = 0);

/// Removes an item, compared without letter case, from a list with ";"; true when it was there.
bool deletefrom(std::string &list, std::string_view item);

// Trimming

/// Blanks are the space and all control characters.
std::string_view TrimView(std::string_view text);
std::string Trim(std::string_view text);
std::string TrimRightChars(std::string_view text, std::string_view characters);
/// Without any control character, wherever it stands.
std::string TrimCtrlChars(std::string_view text);
/// Without the characters of the set and without the blanks and TABs that follow a line feed.
std::string CleanChars(std::string_view text, std::string_view characters, size_t *removed = nullptr);
/// Trimmed, without the pairs of double quotes around it, then without those of single quotes.
std::string Unquote(std::string_view text);
/// Without the pairs of quotes of either kind around it.
std::string UnquoteNoTrim(std::string_view text);
/// Removes one pair of enclosing characters; false when they aren't there.
bool UnWrap(std::string &text, char open, char close);

// Testing and converting

/// Every character is one of the set; so is an empty text.
bool IsInCharSet(std::string_view text, std::string_view characters);
/// Digits, ".", "-" and "+".
bool IsNumeric(std::string_view text);
/// Digits and "-", at least one.
bool IsMinusDigit(std::string_view text);
bool IsIp(std::string_view text);
int64_t converttoint(std::string_view text, int64_t missing = 0);
/// A size in bytes as people read it: "12.5 KB".
std::string GetStrSize(int64_t bytes);
size_t CharCount(char character, std::string_view text);

/// Lower case with a capital at the start and behind each "-": the names of months and days, first names.
std::string Capitale(std::string_view text);
/// The accented letters of French without their accents; other characters stay. See Dessacentue for all.
std::string ascii(std::string_view text);

/// With so many slips of typing at most: a letter more, less, other or swapped with the next.
bool IsAlike(std::string_view one, std::string_view other, int slips);

/// True when the text can name a table or column of a database.
bool CorrectDatabaseString(std::string_view text);
std::string CleanDatabaseString(std::string_view text);
