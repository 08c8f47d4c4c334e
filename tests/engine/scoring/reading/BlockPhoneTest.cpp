#include "engine/scoring/reading/BlockPhone.h"
#include <gtest/gtest.h>

TEST(BlockPhone, FindsNumbers) {
  const struct {
    const char *Text, *Digits;
  } cases[] = {
      {"Tel 01 23 45 67 89", "0123456789;"},
      {"Received 01 23 45 67 89", ""},
      {"call O123 45 67 89.", "0123456789;"},
      {"01 23 4", ""},
      {"costs $01 23 45 67 89", ""},
      {"01 23 45 67 89 pm", ""},
      {"http://x/?0123456789", ""},
      {"ref. 0123456789", ""},
      {"therefore, 0123456789", "0123456789;"},
      {"0123456789, 9876543210", "0123456789;9876543210;"},
      {"01 23 45 67 89 / O1 23 45 67 89\n0123456789", "0123456789;"},
      {"+33 1 23 45 67 89", "3123456789;"},
      {"+3312345678", "3312345678;"},
      {"1-800-555-0199", "8005550199;"},
      {"(33) 0123456789", "0123456789;"},
      {"0033 123 45 67 8", "3312345678;"},
      {"192.168.100.200", ""},
      {"Copyright 2001 555 0199", ""},
  };
  for (const auto &c : cases) {
    TBlockPhoneList phones;
    BlockParsePhones(c.Text, phones);
    std::string digits;
    for (int32_t i = 0; i < phones.Count(); ++i) digits += phones[i].Digits + ";";
    EXPECT_EQ(digits, c.Digits) << c.Text;
  }
}

TEST(BlockPhone, KeepsTheFirstFormOfANumber) {
  TBlockPhoneList phones;
  phones.AddPhone("O1l 234");
  phones.AddPhone("011234");
  ASSERT_EQ(phones.Count(), 1);
  EXPECT_EQ(phones[0].Flags, TBlockPhone::LetterAsDigit);
  TBlock digits("unset");
  phones.getPhone(1, digits);
  EXPECT_EQ(digits.View(), "unset");
  phones.getPhone(0, digits);
  EXPECT_EQ(digits.View(), "011234");
}
