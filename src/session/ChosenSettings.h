// What this person has chosen in the open campaign, new ones begin with. What else it holds doesn't count: it may be a
// stranger's, with his mail server and his address for answers.
#pragma once
#include "session/ProgramSettings.h"

/// Takes what differs from `before`, the campaign as it was opened or stored last.
void TakeChosenSettings(TProgramSettings &program, const TCampaignDocument &before, const TCampaignDocument &campaign);
