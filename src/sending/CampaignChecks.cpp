/*
 * Decides whether a campaign can be sent as it stands, and if not, tells the person why and where
 * to mend it. Each check returns a refusal with its text, the page and perhaps the field to show,
 * or nothing. CampaignFaults runs them in a fixed order and gathers the refusals, CheckCampaign
 * returns the first of these, and CheckPreview is content with references and headers. TellRefusal
 * shows one refusal and then leads to its place.
 */
#include "sending/CampaignChecks.h"
#include "base/Files.h"
#include "message/TrackingUrls.h"
#include "sending/HeaderChecks.h"
#include "session/Senders.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <fmt/format.h>

namespace {

// The most that passes: 151 tracked links are accepted, 152 are refused.
constexpr int MostTrackedLinks = 151;
// In bytes of the finished URL; exactly 2048 still passes.
constexpr size_t LongestLink = 2048;
constexpr std::string_view SampleServers[] = {"smtp.example.com", "smtp.example.org", "smtp.example.net"};

using TRefusal = std::optional<TSendRefusal>;

/// With the longest address that a recipient may have.
TRefusal CheckLinksLength(const TMessageSnapshot &message) {
  const std::string email = Loc("~emailTRKMaster"), md5 = lowercaseStringToMd5(email, Utf8CodePage);
  // The length is taken after the tracking parts and the address are put in, so a link that is
  // short in the message can still fail. The opening link and untracked ones are left out.
  for (const TTrackedLink &link : message.Links.Items()) {
    if (!link.Tracked || link.LinkId == TTrackedLinks::OpeningId) continue;
    const std::string marked = GetTRKURL(message, link.Url, link.LinkId, false, link.Unsubscribe);
    if (GetTRKURLFinal(message, marked, email, md5, InterfaceLanguage(), AddressPart::Whole).size() > LongestLink)
      return TSendRefusal{Loc("qsLinkTooLong"), SendPlace::Links};
  }
  return std::nullopt;
}

// Tells whether a field in a tracked link is the id of one of the message's references.
// Unsubscribe links don't count, and without tracking or references there is nothing to find.
bool HasReferenceInTrackedLink(const TMessageSnapshot &message) {
  if (!message.Tracking.Active || !message.References) return false;
  for (const TTrackedLink &link : message.Links.Items())
    if (link.Tracked && !link.Unsubscribe)
      for (const std::string_view field : FieldsOf(link.Url))
        if (message.References->GetReferenceWithID(field)) return true;
  return false;
}

std::string LabelOf(HeaderKind header) {
  const auto key = [&]() -> std::string {
    switch (header) {
    case HeaderKind::From: return "qsHeader02";
    case HeaderKind::To: return "qsHeader07";
    case HeaderKind::ReplyTo: return "qsHeader05";
    case HeaderKind::Cc: return "qsHeader09";
    case HeaderKind::Confirmation: return "qsHeader17";
    default: return "";
    }
  }();
  // Headers without a text of their own show their plain name. HeaderNames is indexed by the
  // enum's value, so both must keep the same order.
  if (key.empty()) return std::string(HeaderNames[static_cast<size_t>(header)]);
  const std::string label = Loc(key);
  // Cuts the label at its last colon, so "Reply to :" becomes "Reply to". Without a colon rfind
  // gives npos and the whole label stays.
  return Trim(std::string_view(label).substr(0, label.rfind(':')));
}

/// Its id on the header page.
const char *FieldOf(HeaderKind header) {
  switch (header) {
  case HeaderKind::From: return "EditFromMail";
  case HeaderKind::To: return "EditDestinataireMail";
  case HeaderKind::ReplyTo: return "EditAnswerMail";
  case HeaderKind::Cc: return "EditCCMail";
  case HeaderKind::Confirmation: return "EditConfirmationMail";
  // An empty string and not null, because TellRefusal reads the first character.
  default: return "";
  }
}

TRefusal CheckHeader(const TMessageSnapshot &message, bool checkAddresses) {
  const THeaderChecks checks(message);
  // Turning off the address check spares only this part; references in the header are looked for
  // either way.
  if (checkAddresses)
    if (const auto fault = checks.CheckHeaderEmails()) {
      const std::string label = LabelOf(fault->Header);
      if (fault->Value.empty())
        return TSendRefusal{LocFormat("qsHeaderAddressMissing", label), SendPlace::Header, false,
                            FieldOf(fault->Header)};
      // The error's number picks the text: 3 gives "qsHeadFailMsg_err03".
      const std::string key = fmt::format("qsHeadFailMsg_err{:02}", static_cast<int>(fault->Error));
      const std::string error = LocFormat(key, fault->Position, label);
      return TSendRefusal{LocFormat("qsHeadFailMsg", HtmlToText(label), HtmlToText(fault->Value), HtmlToText(error)),
                          SendPlace::Header, true, FieldOf(fault->Header)};
    }
  if (checks.HasReference()) return TSendRefusal{Loc("qsRefHeaderErroneous"), SendPlace::Header};
  return std::nullopt;
}

// What the message needs depends on how people unsubscribe: with the service a valid contact and a
// link, with an own way a link, and with none no link at all.
TRefusal CheckUnsubscribeLink(const TCampaign &campaign, const TMessageSnapshot &message) {
  const bool hasLink = message.Links.IsLinkForUSB();
  switch (message.Tracking.UsbKind) {
  case UnsubscribeKind::Service:
  case UnsubscribeKind::ServiceConfirmed:
    if (const std::string contact = UnsubscribeContact(campaign); !IsEmail(contact)) {
      // Unless somebody is named it is the sender, whose field says what is wrong.
      if (TRefusal sender = contact.empty() ? CheckHeader(message, true) : std::nullopt) return sender;
      if (contact.empty() && !campaign.Preferences.Routing.Use)
        return TSendRefusal{Loc("qsSenderAddressNeeded"), SendPlace::SendProperties, false, "EditSender"};
      return TSendRefusal{Loc("qsEmailAdminUSBError"), SendPlace::SendProperties, false, "EditUSBAdmin"};
    }
    // The contact is valid here; the service needs a link in the message just as an own way does.
    [[fallthrough]];
  case UnsubscribeKind::Own:
    // Comes before the missing link, since an empty message lacks more than that.
    if (!hasLink && !message.HasHtml && TrimView(message.Text).empty())
      return TSendRefusal{Loc("qsCheckEmpty"), SendPlace::Html};
    if (!hasLink) return TSendRefusal{Loc("qsUSBLinkNeededError"), SendPlace::Links};
    return std::nullopt;
  case UnsubscribeKind::None:
    if (hasLink)
      return TSendRefusal{Loc("qsNoUSBLinkNeededError"), SendPlace::SendProperties, false, "ComboUnsubscribeKind"};
    return std::nullopt;
  }
  // Reached only by a value that none of the cases names, as each of them returns.
  return TSendRefusal{Loc("qsUSBLinkNeededErrorEmpty"), SendPlace::SendProperties, false, "ComboUnsubscribeKind"};
}

TRefusal CheckTracking(const TCampaign &campaign, const TMessageSnapshot &message) {
  if (!campaign.Content.TrackingActive) return std::nullopt;
  if (auto refusal = CheckUnsubscribeLink(campaign, message)) return refusal;
  if (message.Links.GetTrackedLinksActiveCount(false) > MostTrackedLinks)
    return TSendRefusal{LocFormat("qsTooMuchTrackingLinks", MostTrackedLinks), SendPlace::Links};
  return std::nullopt;
}

} // namespace

