// What the sender's own test addresses did with a campaign. People can keep that out of the results.
#pragma once
#include "reports/Hits.h"
#include <set>
#include <string>
#include <vector>

class TCampaign;
class TDataList;
class TIni;

/// Who gets the tests of the campaign.
std::set<TRecipientKey> TestersOf(const TIni &preferences, const TDataList &list);
/// Whose hits don't count, by the settings of the campaign; usually nobody.
std::set<TRecipientKey> KeptOutOfResults(const TIni &preferences, const TDataList &list);

/// Takes stored hits, marks and counts of these addresses out of the open campaign. Throws ETovarelle.
void DeleteResultsOf(TCampaign &campaign, const std::vector<std::string> &addresses);
