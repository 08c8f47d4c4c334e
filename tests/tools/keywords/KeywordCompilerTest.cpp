/*
 * Feeds keyword sources to TKeywordCompiler and checks both outcomes: a database that TLsDico can
 * read, or messages that name the source and the line. Sources go in through AddSource(),
 * Compile() then turns them all into one string of bytes, and Errors() tells what was refused.
 * Sources are UTF-8, while the texts in the database are Windows-1252.
 */
#include "tools/keywords/KeywordCompiler.h"
#include "engine/scoring/words/LsDico.h"
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// For faulty sources only, as it also expects that Compile() gives no database at all.
std::vector<std::string> ErrorsOf(std::string_view source) {
  TKeywordCompiler compiler;
  compiler.AddSource("a.kws", source);
  EXPECT_EQ(compiler.Compile(), "");
  return compiler.Errors();
}

// The texts come with their score in front, "<0>free" for a line that was written without one.
std::vector<std::string> Texts(const TLsDico &dico, std::string_view section) {
  std::vector<std::string> texts;
  for (const TLsLine &line : dico.Lines(section)) texts.push_back(dico.GetLineText(line, true));
  return texts;
}

} // namespace

TEST(KeywordCompiler, MakesADatabaseThatGivesTheSourcesBack) {
  TKeywordCompiler compiler;
  // Much of this must not come back: the comment, the spaces around a line, the carriage returns.
  // The backslash in "a\+b" must stay.
  compiler.AddSource("a.kws", "; a comment\n"
                              "=== Black\\Words: phrases look-alikes\r\n"
                              "  <50>advertise|advertising># million|%%0%%+people|addresses  \n"
                              "<&-3>a\\+b,#\n"
                              "=== Plain: values hashed\n"
                              "\u00E9t\u00E9\n<7>\u20AC\n"
                              "=== Marks: named-patterns\n"
                              "W:^[a-z]$\n");
  // The first section continues the one in a.kws: its name differs only in case, and its line is
  // added after the two that are there.
  compiler.AddSource("b.kws", "=== black\\words: phrases\nfree\n"
                              "=== Rules: rules\n<10>A-1:(To=.)+(Cc=.)\n"
                              "=== Found: digests\n<5>here.example\n"
                              "=== Bare: digest-array\nb\na\n"
                              "=== All: sections\nBLACK\\Words\n");
  const std::string database = compiler.Compile();
  ASSERT_THAT(compiler.Errors(), ElementsAre());

  TLsHeader header;
  // Copied out, since the bytes of a string needn't be aligned for a TLsHeader.
  std::memcpy(&header, database.data(), sizeof header);
  EXPECT_EQ(std::string_view(header.Magic, 4), "LSKW");
  EXPECT_EQ(header.Size, database.size());
  // Eight headings give seven sections, as Black\Words stands in both sources.
  EXPECT_EQ(header.Sections.Count, 7U);
  // The strings are the last part and reach exactly to the end.
  EXPECT_EQ(header.Strings.Offset + header.Strings.Count, database.size());

  TLsDico dico(TKeywordBase::FromBytes(database));
  EXPECT_THAT(Texts(dico, "BLACK\\words"),
              ElementsAre("<50>advertise|advertising># million|%%0%%+people|addresses", "<&-3>a\\+b,#", "<0>free"));
  // One byte for each character: é is E9 and the euro sign 80 in Windows-1252.
  EXPECT_THAT(Texts(dico, "plain"), ElementsAre("<0>\xE9t\xE9", "<7>\x80"));
  EXPECT_THAT(Texts(dico, "marks"), ElementsAre("<0>W:^[a-z]$"));
  EXPECT_THAT(Texts(dico, "rules"), ElementsAre("<10>A-1:(To=.)+(Cc=.)"));
  EXPECT_EQ(dico.HashFind("found", "here.example")->Score, 5);
  // This kind is searched by the MD5 of a text, not by the text. The source has b before a, and
  // both must be found.
  EXPECT_TRUE(dico.DigestSearch("bare", MD5String("a")));
  EXPECT_TRUE(dico.DigestSearch("bare", MD5String("b")));
  EXPECT_FALSE(dico.DigestSearch("bare", MD5String("c")));
  EXPECT_EQ(dico.Lines("black\\words")[0].Flags, 0x10);
  EXPECT_EQ(dico.Lines("black\\words")[2].Flags, 0);
}

