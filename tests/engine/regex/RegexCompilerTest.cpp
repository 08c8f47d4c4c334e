/*
 * Compiles small patterns and compares the resulting RegexProgram with what is expected, written
 * out as text. NodesText prints a list of nodes so that a whole program fits into one table row;
 * further tests look at the records of alternatives, the measured lengths and the flags that a
 * search can use. Error tests go through TRegExpr or RegexErrorText and compare code and message
 * exactly. A program has two node lists, Nodes and FlatNodes, and both are checked here.
 */
#include "engine/regex/RegexCompiler.h"

#include <gtest/gtest.h>

#include "engine/regex/RegExpr.h"

namespace {

// Indexed by the value of RegexOp, so names must stand in the order of the enumeration. An
// operation added in the middle there has to be added at the same place here.
const char *const regexOpNames[] = {
    "Char",     "String",   "Any",     "NotChar",  "Set",       "NotSet",   "CharList",   "NotCharList", "Range",
    "NotRange", "Tab",      "NewLine", "Return",   "Backspace", "Alnum",    "NotAlnum",   "Word",        "NotWord",
    "Space",    "NotSpace", "Digit",   "NotDigit", "Open",      "Close",    "OpenChoice", "CloseChoice", "Start",
    "End",      "Eol",      "Bol",     "Alt",      "CaseExact", "CaseFold", "BackRef"};

// Relies on the order of RegexOp: up to opNotRange, all but these three point into the literals.
// For the rest A and B are plain numbers.
bool HasLiterals(RegexOp op) {
  return op <= RegexOp::opNotRange && op != RegexOp::opAny && op != RegexOp::opSet && op != RegexOp::opNotSet;
}

/// "Char a", "String ab {0,}?", "Open 1,6": literals as text, other operands as numbers, counts if not 1.
std::string NodesText(const RegexProgram &program, const std::vector<RegexNode> &nodes) {
  std::string text;
  for (const RegexNode &node : nodes) {
    text += text.empty() ? "" : "; ";
    text += regexOpNames[static_cast<size_t>(node.Op)];
    // A and B are the first and last index in Literals, both included, hence B - A + 1 characters.
    // A range stores its two limits there, so [a-f] prints as af.
    if (HasLiterals(node.Op)) text += " " + program.Literals.substr(node.A, node.B - node.A + 1);
    else if (node.A || node.B) text += " " + std::to_string(node.A) + "," + std::to_string(node.B);
    // An Alt uses MinCount for the index of the node that closes the choice, so it is printed as a
    // target before the counts are looked at.
    if (node.Op == RegexOp::opAlt) {
      text += " ->" + std::to_string(node.MinCount);
    } else if (node.MinCount != 1 || node.MaxCount != 1) {
      // RegexUnlimited stands for no upper limit and prints as nothing behind the comma: {1,} for
      // b+.
      const bool unlimited = node.MaxCount == RegexUnlimited;
      text += " {" + std::to_string(node.MinCount) + "," + (unlimited ? "" : std::to_string(node.MaxCount)) + "}";
    }
    if (node.Lazy) text += "?";
  }
  return text;
}

// How to read a(b+|cd)*$: counted from 0, Start 0,8 names the End at node 8. Open 1,6 opens group
// 1, whose Close is node 6, and Close 2,1 leads back to node 2 for group 1. The counts of a
// repeated group stand on both nodes. Alt ->6 says that the first alternative, once matched, goes
// on at the Close. A change that inserts a node shifts these indexes in the expected text too.
TEST(RegexCompiler, MakesTheseNodes) {
  // Equal neighbours add their counts: \d+\d{2} is {1,} plus {2,2}, so {3,}. A list such as [ab]
  // stays apart even beside its equal, while the range [a-f] is counted. In an interval an upper
  // limit of 0 after a comma means none, so a{2,0} becomes {2,}, but {} is {0,0} and x{0} before b
  // disappears altogether. With a single hexadecimal digit the second counts as 0: \x4 is the
  // character 0x40, the at sign.
  const struct {
    const char *Pattern, *Nodes;
  } table[] = {
      {"", "Start 0,1; End"},
      {"a(b+|cd)*$",
       "Start 0,8; Char a; Open 1,6 {0,}; Char b {1,}; Alt 2,1 ->6; String cd; Close 2,1 {0,}; Eol 0,255; End"},
      {"a(b|cd)*$", "Start 0,8; Char a; OpenChoice 1,6 {0,}; String cd; Alt 2,1 ->6; Char b; CloseChoice 2,1 {0,}; "
                    "Eol 0,255; End"},
      // Equal neighbours are counted; a run gives its last character to a quantifier.
      {"..", "Start 0,2; Any {2,2}; End"},
      {"\\d\\d\\d", "Start 0,2; Digit {3,3}; End"},
      {"\\d+\\d{2}", "Start 0,2; Digit {3,}; End"},
      {"\\d\\d{2}", "Start 0,2; Digit {3,3}; End"},
      {"aa*", "Start 0,2; Char a {1,}; End"},
      {"xaa?", "Start 0,3; String xa; Char a {0,1}; End"},
      {"[ab][ab]", "Start 0,3; CharList ab; CharList ab; End"},
      {"[a-f][a-f]", "Start 0,2; Range af {2,2}; End"},
      {"[a]b", "Start 0,2; String ab; End"},
      // Intervals.
      {"xa{2,0}", "Start 0,3; Char x; Char a {2,}; End"},
      {"xa{2,}?", "Start 0,3; Char x; Char a {2,}?; End"},
      {"xa{,3}", "Start 0,3; Char x; Char a {0,3}; End"},
      {"xa{}", "Start 0,3; Char x; Char a {0,0}; End"},
      {"x(ab){2}", "Start 0,5; Char x; Open 1,4 {2,2}; String ab; Close 2,1 {2,2}; End"},
      // Classes.
      {"[]-a]", "Start 0,2; Range ]a; End"},
      {"[-a]", "Start 0,2; CharList -a; End"},
      {"[a-]", "Start 0,2; CharList a-; End"},
      {"[0-9]", "Start 0,2; Digit; End"},
      {"[^0-9]", "Start 0,2; NotDigit; End"},
      {"[^\\d]", "Start 0,2; NotSet 0,1; End"},
      {"[\\W]", "Start 0,2; NotWord; End"},
      {"[\\b]", "Start 0,2; Backspace; End"},
      {"[A-Z0-9a-z]", "Start 0,2; Alnum; End"},
      {"[^_a-z0-9A-Z]", "Start 0,2; NotWord; End"},
      {"(?i)[a-z0-9A-Z]", "Start 0,2; Set 0,3; End"},
      {"[\\]\\1\\x41]", "Start 0,2; CharList ]1A; End"},
      // Literals.
      {"\\x4", "Start 0,2; Char @; End"},
      {"\\b\\0\\(", "Start 0,2; String b0(; End"},
      {"(?i)\xE9\xFF\xDFz", "Start 0,2; String \xC9\xFF\xDFZ; End"},
      {"a(?i)b(?-i)c", "Start 0,6; Char a; CaseFold; Char B; CaseExact; Char c; End"},
      // How much before a final "$" can be checked from the subject's end.
      {"abc$", "Start 0,3; String abc; Eol 2,255; End"},
      {"(?i)x+(ab|c)d$", "Start 0,9; Char X {1,}; OpenChoice 1,6; String AB; Alt 2,1 ->6; Char C; CloseChoice 2,1; "
                         "Char D; Eol 6,223; End"},
      // What can begin a match begins with a mandatory item.
      {"a?b?c", "Start 0,9; Char a; Char b {0,1}; Char c; Alt 1,0 ->9; Char b; Char c; Alt 2,1 ->9; Char c; End"},
      {"a*?b", "Start 0,5; Char b; Alt 1,0 ->5; Char a {1,}?; Char b; End"},
      {"a??b", "Start 0,5; Char b; Alt 1,0 ->5; Char a; Char b; End"},
      {"(ab)?c", "Start 0,7; Open 1,3; String ab; Close 1,1; Char c; Alt 2,0 ->7; Char c; End"},
      {"x?", "Start 0,3; Char x; Alt 1,0 ->3; End"},
      {"x{0}b", "Start 0,2; Char b; End"},
  };
  for (const auto &row : table) {
    RegexProgram program;
    // Stops at the first pattern that doesn't compile, since the nodes of such a program say
    // nothing useful.
    ASSERT_EQ(RegexCompile(program, row.Pattern), RegexError::None) << row.Pattern;
    EXPECT_EQ(NodesText(program, program.Nodes), row.Nodes) << row.Pattern;
  }
}

// FlatNodes drops the parentheses of a group that repeats at most one way and moves the repetition
// to its content: (a)* becomes a {0,}. In (a+)* both levels repeat, so that group stays.
TEST(RegexCompiler, LeavesOutIdleGroupsInTheFlatProgram) {
  const struct {
    const char *Pattern, *Nodes;
    // One more than the groups that are left. In x(a)(b|c)* the first group goes and the second
    // becomes number 1, so this is 2. Group numbers in the flat program thus differ from those in
    // the pattern, and its groups can't be asked for by the pattern's numbers.
    uint32_t NextGroup;
  } table[] = {
      {"x(a)*b", "Start 0,4; Char x; Char a {0,}; Char b; End", 1},
      {"x(a+)b", "Start 0,4; Char x; Char a {1,}; Char b; End", 1},
      {"x(a+)*b", "Start 0,6; Char x; Open 1,4 {0,}; Char a {1,}; Close 2,1 {0,}; Char b; End", 2},
      {"x(a)(b|c)*",
       "Start 0,8; Char x; Char a; OpenChoice 1,7 {0,}; Char b; Alt 2,1 ->7; Char c; CloseChoice 3,1 {0,}; End", 2},
  };
  for (const auto &row : table) {
    RegexProgram program;
    ASSERT_EQ(RegexCompile(program, row.Pattern), RegexError::None) << row.Pattern;
    EXPECT_EQ(NodesText(program, program.FlatNodes), row.Nodes) << row.Pattern;
    EXPECT_EQ(program.FlatNextGroupNumber, row.NextGroup) << row.Pattern;
  }
}

TEST(RegexCompiler, KeepsTheRecordsOfGroupsAndAlternatives) {
  RegexProgram program;
  ASSERT_EQ(RegexCompile(program, "a(b+|cd)*$"), RegexError::None);
  std::string records;
  // Start and End are node indexes and Parent is the index of another record, with -1 for the
  // whole pattern. In a(b+|cd)*$ the first alternative runs from the opening node 2 to the Alt at
  // 4, the second from there to the closing node 6.
  for (const RegexAlt &alt : program.Alts)
    records += std::to_string(alt.Start) + "-" + std::to_string(alt.End) + " in " + std::to_string(alt.Parent) +
               " group " + std::to_string(alt.GroupNumber) + "; ";
  EXPECT_EQ(records, "0-8 in -1 group 0; 2-4 in 0 group 1; 4-6 in 0 group 1; ");
  // The length is given because the zero at the end belongs to the literals; a plain literal would
  // be compared without it.
  EXPECT_EQ(program.Literals, std::string("^abcd\0", 6));
  EXPECT_EQ(program.NextGroupNumber, 2U);
}

TEST(RegexCompiler, MeasuresThePattern) {
  const struct {
    // Lengths are the least a match can have. (ab|c)d takes the shorter alternative, 1 + 1 = 2;
    // (ab+){3} needs 2 * 3 = 6; optional items count nothing, and neither does the back reference
    // in (a)\1.
    const char *Pattern;
    // In these rows 2 goes with a leading ^ and 1 with a pattern that begins with a fixed literal.
    // The others have 0, among them abc$, despite its literal start.
    uint32_t MinLength, StartKind;
  } table[] = {
      {"", 0, 0},        {"abc", 3, 1},    {"^abc", 3, 2},  {"abc$", 3, 0},   {"a|b", 1, 0},      {"a?bc", 2, 0},
      {"(ab|c)d", 2, 0}, {"(ab)?c", 1, 0}, {"a{3}b", 4, 1}, {"(a)\\1", 1, 0}, {"(ab+){3}", 6, 0}, {"x(a|b){0,9}", 1, 1},
  };
  for (const auto &row : table) {
    RegexProgram program;
    ASSERT_EQ(RegexCompile(program, row.Pattern), RegexError::None) << row.Pattern;
    EXPECT_EQ(program.MinLength, row.MinLength) << row.Pattern;
    EXPECT_EQ(static_cast<uint32_t>(program.StartKind), row.StartKind) << row.Pattern;
  }
}

// One mark for each record in program.Alts, in the order of its records. In ((a|b+)c|d)e the whole
// pattern and the alternative (a|b+)c begin with a group, so they get 0 and the mark goes to a, b+
// and d. Where the treatment of case changes within the pattern, as in a|(?i)b, none is marked;
// (?i) at the very front does no harm. The empty alternative made from x? is marked as well.
TEST(RegexCompiler, MarksTheAlternativesThatBeginAMatch) {
  const std::pair<const char *, const char *> table[] = {
      {"a|b", "11"}, {"((a|b+)c|d)e", "00111"}, {"a|(?i)b", "00"}, {"(?i)a|b", "11"}, {"x?", "11"}, {"((?i)a)b", "00"},
  };
  for (const auto &[pattern, marks] : table) {
    RegexProgram program;
    ASSERT_EQ(RegexCompile(program, pattern), RegexError::None) << pattern;
    std::string found;
    for (const RegexAlt &alt : program.Alts) found += alt.FirstMandatory ? '1' : '0';
    EXPECT_EQ(found, marks) << pattern;
  }
}

TEST(RegexCompiler, TellsWhatIsWrong) {
  // Between the word apres and the arrow stands the pattern as far as it was understood, written
  // back from the nodes. That is why \d appears as [0-9] and a newline as \x0A. For {1,2,3} the
  // text stops before the brace, but for {3,2}, which can be read and only has its limits
  // reversed, it includes it.
  const struct {
    const char *Pattern;
    int Code;
    // Compared character by character, so the spelling without accents is part of what is
    // expected.
    const char *Text;
  } table[] = {
      {"*a", 2, "Utilisation illegale d'operateur de repetition apres  <-"},
      {"(+a)", 2, "Utilisation illegale d'operateur de repetition apres ( <-"},
      {"a|{2}", 2, "Utilisation illegale d'operateur de repetition apres a| <-"},
      {"(?i)?", 2, "Utilisation illegale d'operateur de repetition apres  <-"},
      {"xa?*", 2, "Utilisation illegale d'operateur de repetition apres xa? <-"},
      {"a?{0}", 2, "Utilisation illegale d'operateur de repetition apres a? <-"},
      {"a*{,3}", 2, "Utilisation illegale d'operateur de repetition apres a* <-"},
      {"a{2}{3}", 2, "Utilisation illegale d'operateur de repetition apres a{2} <-"},
      {"a+{3}", 2, "Utilisation illegale d'operateur de repetition apres a+ <-"},
      {"(ab){2}*", 2, "Utilisation illegale d'operateur de repetition apres (ab){2} <-"},
      {"[\\x80-\\xff]", 3, "Utilisation illegale de l'operateur intervalle apres  <-"},
      {"[ab-a]", 3, "Utilisation illegale de l'operateur intervalle apres  <-"},
      {"[a-c-e]", 3, "Utilisation illegale de l'operateur intervalle apres  <-"},
      {"[\\d-e]", 3, "Utilisation illegale de l'operateur intervalle apres  <-"},
      {"[ab-", 3, "Utilisation illegale de l'operateur intervalle apres  <-"},
      {"ab\\", 4, "Caractere d'echappement invalide apres ab <-"},
      {"[\\", 4, "Caractere d'echappement invalide apres  <-"},
      {"\\1", 5, "Reference arriere invalide apres  <-"},
      {"(a\\1)", 5, "Reference arriere invalide apres (a <-"},
      {"ab{2", 6, "Accolade manquante } apres ab <-"},
      {"ab{2,", 6, "Accolade manquante } apres ab <-"},
      {"(?:a.\\d[x-z]", 7, "Parenthese manquante ) apres (?:a.[0-9][x-z] <-"},
      {"a(?i", 7, "Parenthese manquante ) apres a <-"},
      {"a(?-ix)", 7, "Parenthese manquante ) apres a <-"},
      {"[]", 8, "Crochet manquant ] apres  <-"},
      {"[a-", 8, "Crochet manquant ] apres  <-"},
      {"a{1, 3}", 9, "Contenu d'accolade invalide { } apres a <-"},
      {"a{1,2,3}", 9, "Contenu d'accolade invalide { } apres a <-"},
      {"a{3,2}", 9, "Contenu d'accolade invalide { } apres a{3,2} <-"},
      {"()", 12, "Parenthese fermante invalide ) apres ( <-"},
      {"a)", 12, "Parenthese fermante invalide ) apres a <-"},
      {"x\n[^ab]*?$]", 13, "Charactere interdit apres x\\x0A[^ab]*?$ <-"},
      {"a}", 13, "Charactere interdit apres a <-"},
      {"(?x)", 13, "Charactere interdit apres  <-"},
      {"(?", 13, "Charactere interdit apres  <-"},
  };
  for (const auto &row : table) {
    // The constructor compiles and throws at once. Reaching the next line means that a faulty
    // pattern was accepted.
    try {
      TRegExpr expression(row.Pattern);
      ADD_FAILURE() << row.Pattern << " compiles";
    } catch (const ERegExpr &error) {
      EXPECT_EQ(error.ErrorCode, row.Code) << row.Pattern;
      EXPECT_STREQ(error.what(), row.Text) << row.Pattern;
    }
  }
}

TEST(RegexCompiler, WritesThePatternBackInErrors) {
  // The text comes from the nodes and not from the pattern, so it is an equivalent and not a copy.
  // Under (?i) the d returns as D, \w is written out as [0-9A-Za-z_], and a dot inside brackets
  // gains a backslash.
  const std::pair<const char *, const char *> table[] = {
      {"a{2,5}.{3}?\\t[^x]\\*\\x01", "a{2,5}.{3}?\\t[^x]\\*\\x01"},
      {"x(a|b*?)+(?:c)?(?i)d(?-i)\\1", "x(a|b*?)+(?:c)?(?i)D(?-i)\\1"},
      {"[a-c\\d\\S.][^ab]\\w\\s", "[a-c0-9\\S\\.][^ab][0-9A-Za-z_][ \\t\\n\\r\\f]"},
  };
  for (const auto &[pattern, text] : table) {
    RegexProgram program;
    ASSERT_EQ(RegexCompile(program, pattern), RegexError::None) << pattern;
    // The code for success is passed only to get at the text; the words before the pattern are the
    // same for each row.
    EXPECT_EQ(RegexErrorText(RegexError::None, program), std::string("Succes apres ") + text + " <-");
  }
  RegexProgram program;
  RegexCompile(program, std::string(300, 'a'));
  // The message is cut at 100 characters: 35 for the words in front and 65 of the 300 letters. The
  // arrow no longer fits and is lost.
  EXPECT_EQ(RegexErrorText(RegexError::NoMatch, program), "Aucune correspondance trouve apres " + std::string(65, 'a'));
  // A program that was never compiled is accepted too and gives an empty pattern.
  EXPECT_EQ(RegexErrorText(RegexError::NoMemory, {}), "Pas assez de memoire apres  <-");
  EXPECT_EQ(RegexErrorText(RegexError::Unspecific, {}), "Erreur non specifique apres  <-");
  // 14 has no message of its own and gets the general one instead of a read past the table.
  EXPECT_EQ(RegexErrorText(static_cast<RegexError>(14), {}), "Code d'erreur inconnu apres  <-");
}

TEST(RegexCompiler, RefusesProgramsOutOfProportion) {
  std::string pattern;
  // Each of the 10000 optional items can begin a match, and each beginning needs its own copy of
  // all that follows. That would be about 10000 * 10000 / 2 = 50 million nodes from a pattern of
  // 20000 characters, so the compiler has to stop with an error.
  for (int i = 0; i < 5000; ++i) pattern += "a?b?";
  RegexProgram program;
  EXPECT_EQ(RegexCompile(program, pattern), RegexError::NoMemory);
}

} // namespace
