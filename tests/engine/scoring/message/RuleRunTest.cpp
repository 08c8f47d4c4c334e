/*
 * Runs rule expressions against messages and checks which rules fire, under which names and with
 * how many points. Rules come as dictionary text through MakeDico, and TVariables puts values
 * chosen by the test in place of those a real message would give. The rules then run through
 * CheckRuleSection, FirstMatchingRule, EvalRuleLine or EvalExpression, which ask the message for
 * values through SetRegexFields. Points and names gather in SpamState, so a test that runs several
 * sections on one message clears it in between.
 */
#include "Dictionary.h"
#include "engine/scoring/message/ParsedMsg.h"
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

/// A message whose variables a test sets.
class TVariables : public TParsedMsg {
public:
  using TParsedMsg::TParsedMsg;
  // Values by variable id. An id without an entry keeps what the message itself gives, while an
  // entry with an empty list means a variable without values.
  std::map<int32_t, std::vector<std::string>> Set;

  // The base class fills the list first, and a value set by the test then replaces all of it.
  // Without Clear() the values of the message would stand before those of the test and shift
  // indexes such as http[0].
  void SetRegexFields(int32_t id, TBlock name, TBlockList *values) override {
    TParsedMsg::SetRegexFields(id, name, values);
    if (const auto own = Set.find(id); own != Set.end()) {
      values->Clear();
      for (const std::string &text : own->second) values->AddBlock(text, true, false);
    }
  }
};

TEST(RuleRun, ExampleRulesFireAndDont) {
  // Each with values with which it fires, and values with which it doesn't.
  using TValues = std::map<std::string_view, std::vector<std::string>>;
  // The values that don't fire miss by one detail. http[0] looks at the first value alone, so a
  // .scr link in second place doesn't count. alpha(Subject) keeps letters only, so 79 letters, two
  // spaces and an exclamation mark stay one short of the 80 wanted. 1=Domain fails as soon as two
  // domains match.
  const struct {
    std::string_view Rule;
    TValues Fires, Doesnt;
  } cases[] = {
      {R"(Bad-TLD:AdnFrom=\.cnc>?$)", {{"AdnFrom", {"llb.cnc>"}}}, {{"AdnFrom", {"llb.com>"}}}},
      {R"(D340-12:(Tags<>A)&(http[0]=(?i)\.scr/?$))",
       {{"Tags", {"HF"}}, {"http", {"a.example/x.SCR", "b.example"}}},
       {{"Tags", {"HF"}}, {"http", {"b.example", "a.example/x.scr"}}}},
      {"OnlyOneSuspectDomain:(1=Domain=.)&(SpamCause=SuspectDomain)",
       {{"Domain", {"a.example"}}, {"SpamCause", {"SuspectDomain (50)"}}},
       {{"Domain", {"a.example", "b.example"}}, {"SpamCause", {"SuspectDomain (50)"}}}},
      {R"(InviTable:(TagParam=^table\.border=0$)+(TagParam=^(table|td)\.align=center$))",
       {{"TagParam", {"table.border=0", "td.align=center"}}},
       {{"TagParam", {"table.border=0", "p.align=center"}}}},
      {"A318-02:(Tags=T)&(adnParts=^[amrth]*$)&(alpha(Subject)=^.{80,}$)",
       {{"Tags", {"T"}}, {"adnParts", {"am"}}, {"Subject", {std::string(80, 'x')}}},
       {{"Tags", {"T"}}, {"adnParts", {"am"}}, {"Subject", {std::string(79, 'x') + "  !"}}}},
      {"A309-03:(Alias$=EmailNames)&(User=^(infos?|contact)$)",
       {{"Alias", {"Smith"}}, {"User", {"info"}}},
       {{"Alias", {"Shop"}}, {"User", {"info"}}}},
      {"A342-02:(Counts=^H0)&((@http=^//)|(@https=^//))",
       {{"Counts", {"H0I0"}}, {"@Hdr", {"//a.example"}}},
       {{"Counts", {"H1I0"}}, {"@Hdr", {"//a.example"}}}},
      {"@ZIP:counts=Z1", {{"Counts", {"H0Z1"}}}, {{"Counts", {"H0Z0"}}}},
  };
  for (const auto &c : cases) {
    // The ZIP section serves the case @ZIP:counts=Z1, a gate: when its test holds, the rules of
    // ZIP run. With H0Z0 the rule Inner would match, but the gate stays shut and nothing fires.
    TLsDico dico =
        MakeDico("=== EmailNames: values hashed\nSmith\n=== ZIP: rules\n<7>Inner:Counts=Z\n=== R: rules\n<5>" +
                 std::string(c.Rule));
    for (const bool fires : {true, false}) {
      // A new message for each run, so that no points or values carry over from the run before.
      TVariables message(&dico);
      // The case sets @Hdr while its rule asks @http and @https. That works because header field
      // variables share one id, whatever name follows the @.
      for (const auto &[name, values] : fires ? c.Fires : c.Doesnt) message.Set[GetVariableId(name)] = values;
      // The section holds one rule, so the number of rules fired is 1 or 0 and can be compared
      // with the bool. For the gate, the one counted is Inner.
      EXPECT_EQ(message.CheckRuleSection("R", false), fires) << c.Rule;
    }
  }
}

