// Who writes a mail to say that he wants no more means whoever has sent him something, and the mail tells no more of that than
// the address that got it. An agency keeps a blacklist for each of its customers, and a campaign minds only its own.
#pragma once
#include <string>
#include <vector>

/// The names of the blacklists into which somebody comes who has written so to `address`: all, but for those that only campaigns
/// of other senders mind. When no campaign is known to get answers there, it may be any.
std::vector<std::string> ListsOfSender(const std::string &address, const std::string &blacklistsFolder,
                                       const std::string &campaignsFolder);
