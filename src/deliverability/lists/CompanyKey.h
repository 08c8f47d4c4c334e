// By it returned mail proves that a message was sent by one of those who share the blacklists: see shared/MessageProofs.h.
#pragma once
#include <string>
#include <vector>

/// Made when it is missing. Empty when it can't be: then nothing proves anything.
std::string CompanyKey(const std::string &blacklistsFolder);
/// The same, then those of lists that have come into these: replies to their messages prove themselves, too.
std::vector<std::string> CompanyKeys(const std::string &blacklistsFolder);
/// As far as they can be written.
void TakeCompanyKeys(const std::string &from, const std::string &to);
/// By which the online service knows who shares the blacklists, and the person here: "lists", id and name with tabs between.
std::string ListenerLine(const std::string &blacklistsFolder);
