// Who has asked to be blocked himself, by a link or by mail. Lists hold others, too: last month's file of a shop, say. A new one
// takes their places, and frees nobody who has said no here.
//
// "Asked.txt" of the blacklists folder has a line for each of them, whatever the list. Whom the service has told of stands in
// "SaidNo.txt", too (reports/SentMessages.h).
#pragma once
#include "deliverability/lists/EntrySet.h"
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

class TAskedPeople {
public:
  explicit TAskedPeople(const std::string &blacklistsFolder);
  bool Has(std::string_view address) const;

private:
  TEntrySet addresses_;
  std::unordered_set<std::string> keys_;
};

std::vector<std::string> AskedPeople(const std::string &blacklistsFolder);
void KeepAsked(const std::string &blacklistsFolder, const std::vector<std::string> &addresses);
