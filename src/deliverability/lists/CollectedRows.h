// How bounces and complaints that the program collects enter their lists. An address has one row for each source that
// told of it; what is told again renews that row.
#pragma once
#include "deliverability/lists/ListFiles.h"
#include <functional>
#include <string>
#include <string_view>
#include <vector>

/// Whom a mail says to be unreached, or to have complained.
struct TMailedPerson {
  std::string Address;
  std::string Message; // the campaign by its id at the online service; empty when the mail quotes nothing of it
  std::string Date;    // when the mail came, "yyyymmdd"
  std::string Cause;   // the code of the reason why it came back; empty when it gives none
};

/// Which bounces a collection takes the place of: those of the routing platform, or all others.
enum class ReplacedBounces { None, Collected, Routing };

/// Adds one bounce a line, "address TAB cause TAB time", and writes the list once; without a time, in seconds since 1970, also who
/// was taken off the list since. Whose bounce has passed since isn't added again. Returns how many rows were new.
/// Throws ETovarelle when the list can't be read or written; nothing has changed then.
int AddBounceToList(const std::string &folder, const std::vector<std::string> &lines, std::string_view source,
                    ReplacedBounces replaced = ReplacedBounces::None);
/// The day of such a line, "yyyymmdd": today without a time.
std::string DayOfBounce(std::string_view line);
/// The same for bounces that mails tell of. Mails mostly stay in their mailbox and are read again and again: they keep their
/// own date, else those of last year would seem to belong to the campaign of today. Returns how many addresses were new: one may
/// have a row for each campaign.
int AddMailedBounces(const std::string &folder, const std::vector<TMailedPerson> &people, std::string_view source,
                     ReplacedBounces replaced = ReplacedBounces::None);
/// Removes the rows of the routing platform, which name a campaign, or those of all other sources. False when the list
/// has no such columns.
bool DeleteAllNPAIFromDTL(TDataList &bounces, bool withCampaignId);

/// Gives the campaign of a routing id, or the id itself.
using TCampaignOfRouting = std::function<std::string(std::string_view routingId)>;
/// Adds one complaint a line, "address TAB routing id TAB date TAB type", as AddBounceToList does.
int AddAbusesToList(const std::string &folder, const std::vector<std::string> &lines,
                    const TCampaignOfRouting &campaignOf);
/// Complaints that mails tell of.
int AddMailedAbuses(const std::string &folder, const std::vector<TMailedPerson> &people, std::string_view source);
/// Complaints that still name a routing id get their campaign where it has become known.
void ConvertRoutingIds(const std::string &folder, const TCampaignOfRouting &campaignOf);
