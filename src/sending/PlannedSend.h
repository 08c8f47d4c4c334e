// A send that waits for its time on this computer. The settings know it until it begins or is given up, so that the next
// start of the program can ask about one that a closed program has missed.
#pragma once
#include "shared/Dates.h"
#include <optional>
#include <string>

class TSettings;

struct TPlannedSend {
  std::string CampaignFolder;
  TDateTime Time; // local
};
void RememberPlannedSend(TSettings &settings, const TPlannedSend &planned);
void ForgetPlannedSend(TSettings &settings);
std::optional<TPlannedSend> FindPlannedSend(const TSettings &settings);
