#pragma once
#include "shared/Dates.h"
#include <string>

class TSession;

/// "!Infos.txt", which travels to the routing platform with a campaign: lines that tell its people what kind of session it
/// is.
std::string CalcRoutingInfoStream(const TSession &session, bool isTest, TDateTime scheduled);
