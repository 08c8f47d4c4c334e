// Messages that aren't spam and yet no ordinary mail: advertising that tells its sender, and what should be looked at.
#include "engine/scoring/judging/LsMsg.h"

/// The first rule that holds decides alone.
bool TlsMsg::TakeRuleVerdict(std::string_view section, int32_t state) {
  TBlock name;
  int32_t score = 0;
  if (!FirstMatchingRule(section, &name, &score)) return false;
  // What earlier checks added is dropped, so the rule's score stands alone; without a matching
  // rule SpamState isn't touched.
  SpamState.Clear();
  SpamState.AddScore(score, name.View());
  SpamState.State = state;
  return true;
}

void TlsMsg::CheckCE() {
  if ((!HasOption(loCommercial) && !Profiles.Exists("CheckCE")) || Holds("No-CE")) return;
  if (TakeRuleVerdict("DCE-Regex", lsDirectCommercial)) return;
  // Without commercial words only a rule can decide. With them the mail is commercial in any case,
  // and keeps its earlier score if no rule matches.
  if (!CheckWordGroups("CommercialWordGroups")) TakeRuleVerdict("MCE-Regex", lsCommercial);
  else if (!TakeRuleVerdict("PCE-Regex", lsCommercialSender)) SpamState.State = lsCommercial;
}

void TlsMsg::ScoreAllWords(std::string_view section) {
  MatchSectionScore(section, NameWords, 0, false, "%s in alias");
  MatchSectionScore(section, SubjectWords, 0, false, "%s in subject");
  MatchSectionScore(section, BodyWords, 0, false, "");
}

void TlsMsg::CheckSuspect() {
  if ((!HasOption(loSuspect) && !Profiles.Exists("CheckSuspect")) || Holds("No-SuspectEmail")) return;
  // SpamState serves as a blank sheet for these checks, so the former state is kept here. It comes
  // back whole if the score isn't above 0; otherwise just its Agent does.
  const TSpamState before = SpamState;
  SpamState.Clear();
  ScoreAllWords("SuspectEmail-Words");
  if (SpamState.Score > 0) ScoreAllWords("LegitEmail-Words");
  CheckRuleSection("SuspectEmail-Regex", false);
  if (SpamState.Score > 0) {
    SpamState.State = lsSuspect;
    SpamState.Agent = before.Agent;
  } else {
    SpamState.Assign(before);
  }
}
