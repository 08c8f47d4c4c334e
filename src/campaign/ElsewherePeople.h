// Who counts as reached by a campaign since another one has sent him its message, or will.
//
// "Recipients/Elsewhere.txt" has the digest of each such message, and below it a line for each person: his address, and behind a
// tab the key of another one when he has it there.
#pragma once
#include "data/DataList.h"
#include <map>
#include <string>
#include <unordered_set>
#include <vector>

using TElsewherePeople = std::map<std::string, std::vector<std::string>>; // the lines, by message

TElsewherePeople ReadElsewherePeople(const std::string &campaignFolder);
void WriteElsewherePeople(const std::string &campaignFolder, const TElsewherePeople &people);
std::string AddressOfElsewhere(const std::string &line);
/// Of their addresses in the campaign's list.
std::unordered_set<std::string> KeysOfElsewherePeople(const std::string &campaignFolder, const TDataList &list);
