/*
 * Checks the way from foreign character sets to Windows-1252, the single form in which texts are
 * compared. Letters with a Latin look-alike become that letter; others become bytes that
 * Windows-1252 leaves unassigned, such as 81, 8D, 8F and 90, which ZoneUpdate later replaces.
 * TCharset also counts letters by script, and CheckZone weighs these counts against the Latin
 * ones. The last tests add the encodings around the text: encoded words in headers and transfer
 * encodings of bodies.
 */
#include "engine/scoring/mime/CharsetData.h"
#include "engine/scoring/mime/DecodeCharset.h"
#include <gmock/gmock.h>

namespace {

/// Converts in place, as the parser does.
std::string ConvertedFrom(std::string_view charset, std::string text, TCharset &reader) {
  reader.SetName(charset);
  // Source and target are the same block, which works as long as the output doesn't overtake the
  // input. The result is read from the block because text keeps its old length.
  TBlock block = text;
  reader.BlockToCp1252(block, block);
  return block.Str();
}

std::string ConvertedFrom(std::string_view charset, const std::string &text) {
  TCharset reader;
  return ConvertedFrom(charset, text, reader);
}

std::string Inline(std::string_view text) {
  TCharset charset;
  std::string decoded;
  DecodeInlineCharset(text, charset, decoded);
  return decoded;
}

} // namespace

TEST(Charset, NamesAreFoundWhateverTheirCase) {
  // The upper 16 bits give the family and the lower ones the member: 2 and 15 make 131087. Latin1
  // is another name for ISO-8859-1, and 0 stands for an unknown or empty name.
  EXPECT_EQ(GetCharsetInfo("ISO-8859-15"), 2u << 16 | 15);
  EXPECT_EQ(GetCharsetInfo("koi8-u"), 4u << 16 | 1);
  EXPECT_EQ(GetCharsetInfo("Latin1"), 2u << 16 | 1);
  EXPECT_EQ(GetCharsetInfo("unheard-of"), 0u);
  EXPECT_EQ(GetCharsetInfo(""), 0u);
}

TEST(Charset, FoldTableIsWholeAndSorted) {
  // The size together with both end rows shows a lost or added row, which the check of the order
  // would not.
  ASSERT_EQ(std::size(UnicodeFolds), 711u);
  EXPECT_EQ(UnicodeFolds[0].Code, 0x100);
  EXPECT_EQ(UnicodeFolds[710].Code, 0x2AF0);
  EXPECT_TRUE(std::is_sorted(std::begin(UnicodeFolds), std::end(UnicodeFolds),
                             [](const TFoldRow &a, const TFoldRow &b) { return a.Code < b.Code; }));
}

TEST(Charset, CharactersBecomeTheirNearestByte) {
  // 0x2AF1 lies one behind the last row of the fold table and gets 0x8F, like other characters
  // without a near byte. Characters that Windows-1252 has itself, such as the euro sign, keep
  // their own byte there.
  const struct {
    uint32_t code;
    int byte;
  } cases[] = {
      {'a', 'a'},    {0xE9, 0xE9},   {0x91, '\''},    {0x94, '"'},    {0xAB, '"'},    {0x106, 'C'},  {0x10C, 'C'},
      {0x141, 'L'},  {0x131, 'i'},   {0x152, 0x8C},   {0x20AC, 0x80}, {0x2122, 0x99}, {0x391, 'A'},  {0x410, 'A'},
      {0x430, 'a'},  {0x2013, '-'},  {0x2014, '-'},   {0x2018, '\''}, {0x2019, '\''}, {0x201C, '"'}, {0x1EA1, 'a'},
      {0x416, 0x8F}, {0x2AF1, 0x8F}, {0x1F600, 0x8F}, {0xFFFF, 0x7F},
  };
  for (const auto &c : cases) EXPECT_EQ(UcToCp1252(c.code), c.byte) << std::hex << c.code;
}

