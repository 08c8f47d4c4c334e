#include "shared/Settings.h"
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>
#include <sys/stat.h>

TEST(Settings, ValuesKeepTypeAndText) {
  const TTemporaryFolder folder;
  const std::string file = folder / "new/Settings.ini";
  const std::string odd = " a=\"b\"\r\n[x]\\n=é ";
  {
    TSettings settings(file);
    settings.Write("", "lng", std::string("fr"));
    settings.Write("\\Header", odd, odd);
    settings.Write("\\Header", "empty", std::string());
    settings.Write("\\Header", "number", int64_t{-5});
    settings.Write("\\Header\\Charsets", "flag", true);
  }
  TSettings settings(file);
  EXPECT_EQ(settings.FindString("", "LNG"), "fr");
  EXPECT_EQ(settings.FindString("\\header", odd), odd);
  EXPECT_EQ(settings.FindString("\\Header", "empty"), "");
  EXPECT_EQ(settings.FindString("\\Header", "none"), std::nullopt);
  EXPECT_EQ(settings.ReadInteger("\\Header", "number"), -5);
  EXPECT_TRUE(settings.ReadBool("\\Header\\Charsets", "flag"));
  EXPECT_EQ(settings.ReadInteger("\\Header", "empty", 7), 7);
  struct stat info;
  ASSERT_EQ(stat(file.c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0600u) << "it holds passwords, if enciphered ones";
  settings.EraseKey("\\Header");
  EXPECT_FALSE(TSettings(file).Has("\\Header\\Charsets", "flag"));
  EXPECT_TRUE(TSettings(file).Has("", "lng"));
}

TEST(Settings, TwoProcessesKeepEachOthersValues) {
  const TTemporaryFolder folder;
  TSettings first(folder / "s"), second(folder / "s");
  first.BeginUpdate();
  first.Write("\\A", "one", int64_t{1});
  second.Write("\\A", "two", int64_t{2});
  EXPECT_FALSE(TSettings(folder / "s").Has("\\A", "one"));
  first.EndUpdate();
  const TSettings both(folder / "s");
  EXPECT_EQ(both.ReadInteger("\\A", "one"), 1);
  EXPECT_EQ(both.ReadInteger("\\A", "two"), 2);
}

TEST(Settings, WhatCannotBeReadIsKept) {
  const TTemporaryFolder folder;
  const std::string file = folder / "s", whole = "[\\A]\r\none=1\r\n\r\ntwo=\"2\"\r\n";
  for (const std::string damage : {"three=word\n", "=\n", "four\n", "five=99999999999999999999\n"}) {
    WriteFile(file, whole + damage);
    TSettings settings(file);
    settings.Write("\\A", "one", int64_t{7});
    EXPECT_EQ(settings.KeptFile(), file + ".damaged");
    EXPECT_EQ(ReadFile(file + ".damaged"), whole + damage);
    EXPECT_EQ(TSettings(file).ReadInteger("\\A", "one"), 7);
    EXPECT_EQ(TSettings(file).ReadString("\\A", "two"), "2");
  }
  TSettings settings(file);
  settings.Write("\\A", "one", int64_t{8});
  EXPECT_EQ(settings.KeptFile(), "");
}
