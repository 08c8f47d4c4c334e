#include "campaign/SeenFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/Ini.h"
#include <functional>

namespace {

struct TSeenFile {
  const char *name;
  TSeenFiles::TPart part;
  bool isIni;
};

constexpr TSeenFile SeenNames[] = {
    {CampaignFile::Html, TSeenFiles::Message, false},        {CampaignFile::Text, TSeenFiles::Message, false},
    {CampaignFile::Included, TSeenFiles::Message, true},     {CampaignFile::Header, TSeenFiles::Header, true},
    {CampaignFile::Preferences, TSeenFiles::Settings, true}, {CampaignFile::Rules, TSeenFiles::Contents, false}};

/// What changes though nobody has edited anything.
bool IsCounted(const std::string &section, const std::string &key) {
  if (section == "Routing") return key == "IDs" || key == "TestIDs" || key == "LastID_Date";
  return section == "History" || key == "DestCount" || key == "StartSendCmp" || key == "StartSendZone";
}

std::string SettingsIn(const TIni &ini) {
  std::string text;
  for (const std::string &section : ini.Sections())
    for (const auto &[key, value] : ini.Values(section)) {
      if (IsCounted(section, key) || value.empty() || value == "0") continue; // a newer version has more keys
      const size_t hits = section == "TrackedLinksEntries" ? value.rfind('\xA4') : value.size();
      text += section + "\n" + key + "=" + value.substr(0, hits) + "\n";
    }
  return text;
}

/// 0 for a file that is missing or can't be read: it tells nothing.
size_t HashOf(const std::string &folder, const TSeenFile &file) {
  try {
    const auto text = ReadFileIfExists(folder + file.name);
    return text ? std::hash<std::string>()(file.isIni ? SettingsIn(TIni(*text)) : *text) : 0;
  } catch (const EFileError &) {
    return 0;
  }
}

} // namespace

TSeenFiles TSeenFiles::In(const std::string &folder) {
  static_assert(std::size(SeenNames) == Count);
  TSeenFiles seen;
  for (size_t i = 0; i < Count; ++i) {
    seen.times_[i] = FileTime(folder + SeenNames[i].name); // first: a file written meanwhile is looked at again
    seen.hashes_[i] = HashOf(folder, SeenNames[i]);
  }
  seen.Sending = SendingIn(folder);
  return seen;
}

TSeenFiles::TSending TSeenFiles::SendingIn(const std::string &folder) {
  TSending sending;
  try {
    const TIni settings = TIni::FromFile(folder + CampaignFile::Preferences);
    sending.SendCount = static_cast<int>(settings.ReadInteger("History", "SendCount"));
    sending.SessionCount = static_cast<int>(settings.ReadInteger("History", "SessionCount"));
    sending.StartSendCmp = settings.ReadString("Others", "StartSendCmp");
    sending.StartSendZone = settings.ReadString("Others", "StartSendZone");
    sending.RoutingIds = settings.ReadString("Routing", "IDs");
    sending.TestRoutingIds = settings.ReadString("Routing", "TestIDs");
    sending.LastRoutingDate = settings.ReadString("Routing", "LastID_Date");
    sending.History =
        TSendHistory::FromText(ReadFileIfExists(folder + CampaignFile::History).value_or("")).value_or(TSendHistory());
  } catch (const EFileError &) {
    // What can't be read is as if nothing had been sent.
  }
  return sending;
}

void TSeenFiles::TSending::WriteTo(TIni &settings) const {
  settings.WriteInteger("History", "SendCount", SendCount);
  settings.WriteInteger("History", "SessionCount", SessionCount);
  settings.WriteString("Others", "StartSendCmp", StartSendCmp);
  settings.WriteString("Others", "StartSendZone", StartSendZone);
  settings.WriteString("Routing", "IDs", RoutingIds);
  settings.WriteString("Routing", "TestIDs", TestRoutingIds);
  settings.WriteString("Routing", "LastID_Date", LastRoutingDate);
}

unsigned TSeenFiles::ChangesTo(const TSeenFiles &other) const {
  unsigned changes = 0;
  for (size_t i = 0; i < Count; ++i)
    if (hashes_[i] && other.hashes_[i] && hashes_[i] != other.hashes_[i]) changes |= SeenNames[i].part;
  return changes;
}

bool TSeenFiles::AreTouched(const std::string &folder) const {
  for (size_t i = 0; i < Count; ++i)
    if (FileTime(folder + SeenNames[i].name) != times_[i]) return true;
  return false;
}
