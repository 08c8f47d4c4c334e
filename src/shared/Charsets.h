// Between UTF-8, in which the program holds every text, and the charsets of files and messages.
// A charset is named by its code page: 65001 is UTF-8, 1252 Windows-1252, 28591 ISO 8859-1.
#pragma once
#include <string>
#include <string_view>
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

/// -1 when neither the built-in names nor the user's know the charset.
int GetCodepageFromCharset(std::string_view charset);
bool isOneOfDefaultCharset(std::string_view charset);
const std::vector<std::string> &DefaultCharsets();
bool IsSBCSCodePage(int codePage);
bool IsMBCSCodePage(int codePage);

/// Letter case and accents dropped, character by character, with the same images as the byte table
/// LowerNoAccentTable has; characters outside Windows-1252 are folded as Unicode does.
std::string FoldText(std::string_view text);
std::string LowerText(std::string_view text);
std::string UpperText(std::string_view text);
/// Equal without letter case and accents.
bool SameText(std::string_view a, std::string_view b);
/// The order of two folded texts, by character: below, equal or above 0. Allocates nothing.
int CompareFolded(std::string_view a, std::string_view b);
