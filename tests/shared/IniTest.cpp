/*
 * Checks that TIni keeps the text it was given, byte for byte, except in the rows that are
 * written, and that written values read back unchanged apart from line breaks. Sections and keys
 * are found whatever their case.
 */
#include "shared/Ini.h"
#include <gtest/gtest.h>

TEST(Ini, WhatNobodyTouchedStaysAsItWas) {
  const std::string text =
      "\xEF\xBB\xBF; a note\r\n[Options]\r\n Lang = fr \r\nOther=\"kept\"\r\n\r\n[ odd ]  \r\nline without key";
  TIni ini(text);
  EXPECT_EQ(ini.Text(), text);
  // The row is replaced in the caller's spelling and without its blanks. "New" goes in before the
  // empty line that ends the section, and the last line gets the line break it lacked.
  ini.WriteString("options", "LANG", "de");
  ini.WriteInteger("Options", "New", 3);
  ini.WriteBool("Added", "Flag", true);
  EXPECT_EQ(ini.Text(), "\xEF\xBB\xBF; a note\r\n[Options]\r\nLANG=de\r\nOther=\"kept\"\r\nNew=3\r\n\r\n[ odd ]  \r\n"
                        "line without key\r\n[Added]\r\nFlag=1\r\n");
  EXPECT_EQ(TIni("[a]\nb=1\n").Text(), "[a]\nb=1\n");
}

TEST(Ini, Reading) {
  const TIni ini("[A]\r\nempty=\r\nnumber= 12 \r\nword=1x\r\n;note=1\r\nmail=\"Ann\" "
                 "<a=b>\r\n[B]\r\n1=x\r\n\r\nplain\r\n[A]\r\nlate=1\r\n");
  EXPECT_EQ(ini.Find("a", "EMPTY"), "");
  EXPECT_EQ(ini.Find("a", "none"), std::nullopt);
  EXPECT_EQ(ini.Find("a", ";note"), std::nullopt);
  EXPECT_EQ(ini.ReadString("A", "mail"), "\"Ann\" <a=b>");
  EXPECT_EQ(ini.ReadInteger("A", "number"), 12);
  // "1x" is not a number as a whole, so the default is returned.
  EXPECT_EQ(ini.ReadInteger("A", "word", 7), 7);
  EXPECT_TRUE(ini.ReadBool("A", "number"));
  EXPECT_TRUE(ini.ReadBool("A", "word", true));
  EXPECT_EQ(ini.Lines("b"), (std::vector<std::string>{"1=x", "plain"}));
  EXPECT_EQ(ini.Values("b").size(), 1u);
}

TEST(Ini, AnyValueReadsBackAndCantAddLines) {
  TIni ini;
  for (const std::string value : {"", " blanks ", "\"quoted\"", "\"", "a=b;c", "[x]"}) {
    ini.WriteString("s", "key", value);
    EXPECT_EQ(TIni(ini.Text()).Find("s", "key"), value);
  }
  // A line break becomes one blank; kept as it is, it would let a value open a section of its own.
  ini.WriteString("s", "key", "one\r\n[admin]\nright=1");
  EXPECT_EQ(TIni(ini.Text()).Find("s", "key"), "one [admin] right=1");
  EXPECT_FALSE(TIni(ini.Text()).HasSection("admin"));
}
