/*
 * Stores the first sending as a local minute with its zone, and converts it to the clock of this
 * machine or back to that of the sender. ReadZone turns the zone into minutes, or into nothing if
 * it is malformed; the conversions then take the zone of this machine. WasSentOrPlanned reads the
 * settings file itself, while the other functions work on what they are given.
 */
#include "campaign/FirstSending.h"
#include "base/Errors.h"
#include "campaign/CampaignFiles.h"
#include "campaign/CampaignPreferences.h"
#include "campaign/Record.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <cstdio>
#include <cstdlib>
#include <optional>

namespace {

/// In minutes.
std::optional<int> ReadZone(std::string_view zone) {
  if (zone.size() != 5 || (zone[0] != '+' && zone[0] != '-') ||
      zone.find_first_not_of("0123456789", 1) != std::string_view::npos)
    return {};
  // Hours and minutes are taken apart as decimal digits: "+0530" is 530, so 5 * 60 + 30 = 330, and
  // "-0330" gives -210.
  const int number = static_cast<int>(converttoint(zone.substr(1))), minutes = number / 100 * 60 + number % 100;
  return zone[0] == '-' ? -minutes : minutes;
}

// Minutes ahead of UTC at the given moment, not now: 14:00 here that is 12:00 in UTC gives 120.
int ZoneHere(TDateTime here) {
  return static_cast<int>((here.Milliseconds() - LocalToUTC(here).Milliseconds()) / 60'000);
}

} // namespace

void SetFirstSending(TCampaignPreferences &settings, TDateTime here) {
  const int minutes = ZoneHere(here);
  char zone[16];
  // The sign is written by itself, since it would be lost in the hours when less than one: -30 /
  // 60 is 0, but the zone has to be "-0030".
  std::snprintf(zone, sizeof zone, "%c%02d%02d", minutes < 0 ? '-' : '+', std::abs(minutes) / 60,
                std::abs(minutes) % 60);
  settings.StartSendCmp = FormatDateTime("yyyymmddhhnn", here);
  settings.StartSendZone = zone;
}

void ForgetFirstSending(TCampaignPreferences &settings) {
  settings.StartSendCmp.clear();
  settings.StartSendZone.clear();
  settings.SendCount = 0;
}

TDateTime FirstSending(std::string_view stamp, std::string_view zone) {
  const TDateTime sent = ReadStamp(stamp);
  const std::optional<int> minutes = ReadZone(zone);
  // The zone is subtracted to get UTC: 14:00 with "+0200" is 12:00. Without a readable stamp or
  // zone, the stamp is returned as read.
  return sent && minutes ? UTCToLocal(IncMinute(sent, -*minutes)) : sent;
}

bool WasSentOrPlanned(const std::string &campaignFolder) {
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  const auto has = [&](const char *section, const char *key) { return !settings.ReadString(section, key).empty(); };
  return settings.ReadInteger("History", "SessionCount") > 0 || has("Others", "StartSendCmp") ||
         has("Tracking", "IDCMP") || has("Tracking", "FormerIDs");
}

bool IsPlanned(TDateTime firstSending, const TRecordPlaces &record) {
  if (firstSending <= TDateTime::Now()) return false;
  try {
    // A send begun at that time or later shows that it isn't to come any more, whatever this clock
    // says. The factor 1000 makes milliseconds of LastBegun's value. If the record can't be read,
    // the clock alone decides.
    return LastBegun(record) * 1000 < LocalToUTC(firstSending).Milliseconds();
  } catch (const EFileError &) {
    return true;
  }
}

TDateTime ByClockOf(std::string_view zone, TDateTime utc) {
  const std::optional<int> minutes = ReadZone(zone);
  return minutes ? IncMinute(utc, *minutes) : UTCToLocal(utc);
}

TDateTime FirstSending(const TCampaignPreferences &settings) {
  return FirstSending(settings.StartSendCmp, settings.StartSendZone);
}

std::tm SendersClock(const TCampaignPreferences &settings) {
  const TDateTime sent = ReadStamp(settings.StartSendCmp);
  std::tm clock = CalendarOf(sent);
  // Only the offset is set, in seconds: 120 minutes are 7200. Date and time stay as the sender's
  // stamp has them.
  clock.tm_gmtoff = ReadZone(settings.StartSendZone).value_or(ZoneHere(sent)) * 60L;
  return clock;
}
