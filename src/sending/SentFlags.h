// Sending a campaign anew: who was reached, and what came of it, is forgotten. Take in the record of sends before
// (TRecipients::EmailsDbMerge), else it brings the flags back.
#pragma once

#include <string>

class TCampaign;

/// Says how many people another send would write to a second time.
std::string QuestionBeforeClear(const TCampaign &campaign);
/// Nobody counts as reached, and the campaign as never sent.
void EmailsDbClear(TCampaign &campaign);
/// The same, and the results go. Throws ETovarelle when their files have to stay (see TCampaign::DeleteResults); then nothing
/// has changed.
void TrackingAndEmailsDBClear(TCampaign &campaign);
