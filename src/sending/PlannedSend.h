// A send that waits for its time on this computer. The settings know it until it has left or a person has given it up, so
// that the next start of the program can ask about one that a closed program has missed.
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
};
void RememberPlannedSend(TSettings &settings, const TPlannedSend &planned);
void ForgetPlannedSend(TSettings &settings);
std::optional<TPlannedSend> FindPlannedSend(const TSettings &settings);

/// Of what people would read of the open campaign: the same on every computer that has it, and another one after any
/// change.
std::string DigestOfMessage(const TSession &session);
