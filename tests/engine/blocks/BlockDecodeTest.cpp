/*
 * Holds the decoders of mail text and the readers of headers and parts to tables of inputs and
 * expected results. A TBlock is a pointer and a length over memory that belongs to someone else;
 * the calls answer by shortening or moving such blocks, and several write into the very text they
 * read. That is why some loops copy their test case, and why a text has to live as long as the
 * blocks cut from it.
 */
#include "engine/blocks/BlockDecode.h"
#include <gtest/gtest.h>

namespace {

// Source and result share one buffer, which belongs to this call because the text comes by value.
// A capacity of 0 stands for "no limit".
std::string UnBase64InPlace(std::string text, bool raw, bool limited = true) {
  TBlock source(text), result(text.data(), limited ? source.Len : 0);
  BlockUnBase64(source, result, raw);
  return result.Str();
}

} // namespace

TEST(BlockDecode, Base64) {
  const std::string withHead = "Content-Type: x\r\nSGVsbG8=\r\n--end; of it--\r\n";
  // With raw, the whole text is taken as Base64, foreign characters are skipped and the padding
  // may be missing. Without it, lines that are not Base64 are carried over unchanged if there is a
  // limit, and left out if there is none. In the fifth case D3 without its top bit is 53, the
  // letter S.
  const struct {
    std::string text;
    bool raw, limited;
    const char *decoded;
  } tests[] = {
      {"SGVsbG8=", true, true, "Hello"},
      {"SGVsbG8=", false, true, "Hello"},
      {"SGVs\r\nbG8=\r\n", false, true, "Hello"},
      {"S!G V-sbG8", true, true, "Hello"},
      {"\xD3GVsbG8=", true, true, "Hello"}, // by the low seven bits
      {withHead, false, true, "Content-Type: x\r\nHello\r\n--end; of it--\r\n"},
      {withHead, false, false, "Hello"},
      {"no; base--64!\r\n", false, true, "no; base--64!\r\n"},
  };
  for (const auto &test : tests)
    EXPECT_EQ(UnBase64InPlace(test.text, test.raw, test.limited), test.decoded) << test.text;

  // A head that fills the buffer leaves no room: that is not "no limit".
  std::string text = "Content-Type: x\r\nSGVsbG8=", buffer(17, 0);
  // The head is 15 characters and a line break, exactly the 17 bytes of the buffer.
  TBlock result(buffer);
  BlockUnBase64(text, result, false);
  EXPECT_EQ(result.View(), "Content-Type: x\r\n");
  char bytes[6] = "-----";
  // The room is 4 of the 5 decoded bytes, so the last dash has to survive.
  result = TBlock(bytes, 4);
  BlockUnBase64("SGVsbG8=", result, true);
  EXPECT_STREQ(bytes, "Hell-");
  // The eight characters hold five bytes: asking for five succeeds, asking for six fails.
  EXPECT_TRUE(BlockUnBase64Bytes("SGVsbG8=", bytes, 5));
  EXPECT_FALSE(BlockUnBase64Bytes("SGVsbG8=", bytes, 6));
}

TEST(BlockDecode, Base64Body) {
  // When junk is allowed, the block is narrowed to the encoded lines, blank lines between them
  // included; if there are none it ends up empty. When it is not allowed, a foreign first line
  // means failure and leaves the block as it was.
  const struct {
    const char *text;
    bool allowJunk, found;
    const char *body;
  } tests[] = {
      {"a; b: c!\r\nQUJD\r\n\r\nREVG\r\n-- \r\nx.y.z\r\n", true, true, "QUJD\r\n\r\nREVG"},
      {"a; b: c!\r\nQUJD", false, false, "a; b: c!\r\nQUJD"},
      {"QUJD\r\n", false, true, "QUJD\r\n"},
      {"Q.JD", false, true, "Q.JD"},
      {"a; b\r\nc, d", true, false, ""},
  };
  for (const auto &test : tests) {
    TBlock block = test.text;
    EXPECT_EQ(BlockBase64Body(block, test.allowJunk), test.found) << test.text;
    EXPECT_EQ(block.View(), test.body);
  }
}

TEST(BlockDecode, Base64Encoding) {
  std::string text;
  StrBase64("abcd", false, "", '=', text);
  EXPECT_EQ(text, "YWJjZA==");
  char buffer[8];
  // Four bytes need two groups of four characters; with room for seven nothing is reported as
  // written, not even the first group.
  EXPECT_EQ(BlockBase64("abcd", TBlock(buffer, 7), false), 0);
  EXPECT_EQ(BlockBase64("abcd", TBlock(buffer, 8), false), 8);
  // 120 bytes make 160 characters in lines of 76, 76 and 8. Two line breaks make that 164, the
  // second one at 76 + 2 + 76 = 154, and none follows the last line.
  const std::string bytes(120, 'x');
  StrBase64(bytes, true, Base64Chars, '=', text);
  EXPECT_EQ(text.size(), 164u);
  EXPECT_EQ(text.find("\r\n"), 76u);
  EXPECT_EQ(text.rfind("\r\n"), 154u);
  std::string decoded;
  StrUnBase64(text, decoded);
  EXPECT_EQ(decoded, bytes);
}

