/*
 * Reads and writes the settings of a campaign and looks after what they remember of a sending.
 * PreferenceFields goes through the keys for both directions: TIniRecord either fills the
 * variables or stores them, so that a key can't be read under one name and written under another.
 * Values with a stored form of their own, such as the password or the global variables, are
 * encoded before their field and decoded after it. LoadPreferencesIni and SavePreferencesIni add
 * what differs between the directions and exchange source address and tracking switches with the
 * message. Both take the code page from the message, whose charset therefore has to be set first.
 */
#include "campaign/CampaignPreferences.h"
#include "campaign/FirstSending.h"
#include "campaign/IniRecord.h"
#include "campaign/MessageContent.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <random>
#include <utility>

namespace {

/// Files before version 2 know neither sending dates nor tracking.
constexpr int firstTrackingVersion = 2;

// The version has to be known by now, as it decides how the password is read.
void SmtpFields(TIniRecord &ini, TSmtpSetup &smtp, int version) {
  ini.Field("SMTP", "Host", smtp.Server, "");
  ini.Field("SMTP", "Sender", smtp.Sender, "");
  ini.Field("SMTP", "UserName", smtp.UserName, "");
  // When writing, the encoded password must be ready before the field; when reading, the variable
  // is only a place for what the file holds.
  std::string password = ini.Reads() ? "" : EncodeBlowfish(smtp.Password);
  ini.Utf8Field("SMTP", "Password", password, "");
  // Files of version 0 hold the password as it is, later ones encoded.
  if (ini.Reads()) smtp.Password = version < 1 ? password : DecodeBlowfish(password);
  ini.Field("SMTP", "Port", smtp.Port, 0);
  ini.Field("SMTP", "Timeout", smtp.Timeout, 0);
  ini.Field("SMTP", "Authentification", smtp.Authentification, false);
  // A 0 stands for a value that wasn't given, so server settings that were read end up with the
  // usual port and timeout.
  if (smtp.Port == 0) smtp.Port = TSmtpSetup().Port;
  if (smtp.Timeout == 0) smtp.Timeout = TSmtpSetup().Timeout;
}

// `active` is passed by itself because it belongs to the message and not to these preferences.
void TrackingFields(TIniRecord &ini, TCampaignPreferences::TTracking &tracking, bool &active) {
  ini.Field("Tracking", "Active", active, true);
  ini.Field("Tracking", "Options", tracking.Options, 1);
  ini.Field("Tracking", "IDCMP", tracking.Id, "");
  ini.Field("Tracking", "IDCMP_Date", tracking.IdDate, "");
  ini.Field("Tracking", "FormerIDs", tracking.FormerIds, "");
  ini.Field("Tracking", "HelpDNLAsked", tracking.HelpAsked, false);
  ini.Field("Tracking", "USBKind", tracking.UnsubscribeKind, 0);
  ini.Field("Tracking", "USBTheme", tracking.UnsubscribeTheme, 0);
  ini.Field("Tracking", "USBAdmin", tracking.UnsubscribeAdmin, "");
  ini.Field("Tracking", "LinksListMD5", tracking.LinksListMd5, "");
  ini.Field("Tracking", "CopiedIDs", tracking.CopiedIds, "");
  ini.Field("Tracking", "ReachedBefore", tracking.ReachedBefore, 0);
  ini.Field("Tracking", "Letter", tracking.Letter, 0);
  ini.Field("Tracking", "USBGiven", tracking.IsLinkGiven, false);
  ini.Field("Tracking", "LinksGiven", tracking.AreLinksGiven, false);
  ini.Field("Tracking", "OffForNow", tracking.IsOffForNow, false);
}

void RoutingFields(TIniRecord &ini, TCampaignPreferences::TRouting &routing) {
  ini.Field("Routing", "UseRouting", routing.Use, false);
  ini.Field("Routing", "IDs", routing.Ids, "");
  ini.Field("Routing", "TestIDs", routing.TestIds, "");
  ini.Field("Routing", "LastID_Date", routing.LastIdDate, "");
  ini.Field("Routing", "HelpDNLAsked", routing.HelpAsked, false);
  // The older name wins when a file has both. Writing uses the new one alone, and
  // SavePreferencesIni erases the older, which would otherwise hide the new value at the next
  // reading.
  const bool olderName = ini.Reads() && ini.Has("Routing", "KDWCanReplaceFROM");
  ini.Field("Routing", olderName ? "KDWCanReplaceFROM" : "KDWAuthenticated", routing.Authenticated, true);
}

void AnalyticsFields(TIniRecord &ini, TCampaignPreferences::TAnalytics &analytics) {
  // A fresh object supplies the values for missing keys, so that they are the same as those
  // DefaultAnalytics sets.
  TCampaignPreferences missing;
  missing.DefaultAnalytics();
  ini.Field("GoogleAnalytics", "Use", analytics.Use, false);
  ini.Utf8Field("GoogleAnalytics", "utm_source", analytics.Source, missing.Analytics.Source);
  ini.Utf8Field("GoogleAnalytics", "utm_medium", analytics.Medium, missing.Analytics.Medium);
  ini.Utf8Field("GoogleAnalytics", "utm_campaign", analytics.Campaign, missing.Analytics.Campaign);
}

/// Further tables have their number behind the names of the keys.
void AutoUpdateFields(TIniRecord &ini, TAutoUpdateListInfos &infos, const std::string &number) {
  const auto field = [&](const char *key, auto &value, const auto &missing) {
    ini.Field("AutoUpdate", key + number, value, missing);
  };
  field("List", infos.List, "");
  field("Connection", infos.Connection, "");
  field("Server", infos.Place.Server, "");
  field("Database", infos.Place.Database, "");
  field("User", infos.Place.User, "");
  field("Language", infos.Language, "");
  field("Table", infos.Table, "");
  // Request and mapping are stored as text: made here for writing, turned back below after
  // reading.
  std::string request = StoredRequest(infos.Request), mapping = GetMappingString(infos);
  field("Request", request, "");
  field("Mapping", mapping, "");
  field("Completion", infos.Completion, false);
  field("Given", infos.Given, "");
  if (!ini.Reads()) return;
  infos.Request = RequestOfStored(request);
  infos.Mapping = ReadMappingString(mapping);
}

void AutoUpdateFields(TIniRecord &ini, std::vector<TAutoUpdateListInfos> &tables) {
  // The first table has no number and the second has 2: "List", "List2", "List3".
  const auto numberOf = [](size_t index) { return index ? std::to_string(index + 1) : ""; };
  if (ini.Reads()) {
    tables.clear();
    // The condition reads the next table and then asks whether there is one. The first number
    // without a table ends the reading: with "List", "List2" and "List4" only two tables are
    // found.
    for (TAutoUpdateListInfos infos; AutoUpdateFields(ini, infos, numberOf(tables.size())), infos.IsPresent();)
      tables.push_back(std::move(infos));
  } else {
    for (size_t i = 0; i < tables.size(); ++i) AutoUpdateFields(ini, tables[i], numberOf(i));
  }
}

/// [Blacklists]: 0=first file, 1=second file ...
void LoadBlacklists(const TIni &ini, std::vector<std::string> &blacklists, int codePage) {
  // A file without any entry gets the blacklists of a new campaign. Otherwise the names alone
  // count; the numbers before them aren't looked at.
  blacklists = ini.Values("Blacklists").empty() ? TCampaignPreferences().Blacklists : std::vector<std::string>();
  for (const auto &[number, name] : ini.Values("Blacklists")) blacklists.push_back(DecodeStored(name, codePage));
}

void SaveBlacklists(TIni &ini, const std::vector<std::string> &blacklists, int codePage) {
  // Erased first, since a list that went from three files to two would otherwise keep its old
  // entry 2.
  ini.EraseSection("Blacklists");
  for (size_t i = 0; i < blacklists.size(); ++i)
    ini.WriteString("Blacklists", std::to_string(i), EncodeStored(blacklists[i], codePage));
}

/// Every key of the file, once for reading and writing.
void PreferenceFields(TIniRecord &ini, TCampaignPreferences &p, std::string &sourceUrl, bool &trackingActive) {
  ini.Field("Others", "Version", p.Version, TCampaignPreferences::CurrentVersion);
  // From a file before version 2 these fields aren't read at all and keep the values they had.
  const bool knowsTracking = p.Version >= firstTrackingVersion;
  ini.Field("Others", "SourceURL", sourceUrl, "");
  if (knowsTracking) ini.Field("Others", "StartSendCmp", p.StartSendCmp, "");
  ini.Field("Others", "StartSendZone", p.StartSendZone, "");
  ini.Field("Others", "TestEmails", p.TestEmails);
  SmtpFields(ini, p.Smtp, p.Version);
  ini.Field("clocking", "NBeforeStop", p.MaxCount, 0);
  ini.Field("clocking", "PauseKind", p.PauseType, 0);
  ini.Field("clocking", "NBeforeSuspend", p.PauseCount, 1);
  ini.Field("Others", "Flags", p.SetupFlags);
  ini.Field("Others", "SenderGiven", p.IsSenderGiven, false);
  ini.Field("Others", "SenderAgreed", p.IsSenderAgreed, false);
  ini.Field("Others", "SentFor", p.SentFor, "");
  // SentFor has already been read here and serves as the value when the key is missing; the same
  // goes for MessageOf.
  ini.Field("Others", "PeopleOf", p.PeopleOf, p.SentFor); // an older program has written to them
  ini.Field("Others", "MessageOf", p.MessageOf, p.SentFor);
  ini.Field("Others", "SentWords", p.SentWords, "");
  ini.Field("Others", "CopiedMessage", p.CopiedMessage, "");
  ini.Field("Others", "CopiedFrom", p.CopiedFrom, "");
  ini.Field("Others", "MessageGiven", p.IsMessageGiven, false);
  ini.Field("Others", "SigID", p.SignatureId, TCampaignPreferences::NoId);
  ini.Field("Others", "WCID", p.WebCopyId, TCampaignPreferences::NoId);
  // Several variables share one key as comma text. The list is replaced only when reading.
  std::string variables = ToCommaText(p.GlobalVars);
  ini.RawField("Others", "GlobalVars", variables);
  if (ini.Reads()) p.GlobalVars = FromCommaText(variables);
  ini.Field("Others", "CampaignID", p.CampaignId, "");
  ini.Field("Others", "StatID", p.StatId, "");
  ini.Field("Others", "DestCount", p.DestCount, -1);
  ini.Field("History", "SendCount", p.SendCount, 0);
  ini.Field("History", "SessionCount", p.SessionCount, 0);
  ini.Field("History", "FilteredCount", p.FilteredCount, 0);
  if (knowsTracking) TrackingFields(ini, p.Tracking, trackingActive);
  RoutingFields(ini, p.Routing);
  ini.Field("AutoLng", "Lng", p.Language.Mode);
  ini.Field("AutoLng", "LngCol", p.Language.Column, "");
  ini.Field("AutoLng", "LngIfNotFnd", p.Language.IfNotFound, 1);
  AnalyticsFields(ini, p.Analytics);
  AutoUpdateFields(ini, p.AutoUpdate);
  ini.Field("AutoUpdate", "PeopleSince", p.PeopleSince, "");
  ini.Field("Others", "NoMore4Greeting", p.NoMoreGreeting, 0);
  ini.Field("Others", "LastImportFile", p.LastImportFile, "");
  ini.Field("Others", "MessageIDLen", p.MessageIdLength, -1);
  ini.Field("Others", "BoundaryNLen", p.BoundaryFirstLength, -1);
  ini.Field("Others", "BoundaryMLen", p.BoundarySecondLength, -1);
  ini.Field("Others", "DelFinalSlash", p.DeleteFinalSlash, true);
}

} // namespace

