/*
 * Finds links that can't work once the message is delivered, and mends two kinds of them after
 * asking. MendDeadLinks runs two steps in turn; each gives true when nothing needs asking or the
 * mending is done, and false when the send has to wait. The steps change the content of the
 * session's campaign directly, so the second sees what the first has written. The finders only
 * gather addresses, from the message itself or from the texts for some people that it shows.
 */
#include "sending/DeadLinks.h"
#include "message/HtmlReferences.h"
#include "message/LinkPlaces.h"
#include "message/MergeFields.h"
#include "message/PhysicalUrl.h"
#include "message/ReplacedAddresses.h"
#include "message/TextOfHtml.h"
#include "message/WrittenAddresses.h"
#include "sending/Checklist.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <array>
#include <iterator>
#include <span>

namespace {

constexpr const char *Secure = "https://";

TAct AskToMend(TAsk &ask, const std::string &text, const char *mends, const char *shows) {
  return AskAct(ask, {.text = text, .caption = Loc("qsDialogCaptionAttention"), .acts = {mends, shows}});
}

// A closed question gives false just as the wish to mend by hand does, but then no place is shown.
bool MendProtocols(TSession &session, TSendDialogs &dialogs) {
  const std::vector<std::string> links = LinksWithoutProtocol(session.Campaign.Content);
  if (links.empty()) return true;
  constexpr size_t most = 100; // a stranger's page may have any number
  std::string list;
  // With 130 links the question names 100 and ends with a line that tells 130, the total, not the
  // 30 left out.
  for (const std::string &link : std::span(links).first(std::min(links.size(), most)))
    list += (list.empty() ? "" : "|") + std::string("\t") + link;
  if (links.size() > most) list += "|\t… (" + std::to_string(links.size()) + ")";
  const TAct act = AskToMend(session.Ask, LocFormat("qsLinksWithoutProtocol", list), "qsAddProtocol", "qsCheckMend");
  if (act == "qsAddProtocol") {
    // Each version needs its own table: the HTML is searched for the link as ContentLinks gives
    // it, the text also for the form that AddressInText makes of it. Both forms become the same
    // address in the text.
    TReplacedAddresses replaced, inText;
    for (const std::string &link : links) {
      replaced.emplace(link, Secure + link);
      for (const std::string &written : {AddressInText(link), link})
        inText.emplace(written, Secure + AddressInText(link));
    }
    TMessageContent &content = session.Campaign.Content;
    // Both replacements are worked out from the present content before SetBoth stores the pair.
    content.SetBoth(ReplaceAddressesInHtml(content.GetSource(), replaced, content.CorrectHtmlLinksSep),
                    ReplaceAddresses(content.GetText(), inText));
    return true;
  }
  if (!act) return false;
  dialogs.ShowPlace(SendPlace::Html);
  // Only the first link is shown; the next call finds those that are still left.
  dialogs.ShowField("a[href=\"" + links[0] + "\"]");
  return false;
}

/// Without an online service there is no page on which people unsubscribe. They can always write to the sender.
bool MendUnsubscribing(TSession &session, TSendDialogs &dialogs) {
  const TMessageContent &content = session.Campaign.Content;
  const auto kind = static_cast<UnsubscribeKind>(session.Campaign.Preferences.Tracking.UnsubscribeKind);
  const std::string sender = OwnAddress(session.Campaign);
  const bool leadsNowhere = content.HaveYourUnsubscribeLink(kind) || content.HaveYourUnsubscribeLinkInText();
  // The placeholder in either version is enough for the question, even if the other version has
  // none.
  if (content.TrackingActive || !leadsNowhere || sender.empty()) return true;
  const TAct act = AskToMend(session.Ask, LocFormat("qsUnsubscribeByMail", sender), "qsUnsubscribeByMailYes",
                             "qsUnsubscribeByMailNo");
  if (act == "qsUnsubscribeByMailYes") {
    UnsubscribeByMail(session.Campaign, sender);
    return true;
  }
  if (!act) return false;
  dialogs.ShowPlace(SendPlace::Html);
  // The selector finds the placeholder anywhere in the address and ignores case, since editors may
  // have changed how it is written.
  dialogs.ShowField("a[href*=YourUnsubscribeLink i]");
  return false;
}

/// Those of the texts for some people that the message shows, with the name of the text.
std::map<std::string, std::string> LinksOfTexts(const TCampaign &campaign) {
  std::map<std::string, std::string> links;
  for (const TReference *text : ReferencesIn({campaign.Content.GetSource()}, campaign.References))
    for (const TContenu &content : text->Contents)
      ChangeAddressesOf(content.Text, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
        // An address that occurs in two texts keeps the name of the first. The walk only reads:
        // the callback offers no replacement, and what ChangeAddressesOf gives back is dropped.
        if (IsLink(place)) links.try_emplace(std::string(address), text->Name);
        return std::nullopt;
      });
  return links;
}

} // namespace

