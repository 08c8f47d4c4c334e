#include "shared/Strings.h"
#include "shared/Loc.h"
#include "shared/TextStream.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr size_t npos = std::string_view::npos;

TEST(StringsTest, Replacing) {
  EXPECT_EQ(Replace("banana", "a", "aa"), "baanaanaa");
  EXPECT_EQ(Replace("banana", "an", ""), "ba");
  EXPECT_EQ(Replace("banana", "", "x"), "banana");
  EXPECT_EQ(Replace("aaa", "aa", "b"), "ba");
  EXPECT_EQ(ReplaceNoCase("AbaB", "a", "AA"), "AAbAAB");
  EXPECT_EQ(ReplaceNoCase("ÉTÉ été", "É", "e"), "eTe ete");
  EXPECT_EQ(ReplaceNoCase("\u0130x", "\u0130X", "-"), "-") << "a letter whose other case has another length";
  EXPECT_EQ(ReplaceNoCase("a&b &amp; &#12; &#xE9; &nothing; &", "&", "&amp;", true),
            "a&amp;b &amp; &#12; &#xE9; &amp;nothing; &amp;");
  EXPECT_EQ(ReplaceTextOnce("one ONE one", "ONE", "1"), "1 ONE one");
}

TEST(StringsTest, SearchingWithoutCase) {
  const std::string text = "<Head>é</HEAD>É";
  EXPECT_EQ(PosFromNoCase("head", text), 1u);
  EXPECT_EQ(PosFromNoCase("head", text, 2), 10u);
  EXPECT_EQ(PosFromNoCase("head", text, 2, 13), npos) << "it must end before the limit";
  EXPECT_EQ(PosFromNoCase("head", text, 2, 14), 10u);
  EXPECT_EQ(PosFromNoCase("É", text), 6u);
  EXPECT_EQ(PosFromNoCase("e\u0301", text), npos);
  EXPECT_EQ(PosFromNoCase("", text), npos);
  EXPECT_EQ(PosFromNoCase("x", "", 5), npos);
  EXPECT_TRUE(EqualNoCase("ÉCOLE", "école"));
  EXPECT_FALSE(EqualNoCase("école", "ecole"));
  EXPECT_FALSE(EqualNoCase("abc", "ab"));
  EXPECT_TRUE(BeginsNoCase("HTTP://x", "http:"));
  EXPECT_FALSE(BeginsNoCase("ht", "http:"));
}

TEST(StringsTest, DelimitedLines) {
  EXPECT_THAT(StringToList("a;b;;", ';'), ElementsAre("a", "b", "", ""));
  EXPECT_THAT(StringToList("\"a;b\";\"say \"\"hi\"\"\";c \"d\"", ';', true),
              ElementsAre("a;b", "say \"hi\"", "c \"d\""));
  EXPECT_THAT(StringToList("\"a;b\";c", ';'), ElementsAre("\"a", "b\"", "c"));
  EXPECT_THAT(StringToList("'it''s',\"x\"", ',', true, '\''), ElementsAre("it's", "\"x\""));
  EXPECT_THAT(StringToList("\"open;b", ';', true), ElementsAre("open;b"));
  EXPECT_THAT(StringToList("\"\";\"\"", ';', true), ElementsAre("", ""));
  EXPECT_THAT(StringToList("", ';'), IsEmpty());
}

TEST(StringsTest, FieldsAndTokens) {
  EXPECT_THAT(ParseFields(" a ; \"b;c\"d,e;", ";,"), ElementsAre("a", "b;cd", "e", ""));
  EXPECT_THAT(ParseFields("\"a;b\"", ";", true), ElementsAre("\"a", "b\""));
  EXPECT_THAT(ParseFields("5\" disk;b", ";"), ElementsAre("5\" disk", "b")) << "a quote without partner hides nothing";
  EXPECT_THAT(ParseFields("", ";"), IsEmpty());
  EXPECT_THAT(ExtractHTTPFields("|", "a=1||b=\"x|y\"\r\nc=%C3%A9+%2B|", true), ElementsAre("a=1", "b=x|y", "c=é +"));
  EXPECT_THAT(ExtractHTTPFields("¤", "é¤b+", false), ElementsAre("é", "b+")) << "é and ¤ share their first byte";
  EXPECT_THAT(ParseTokens("/a//B,'É'/", "/,"), ElementsAre("a", "B", "'É'"));
  EXPECT_THAT(ParseTokens("\"ÉTÉ\"/x", "/", TokenUnquote | TokenLower | TokenAscii), ElementsAre("ete", "x"));
}

TEST(StringsTest, ItemsOfAList) {
  std::string list = "a@x.com;B@x.com;c@x.com";
  EXPECT_TRUE(deletefrom(list, "b@X.com"));
  EXPECT_EQ(list, "a@x.com;c@x.com");
  EXPECT_FALSE(deletefrom(list, "x.com"));
  EXPECT_TRUE(deletefrom(list, "a@x.com"));
  EXPECT_TRUE(deletefrom(list, "c@x.com"));
  EXPECT_EQ(list, "");
}

