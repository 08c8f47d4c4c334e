// What this person has chosen in the open campaign, new ones begin with. What the campaign held when it was opened doesn't
// count: it may be a stranger's, with his mail server and his address for answers.
#pragma once
#include "session/ProgramSettings.h"

class TChosenSettings {
public:
  /// The campaign was opened.
  void Begin(const TCampaignDocument &campaign);
  void TakeInto(TProgramSettings &program, const TCampaignDocument &campaign) const;

private:
  TProgramSettings opened_;
};
