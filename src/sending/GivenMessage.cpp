#include "sending/GivenMessage.h"
#include "base/Errors.h"
#include "message/LinkPlaces.h"
#include "message/MsgBuilder.h"
#include "message/Template.h"
#include "message/TextOfHtml.h"
#include "sending/ToldHosts.h"
#include "sending/UnsubscribeLine.h"
#include "sending/UsedServers.h"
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

class TStrangers {
public:
  explicit TStrangers(const TSession &session)
      : noted_(session), sender_(Trim(session.Campaign.Content.HeaderInfos.FromMail)),
        isTracked_(session.Campaign.Content.TrackingActive), service_(ParseURL(session.Account.HitUrl).Host) {
    for (const TUploadFtpSite &site : session.UploadSites.Sites) // whose they are is asked about elsewhere
      agreed_[LowerText(ParseURL(WebAddressOf(site)).Host)] = true;
  }

  void LookAt(const std::string &html) {
    constexpr std::string_view mail = "mailto:";
    for (const std::string &server : ServersOf(html)) AddHost(told_, server);
    for (const TLinkPlace &place : LinkPlaces(html)) {
      if (BeginsNoCase(place.Address, mail)) {
        for (const std::string &reader : ReadersOfMail(std::string_view(place.Address).substr(mail.size())))
          if (const std::string address = LowerText(TrimView(reader));
              !address.empty() && CompanyOf(address) != CompanyOf(sender_) && !IsKnown(address))
            readers_.insert(address);
      } else if (!isTracked_ &&
                 SaysUnsubscribe(place.Text + " " + place.Address)) { // else the person was asked about it
        AddHost(pages_, ParseURL(place.Address).Host);
      }
    }
    if (!isTracked_)
      for (const std::string &host : HostsThatUnsubscribe(html)) AddHost(pages_, host);
  }
  std::vector<std::string> Told() const { return {told_.begin(), told_.end()}; }
  std::vector<std::string> Answers() const {
    std::vector<std::string> all(pages_.begin(), pages_.end());
    std::ranges::copy(readers_, std::back_inserter(all));
    return all;
  }

private:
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
  std::set<std::string> told_, pages_, readers_;
  std::map<std::string, bool> agreed_;
};

} // namespace

bool TellsWhoReads(const TSession &session, const TRow &reader) {
  const TCampaign &campaign = session.Campaign;
  if (!reader || !campaign.Preferences.IsMessageOfOthers() || !campaign.Content.HasHtml()) return false;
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
  if (!campaign.Preferences.IsMessageOfOthers() || !campaign.Content.HasHtml()) return;
  constexpr int enough = 100;
  const TDataList &list = campaign.Recipients;
  const int step = std::max(1, list.GetCount() / enough);
  TStrangers strangers(session);
  strangers.LookAt(campaign.WholeHtml() + values);
  try {
    TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
    message.Attachments.clear();
    const TMsgBuilder builder(std::move(message), {.Html = true});
    std::vector<std::string_view> fields;
    size_t room = 20'000'000; // bytes: the page may be a long one
    std::string last;
    for (int row = 0; row < list.GetCount() && room > 0; row += step) {
      list.Get(row).GetFields(fields);
      const TRecipient recipient{fields, row + 1};
      std::string html = builder.BodyText(TextForm::Html, &recipient);
      room -= std::min(room, html.size());
      if (html != last) strangers.LookAt(html); // else there are no fields in it
      last = std::move(html);
    }
  } catch (const ETovarelle &) { // it can't leave so
  }
  Told = strangers.Told();
  Answers = strangers.Answers();
}
