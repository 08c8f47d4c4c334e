/*
 * Loads and saves the program's lasting choices and passes them to and from campaigns.
 * ReadRegisters fills the object, which begins with the defaults of its class, and WriteRegisters
 * stores it again; both go through Fields, so that one list of keys serves the two directions. In
 * between, TakeFrom learns from a campaign, and the two GiveTo hand the same values to another
 * one. SetFormSize turns the remembered window, or none at all, into a place that fits the screen.
 * What TakeFrom has learnt outlasts the run only if WriteRegisters is called afterwards.
 */
#include "session/ProgramSettings.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "message/SmtpPorts.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Version.h"
#include <algorithm>
#include <tuple>
#include <utility>

/// Reads or writes the values of a record under the same list of keys. An empty text counts as missing.
class TSettingsRecord {
public:
  // The constness of the argument chooses the direction: const settings are read, others are
  // written. Whoever wants to read must hold them as const, as ReadRegisters does.
  explicit TSettingsRecord(const TSettings &in) : in_(&in) {}
  explicit TSettingsRecord(TSettings &out) : in_(&out), out_(&out) {}
  bool Reads() const { return !out_; }

  // When reading, an empty text leaves the value as it was, so defaults must be set before the
  // call. A Charset that was saved empty comes back as "UTF-8" in a new object.
  void Field(const char *key, const char *name, std::string &value) {
    if (out_) out_->Write(key, name, value);
    else if (std::string stored = in_->ReadString(key, name); !stored.empty()) value = stored;
  }
  void Field(const char *key, const char *name, bool &value) {
    if (out_) out_->Write(key, name, value);
    else value = in_->ReadBool(key, name, value);
  }
  /// A number that the value can't hold counts as missing.
  template <class T> void Field(const char *key, const char *name, T &value) {
    // A stored 300 doesn't fit the uint8_t of SetupFlags and leaves the former value there, where
    // a mere cast would have made it 44.
    if (out_) out_->Write(key, name, static_cast<int64_t>(value));
    else if (const int64_t stored = in_->ReadInteger(key, name, value); std::in_range<T>(stored))
      value = static_cast<T>(stored);
  }

private:
  const TSettings *in_;
  TSettings *out_ = nullptr;
};

namespace {

constexpr int smallestWidth = 1024, smallestHeight = 738;
// Indexed by DefaultFolder, so the order must be that of the enum. These are also the names of the
// values under "\\Paths": a changed one loses the folder that was stored.
constexpr std::array folderNames = {"Campaigns", "Images",    "Sounds",   "Html",  "Text",      "Dest", "Log",
                                    "Files",     "BlackList", "Database", "Batch", "ExportMap", "Emls"};
/// Kept in "Options.Ini" with the other work folders.
bool IsWorkFolder(size_t kind) {
  return kind == size_t(DefaultFolder::Campaigns) || kind == size_t(DefaultFolder::BlackList);
}

std::vector<std::string> ReadNames(const TSettings &settings, const char *key, const std::string &prefix,
                                   const char *olderPrefix) {
  std::vector<std::string> names;
  // The count is held to the number of values in the key, so that a damaged one can't keep the
  // loop running: a Count of 1000000 in a key with 4 values gives 4 turns.
  const int64_t count =
      std::min<int64_t>(settings.ReadInteger(key, "Count"), static_cast<int64_t>(settings.Names(key).size()));
  for (int64_t i = 0; i < count; ++i) {
    auto name = settings.FindString(key, prefix + std::to_string(i));
    // The older name is tried for each entry by itself. An entry with neither name is skipped and
    // doesn't end the list.
    if (!name) name = settings.FindString(key, olderPrefix + std::to_string(i));
    if (name) names.push_back(*name);
  }
  return names;
}

void WriteNames(TSettings &settings, const char *key, const std::string &prefix,
                const std::vector<std::string> &names) {
  // Without this, a list cut from five names to two would leave the entries 2 to 4 behind, and
  // entries with the older prefix would stay as well.
  settings.EraseKey(key);
  settings.Write(key, "Count", static_cast<int64_t>(names.size()));
  for (size_t i = 0; i < names.size(); ++i) settings.Write(key, prefix + std::to_string(i), names[i]);
}

std::string MailboxText(const std::string &name, const std::string &address) {
  return name.empty() ? address : name + " <" + address + ">";
}

/// Name and address of "Sales Team <sales@x.example>", or of an address alone.
std::pair<std::string, std::string> MailboxParts(const std::string &text) {
  // Without a "<" the whole text is the address, and an empty text gives two empty parts.
  if (text.find('<') == std::string::npos) return {"", Trim(text)};
  return {ExtractEmailName(text), ExtractEmailAddress(text)};
}

int LanguageIndex(std::string_view code) {
  for (size_t i = 0; i < Languages.size(); ++i)
    if (EqualNoCase(Languages[i], code)) return static_cast<int>(i);
  // An unknown code gives an index too, since ReadRegisters stores the result without looking at
  // it.
  return 1;
}

} // namespace