std::string OwnAddress(const TCampaign &campaign) {
  const THeaderInfos &header = campaign.Content.HeaderInfos; // in the order of UnsubscribeContact
  // Empty, malformed and sample addresses are passed over: with an empty UnsubscribeAdmin and a
  // valid ReplyToMail, the latter is taken. Another order would send the requests to another
  // mailbox.
  for (const std::string &address : {campaign.Preferences.Tracking.UnsubscribeAdmin, header.ReplyToMail,
                                     header.FromMail, campaign.Preferences.Smtp.Sender})
    if (IsEmail(Trim(address)) && !IsSampleAddress(address)) return Trim(address);
  return "";
}

void UnsubscribeByMail(TCampaignDocument &campaign, const std::string &address) {
  const std::string mail = MailToUnsubscribe(address);
  const TTrackedLink *link = campaign.Content.Links.IsLinkForUSB();
  const bool isByService = campaign.Preferences.Tracking.UnsubscribeKind != static_cast<int>(UnsubscribeKind::Own);
  // A sample link is replaced whatever the UnsubscribeKind is. Another link goes only if the kind
  // isn't Own and IsAddressToUnsubscribe accepts it; otherwise it stays.
  const bool isOfSample = link && std::ranges::count(SampleLinks(campaign.Content), link->Url) > 0;
  // The replacement gets its own copy of the address, as the link may belong to the very content
  // that is being rewritten.
  if (isOfSample || (link && isByService && IsAddressToUnsubscribe(link->Url)))
    campaign.ReplaceEverywhere(std::string(link->Url), mail);
  for (const char *written :
       {"http://YourUnsubscribeLink/", "http://yourunsubscribelink/", "http://yourunsubscribelink"})
    campaign.ReplaceEverywhere(written, mail); // as browsers and other editors save it
  campaign.ReplaceEverywhere(UnsubscribePlaceholder, mail);
}

std::vector<std::string> LinksWithoutProtocol(const TMessageContent &content) {
  std::vector<std::string> links;
  for (const std::string &address : content.ContentLinks())
    if (LacksProtocol(address)) links.push_back(address);
  return links;
}

static bool IsOfSample(std::string_view address) {
  // The two slashes tie the match to the beginning of a host, so the same name after a dot or a
  // letter doesn't count.
  return std::ranges::any_of(std::array{"//www.example.com", "//www.valbelle.example"},
                             [&](const char *site) { return PosFromNoCase(site, address) != std::string::npos; });
}

std::vector<std::string> LinksWithoutBeginning(const TCampaign &campaign) {
  std::vector<std::string> links;
  std::ranges::copy_if(campaign.Content.ContentLinks(), std::back_inserter(links), LacksBeginning);
  // Addresses in the texts are first resolved against the base of the HTML, so "page.html" is fine
  // where a base completes it. The list gets the address as written, not as resolved.
  for (const auto &[address, text] : LinksOfTexts(campaign))
    if (LacksBeginning(PhysicalUrl(address, campaign.Content.HtmlBase()))) links.push_back(address);
  return links;
}

std::vector<std::string> SampleLinks(const TMessageContent &content) {
  std::vector<std::string> links;
  std::ranges::copy_if(content.ContentLinks(), std::back_inserter(links), IsOfSample);
  return links;
}

std::map<std::string, std::string> SampleLinksOfTexts(const TCampaign &campaign) {
  std::map<std::string, std::string> links = LinksOfTexts(campaign);
  std::erase_if(links, [](const auto &link) { return !IsOfSample(link.first); });
  return links;
}

// When the first step gives false, the second question isn't asked, so nobody has to decide about
// unsubscribing while still mending links by hand.
bool MendDeadLinks(TSession &session, TSendDialogs &dialogs) {
  return MendProtocols(session, dialogs) && MendUnsubscribing(session, dialogs);
}
