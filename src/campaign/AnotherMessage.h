// The open campaign gets another message, or other people. When its links were followed, the person says what becomes of the
// results.
#pragma once
#include <optional>

class TAsk;
class TCampaign;

enum class OldResults { Keep, Delete };

/// After nothing but tests there are none to ask about.
bool HasResultsOfPeople(const TCampaign &campaign);
/// None when the person wants nothing to change. Who has no results isn't asked.
std::optional<OldResults> AskAboutResults(const TCampaign &campaign, TAsk &ask);
/// Clears the message. With the results the links keep their numbers. Throws ETovarelle; then nothing has changed.
void BeginAnotherMessage(TCampaign &campaign, OldResults results);
