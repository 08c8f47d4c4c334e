#include "sending/GivenMessage.h"
#include "base/Errors.h"
#include "message/HtmlReferences.h"
#include "message/LinkPlaces.h"
#include "message/MergeFields.h"
#include "message/MsgBuilder.h"
#include "message/Template.h"
#include "message/TextOfHtml.h"
#include "sending/ToldHosts.h"
#include "sending/UnsubscribeLine.h"
#include "sending/UsedServers.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "session/WebCopyLink.h"
#include "shared/Emails.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <map>
#include <set>

namespace {

/// Who would get the mail: "a%40b.example,c@d.example?subject=x&bcc=e@f.example" has three.
std::vector<std::string> ReadersOfMail(std::string_view link) {
  const size_t question = std::min(link.find('?'), link.size());
  std::string readers(link.substr(0, question));
  for (const std::string &part : ParseTokens(Replace(link.substr(question), "&amp;", "&"), "?&"))
    for (const std::string_view name : {"to=", "cc=", "bcc="})
      if (BeginsNoCase(part, name)) readers += "," + part.substr(name.size());
  return ParseTokens(HTTPDecode(readers, true), ",;");
}

/// Where people go who want no more: most newsletters say "To unsubscribe, click here", and some in the line above.
std::vector<std::string> HostsThatUnsubscribe(const std::string &html) {
  std::vector<std::string> hosts;
  bool saidSo = false;
  for (const std::string &line : StringToList(Replace(TextOfContent(html), "\u00AD", ""), '\n')) {
    if (TrimView(line).empty()) continue;
    const bool saysSo = SaysUnsubscribe(line);
    for (size_t at = line.find("//"); (saysSo || saidSo) && at != line.npos; at = line.find("//", at)) {
      at = std::min(line.find_first_not_of('/', at), line.size());
      const size_t end = line.find_first_of(" \t\r\"'<>()/?#", at); // its path or the text goes on behind it
      hosts.push_back(ParseURL("http://" + line.substr(at, end - at)).Host);
    }
    saidSo = saysSo;
  }
  return hosts;
}

using TAddresses = std::set<std::string>;

/// Of its links and forms.
TAddresses LinksOf(const std::string &html) {
  TAddresses links;
  ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) {
    if (IsLink(place)) links.emplace(address);
    return std::nullopt;
  });
  return links;
}

/// Mail programs make links of them.
TAddresses LinksOfText(const std::string &text) {
  TAddresses links;
  for (const std::string &word : ParseTokens(text, " \t\r\n\"<>()"))
    if (word.find("://") != word.npos || BeginsNoCase(word, "mailto:")) links.insert(word);
    else if (BeginsNoCase(word, "www.")) links.insert("//" + word);
  return links;
}

/// His own page, say, whose address nobody else has put together.
bool IsValueOf(const std::vector<std::string_view> &reader, std::string_view address) {
  constexpr size_t longestScheme = 8;
  return std::ranges::any_of(reader, [&](std::string_view value) {
    return !value.empty() && address.ends_with(value) && address.size() - value.size() <= longestScheme;
  });
}

class TStrangers {
public:
  explicit TStrangers(const TSession &session)
      : noted_(session), sender_(Trim(session.Campaign.Content.HeaderInfos.FromMail)),
        isTracked_(session.Campaign.Content.TrackingActive), service_(ParseURL(session.Account.HitUrl).Host) {
    for (const TUploadFtpSite &site : session.UploadSites.Sites) // whose they are is asked about elsewhere
      agreed_[LowerText(ParseURL(WebAddressOf(site)).Host)] = true;
  }

