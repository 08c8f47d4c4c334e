/*
 * Turns the address of a connection and its "X-Forwarded-For" into one line that tells the
 * visitor's place. The constructor reads the proxies and opens a copy of the database; Find goes
 * back through the proxies to the visitor, looks up that address and takes each value from the
 * first layout of database that has it. Addresses are held as 16 bytes in IPv6 form throughout, so
 * that proxies and visitors can be compared byte by byte. Nothing changes the members after the
 * constructor, which is what lets several threads ask at once.
 */
#include "service/VisitorPlaces.h"
#include "base/Files.h"
#include "shared/Strings.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <filesystem>
#include <fmt/format.h>
#include <maxminddb.h>
#include <optional>

namespace {

/// Both kinds of addresses as one; an IPv4 address is "::ffff:1.2.3.4".
std::optional<in6_addr> ReadAddress(const std::string &text) {
  in6_addr address{};
  if (inet_pton(AF_INET6, text.c_str(), &address) == 1) return address;
  if (inet_pton(AF_INET6, ("::ffff:" + text).c_str(), &address) == 1) return address;
  return {};
}

in6_addr AddressOf(const sockaddr &client) {
  if (client.sa_family == AF_INET6) return reinterpret_cast<const sockaddr_in6 &>(client).sin6_addr;
  in6_addr address{};
  // Bytes 10 and 11 are the "ffff", bytes 12 to 15 the IPv4 address: the same form that
  // ReadAddress gives, or IsProxy would never match an IPv4 proxy.
  address.s6_addr[10] = address.s6_addr[11] = 0xFF;
  std::memcpy(address.s6_addr + 12, &reinterpret_cast<const sockaddr_in &>(client).sin_addr, 4);
  return address;
}

using TPath = std::vector<const char *>;

/// The first of these that the entry has, as a text.
std::string ValueAt(MMDB_entry_s &entry, std::initializer_list<TPath> paths) {
  for (TPath path : paths) {
    // The library reads names until a null pointer, so each path needs one at its end.
    path.push_back(nullptr);
    MMDB_entry_data_s data;
    if (MMDB_aget_value(&entry, &data, path.data()) != MMDB_SUCCESS || !data.has_data) continue;
    // An empty text, or a value of another type such as a map, doesn't end the search: the next
    // path is tried.
    if (data.type == MMDB_DATA_TYPE_UTF8_STRING && data.data_size)
      return TrimCtrlChars({data.utf8_string, data.data_size});
    if (data.type == MMDB_DATA_TYPE_DOUBLE) return fmt::format("{:.4f}", data.double_value);
    if (data.type == MMDB_DATA_TYPE_FLOAT) return fmt::format("{:.4f}", data.float_value);
  }
  return "";
}

} // namespace

TVisitorPlaces::TVisitorPlaces(const std::string &database, const std::vector<std::string> &proxies,
                               const std::string &data) {
  // An address that can't be read is told and left out; the others still count.
  for (const std::string &proxy : proxies)
    if (const auto address = ReadAddress(proxy)) proxies_.push_back(*address);
    else fmt::print(stderr, "Service.ini: \"{}\" is no address of a proxy\n", proxy);
  if (database.empty() || !FileExists(database)) return; // a company may lay it there later
  // Its pages are read when they are needed. Who writes over the file meanwhile would end the service: so it has a copy,
  // which goes with it.
  const std::string copy = data + "places.open";
  std::error_code copyError;
  std::filesystem::copy_file(database, copy, std::filesystem::copy_options::overwrite_existing, copyError);
  auto opened = std::make_unique<MMDB_s>();
  // Without a copy nothing is opened, and the message tells it as a file that can't be opened.
  const int error = copyError ? MMDB_FILE_OPEN_ERROR : MMDB_open(copy.c_str(), MMDB_MODE_MMAP, opened.get());
  // The name can go at once: the mapped content stays until MMDB_close. This overwrites copyError,
  // so it has to come after its use above.
  std::filesystem::remove(copy, copyError);
  if (error == MMDB_SUCCESS) database_ = std::move(opened);
  else fmt::print(stderr, "Hits have no places: {}: {}\n", database, MMDB_strerror(error));
}

TVisitorPlaces::~TVisitorPlaces() {
  // The pointer frees only the struct; the mapping has to be closed before.
  if (database_) MMDB_close(database_.get());
}

bool TVisitorPlaces::IsProxy(const in6_addr &address) const {
  return std::ranges::any_of(proxies_,
                             [&](const in6_addr &proxy) { return std::memcmp(&proxy, &address, sizeof address) == 0; });
}

std::string TVisitorPlaces::Find(const sockaddr &client, std::string_view forwardedFor) const {
  if (!database_) return "";
  in6_addr address = AddressOf(client);
  // Each proxy adds whom it serves at the end; what stands before comes from the visitor, who may write anything.
  std::vector<std::string> chain = ParseFields(forwardedFor, ",");
  for (; IsProxy(address) && !chain.empty(); chain.pop_back())
    if (const auto before = ReadAddress(chain.back())) address = *before;
    else return "";

  sockaddr_in6 six{};
  sockaddr_in four{};
  const sockaddr *sought = reinterpret_cast<const sockaddr *>(&six);
  six.sin6_family = AF_INET6;
  six.sin6_addr = address;
  // An IPv4 visitor is looked up as such, not in the mapped form that is used for comparing.
  if (IN6_IS_ADDR_V4MAPPED(&address)) {
    four.sin_family = AF_INET;
    std::memcpy(&four.sin_addr, address.s6_addr + 12, 4);
    sought = reinterpret_cast<const sockaddr *>(&four);
  }
  int error = MMDB_SUCCESS;
  MMDB_lookup_result_s found = MMDB_lookup_sockaddr(database_.get(), sought, &error);
  if (error != MMDB_SUCCESS || !found.found_entry) return "";
  MMDB_entry_s &entry = found.entry;
  const std::string country = ValueAt(entry, {{"country", "iso_code"}, {"country_code"}, {"country"}});
  if (country.empty()) return "";
  const char *own = country == "ES" ? "es" : "fr"; // as people there write their towns
  const std::string region =
      ValueAt(entry, {{"subdivisions", "0", "iso_code"}, {"subdivisions", "0", "names", "en"}, {"state1"}, {"region"}});
  // For "DE" this tries the French name, then the English one, then a database that has the town
  // as a plain text.
  const std::string city = ValueAt(entry, {{"city", "names", own}, {"city", "names", "en"}, {"city"}});
  const std::string latitude = ValueAt(entry, {{"location", "latitude"}, {"latitude"}}),
                    longitude = ValueAt(entry, {{"location", "longitude"}, {"longitude"}});
  // Unknown parts stay empty but keep their TABs, as in "FR\t\tParis\t48.8566\t2.3522", so that
  // each part keeps its position.
  return country + "\t" + region + "\t" + city + "\t" + latitude + "\t" + longitude;
}