TEST(BlockDecode, QuotedPrintable) {
  // An escape that is cut short or has no hexadecimal digits stays as it is. In "a==41" the first
  // sign is kept and the second still starts an escape. A zero byte is dropped.
  const struct {
    std::string text;
    const char *decoded;
  } tests[] = {{"=41=4a", "AJ"},
               {"a=\r\nb", "ab"},
               {"a=\nbc", "abc"},
               {"=4", "=4"},
               {"=zz", "=zz"},
               {"a==41", "a=A"},
               {std::string("a\0b", 3), "ab"}};
  for (auto test : tests) {
    TBlock result = test.text;
    // The same block is source and result, which works because the output never gets ahead of the
    // input.
    BlockDecodeQuotedprintable(result, result);
    EXPECT_EQ(result.View(), test.decoded);
  }
}

TEST(BlockDecode, Uuencode) {
  // The first character of a line gives its byte count: # is 35, less 32 makes 3. An empty line
  // ends the data just as the backquote does, so the second case gives one "Cat" and not two.
  const struct {
    std::string text;
    bool found;
    const char *decoded;
  } tests[] = {{"begin 644 cat.txt\r\n#0V%T\r\n`\r\nend\r\n", true, "Cat"},
               {"BEGIN 600 x\n#0V%T\n\n#0V%T", true, "Cat"},
               {"begin 644", true, ""},
               {"begin 9 x\n#0V%T", false, ""},
               {"begin", false, ""},
               {"#0V%T", false, ""}};
  // Copied because decoding happens inside the text: the result block brings no memory of its own.
  for (auto test : tests) {
    TBlock result;
    EXPECT_EQ(BlockUudecode(test.text, result), test.found) << test.text;
    EXPECT_EQ(result.View(), test.decoded);
  }
}

TEST(BlockDecode, PictureSizes) {
  // A frame header after 20, 21 and 22 bytes, so in each alignment to the groups of Base64.
  const std::string frame("\xFF\xC0\x00\x11\x08\x00\xF0\x01\x40\x03\x01\x22\x00", 13);
  // With the 30 bytes added below, the frame starts at byte 50, 51 or 52; 30 is a multiple of
  // three, so the alignment stays. A wrapped line holds 57 bytes, so the 13 bytes of the frame run
  // across the line break.
  for (size_t before : {20, 21, 22})
    for (bool wrap : {false, true}) {
      std::string text;
      StrBase64(std::string(before + 30, 'x') + frame + std::string(40, 'x'), wrap, "", '=', text);
      int32_t width = 0, height = 0;
      EXPECT_TRUE(Base64JpegSize(text, width, height)) << before;
      EXPECT_EQ(width, 320);
      EXPECT_EQ(height, 240);
    }
  // Starting at 1 shows that a failed reading resets the width and does not leave the old value.
  int32_t width = 1, height = 1;
  EXPECT_FALSE(Base64JpegSize("/8AAEQg", width, height));
  EXPECT_EQ(width, 0);

  std::string text;
  StrBase64(std::string_view("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\x01\x40\0\0\0\xF0\x08\x06", 26), false, "", '=', text);
  EXPECT_TRUE(Base64PngSize(text, width, height));
  EXPECT_EQ(width, 320);
  EXPECT_EQ(height, 240);
  // Width and height end at byte 24, which takes 32 characters, so 31 are one too few.
  EXPECT_FALSE(Base64PngSize(text.substr(0, 31), width, height));
}

TEST(BlockDecode, Boundaries) {
  // The position is that of the dashes. A boundary has to start a line, matches in either case and
  // may be followed by blanks or by closing dashes, but not by more of a word as in "--xyz2".
  const struct {
    const char *text;
    int position;
  } tests[] = {{"a\r\n--XYZ  \r\nb", 3}, {"a\r\n--xyz--", 3}, {"--xyz2\r\n--xy", -1}, {"x--xyz", -1}, {"", -1}};
  for (const auto &test : tests) {
    const char *found = BlockFindBoundary(test.text, "xyz");
    EXPECT_EQ(found ? found - test.text : -1, test.position) << test.text;
  }
  EXPECT_FALSE(BlockFindBoundary("--\r\n", ""));

  // Each call takes one part off the front of source, so the order matters. The line break before
  // a boundary does not belong to the part, and neither does the empty line after "one", which the
  // return value reports instead.
  TBlock source = "one\r\n\r\n--x\r\ntwo\r\n--x--\r\nrest", part;
  EXPECT_EQ(BlockFindNextPart(source, part, "x"), peEmptyLine);
  EXPECT_EQ(part.View(), "one");
  EXPECT_EQ(BlockFindNextPart(source, part, "x"), peText);
  EXPECT_EQ(part.View(), "two");
  EXPECT_EQ(BlockFindNextPart(source, part, "x"), peNoBoundary);
  EXPECT_EQ(part.View(), "rest");
  EXPECT_EQ(BlockFindNextPart(source, part, "x"), peNoText);
}