TEST(StringsTest, Trimming) {
  EXPECT_EQ(Trim(" \t\r\n a b \x01"), "a b");
  EXPECT_EQ(Trim("  "), "");
  EXPECT_EQ(TrimRightChars("image...é", ".é"), "image");
  EXPECT_EQ(TrimRightChars("imageè", "é"), "imageè");
  EXPECT_EQ(TrimCtrlChars("a\tb\r\nc\x7F é"), "abc é");
  size_t removed = 0;
  EXPECT_EQ(CleanChars("a b\r\n \t c\r\n", "\r\n", &removed), "a bc");
  EXPECT_EQ(removed, 7u);
  EXPECT_EQ(Unquote(" \"\"'a'\"\" "), "a");
  EXPECT_EQ(Unquote("'\"a\"'"), "\"a\"");
  EXPECT_EQ(Unquote("\""), "\"");
  EXPECT_EQ(UnquoteNoTrim("'\"a \"'"), "a ");
  EXPECT_EQ(UnquoteNoTrim(" 'a'"), " 'a'");
  std::string address = "(a.png)";
  EXPECT_TRUE(UnWrap(address, '(', ')'));
  EXPECT_EQ(address, "a.png");
  EXPECT_FALSE(UnWrap(address, '(', ')'));
}

TEST(StringsTest, TestsAndNumbers) {
  EXPECT_TRUE(IsInCharSet("éaé", "aé"));
  EXPECT_FALSE(IsInCharSet("è", "é"));
  EXPECT_TRUE(IsNumeric("") && IsNumeric("-1.5") && !IsNumeric("1,5"));
  EXPECT_TRUE(IsMinusDigit("12-3") && !IsMinusDigit("") && !IsMinusDigit("1.2"));
  EXPECT_TRUE(IsIp(" 10.0.0.1 ") && !IsIp("10.0.1") && !IsIp("a.b.c.d"));
  const std::pair<const char *, int64_t> numbers[] = {
      {" 12 ", 12}, {"-3", -3}, {"+4", 4}, {"", -9}, {"1x", -9}, {"+-1", -9}, {"99999999999999999999", -9}};
  for (const auto &[text, value] : numbers) EXPECT_EQ(converttoint(text, -9), value) << text;
  EXPECT_EQ(CharCount('a', "banana"), 3u);
}

TEST(StringsTest, CapitalsAndNames) {
  EXPECT_EQ(Capitale("JEAN-ÉRIC"), "Jean-Éric");
  EXPECT_EQ(Capitale("élodie marie"), "Élodie marie");
  EXPECT_EQ(Capitale("ET"), "et");
  EXPECT_EQ(ascii("éÉçÜñ"), "eÉcUñ");
  EXPECT_TRUE(CorrectDatabaseString("Clients été_1"));
  for (const char *refused : {"a.b", "a;b", "a]", "a\"b", "a\tb", "a|b", "ÿ"})
    EXPECT_FALSE(CorrectDatabaseString(refused)) << refused;
  EXPECT_EQ(CleanDatabaseString("a.b'é\\ÿ"), "a_b_é__");
}

TEST(StringsTest, SizesAsPeopleReadThem) {
  SetLanguage("fr");
  ASSERT_TRUE(LoadLanguage());
  EXPECT_EQ(GetStrSize(999), "999 octets");
  EXPECT_EQ(GetStrSize(1536), "1,5 Ko");
  EXPECT_EQ(GetStrSize(999999), "976,6 Ko");
  EXPECT_EQ(GetStrSize(5 << 20), "5,0 Mo");
}

TEST(TextStreamTest, Lines) {
  std::string line;
  TTextStream lines("a\r\n\nb\rc\r\nlast");
  for (const char *expected : {"a", "", "b\rc", "last"}) {
    ASSERT_TRUE(lines.ReadLine(line));
    EXPECT_EQ(line, expected);
  }
  EXPECT_FALSE(lines.ReadLine(line));
  EXPECT_FALSE(TTextStream("").ReadLine(line));

  std::string bytes;
  TTextStream::WriteLineWide(bytes, "é\u0A00\u010A");
  EXPECT_EQ(bytes, std::string("\xE9\0\0\x0A\x0A\x01\r\0\n\0", 10));
  TTextStream::WriteLineWide(bytes, "");
  bytes += std::string("x\0", 2);
  TTextStream wide(bytes);
  for (const char *expected : {"é\u0A00\u010A", "", "x"}) {
    ASSERT_TRUE(wide.ReadLineWide(line));
    EXPECT_EQ(line, expected);
  }
  EXPECT_FALSE(wide.ReadLineWide(line));
}

} // namespace
