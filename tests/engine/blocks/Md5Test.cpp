/*
 * Compares digests with known values, in hexadecimal and base64 form, and checks that neither the
 * size of the pieces nor the position of a stream changes the result.
 */
#include "engine/blocks/Md5.h"
#include <gtest/gtest.h>
#include <sstream>

TEST(Md5, TextForms) {
  EXPECT_EQ(MD5DigestToStr(MD5String("abc")), "900150983CD24FB0D6963F7D28E17F72");
  // Base64 of 16 bytes without its "==" padding: 22 characters.
  EXPECT_EQ(StringToMD5("abc"), "kAFQmDzST7DWlj99KOF/cg");
  EXPECT_EQ(BlockToMD5(TBlock("abcd", 3)), StringToMD5("abc"));
  EXPECT_EQ(MD5DigestToStr(MD5String("")), "D41D8CD98F00B204E9800998ECF8427E");
  EXPECT_NE(StringToMD5("ABC"), StringToMD5("abc"));
  EXPECT_EQ(MD5StringLower("ABC"), MD5String("abc"));
  EXPECT_EQ(MD5StringLower("\xC9"), MD5String("\xC9"));
}

TEST(Md5, PiecesOfAnySize) {
  // The million "a" of the standard's test suite, in pieces that cross every limit of a round.
  TMD5Context context;
  MD5Init(context);
  const std::string text(1000, 'a');
  // Sizes run from 0 up to 200 and then from 1 again, so the first update is empty.
  for (size_t left = 1000000, size = 0; left > 0; size = size % 200 + 1) {
    const size_t taken = std::min(size, left);
    MD5Update(context, text.data(), taken);
    left -= taken;
  }
  EXPECT_EQ(MD5DigestToStr(MD5Final(context)), "7707D6AE4E027C70EEA2A935C2296F21");
  EXPECT_EQ(context.BitCount, 0u);
}

TEST(Md5, AStreamIsReadWholeAndKeepsItsPosition) {
  const std::string text(10000, 'x');
  std::istringstream stream(text);
  // Starting at the end shows that the digest covers the stream from its beginning and puts the
  // position back.
  stream.seekg(0, std::ios::end);
  EXPECT_EQ(MD5Stream(stream), MD5String(text));
  EXPECT_EQ(stream.tellg(), 10000);
}