TEST(KeywordCompiler, GivesLinesTheKeyOfTheirFirstWord) {
  // The key is the capital of the first letter if all alternatives of the first word share it:
  // "free|fair" gives F, "free|now" has F and N and gives 0. A number gives #, also after an
  // escaped plus as in "\+33". With *, ~ or @@ in front, or a ? after the word, the key is 0, but
  // a * at the end of "free*" does no harm.
  const std::pair<const char *, char> table[] = {
      {"free", 'F'},       {"free|fair now>x", 'F'}, {"free|now", 0}, {"# million", '#'}, {"*free", 0},   {"~ree", 0},
      {"very? x", 0},      {"@@ free", 0},           {"?", 0},        {"free*", 'F'},     {"\\+33", '#'}, {"a?|a", 0},
      {"%%0%%+euro", '%'},
  };
  for (const auto &[text, key] : table) {
    TKeywordCompiler compiler;
    // The last line has no line break, which is allowed.
    compiler.AddSource("a", "=== A: phrases\n" + std::string(text));
    TLsDico dico(TKeywordBase::FromBytes(compiler.Compile()));
    EXPECT_EQ(dico.Lines("A")[0].Key, key) << text;
  }
}

TEST(KeywordCompiler, RefusesWhatWouldFindNothing) {
  const std::pair<const char *, const char *> table[] = {
      {"free", "a.kws:1: a line before the first section"},
      {"=== A\nx", "a.kws:1: a section begins with \"=== Name: kind\""},
      {"=== Caf\u00E9: values\nx", "a.kws:1: a section begins with \"=== Name: kind\""},
      {"=== A: patterns hashed\nx", "a.kws:1: unknown option hashed"},
      {"=== A: values\nx\n=== a: patterns\nx", "a.kws:3: the section a has another kind elsewhere"},
      {"=== A: patterns\nok\n(a", "a.kws:3: Parenthese manquante ) apres (a <-"},
      {"=== A: named-patterns\nK:(a", "a.kws:2: Parenthese manquante ) apres (a <-"},
      {"=== A: rules\n(To=.)", "a.kws:2: \"name:\" is missing, or what follows it"},
      {"=== A: phrases\na++b", "a.kws:2: a word is missing"},
      {"=== A: phrases\na|", "a.kws:2: a word is missing"},
      {"=== A: phrases\nr\u00E9duction", "a.kws:2: a keyword is written without accents: r\xE9"
                                         "duction"},
      {"=== A: values hashed\n\u00C9t\u00E9\nete", "a.kws:3: the section holds this already"},
      {"=== A: values\n\u0416", "a.kws:2: a character that Windows-1252 doesn't have"},
      {"=== A: values\n\xFF", "a.kws:2: a character that Windows-1252 doesn't have"},
      {"=== A: values\n<5>", "a.kws:2: nothing follows the score"},
      {"=== A: sections\nB", "a.kws:2: there is no section B"},
      {"=== A: sections\nB\n=== B: sections\nC\n=== C: sections\nb\n", "a.kws:2: the section A leads back to itself"},
  };
  for (const auto &[source, error] : table) {
    const std::vector<std::string> errors = ErrorsOf(source);
    // Ends the test here, since front() of an empty vector is undefined.
    ASSERT_FALSE(errors.empty()) << source;
    // Only the first message is compared; others may follow it.
    EXPECT_EQ(errors.front(), error);
  }
}
