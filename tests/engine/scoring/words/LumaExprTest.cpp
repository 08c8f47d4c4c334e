/*
 * Checks the criteria that rules are made of, from their text to the values that pass, and then
 * whole rules. ParseCriterion fills a TLumaExpr, and EvalValues applies it to a list of values.
 * Wrong criteria raise ERuleError, whose message two paths use differently: the compiler refuses
 * the source and reports the line, while loading a finished database leaves out just the wrong
 * rule.
 */
#include "engine/blocks/BlockMatch.h"
#include "engine/scoring/words/RuleExpression.h"
#include "tools/keywords/KeywordCompiler.h"
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Folds three outcomes into one text: the error message, "parsed", or "never" when ParseCriterion
// returns false without an error. An ERegExpr isn't caught here, which is why the bad pattern has
// a check of its own.
std::string ErrorOf(std::string_view criterion) {
  TLumaExpr expression;
  try {
    return expression.ParseCriterion(criterion) ? "parsed" : "never";
  } catch (const ERuleError &error) {
    EXPECT_TRUE(expression.Invalid);
    return error.what();
  }
}

TEST(LumaExpr, SaysWhatIsWrong) {
  // Longer than the 40 characters that a message quotes before it cuts off with dots.
  const std::string longName(50, 'x');
  const std::pair<std::string, std::string> criteria[] = {
      {" ", "Critere vide"},
      {"2+Name=a", "Operateur inconnu : -> +Name=a"},
      {"Name", "Variable manquante : -> Name"},
      {"Name#a", "operateur inconnu : -> #a"},
      {"Name=", "expression reguliere manquante"},
      {"=a", "Variable manquante"},
      {"foo(Name)=a", "Fonction inconnue : -> foo"},
      {"Alias$=Nowhere", "Section inconnue"},
      {"Nobody=a", "Variable inconnue : -> Nobody"},
      {longName + "=a", "Variable inconnue : -> " + longName.substr(0, 40) + "..."},
      {"2", "never"},
      {"2<", "never"},
      {"Name$", "never"},
      {"@X-Mailer=a", "parsed"},
      {"name=a", "parsed"},
  };
  for (const auto &[text, expected] : criteria) EXPECT_EQ(ErrorOf(text), expected) << text;
  EXPECT_THROW(TLumaExpr().ParseCriterion("Name=(a"), ERegExpr);
}

TEST(LumaExpr, TakesACriterionApart) {
  TLumaExpr expression;
  // "2<" asks for more than two and so becomes 3, and the bounds [3,1] are put in order. The
  // pattern is all that follows "!=", with its leading blank and the second equals sign.
  ASSERT_TRUE(expression.ParseCriterion("2< len(Subject)[3,1] != a=b"));
  EXPECT_EQ(expression.MinCount, 3);
  EXPECT_EQ(expression.Variable.View(), "Subject");
  EXPECT_EQ(expression.VariableId, 7);
  EXPECT_EQ(expression.FunctionIndex, 8);
  EXPECT_EQ(expression.FirstIndex, 1);
  EXPECT_EQ(expression.LastIndex, 3);
  EXPECT_EQ(expression.Operator, TLumaExpr::None);
  EXPECT_EQ(expression.Pattern.View(), " a=b");
  EXPECT_EQ(GetVariableId("AdnSize"), 124);
}

TEST(LumaExpr, CountsTheValuesThatPass) {
  const std::string values = "ann@a.example bob@b.example carl@a.example";
  const struct {
    const char *Criterion;
    int32_t Count;
    std::vector<std::string> Matched;
  } table[] = {{"aftat(Emails)=a.example", 2, {"carl@a.example", "ann@a.example"}},
               {"aftat(Emails)<>a.example", 1, {"bob@b.example"}},
               {"aftat(Emails)==a.example", 0, {}},
               {"Emails==example", 3, {"ann@a.example", "bob@b.example", "carl@a.example"}},
               {"2<Emails=a.example", 0, {"carl@a.example", "ann@a.example"}},
               {"Emails[1,1]=example", 1, {"bob@b.example"}}};
  for (const auto &row : table) {
    TLumaExpr expression;
    ASSERT_TRUE(expression.ParseCriterion(row.Criterion));
    TBlockList list, matched;
    GetBlockWordList(values, list, cbBlank);
    EXPECT_EQ(expression.EvalValues(list, matched, nullptr), row.Count) << row.Criterion;
    std::vector<std::string> found;
    for (const TBlock value : matched) found.push_back(value.Str());
    EXPECT_EQ(found, row.Matched) << row.Criterion;
  }
}

TEST(Rules, DeepParenthesesAreRefused) {
  // 32 levels must still work. 100,000 have to end in an ERuleError before the recursion uses up
  // the stack.
  const auto nested = [](size_t depth) { return std::string(depth, '(') + "Name=a" + std::string(depth, ')'); };
  EXPECT_NO_THROW(TRuleExpression::Parse(nested(32), nullptr));
  EXPECT_THROW(TRuleExpression::Parse(nested(100'000), nullptr), ERuleError);
}

// The errors expected below carry line numbers of this text, counted from 1 with the heading.
// "Named" refers to S, which comes later and must still be found.
constexpr std::string_view Bad = "=== R: rules\nGood:Name=a\nBad:Nobody=a\nWorse:(Name=a)&(Name=(b)\nNamed:Alias$=S\n"
                                 "Lost:Alias$=T\n=== S: values\na\n";

TEST(Rules, OfOurOwnSourcesAreChecked) {
  TKeywordCompiler compiler;
  compiler.AddSource("own", Bad);
  // One wrong rule is enough for an empty result, yet all the errors are gathered.
  EXPECT_EQ(compiler.Compile(), "");
  EXPECT_THAT(compiler.Errors(), ElementsAre("own:3: Variable inconnue : -> Nobody",
                                             "own:4: parentheses or signs are wrong", "own:6: Section inconnue"));
}

TEST(Rules, OfAFileAreLeftOutWhenTheyAreWrong) {
  // The compiler refuses such rules, so they are put into a good database.
  TKeywordCompiler compiler;
  compiler.AddSource("file", "=== R: rules\nGood:Name=a\nWrong:Cause=a\nNamed:Alias$=S\n=== S: values\na\n");
  std::string database = compiler.Compile();
  // Both texts have seven bytes, so the lengths and offsets in the database stay valid and only
  // the variable is unknown.
  database.replace(database.find("Cause=a"), 7, "Nobod=a");
  const TKeywordBase::TPointer base = TKeywordBase::FromBytes(database);
  EXPECT_THAT(base->LeftOut(), ElementsAre("section 1, \"Wrong:Nobod=a\": Variable inconnue : -> Nobod"));
  EXPECT_EQ(base->Lines(*base->FindSection("R")).size(), 2);
}

} // namespace