std::string GetDefaultFolder(DefaultFolder kind) {
  if (kind == DefaultFolder::Images) return GetSysFolder(ShellFolder::Pictures);
  if (kind == DefaultFolder::Sounds) return GetSysFolder(ShellFolder::Music) + "Sounds/";
  return GetMyDocsFolder();
}

void TProgramSettings::WriteDefaultRegistry(TSettings &settings) {
  settings.BeginUpdate();
  settings.Write("", "Product", "Tovarelle 3");
  settings.Write("", "Exefile", "Tovarelle");
  settings.Write("", "Path", ProgramFolder());
  settings.Write("", "Version", ProductVersion());
  settings.EndUpdate();
}

// Values that the two directions treat differently, such as the password, the folders and the
// window, stay out of this list. The names are those of the stored settings, so changing one loses
// what people have saved under it.
void TProgramSettings::Fields(TSettingsRecord &record) {
  record.Field("\\Filenames", "LastCampaign", LastCampaign);
  record.Field("\\Filenames", "TextImport", TextImport);
  record.Field("\\Filenames", "Text2Html", Text2Html);
  record.Field("\\Test", "Repository", TestRepository);
  record.Field("\\Send", "PauseCount", PauseCount);
  record.Field("\\Send", "PauseType", PauseType);
  record.Field("\\Send", "CheckList", CheckList);
  record.Field("\\Send", "SentCount", SentCount);
  record.Field("\\Send", "NoMoreTrackingAsk", NoMoreTrackingAsk);
  record.Field("\\Send", "TrackingUsbKind", UnsubscribeKind);
  record.Field("\\Send", "TrackingUsbTheme", UnsubscribeTheme);
  record.Field("\\Send", "AutoLanguage", Language.Mode);
  record.Field("\\Send", "AutoLanguageColName", Language.Column);
  record.Field("\\Send", "AutoLanguageColLngIfNotFnd", Language.IfNotFound);
  record.Field("\\Send", "TrackingUSBAdmin", UnsubscribeAdmin);
  record.Field("\\Smtp", "Server", Smtp.Server);
  record.Field("\\Smtp", "Sender", Smtp.Sender);
  record.Field("\\Smtp", "Port", Smtp.Port);
  record.Field("\\Smtp", "Timeout", Smtp.Timeout);
  record.Field("\\Smtp", "Auth", Smtp.Authentification);
  record.Field("\\Smtp", "Username", Smtp.UserName);
  record.Field("\\Smtp", "UseRouting", UseRouting);
  record.Field("\\Smtp", "KDWAuthenticated", Authenticated);
  record.Field("\\Smtp", "UseGoogleAnalytics", UseAnalytics);
  record.Field("\\Options", "Setup", SetupFlags);
  record.Field("\\Options", "NoMore", NoMore);
  record.Field("\\Options", "ShowHintZones", ShowHintZones);
  record.Field("\\Header", "Sender", Sender);
  record.Field("\\Header", "ReplyTo", ReplyTo);
  record.Field("\\Header", "Charset", Charset);
}

