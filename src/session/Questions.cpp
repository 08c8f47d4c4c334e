#include "session/Questions.h"
#include "base/Errors.h"
#include "session/Session.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"

namespace {

constexpr int saveAsBit = 4; // of TProgramSettings::NoMore, which keeps the oldest of them

struct TKept {
  const char *key;
  bool TOptions::*noMore;
};

TKept KeptAs(NoMore which) {
  switch (which) {
  case NoMore::TextVersion: return {"NoMoreTestText", &TOptions::NoMoreTestText};
  case NoMore::SenderDomain: return {"NoMoreCheckDNSChangeTab", &TOptions::NoMoreCheckDNSChangeTab};
  case NoMore::RoutingInstead: return {"NoMorePreferUseRouting", &TOptions::NoMorePreferUseRouting};
  case NoMore::RoutingSwitchedOff: return {"NoMoreSMTPPromoteKDWOnAction", &TOptions::NoMoreSMTPPromoteKDWOnAction};
  case NoMore::SaveAs: break;
  }
  return {};
}

} // namespace

bool TQuestions::IsWanted(NoMore which) const {
  return which == NoMore::SaveAs ? !(session_.Program.NoMore & saveAsBit) : !(session_.Options.*KeptAs(which).noMore);
}

void TQuestions::AskNoMore(NoMore which) {
  if (which == NoMore::SaveAs) {
    session_.Program.NoMore |= saveAsBit;
    return;
  }
  const auto [key, noMore] = KeptAs(which);
  session_.Options.*noMore = true;
  try {
    TOptionsFile(session_.Folders.ApplicationData()).Change([key = key](TIni &options) {
      options.WriteBool("Options", key, true);
    });
  } catch (const EFileError &) {
  }
}

std::optional<int> TQuestions::Ask(NoMore which, TQuestion question) {
  if (!IsWanted(which)) return std::nullopt;
  if (question.noMoreText.empty()) question.noMoreText = Loc("qsNoMoreAsk");
  const TAnswer answer = session_.Ask.Ask(question);
  if (answer.noMore && !answer.closed) AskNoMore(which);
  return answer.button;
}
