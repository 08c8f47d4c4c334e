// Who was taken out of a campaign's list: its archive tells also of them who has said no (deliverability/lists/BlockedElsewhere.h).
// A send deletes whom the blacklists name, and whoever opens the archive may have them in a list of his own.
//
// "Recipients/Deleted.txt" has their keys, a line each. It stays here when the campaign leaves.
#pragma once
#include "data/RowList.h"
#include <set>
#include <span>
#include <string>

std::set<std::string> DeletedPeople(const std::string &campaignFolder);
void NoteDeleted(const std::string &campaignFolder, std::set<std::string> keys);
/// Rows of its list that are about to go.
void NoteDeleted(const std::string &campaignFolder, std::span<const TRow> rows);