TEST(BlockDecode, HeaderLine) {
  // On a match the line is narrowed to its value, without quotes; otherwise it stays whole. The
  // name has to be followed by the colon, so "Subjects" does not pass for "Subject".
  const struct {
    const char *line;
    bool found;
    const char *rest;
  } tests[] = {{"subject: \"Hi\"", true, "Hi"},
               {"Subject:", true, ""},
               {"Subject", false, "Subject"},
               {"Subjects: x", false, "Subjects: x"}};
  for (const auto &test : tests) {
    TBlock line = test.line;
    EXPECT_EQ(BlockHeader("Subject", line), test.found) << test.line;
    EXPECT_EQ(line.View(), test.rest);
  }
  TBlock name, value;
  // The first colon divides, so the later one stays in the value. The blank after the name goes,
  // and of the two before the value only one does.
  EXPECT_TRUE(BlockParseHeaderLine("To :  a: b", name, value, false));
  EXPECT_EQ(name.View(), "To");
  EXPECT_EQ(value.View(), " a: b");
  for (const char *line : {": x", " To: x", "To", ""})
    EXPECT_FALSE(BlockParseHeaderLine(line, name, value, true)) << line;
}

TEST(BlockDecode, SplitsAHeaderInPlace) {
  // The length covers the empty line that ends the header: 6 + 4 + 2 = 12 in the first case. A
  // continuation with no field before it is dropped without counting as broken, while a line that
  // is no field ends the header and is counted, leaving a length of 6.
  const struct {
    std::string text;
    bool unfold;
    std::vector<std::string> lines;
    int32_t length, broken;
  } tests[] = {
      {"A: 1\r\n 2\r\n\r\nbody", true, {"A: 1 2"}, 12, 0},
      {"A: 1\r\n 2\r\n\r\nbody", false, {"A: 1", "2"}, 12, 0},
      {" 0\r\nA: 1  \r\n\t2\t3\r\n  4\r\nB: 5", true, {"A: 1 2 3 4", "B: 5"}, 27, 0},
      {"A: 1\r\nThis is a multipart message\r\n", true, {"A: 1"}, 6, 1},
      {"\r\nbody", true, {}, 2, 0},
  };
  for (auto test : tests) {
    TBlockList list;
    int32_t broken = 0;
    const std::string before = test.text;
    EXPECT_EQ(BlockParseHeader(test.text, list, test.unfold, broken), test.length) << before;
    EXPECT_EQ(broken, test.broken);
    std::vector<std::string> lines;
    for (TBlock line : list) lines.push_back(line.Str());
    EXPECT_EQ(lines, test.lines);
  }
  std::string text = "A: 1\r\n\t2\r\n 3\r\nB: 4\r\n";
  TBlockList list;
  int32_t broken = 0;
  BlockParseHeader(text, list, true, broken);
  // Unfolding moves the continuations together and fills the freed bytes with blanks: 14 bytes
  // stay 14, and the next field keeps its place.
  EXPECT_EQ(text, "A: 1 2 3    \r\nB: 4\r\n");
}

TEST(BlockDecode, FindsAFieldAndTheEndOfTheHeader) {
  const TBlock header = "From: a\r\nSubject: b\r\n\tc\n d\r\nTo: e\r\n\r\nSubject: body";
  TBlock line;
  BlockFindHeaderLine(header, "subject:", line);
  EXPECT_EQ(line.View(), "Subject: b\r\n\tc\n d");
  BlockFindHeaderLine(header, "Cc", line);
  EXPECT_FALSE(line.Ptr);
  // The size includes the empty line, whichever line breaks are used. A zero byte also ends the
  // header and is counted; with neither of them the whole text is header.
  const struct {
    std::string_view text;
    int32_t size;
  } tests[] = {{"\r\nx", 2}, {"a\r\n\r\nx", 5}, {"a\n\nx", 3}, {"a\r\rx", 3}, {{"a\0b", 3}, 2}, {"a\r\nb", 4}, {"", 0}};
  for (const auto &test : tests) EXPECT_EQ(BlockHeaderSize(test.text), test.size) << test.text;
}

TEST(BlockDecode, Token) {
  TBlock block = " charset = \"utf-8\"";
  bool quoted = false;
  // A name that is only the beginning of the word does not match, and the block stays untouched
  // for the next try.
  EXPECT_FALSE(BlockToken(block, "char", '=', quoted));
  EXPECT_EQ(block.View(), " charset = \"utf-8\"");
  EXPECT_TRUE(BlockToken(block, "charset", '=', quoted));
  EXPECT_TRUE(quoted);
  EXPECT_EQ(block.View(), "utf-8");
}
