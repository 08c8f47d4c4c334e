/*
 * Takes web addresses apart by cutting views from the front, so nothing is copied and a missing
 * part is simply an empty view. BlockUrlParse sets the order: protocol, query, then host and path,
 * and only then user, password and port out of the host; the host that remains gives domain and
 * suffix. Narrower questions, such as whether two addresses agree, reuse the protocol step without
 * a full parse.
 */
#include "engine/scoring/reading/BlockUrl.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"
#include "engine/suffixes/HostToDomain.h"

namespace {

// The order is that of TUrlProtocol behind upNone, because index + 1 is cast to the protocol:
// "ftp" at index 2 gives upFtp, 3. A new name has to enter both at the same place.
constexpr std::string_view protocolNames[] = {"http", "https", "ftp", "news", "mailto", "file", "cid", "javascript"};

bool DropPrefix(TBlock &text, std::string_view prefix) {
  const bool found = BlockBeginByStr(text, prefix);
  if (found) OffsetBlock(text, static_cast<int32_t>(prefix.size()));
  return found;
}

/// "user:password@host:port"
void ParseAuthority(TBlockUrl &url) {
  // For "user:pw@host:80" Password first holds "user:pw" and then keeps "pw", while Host shrinks
  // to "host:80" and is split at its colon below. In a mailto address ParseMailto has taken the
  // user already.
  if (url.Protocol != upMailto && BlockChrPos(url.Host, '@') >= 0) {
    BlockBeforeChar(url.Host, url.Password, '@');
    BlockBeforeChar(url.Password, url.User, ':');
  }
  TBlock host;
  BlockBeforeChar(url.Host, host, ':');
  url.Port = url.Host;
  url.Host = host;
  BlockRightTrimBitSet(url.Host, cbDot);
  BlockTrimBitClear(url.Host, HostBytes);
}

void ParseMailto(TBlock address, TBlockUrl &url) {
  BlockLeftTrimChars(address, "/");
  BlockBeforeChar(address, url.User, '@');
  url.Host = address;
}

/// The host stands before the first "/"; a text without any dot is a path.
void ParsePlace(TBlock place, TBlockUrl &url) {
  if (BlockChrPos(place, '.') >= 0) {
    BlockBeforeChar(place, url.Host, '/');
    url.HasDotDot = BlockCaseStrPos(url.Host, "..") >= 0;
  }
  url.Path = place;
  BlockAfterLastChar(place, '/', false, url.FileName);
}

} // namespace

TUrlProtocol ParseBlockUrlProtocol(TBlock &url) {
  for (size_t i = 0; i < std::size(protocolNames); ++i) {
    TBlock rest = url;
    // The colon must follow at once, so "https:" passes the entry "http" by: an "s" stands behind
    // it.
    if (!DropPrefix(rest, protocolNames[i]) || IsEmptyBlock(rest) || *rest.Ptr != ':') continue;
    OffsetBlock(rest, 1);
    BlockLeftTrimChars(rest, "/\\");
    url = rest;
    return static_cast<TUrlProtocol>(i + 1);
  }
  return upNone;
}

bool isBlockUrl(TBlock text) { return ParseBlockUrlProtocol(text) != upNone || BlockBeginByStr(text, "www."); }

void BlockUrlParse(TBlock url, const TLsDico *dico, TBlockUrl &result) {
  ClearBlockUrl(result);
  if (IsEmptyBlock(url)) return;
  result.Url = url;
  result.Protocol = ParseBlockUrlProtocol(url);
  if (result.Protocol == upCid) {
    result.FileName = url;
    return;
  }
  TBlock place;
  // The query goes first, so that a "/" or a dot inside it can't be taken for part of the host or
  // path.
  BlockBeforeChar(url, place, '?');
  result.Query = url;
  if (result.Protocol == upMailto) ParseMailto(place, result);
  else ParsePlace(place, result);
  ParseAuthority(result);
  HostToDomain(result.Host, result.Domain, result.Tld, dico);
}

void HostToDomain(TBlock host, TBlock &domain, TBlock &tld, const TLsDico *dico) {
  if (!dico || !dico->SectionByName("Tld")) return HostToDomain(host, domain, tld);
  HostToDomain(host, domain, tld, [dico](TBlock suffix) { return dico->HashFind("Tld", suffix) != nullptr; });
}

bool BlockHttpDomain(TBlock url, TBlock &domain) {
  domain = TBlock();
  if (ParseBlockUrlProtocol(url) != upHttp) return false;
  BlockBeforeChar(url, domain, '/');
  if (const int32_t mark = BlockChrPos(domain, '#'); mark > 0) domain.Len = mark;
  TBlock label;
  for (int32_t dots = BlockCharCount(domain, '.'); dots > 1; --dots) {
    if (dots == 2 && (BlockContainStr(domain, ".com.") || BlockContainStr(domain, ".co."))) break;
    BlockBeforeChar(domain, label, '.');
  }
  return IsNotEmptyBlock(domain);
}

void BlockUrlParentHost(const TBlockUrl &url, TBlock &label) {
  label = TBlock();
  TBlock host = url.Host;
  if (!IsBlockIpNumber(host) && BlockCharCount(host, '.') >= 2) BlockBeforeChar(host, label, '.');
}

TBareUrl::TBareUrl(TBlock url) {
  // This has to go first, as a protocol is recognised only at the very front.
  DropPrefix(url, "blocked::");
  Protocol = ParseBlockUrlProtocol(url);
  BlockRightTrimBitSet(url, cbUrlSpecial);
  DropPrefix(url, "www.");
  DropPrefix(url, "http://");
  Text = url;
}

bool BlockSameUrl(TBlock a, TBlock b) {
  const TBareUrl first(a), second(b);
  if (first.Protocol != upNone && second.Protocol != upNone && first.Protocol != second.Protocol) return false;
  return IsNotEmptyBlock(second.Text) && BlockBegin(first.Text, second.Text);
}
