/*
 * Remembers for each sender's address what campaigns were sent with, and uses it to fill in a
 * campaign whose sender changes and to tell whether something belongs to somebody else. UsedBy
 * gathers the settings of a campaign, Note merges them with what is known and stores them, and
 * Find reads them back. The questions about owners search these records, some by address and some
 * by company. FollowSender joins the two sides: it notes the stored campaign first, then replaces
 * what nobody has changed by hand. The records lie in the session's Settings, under a key made
 * from the address.
 */
#include "session/Senders.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/HeaderFile.h"
#include "deliverability/lists/CompanyLists.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "message/LinkPlaces.h"
#include "message/MergeFields.h"
#include "session/CampaignFolders.h"
#include "session/Session.h"
#include "session/WebCopyLink.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Logs.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <set>
#include <utility>

namespace {

// The first key has one value for each known sender, and a section below it holds his settings.
// The second has one value for each campaign id: the blacklists that were taken out of that
// campaign.
constexpr std::string_view allSenders = "\\Senders",
                           unticked = "\\UntickedLists"; // by the records of campaigns

// Links the name of a stored value with its place in a campaign. In returns a reference, so the
// same table serves for reading in SettingsIn and for writing in Put. AddedAs puts the names into
// its marks as well, so a changed name orphans stored values and marks alike.
struct TPart {
  const char *Name;
  std::string &(*In)(THeaderInfos &header, TCampaignPreferences &settings);
};
using THeader = THeaderInfos;
using TOthers = TCampaignPreferences;
/// In the order of SenderPart.
constexpr TPart parts[] = {
    {"Name", [](THeader &header, TOthers &) -> std::string & { return header.FromName; }},
    {"Organization", [](THeader &header, TOthers &) -> std::string & { return header.Organization; }},
    {"ReplyToName", [](THeader &header, TOthers &) -> std::string & { return header.ReplyToName; }},
    {"ReplyTo", [](THeader &header, TOthers &) -> std::string & { return header.ReplyToMail; }},
    {"CcName", [](THeader &header, TOthers &) -> std::string & { return header.CcName; }},
    {"Cc", [](THeader &header, TOthers &) -> std::string & { return header.CcMail; }},
    {"ConfirmName", [](THeader &header, TOthers &) -> std::string & { return header.ConfirmName; }},
    {"Confirm", [](THeader &header, TOthers &) -> std::string & { return header.ConfirmMail; }},
    {"ToName", [](THeader &header, TOthers &) -> std::string & { return header.ToName; }},
    {"To", [](THeader &header, TOthers &) -> std::string & { return header.ToMail; }},
    {"Bounces", [](THeader &, TOthers &settings) -> std::string & { return settings.Smtp.Sender; }},
    {"USBAdmin", [](THeader &, TOthers &settings) -> std::string & { return settings.Tracking.UnsubscribeAdmin; }},
    {"TestEmails", [](THeader &, TOthers &settings) -> std::string & { return settings.TestEmails; }},
    {"SigID", [](THeader &, TOthers &settings) -> std::string & { return settings.SignatureId; }},
    {"WCID", [](THeader &, TOthers &settings) -> std::string & { return settings.WebCopyId; }},
    {"utm_source", [](THeader &, TOthers &settings) -> std::string & { return settings.Analytics.Source; }},
    {"utm_medium", [](THeader &, TOthers &settings) -> std::string & { return settings.Analytics.Medium; }},
    {"utm_campaign", [](THeader &, TOthers &settings) -> std::string & { return settings.Analytics.Campaign; }}};
// This checks the number of entries, not their order. Two swapped entries would compile and mix up
// the stored values.
static_assert(std::size(parts) == SenderPartCount);

// Takes copies, because the functions of the table need objects that can be changed.
TSenderSettings SettingsIn(THeaderInfos header, TCampaignPreferences preferences) {
  TSenderSettings found;
  for (size_t i = 0; i < SenderPartCount; ++i) found.Parts[i] = parts[i].In(header, preferences);
  found.Server = preferences.Smtp;
  // The address for bounces is already among the parts. Left here too, it would make two servers
  // look different in FollowSender when only that address differs.
  found.Server.Sender.clear();
  found.PagesLanguage = preferences.Language;
  found.PagesTheme = preferences.Tracking.UnsubscribeTheme;
  found.Blacklists = std::move(preferences.Blacklists);
  return found;
}

bool Has(const std::vector<std::string> &lists, const std::string &name) {
  return std::ranges::any_of(lists, [&](const std::string &list) { return EqualNoCase(list, name); });
}

// Names are compared without case, and the spelling already in the list stays. The test sees the
// names added so far, so repeated ones among the others come in once. The two lists must not be
// the same vector, since the first grows while the second is read.
void Join(std::vector<std::string> &lists, const std::vector<std::string> &others) {
  std::ranges::copy_if(others, std::back_inserter(lists), [&](const std::string &name) { return !Has(lists, name); });
}

// The separator also follows the last name: "a" and "b" give "a/b/". A name must not contain it,
// or it would be read back as two.
std::string TextOf(const std::vector<std::string> &names, char separator) {
  std::string text;
  for (const std::string &name : names) text += name + separator;
  return text;
}

/// An agency may have one for all its customers, who stand behind the "?".
std::string UnsubscribePage(std::string_view address) {
  std::string page = LowerText(AddressBeforeUnsubscribing(address));
  for (const std::string_view field : FieldsOf(page)) page = Replace(page, "{" + std::string(field) + "}", "");
  // What follows a "#" is cut off, and blanks are encoded because the pages are stored with a
  // blank between them. "/out now?c=7#top" becomes "/out%20now?c=7".
  return Replace(page.substr(0, page.find('#')), " ", "%20");
}

std::vector<std::string> UnsubscribePagesIn(const TMessageContent &message) {
  std::vector<std::string> pages;
  // Only tracked links for unsubscribing count, and not the placeholder, which names no page of
  // anybody's.
  for (const TTrackedLink &link : message.Links.Items())
    if (link.Tracked && link.Unsubscribe && !IsSameLink(link.Url, UnsubscribePlaceholder))
      pages.push_back(UnsubscribePage(link.Url));
  return pages;
}

void Put(const TSenderSettings &from, THeaderInfos &header, TCampaignPreferences &preferences) {
  // The server goes first, as it brings an empty address for bounces. The loop below then fills
  // that in from the parts; the other way round it would be lost.
  preferences.Smtp = from.Server;
  preferences.Language = from.PagesLanguage;
  preferences.Tracking.UnsubscribeTheme = from.PagesTheme;
  for (size_t i = 0; i < SenderPartCount; ++i) parts[i].In(header, preferences) = from.Parts[i];
}

// Case and outer blanks don't matter, so two spellings of an address share one record. Loops over
// the known senders undo the encoding with HTTPDecode before they call Find, which encodes again.
std::string KeyOf(std::string_view address) { return UrlStr(LowerText(TrimView(address))); }
// Marks for the list of things that somebody has used. The first word keeps the kinds apart in one
// list: a signature 12 is "SigID 12", a web copy 12 is "WCID 12". Marks are compared as text, so
// their form must stay what the stored ones have.
std::string AddedAs(SenderPart part, const std::string &id) {
  return std::string(parts[static_cast<size_t>(part)].Name) + " " + id;
}
// An attachment is known by its name and size, not by its folder or content. The same file under
// another name counts as a different one.
std::string AddedAs(const std::string &attachment) {
  return "File " + FileNameOf(attachment) + " " + std::to_string(FileSize(attachment));
}
std::string AddedAs(const TSmtpSetup &login) { return "Login " + KeyOf(login.Server) + " " + KeyOf(login.UserName); }
constexpr std::string_view siteMark = "Site ";
std::string AddedAs(const TUploadFtpSite &site) { return std::string(siteMark) + KeyOf(WebAddressOf(site)); }
std::string SectionOf(std::string_view key) { return std::string(allSenders) + "\\" + std::string(key); }

/// The same login: ports and patience are nobody's own.
bool IsSameLogin(const TSmtpSetup &one, const TSmtpSetup &other) {
  // The password isn't compared either, so that SettingsWith can recognise a login whose password
  // has changed since.
  return EqualNoCase(TrimView(one.Server), TrimView(other.Server)) && one.Authentification == other.Authentification &&
         one.UserName == other.UserName;
}

bool HasLogin(const TSmtpSetup &server) { return server.Authentification && !TrimView(server.UserName).empty(); }

// Adds the signature, the web copy and the login that the settings have at present. Join keeps
// marks from being repeated, so this can run on a list that has them already.
void AddPresent(TSenderSettings &settings) {
  std::vector<std::string> present;
  for (const SenderPart part : {SenderPart::Signature, SenderPart::WebCopy})
    if (settings[part] != TCampaignPreferences::NoId) present.push_back(AddedAs(part, settings[part]));
  if (HasLogin(settings.Server)) present.push_back(AddedAs(settings.Server));
  Join(settings.Added, present);
}

bool AreOfOneCompany(std::string_view one, std::string_view other) { return CompanyOf(one) == CompanyOf(other); }

/// An address was corrected. Those of two customers differ by more than a letter, or by a number.
bool IsSlip(const std::string &former, const std::string &address) {
  // In shorter names one letter is too much of a difference, so there the names must be equal.
  constexpr size_t shortest = 4;
  const std::string one = EmailDomain(former), other = EmailDomain(address);
  const auto nameOf = [](const std::string &domain) { return domain.substr(0, domain.rfind('.')); };
  const auto numberOf = [](std::string domain) {
    std::erase_if(domain, [](char c) { return c < '0' || c > '9'; });
    return domain;
  };
  // What stands before the "@" must be the same; only the domain may have been mistyped.
  if (!EqualNoCase(former.substr(0, former.find('@')), address.substr(0, address.find('@')))) return false;
  // "north.example" and "north.test" have the same name and pass at once. "north.example" and
  // "nort.example" pass by one letter, with 5 and 4 letters and no digits. "shop1.example" and
  // "shop2.example" fail, because their numbers are 1 and 2.
  return nameOf(one) == nameOf(other) || (std::min(nameOf(one).size(), nameOf(other).size()) >= shortest &&
                                          numberOf(one) == numberOf(other) && IsAlike(one, other, 1));
}

/// For a sender who never sent anything: what the former one had, without what was his alone.
TSenderSettings ForNewcomer(TSenderSettings settings, const std::string &former, const std::string &address) {
  const bool isColleague = AreOfOneCompany(former, address), isSame = IsSlip(former, address);
  // Within one company only the former address itself is his. Towards another company, the
  // addresses of his colleagues count as his as well.
  const auto isFormers = [&](std::string_view mail) {
    return EqualNoCase(TrimView(mail), former) || (!isColleague && AreOfOneCompany(mail, former));
  };
  for (const auto &[name, mail] : {std::pair(SenderPart::AnswersName, SenderPart::Answers),
                                   {SenderPart::CopiesName, SenderPart::Copies},
                                   {SenderPart::ReceiptsName, SenderPart::Receipts},
                                   {SenderPart::RecipientsName, SenderPart::Recipients}}) {
    if (!isFormers(settings[mail])) continue;
    // Answers to the former sender or his company go to the new address. For the other three, only
    // his very own address is replaced; one of a colleague of his is emptied, since it stood for
    // another person.
    const bool wasHimself = mail == SenderPart::Answers || EqualNoCase(TrimView(settings[mail]), former);
    settings[mail] = wasHimself ? address : "";
    // After a mere correction it is the same person, so the name beside the address stays.
    if (!isSame) settings[name].clear();
  }
  if (isFormers(settings[SenderPart::Bounces])) settings[SenderPart::Bounces].clear(); // they come to the sender
  settings[SenderPart::Unsubscribers].clear();                                         // the same
  // A colleague or a corrected address keeps the names, the test addresses and the values for
  // analytics. What follows is for another company.
  if (isColleague || isSame) return settings;
  // An agency's own address serves all its customers, whose names stand before it.
  for (const SenderPart part : {SenderPart::Name, SenderPart::AnswersName, SenderPart::CopiesName,
                                SenderPart::ReceiptsName, SenderPart::Organization})
    settings[part].clear();
  // A name made of fields alone, such as "{First name}", fits any sender and stays. The fields are
  // taken out of a copy, so the name itself is still whole when it is kept.
  std::string &name = settings[SenderPart::RecipientsName], words = name;
  for (const std::string_view field : FieldsOf(name)) words = Replace(words, "{" + std::string(field) + "}", "");
  if (!TrimView(words).empty()) name.clear(); // "Friend of North {First name}"
  // The test addresses are put together again without those of the former sender or his company.
  // The ";" goes before each one but the first, so none is left over at the end.
  std::string tests;
  for (const std::string &test : FillTestEmails(settings[SenderPart::Tests], false))
    if (!isFormers(test)) tests += (tests.empty() ? "" : ";") + test;
  settings[SenderPart::Tests] = tests;
  // New preferences supply the usual values, because the present ones may name the former sender's
  // company.
  TCampaignPreferences usual;
  usual.DefaultAnalytics();
  settings[SenderPart::Source] = usual.Analytics.Source;
  settings[SenderPart::Medium] = usual.Analytics.Medium;
  settings[SenderPart::Campaign] = usual.Analytics.Campaign;
  return settings;
}

/// What a campaign that began as `stored` has with this sender, as long as nobody chooses anything else.
TSenderSettings SettingsWith(const std::string &address, const TSession &session, const TCampaignDocument &stored) {
  // The stored campaign is the starting point, not the one being edited, so that FollowSender can
  // see what was changed since.
  const TSenderSettings began = SettingsIn(stored.Content.HeaderInfos, stored.Preferences);
  const std::string former = Trim(stored.Content.HeaderInfos.FromMail);
  if (!IsEmail(address) || EqualNoCase(address, former)) return began; // it is still being typed
  // These values stand in for whatever Find doesn't have in the sender's record, and are the whole
  // answer when he has no record.
  const TSenderSettings unknown = former.empty() ? began : ForNewcomer(began, former, address);
  auto own = TSenders(session).Find(address, unknown);
  if (!own) return unknown;
  if (own->Server.Server.empty()) own->Server = began.Server;
  // The server in the program's settings was used last. If it has the same login it replaces the
  // recorded one, but without its address for bounces, which is kept among the parts.
  if (const TSmtpSetup &latest = session.Program.Smtp; IsSameLogin(own->Server, latest)) { // the password may be new
    own->Server = latest;
    own->Server.Sender.clear();
  }
  // A campaign without them gets none.
  const auto fit = [&](SenderPart part, bool exists) {
    if (began[part] == TCampaignPreferences::NoId || !exists) (*own)[part] = TCampaignPreferences::NoId;
  };
  fit(SenderPart::Signature, session.Signatures.SignatureExists((*own)[SenderPart::Signature]));
  fit(SenderPart::WebCopy, session.WebCopies.ExistsID((*own)[SenderPart::WebCopy]));
  if (began[SenderPart::Tests].empty()) (*own)[SenderPart::Tests].clear();
  const std::string &column = began[SenderPart::Recipients]; // of this list
  // The field for the recipient's address names a column of the campaign's list, and a column from
  // another list may not exist here. It is taken over only if one of the two is a real address.
  if (std::string &to = (*own)[SenderPart::Recipients]; !IsEmail(to) && !IsEmail(column)) to = column;
  return *own;
}

} // namespace

