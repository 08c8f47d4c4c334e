// Sending a campaign anew: who was reached, and what came of it, is forgotten. Take in the record of sends before
// (TRecipients::EmailsDbMerge), else it brings the flags back.
#pragma once

#include <string>

class TCampaign;

/// Says how many people another send would write to a second time.
std::string QuestionBeforeClear(const TCampaign &campaign);
/// Nobody counts as reached, and the campaign as never sent.
void EmailsDbClear(TCampaign &campaign);
/// Takes out the results of the people and of the links; with the flags also their files and who was reached. Throws
/// ETovarelle when the files have to stay (see TCampaign::DeleteResults); then nothing has changed.
void TrackingAndEmailsDBClear(TCampaign &campaign, bool deleteFiles, bool clearSent);
