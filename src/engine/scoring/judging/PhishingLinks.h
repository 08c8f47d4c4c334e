// Shared by the two checks for forged senders.
#pragma once
#include "engine/scoring/reading/BlockUrl.h"

/// An address with a number for its host, as only forgers send them. `links`: how many the message has.
bool IsSuspiciousIpLink(const TBlockUrl &url, size_t shortestPath, int32_t links);
