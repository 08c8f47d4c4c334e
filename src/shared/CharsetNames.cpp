/*
 * Maps charset names to Windows code pages and tells code pages apart by how their bytes form
 * characters. A constant table answers first; behind it stands a list of the user's, which can be
 * filled from a file and which a mutex guards. The head of the same table also gives the charsets
 * offered for choice, so its order matters. The two range tests at the end use constant tables of
 * their own and need no lock.
 */
#include "base/Files.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <mutex>

namespace {

struct TCharsetName {
  std::string_view name;
  int codePage;
};

// Counted from the top of the table, so "euc-kr" is the last one offered. A name inserted above it
// pushes another out unless this number grows too; names that are only to be recognised belong
// below.
constexpr size_t OfferedCharsets = 30; // the first ones, which the encoding list offers
constexpr TCharsetName BuiltInCharsets[] = {
    {"UTF-8", Utf8CodePage}, {"iso-8859-1", 28591},  {"iso-8859-2", 28592},   {"iso-8859-3", 28593},
    {"iso-8859-4", 28594},   {"iso-8859-5", 28595},  {"iso-8859-6", 28596},   {"iso-8859-7", 28597},
    {"iso-8859-8", 28598},   {"iso-8859-9", 28599},  {"iso-8859-10", 28600},  {"iso-8859-11", 28601},
    {"iso-8859-13", 28603},  {"iso-8859-14", 28604}, {"iso-8859-15", 28605},  {"windows-1250", 1250},
    {"windows-1251", 1251},  {"windows-1252", 1252}, {"windows-1253", 1253},  {"windows-1254", 1254},
    {"windows-1255", 1255},  {"windows-1256", 1256}, {"windows-1257", 1257},  {"windows-1258", 1258},
    {"koi8-r", 20866},       {"koi8-u", 21866},      {"big5", 950},           {"gb2312", 936},
    {"iso-2022-jp", 50220},  {"euc-kr", 51949},      {"us-ascii", 20127},     {"utf-7", 65000},
    {"shift_jis", 932},      {"euc-jp", 51932},      {"gb18030", 54936},      {"gbk", 936},
    {"hz-gb-2312", 52936},   {"iso-2022-kr", 50225}, {"ks_c_5601-1987", 949}, {"ibm437", 437},
    {"ibm850", 850},         {"ibm852", 852},        {"ibm866", 866},         {"macintosh", 10000},
    {"windows-874", 874}};

std::mutex userCodePagesMutex;
// Read and written only under the mutex above.
std::vector<std::pair<std::string, int>> userCodePages;

// Both ends belong to the range, so a single code page is written twice, as in {437, 437}.
struct TCodePageRange {
  int first, last;
};

template <size_t Count> bool IsInRanges(int codePage, const TCodePageRange (&ranges)[Count]) {
  return std::any_of(ranges, ranges + Count,
                     [&](auto range) { return codePage >= range.first && codePage <= range.last; });
}

} // namespace

// Letter case is ignored. As the built-in names come first, an entry of the user's can't give one
// of them another code page.
int GetCodepageFromCharset(std::string_view charset) {
  for (const auto &[name, codePage] : BuiltInCharsets)
    if (EqualNoCase(name, charset)) return codePage;
  const std::lock_guard guard(userCodePagesMutex);
  for (const auto &[name, codePage] : userCodePages)
    if (EqualNoCase(name, charset)) return codePage;
  return -1;
}

void SetUserCodePages(const std::vector<std::pair<std::string, int>> &codePages) {
  const std::lock_guard guard(userCodePagesMutex);
  userCodePages = codePages;
}

// Returns a copy, so that the caller can go through it without holding the lock.
std::vector<std::pair<std::string, int>> UserCodePages() {
  const std::lock_guard guard(userCodePagesMutex);
  return userCodePages;
}

void InitUserCharsetsCodePages(const std::string &file) {
  std::vector<std::pair<std::string, int>> codePages;
  for (const std::string &line : ParseTokens(ReadFileIfExists(file).value_or(""), "\r\n")) {
    const size_t equals = line.find('=');
    // A line without "=" counts as 0 and is dropped below, as is a number outside 1 to 65001:
    // "x-mine=1252" gives {"x-mine", 1252}, "x-mine=70000" gives nothing.
    const int64_t number = equals == std::string::npos ? 0 : converttoint(std::string_view(line).substr(equals + 1));
    if (number > 0 && number <= Utf8CodePage)
      codePages.emplace_back(Trim(line.substr(0, equals)), static_cast<int>(number));
  }
  // Runs even when nothing was read, which empties the list. It takes the mutex itself, so the
  // mutex must not be held here.
  SetUserCodePages(codePages);
}

const std::vector<std::string> &DefaultCharsets() {
  static const std::vector<std::string> names = [] {
    std::vector<std::string> list;
    for (size_t i = 0; i < OfferedCharsets; ++i) list.emplace_back(BuiltInCharsets[i].name);
    return list;
  }();
  return names;
}

bool isOneOfDefaultCharset(std::string_view charset) {
  const auto &names = DefaultCharsets();
  return std::any_of(names.begin(), names.end(), [&](const auto &name) { return EqualNoCase(name, charset); });
}

// "ISO-8859-7" is looked up as "qsCharset_iso-8859-7", hence the lower case.
std::string LocCharset(std::string_view charset) {
  return isOneOfDefaultCharset(charset) ? Loc("qsCharset_" + LowerText(charset)) : std::string(charset);
}

// False here doesn't mean true in IsMBCSCodePage: 932, 936 and 65001 are in neither table.
bool IsSBCSCodePage(int codePage) {
  static constexpr TCodePageRange ranges[] = {
      {37, 37},       {437, 437},     {500, 500},     {708, 708},     {720, 720},     {737, 737},     {775, 775},
      {850, 850},     {852, 852},     {855, 855},     {857, 858},     {860, 866},     {869, 870},     {874, 875},
      {1026, 1026},   {1047, 1047},   {1140, 1149},   {1250, 1258},   {10000, 10000}, {10004, 10007}, {10010, 10010},
      {10017, 10017}, {10021, 10021}, {10029, 10029}, {10079, 10079}, {10081, 10082}, {20105, 20108}, {20127, 20127},
      {20269, 20269}, {20273, 20273}, {20277, 20278}, {20280, 20280}, {20284, 20285}, {20290, 20290}, {20297, 20297},
      {20420, 20420}, {20423, 20424}, {20833, 20833}, {20838, 20838}, {20866, 20866}, {20871, 20871}, {20880, 20880},
      {20905, 20905}, {20924, 20924}, {21025, 21025}, {21866, 21866}, {28591, 28606}};
  return IsInRanges(codePage, ranges);
}

bool IsMBCSCodePage(int codePage) {
  static constexpr TCodePageRange ranges[] = {{50220, 50222}, {50225, 50225}, {50227, 50227}, {50229, 50229},
                                              {51932, 51932}, {52936, 52936}, {54936, 54936}, {57002, 57011}};
  return IsInRanges(codePage, ranges);
}
