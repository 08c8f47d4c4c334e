// A newsletter that somebody takes out of his mailbox has its links at the online service in the place of their own addresses.
// The campaign that it was sent with knows these.
#pragma once
#include <cstdint>
#include <string>

/// `campaignsFolder`: where it may lie. `letter`: its id at the online service. Empty when nobody knows the link.
std::string AddressOfFormerLink(const std::string &campaignsFolder, const std::string &letter, int32_t link);