bool TCampaignPreferences::LoadPreferencesIni(const TIni &ini, TMessageContent &content) {
  const int codePage = GetCodepageFromCharset(content.GetProjectCharset());
  TIniRecord record = TIniRecord::Reader(ini, codePage);
  std::string sourceUrl;
  // Starts with the state of the message, so that a file that knows no tracking leaves it
  // unchanged.
  bool trackingActive = content.TrackingActive;
  PreferenceFields(record, *this, sourceUrl, trackingActive);
  LoadBlacklists(ini, Blacklists, codePage);
  content.SetSourceUrl(sourceUrl);
  // Other programs switch it on again by themselves. Who switched it off here meant it.
  const bool isOff = !ini.ReadBool("Tracking", "OpenTracking", true);
  // Bit 0 of the options says whether openings are tracked and follows the key OpenTracking:
  // options of 3 become 2 when it is off, and 2 become 3 when it is on.
  if (Version >= firstTrackingVersion) Tracking.Options = static_cast<uint8_t>((Tracking.Options & ~1) | !isOff);
  content.Change([&](TMessageRecords &message) {
    message.TrackingActive = trackingActive;
    // Switched off in the file always means off. If it isn't, files from version 2 on switch it
    // on, while older ones leave the message as it was.
    message.OpenTracking = !isOff && (message.OpenTracking || Version >= firstTrackingVersion);
  });
  // The flag for the signature is derived from its ID, so the two can't contradict each other
  // whatever the file says.
  SetupFlags =
      static_cast<uint8_t>((SetupFlags & ~SetupFlag::Signature) | (SignatureId == NoId ? 0 : SetupFlag::Signature));
  TestEmails = KeepOnlyEmails(TestEmails);
  Routing.Ids = CleanUpRoutIDs(Routing.Ids);
  const auto isLength = [](int length) { return length > 0 && length <= 64; }; // anybody may have written the file
  // Missing lengths were read as -1 and fail here, too. One wrong length is enough for all three
  // to be drawn again.
  if (!isLength(MessageIdLength) || !isLength(BoundaryFirstLength) || !isLength(BoundarySecondLength))
    CaclLengthsForMessage();
  // Anything outside the known kinds becomes kind 0.
  if (Tracking.UnsubscribeKind < 0 || Tracking.UnsubscribeKind > static_cast<int>(UnsubscribeKind::None))
    Tracking.UnsubscribeKind = 0;
  // True when the file has no key for test addresses or gives no count, as a missing DestCount
  // reads as -1.
  return !record.Has("Others", "TestEmails") || DestCount < 0;
}