/// Where web copies lie that were added to somebody's messages.
std::vector<std::string> TSenders::SitesOf(const std::vector<std::string> &added) const {
  std::vector<std::string> sites;
  // Goes from the marks of web copies to the sites they lie on now. A copy or a site that is no
  // longer in the program's lists gives nothing.
  for (const TWebCopyInfos &copy : session_.WebCopies.Items())
    if (Has(added, AddedAs(SenderPart::WebCopy, copy.ID)))
      if (const TUploadFtpSite *site = session_.UploadSites.Find(copy.FTPNickName)) sites.push_back(AddedAs(*site));
  return sites;
}

/// What a campaign would be sent with.
TSenderSettings TSenders::UsedBy(const TCampaignDocument &campaign) const {
  TSenderSettings used = SettingsIn(campaign.Content.HeaderInfos, campaign.Preferences);
  used.UnsubscribePages = UnsubscribePagesIn(campaign.Content);
  for (const std::string &file : campaign.Content.Attachments) used.Added.push_back(AddedAs(file));
  AddPresent(used);
  // Must come after AddPresent, because the sites are found through the mark of the web copy.
  Join(used.Added, SitesOf(used.Added));
  return used;
}

// Gives nothing for an empty address or one that was never noted. Parts, language and theme that
// are missing in the record come from `unknown`; the server doesn't, so an empty one shows that
// none was recorded.
std::optional<TSenderSettings> TSenders::Find(std::string_view address, const TSenderSettings &unknown) const {
  const std::string key = KeyOf(address), section = SectionOf(key);
  const TSettings &settings = session_.Settings;
  if (key.empty() || !settings.Has(allSenders, key)) return std::nullopt;
  TSenderSettings found;
  for (size_t i = 0; i < SenderPartCount; ++i)
    found.Parts[i] = settings.ReadString(section, parts[i].Name, unknown.Parts[i]);
  TSmtpSetup &server = found.Server;
  server.Server = settings.ReadString(section, "Server");
  server.Port = static_cast<int>(settings.ReadInteger(section, "Port", server.Port));
  server.Timeout = static_cast<int>(settings.ReadInteger(section, "Timeout", server.Timeout));
  server.Authentification = settings.ReadBool(section, "Auth");
  server.UserName = settings.ReadString(section, "Username");
  server.Password = DecodeBlowfish(settings.ReadString(section, "Password"));
  const TAutoLanguage &language = unknown.PagesLanguage;
  found.PagesLanguage = {.Mode = static_cast<int>(settings.ReadInteger(section, "Language", language.Mode)),
                         .Column = settings.ReadString(section, "LanguageColumn", language.Column),
                         .IfNotFound =
                             static_cast<int>(settings.ReadInteger(section, "LanguageElse", language.IfNotFound))};
  found.PagesTheme = static_cast<int>(settings.ReadInteger(section, "USBTheme", unknown.PagesTheme));
  found.Blacklists = ParseTokens(settings.ReadString(section, "Blacklists"), "/");
  found.UnsubscribePages = ParseTokens(settings.ReadString(section, "USBPages"), " ");
  found.Added = ParseTokens(settings.ReadString(section, "Added"), "/");
  AddPresent(found); // an older program noted no logins there, and no sites
  // Sites are worked out from the web copies only if the record names none. Otherwise a copy that
  // has moved would add a site that wasn't noted.
  if (std::ranges::none_of(found.Added, [](const std::string &added) { return added.starts_with(siteMark); }))
    Join(found.Added, SitesOf(found.Added));
  return found;
}

