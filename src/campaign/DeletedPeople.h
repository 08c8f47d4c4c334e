// Who was taken out of a campaign's list: its archive tells also of them who has said no (deliverability/lists/BlockedElsewhere.h).
// A send deletes whom the blacklists name, and whoever opens the archive may have them in a list of his own.
//
// "Recipients/Deleted.txt" has a line for each: the key, and behind a tab the address that the campaign was sent from then. An
// agency copies it for another customer, whose archive tells nothing of these. The file of an older program names no sender.
//
// Whom somebody has deleted there himself, or whose address he has emptied, has a second line, with "!" before the key: a list that
// brings him back asks first.
//
// Whose address somebody has corrected there has one, too: ">", the key of the former address, "=" and that of the present one.
#pragma once
#include "data/ImportedList.h"
#include "data/RowList.h"
#include <map>
#include <set>
#include <span>
#include <string>
#include <utility>

class TCampaignDocument;

/// Keys and senders.
using TDeletedKeys = std::set<std::pair<std::string, std::string>>;
TDeletedKeys DeletedPeople(const std::string &campaignFolder);
std::string DeletedPeopleText(const TDeletedKeys &people);
/// `sender`: as it is now. An open campaign may have another one than its files.
void NoteDeleted(const std::string &campaignFolder, const std::string &sender, const std::set<std::string> &keys);
/// Rows of its list that are about to go.
void NoteDeleted(const TCampaignDocument &campaign, std::span<const TRow> rows);
/// Rows that were taken out have come back into its list.
void NotePutBack(const TCampaignDocument &campaign);

/// Whom somebody has deleted himself, and who hasn't come back since.
TDeletedKeys PeopleLeftOut(const std::string &campaignFolder);
/// These, and nobody else any more.
void SetPeopleLeftOut(const std::string &campaignFolder, const TDeletedKeys &people);

/// An older list has the former addresses of these people, by hand corrected since: the keys of both, the former first.
std::map<std::string, std::string> CorrectedPeople(const std::string &campaignFolder);
void NoteCorrected(const TCampaignDocument &campaign, std::span<const TMovedPerson> people);
