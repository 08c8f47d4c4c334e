/*
 * Checks how texts are cut: compound words into extra parts, and a rule's name from its
 * expression. Both functions change their argument in place, so each row starts with a fresh list
 * or block.
 */
#include "engine/scoring/words/WordSplit.h"
#include "engine/scoring/words/RuleName.h"
#include <gtest/gtest.h>

namespace {

std::string Joined(const TBlockList &words) {
  std::string text;
  for (const TBlock word : words) text += (text.empty() ? "" : ",") + word.Str();
  return text;
}

} // namespace

TEST(WordSplit, AddsThePartsOfCompoundWords) {
  // Parts follow a "/" entry, behind the untouched words. A lone letter such as the l of l'offre
  // isn't added. With a maximum of 3, one-two is still split in full, which makes five entries,
  // but three-four no longer is.
  const struct {
    const char *Text;
    int32_t Max;
    const char *Words;
  } table[] = {
      {"anti-spam", 0, "anti-spam,/,anti,spam"},
      {"l'offre x", 0, "l'offre,x,/,offre"},
      {"l'anti-spam", 0, "l'anti-spam,/,anti-spam,l'anti,spam"},
      {"a-b- plain x.y-z -20", 0, "a-b-,plain,x.y-z,-20"},
      {"one-two three-four", 3, "one-two,three-four,/,one,two"},
      {"", 0, ""},
  };
  for (const auto &row : table) {
    TBlockList words;
    GetBlockWordList(row.Text, words, cbBlank);
    ParseDashWords(words, row.Max);
    EXPECT_EQ(Joined(words), row.Words);
  }
  TBlockList words;
  BlockToWords("Hello, world! Again.", words, 2);
  EXPECT_EQ(Joined(words), "Hello,world");
}

TEST(RuleName, IsCutOff) {
  const struct {
    const char *Text, *Name, *Rest;
  } table[] = {
      {"A-1.b@: (To=.)", "A-1.b@", " (To=.)"},
      {"  \xC9t\xE9 :x", "\xC9t\xE9", "x"},
      {"(To=:)", "", "(To=:)"},
      {"name", "", "name"},
      {":x", "", ":x"},
  };
  for (const auto &row : table) {
    TBlock text = row.Text, name;
    // Without a name the text stays whole: the colon in "(To=:)" belongs to the expression, and
    // one with nothing before it ends no name.
    EXPECT_EQ(SplitRuleName(text, name), *row.Name != 0);
    EXPECT_EQ(name.View(), row.Name);
    EXPECT_EQ(text.View(), row.Rest);
  }
}
