#include "sending/UnsubscribeLine.h"
#include "shared/Emails.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

namespace {

/// A build puts the recipient's own link in its place.
constexpr const char *Placeholder = "http://YourUnsubscribeLink";

bool IsByService(UnsubscribeKind kind) {
  return kind == UnsubscribeKind::Service || kind == UnsubscribeKind::ServiceConfirmed;
}

UnsubscribeKind KindOf(const TCampaign &campaign) {
  return static_cast<UnsubscribeKind>(campaign.Preferences.Tracking.UnsubscribeKind);
}

/// People whose request can't be read by the service write to somebody: to the sender, when nobody else is named.
void GiveContact(TCampaign &campaign) {
  if (!IsByService(KindOf(campaign)) || !TrimView(campaign.Preferences.Tracking.UnsubscribeAdmin).empty()) return;
  for (const std::string &address : {campaign.Content.HeaderInfos.FromMail, campaign.Preferences.Smtp.Sender}) {
    if (!IsEmail(Trim(address))) continue;
    return campaign.ChangePreferences(
        [&](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeAdmin = Trim(address); });
  }
}

/// Templates bring it.
bool HasLine(const TMessageContent &content) { return content.HaveYourUnsubscribeLink(UnsubscribeKind::Own); }

std::string WithLine(const std::string &html) {
  const std::string line =
      "<p align=\"center\" style=\"font-family: Arial, Helvetica, sans-serif; font-size: 12px\"><a href=\"" +
      std::string(Placeholder) + "\">" + HtmlToText(Loc("qsUnsubscribeLine")) + "</a></p>\r\n";
  const size_t end = LowerText(html).rfind("</body");
  return end == std::string::npos ? html + "\r\n" + line : html.substr(0, end) + line + html.substr(end);
}

std::string LineOfText() { return "\r\n\r\n" + Loc("qsUnsubscribeLine") + ": " + Placeholder + "\r\n"; }

} // namespace

void AddUnsubscribeLine(TCampaign &campaign) {
  TMessageContent &content = campaign.Content;
  if (!IsByService(KindOf(campaign)))
    campaign.ChangePreferences([](TCampaignPreferences &settings) {
      settings.Tracking.UnsubscribeKind = static_cast<int>(UnsubscribeKind::Service);
    });
  const std::string text = content.GetText();
  const bool needsLine = !TrimView(text).empty() && !content.HaveYourUnsubscribeLinkInText();
  content.SetBoth(HasLine(content) ? content.GetSource() : WithLine(content.GetSource()),
                  needsLine ? TrimRightChars(text, "\r\n") + LineOfText() : text);
  content.Change([](TMessageRecords &message) { message.Links.AddTrackedLink(Placeholder, true); });
}

void AddUnsubscribeLine(TMessageSnapshot &message) {
  if (!IsByService(message.Tracking.UsbKind)) message.Tracking.UsbKind = UnsubscribeKind::Service;
  message.Html = WithLine(message.Html);
  message.Links.AddTrackedLink(Placeholder, true);
  if (!TrimView(message.Text).empty() && message.Text.find(Placeholder) == std::string::npos)
    message.Text += LineOfText();
}

bool PrepareUnsubscribing(TSession &session, TSendDialogs &dialogs) {
  TCampaign &campaign = session.Campaign;
  const bool isNeeded = campaign.Content.TrackingActive && campaign.Content.HasHtml() &&
                        KindOf(campaign) != UnsubscribeKind::None && !campaign.Content.Links.IsLinkForUSB();
  if (isNeeded && HasLine(campaign.Content)) {
    AddUnsubscribeLine(campaign); // it only lacks the page that it leads to
  } else if (isNeeded) {
    const TAnswer answer = session.Ask.Ask({.text = LocFormat("qsAddUnsubscribeLine", Loc("qsUnsubscribeLine")),
                                            .caption = Loc("qsDialogCaptionAttention"),
                                            .buttons = Buttons::YesNo,
                                            .picture = Picture::Question,
                                            .buttonCaptions = "YesBut=qsAddUnsubscribeLineYes\r\n"
                                                              "NoBut=qsAddUnsubscribeLineNo"});
    if (answer.button != Modal::Yes) {
      if (!answer.closed) dialogs.ShowPlace(SendPlace::Links);
      return false;
    }
    AddUnsubscribeLine(campaign);
  }
  GiveContact(campaign);
  return true;
}