void TProgramSettings::ReadRegisters(const TSettings &settings) {
  // Both are set before Fields runs, because a missing value leaves the field alone. So the
  // installation's language holds until "AutoLanguage" is stored, and the interface's until
  // "AutoLanguageColLngIfNotFnd" is.
  Language.Mode = LanguageIndex(RetreiveInstallLng(settings));
  Language.IfNotFound = LanguageIndex(InterfaceLanguage());
  TSettingsRecord record(settings);
  Fields(record);
  // Read here and not in Fields, so that WriteRegisters leaves the stored one untouched.
  record.Field("\\Options", "HistoryKey", HistoryKey);
  LastCampaign = InTodaysHome(LastCampaign);
  TestRepository = KeepOnlyEmails(TestRepository);
  std::string password;
  record.Field("\\Smtp", "Password", password);
  // Without the flag the password is taken as it stands. WriteRegisters sets the flag along with
  // the encoded text; one without the other would make the password unreadable here.
  Smtp.Password = settings.ReadBool("\\Smtp", "PassEncryted") ? DecodeBlowfish(password) : password;
  // Where this value exists it outranks "KDWAuthenticated", which Fields has just read.
  // WriteRegisters erases it, or it would go on overriding what was saved later.
  if (settings.Has("\\Smtp", "KDWCanReplaceFROM"))
    Authenticated = settings.ReadBool("\\Smtp", "KDWCanReplaceFROM", true);
  XMailers = ReadNames(settings, "\\Header\\XMailers", "Entry_utf8_", "Entry");
  Charsets = ReadNames(settings, "\\Header\\Charsets", "Entry", "Entry");

  for (size_t kind = 0; kind < Folders.size(); ++kind)
    Folders[kind] = GetDefaultFolder(static_cast<DefaultFolder>(kind));
  // These four can come from the settings and go through ForcePath; the others keep the default
  // from the loop above.
  for (const DefaultFolder kind :
       {DefaultFolder::Images, DefaultFolder::Sounds, DefaultFolder::Log, DefaultFolder::ExportMap}) {
    std::string &folder = Folders[static_cast<size_t>(kind)];
    std::string stored;
    record.Field("\\Paths", folderNames[static_cast<size_t>(kind)], stored);
    // A text that doesn't begin at the root, an empty one included, leaves the default in place.
    if (stored.starts_with('/')) folder = InTodaysHome(AddEndSlash(stored));
    try {
      ForcePath(folder);
    } catch (const EFileError &) {
      folder = GetMyDocsFolder();
    }
  }
  Window.reset();
  // Without stored values Window stays empty, which tells SetFormSize to centre the window instead
  // of using a place of zeros.
  if (!settings.Names("\\Window").empty()) {
    Window.emplace();
    record.Field("\\Window", "State", Window->State);
    record.Field("\\Window", "Left", Window->Left);
    record.Field("\\Window", "Top", Window->Top);
    record.Field("\\Window", "Width", Window->Width);
    record.Field("\\Window", "Height", Window->Height);
  }
}

void TProgramSettings::WriteRegisters(TSettings &settings) const {
  settings.BeginUpdate();
  // Fields takes references that it may change, because it reads as well. A const object therefore
  // lends it a copy.
  TProgramSettings written = *this;
  TSettingsRecord record(settings);
  written.Fields(record);
  settings.Write("\\Smtp", "PassEncryted", true);
  settings.Write("\\Smtp", "Password", EncodeBlowfish(Smtp.Password));
  settings.Erase("\\Smtp", "KDWCanReplaceFROM");
  for (size_t kind = 0; kind < Folders.size(); ++kind)
    if (!IsWorkFolder(kind)) settings.Write("\\Paths", folderNames[kind], Folders[kind]);
  if (Window) {
    settings.Write("\\Window", "State", int64_t{Window->State});
    // A window that was 1200 wide and is then maximised is stored with State 2 and still with
    // Width 1200, so it can return to that size.
    if (Window->State == 0) { // else the bounds of the normal state stay
      record.Field("\\Window", "Left", written.Window->Left);
      record.Field("\\Window", "Top", written.Window->Top);
      record.Field("\\Window", "Width", written.Window->Width);
      record.Field("\\Window", "Height", written.Window->Height);
    }
  }
  WriteNames(settings, "\\Header\\XMailers", "Entry_utf8_", XMailers);
  WriteNames(settings, "\\Header\\Charsets", "Entry", Charsets);
  settings.Write("", "FirstTime", false);
  settings.EndUpdate();
}