void TSenders::Note(const TCampaignDocument &campaign) { Note(campaign, UsedBy(campaign)); }

// What was used before is extended, while the parts and the server are overwritten with those of
// this campaign. The marks, blacklists and pages for unsubscribing therefore only grow here.
void TSenders::Note(const TCampaignDocument &campaign, TSenderSettings used) {
  const std::string address = Trim(campaign.Content.HeaderInfos.FromMail), section = SectionOf(KeyOf(address));
  if (!IsEmail(address)) return;
  const auto known = Find(address);
  // The loop runs over a range of SenderPart, from "ReplyToName" to "TestEmails" in the table, so
  // a part put between them is held back as well. The record keeps its old values for these, or
  // gets empty ones if the sender is new.
  if (campaign.Preferences.IsSenderGiven || campaign.Preferences.IsSenderAgreed) // in that campaign alone
    for (auto i = static_cast<size_t>(SenderPart::AnswersName); i <= static_cast<size_t>(SenderPart::Tests); ++i)
      used.Parts[i] = known ? known->Parts[i] : "";
  if (known) {
    Join(used.Added, known->Added);
    // A campaign without a signature or web copy says nothing against the one the sender usually
    // has.
    for (const SenderPart part : {SenderPart::Signature, SenderPart::WebCopy})
      if (used[part] == TCampaignPreferences::NoId) used[part] = (*known)[part];
    Join(used.Blacklists, known->Blacklists);
    Join(used.UnsubscribePages, known->UnsubscribePages);
  }
  TSettings &settings = session_.Settings;
  try {
    settings.BeginUpdate();
    // This value makes the sender known: Find looks for it before it reads the section, and the
    // loops over senders take their addresses from here.
    settings.Write(allSenders, KeyOf(address), true);
    for (size_t i = 0; i < SenderPartCount; ++i) settings.Write(section, parts[i].Name, used.Parts[i]);
    settings.Write(section, "Server", used.Server.Server);
    settings.Write(section, "Port", int64_t{used.Server.Port});
    settings.Write(section, "Timeout", int64_t{used.Server.Timeout});
    settings.Write(section, "Auth", used.Server.Authentification);
    settings.Write(section, "Username", used.Server.UserName);
    settings.Write(section, "Password", EncodeBlowfish(used.Server.Password));
    settings.Write(section, "Language", int64_t{used.PagesLanguage.Mode});
    settings.Write(section, "LanguageColumn", used.PagesLanguage.Column);
    settings.Write(section, "LanguageElse", int64_t{used.PagesLanguage.IfNotFound});
    settings.Write(section, "USBTheme", int64_t{used.PagesTheme});
    settings.Write(section, "Blacklists", TextOf(used.Blacklists, '/'));
    settings.Write(section, "USBPages", TextOf(used.UnsubscribePages, ' '));
    settings.Write(section, "Added", TextOf(used.Added, '/'));
    settings.EndUpdate();
    KeepListsOfCompany(session_.Folders.Blacklists, CompanyOf(address), used.Blacklists);
  } catch (const EFileError &error) { // the message leaves all the same
    DebugHandleException(error, session_.Folders.ApplicationData());
  }
}