  void LookAt(const std::string &html) {
    for (const std::string &server : ServersOf(html)) AddHost(told_, server);
    for (const TLinkPlace &place : LinkPlaces(html)) {
      if (!LookAtMail(place.Address) && !isTracked_ &&
          SaysUnsubscribe(place.Text + " " + place.Address)) // else the person was asked about it
        AddHost(pages_, ParseURL(place.Address).Host);
    }
    if (!isTracked_)
      for (const std::string &host : HostsThatUnsubscribe(html)) AddHost(pages_, host);
  }
  /// A link with values of its reader.
  void LookAtPersonal(const std::string &link) {
    if (LookAtMail(link)) return;
    for (const std::string &host : HostsIn(link))
      if (host.find('{') == host.npos || host.find("{ref_") != host.npos) // few may read that version
        AddHost(clicked_, host);                                          // else the message as it leaves tells it
  }
  std::vector<std::string> Told() const { return {told_.begin(), told_.end()}; }
  std::vector<std::string> Clicked() const { return {clicked_.begin(), clicked_.end()}; }
  std::vector<std::string> Answers() const {
    std::vector<std::string> all(pages_.begin(), pages_.end());
    std::ranges::copy(readers_, std::back_inserter(all));
    return all;
  }

private:
  /// False for another link.
  bool LookAtMail(std::string_view link) {
    constexpr std::string_view mail = "mailto:";
    if (!BeginsNoCase(link, mail)) return false;
    for (const std::string &reader : ReadersOfMail(link.substr(mail.size())))
      if (const std::string address = LowerText(TrimView(reader));
          !address.empty() && CompanyOf(address) != CompanyOf(sender_) && !IsKnown(address))
        readers_.insert(address);
    return true;
  }
  void AddHost(std::set<std::string> &hosts, const std::string &name) {
    const std::string host = LowerText(name), company = CompanyOf(sender_); // an address where anybody has a mailbox
    const bool isOwn = company.find('@') == company.npos && ("." + host).ends_with("." + company);
    if (!host.empty() && !isOwn && !EqualNoCase(host, service_) && !IsKnown(host)) hosts.insert(host);
  }
  /// Each of a hundred pages names the same ones.
  bool IsKnown(const std::string &what) {
    const auto [known, isNew] = agreed_.try_emplace(what);
    if (isNew) known->second = noted_.Has(what);
    return known->second;
  }
  const TAgreedAddresses noted_;
  const std::string sender_;
  const bool isTracked_;
  const std::string service_;
  std::set<std::string> told_, clicked_, pages_, readers_;
  std::map<std::string, bool> agreed_;
};

} // namespace

bool TellsWhoReads(const TSession &session, const TRow &reader) {
  const TCampaign &campaign = session.Campaign;
  if (!reader || !IsMessageOfOthers(campaign) || !campaign.Content.HasHtml()) return false;
  try {
    TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
    message.Attachments.clear();
    message.Tracking.Active = false; // the company's own service may know
    message.Links = {};
    const TMsgBuilder builder(std::move(message), {.Html = true});
    const auto asked = [&](const std::vector<std::string_view> &fields, int row) {
      const TRecipient recipient{fields, row};
      std::set<std::string> addresses;
      ChangeAddressesOf(builder.BodyText(TextForm::Html, &recipient),
                        [&](std::string_view address, AddressPlace place) {
                          if (!IsLink(place)) addresses.emplace(address);
                          return std::nullopt;
                        });
      return addresses;
    };
    std::vector<std::string_view> fields;
    reader.GetFields(fields);
    return !std::ranges::includes(asked({}, -1), asked(fields, campaign.Recipients.IndexOf(reader) + 1));
  } catch (const ETovarelle &) { // whoever shows it tells why it can't be built
    return false;
  }
}

TGivenMessage::TGivenMessage(const TSession &session, const std::string &values) {
  const TCampaign &campaign = session.Campaign;
  if (!IsMessageOfOthers(campaign)) return;
  constexpr int enough = 100;
  const TDataList &list = campaign.Recipients;
  const int step = std::max(1, list.GetCount() / enough);
  TStrangers strangers(session);
  TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  message.Attachments.clear();
  message.Tracking.Active = false; // else the service alone knows where links lead
  message.Links = {};
  TAddresses ofAll; // links that are the same for whoever gets them
  if (campaign.Content.HasHtml()) {
    const std::string html = campaign.WholeHtml() + values;
    strangers.LookAt(html);
    ofAll = LinksOf(html);
    for (const std::string &link : ofAll)
      if (!MergeFieldsOf(link, message).empty()) strangers.LookAtPersonal(link);
  }
  try {
    const TMsgBuilder builder(std::move(message), {.Html = true});
    std::vector<std::string_view> fields;
    size_t room = 20'000'000; // bytes: the page may be a long one
    std::string last, lastText;
    const TRecipient nobody;
    ofAll.merge(LinksOf(builder.BodyText(TextForm::Html, &nobody)));
    ofAll.merge(LinksOfText(builder.BodyText(TextForm::Plain, &nobody)));
    const auto lookAtPersonal = [&](const TAddresses &ofReader) {
      for (const std::string &link : ofReader)
        if (!ofAll.contains(link) && !IsValueOf(fields, link)) strangers.LookAtPersonal(link);
    };
    for (int row = 0; row < list.GetCount() && room > 0; row += step) {
      list.Get(row).GetFields(fields);
      const TRecipient recipient{fields, row + 1};
      std::string html = builder.BodyText(TextForm::Html, &recipient),
                  text = builder.BodyText(TextForm::Plain, &recipient);
      room -= std::min(room, html.size() + text.size());
      if (html != last) { // else there are no fields in it
        strangers.LookAt(html);
        lookAtPersonal(LinksOf(html));
      }
      if (text != lastText) lookAtPersonal(LinksOfText(text));
      last = std::move(html);
      lastText = std::move(text);
    }
  } catch (const ETovarelle &) { // it can't leave so
  }
  Told = strangers.Told();
  Clicked = strangers.Clicked();
  Answers = strangers.Answers();
}
