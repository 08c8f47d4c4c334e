/*
 * Finds service addresses by key and splits them into the parts a connection needs. The installed
 * addresses are merged from several ini files at the first lookup and kept behind one mutex,
 * together with a second map that overrides them. TakeOwnService adds the file of the person's own
 * service, and from then on TServiceInfos::Load reads the files anew. TCheats is filled by
 * InitCheats, but lookups see its addresses only after ApplyCheatsHosts.
 */
#include "shared/Services.h"
#include "base/Files.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/ServiceSecret.h"
#include <algorithm>
#include <mutex>

namespace {

using TAddresses = TNameMap<std::string>;

std::mutex addressesMutex;
TAddresses overridingAddresses;
std::optional<TAddresses> installedAddresses; // none: not read yet
std::string ownServiceFile;                   // empty: the person's own service doesn't count

constexpr const char *companysFile = "/etc/tovarelle/Services.ini";

// Callers hold addressesMutex, since ownServiceFile is read here. The order is the rank: the
// company's file comes last and so wins.
TAddresses ReadInstalledAddresses() {
  return ReadServiceAddresses({AssetsFolder() + "Services.ini", ownServiceFile, companysFile});
}

bool ContainsUrlScheme(std::string_view url, std::string_view scheme) {
  return url.size() > scheme.size() && TSameName()(url.substr(0, scheme.size()), scheme);
}

} // namespace

TNameMap<std::string> ReadServiceAddresses(const std::vector<std::string> &files) {
  std::string server;
  TAddresses addresses;
  for (const std::string &file : files) {
    const TIni ini = TIni::FromFile(file);
    server = ini.ReadString("General", "Server", server);
    for (const auto &[name, address] : ini.Values("Addresses")) addresses["~" + name] = address;
  }
  // Done after the loop because only now the last Server is known. With Server A and x=/y in the
  // first file and only Server B in a later one, "~x" becomes B/y.
  for (auto &[name, address] : addresses)
    if (address.starts_with('/')) address = server + address;
  return addresses;
}

void TakeOwnService(const std::string &applicationData) {
  const std::lock_guard lock(addressesMutex);
  ownServiceFile = ServiceSecretFolder(applicationData) + OwnServiceFile;
  installedAddresses = ReadInstalledAddresses();
}

bool IsServiceOfCompany() { return !TIni::FromFile(companysFile).ReadString("General", "Server").empty(); }

std::optional<std::string> FindServiceAddress(std::string_view key) {
  const std::lock_guard lock(addressesMutex);
  if (!installedAddresses) installedAddresses = ReadInstalledAddresses();
  // The overriding map is asked first. The answer is a copy, as another thread may replace either
  // map once the lock is gone.
  for (const TAddresses *addresses : {&overridingAddresses, &*installedAddresses})
    if (const auto found = addresses->find(key); found != addresses->end()) return found->second;
  return std::nullopt;
}

TUrlParts ParseURL(std::string_view url) {
  TUrlParts parts;
  if (ContainsUrlScheme(url, "http://")) parts.Port = "80";
  else if (ContainsUrlScheme(url, "https://")) parts.Port = "443", parts.Secure = true;
  else return parts;
  url.remove_prefix(url.find("://") + 3);
  const size_t path = std::min(url.find_first_of("/?#"), url.size());
  std::string_view server = url.substr(0, path);
  // Without a login rfind gives npos, and npos + 1 is 0, so nothing is cut. The path is already
  // off, so an "@" in it does no harm.
  server.remove_prefix(server.rfind('@') + 1);
  // Colons within an IPv6 host aren't the port's, so the search starts at the "]": in "[a::b]:81"
  // that is 5, the colon is found at 6, and the port is 81.
  const size_t bracket = server.starts_with('[') ? std::min(server.find(']'), server.size()) : 0;
  const size_t colon = std::min(server.find(':', bracket), server.size());
  parts.Host = server.substr(0, colon);
  if (colon + 1 < server.size()) parts.Port = server.substr(colon + 1);
  parts.Path = url.substr(path);
  return parts;
}

TServiceInfos TServiceInfos::Load() {
  {
    // The lock ends with this block, before Loc is asked for addresses: FindServiceAddress takes
    // the same mutex, which a thread can't lock twice.
    const std::lock_guard lock(addressesMutex);
    if (!ownServiceFile.empty()) installedAddresses = ReadInstalledAddresses();
  }
  return {ParseURL(Loc("~qvservice")), ParseURL(Loc("~qvserviceUpdate")), ParseURL(Loc("~qvserviceNewSession"))};
}

void TCheats::InitCheats(const std::string &applicationDataFolder) {
  *this = {};
  const TIni ini = TIni::FromFile(applicationDataFolder + "Cheats.ini");
  const TNameMap<bool> others = {{"Activated", true}, {"RoutPolling", true}, {"RoutSend", true}};
  for (const auto &[name, value] : ini.Values("General"))
    if (!value.empty() && !others.contains(name)) Addresses["~" + name] = value;
  Activated = ini.ReadBool("General", "Activated");
  RoutPolling = ini.ReadString("General", "RoutPolling");
  RoutSend = ini.ReadString("General", "RoutSend");
}

void TCheats::DeInitCheats(const std::string &applicationDataFolder) const {
  const std::string path = applicationDataFolder + "Cheats.ini";
  if (!FileExists(path)) return;
  TIni ini = TIni::FromFile(path);
  ini.WriteBool("General", "Activated", Activated);
  ini.WriteString("General", "RoutPolling", RoutPolling);
  ini.WriteString("General", "RoutSend", RoutSend);
  for (const auto &[key, address] : Addresses) ini.WriteString("General", key.substr(1), address);
  ini.SaveTo(path);
}

void TCheats::ApplyCheatsHosts() const {
  const std::lock_guard lock(addressesMutex);
  // Replaced as a whole, so a call with Activated off also drops what an earlier one set.
  overridingAddresses = Activated ? Addresses : TAddresses();
}
