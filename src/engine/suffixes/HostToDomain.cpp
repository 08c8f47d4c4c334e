/*
 * Finds the registered domain by asking whether a host's last two labels are a suffix: if so the
 * domain has three labels, else two. The short overload hands the HashTld lookup to the long one.
 */
#include "engine/suffixes/HostToDomain.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/suffixes/HashTld.h"

namespace {

constexpr uint32_t hostBytes = cbLower | cbUpper | cbDigit | cbDot | cbDash;

/// The last labels with that many dots between them: the whole host when it has fewer.
TBlock LastLabels(TBlock host, int dots) {
  // With dots = 1, "shop.co.uk" gives "co.uk": the scan from the right passes one dot and stops at
  // the second.
  for (int32_t i = host.Len - 1; i >= 0; --i)
    if (host.Ptr[i] == '.' && dots-- == 0) return TBlock(host.Ptr + i + 1, host.Len - i - 1);
  return host;
}

bool CanBeDomain(TBlock domain) { return domain.Len >= 3 && domain.Ptr[0] != '.' && domain.Ptr[domain.Len - 1] != '.'; }

} // namespace

void HostToDomain(TBlock host, TBlock &domain, TBlock &tld) {
  HostToDomain(host, domain, tld, [](TBlock suffix) { return HashTld::Suffixes().Exists(suffix); });
}

void HostToDomain(TBlock host, TBlock &domain, TBlock &tld, const std::function<bool(TBlock)> &isSuffix) {
  tld = TBlock();
  domain = host;
  if (IsEmptyBlock(host) || IsBlockIpNumber(host)) return;
  if (const int32_t mark = BlockChrPos(host, '#'); mark > 0) domain.Len = mark;

  const int32_t dots = BlockCharCount(domain, '.');
  if (dots >= 2) {
    domain = LastLabels(domain, 2);
    tld = LastLabels(domain, 1);
    OffsetBlock(tld, tld.Len - BlockRightBitCount(tld, hostBytes));
    if (!isSuffix(tld)) {
      domain = LastLabels(domain, 1);
      tld = LastLabels(domain, 0);
    }
  } else if (dots == 1) tld = LastLabels(domain, 0);
  // "localhost" has no dot and leaves both empty, as does a domain that begins or ends with a dot.
  if (dots == 0 || !CanBeDomain(domain)) domain = tld = TBlock();
}
