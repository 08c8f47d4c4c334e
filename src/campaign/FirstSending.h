// When a campaign was first sent. "StartSendCmp" of its settings has the minute by the clock of the machine that sent, and
// "StartSendZone" how far that clock was from UTC ("+0200"): campaigns are opened in other countries, too. Without a zone
// it is that of this machine.
#pragma once
#include "shared/Dates.h"
#include <ctime>
#include <string>
#include <string_view>

struct TCampaignPreferences;
struct TRecordPlaces;

void SetFirstSending(TCampaignPreferences &settings, TDateTime here);
/// And how many were sent since.
void ForgetFirstSending(TCampaignPreferences &settings);
/// By the clock of this machine; none for a campaign that was never sent.
TDateTime FirstSending(std::string_view stamp, std::string_view zone);
TDateTime FirstSending(const TCampaignPreferences &settings);
/// By its own settings. Its record may be that of a copy, too.
bool WasSentOrPlanned(const std::string &campaignFolder);
/// That sending is still to come. Who sends now may have a clock that is ahead of this one.
bool IsPlanned(TDateTime firstSending, const TRecordPlaces &record);
/// The other way round: what the clock with that zone shows.
TDateTime ByClockOf(std::string_view zone, TDateTime utc);
/// What clock and calendar of the sender showed, for texts that have to stay the same everywhere.
std::tm SendersClock(const TCampaignPreferences &settings);
