/*
 * Holds the stored-password cipher, the mailing-list cipher and the MD5 keys of recipients to
 * fixed results. Cipher pairs are run both ways, so a change that alters enciphering and
 * deciphering alike still fails. TMailingListCipher and BlowfishString must also agree, so that
 * one can read what the other wrote.
 */
#include "shared/Ciphers.h"
#include "shared/Secrets.h"
#include <gmock/gmock.h>

namespace {

// Computed by an independent program whose Blowfish and RIPEMD-256 were checked with the published vectors. A
// change here means that nobody's stored passwords can be read any more.
TEST(CiphersTest, StoredPasswords) {
  // The Base64 holds as many bytes as the password, with no filling up to 8-byte blocks: 1 for
  // "a", 21 for "correct horse battery".
  const std::pair<const char *, const char *> cases[] = {{"", ""},
                                                         {"a", "Cg=="},
                                                         {"12345678", "DeggZqwdEmE="},
                                                         {"correct horse battery", "3HaiHsV+cW/1R6dWFKf6GbufLBKs"},
                                                         {"Mot de passé €", "LWxx373WkDUjH4DqEbuQ4jw="}};
  for (const auto &[password, stored] : cases) {
    EXPECT_EQ(EncodeBlowfish(password), stored);
    EXPECT_EQ(DecodeBlowfish(stored), password);
  }
  // Three bytes come out, one per letter, where UTF-8 would take five; the result must be UTF-8
  // all the same.
  EXPECT_EQ(DecodeBlowfish("gkUu"), "été") << "stored from Windows-1252";
  EXPECT_EQ(Secrets().StoredPasswords.size(), 21u);
  EXPECT_NO_THROW(DecodeBlowfish("not made by us !"));
}

TEST(CiphersTest, MailingListLines) {
  const std::pair<const char *, const char *> cases[] = {
      {"", ""},
      {"1\t2", "XWQ7"},
      {"12345678", "EMw2mj8MVP0="},
      {"jean@site.com\tDupont\t0", "hGryyjgR6C2/+SMrPQEqI2ralLUjJw=="}};
  const TMailingListCipher list("list password");
  for (const auto &[text, enciphered] : cases) {
    EXPECT_EQ(list.Encipher(text), enciphered) << "each line begins afresh";
    EXPECT_EQ(list.Decipher(enciphered), text);
    EXPECT_EQ(BlowfishString(text, "list password", false), enciphered);
    EXPECT_EQ(BlowfishString(enciphered, "list password", true), text);
  }
  EXPECT_NE(BlowfishString("EMw2mj8MVP0=", "another", true), "12345678");
}

TEST(CiphersTest, KeysOfRecipients) {
  // The 16 bytes of an MD5 make 22 Base64 characters here, without the usual "==" at the end.
  EXPECT_EQ(lowercaseStringToMd5("Jean@Site.COM"), "N9MWxQ2b/nXITDm4KPxurQ");
  EXPECT_EQ(lowercaseStringToMd5("É@x.com"), "tYV3Ml5aqD0vZ8VSqWQ4AQ");
  EXPECT_EQ(lowercaseStringToMd5("É@x.com", WindowsCodePage), "PnU+PRJSXlB4D2PqQutV9w");
}

} // namespace
