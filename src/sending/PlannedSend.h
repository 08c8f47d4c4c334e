// A send that waits for its time on this computer, or has begun. The settings know it until it has come to its end or a
// person has given it up, so that the next start of the program can ask about one that ended with the program.
#pragma once
#include "shared/Dates.h"
#include <optional>
#include <string>

class TSession;
class TSettings;

struct TPlannedSend {
  std::string CampaignFolder;
  TDateTime Time;              // local
  std::string CampaignId = {}; // finds the campaign under another name
  bool HasBegun = false;       // some have the message already
};
void RememberPlannedSend(TSettings &settings, const TPlannedSend &planned);
void ForgetPlannedSend(TSettings &settings);
std::optional<TPlannedSend> FindPlannedSend(const TSettings &settings);

/// Of what people would read of the open campaign: the same on every computer that has it, and another one after any
/// change.
std::string DigestOfMessage(const TSession &session);
