#include "message/WrittenAddresses.h"
#include "message/HtmlTokens.h"
#include "shared/StoredPaths.h"

bool LacksProtocol(std::string_view address) {
  // "example.com:8080" looks like a scheme.
  const ReferenceKind kind = KindOfReference(address);
  if (kind != ReferenceKind::SitePath && kind != ReferenceKind::Other) return false;
  const std::string_view host = address.substr(0, address.find_first_of(":/?#"));
  const size_t dot = host.find('.'), last = host.rfind('.');
  if (dot == std::string_view::npos || dot == 0 || last + 1 == host.size()) return false;
  return host.find_first_of(" @{") == std::string_view::npos &&
         !IsOneOf(host.substr(last + 1), {"htm", "html", "php", "asp", "aspx", "pdf", "jpg", "jpeg", "png", "gif"});
}

bool LacksBeginning(std::string_view address) {
  return KindOfReference(address) == ReferenceKind::SitePath && !LacksProtocol(address);
}
