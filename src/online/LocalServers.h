// Addresses that others wrote, in pages, mails and redirections, lead to no server of this very machine: much of what
// listens here obeys whoever can reach it. Requests for such addresses name the few servers that they may reach anyway;
// they see through names, numbers in any form, redirections and proxies.
#pragma once
#include <string>
#include <string_view>
#include <vector>

struct TAccountAnswer;
struct sockaddr;

struct TLocalServers {
  bool All = false;                 // the page itself came from here
  std::vector<std::string> Allowed; // "host:port"

  /// The pages for recipients, which the program checks and shows too, may be served here.
  static TLocalServers Of(const TAccountAnswer &account);
  void Allow(std::string_view url);
  /// For tests, whose servers are all here. Holds for the whole process.
  static void AllowInTests(std::string_view url);
  bool MayReach(std::string_view url) const;
};

bool IsOnThisMachine(const sockaddr &address);
/// By name or number alone: a name server isn't asked.
bool IsOnThisMachine(std::string_view url);
/// The same for addresses by which no other machine reaches this one.
bool IsLoopback(std::string_view url);
