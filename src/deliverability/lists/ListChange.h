// Reading and changing the files of the blacklists folder. Everything that writes one goes through ChangeList: results
// of a campaign, collected bounces and the person at the screen may change the same list at once, from several
// threads and from the programs of colleagues who share the folder, and none may lose what another has added.
//
//   ChangeList(folder + ListName::Bounces, [&](TDataList &bounces) { return Add(bounces, found) > 0; });
#pragma once
#include "deliverability/lists/ListFiles.h"
#include <functional>
#include <string>
#include <string_view>
#include <vector>

/// The list with its columns; empty when there is no such file. Throws ETovarelle when there is one that can't be read.
void LoadList(TDataList &list, const std::string &path);

/// Reads the list as it is now, lets `change` work on it and writes it when that returns true. Other changes of lists
/// wait until it is done. Throws ETovarelle when the file can't be read or written; it is then as it was.
/// `change` must not call ChangeList.
void ChangeList(const std::string &path, const std::function<bool(TDataList &list)> &change);

/// For who does more than one such change, or writes what stands beside the lists: nobody else does meanwhile.
void WhileNoListChanges(const std::string &folder, const std::function<void()> &work);

/// Adds the addresses, or domains, that a blacklist or the complaints don't hold yet, and makes the file when it is missing:
/// for who unsubscribed or asked not to be written to. Nobody says so for a whole domain: "*@x.example" isn't taken among
/// addresses. Returns those that were new. Throws as ChangeList does.
std::vector<std::string> AddToBlacklist(const std::string &path, const std::vector<std::string> &entries);
/// The same for those that a person has put into a list, also whole domains: some of them may never have said a word.
std::vector<std::string> AddEntries(const std::string &path, const std::vector<std::string> &entries);
/// The paths of those that get who says no to a campaign which minds these: its lists of addresses as far as they are there, but for
/// the one that everybody has, which is made when it is missing. A "no" is never without one. `lists`: names or paths.
std::vector<std::string> ListsForNo(const std::string &folder, const std::vector<std::string> &lists);
/// The names of all blacklists of addresses. Who says no without a word of the campaign that he means gets into each of them:
/// a campaign minds only those that are ticked for it.
std::vector<std::string> ListsOfAddresses(const std::string &folder);
/// Removes every row of these addresses. Returns how many there were.
int RemoveFromList(const std::string &path, const std::vector<std::string> &addresses);
