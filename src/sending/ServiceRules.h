// The daily download of the rules for TQualificationRules. Its day is kept in "Options.Ini" [DNL] "QRRules2", "yyyymmdd";
// older programs wrote "QRRules", "dd/MM/yyyy".
#pragma once
#include "online/TrackingActions.h"
#include <string>

bool RulesAreOfToday(const std::string &applicationData);
/// Takes an answer that holds rules; any other leaves the old ones.
void KeepRules(const std::string &applicationData, const TTrackingAnswer &answer);
