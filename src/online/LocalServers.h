// Addresses that others wrote, in pages, mails and redirections, lead to no server of this very machine: much of what
// listens here obeys whoever can reach it. Requests for such addresses name the few servers that they may reach anyway;
// they see through names, numbers in any form, redirections and proxies.
//
// What a message names, the program fetches by itself, and it leaves with the mails: that comes from no machine of the own
// network either, unless the page does.
#pragma once
#include <string>
#include <string_view>
#include <vector>

struct TAccountAnswer;
struct sockaddr;

struct TLocalServers {
  bool All = false;                 // the page itself came from here
  bool Network = true;              // other machines of the own network may be reached
  std::vector<std::string> Allowed; // "host:port"

  /// The pages for recipients, which the program checks and shows too, may be served here.
  static TLocalServers Of(const TAccountAnswer &account);
  void Allow(std::string_view url);
  /// For tests, whose servers are all here. Holds for the whole process.
  static void AllowInTests(std::string_view url);
  bool MayReach(std::string_view url) const;
  /// Only MayReach opens these.
  bool IsClosed(const sockaddr &address) const;
  bool IsClosed(std::string_view url) const;
};

bool IsOnThisMachine(const sockaddr &address);
/// By name or number alone: a name server isn't asked.
bool IsOnThisMachine(std::string_view url);
/// Another machine of the own network, or this one.
bool LeadsToOwnNetwork(std::string_view url);
/// The person has taken a page from there. What it shows may come from the same network until the program ends: later, a
/// campaign's file alone says where its page was, and whoever wrote the file chose that.
void NoteTakenPage(const std::string &url);
bool IsTakenPage(const std::string &url);
/// The same for addresses by which no other machine reaches this one.
bool IsLoopback(std::string_view url);
