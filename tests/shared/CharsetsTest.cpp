#include "shared/Charsets.h"
#include "base/Files.h"
#include "base/Utf8.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

namespace {

struct TCoding {
  const char *text;
  int codePage;
  std::string bytes;
};

TEST(CharsetsTest, TextsInEveryKindOfCharset) {
  const TCoding cases[] = {
      {"Prix : 5 € – « été »", 1252, "Prix : 5 \x80 \x96 \xAB \xE9t\xE9 \xBB"},
      {"été", 28591, "\xE9t\xE9"},
      {"5 €", 28605, "5 \xA4"},
      {"Łódź", 1250, "\xA3\xF3\x64\x9F"},
      {"Привет", 1251, "\xCF\xF0\xE8\xE2\xE5\xF2"},
      {"Привет", 20866, "\xF0\xD2\xC9\xD7\xC5\xD4"},
      {"été", 437, "\x82t\x82"},
      {"A1", 500, "\xC1\xF1"},
      {"漢字", 932, "\x8A\xBF\x8E\x9A"},
      {"漢字", 51932, "\xB4\xC1\xBB\xFA"},
      {"漢字", 50220, "\x1B$B4A;z\x1B(B"},
      {"汉字", 936, "\xBA\xBA\xD7\xD6"},
      {"漢字", 950, "\xBA\x7E\xA6\x72"},
      {"한글", 51949, "\xC7\xD1\xB1\xDB"},
      {"汉😀", 54936, "\xBA\xBA\x94\x39\xFC\x36"},
      {"a😀", 1200, std::string("a\0\x3D\xD8\x00\xDE", 6)},
      {"😀 é", Utf8CodePage, "😀 é"},
      {"", 1252, ""},
      {"", 932, ""},
  };
  for (const auto &[text, codePage, bytes] : cases) {
    bool lost = true;
    EXPECT_EQ(EncodeText(text, codePage, &lost), bytes) << codePage;
    EXPECT_FALSE(lost) << codePage;
    lost = true;
    EXPECT_EQ(DecodeText(bytes, codePage, &lost), text) << codePage;
    EXPECT_FALSE(lost) << codePage;
  }
}

TEST(CharsetsTest, WhatACharsetCannotHoldIsReported) {
  bool lost = false;
  EXPECT_EQ(EncodeText("5 € été", 28591, &lost), "5 ? \xE9t\xE9");
  EXPECT_TRUE(lost);
  EXPECT_EQ(EncodeText("é漢", 932, &lost), "?\x8A\xBF");
  EXPECT_TRUE(lost);
  EXPECT_EQ(EncodeText("été 😀", 20127, &lost), "?t? ?");
  EXPECT_TRUE(lost);
  EXPECT_EQ(EncodeText("a\xFFz", 1252, &lost), "a?z");
  EXPECT_TRUE(lost);
  EXPECT_EQ(DecodeText("a\xE9z", Utf8CodePage, &lost), "a\uFFFDz");
  EXPECT_TRUE(lost);
  EXPECT_EQ(DecodeText("\x8A", 932, &lost), "\uFFFD");
  EXPECT_TRUE(lost);
  DecodeText("\x81", 1252, &lost);
  EXPECT_TRUE(lost);
  EXPECT_EQ(AnsiTranscode("\x81", 1252, 1252), "\x81") << "a byte without meaning survives";
  EXPECT_EQ(AnsiTranscode("\x80 \xE9", 1252, 28591, &lost), "? \xE9");
  EXPECT_TRUE(lost);
  EXPECT_EQ(AnsiTranscode("\xE9", 1252, 28591, &lost), "\xE9");
  EXPECT_FALSE(lost);
}

TEST(CharsetsTest, LongTextsPassTheBuffersOfTheConverter) {
  std::string text;
  for (int i = 0; i < 5000; ++i) text += i % 7 ? "漢" : "😀";
  for (int codePage : {54936, 65000, 1201}) {
    bool lost = false;
    EXPECT_EQ(DecodeText(EncodeText(text, codePage, &lost), codePage, &lost), text) << codePage;
    EXPECT_FALSE(lost);
  }
}

TEST(CharsetsTest, OnlyWellFormedUtf8IsValid) {
  for (const char *valid : {"", "abcdefghijklmnop", "é", "12345678é", "\uFFFF", "\U0010FFFF", "\uD7FF"})
    EXPECT_TRUE(IsValidUtf8(valid)) << valid;
  for (const char *invalid : {"\xE9", "12345678\xC3", "\xC0\x80", "\xE0\x80\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80",
                              "\xF0\x80\x80\x80", "\x80", "\xC3(", "\xF5\x80\x80\x80", "\xE2\x82"})
    EXPECT_FALSE(IsValidUtf8(invalid)) << testing::PrintToString(invalid);
  EXPECT_EQ(DecodeMixed("caf\xC3\xA9"), "café");
  EXPECT_EQ(DecodeMixed("caf\xE9 \x80"), "café €");
}

TEST(CharsetsTest, NamesOfCharsets) {
  EXPECT_EQ(GetCodepageFromCharset("Utf-8"), 65001);
  EXPECT_EQ(GetCodepageFromCharset("ISO-8859-15"), 28605);
  EXPECT_EQ(GetCodepageFromCharset("shift_jis"), 932);
  EXPECT_EQ(GetCodepageFromCharset("x-unknown"), -1);
  SetUserCodePages({{"x-unknown", 1251}, {"utf-8", 1}});
  EXPECT_EQ(GetCodepageFromCharset("X-Unknown"), 1251);
  EXPECT_EQ(GetCodepageFromCharset("utf-8"), 65001) << "a user's name never hides a built-in one";
  const TTemporaryFolder folder;
  WriteFile(folder / "UserCP.dat", "x-own=1253\r\nnonsense\r\nx-bad=abc\r\n");
  InitUserCharsetsCodePages(folder / "UserCP.dat");
  EXPECT_THAT(UserCodePages(), testing::ElementsAre(testing::Pair("x-own", 1253)));
  InitUserCharsetsCodePages(folder / "missing");
  EXPECT_EQ(GetCodepageFromCharset("x-own"), -1);
  EXPECT_EQ(DefaultCharsets().size(), 30u);
  EXPECT_TRUE(isOneOfDefaultCharset("EUC-KR"));
  EXPECT_FALSE(isOneOfDefaultCharset("us-ascii"));
  // Each offered name must convert: an unknown code page would turn every letter beyond ASCII into "?".
  for (const auto &name : DefaultCharsets()) {
    const int codePage = GetCodepageFromCharset(name);
    const char *own = name == "big5" || name == "gb2312" || name == "iso-2022-jp" ? "中"
                      : name == "euc-kr"                                          ? "한"
                                                                                  : "\u00A0";
    bool lost = true;
    EXPECT_EQ(DecodeText(EncodeText(own, codePage, &lost), codePage), own) << name;
    EXPECT_FALSE(lost) << name;
  }
}

TEST(CharsetsTest, KindsOfCodePages) {
  for (int single : {37, 437, 860, 863, 866, 1252, 28591, 20866}) EXPECT_TRUE(IsSBCSCodePage(single)) << single;
  for (int other : {932, 936, 949, 950, 65001, 50220, 867, 1361}) EXPECT_FALSE(IsSBCSCodePage(other)) << other;
  for (int stateful : {50220, 50222, 50225, 50227, 50229, 51932, 52936, 54936, 57002, 57011})
    EXPECT_TRUE(IsMBCSCodePage(stateful)) << stateful;
  for (int other : {50223, 50226, 932, 1252, 65001, 57012}) EXPECT_FALSE(IsMBCSCodePage(other)) << other;
}

TEST(CharsetsTest, FoldingDropsCaseAndAccents) {
  const std::pair<const char *, const char *> cases[] = {{"ÉTÉ À Noël", "ete a noel"},
                                                         {"Ávila", "avila"},
                                                         {"ŒUVRE", "œuvre"},
                                                         {"Ærø", "er0"},
                                                         {"a|b×", "aIbx"},
                                                         {"Łódź ČERNÝ", "łodz cerny"},
                                                         {"ΆΛΦΑ", "αλφα"},
                                                         {"ЁЛКА", "елка"},
                                                         {"e\u0301te\u0301", "ete"},
                                                         {"Straße", "straße"},
                                                         {"がか", "がか"},
                                                         {"𐐀", "𐐨"},
                                                         {"x\xFFY", "x\xFFy"},
                                                         {"", ""}};
  for (const auto &[text, folded] : cases) EXPECT_EQ(FoldText(text), folded) << text;
  EXPECT_EQ(LowerText("ÉTÉ Я I|"), "été я i|");
  EXPECT_EQ(UpperText("été я ß\xE9"), "ÉTÉ Я ß\xE9");
  EXPECT_EQ(Dessacentue("Éte\u0301 Ñandú Čapek ø"), "Ete Nandu Capek ø");
}

TEST(CharsetsTest, ComparingAgreesWithFoldedTexts) {
  const std::string texts[] = {"",
                               "a",
                               "A",
                               "à",
                               "Â",
                               "ab",
                               "Áb",
                               "b",
                               "é",
                               "è",
                               "e\u0301",
                               "z",
                               "Zoé",
                               "zoe",
                               "ZOÈ ",
                               "漢",
                               "漢字",
                               "字",
                               "x\xE9",
                               "x\xE8",
                               "\u0301",
                               "|",
                               "I",
                               "i",
                               "same beginning é",
                               "same beginning è",
                               "same beginning ê!",
                               "same beginning",
                               std::string("a\0b", 3)};
  const auto byCharacter = [](std::string_view a, std::string_view b) {
    const int order = a.compare(b); // UTF-8 keeps the order of characters; a damaged byte comes last in both
    return order < 0 ? -1 : order > 0 ? 1 : 0;
  };
  for (const auto &a : texts)
    for (const auto &b : texts) {
      EXPECT_EQ(CompareFolded(a, b), byCharacter(FoldText(a), FoldText(b))) << a << " / " << b;
      EXPECT_EQ(SameText(a, b), FoldText(a) == FoldText(b)) << a << " / " << b;
    }
}

} // namespace
