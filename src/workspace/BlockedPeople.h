// Who has said no to a campaign's sender, as its archive tells others who open it (deliverability/lists/BlockedElsewhere.h).
#pragma once
#include "shared/Ask.h"
#include <string>

/// What the campaign's archive says of them: the campaign's own recipients alone. Throws ETovarelle when the lists can't be read.
std::string WhoSaysNoTo(const std::string &campaignFolder, const std::string &blacklistsFolder);
/// After it came out of an archive: names those whom no blacklist here knows. They are left out unless the person says otherwise.
/// `isOwn`: the archive is as this program wrote it.
void AskAboutBlocked(const std::string &campaignFolder, const std::string &blacklistsFolder, TAsk &ask,
                     bool isOwn = false);
