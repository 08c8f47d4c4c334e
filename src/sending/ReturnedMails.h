// From which addresses mails have come back: also of people who are off the bounces since. Whoever has another address may get the
// message there.
#pragma once
#include <map>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

class TRecord;

class TReturnedMails {
public:
  /// `records`: those of the letters that are meant, by their folders.
  TReturnedMails(const std::vector<std::string> &campaignsFolders, const std::string &blacklistsFolder,
                 std::span<const std::string> records);

  /// One of the letters, or a mail that doesn't tell which one it was.
  bool HasPerhaps(const std::string &key) const { return returned_.contains(key) || unknown_.contains(key); }
  /// As many of them as have left for him by this record. Two of one day count as one: he is asked about.
  bool HasAllLetters(const TRecord &record, const std::string &folder, const std::string &key) const;

private:
  std::map<std::string, std::set<std::pair<std::string, std::string>>> returned_; // by key: records and days
  std::set<std::string> unknown_;
};
