// Who has asked to be blocked himself, by a link or by mail. Lists hold others, too: last month's file of a shop, say. A new one
// takes their places, and frees nobody who has said no here.
//
// "Asked.txt" of the blacklists folder has a line for each of them, whatever the list. To whom they have said it stands in
// "SaidNo.txt" (reports/SentMessages.h): in the place of a message, "to:" and the company when they have written a mail.
#pragma once
#include "deliverability/lists/EntrySet.h"
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

class TAskedPeople {
public:
  explicit TAskedPeople(const std::string &blacklistsFolder);
  bool Has(std::string_view address) const;
  /// To which messages and companies he has said it, as "SaidNo.txt" has them. Nothing when nobody knows.
  const std::vector<std::string> &ToldTo(std::string_view address) const;

private:
  TEntrySet addresses_;
  std::unordered_map<std::string, std::vector<std::string>> told_; // by keys
};

std::vector<std::string> AskedPeople(const std::string &blacklistsFolder);
void KeepAsked(const std::string &blacklistsFolder, const std::vector<std::string> &addresses);

/// In the place of a message. `address`: that they have written to.
std::string PlaceOfCompany(std::string_view address);
bool IsPlaceOfCompany(std::string_view place);
/// Into "SaidNo.txt". `place`: the message, or that of a company.
void KeepSaidNoTo(const std::string &blacklistsFolder, const std::string &place, const std::set<std::string> &people);
