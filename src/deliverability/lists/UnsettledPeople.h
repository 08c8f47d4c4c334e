// People who have unsubscribed and can't simply be put into a blacklist: results name them by the key of an address that
// nobody knows here, or a program of their mail server may have clicked for them.
//
// "Unsubscribed.txt" of the blacklists folder, a line for each person and blacklist, with tabs between:
//   address or key, name of the blacklist, "?" when the person at the screen must be asked before anybody is blocked
//
// Who is known by the key alone is blocked all the same, and gets into the blacklist when the address turns up.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct TUnsettledPerson {
  std::string Who, List;
  bool IsDoubtful = false;
  bool operator==(const TUnsettledPerson &) const = default;
};
using TUnsettledPeople = std::vector<TUnsettledPerson>;

/// Its name in the blacklists folder.
constexpr const char *UnsettledFile = "Unsubscribed.txt";

/// Keys have 22 characters and no "@".
bool IsKeyOfPerson(std::string_view who);

/// Throws EFileError.
TUnsettledPeople LoadUnsettled(const std::string &blacklistsFolder);
/// Reads them as they are now, and writes what `change` has made of them. Throws EFileError.
void ChangeUnsettled(const std::string &blacklistsFolder, const std::function<void(TUnsettledPeople &)> &change);
/// Goes through addresses until it has found those of all keys. Throws ETovarelle when a list can't be written.
using TEachAddress = std::function<void(const std::function<void(std::string_view address)> &take)>;
void NameUnsettled(const std::string &blacklistsFolder, const TEachAddress &eachAddress);
/// All addresses that this workstation has written to, from the file that the checks before a send keep.
TEachAddress AddressesOfWorkstation(const std::string &applicationData);
/// The answer about the doubtful ones.
void SettleDoubts(const std::string &blacklistsFolder, bool block);