// The argument `before` holds the lists as they were before the change. With "a" and "b" before
// and "b" and "c" now, "a" is noted as taken out of this campaign, "c" has come and "a" is gone.
void TSenders::NoteBlacklists(const TCampaignDocument &campaign, const std::vector<std::string> &before) {
  const std::string &address = campaign.Content.HeaderInfos.FromMail;
  const std::vector<std::string> &now = campaign.Preferences.Blacklists;
  std::vector<std::string> left = ParseTokens(session_.Settings.ReadString(unticked, campaign.Id), "/");
  Join(left, before);
  // A list that is ticked again is no longer noted as taken out.
  std::erase_if(left, [&](const std::string &name) { return Has(now, name); });
  // An existing value is written even when nothing is left, or the old names would stay in it.
  if (!left.empty() || session_.Settings.Has(unticked, campaign.Id))
    session_.Settings.Write(unticked, campaign.Id, TextOf(left, '/'));
  std::vector<std::string> come = now,
                           gone = before; // a copy has those of another company until somebody has answered for them
  std::erase_if(come, [&](const std::string &name) { return Has(before, name); });
  std::erase_if(gone, [&](const std::string &name) { return Has(now, name); });
  if (IsEmail(Trim(address))) KeepListsOfCompany(session_.Folders.Blacklists, CompanyOf(Trim(address)), come, gone);
  auto known = Find(address);
  if (!known) return;
  // Here names do leave the sender's record, unlike in Note, which only adds. The rest of the
  // record isn't written, as the campaign wasn't sent.
  std::erase_if(known->Blacklists, [&](const std::string &name) { return Has(gone, name); });
  Join(known->Blacklists, come);
  session_.Settings.Write(SectionOf(KeyOf(address)), "Blacklists", TextOf(known->Blacklists, '/'));
}

void TSenders::NoteFirst(const TCampaignDocument &campaign) {
  if (!Find(campaign.Content.HeaderInfos.FromMail)) Note(campaign);
}

