// Addresses that anybody can send to the service: whatever they carry, a registered link leads to its own site.
#include "service/LinkTarget.h"
#include "shared/Services.h"
#include "shared/TrackedAddress.h"
#include <algorithm>
#include <cstdlib>

namespace {
/// What a browser takes for the site of an address.
std::string SiteOf(const std::string &url) {
  std::string forBrowser = url;
  std::ranges::replace(forBrowser, '\\', '/');
  return ParseURL(forBrowser).Host;
}
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string_view query(reinterpret_cast<const char *>(data), size);
  ReadPageAddress(query);
  const auto address = ReadTrackedAddress(query);
  if (!address) return 0;
  if (!address->Recipient.empty() && address->Recipient.size() != 22) std::abort();

  const std::pair<const char *, const char *> registered[] = {
      {"http://shop.example.com/{a}?b={b}", "shop.example.com"},
      {"http://shop.example.com{a}", "shop.example.com"},
      {"https://{a}.shop.example.com/{b}", ".shop.example.com"}};
  for (const auto &[link, site] : registered) {
    const TLinkTarget target = FillTarget(link, address->Fields);
    if (std::ranges::any_of(target.Url, [](unsigned char c) { return c <= ' ' || c >= 0x7F; })) std::abort();
    if (target.Registered && !SiteOf(target.Url).ends_with(site)) std::abort();
    if (const auto values = MatchTarget(link, address->Own);
        values && FillTarget(link, *values).Registered && !SiteOf(FillTarget(link, *values).Url).ends_with(site))
      std::abort();
  }
  return 0;
}
