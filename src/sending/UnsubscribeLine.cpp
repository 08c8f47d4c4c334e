#include "sending/UnsubscribeLine.h"
#include "message/LinkPlaces.h"
#include "shared/Acts.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

namespace {

bool IsByService(UnsubscribeKind kind) {
  return kind == UnsubscribeKind::Service || kind == UnsubscribeKind::ServiceConfirmed;
}

bool LacksLink(const TMessageSnapshot &message) {
  return message.Tracking.Active && (message.HasHtml || !TrimView(message.Text).empty()) &&
         message.Tracking.UsbKind != UnsubscribeKind::None && !message.Links.IsLinkForUSB();
}

/// Templates bring it. Then it only lacks the page that it leads to.
bool HasLine(std::string_view text) { return PosFromNoCase(UnsubscribePlaceholder, text) != std::string_view::npos; }

std::string HtmlWithLine(const std::string &html) {
  if (HasLine(html)) return html;
  const std::string line =
      "<p align=\"center\" style=\"font-family: Arial, Helvetica, sans-serif; font-size: 12px\"><a href=\"" +
      std::string(UnsubscribePlaceholder) + "\">" + HtmlToText(Loc("qsUnsubscribeLine")) + "</a></p>\r\n";
  const size_t end = LowerText(html).rfind("</body");
  return end == std::string::npos ? html + "\r\n" + line : html.substr(0, end) + line + html.substr(end);
}

std::string TextWithLine(const std::string &text) {
  if (TrimView(text).empty() || HasLine(text)) return text;
  return TrimRightChars(text, "\r\n") + "\r\n\r\n" + Loc("qsUnsubscribeLine") + ": " +
         std::string(UnsubscribePlaceholder) + "\r\n";
}

} // namespace

TMessageSnapshot MessageToSend(const TSession &session) {
  TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  if (!LacksLink(message)) return message;
  if (!IsByService(message.Tracking.UsbKind)) message.Tracking.UsbKind = UnsubscribeKind::Service;
  if (message.HasHtml) message.Html = HtmlWithLine(message.Html);
  message.Text = TextWithLine(message.Text);
  message.Links.AddTrackedLink(UnsubscribePlaceholder, true);
  return message;
}

void AddUnsubscribeLine(TCampaign &campaign) {
  TMessageContent &content = campaign.Content;
  campaign.ChangePreferences([](TCampaignPreferences &settings) {
    int &kind = settings.Tracking.UnsubscribeKind;
    if (!IsByService(static_cast<UnsubscribeKind>(kind))) kind = static_cast<int>(UnsubscribeKind::Service);
  });
  content.SetBoth(content.HasHtml() ? HtmlWithLine(content.GetSource()) : content.GetSource(),
                  TextWithLine(content.GetText()));
  content.Change([](TMessageRecords &message) { message.Links.AddTrackedLink(UnsubscribePlaceholder, true); });
}

bool PrepareUnsubscribing(TSession &session, TSendDialogs &dialogs) {
  TCampaign &campaign = session.Campaign;
  if (LacksLink(session.Snapshot(BuildPurpose::Send))) {
    const bool isTextOnly = !campaign.Content.HasHtml();
    if (!HasLine(isTextOnly ? campaign.Content.GetText() : campaign.Content.GetSource())) {
      TActQuestion question{.text = LocFormat("qsAddUnsubscribeLine", Loc("qsUnsubscribeLine")),
                            .caption = Loc("qsDialogCaptionAttention"),
                            .acts = {"qsAddUnsubscribeLineYes"}};
      if (!isTextOnly) question.acts.push_back("qsAddUnsubscribeLineNo");
      const TAct act = AskAct(session.Ask, question);
      if (act != "qsAddUnsubscribeLineYes") {
        if (act) dialogs.ShowPlace(SendPlace::Links);
        return false;
      }
    }
    AddUnsubscribeLine(campaign);
  }
  return true;
}
