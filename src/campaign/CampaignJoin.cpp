/*
 * Joins two changed states of a campaign against the one both began with. Each state is first
 * turned into the keys or text that it stores, so that comparing needs no knowledge of single
 * fields. The constructor does the whole join: it notes in news_ and disputed_ which parts are
 * concerned and keeps the joined header fields and settings. TakeHeader and TakeSettings then load
 * these into a campaign. Message and rules are only flagged, as there is nothing between one whole
 * and the other.
 */
#include "campaign/CampaignJoin.h"
#include "campaign/HeaderFile.h"
#include "message/ReferenceFiles.h"
#include <algorithm>
#include <set>

namespace {

/// Numbers and sessions that programs count by themselves: TCampaignDocument::TakeOverSending joins them.
bool IsCounted(std::string_view section, std::string_view key) {
  if (section == "Routing") return key == "IDs" || key == "TestIDs" || key == "LastID_Date";
  return section == "History" || key == "DestCount" || key == "StartSendCmp" || key == "StartSendZone";
}

/// What a program notes while people do something else: where a list came from, how the service knows the campaign.
bool IsNoted(std::string_view section, std::string_view key) {
  if (section == "AutoUpdate") return true;
  // The keys excepted here can be disputed. For the others of the section Join takes the value of
  // the others even when both sides have changed it.
  if (section == "Tracking") return !key.starts_with("USB") && key != "Active" && key != "Options";
  constexpr std::string_view keys[] = {"LastImportFile", "NoMore4Greeting", "HelpDNLAsked", "MessageIDLen",
                                       "BoundaryNLen",   "BoundaryMLen",    "StatID",       "Version"};
  return std::ranges::find(keys, key) != std::end(keys);
}

TIni SettingsOf(const TCampaignDocument &campaign) {
  TIni ini;
  campaign.Preferences.SavePreferencesIni(ini, campaign.Content);
  return ini;
}

TIni HeaderOf(const TCampaignDocument &campaign) {
  TIni ini;
  const TMessageContent &content = campaign.Content;
  THeaderFile{content.HeaderInfos, content.HeaderUse, content.GetProjectCharset()}.SaveHeaderIni(ini);
  return ini;
}

/// Everything that the message's own files hold, but for the hits of its links.
std::string MessageOf(const TCampaignDocument &campaign) {
  // The hits are set to 0 in a copy, and without OnChange, so that comparing neither alters the
  // campaign nor reports a change.
  TCampaignDocument counted;
  counted.Content = campaign.Content;
  counted.Content.OnChange = nullptr;
  counted.Content.Change([&](TMessageRecords &message) {
    for (const TTrackedLink &link : campaign.Content.Links.Items()) message.Links.SetHits(link.LinkId, 0);
  });
  TIni ini;
  counted.Content.SaveIncludedIni(ini);
  // The '\0' keeps the pieces apart: words that move from the end of the source to the start of
  // the text still make a difference.
  return campaign.Content.GetSource() + '\0' + campaign.Content.GetText() + '\0' + ini.Text();
}

/// A list that the program numbers has to stay in one piece.
bool IsList(std::string_view section) { return section == "Blacklists"; }

// Keys of both files, so that one that only a single side has is compared as well.
std::set<std::pair<std::string, std::string>> KeysOf(const TIni &one, const TIni &other) {
  std::set<std::pair<std::string, std::string>> keys;
  for (const TIni *ini : {&one, &other})
    for (const std::string &section : ini->Sections())
      if (!IsList(section))
        for (const auto &[key, value] : ini->Values(section)) keys.emplace(section, key);
  return keys;
}

// A key that `from` lacks is erased in `to`: a removal is taken over like any other change.
void Copy(const TIni &from, TIni &to, const std::string &section, const std::string &key) {
  const std::optional<std::string> value = from.Find(section, key);
  value ? to.WriteString(section, key, *value) : to.EraseKey(section, key);
}

bool HasOtherFields(const TIni &one, const TIni &other) {
  return one.Lines("Blacklists") != other.Lines("Blacklists") ||
         std::ranges::any_of(KeysOf(one, other), [&](const auto &field) {
           const auto &[section, key] = field;
           return !IsCounted(section, key) && !IsNoted(section, key) &&
                  one.Find(section, key) != other.Find(section, key);
         });
}

} // namespace