TWindowPlace TProgramSettings::SetFormSize(int freeWidth, int freeHeight) const {
  TWindowPlace place = Window.value_or(TWindowPlace());
  // The free area is applied last and so wins over the smallest size. This also keeps the upper
  // bounds of the clamps below from falling under 0, which std::clamp needs.
  place.Width = std::min(std::max(place.Width, smallestWidth), freeWidth);
  place.Height = std::min(std::max(place.Height, smallestHeight), freeHeight - TWindowPlace::TitleBar);
  // On a free height of 768, 768 - 40 leaves 728. That is less than 738, so the window opens
  // maximised.
  if (place.Height < smallestHeight) place.State = 2;
  if (!Window) {
    // With 1920 by 1080 free, a first window of 1024 by 738 gets Left 448 and Top 171.
    place.Left = (freeWidth - place.Width) / 2;
    place.Top = freeHeight > 768 ? (freeHeight - place.Height) / 2 : 0;
  }
  // The screen may have been larger.
  place.Left = std::clamp(place.Left, 0, freeWidth - place.Width);
  place.Top = std::clamp(place.Top, 0, freeHeight - TWindowPlace::TitleBar - place.Height);
  return place;
}

void TProgramSettings::GiveTo(TCampaignPreferences &campaign) const {
  campaign.PauseCount = PauseCount;
  campaign.PauseType = PauseType;
  campaign.Language = Language;
  campaign.Tracking.UnsubscribeKind = UnsubscribeKind;
  campaign.Tracking.UnsubscribeTheme = UnsubscribeTheme;
  campaign.Tracking.UnsubscribeAdmin = UnsubscribeAdmin;
  campaign.Smtp = Smtp;
  if (TrimView(Smtp.Server).empty()) { // nobody has chosen yet
    campaign.Smtp.Port = ProvidersSmtpPort;
    campaign.Smtp.Authentification = true;
  }
  campaign.Routing.Use = UseRouting;
  campaign.Routing.Authenticated = Authenticated;
  campaign.DefaultAnalytics(); // without these values it could not be saved
  // Set after the defaults, so that the remembered choice holds whatever they contain.
  campaign.Analytics.Use = UseAnalytics;
  campaign.SetupFlags = SetupFlags;
}

void TProgramSettings::GiveTo(THeaderInfos &header) const {
  if (Sender.empty()) return; // then the other one was another sender's
  std::tie(header.FromName, header.FromMail) = MailboxParts(Sender);
  // An empty ReplyTo empties both fields, so no other sender's address for answers stays beside
  // the new name.
  std::tie(header.ReplyToName, header.ReplyToMail) = MailboxParts(ReplyTo);
}

void TProgramSettings::TakeFrom(const TCampaignDocument &document) {
  const TCampaignPreferences &campaign = document.Preferences;
  if (campaign.CampaignId == TCampaignPreferences::SampleId) return; // nobody chose its settings
  PauseCount = campaign.PauseCount;
  PauseType = campaign.PauseType;
  // The leading "::" is needed because the member of the same name hides the enum.
  if (campaign.Tracking.UnsubscribeKind != static_cast<int>(::UnsubscribeKind::None)) // that is for one campaign
    UnsubscribeKind = campaign.Tracking.UnsubscribeKind;
  UnsubscribeTheme = campaign.Tracking.UnsubscribeTheme;
  Language = campaign.Language;
  UnsubscribeAdmin = campaign.Tracking.UnsubscribeAdmin;
  // The whole record goes over, password and address for bounces included.
  Smtp = campaign.Smtp;
  UseRouting = campaign.Routing.Use;
  Authenticated = campaign.Routing.Authenticated;
  UseAnalytics = campaign.Analytics.Use;
  SetupFlags = campaign.SetupFlags;
  // This number only rises: with 500 remembered, a campaign that sent 200 changes nothing.
  SentCount = std::max(SentCount, campaign.SendCount);
  const THeaderInfos &header = document.Content.HeaderInfos;
  // A campaign without an address leaves the last known sender in place.
  if (!header.FromMail.empty()) Sender = MailboxText(header.FromName, header.FromMail);
  if (!header.ReplyToMail.empty()) ReplyTo = MailboxText(header.ReplyToName, header.ReplyToMail);
  Charset = document.Content.DefaultCharset;
}
