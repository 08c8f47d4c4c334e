/*
 * Asks questions that can be switched off and remembers which ones are. The answer for SaveAs is a
 * bit in the session's Program, those for the others are flags in its Options, and KeptAs leads
 * from a question to its flag. Ask looks at IsWanted first and calls AskNoMore when the box was
 * ticked.
 */
#include "session/Questions.h"
#include "base/Errors.h"
#include "session/Session.h"
#include "shared/Loc.h"
#include <algorithm>

namespace {

constexpr int saveAsBit = 4; // of TProgramSettings::NoMore, which keeps the oldest of them

// AreSomeOff and AskAllAgain go through this list, so a new question must be added here too, or it
// can't be brought back.
constexpr NoMore AllQuestions[] = {NoMore::SaveAs, NoMore::TextVersion, NoMore::SenderDomain, NoMore::RoutingInstead,
                                   NoMore::RoutingSwitchedOff};

bool TOptions::*KeptAs(NoMore which) {
  switch (which) {
  case NoMore::TextVersion: return &TOptions::NoMoreTestText;
  case NoMore::SenderDomain: return &TOptions::NoMoreCheckDNSChangeTab;
  case NoMore::RoutingInstead: return &TOptions::NoMorePreferUseRouting;
  case NoMore::RoutingSwitchedOff: return &TOptions::NoMoreSMTPPromoteKDWOnAction;
  case NoMore::SaveAs: break;
  }
  // SaveAs has no flag. Callers must treat it before they use the pointer, as following a null one
  // is undefined.
  return nullptr;
}

} // namespace

bool TQuestions::IsWanted(NoMore which) const {
  return which == NoMore::SaveAs ? !(session_.Program.NoMore & saveAsBit) : !(session_.Options.*KeptAs(which));
}

void TQuestions::AskNoMore(NoMore which) {
  if (which == NoMore::SaveAs) {
    session_.Program.NoMore |= saveAsBit;
    return;
  }
  try {
    session_.Options.Change(session_.Folders.ApplicationData(),
                            [noMore = KeptAs(which)](TOptions &options) { options.*noMore = true; });
  } catch (const EFileError &) {
  }
}

bool TQuestions::AreSomeOff() const {
  return std::ranges::any_of(AllQuestions, [this](NoMore which) { return !IsWanted(which); });
}

void TQuestions::AskAllAgain() {
  session_.Program.NoMore &= ~saveAsBit;
  session_.Options.Change(session_.Folders.ApplicationData(), [](TOptions &options) {
    for (const NoMore which : AllQuestions)
      if (which != NoMore::SaveAs) options.*KeptAs(which) = false;
  });
}

std::optional<int> TQuestions::Ask(NoMore which, TQuestion question) {
  if (!IsWanted(which)) return std::nullopt;
  if (question.noMoreText.empty()) question.noMoreText = Loc("qsNoMoreAsk");
  const TAnswer answer = session_.Ask.Ask(question);
  if (answer.noMore && !answer.closed) AskNoMore(which);
  return answer.button;
}
