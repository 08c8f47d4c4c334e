#include "sending/GivenMessage.h"
#include "base/Errors.h"
#include "message/LinkPlaces.h"
#include "message/MsgBuilder.h"
#include "message/Template.h"
#include "sending/ToldHosts.h"
#include "sending/UnsubscribeLine.h"
#include "session/Session.h"
#include "shared/Emails.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <map>
#include <optional>
#include <set>

namespace {

constexpr size_t MostNamed = 5;

/// Who would get the mail: "a%40b.example,c@d.example?subject=x&bcc=e@f.example" has three.
std::vector<std::string> ReadersOfMail(std::string_view link) {
  const size_t question = std::min(link.find('?'), link.size());
  std::string readers(link.substr(0, question));
  for (const std::string &part : ParseTokens(Replace(link.substr(question), "&amp;", "&"), "?&"))
    for (const std::string_view name : {"to=", "cc=", "bcc="})
      if (BeginsNoCase(part, name)) readers += "," + part.substr(name.size());
  return ParseTokens(HTTPDecode(readers, true), ",;");
}

class TAnswers {
public:
  TAnswers(std::string sender, bool isTracked) : sender_(std::move(sender)), isTracked_(isTracked) {}
  void LookAt(const std::string &html) {
    constexpr std::string_view mail = "mailto:";
    for (const TLinkPlace &place : LinkPlaces(html)) {
      if (BeginsNoCase(place.Address, mail)) {
        for (const std::string &reader : ReadersOfMail(std::string_view(place.Address).substr(mail.size())))
          if (const std::string address = LowerText(TrimView(reader));
              !address.empty() && CompanyOf(address) != CompanyOf(sender_))
            found_.insert(address);
      } else if (!isTracked_ && SaysUnsubscribe(place.Text)) { // else the person was asked about it
        const std::string host = LowerText(ParseURL(place.Address).Host);
        if (!host.empty() && !("." + host).ends_with("." + EmailDomain(sender_))) found_.insert(host);
      }
    }
  }
  std::vector<std::string> Found() const { return {found_.begin(), found_.end()}; }

private:
  const std::string sender_;
  const bool isTracked_;
  std::set<std::string> found_;
};

} // namespace

TGivenMessage::TGivenMessage(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  if (!campaign.Preferences.IsSenderGiven || !campaign.Content.HasHtml()) return;
  constexpr int enough = 300;
  const TDataList &list = campaign.Recipients;
  const int step = std::max(1, list.GetCount() / enough);
  using TLoaded = std::map<std::string, std::string>;
  std::optional<TLoaded> first; // what each server gives the first of them
  std::set<std::string> told;
  TAnswers answers(Trim(campaign.Content.HeaderInfos.FromMail), campaign.Content.TrackingActive);
  try {
    TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
    message.Attachments.clear();
    const std::string service = ParseURL(message.Tracking.HitUrl).Host;
    const TMsgBuilder builder(std::move(message), {.Html = true});
    std::vector<std::string_view> fields;
    size_t room = 20'000'000; // bytes: the page may be a long one
    for (int row = 0; row < list.GetCount() && room > 0; row += step) {
      list.Get(row).GetFields(fields);
      const TRecipient recipient{fields, row + 1};
      const std::string html = builder.BodyText(TextForm::Html, &recipient);
      room -= std::min(room, html.size());
      answers.LookAt(html);
      const TLoaded loaded = LoadedByServers(html);
      if (!first) first = loaded;
      const auto compare = [&](const TLoaded &one, const TLoaded &other) {
        for (const auto &[server, addresses] : one) {
          const auto same = other.find(server);
          const bool isSame = same != other.end() && same->second == addresses;
          if (!isSame && !EqualNoCase(server, service)) told.insert(server);
        }
      };
      compare(loaded, *first);
      compare(*first, loaded);
    }
  } catch (const ETovarelle &) { // it can't leave so
  }
  Told.assign(told.begin(), told.end());
  Answers = answers.Found();
  if (Answers.size() > MostNamed) Answers.resize(MostNamed);
}
