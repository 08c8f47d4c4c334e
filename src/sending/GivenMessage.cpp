#include "sending/GivenMessage.h"
#include "base/Errors.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlReferences.h"
#include "message/HtmlTokens.h"
#include "message/LinkPlaces.h"
#include "message/MergeFields.h"
#include "message/MsgBuilder.h"
#include "message/Template.h"
#include "message/TextOfHtml.h"
#include "sending/ToldHosts.h"
#include "sending/UnsubscribeLine.h"
#include "sending/UsedServers.h"
#include "sending/ValuesInMessage.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "session/WebCopyLink.h"
#include "shared/Emails.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <cctype>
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
std::vector<std::string> HostsThatUnsubscribe(const std::string &text) {
  std::vector<std::string> hosts;
  bool saidSo = false;
  for (const std::string &line : StringToList(Replace(text, "\u00AD", ""), '\n')) {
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

/// What mail programs load by themselves.
TAddresses PicturesOf(std::string_view html) {
  TAddresses pictures;
  ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) {
    if (!IsLink(place)) pictures.emplace(address);
    return std::nullopt;
  });
  return pictures;
}

/// All by which a page may ask for something before anybody clicks: its attributes and styles, without what links tell. Browsers
/// read some parts as text, and may see other tags there: so one may begin at each "<".
TAddresses AskedBy(std::string_view html) {
  constexpr std::string_view StyleBegin = "<style", StyleEnd = "</style";
  constexpr size_t mostReadings = 20;
  TAddresses asked;
  size_t read = 0;
  for (size_t at = html.find('<'); at != html.npos; at = html.find('<', at + 1)) {
    const std::string_view tag = html.substr(at);
    const std::string_view name = tag.substr(1, std::min(tag.find_first_of(" \t\r\n\f/>"), tag.size()) - 1);
    if (name.empty() || !std::isalpha(static_cast<unsigned char>(name[0]))) continue;
    const bool isLink = EqualNoCase(name, "a") || EqualNoCase(name, "area") || BeginsNoCase(name, "v:"); // Outlook's
    const std::vector<THtmlAttribute> attributes = HtmlAttributes(tag);
    for (const THtmlAttribute &attribute : attributes) {
      const std::string_view value = tag.substr(attribute.ValueFrom, attribute.ValueTo - attribute.ValueFrom);
      if (isLink && attribute.Name == "href") asked.merge(HostsIn(DecodeEntities(value))); // browsers look them up
      else asked.insert(attribute.Name + "=" + std::string(value));
    }
    read += std::min(tag.find('>', attributes.empty() ? 0 : attributes.back().To), tag.size());
    if (read > mostReadings * html.size()) return {std::string(html)};
  }
  if (const size_t style = PosFromNoCase(StyleBegin, html); style != html.npos) {
    size_t end = style; // of the last one
    for (size_t next = end; next != html.npos; next = PosFromNoCase(StyleEnd, html, next + 1)) end = next;
    const bool mayGoOn = end == style || PosFromNoCase("<svg", html) != html.npos; // drawings end theirs otherwise
    asked.emplace(html.substr(style, mayGoOn ? html.npos : end - style));
  }
  return asked;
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

/// Words that many campaigns have in common. Nobody remembers where they came from.
std::string KeptWords(const TCampaign &campaign, const TMessageSnapshot &message) {
  std::string html;
  for (const auto &added : {message.Signature, message.WebCopy})
    if (added) (html += added->Html) += '\n';
  for (const TReference *text : campaign.UsedTexts())
    for (const TContenu &content : text->Contents) (html += content.Text) += '\n';
  return html;
}

class TStrangers {
public:
  explicit TStrangers(const TSession &session)
      : noted_(session), sender_(Trim(session.Campaign.Content.HeaderInfos.FromMail)),
        isGiven_(IsMessageOfOthers(session.Campaign)), isSenderGiven_(session.Campaign.Preferences.IsSenderGiven),
        isTracked_(session.Campaign.Content.TrackingActive && session.Campaign.Content.HasHtml()),
        service_(ParseURL(session.Account.HitUrl).Host) {
    for (const TUploadFtpSite &site : session.UploadSites.Sites) // whose they are is asked about elsewhere
      agreed_[LowerText(ParseURL(WebAddressOf(site)).Host)] = true;
    agreed_[LowerText(ParseURL(UnsubscribePlaceholder).Host)] = true;
    if (!isGiven_) agreed_[LowerText(UnsubscribeContact(session.Campaign))] = true; // the same
  }

  /// Whoever writes a message himself knows from where its pictures come and whom it names.
  void LookAt(const std::string &html) {
    if (!isGiven_) return;
    for (const std::string &server : ServersOf(html)) AddHost(told_, server);
    for (const TLinkPlace &place : LinkPlaces(html)) LookAtMail(place.Address);
    if (!isTracked_) LookAtWaysOut(html); // else the person was asked about them
  }
  /// The same of the text version.
  void LookAtText(const std::string &text) {
    if (!isGiven_ || isTracked_) return;
    for (const std::string &link : LinksOfText(text)) LookAtMail(link);
    for (const std::string &host : HostsThatUnsubscribe(text)) AddHost(pages_, host);
  }
  /// Nobody here hears who says no there.
  void LookAtWaysOut(const std::string &html) {
    for (const TLinkPlace &place : LinkPlaces(html))
      if (IsMailToUnsubscribe(place.Address)) LookAtMail(place.Address);
      else if (!IsMail(place.Address) && SaysUnsubscribe(place.Text + " " + place.Address))
        AddHost(pages_, ParseURL(place.Address).Host);
    for (const std::string &host : HostsThatUnsubscribe(TextOfContent(html))) AddHost(pages_, host);
  }
  /// A picture with values of its reader.
  void AddTold(const std::string &host) {
    const bool leadsAnywhere = isGiven_ && host.find('{') != host.npos; // a list says where, and that came with it
    if (leadsAnywhere || !((IsOwn(host) && !isSenderGiven_) || IsKnown(host))) told_.insert(host);
  }
  /// A link with values of its reader.
  void LookAtPersonal(const std::string &link) {
    if (IsMail(link)) {
      if (isGiven_ || !IsMailToUnsubscribe(link)) LookAtMail(link); // whose contact that is was asked about
      return;
    }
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
  static constexpr std::string_view Mail = "mailto:";
  static bool IsMail(std::string_view link) { return BeginsNoCase(link, Mail); }
  void LookAtMail(std::string_view link) {
    if (!IsMail(link)) return;
    for (const std::string &reader : ReadersOfMail(link.substr(Mail.size())))
      if (const std::string address = LowerText(TrimView(reader));
          !address.empty() && CompanyOf(address) != CompanyOf(sender_) && !IsKnown(address))
        readers_.insert(address);
  }
  bool IsOwn(const std::string &host) const {
    const std::string company = CompanyOf(sender_); // an address where anybody has a mailbox
    return company.find('@') == company.npos && ("." + host).ends_with("." + company);
  }
  void AddHost(std::set<std::string> &hosts, const std::string &name) {
    const std::string host = LowerText(name);
    if (!host.empty() && !IsOwn(host) && !EqualNoCase(host, service_) && !IsKnown(host)) hosts.insert(host);
  }
  /// Each of a hundred pages names the same ones.
  bool IsKnown(const std::string &what) {
    const auto [known, isNew] = agreed_.try_emplace(what);
    if (isNew) known->second = noted_.Has(what);
    return known->second;
  }
  const TAgreedAddresses noted_;
  const std::string sender_;
  const bool isGiven_, isSenderGiven_, isTracked_;
  const std::string service_;
  std::set<std::string> told_, clicked_, pages_, readers_;
  std::map<std::string, bool> agreed_;
};

} // namespace

bool TellsWhoReads(const TSession &session, const TRow &reader) {
  const TCampaign &campaign = session.Campaign;
  if (!reader || !campaign.Content.HasHtml()) return false;
  TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  if (!IsMessageOfOthers(campaign)) {
    TStrangers strangers(session);
    for (const std::string &host : HostsThatAreTold(KeptWords(campaign, message), message)) strangers.AddTold(host);
    return !strangers.Told().empty();
  }
  try {
    message.Attachments.clear();
    message.Tracking.Active = false; // the company's own service may know
    message.Links = {};
    const TMsgBuilder builder(std::move(message), {.Html = true});
    const auto asked = [&](const std::vector<std::string_view> &fields, int row) {
      const TRecipient recipient{fields, row};
      return AskedBy(builder.BodyText(TextForm::Html, &recipient));
    };
    std::vector<std::string_view> fields;
    reader.GetFields(fields);
    return asked({}, -1) != asked(fields, campaign.Recipients.IndexOf(reader) + 1);
  } catch (const ETovarelle &) { // whoever shows it tells why it can't be built
    return false;
  }
}

TGivenMessage::TGivenMessage(const TSession &session)
    : TGivenMessage(session, IsMessageOfOthers(session.Campaign)
                                 ? TValuesInMessage(session, session.Campaign.Recipients).GivenHtml
                                 : "") {}

TGivenMessage::TGivenMessage(const TSession &session, const std::string &values) {
  const TCampaign &campaign = session.Campaign;
  const bool isGiven = IsMessageOfOthers(campaign);
  constexpr int enough = 100;
  const TDataList &list = campaign.Recipients;
  const int step = std::max(1, list.GetCount() / enough);
  TStrangers strangers(session);
  TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  message.Attachments.clear();
  message.Tracking.Active = false; // else the service alone knows where links lead
  message.Links = {};
  strangers.LookAtWaysOut(KeptWords(campaign, message));
  TAddresses ofAll; // links that are the same for whoever gets them
  if (campaign.Content.HasHtml()) {
    const std::string own = campaign.WholeHtml(), html = own + values;
    for (const std::string &host : HostsThatAreTold(own, session.Snapshot(BuildPurpose::Send))) strangers.AddTold(host);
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
    struct TBrought {
      int Readers = 0, Column = -1;
    };
    std::map<std::string, TBrought> pictures; // by values of the company's own list
    int readers = 0;
    ofAll.merge(LinksOf(builder.BodyText(TextForm::Html, &nobody)));
    ofAll.merge(LinksOfText(builder.BodyText(TextForm::Plain, &nobody)));
    const auto lookAtPersonal = [&](const TAddresses &ofReader) {
      for (const std::string &link : ofReader)
        if (!ofAll.contains(link) && !IsValueOf(fields, link)) strangers.LookAtPersonal(link);
    };
    for (int row = 0; row < list.GetCount() && room > 0; row += step) {
      list.Get(row).GetFields(fields);
      std::map<std::string, int> shown; // by columns
      for (size_t column = 0; column < fields.size() && !isGiven; ++column) {
        const std::string value(fields[column]);
        if (value.find('<') == value.npos) continue;
        ofAll.merge(LinksOf(value));
        ofAll.merge(LinksOfText(value)); // the text version has its tags as words
        for (const std::string &picture : PicturesOf(value)) shown.emplace(picture, static_cast<int>(column));
      }
      const TRecipient recipient{fields, row + 1};
      std::string html = builder.BodyText(TextForm::Html, &recipient),
                  text = builder.BodyText(TextForm::Plain, &recipient);
      room -= std::min(room, html.size() + text.size());
      if (html != last) { // else there are no fields in it
        strangers.LookAt(html);
        lookAtPersonal(LinksOf(html));
      }
      ++readers;
      const TAddresses loaded = shown.empty() ? TAddresses() : PicturesOf(html);
      for (const auto &[picture, column] : shown)
        if (loaded.contains(picture)) pictures[picture] = {pictures[picture].Readers + 1, column};
      if (text != lastText) {
        strangers.LookAtText(text);
        lookAtPersonal(LinksOfText(text));
      }
      last = std::move(html);
      lastText = std::move(text);
    }
    for (const auto &[picture, brought] : pictures) // one that differs from reader to reader tells who he is
      if (pictures.size() > 1 && brought.Readers < readers)
        for (const std::string &host : HostsIn(picture)) {
          strangers.AddTold(host);
          ToldBy.emplace(host, "{" + list.getFieldCaption(brought.Column) + "}");
        }
  } catch (const ETovarelle &) { // it can't leave so
  }
  Told = strangers.Told();
  Clicked = strangers.Clicked();
  Answers = strangers.Answers();
}
