// Which folders among the campaigns are this person's or a colleague's. People also unpack there what others have sent them, and
// what such a folder says about people, lists and letters is judged once, before it is opened or copied: the rule of
// campaign/ForeignFiles.h, as for archives.
//
// A campaign is known by its record and its own id: those that were there when the person began to use the folder stand in a file
// beside his copies of the records, later ones in notes of whoever has made or opened them (".sent/<record>-here"). Ids alone
// prove nothing, since archives bear them: once the campaign has gone into the archive, or was deleted, a folder with them is new.
// So is a copy, unless the campaign itself is or was like that, with its links, settings and attachments: see NoteState.
#pragma once
#include "campaign/Record.h"
#include "shared/Ask.h"
#include <optional>
#include <string>
#include <vector>

/// To be called at each start, and when the person chooses another folder.
void KnowPresentCampaigns(const std::string &campaignsFolder, const std::string &ownData);
bool IsKnownCampaign(const std::string &campaignFolder, const std::string &ownData);
/// It bears all ids of another campaign that was there before, and isn't its copy. `opened`: the name of the one that was opened here
/// with these ids; it may have come back from the archive since, and be the younger folder.
bool HasIdsOfAnother(const std::string &campaignFolder, const std::string &opened);
/// To be called when the program has saved it, as KnowCampaign does: people copy folders in the file manager, and go on with the
/// original before they open the copy.
void NoteState(const std::string &campaignFolder);
/// `campaignId`: the one that it gets with the next save.
void KnowCampaign(const std::string &campaignFolder, const std::string &ownData, const std::string &campaignId = {});

/// It goes into the archive, or is deleted.
void ForgetCampaign(const std::string &campaignFolder, const std::string &ownData);

/// The program has written this archive of a campaign with that record.
void KnowArchive(const std::string &archive, const TRecordPlaces &record);
/// None when it has written no archive with the record of the campaign.
std::optional<bool> IsKnownArchive(const std::string &archive, const std::string &campaignFolder,
                                   const std::string &ownData);
/// Another one has its record, or had it, and another message.
bool IsOtherVersion(const std::string &campaignFolder, const std::string &ownData);

/// True: this person or a colleague. None when he doesn't say.
std::optional<bool> AskWhoHasMade(TAsk &ask, const std::string &campaign);
/// For a folder that isn't known: a person says whose it is. Takes from somebody else's what it has no say in. Returns who has
/// received it already, as it tells of its own recipients; none without an answer. Throws ETovarelle.
std::optional<std::vector<std::string>> TakeInCampaign(TAsk &ask, const std::string &campaignFolder,
                                                       const std::string &ownData);

/// Another campaign here has its record and its message: somebody gives back what he got.
bool IsLetterFromHere(const std::string &campaignFolder, const std::string &campaignsFolder);
/// The contact of who unsubscribes is its sender's, whoever has said no here gets nothing, whatever lists it names, and nothing
/// comes from this person's network.
void KeepOwnSettings(const std::string &campaignFolder);