// Records whose things a campaign contains although it hasn't been sent. Whatever another sender
// has and this one doesn't is left out first, or a copied campaign would make him an owner of it.
void TSenders::NoteUnsent(const TCampaignDocument &campaign) {
  const std::string &sender = campaign.Content.HeaderInfos.FromMail;
  TSenderSettings used = UsedBy(campaign);
  for (const auto list : {&TSenderSettings::Added, &TSenderSettings::UnsubscribePages})
    std::erase_if(used.*list, [&](const std::string &item) {
      // The address is ignored, as only the lists are compared. OwnerWhere gives an empty text
      // when the sender has the item himself, and then it stays.
      const auto has = [&](const TSenderSettings &his, const std::string &) { return Has(his.*list, item); };
      return !OwnerWhere(sender, has).empty();
    });
  if (auto known = Find(sender)) { // what he usually has stays as it was sent
    const size_t before = known->Added.size() + known->UnsubscribePages.size();
    Join(known->Added, used.Added);
    Join(known->UnsubscribePages, used.UnsubscribePages);
    // Join only adds, so an unchanged total means that there is nothing new to write.
    if (known->Added.size() + known->UnsubscribePages.size() == before) return;
    session_.Settings.Write(SectionOf(KeyOf(sender)), "Added", TextOf(known->Added, '/'));
    session_.Settings.Write(SectionOf(KeyOf(sender)), "USBPages", TextOf(known->UnsubscribePages, ' '));
    return;
  }
  // The marks that belong to others were erased above. A signature or web copy whose mark is gone
  // is therefore somebody else's and mustn't become this sender's usual one.
  for (const SenderPart part : {SenderPart::Signature, SenderPart::WebCopy})
    if (!Has(used.Added, AddedAs(part, used[part]))) used[part] = TCampaignPreferences::NoId;
  if (!OwnerOf(used.Server, sender).empty()) used.Server = {};
  std::erase_if(used.Blacklists, [&](const std::string &list) { return !OwnerOfBlacklist(list, sender).empty(); });
  Note(campaign, std::move(used));
}

// Finds a sender for whom `uses` holds. The sender himself is asked first: what he uses too has no
// other owner, however many share it. Colleagues count as others here, which they don't in
// CompanyWhere.
template <class TUses> std::string TSenders::OwnerWhere(const std::string &sender, TUses uses) const {
  if (const auto own = Find(sender); own && uses(*own, Trim(sender))) return "";
  for (const std::string &key : session_.Settings.Names(allSenders)) {
    const std::string other = HTTPDecode(key);
    if (const auto settings = Find(other); settings && !EqualNoCase(other, TrimView(sender)) && uses(*settings, other))
      return other;
  }
  return "";
}

// The value is somebody's if he has it in the same part now, if it is his address, or if he ever
// had it by the marks. Empty values, the id for none and the sender's own address belong to nobody
// else.
std::string TSenders::OwnerOf(SenderPart part, const std::string &value, const std::string &sender) const {
  const std::string used = Trim(value);
  if (used.empty() || used == TCampaignPreferences::NoId || EqualNoCase(used, TrimView(sender))) return "";
  return OwnerWhere(sender, [&](const TSenderSettings &settings, const std::string &address) {
    return EqualNoCase(TrimView(settings[part]), used) || EqualNoCase(address, used) ||
           Has(settings.Added, AddedAs(part, used));
  });
}

std::string TSenders::OwnerOf(const TSmtpSetup &server, const std::string &sender) const {
  return HasLogin(server) ? OwnersOfLogins()(server, sender) : "";
}

// Reads the records once and returns a function with its own copy of them, so that many logins can
// be checked without reading again. It doesn't see what is noted after that.
TSenders::TOwnerOfLogin TSenders::OwnersOfLogins() const {
  std::vector<std::pair<std::string, std::vector<std::string>>> all;
  for (const std::string &key : session_.Settings.Names(allSenders))
    if (const auto settings = Find(HTTPDecode(key))) all.emplace_back(HTTPDecode(key), settings->Added);
  return [all](const TSmtpSetup &server, const std::string &sender) -> std::string {
    const std::string_view user = TrimView(server.UserName), own = TrimView(sender);
    if (user.empty() || EqualNoCase(user, own)) return "";
    std::string owner;
    for (const auto &[address, added] : all) {
      if (!Has(added, AddedAs(server))) continue;
      // The sender has used this login himself, which outweighs an owner found earlier. That is
      // why the loop doesn't stop at the first owner.
      if (EqualNoCase(address, own)) return "";
      if (owner.empty()) owner = address;
    }
    return owner;
  };
}

// Like OwnerWhere, but by company: if the sender or a colleague has the thing, it has no other
// owner. Since that colleague may come last, the loop runs to the end, and of several owners the
// last one is returned.
template <class TUses> std::string TSenders::CompanyWhere(const std::string &sender, TUses uses) const {
  std::string owner;
  for (const std::string &key : session_.Settings.Names(allSenders)) {
    const std::string other = HTTPDecode(key);
    if (const auto settings = Find(other); !settings || !uses(*settings)) continue;
    if (AreOfOneCompany(other, sender)) return "";
    owner = other;
  }
  return owner;
}

// Works in three steps, so that the costly part is done once: the companies are read here, the
// returned function narrows them down for one sender, and what that returns tests single
// recipients. Each step holds copies and doesn't need this object any more.
TSenders::TOthersOf TSenders::OthersOf() const {
  std::set<std::string> companies;
  for (const std::string &key : session_.Settings.Names(allSenders)) companies.insert(CompanyOf(HTTPDecode(key)));
  return [companies, blacklists = session_.Folders.Blacklists](const std::string &sender) -> TIsOfAnother {
    std::set<std::string> others = companies;
    const std::string company = CompanyOf(sender);
    // Leaves out the sender's own company and those that share blacklists with it.
    std::erase_if(others,
                  [&](const std::string &other) { return other == company || ShareLists(blacklists, company, other); });
    return [others, sender](const std::string &to) {
      // The address ends at the first blank; whatever follows it isn't part of the company's name.
      const std::string address = to.substr(0, to.find(' '));
      return WasReadFor(to, sender) || (!address.empty() && others.contains(CompanyOf(address)));
    };
  };
}

