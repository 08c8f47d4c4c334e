#include "message/PhysicalUrl.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>

std::string PhysicalUrl(std::string_view reference, std::string_view base) {
  // Older editors put this before relative references.
  constexpr std::string_view Blank = "about:blank";
  if (BeginsNoCase(reference, Blank) && KindOfReference(reference.substr(Blank.size())) == ReferenceKind::SitePath)
    reference = TrimView(reference.substr(Blank.size()));
  const ReferenceKind kind = KindOfReference(reference);
  if (kind == ReferenceKind::LocalFile) {
    const auto path = PathOfReference(reference);
    return path ? FileUrl(*path) : std::string(reference);
  }
  const bool onlyHost = kind == ReferenceKind::Web && reference.starts_with("//") && !PathOfReference(base);
  if ((kind != ReferenceKind::SitePath && !onlyHost) || base.empty()) return std::string(reference);
  const auto folder = PathOfReference(base);
  if (!folder) return UrlAbsolute(reference, base);
  // Content picked from disk brings the files beside it; a path from the root of a site is none of them.
  if (reference.starts_with('/')) return std::string(reference);
  const std::string file = FindWhateverCase(MakeFilename(HTTPDecode(reference, true), *folder));
  return FileExists(file) ? FileUrl(file) : std::string(reference);
}

bool IsExternal(std::string_view address) {
  constexpr std::string_view Schemes[] = {
      "http:", "https:", "ftp:", "javascript:", "news:", "telnet:", "wais:", "gopher:", "mailto:"};
  return std::any_of(std::begin(Schemes), std::end(Schemes),
                     [&](auto scheme) { return BeginsNoCase(address, scheme); });
}
