#include "shared/WhoseVersion.h"
#include "base/Errors.h"
#include "shared/Ask.h"
#include "shared/Loc.h"

bool DoesMineHold(TAsk *ask, const std::string &name) {
  if (!ask) return true;
  const TAnswer answer = ask->Ask({.text = LocFormat("qsOthersEntry", name),
                                   .caption = Loc("qsDialogCaptionAttention"),
                                   .buttons = Buttons::YesNo,
                                   .picture = Picture::Question,
                                   .buttonCaptions = "YesBut=qsKeepMyVersion\r\nNoBut=qsOthersEntryTheirs"});
  if (answer.closed) throw EAbort();
  return answer.button == Modal::Yes;
}