TSenders::TIsOfAnother TSenders::IsOfAnother(const std::string &sender) const { return OthersOf()(sender); }

// The noted sites are asked first. The second search goes by where the web copies lie now, which
// also finds a site that a copy has been moved to since its user was noted.
std::string TSenders::OwnerOf(const TUploadFtpSite &site, const std::string &sender) const {
  const std::string place = AddedAs(site);
  const std::string owner =
      CompanyWhere(sender, [&](const TSenderSettings &settings) { return Has(settings.Added, place); });
  if (!owner.empty()) return owner;
  return CompanyWhere(sender, [&](const TSenderSettings &settings) { return Has(SitesOf(settings.Added), place); });
}

std::set<std::string> TSenders::WebCopiesOfOthers(const std::string &sender) const {
  std::set<std::string> copies;
  for (const std::string &key : session_.Settings.Names(allSenders)) {
    const std::string other = HTTPDecode(key);
    // Colleagues are passed over before Find, which spares reading their records.
    if (const auto settings = AreOfOneCompany(other, sender) ? std::nullopt : Find(other))
      for (const TWebCopyInfos &copy : session_.WebCopies.Items())
        if (Has(settings->Added, AddedAs(SenderPart::WebCopy, copy.ID))) copies.insert(copy.ID);
  }
  for (const TCampaignFolder &campaign : CampaignFolders(session_.Folders.Campaigns)) {
    const std::string folder = session_.Folders.Campaigns + campaign.Name + "/";
    // The open campaign is left out, as are campaigns whose web copy the program doesn't list.
    if (!session_.WebCopies.GetItemByID(campaign.WebCopyId) || folder == session_.Campaign.Folder) continue;
    try {
      const std::string other = SenderOfCampaign(folder);
      if (IsEmail(other) && !AreOfOneCompany(other, sender)) copies.insert(campaign.WebCopyId);
    } catch (const ETovarelle &) { // whose it is can't be read
      // When in doubt the copy counts as another's. A readable campaign without a valid sender
      // doesn't count.
      copies.insert(campaign.WebCopyId);
    }
  }
  return copies;
}

std::string TSenders::OwnerOfAttachment(const std::string &file, const std::string &sender) const {
  return CompanyWhere(sender, [&](const TSenderSettings &settings) { return Has(settings.Added, AddedAs(file)); });
}

std::string TSenders::OwnerOfBlacklist(const std::string &list, const std::string &sender) const {
  // The lists that new preferences begin with are common to all senders and have no owner.
  if (Has(TCampaignPreferences().Blacklists, list)) return "";
  return CompanyWhere(sender, [&](const TSenderSettings &settings) { return Has(settings.Blacklists, list); });
}

std::string TSenders::OwnerOfUnsubscribePage(const TMessageContent &message) const {
  // The first page with an owner decides; the message may have further ones.
  for (const std::string &page : UnsubscribePagesIn(message))
    if (const std::string owner =
            CompanyWhere(message.HeaderInfos.FromMail,
                         [&](const TSenderSettings &settings) { return Has(settings.UnsubscribePages, page); });
        !owner.empty())
      return owner;
  return "";
}

// Adds the lists that anybody of the sender's company has, himself included, and takes none away.
void TSenders::GiveBlacklists(std::string_view sender, TCampaignPreferences &campaign) const {
  std::vector<std::string> lists; // whoever says no to one of a company says it to all of them
  for (const std::string &key : session_.Settings.Names(allSenders)) {
    const std::string other = HTTPDecode(key);
    if (const auto known = AreOfOneCompany(other, sender) ? Find(other) : std::nullopt) Join(lists, known->Blacklists);
  }
  Join(lists, ListsOfCompany(session_.Folders.Blacklists, CompanyOf(TrimView(sender)))); // as colleagues know them, too
  // A record can name a list whose file has since been deleted, and such a name isn't passed on.
  std::erase_if(lists, [&](const std::string &name) { return !FileExists(session_.Folders.Blacklists + name); });
  Join(campaign.Blacklists, lists);
}

// Adds the company's lists to those given, except the ones that were taken out of this campaign. A
// list that is among those given stays even if it is noted as taken out.
std::vector<std::string> TSenders::WithNewBlacklists(std::vector<std::string> lists, const std::string &sender,
                                                     const std::string &id) const {
  const std::vector<std::string> left = ParseTokens(session_.Settings.ReadString(unticked, id), "/");
  TCampaignPreferences given;
  given.Blacklists = lists;
  GiveBlacklists(sender, given);
  std::erase_if(given.Blacklists, [&](const std::string &name) { return !Has(lists, name) && Has(left, name); });
  return given.Blacklists;
}

void TSenders::GiveNewBlacklists(TCampaign &campaign) const {
  const std::vector<std::string> &now = campaign.Preferences.Blacklists,
                                 &stored = campaign.Stored().Preferences.Blacklists;
  std::vector<std::string> lists = WithNewBlacklists(now, campaign.Content.HeaderInfos.FromMail, campaign.Id);
  // A list that the stored campaign has and the present one lacks was removed during this editing
  // and isn't noted yet, so it mustn't come back either.
  std::erase_if(lists, [&](const std::string &name) { return !Has(now, name) && Has(stored, name); });
  // Without anything new the campaign isn't touched, and so doesn't count as changed for this.
  if (lists != now)
    campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.Blacklists = std::move(lists); });
}

