/*
 * Checks a list of text blocks: what it takes in and refuses, how it finds and drops texts, and
 * how a delimited text or a run of lines is cut up. ListOf fills a list from literals, and Texts
 * copies the blocks out as strings so that ElementsAre can compare content and order.
 */
#include "engine/blocks/BlockList.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

std::vector<std::string> Texts(const TBlockList &list) {
  std::vector<std::string> texts;
  for (TBlock block : list) texts.push_back(block.Str());
  return texts;
}

TBlockList ListOf(std::initializer_list<const char *> texts) {
  TBlockList list;
  for (const char *text : texts) list.AddBlock(text, true, false);
  return list;
}

} // namespace

TEST(BlockList, RefusesWhenFullOrEmpty) {
  TBlockList list;
  // The first blank text trims to nothing and is refused, the second is kept as "". With "a" the
  // limit of 2 is reached, so "b" and "c" are dropped and a later insert fails.
  list.MaxCount = 2;
  EXPECT_FALSE(list.AddBlock("  ", false, true));
  EXPECT_TRUE(list.AddBlock("  ", true, true));
  list.AddBlockList(ListOf({"a", "b", "c"}), false, false);
  EXPECT_THAT(Texts(list), ElementsAre("", "a"));
  EXPECT_FALSE(list.InsertBlock(0, "x", false, false));
}

TEST(BlockList, FindsAndInserts) {
  TBlockList list = ListOf({"spam", "news*"});
  EXPECT_EQ(list.Find("SPAM"), 0);
  EXPECT_EQ(list.Find("news"), -1);
  EXPECT_EQ(list.FindMatch("newsletter"), 1);
  EXPECT_FALSE(list.AddUniqueBlock(" Spam", false, true));
  list.InsertBlock(1, "b", false, false);
  // An index past the end appends.
  list.InsertBlock(9, "z", false, false);
  EXPECT_THAT(Texts(list), ElementsAre("spam", "b", "news*", "z"));
  TBlock block = "x";
  list.getBlock(4, block);
  EXPECT_FALSE(block.Ptr);
}

TEST(BlockList, KeepsTheFirstOfEqualTexts) {
  // "\xC9" and "e" are equal once folded, so the later one goes.
  TBlockList list = ListOf({"a", "B", "A", "b", "c", "\xC9", "e"});
  list.Deduplicate();
  EXPECT_THAT(Texts(list), ElementsAre("a", "B", "c", "\xC9"));
}

TEST(BlockList, SplitsBlocks) {
  TBlockList list;
  BlockToBlockList("a,,b, c", list, ',', true);
  EXPECT_THAT(Texts(list), ElementsAre("a", "b", "c"));
  GetBlockWordList("d; e;", list, cbSemicolon);
  EXPECT_THAT(Texts(list), ElementsAre("a", "b", "c", "d", "e"));
  const std::vector<std::string> strings = {" x ", "", "y"};
  // Loading replaces the old content, whereas GetBlockWordList above appends.
  list.LoadFromStrings(strings);
  EXPECT_THAT(Texts(list), ElementsAre("x", "y"));
}

TEST(BlockList, SplitsLinesIntoStrings) {
  // "\n\r" counts as two line ends, hence the empty line, and a NUL ends the text.
  const struct {
    TBlock text;
    std::vector<std::string> lines;
  } tests[] = {{"one\r\ntwo\r\n", {"one", "two"}},
               {"one\n\rtwo", {"one", "", "two"}},
               {TBlock("a\0b", 3), {"a"}},
               {TBlock(), {}}};
  for (const auto &test : tests) {
    std::vector<std::string> lines;
    BlockToStringlist(test.text, lines);
    EXPECT_EQ(lines, test.lines);
  }
}
