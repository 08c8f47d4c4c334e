/*
 * Replaces addresses of local copies in edited HTML: included files get a file URL, cached copies
 * the known address whose file name matches. Other addresses stay.
 */
#include "message/EditorLinks.h"
#include "base/Paths.h"
#include "message/HtmlReferences.h"
#include "shared/StoredPaths.h"
#include "shared/Urls.h"
#include <unordered_map>

std::string CorrectEditorLinks(std::string_view html, const std::string &campaignFolder,
                               const std::vector<std::string> &known) {
  std::unordered_map<std::string, std::string> byCopy;
  // emplace keeps the first address when several share a file name.
  for (const auto &address : known) byCopy.emplace(GetFileName(address), address);
  return ChangeAddressesOf(html, [&](std::string_view shown, AddressPlace place) -> std::optional<std::string> {
    std::string address(shown);
    if (IsUrlFromIncluded(address, campaignFolder)) return AddressAt(place, FileUrl(address), true);
    if (!IsUrlFromCache(address, campaignFolder)) return {};
    const auto original = byCopy.find(FileNameOf(address));
    // A cached copy that no known address explains stays unchanged.
    if (original == byCopy.end()) return {};
    return AddressAt(place, original->second, true);
  });
}