void TSenders::GiveOwn(TCampaignDocument &campaign) const {
  const std::string sender = Trim(campaign.Content.HeaderInfos.FromMail);
  if (!IsEmail(sender)) return; // nobody has chosen one yet
  const auto own = Find(sender);
  TCampaignPreferences &given = campaign.Preferences;
  GiveBlacklists(sender, given);
  // The sender's server replaces an empty one or one with somebody else's login. A server that
  // belongs to nobody else stays.
  if (own && !own->Server.Server.empty() &&
      (TrimView(given.Smtp.Server).empty() || !OwnerOf(given.Smtp, sender).empty())) {
    given.Smtp = own->Server;
    // Find leaves this address out of the server and gives it among the parts, so it has to be put
    // back.
    given.Smtp.Sender = (*own)[SenderPart::Bounces];
  }
  std::string &bounces = given.Smtp.Sender;
  // This looks at the server after it may have been replaced above, so the order matters.
  const bool isLogin =
      given.Smtp.Authentification && EqualNoCase(bounces, given.Smtp.UserName); // some servers take no other
  // An address that another sender has goes in any case. Otherwise it stays if it is the login or
  // of the sender's company; if not, the recorded one takes its place, or none.
  if (!OwnerOf(SenderPart::Bounces, bounces, sender).empty() || !(isLogin || AreOfOneCompany(bounces, sender)))
    bounces = own ? (*own)[SenderPart::Bounces] : "";
  std::string &contact = given.Tracking.UnsubscribeAdmin;
  if (!AreOfOneCompany(contact, sender)) contact = own ? (*own)[SenderPart::Unsubscribers] : "";
}

// To be called after the program's language has changed, with the former one. From 1 to 3, a
// sender with a stored 1 gets 3 and one with 2 keeps it. Without a stored value the present
// language is read, so nothing new is chosen for him.
void TSenders::FollowLanguage(int former) const {
  const int now = session_.Program.Language.Mode;
  for (const std::string &key : session_.Settings.Names(allSenders))
    if (const std::string section = SectionOf(key); session_.Settings.ReadInteger(section, "Language", now) == former)
      session_.Settings.Write(section, "Language", int64_t{now});
}

void GiveSender(const TCampaignDocument &other, TCampaignDocument &campaign) {
  THeaderInfos header = other.Content.HeaderInfos;
  TSenderSettings his = SettingsIn(header, other.Preferences);
  his[SenderPart::Signature] = his[SenderPart::WebCopy] = TCampaignPreferences::NoId; // they belong to the message
  Put(his, header, campaign.Preferences);
  campaign.Preferences.Blacklists = his.Blacklists;
  // The header is taken as a whole, but the subject belongs to the other campaign's message.
  header.Subject.clear();
  campaign.Content.Change([&](TMessageRecords &message) {
    message.HeaderInfos = header;
    message.HeaderUse = other.Content.HeaderUse;
  });
}

// Redirects links that unsubscribe by mail to the contact of this campaign. Those to a known
// sender of another company or to this sender change; an address that is in no record was
// someone's own choice and stays. Without a valid contact the text is returned as it is.
std::string WithOwnMails(const TSession &session, std::string text, const TCampaignDocument &campaign) {
  const std::string contact = UnsubscribeContact(campaign);
  if (!IsEmail(contact)) return text;
  return WithMailsToUnsubscribe(std::move(text), [&](const std::string &link) {
    const std::string address = AddressOfMail(link);
    const bool isOthers = !AreOfOneCompany(address, contact) && TSenders(session).Find(address);
    return isOthers || IsToSender(campaign, address) ? MailToUnsubscribe(contact) : link;
  });
}

/// Links that the program has made for the former sender follow the present one, not those that a person has chosen.
static void TakeMails(TCampaign &campaign, const std::string &former, const TCampaignDocument &from) {
  const std::string sender = Trim(campaign.Content.HeaderInfos.FromMail), contact = UnsubscribeContact(from, false);
  // While an address is being typed, `former` may be half of one. MailsGoTo then keeps the last
  // complete address, so the links made for it are still found once the new one is finished.
  if (IsEmail(Trim(former))) campaign.MailsGoTo = Trim(former);
  if (!IsEmail(sender) || EqualNoCase(sender, campaign.MailsGoTo)) return;
  std::set<std::string> links;
  // The search only collects here: each link is returned unchanged and the resulting text is
  // dropped. The set holds each link once, however often it occurs, for the replacement below.
  for (const std::string &text : {campaign.Content.GetSource(), campaign.Content.GetText()})
    WithMailsToUnsubscribe(text, [&](const std::string &link) {
      const std::string address = AddressOfMail(link);
      if (EqualNoCase(address, campaign.MailsGoTo) || EqualNoCase(address, contact)) links.insert(link);
      return link;
    });
  for (const std::string &link : links) campaign.ReplaceEverywhere(link, MailToUnsubscribe(sender));
}

void TakeMailsOf(TCampaign &campaign, const TCampaignDocument &other) {
  TakeMails(campaign, other.Content.HeaderInfos.FromMail, other);
}

// Compares three states: what the campaign would have with the former sender, with the new one,
// and what it has now. A setting that still equals the first takes the value of the second; any
// other was chosen by a person and stays. Noting the stored campaign comes first, since
// SettingsWith looks into those records.
void FollowSender(TSession &session, const std::string &former) {
  TCampaign &campaign = session.Campaign;
  const TCampaignDocument &stored = campaign.Stored();
  // Whose they were is known from now on, also when he never sent anything. A stranger's campaign tells nothing about anybody.
  if (stored.Preferences.CampaignId != TCampaignPreferences::SampleId && !stored.Preferences.IsSenderGiven)
    TSenders(session).NoteUnsent(stored);
  const TSenderSettings was = SettingsWith(Trim(former), session, stored),
                        will = SettingsWith(Trim(campaign.Content.HeaderInfos.FromMail), session, stored);
  TSenderSettings now = SettingsIn(campaign.Content.HeaderInfos, campaign.Preferences);
  for (size_t i = 0; i < SenderPartCount; ++i)
    if (now.Parts[i] == was.Parts[i]) now.Parts[i] = will.Parts[i];
  const auto follow = [&](auto setting) {
    if (now.*setting == was.*setting) now.*setting = will.*setting;
  };
  // The server is compared as a whole. If only its port was changed, the complete server stays as
  // it is.
  follow(&TSenderSettings::Server);
  follow(&TSenderSettings::PagesLanguage);
  follow(&TSenderSettings::PagesTheme);
  // The sender's address and name differ here: the address isn't among the parts, so the copy
  // keeps the new one, while the name can follow.
  THeaderInfos header = campaign.Content.HeaderInfos;
  campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    Put(now, header, settings);
    TSenders(session).GiveBlacklists(campaign.Content.HeaderInfos.FromMail, settings);
  });
  campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos = header; });
  // Comes last, because the contact that the links go to is looked up for the stored campaign and
  // the new sender is read from the changed one.
  TakeMails(campaign, former, stored);
}