TEST(Charset, TextsAreConverted) {
  // Bytes that form no whole UTF-8 sequence stay as they are, even a sequence cut off at the end.
  // In UTF-7, AOk holds the 16 bits 00E9, and +- is a plain plus. A two-byte character gives one
  // 90, as does a lone first byte at the end of EUC-KR text. Windows-1252 text is not touched.
  const struct {
    const char *charset;
    std::string text, converted;
  } cases[] = {
      {"utf-8", "caf\xC3\xA9", "caf\xE9"},
      {"utf-8", "caf\xE9 \xC3\xA9", "caf\xE9 \xE9"},
      {"utf-8", "no sequence \xE9 \x91", "no sequence \xE9 \x91"},
      {"utf-8", "\xE6\x97\xA5\xE2\x82", "\x90\xE2\x82"},
      {"utf-7", "1 +- 2, +ZeVnLIqe-!", "1 + 2, \x90\x90\x90!"},
      {"utf-7", "+AOk-t+AOk", "\xE9t\xE9"},
      {"windows-1252", "\x80\x91", "\x80\x91"},
      {"windows-1250", "\xA3\xF3", "L\xF3"},
      {"windows-1251", "\xC0\xC6", "A\x81"},
      {"iso-8859-15", "\xA4", "\x80"},
      {"iso-8859-7", "\xC1\xD8", "A\x8D"},
      {"koi8-r", "\xE1\xF6", "A\x81"},
      {"euc-kr", "a\xB0\xA1z\xB0", "a\x90z\x90"},
      {"iso-2022-jp", "a\x1B$BF|K\\\x1B(Bz\x1B", "a\x90\x90z\x1B"},
      {"unheard-of", "\xC3\xA9", "\xC3\xA9"},
      {"utf8", "\xC3\xA9", "\xE9"},
      {"unicode-1-1-utf-7", "+AOk-", "\xE9"},
      {"gbk", "\xC4\xE3", "\x90"},
      {"ks_c_5601-1987", "\xB0\xA1", "\x90"},
      {"Shift_JIS", "\x93\xFA\xB1z", "\x90\x90z"},
      {"cp850", "\x82t\x82", "\xE9t\xE9"},
      {"macintosh", "\x8Et\x8E", "\xE9t\xE9"},
  };
  for (const auto &c : cases) EXPECT_EQ(ConvertedFrom(c.charset, c.text), c.converted) << c.charset;
}

TEST(Charset, Iso2022IsRecognisedBySixEscapes) {
  // Each word has two escapes, into the two-byte set and back. Three words make six and are
  // converted without a charset name; the second text has five and stays as it is. An escape of
  // another kind at the start prevents it despite the six that follow.
  const std::string word = "\x1B$BF|\x1B(B";
  EXPECT_EQ(ConvertedFrom("", word + word + word), "\x90\x90\x90");
  EXPECT_EQ(ConvertedFrom("", word + word + "\x1B$BF|"), word + word + "\x1B$BF|");
  EXPECT_EQ(ConvertedFrom("", "\x1B[1m" + word + word + word), "\x1B[1m" + word + word + word);
}

TEST(Charset, ForeignLettersAreCounted) {
  TCharset reader;
  std::string text = ConvertedFrom("utf-8", "\xD0\x96\xD0\x90", reader); // one without a Latin look-alike, one with
  // The second letter becomes a plain A, so its script has to be counted during the conversion.
  // The first is counted by ZoneUpdate, which finds its placeholder and turns it into a question
  // mark.
  EXPECT_EQ(reader.getZones(tzCyrillic), 1u);
  reader.ZoneUpdate(text);
  EXPECT_EQ(text, "?A");
  EXPECT_EQ(reader.getZones(tzCyrillic), 2u);
  EXPECT_EQ(reader.getZones(tzForeign), 1u);
  EXPECT_EQ(reader.getZones(tzLatin), 1u);

  // A fresh object is needed because the counts add up from text to text.
  TCharset other;
  std::string unknown = "\x8F\xA0 7";
  other.ZoneUpdate(unknown);
  // Four bytes give a sum of five, so a byte can count in more than one zone.
  EXPECT_THAT(other.Zones.Counts, testing::ElementsAre(1, 0, 1, 1, 0, 0, 0, 0, 0, 2));
}