// After &, a second test of the same variable looks at the value that met the first. "ca" meets
// Name=a but has no b, so And fails; Plus looks at all values again and finds "b". An index of its
// own, as in Name[1], also frees the test from the narrowing. Not fails because "ca" contains a c,
// and Other because the message has no such header fields.
TEST(RuleRun, AmpersandNarrowsPlusDoesNot) {
  TLsDico dico = MakeDico("=== R: rules\n<1>And:(Name=a)&(Name=b)\n<1>Plus:(Name=a)+(Name=b)\n"
                          "<1>Range:(Name=a)&(Name[1]=b)\n<1>Not:(Name=a)&(Name<>c)\n<1>Other:(@One=a)&(@Two=b)\n");
  TVariables message(&dico);
  message.Set[GetVariableId("Name")] = {"ca", "b"};
  std::vector<std::string> fired;
  TBlock name;
  for (const TLsLine &line : dico.Lines("R"))
    if (message.EvalRuleLine(line, name)) fired.push_back(name.Str());
  EXPECT_THAT(fired, ElementsAre("Plus", "Range"));
}

// The two fields share one variable id, so narrowing by & must also compare their names. Otherwise
// @Two=b would be tried on "a", the value of One.
TEST(RuleRun, HeaderFieldsOfDifferentNamesAreDifferentVariables) {
  TLsDico dico = MakeDico("=== R: rules\n<1>Both:(@One=a)&(@Two=b)\n");
  TParsedMsg message(&dico);
  message.LoadFromBlock("One: a\nTwo: b\n\n", true);
  EXPECT_TRUE(message.FirstMatchingRule("R"));
}

// A number before the name is compared with how many values match: 1< wants two or more, 2=
// exactly two. 3> wants fewer than three, but 1> fails on no match at all. == wants a match from
// all values and at least one value, while != and <> hold on an empty list. An index past the end,
// as in Name[2]<>a with two values, fails even with <>. Signs have no precedence: reading from the
// left, a true side ends at | and a false one at &, unless brackets group them.
TEST(RuleRun, CountsOfValues) {
  const struct {
    std::string_view Rule;
    std::vector<std::string> Values;
    bool Holds;
  } cases[] = {
      {"1<Name=a", {"a", "a"}, true},
      {"1<Name=a", {"a", "b"}, false},
      {"1>Name=a", {"b"}, false},
      {"3>Name=a", {"a", "a"}, true},
      {"3>Name=a", {"a", "a", "a"}, false},
      {"2=Name=a", {"a", "a", "b"}, true},
      {"Name==a", {"a", "ab"}, true},
      {"Name==a", {"a", "b"}, false},
      {"Name!=a", {"b", "c"}, true},
      {"Name!=a", {"b", "a"}, false},
      {"Name<>a", {}, true},
      {"Name!=a", {}, true},
      {"Name=.", {}, false},
      {"Name==.", {}, false},
      {"Name[3,1]=a", {"a", "b", "b", "b", "a"}, false},
      {"Name[3,1]=a", {"b", "b", "b", "a"}, true},
      {"Name[2]<>a", {"a", "b"}, false},
      {"befat(Name)=^a$", {"a@b"}, true},
      {"aftat(Name)=^b$", {"a@b"}, true},
      {"cvd(Name)=^Cvd$", {"Ba7"}, true},
      {"sort(Name)=^abc$", {"cab"}, true},
      {"class(Name)=^1.2.3$", {"1.2.3.4"}, true},
      {"atsort(Name)=^ab$", {"ba@c"}, true},
      {"len(Name)=^3$", {"abc"}, true},
      {"rev(Name)=^cba$", {"abc"}, true},
      {"lower(Name)=^abc$", {"ABC"}, true},
      {"alpha(Name)=^ab$", {"a, b!"}, true},
      {"(Name=a)|(Name=b)&(Name=c)", {"a"}, true}, // what stands before a sign decides
      {"(Name=c)&(Name=a)|(Name=a)", {"a"}, false},
      {"((Name=c)&(Name=a))|(Name=a)", {"a"}, true},
      {R"((Name=\(a)&(Name=b))", {"(ab"}, true},
  };
  for (const auto &c : cases) {
    // X: gives the rule a name but no points, which FirstMatchingRule doesn't need.
    TLsDico dico = MakeDico("=== R: rules\nX:" + std::string(c.Rule));
    TVariables message(&dico);
    message.Set[GetVariableId("Name")] = c.Values;
    EXPECT_EQ(message.FirstMatchingRule("R"), c.Holds) << c.Rule << " " << testing::PrintToString(c.Values);
    TBlock name;
    // The bare expression, without dictionary or name, must agree with the rule parsed from the
    // section, also as a second evaluation on the same message.
    EXPECT_EQ(message.EvalExpression(c.Rule, name), c.Holds) << c.Rule;
  }
}