/// Nobody's are those of the example.
static std::string OwnersOr(const std::string &known, const TCampaignDocument &campaign) {
  const std::string sender = Trim(campaign.Content.HeaderInfos.FromMail);
  if (campaign.Preferences.CampaignId == TCampaignPreferences::SampleId) return "";
  // Owners that were noted outrank the present sender, who may just have been entered in a copied
  // campaign. Only without any does his company count.
  return known.empty() && IsEmail(sender) ? CompanyOf(sender) : known;
}

std::string OwnersOfPeople(const TCampaignDocument &campaign) {
  return campaign.Recipients.GetCount() == 0 ? "" : OwnersOr(campaign.Preferences.PeopleOf, campaign);
}

std::vector<std::string> OtherOwnersOfPeople(const TCampaignDocument &campaign) {
  return campaign.OthersAmong(campaign.Preferences.PeopleOf);
}

static std::string KnownOwnersOfMessage(const TCampaignDocument &campaign) {
  const bool isWritten = campaign.Content.HasHtml() || !TrimView(campaign.Content.GetText()).empty();
  return isWritten ? OwnersOr(campaign.Preferences.MessageOf, campaign) : "";
}

static bool IsOfStranger(const TCampaignPreferences &settings) {
  return settings.IsMessageGiven || settings.IsSenderGiven;
}

// The "?" stands for an owner who can't be named, because the message or the sender came from a
// stranger.
std::string OwnersOfMessage(const TCampaignDocument &campaign) {
  return IsOfStranger(campaign.Preferences) ? "?" : KnownOwnersOfMessage(campaign);
}

/// Whoever had it last may have written all of it anew.
std::vector<std::string> OtherOwnersOfMessage(const TCampaignDocument &campaign) {
  const std::string &owners = campaign.Preferences.MessageOf;
  // The last owner stands at the end: of "north south" only "south" is asked about. Without a
  // blank, npos + 1 is 0 and the whole text is taken.
  return campaign.OthersAmong(owners.substr(owners.rfind(' ') + 1));
}

bool IsMessageOfOthers(const TCampaignDocument &campaign) {
  return IsOfStranger(campaign.Preferences) || !OtherOwnersOfMessage(campaign).empty();
}

bool AreOthers(const std::string &owners, const TCampaignDocument &campaign) {
  return !campaign.OthersAmong(owners).empty();
}

// Owners that the copy already has are kept. The message's owners are taken without the "?", which
// is worked out from flags and mustn't be stored as a name.
void KeepOwners(const TCampaignDocument &original, TCampaignPreferences &copy) {
  if (copy.PeopleOf.empty()) copy.PeopleOf = OwnersOfPeople(original);
  if (copy.MessageOf.empty()) copy.MessageOf = KnownOwnersOfMessage(original);
}

void TakeOver(TCampaign &campaign) {
  const std::string company = CompanyOf(Trim(campaign.Content.HeaderInfos.FromMail));
  if (company.empty()) return;
  campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    // The company moves to the end of both lists: "north south" taken over by north becomes "south
    // north". OtherOwnersOfMessage relies on this order.
    for (std::string *owners : {&settings.PeopleOf, &settings.MessageOf}) {
      std::vector<std::string> all = ParseTokens(*owners, " ");
      std::erase(all, company);
      all.push_back(company);
      *owners = Trim(TextOf(all, ' '));
    }
  });
}

TSmtpSetup MailServerOf(const TCampaignDocument &campaign) {
  TSmtpSetup server = campaign.Preferences.Smtp;
  const std::string from = Trim(campaign.Content.HeaderInfos.FromMail);
  // Without an address for bounces they go to the sender. This is filled into the copy alone, so
  // the campaign's setting stays empty and follows a later sender.
  if (TrimView(server.Sender).empty() && IsEmail(from)) server.Sender = from;
  return server;
}

bool IsToSender(const TCampaignDocument &campaign, std::string_view address) {
  return EqualNoCase(address, TrimView(campaign.Content.HeaderInfos.FromMail)) ||
         EqualNoCase(address, UnsubscribeContact(campaign));
}

std::string UnsubscribeContact(const TCampaignDocument &campaign) {
  return UnsubscribeContact(campaign, campaign.Content.TrackingActive);
}

// A contact that was named wins, whatever it contains. Otherwise the sender and then the address
// for bounces are tried, with the address for answers before both if links aren't tracked.
std::string UnsubscribeContact(const TCampaignDocument &campaign, bool isTracked) {
  const THeaderInfos &header = campaign.Content.HeaderInfos;
  if (const std::string named = Trim(campaign.Preferences.Tracking.UnsubscribeAdmin); !named.empty()) return named;
  std::vector<std::string> addresses = {Trim(header.FromMail), Trim(campaign.Preferences.Smtp.Sender)};
  if (!isTracked) addresses.insert(addresses.begin(), Trim(header.ReplyToMail)); // it comes by mail, as answers do
  std::erase_if(addresses, [](const std::string &address) { return !IsEmail(address); });
  const auto own = std::ranges::find_if_not(addresses, IsSampleAddress);
  // An address of a person's own comes before those of the examples. If there are only examples
  // the first of them is returned, and if no valid address is left, an empty text.
  return own != addresses.end() ? *own : addresses.empty() ? "" : addresses.front();
}

bool IsSampleAddress(std::string_view address) {
  // The files are read at the first call and the result is kept for the rest of the run.
  static const std::set<std::string> samples = [] {
    std::set<std::string> found;
    for (const std::string_view language : Languages)
      found.insert(Trim(TIni::FromFile(AssetsFolder() + "Demo/" + std::string(language) + "/Header.ini")
                            .ReadString("From", "Email")));
    return found;
  }();
  // A file without the entry may have put an empty text into the set, so an empty address is
  // turned away before the search.
  return !address.empty() && samples.contains(Trim(address));
}
