#pragma once
#include <string>

class TCampaignDocument;

/// All that people write in a campaign but the list (see NewerList.h), for who compares two states. What sends, results and
/// the program itself put there isn't in it.
std::string WrittenText(const TCampaignDocument &campaign);
