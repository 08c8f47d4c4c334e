// Whom the campaign's present letter has reached, and when. The record knows it (Record.h), but stays with the campaigns folder
// when one of them leaves in an archive. So the campaign takes "Tracking/People.txt" along: a line for each time, in minutes
// since 1970, with the keys of its people behind it.
//
// Where the archive is opened this counts for the campaign's own report alone: nobody counts as reached by it.
#pragma once
#include "campaign/Record.h"

void WriteLetterPeople(const std::string &campaignFolder, const TRecord &record);
/// Empty when the campaign never came out of an archive, or none of its letters was sent.
std::vector<TLetterPerson> ReadLetterPeople(const std::string &campaignFolder);
