// Tells where a visitor comes from, by the database of places that the company names in "Service.ini": any in the MaxMind
// DB format. The address itself is kept nowhere.
#pragma once
#include <memory>
#include <netinet/in.h>
#include <string>
#include <string_view>
#include <vector>

struct MMDB_s;

class TVisitorPlaces {
public:
  /// Without a file, or with one that can't be read, every place is unknown; the latter is told on the screen. `proxies`
  /// are addresses of web servers before this one, which name the visitor in "X-Forwarded-For"; nobody else is believed.
  /// `data` is the service's own folder.
  TVisitorPlaces(const std::string &database, const std::vector<std::string> &proxies, const std::string &data);
  ~TVisitorPlaces();

  /// Country, region, town, latitude and longitude with TABs between them; empty when unknown. Any thread may ask.
  std::string Find(const sockaddr &client, std::string_view forwardedFor) const;

private:
  bool IsProxy(const in6_addr &address) const;
  std::unique_ptr<MMDB_s> database_; // none: no places
  std::vector<in6_addr> proxies_;
};
