// Who has another address since he got the message is named by the former one in the results. What he did belongs to his row all
// the same.
#pragma once
#include "reports/Hits.h"
#include <map>
#include <optional>
#include <string>
#include <string_view>

class TRecipients;

/// The keys by which the list knows people now, by those of their former addresses, which aren't in it any more.
using TNewKeys = std::map<TRecipientKey, std::string>;
TNewKeys NewKeysOf(const TRecipients &recipients, const std::string &blacklistsFolder);

/// Ordered results that name these people by their new keys. None where they did nothing.
std::optional<std::string> WithNewKeys(std::string_view results, const TNewKeys &people);
