// Campaigns that were deleted or lie in the archive. Their mails are read for years, and whoever unsubscribes by one gets
// nothing more: each start of the program and each download of results asks the service about them.
//
// "GoneCampaigns.txt" of the blacklists folder, a line for each message, with tabs between: its id at the service, the
// number of the last hit that was heard, "1" where a mere click unsubscribes, the links that unsubscribe, the others (","
// between links), and the names of the campaign's blacklists.
#pragma once
#include "reports/ResultsDownload.h"

/// To be called before the folder goes; its results are left as they are. Who has unsubscribed already gets into the
/// blacklists now. Throws ETovarelle; then the campaign should stay.
void RememberGone(const std::string &campaignFolder, const TMergePlaces &places);

/// Returns how many people have unsubscribed since the last time. Without an answer of the service they are heard the next
/// time. Throws ETovarelle when a blacklist can't be written.
int HearGone(TJob &job, const TDownloadTrackingJob &request);