void TCampaignPreferences::SavePreferencesIni(TIni &ini, const TMessageContent &content) const {
  // PreferenceFields wants variables it can change, and this method is const: a copy takes the
  // current version, the tracking bit and the shortened IDs.
  TCampaignPreferences written = *this;
  written.Version = CurrentVersion;
  written.Tracking.Options = static_cast<uint8_t>((Tracking.Options & ~1) | content.OpenTracking);
  written.Routing.Ids = CleanUpRoutIDs(Routing.Ids);
  std::string sourceUrl = content.SourceUrl();
  bool trackingActive = content.TrackingActive;
  const int codePage = GetCodepageFromCharset(content.GetProjectCharset());
  TIniRecord record = TIniRecord::Writer(ini, codePage);
  // Has to come before the fields are written: tables that were removed would otherwise stay under
  // their numbers and be read again.
  ini.EraseSection("AutoUpdate");
  PreferenceFields(record, written, sourceUrl, trackingActive);
  SaveBlacklists(ini, Blacklists, codePage);
  // The key is stored only for "off"; a missing one reads as "on".
  if (content.OpenTracking) ini.EraseKey("Tracking", "OpenTracking");
  else ini.WriteBool("Tracking", "OpenTracking", false);
  ini.EraseKey("Routing", "KDWCanReplaceFROM");
}

