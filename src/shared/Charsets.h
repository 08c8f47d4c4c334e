// Between UTF-8, in which the program holds every text, and the charsets of files and messages.
// A charset is named by its code page: 65001 is UTF-8, 1252 Windows-1252, 28591 ISO 8859-1.
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

constexpr int Utf8CodePage = 65001;
constexpr int WindowsCodePage = 1252;

/// Bytes of a charset to UTF-8; `lost` tells that some of them mean nothing in it.
std::string DecodeText(std::string_view bytes, int codePage, bool *lost = nullptr);
/// UTF-8 to the bytes of a charset; `lost` tells that it has no form for some character (written as "?").
std::string EncodeText(std::string_view text, int codePage, bool *lost = nullptr);
/// From one charset to another, through UTF-8.
std::string AnsiTranscode(std::string_view bytes, int fromCodePage, int toCodePage, bool *lost = nullptr);
/// A field of a file that mixes charsets: itself when it is valid UTF-8, else read as Windows-1252.
std::string DecodeMixed(std::string_view bytes);
bool IsValidUtf8(std::string_view bytes);
constexpr int Utf16CodePage = 1200, Utf16BigEndianCodePage = 1201;
/// How many bytes of a UTF-16 file are that: what commands and scripts append to it is mostly UTF-8.
size_t LengthOfUtf16(std::string_view bytes, int codePage = Utf16CodePage);
/// The text of such a file, with what was appended.
std::string DecodeUtf16File(std::string_view bytes, int codePage = Utf16CodePage);

/// -1 when neither the built-in names nor the user's know the charset.
int GetCodepageFromCharset(std::string_view charset);
/// The charset names that the user added, with their code pages; they replace the former ones.
void SetUserCodePages(const std::vector<std::pair<std::string, int>> &codePages);
std::vector<std::pair<std::string, int>> UserCodePages();
/// Reads them from "UserCP.dat", whose lines are name=number; a missing file means none.
void InitUserCharsetsCodePages(const std::string &file);
/// True for the names of DefaultCharsets, which the encoding list offers.
bool isOneOfDefaultCharset(std::string_view charset);
const std::vector<std::string> &DefaultCharsets();
/// The name that people read, "Greek (ISO 8859-7)"; a charset of the user's has none but its own.
std::string LocCharset(std::string_view charset);
/// One byte is one character.
bool IsSBCSCodePage(int codePage);
/// The meaning of a byte depends on what came before, such as ISO-2022-JP: such a text can't be cut anywhere.
bool IsMBCSCodePage(int codePage);

/// Letter case and accents dropped, character by character: what Windows-1252 has gets the image that
/// LowerNoAccentTable gives to its byte, but the capitals that the table leaves alone (Á Ð Þ Œ) fold like
/// their small letters. All other characters lose case and accents as Unicode says.
std::string FoldText(std::string_view text);
std::string LowerText(std::string_view text);
std::string UpperText(std::string_view text);
/// One character in lower case; a damaged byte (see Utf8.h) stays.
char32_t LowerCharacter(char32_t character);
/// Accents dropped, letter case kept.
std::string Dessacentue(std::string_view text);
/// Equal without letter case and accents.
bool SameText(std::string_view a, std::string_view b);
/// The order of two texts by their folded characters: below, equal or above 0. Allocates nothing.
int CompareFolded(std::string_view a, std::string_view b);
