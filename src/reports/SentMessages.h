// Messages by which people may unsubscribe: of all campaigns that share the blacklists, on whatever computer they lie, also of
// those that were deleted or archived. Their mails are read for years, and whoever unsubscribes by one gets nothing more: one
// question to the service, before each send and every now and then, tells what is new in all of them. It also tells who has
// unsubscribed by messages that nobody here knows, or whose results somebody else has fetched: the service never forgets that.
//
// "SentMessages.txt" of the blacklists folder, a line for each message, with tabs between: its id at the service, the
// number of the last hit that was heard, "1" where a mere click unsubscribes, the links that unsubscribe, the others (","
// between links), the names of the campaign's blacklists, and "for", the campaign's own id and the companies in whose name it was
// sent, with blanks between. The id "*" stands for what was heard of everybody.
// "SaidNo.txt" keeps that, a line each: time in seconds since 1970, key of the person, id of the message. A service that was
// restored from a backup is told it again.
#pragma once
#include "reports/ResultsDownload.h"
#include <optional>
#include <set>
#include <span>
#include <stop_token>
#include <string>

/// The messages of these campaigns, as their files have them. Throws EFileError.
void RememberMessages(std::span<const std::string> campaignFolders, const std::string &blacklistsFolder);
std::optional<TFormerMessage> FindSentMessage(const std::string &id, const std::string &blacklistsFolder);
/// Who has unsubscribed by this one, as far as it was heard: lines of time in seconds since 1970, tab and key.
std::string HeardUnsubscriptions(const std::string &id, const std::string &blacklistsFolder);
/// Whose they are, also when their campaigns are gone.
struct TOwnedMessage {
  std::vector<std::string> Ids;    // its own, and that of its campaign
  std::set<std::string> Companies; // older versions didn't note them
  std::vector<std::string> Lists;  // those that it minds beside the usual ones, in small letters
};
std::vector<TOwnedMessage> OwnedMessages(const std::string &blacklistsFolder);
/// To be called before the folder goes; its results are left as they are. Who has unsubscribed already gets into the
/// blacklists now. Throws ETovarelle; then the campaign should stay.
void RememberGone(const std::string &campaignFolder, const TMergePlaces &places);

struct THeard {
  int Unsubscribed = 0;      // people, since the last time
  std::string NoAnswer = {}; // why the service said nothing: they are heard the next time
  int Status = 0;            // then that of its answer, or an HttpResult
  std::string Awaited = {};  // who may know of others: a restored service hasn't heard them yet
};
/// Puts those who have unsubscribed since the last time into their blacklists. Whatever concerns the request's own campaign is
/// left to its download. Blocks. Throws ETovarelle when a blacklist can't be written.
THeard AskWhoUnsubscribed(const TDownloadTrackingJob &request, std::stop_token stop = {});