void TCampaignPreferences::DefaultAnalytics() {
  Analytics = {false, Loc("qsSendPage_33"), "email", "{$date} {$campaignname}"};
}

void TCampaignPreferences::CaclLengthsForMessage() {
  // Of 0 to 99, the numbers below 60 give a length of 10, 60 to 79 give 11 and the rest 12. The
  // boundary lengths are 2 to 6 and 5 to 10. All lie within what LoadPreferencesIni accepts, so
  // they stay the same once saved.
  std::random_device random;
  const auto draw = [&](int count) { return std::uniform_int_distribution(0, count - 1)(random); };
  const int share = draw(100);
  MessageIdLength = share < 60 ? 10 : share < 80 ? 11 : 12;
  BoundaryFirstLength = 2 + draw(5);
  BoundarySecondLength = 5 + draw(6);
}

// The campaign's own ID comes first, then the copied ones.
std::vector<std::string> TCampaignPreferences::Letter() const {
  return ParseTokens(Tracking.Id + ";" + Tracking.CopiedIds, ";");
}

std::vector<std::string> TCampaignPreferences::PlacesOfOriginals() const { return ParseTokens(CopiedFrom, "|"); }

// The folder moves to the front without being there twice: "A|B|C" becomes "C|A|B" when C is
// noted. A sixth place pushes out the last. No folder may contain "|", where PlacesOfOriginals
// splits.
void TCampaignPreferences::NotePlaceOfOriginal(const std::string &campaignsFolder) {
  constexpr size_t most = 5; // each is looked into before a send
  std::vector<std::string> places = PlacesOfOriginals();
  std::erase(places, campaignsFolder);
  places.insert(places.begin(), campaignsFolder);
  places.resize(std::min(places.size(), most));
  CopiedFrom.clear();
  for (const std::string &place : places) CopiedFrom += (CopiedFrom.empty() ? "" : "|") + place;
}

// Keeps FormerIds and ReachedBefore, which ForgetSending clears as well, and how tracking and
// unsubscribing are set up.
void TCampaignPreferences::ForgetTracking() {
  Tracking.Id.clear();
  Tracking.CopiedIds.clear();
  Tracking.IdDate.clear();
  Tracking.LinksListMd5.clear();
  Tracking.HelpAsked = false;
}