TEST(Charset, ZoneTestsCompareWithLatinLetters) {
  TCharset charset;
  // Against 200 Latin letters the limit for foreign ones lies just above a tenth, between 21 and
  // 22, and that for Cyrillic just above a half, between 101 and 102.
  charset.Zones[tzLatin] = 200;
  charset.Zones[tzForeign] = 21;
  charset.Zones[tzCyrillic] = 101;
  EXPECT_FALSE(charset.CheckZone(tzForeign));
  EXPECT_FALSE(charset.CheckZone(tzCyrillic));
  EXPECT_FALSE(charset.CheckZone(tzLatin));
  charset.Zones[tzForeign] = 22;
  charset.Zones[tzCyrillic] = 102;
  EXPECT_TRUE(charset.CheckZone(tzForeign));
  EXPECT_TRUE(charset.CheckZone(tzCyrillic));
  // Half as many foreign as Latin letters would be plenty by share, but so few letters prove
  // nothing.
  charset.Zones[tzLatin] = 20;
  charset.Zones[tzForeign] = 10;
  EXPECT_FALSE(charset.CheckZone(tzForeign));
  // There are ten counters, so 10 is the first index outside them and must give false.
  EXPECT_FALSE(charset.CheckZone(10));
}

TEST(DecodeCharset, EncodedWords) {
  // The blank between two encoded words vanishes, but one beside ordinary text stays. An
  // underscore means a blank, and =5F a real underscore. One word with an unknown encoding leaves
  // the whole text undecoded, including the valid word behind it. The literal with the empty word
  // is split because two question marks and an equals sign could be read as a trigraph.
  const struct {
    const char *text, *decoded;
  } cases[] = {
      {"=?utf-8?Q?caf=C3=A9?= =?utf-8?B?w6k=?=", "caf\xE9\xE9"},
      {"Re: =?ISO-8859-1?q?a_b=5Fc?= d", "Re: a b_c d"},
      {"=?utf-8?Q?=41?= and =?utf-8?Q?b?=", "A and b"},
      {"a =?utf-8?X?b?= c =?utf-8?Q?d?=", "a =?utf-8?X?b?= c =?utf-8?Q?d?="},
      {"=?utf-8?Q?"
       "?=x",
       "x"},
      {"=?utf-8?Q?open", "=?utf-8?Q?open"},
      {"", ""},
  };
  for (const auto &c : cases) EXPECT_EQ(Inline(c.text), c.decoded);
}

TEST(DecodeCharset, TransferEncodings) {
  // w6k= holds the values 48, 58 and 36, which give C3 A9, and the UTF-8 reader makes E9 of them.
  // The character set is applied even if no transfer encoding is named.
  const struct {
    const char *encoding, *text, *decoded;
    bool known;
  } cases[] = {
      {"quoted-printable", "=C3=A9", "\xE9", true},
      {"BASE64", "\r\nw6k=", "\xE9", true},
      {"", "\xC3\xA9", "\xE9", true},
      {"8bit", "\xC3\xA9", "\xE9", true},
      {"base64", "", "", true},
  };
  for (const auto &c : cases) {
    std::string text = c.text;
    TBlock block = text;
    TCharset utf8;
    utf8.SetName("utf-8");
    EXPECT_EQ(DecodeCharset(block, block, &utf8, false, c.encoding), c.known) << c.encoding;
    EXPECT_EQ(block.Str(), c.decoded) << c.encoding;
  }
  std::string text = "as is";
  TBlock block = text;
  // An unknown encoding gives false and leaves the text alone; the character set may be null.
  EXPECT_FALSE(DecodeCharset(block, block, nullptr, false, "x-own"));
  EXPECT_EQ(block.Str(), "as is");
}
