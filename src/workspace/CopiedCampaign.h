// A campaign's folder that was copied in the file manager is a campaign of its own that still bears the ids of the
// original: at the online services one would take the other's results, and stop its sessions.
#pragma once
#include "campaign/Campaign.h"
#include <set>
#include <string>

class TCampaignIds;
class TFolders;

/// The folder of which this campaign is a later copy; empty for an original. `known` answers for campaigns that were there
/// at the start or were opened since; only for others the whole folder is looked through.
std::string OriginalOf(const TCampaignDocument &document, const std::string &campaignsFolder,
                       const TCampaignIds &known);
/// Another campaign of the folder that bears the ids of the one in `folder`, but not the `excluded` one; empty without.
std::string OtherWithItsIds(const std::string &folder, const std::string &campaignsFolder, const std::string &excluded);
/// Another campaign of the folder with these ids, say after it was renamed; empty without one.
std::string CampaignWithIds(const TCampaignPreferences &ids, const std::string &campaignsFolder,
                            const std::string &excluded);
/// The ids at the service of all messages that other campaigns of the folder had before this one. Whoever gets a newsletter can
/// read its id, and write it into a campaign of his.
std::set<std::string> MessagesOfOthers(const std::string &campaignsFolder, const std::string &campaign);
/// Takes them from all campaigns of the folder but the open ones: people put there what they have copied or were given.
void ForgetMessagesOfOthers(const std::string &campaignsFolder, const std::string &ownData);
/// Where an open campaign is whose folder isn't in its place: this computer follows a renaming of its own, another one's
/// shows by the ids. Empty when it is nowhere.
std::string PlaceNow(const TCampaign &campaign, const std::string &campaignsFolder);
/// The copy becomes a campaign that the services don't know. Whoever was reached stays known: the copy may be there to
/// go on with it. The caller gives it an id.
void SeparateFromOriginal(TCampaignDocument &document);
/// Until then both have one record, so that nobody gets a message twice. A copy that writes for another customer, as the campaign
/// has never done, gets one of its own: else its people would count as reached in the original, too.
void SeparateCustomers(TCampaign &campaign, const TFolders &folders);