// A gate adds its own points to those of the rules behind it: One gets 10 + 5 = 15 and Three 30 +
// 5 = 35. Inner has a gate back to Main, which must not start Main again, so Last appears once. In
// Uses, a section name before $= stands for its rules that hold: Three fits T*, and One and Three
// make more than one.
TEST(RuleRun, GatesLeadToOtherSections) {
  TLsDico dico = MakeDico(R"(=== Main: rules
<5>@Inner:Name=a
<7>Last:Name=a
=== Inner: rules
<10>One:Name=a
<20>Two:Name=b
<30>Three:Name=a
<1>@Main:Name=a
=== Uses: rules
<3>Any:Inner$=T*
<4>Both:1<Inner$=*
)");
  TVariables message(&dico);
  message.Set[GetVariableId("Name")] = {"a"};
  // Counts One, Three and Last; the gate that led to the first two isn't counted itself.
  EXPECT_EQ(message.CheckRuleSection("Main", false), 3);
  EXPECT_EQ(message.SpamState.Cause, "^Inner--One (15);^Inner--Three (35);^Last (7)");
  // Causes are appended to what is there, so the text of the run before has to go first.
  message.SpamState.Clear();
  EXPECT_EQ(message.CheckRuleSection("Uses", false), 2);
  EXPECT_EQ(message.SpamState.Cause, "^Any (3);^Both (4)");
  message.SpamState.Clear();
  message.SpamState.Score = 290;
  // With true the run stops once the score reaches the limit: 290 + 15 = 305 after One, so Three
  // and Last aren't tried.
  EXPECT_EQ(message.CheckRuleSection("Main", true), 1) << "ends at 300";
  std::string cause = "x";
  // Stops at the first rule that holds and appends its name to the text passed in, here the x,
  // without points or ^.
  EXPECT_EQ(message.CountRuleSection("Main", cause), 1);
  EXPECT_EQ(cause, "xInner--One");
  TBlock name;
  int32_t score = 0;
  // Asked directly, One has its own 10 points, without the 5 of the gate in Main.
  EXPECT_TRUE(message.FirstMatchingRule("Inner", &name, &score));
  EXPECT_EQ(name.View(), "One");
  EXPECT_EQ(score, 10);
}

// The second rule asks for the cause that the first one writes. SpamCause must therefore be read
// when Then is tried: values kept from before First fired would lack its name, and the count would
// be 1.
TEST(RuleRun, SeesWhatChangesWhileItRuns) {
  TLsDico dico = MakeDico("=== R: rules\n<5>First:Name=a\n<5>Then:SpamCause=First\n");
  class TScored : public TVariables {
  public:
    using TVariables::TVariables;
    void SetRegexFields(int32_t id, TBlock name, TBlockList *values) override {
      TVariables::SetRegexFields(id, name, values);
      // Adds the cause as it stands at the moment of asking. 31 has to be the id that
      // GetVariableId gives for SpamCause.
      if (id == 31) values->AddBlock(SpamState.Cause, true, false);
    }
  } message(&dico);
  message.Set[GetVariableId("Name")] = {"a"};
  EXPECT_EQ(message.CheckRuleSection("R", false), 2);
}

} // namespace
