// Sessions that the platform may still be delivering, of all campaigns that share the blacklists. Whoever says no to any
// program is taken out of them, also when their campaign is closed, renamed or archived by then.
//
// "Sessions/<id>.txt" of the blacklists folder, lines ending with CR LF. The first has, with tabs between, the time at which
// the session begins to leave, in seconds since 1970 by the clock of that folder, and the names of the campaign's blacklists;
// then an address a line.
// "Sessions/<id>.name" is how the campaign was called, for when it is gone, and in a second line its sender.
// "Sessions/<id>.out" has the addresses that the platform has surely left out, until their campaign has freed them.
// "Sessions/<id>.gone" has those whom somebody has deleted from the list since, until the platform knows.
// "Sessions/<id>.no" has who has said no since, a line each: since when the platform couldn't be told, in seconds since 1970,
// or 0 when it heard of it at once; tab, address.
// "Sessions/ended" tells how the latest others have ended, a line each: id, tab, "delivered", "stopped" or "lost". A platform
// that was restored from a backup may think that they are still to come.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

struct TOpenSession {
  std::string Id;
  int64_t Start = 0;
  std::vector<std::string> Blacklists;
  std::string Campaign = {}; // its name
  std::string Sender = {};
};

class TOpenSessions {
public:
  explicit TOpenSessions(const std::string &blacklistsFolder);

  /// Throws EFileError.
  void Add(const TOpenSession &session, const std::vector<std::string> &addresses) const;
  std::vector<TOpenSession> Items() const;
  bool Has(const std::string &id) const;
  std::vector<std::string> AddressesOf(const std::string &id) const;
  /// The blacklists have got another folder.
  void TakeFrom(const std::string &formerFolder) const;
  /// Nobody gets anything of it any more.
  enum class Ended { Delivered, Stopped, Lost }; // lost: nobody knows who has got it, and people are asked about them
  void Close(const std::string &id, Ended how) const;
  /// Lines with id and end, as the platform is told them: none of them must leave when its data come back.
  std::vector<std::string> Closed() const;
  /// None: nobody here knows.
  std::optional<Ended> EndOf(const std::string &id) const;
  /// Forgets it: a restored platform may think that it is still to come. Whatever has ended is closed.
  void Delete(const std::string &id) const;

  /// Nobody: they are back in the list.
  void SetGone(const std::string &id, const std::vector<std::string> &addresses) const;
  std::vector<std::string> Gone(const std::string &id) const;
  /// The platform knows of these now; others may have gone since.
  void DeleteGone(const std::string &id, const std::vector<std::string> &addresses) const;

  /// These have said no, and the platform couldn't be told: `since` then, none when it was. The first time counts.
  void AddNoes(const std::string &id, const std::vector<std::string> &addresses, std::optional<int64_t> since) const;
  /// Of whom the platform didn't hear at once, and since when.
  std::map<std::string, int64_t> HeardLate(const std::string &id) const;

  void AddLeftOut(const std::string &id, const std::vector<std::string> &addresses) const;
  std::vector<std::string> LeftOut(const std::string &id) const;
  /// The sessions that have left somebody out.
  std::vector<std::string> WithLeftOut() const;
  /// These are free now.
  void DeleteLeftOut(const std::string &id, const std::vector<std::string> &addresses) const;

private:
  std::map<std::string, int64_t> Noes(const std::string &id) const;
  std::string PathOf(const std::string &id, std::string_view ending = ".txt") const;
  void ChangeLeftOut(const std::string &id, const std::function<void(std::set<std::string> &addresses)> &edit) const;
  void DeleteForgotten() const;
  const std::string folder_;
};