void TCampaignPreferences::ForgetSending() {
  SentFor.clear();
  SentWords.clear();
  ForgetFirstSending(*this);
  CampaignId.clear();
  StatId.clear();
  SessionCount = FilteredCount = 0;
  ForgetTracking();
  Tracking.FormerIds.clear();
  Tracking.ReachedBefore = 0;
  Routing.Ids.clear();
  Routing.TestIds.clear();
  Routing.LastIdDate.clear();
  Routing.HelpAsked = false;
  NoMoreGreeting = 0;
}

// Takes over what the sending in `sent` has brought, while choices made here are put back
// afterwards.
void TCampaignPreferences::TakeSending(const TCampaignPreferences &sent) {
  for (const auto field :
       {&TCampaignPreferences::CampaignId, &TCampaignPreferences::StatId, &TCampaignPreferences::StartSendCmp,
        &TCampaignPreferences::StartSendZone, &TCampaignPreferences::SentFor, &TCampaignPreferences::SentWords,
        &TCampaignPreferences::CopiedMessage})
    this->*field = sent.*field;
  for (const auto count :
       {&TCampaignPreferences::SendCount, &TCampaignPreferences::SessionCount, &TCampaignPreferences::FilteredCount})
    this->*count = sent.*count;
  // The whole record is exchanged first, so a field that isn't restored below, also one added
  // later, comes from `sent`.
  const TTracking own = std::exchange(Tracking, sent.Tracking);
  Tracking.Options = own.Options;
  Tracking.UnsubscribeKind = own.UnsubscribeKind;
  Tracking.UnsubscribeTheme = own.UnsubscribeTheme;
  Tracking.IsLinkGiven = own.IsLinkGiven;
  Tracking.IsOffForNow = own.IsOffForNow;
  // Whether routing is used remains the choice of this campaign; the rest of the record comes from
  // `sent`.
  const bool isRouted = Routing.Use;
  Routing = sent.Routing;
  Routing.Use = isRouted;
}

// Drops blank entries and keeps the last ten IDs in their order: of twelve, the first two go.
std::string CleanUpRoutIDs(std::string_view ids) {
  constexpr size_t kept = 10;
  std::vector<std::string> list = StringToList(ids, ';');
  std::erase_if(list, [](const std::string &id) { return TrimView(id).empty(); });
  std::string result;
  for (size_t i = list.size() > kept ? list.size() - kept : 0; i < list.size(); ++i)
    result += (result.empty() ? "" : ";") + list[i];
  return result;
}

std::string ToCommaText(const std::vector<std::string> &items) {
  std::string text;
  for (const std::string &item : items) {
    if (&item != &items.front()) text += ',';
    // An empty item is quoted, too, or a list with one empty item would look like an empty list.
    // The items a, b c and say "x" become a,"b c","say ""x""".
    const bool plain = !item.empty() && item.find_first_of(" ,\"\t\r\n") == item.npos;
    text += plain ? item : '"' + Replace(item, "\"", "\"\"") + '"';
  }
  return text;
}

// Reads what ToCommaText writes. Outside quotes, blanks separate items as commas do, so a b gives
// two items. Every round takes at least one character away, be it a quote, a comma or part of an
// item, and so the loop ends.
std::vector<std::string> FromCommaText(std::string_view text) {
  std::vector<std::string> items;
  const auto skipBlanks = [&] { text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size())); };
  for (skipBlanks(); !text.empty(); skipBlanks()) {
    std::string item;
    if (text.starts_with('"')) {
      text.remove_prefix(1);
      // Two quotes in a row stand for one within the item; a single one ends it. If the closing
      // quote is missing, the item runs to the end of the text.
      for (; !text.empty() && (text[0] != '"' || text.starts_with("\"\"")); text.remove_prefix(1)) {
        item += text[0];
        if (text[0] == '"') text.remove_prefix(1);
      }
      text.remove_prefix(std::min<size_t>(text.size(), 1));
    } else {
      item = text.substr(0, text.find_first_of(" \t,"));
      text.remove_prefix(item.size());
    }
    skipBlanks();
    // Only one comma is taken, so a,,b has an empty item in the middle. After a last comma nothing
    // follows: a, gives one item.
    if (text.starts_with(',')) text.remove_prefix(1);
    items.push_back(std::move(item));
  }
  return items;
}