// The field is shown after its place. Field must not be null; an empty string means that there is
// no field to show.
void TellRefusal(TAsk &ask, TSendDialogs &dialogs, const TSendRefusal &refusal) {
  ask.Ask({.text = refusal.Text,
           .caption = Loc("qsDialogCaptionAttention"),
           .picture = Picture::Stopped,
           .html = refusal.Html});
  if (refusal.Place != SendPlace::None) dialogs.ShowPlace(refusal.Place);
  if (*refusal.Field) dialogs.ShowField(refusal.Field);
}

// The order counts: CheckCampaign tells only the first fault, so moving a check changes what the
// person hears first.
std::vector<TSendRefusal> CampaignFaults(const TSession &session, const TMessageSnapshot &message) {
  const TCampaign &campaign = session.Campaign;
  const TCampaignPreferences &preferences = campaign.Preferences;
  const bool isTracked = campaign.Content.TrackingActive;
  std::vector<TSendRefusal> faults;
  // Drops a refusal whose text is already there. CheckTracking may return a header fault when no
  // contact is named, and CheckHeader at the end would find the same one again. An empty refusal
  // is tested first, before isTold reads it.
  const auto add = [&](TRefusal refusal) {
    const auto isTold = [&](const TSendRefusal &fault) { return fault.Text == refusal->Text; };
    if (refusal && std::ranges::none_of(faults, isTold)) faults.push_back(std::move(*refusal));
  };
  add(CheckTracking(campaign, message));
  if (campaign.Content.HaveYourUnsubscribeLink(message.Tracking.UsbKind))
    add(TSendRefusal{Loc("qsYourUnsubscribeLinkError"), SendPlace::Html, false, "a[href*=YourUnsubscribeLink i]"});
  // With a link in the HTML the text version takes it over.
  if (!(isTracked && message.Links.IsLinkForUSB()) && campaign.Content.HaveYourUnsubscribeLinkInText())
    add(TSendRefusal{Loc("qsYourUnsubscribeLinkTextError"), SendPlace::Text});
  if (isTracked) add(CheckLinksLength(message));
  // The server's settings matter only when the campaign doesn't go through routing, here and in
  // the next two checks.
  if (!preferences.Routing.Use && (SMTPParamsEmpty(preferences.Smtp) || SMTPParamsDemo(preferences.Smtp)))
    add(TSendRefusal{Loc("qsSMTPErroneous"), SendPlace::SendProperties, false, "EditSMTP"});
  if (!preferences.Routing.Use && LacksPassword(preferences.Smtp)) // the server would call it wrong
    add(TSendRefusal{Loc("qsCheckLogin"), SendPlace::SendProperties, false, "BtnSMTPProperties"});
  const std::string sender = Trim(preferences.Smtp.Sender); // without one, that of the header is taken
  if (!preferences.Routing.Use && session.Options.checkHeaderEmailOnSend && !sender.empty() && !IsEmail(sender))
    add(TSendRefusal{Loc("qsCheckServerSender"), SendPlace::SendProperties, false, "EditSender"});
  if (HasReferenceInTrackedLink(message)) add(TSendRefusal{Loc("qsRefLinksErroneous"), SendPlace::Links});
  add(CheckHeader(message, session.Options.checkHeaderEmailOnSend));
  return faults;
}

