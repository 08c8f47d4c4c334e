/*
 * Starts another message in the open campaign: the person's answer about the old results becomes
 * an OldResults value, and that picks what gets cleared.
 */
#include "session/AnotherMessage.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Loc.h"

std::optional<OldResults> AskAboutResults(TSession &session) {
  // Without results there is nothing to lose, so nobody is asked.
  if (!session.Campaign.HasResults()) return OldResults::Delete;
  const TAct act = AskAct(session.Ask, {.text = Loc("qsImportForgetsTracking"),
                                        .caption = Loc("qsDialogCaptionAttention"),
                                        .acts = {"qsDeleteResults", "qsKeepResults"},
                                        .enterLeaves = true});
  // Leaving the question gives nullopt, which is neither answer.
  if (!act) return std::nullopt;
  return act == "qsDeleteResults" ? OldResults::Delete : OldResults::Keep;
}

void BeginAnotherMessage(TSession &session, OldResults results) {
  if (results == OldResults::Delete) session.Campaign.ClearHtml();
  else session.Campaign.Content.SetSource("");
}
