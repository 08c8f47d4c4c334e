/*
 * Puts a conflict between two versions to the person and turns the chosen act into true or false.
 */
#include "shared/WhoseVersion.h"
#include "base/Errors.h"
#include "shared/Acts.h"
#include "shared/Loc.h"

bool DoesMineHold(TAsk *ask, const std::string &name) {
  if (!ask) return true;
  const TAct act = AskAct(*ask, {.text = LocFormat("qsOthersEntry", name),
                                 .caption = Loc("qsDialogCaptionAttention"),
                                 .acts = {"qsKeepMyVersion", "qsOthersEntryTheirs"}});
  // No answer must not pass for a choice of either version.
  if (!act) throw EAbort();
  return act == "qsKeepMyVersion";
}