std::optional<TSendRefusal> CheckCampaign(const TSession &session, const TMessageSnapshot &message) {
  const std::vector<TSendRefusal> faults = CampaignFaults(session, message);
  return faults.empty() ? std::nullopt : std::optional(faults.front());
}

// Leaves out tracking, unsubscribing and the server, so a preview is possible while those are
// unfinished.
std::optional<TSendRefusal> CheckPreview(const TSession &session, const TMessageSnapshot &message) {
  if (HasReferenceInTrackedLink(message)) return TSendRefusal{Loc("qsRefLinksErroneous"), SendPlace::Links};
  return CheckHeader(message, session.Options.checkHeaderEmailOnSend);
}

/// The unsubscribe line that the program adds makes nobody's own text of it.
bool TextVersionIsCorrect(std::string_view text) {
  constexpr std::string_view added = "http://YourUnsubscribeLink";
  if (const size_t line = text.find(added); line != text.npos) text = text.substr(0, text.rfind('\n', line) + 1);
  const std::string_view typed = TrimView(text);
  if (typed.empty()) return true;
  // Text that equals the sample of any language is refused, whatever language the interface has. A
  // sample that doesn't exist is passed over.
  for (const std::string_view language : Languages) {
    const auto sample = ReadFileIfExists(AssetsFolder() + "Demo/" + std::string(language) + "/Text/Content.txt");
    if (sample && TrimView(*sample) == typed) return false;
  }
  return true;
}

bool SMTPParamsEmpty(const TSmtpSetup &smtp) { return TrimView(smtp.Server).empty() && TrimView(smtp.Sender).empty(); }

// A password is missed only if authentication is on and a user name is given. It isn't trimmed, so
// one made of spaces counts as given.
bool LacksPassword(const TSmtpSetup &smtp) {
  return smtp.Authentification && !TrimView(smtp.UserName).empty() && smtp.Password.empty();
}

// Compares the whole server name, without regard to case or surrounding spaces: "
// SMTP.Example.com" is a sample, "mail.smtp.example.com" isn't.
bool SMTPParamsDemo(const TSmtpSetup &smtp) {
  return std::any_of(std::begin(SampleServers), std::end(SampleServers),
                     [&](std::string_view sample) { return EqualNoCase(sample, TrimView(smtp.Server)); });
}
