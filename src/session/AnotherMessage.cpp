#include "session/AnotherMessage.h"
#include "session/Session.h"
#include "shared/Loc.h"

void BeginAnotherMessage(TSession &session) {
  TCampaign &campaign = session.Campaign;
  const TQuestion forget{.text = Loc("qsImportForgetsTracking"),
                         .caption = Loc("qsDialogCaptionAttention"),
                         .buttons = Buttons::YesNo,
                         .picture = Picture::Question,
                         .buttonCaptions = "YesBut=qsDeleteResults\r\nNoBut=qsCancel",
                         .defaultButton = Modal::No,
                         .destroys = true};
  if (!campaign.HasResults() || session.Ask.Ask(forget).button == Modal::Yes) campaign.ClearHtml();
  else campaign.Content.SetSource("");
}
