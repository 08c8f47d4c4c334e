// Sessions that the platform may still be delivering, of all campaigns that share the blacklists. Whoever says no to any
// program is taken out of them, also when their campaign is closed, renamed or archived by then.
//
// "Sessions/<id>.txt" of the blacklists folder, lines ending with CR LF. The first has, with tabs between, the time at which
// the session begins to leave, in seconds since 1970, and the names of the campaign's blacklists; then an address a line.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

struct TOpenSession {
  std::string Id;
  int64_t Start = 0;
  std::vector<std::string> Blacklists;
};

class TOpenSessions {
public:
  explicit TOpenSessions(const std::string &blacklistsFolder);

  /// Throws EFileError.
  void Add(const TOpenSession &session, const std::vector<std::string> &addresses) const;
  std::vector<TOpenSession> Items() const;
  std::vector<std::string> AddressesOf(const std::string &id) const;
  /// The blacklists have got another folder.
  void TakeFrom(const std::string &formerFolder) const;
  /// Nobody gets anything of it any more.
  void Delete(const std::string &id) const;

private:
  std::string PathOf(const std::string &id) const;
  const std::string folder_;
};
