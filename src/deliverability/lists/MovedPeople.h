// Who has another address than before. His "no" may come long after it, from an older message or from his former mailbox: the
// person at the screen is asked then whether the new address is blocked, too (TClaim::Moved).
//
// "Moved.txt" of the blacklists folder, a line for each change: the key of the former address, a tab, and the new one.
#pragma once
#include <set>
#include <string>
#include <utility>
#include <vector>

using TMovedPeople = std::set<std::pair<std::string, std::string>>;

/// Throw EFileError.
TMovedPeople MovedPeople(const std::string &blacklistsFolder);
void KeepMoved(const std::string &blacklistsFolder, const TMovedPeople &people);
/// Who may only have the name of the former one: nothing but a "no" is asked about. "Alike.txt", in the same form.
TMovedPeople PeopleAlike(const std::string &blacklistsFolder);
/// These and all who have moved.
TMovedPeople MovedPerhaps(const std::string &blacklistsFolder);
void KeepAlike(const std::string &blacklistsFolder, const TMovedPeople &people);
/// The second address is somebody else's, also for whoever had moved to the first one.
void ForgetMoved(const std::string &blacklistsFolder, const TMovedPeople &people);
/// Who wants messages at both addresses, or they are two people after all: "AtBoth.txt", in the same form.
TMovedPeople PeopleAtBoth(const std::string &blacklistsFolder);
/// All others who have moved: a message at one of their addresses is enough.
TMovedPeople PeopleAtOneAddress(const std::string &blacklistsFolder);
void KeepAtBoth(const std::string &blacklistsFolder, TMovedPeople people);
/// The addresses on these blacklists, and of who has complained. Throws ETovarelle.
std::vector<std::string> BlockedAddresses(const std::string &blacklistsFolder,
                                          const std::vector<std::string> &blacklists);
/// `others`: who may have moved, too, as far as names tell. Who is blocked at one of his addresses and not at the other is to be
/// asked about, but once. `blacklists`: paths of those that are minded. Throws ETovarelle.
void FindBlockedBefore(const std::string &blacklistsFolder, const std::vector<std::string> &blacklists,
                       const TMovedPeople &others = {});
