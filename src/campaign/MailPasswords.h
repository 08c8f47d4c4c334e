// The passwords of the mail servers of archived campaigns. An archive goes to others, an agency or a colleague, and every
// installation can decipher what stands in a campaign. So archives leave without the password, and the person's own options
// ("Options.Ini" [MailPasswords]) give it to a campaign that comes back and names the same server and user. The campaign's own
// file keeps it for colleagues: those who may write to its folder, and nobody else.
#pragma once
#include "message/SmtpSetup.h"
#include "shared/Ini.h"
#include <string>

void KeepMailPasswordPrivate(const std::string &campaignFolder, const TSmtpSetup &smtp);

/// Takes the password out of a campaign's settings; false without one. With a folder of the person's own data it is
/// remembered there: throws EFileError when it can't be.
bool TakeOutMailPassword(TIni &settings, const std::string &ownData);

/// To a campaign without one. `usual` is what the person's new campaigns begin with. Throws EFileError.
void GiveBackMailPassword(const std::string &campaignFolder, const std::string &ownData, const TSmtpSetup &usual);
