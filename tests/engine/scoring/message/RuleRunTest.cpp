#include "Dictionary.h"
#include "engine/scoring/message/ParsedMsg.h"
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

/// A message whose variables a test sets.
class TVariables : public TParsedMsg {
public:
  using TParsedMsg::TParsedMsg;
  std::map<int32_t, std::vector<std::string>> Set;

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
    TLsDico dico =
        MakeDico("=== EmailNames: values hashed\nSmith\n=== ZIP: rules\n<7>Inner:Counts=Z\n=== R: rules\n<5>" +
                 std::string(c.Rule));
    for (const bool fires : {true, false}) {
      TVariables message(&dico);
      for (const auto &[name, values] : fires ? c.Fires : c.Doesnt) message.Set[GetVariableId(name)] = values;
      EXPECT_EQ(message.CheckRuleSection("R", false), fires) << c.Rule;
    }
  }
}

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

TEST(RuleRun, HeaderFieldsOfDifferentNamesAreDifferentVariables) {
  TLsDico dico = MakeDico("=== R: rules\n<1>Both:(@One=a)&(@Two=b)\n");
  TParsedMsg message(&dico);
  message.LoadFromBlock("One: a\nTwo: b\n\n", true);
  EXPECT_TRUE(message.FirstMatchingRule("R"));
}

} // namespace
