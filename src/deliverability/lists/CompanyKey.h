// By it returned mail proves that a message was sent by one of those who share the blacklists: see shared/MessageProofs.h.
#pragma once
#include <string>

/// Made when it is missing. Empty when it can't be: then nothing proves anything.
std::string CompanyKey(const std::string &blacklistsFolder);
/// By which the online service knows who shares the blacklists, and the person here: "lists", id and name with tabs between.
std::string ListenerLine(const std::string &blacklistsFolder);