unsigned DifferingParts(const TCampaignDocument &one, const TCampaignDocument &other) {
  unsigned parts = 0;
  if (MessageOf(one) != MessageOf(other)) parts |= JoinedPart::Message;
  if (HasOtherFields(HeaderOf(one), HeaderOf(other))) parts |= JoinedPart::Header;
  if (HasOtherFields(SettingsOf(one), SettingsOf(other))) parts |= JoinedPart::Settings;
  if (RulesFileContent(one.References) != RulesFileContent(other.References)) parts |= JoinedPart::Rules;
  return parts;
}

// Join and JoinWhole set bits in news_ and disputed_ while the members are being initialised. This
// works because both are declared before header_ and settings_ and so are already 0.
TCampaignJoin::TCampaignJoin(const TCampaignDocument &before, const TCampaignDocument &mine,
                             const TCampaignDocument &theirs)
    : header_(Join(JoinedPart::Header, HeaderOf(before), HeaderOf(mine), HeaderOf(theirs))),
      settings_(Join(JoinedPart::Settings, SettingsOf(before), SettingsOf(mine), SettingsOf(theirs))) {
  JoinWhole(JoinedPart::Message, MessageOf(before), MessageOf(mine), MessageOf(theirs));
  JoinWhole(JoinedPart::Rules, RulesFileContent(before.References), RulesFileContent(mine.References),
            RulesFileContent(theirs.References));
}

void TCampaignJoin::JoinWhole(unsigned part, const std::string &before, const std::string &mine,
                              const std::string &theirs) {
  // With "A" before and "B" from the others, "A" here makes it news and "C" makes it disputed. "B"
  // here, or "A" from the others, leaves nothing to take.
  if (theirs != before && theirs != mine) (mine == before ? news_ : disputed_) |= part;
}

// Both results start as `mine`. If a port was 25 and the others made it 587, an own 25 gives 587
// in both; an own 465 stays in `agreed`, while `claimed` gets 587.
TCampaignJoin::TFields TCampaignJoin::Join(unsigned part, const TIni &before, const TIni &mine, const TIni &theirs) {
  TFields joined{mine, mine};
  // Keys that only `mine` has are left out, since the others can't have changed them.
  for (const auto &[section, key] : KeysOf(theirs, before)) {
    const auto was = before.Find(section, key), own = mine.Find(section, key), value = theirs.Find(section, key);
    if (value == was || value == own || IsCounted(section, key)) continue;
    const bool isAgreed = own == was || IsNoted(section, key);
    (isAgreed ? news_ : disputed_) |= part;
    if (isAgreed) Copy(theirs, joined.agreed, section, key);
    Copy(theirs, joined.claimed, section, key);
  }
  // Taken as one value, as single numbers of two lists don't belong together.
  const auto was = before.Lines("Blacklists"), own = mine.Lines("Blacklists"), value = theirs.Lines("Blacklists");
  if (value == was || value == own) return joined;
  (own == was ? news_ : disputed_) |= part;
  if (own == was) joined.agreed.SetLines("Blacklists", value);
  joined.claimed.SetLines("Blacklists", value);
  return joined;
}

void TCampaignJoin::TakeHeader(TCampaignDocument &mine, bool takesDisputed) const {
  const THeaderFile header =
      THeaderFile::LoadHeaderIni(takesDisputed ? header_.claimed : header_.agreed, mine.EmailField());
  mine.Content.SetProjectCharset(header.Charset);
  mine.Content.Change([&](TMessageRecords &message) {
    message.HeaderInfos = header.Infos;
    message.HeaderUse = header.Use;
  });
}

void TCampaignJoin::TakeSettings(TCampaignPreferences &mine, TMessageContent &content, bool takesDisputed) const {
  // Loads all settings, not just the new ones: what wasn't taken from the others is there with the
  // value of `mine` at the time of the join.
  mine.LoadPreferencesIni(takesDisputed ? settings_.claimed : settings_.agreed, content);
}
