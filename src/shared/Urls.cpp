/*
 * Encodes and decodes addresses byte by byte, cuts names out of them and resolves them against a
 * page. The encoders share PercentEncode and differ in what they keep. A TUrl takes off scheme,
 * query and host in that order, and SetPath cleans the rest. UrlAbsolute asks KindOfReference
 * whether a page matters at all before it builds a TUrl for the page and one for the address on
 * top of it.
 */
#include "shared/Urls.h"
#include "base/Paths.h"
#include "engine/blocks/BlockDecode.h"
#include "shared/Charsets.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <vector>

namespace {

constexpr std::string_view Unreserved = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.~";

std::string PercentEncode(std::string_view text, std::string_view kept, bool spaceAsPlus) {
  static constexpr TByteSet unreserved(Unreserved);
  const TByteSet alsoKept(kept);
  std::string result;
  result.reserve(text.size() + text.size() / 4);
  for (char c : text) {
    // What is kept is looked at first, so a kept space stays a space even with `spaceAsPlus`.
    // Otherwise "a b" becomes "a+b" or "a%20b".
    if (unreserved.Has(c) || alsoKept.Has(c)) result += c;
    else if (c == ' ' && spaceAsPlus) result += '+';
    else result.append({'%', HexDigits[static_cast<uint8_t>(c) >> 4], HexDigits[static_cast<uint8_t>(c) & 15]});
  }
  return result;
}

bool IsHex(char c) { return CharClassTable.Has(c, cbHexa); }

// Only web addresses are cut: in the name of a local file "#" and "?" are ordinary characters.
std::string_view WithoutQuery(std::string_view address) {
  return KindOfReference(address) == ReferenceKind::Web ? address.substr(0, address.find_first_of("?#")) : address;
}

// The slash is added before comparing, so that a folder "Spring" doesn't match "Spring2".
// `address` changes only when the answer is true.
bool IsInCampaign(std::string &address, const std::string &campaignFolder, std::string_view folder) {
  const auto stored = PathOfReference(address);
  if (!stored) return false;
  const std::string path = ResolveStoredPath(*stored, campaignFolder);
  if (!BeginsNoCase(path, AddEndSlash(campaignFolder).append(folder))) return false;
  address = path;
  return true;
}

// The folder part of an address without "." and "..". Empty segments stay: an address may carry another one.
std::string PlainFolder(std::string_view path) {
  // The result begins and ends with "/" at every step; the first character of `path` is taken for
  // its leading separator and dropped. Callers must pass a path that ends with a separator:
  // without one `end + 1` would wrap to 0 and the loop would not end.
  std::string result = "/";
  path.remove_prefix(std::min<size_t>(path.size(), 1));
  while (!path.empty()) {
    const size_t end = path.find_first_of("/\\");
    const std::string_view segment = path.substr(0, end);
    path.remove_prefix(end + 1); // a folder ends with a separator
    // Looks for the last slash but one: "/a/b/" is searched from index 3, found at 2 and cut to
    // "/a/". At the root, "/" stays "/", so ".." can't climb above it.
    if (segment == "..") result.erase(result.rfind('/', result.size() - std::min<size_t>(result.size(), 2)) + 1);
    else if (segment != ".") result.append(segment).append("/");
  }
  return result;
}

} // namespace

std::string HTTPEncode(std::string_view text, bool spaceAsPlus, bool keepSlash, bool keepSpace) {
  for (std::string_view scheme : {"http://", "https://", "ftp://", "mailto:"})
    if (text.starts_with(scheme)) return std::string(text);
  if (text.starts_with("%!")) return std::string(text.substr(2));
  return PercentEncode(text, keepSlash ? (keepSpace ? "/ " : "/") : (keepSpace ? " " : ""), spaceAsPlus);
}

// The flag is the reverse of `keepSlash`: by default "/" is encoded too.
std::string HTTPEncode(std::string_view text, bool encodeSlash) { return HTTPEncode(text, false, !encodeSlash, false); }

std::string UrlStr(std::string_view text) { return PercentEncode(text, "", true); }

// Goes over the text once, so "%2541" gives "%41" and no more, and "%2B" gives "+" even where a
// bare "+" becomes a space. A "%" without two hex digits behind it stays: "100%" is unchanged.
std::string HTTPDecode(std::string_view text, bool keepPlus) {
  std::string result;
  result.reserve(text.size());
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '%' && at + 2 < text.size() && IsHex(text[at + 1]) && IsHex(text[at + 2])) {
      result += static_cast<char>(HexValueTable[text[at + 1]] << 4 | HexValueTable[text[at + 2]]);
      at += 2;
    } else {
      result += text[at] == '+' && !keepPlus ? ' ' : text[at];
    }
  }
  return result;
}

std::string WebString(std::string_view text) { return HTTPDecode(text, true); }

bool IsEndOfAddress(std::string_view value) {
  const size_t query = value.find('?');
  return query != value.npos && value.find('=', query) != value.npos && value.find_first_of(" \t\r\n") == value.npos;
}

// "+", "/" and "=" of Base64 have meanings of their own in a query; `percent` hides them.
std::string EncodeURLBase64(std::string_view text, bool percent) {
  std::string encoded;
  StrBase64(text, false, Base64Chars, '=', encoded);
  return percent ? PercentEncode(encoded, "", false) : encoded;
}

// "+" is a digit of Base64 here and must not become a space.
std::string DecodeURLBase64(std::string_view text, bool percentDecodeFirst) {
  std::string decoded;
  StrUnBase64(percentDecodeFirst ? HTTPDecode(text, true) : std::string(text), decoded);
  return decoded;
}

// Without a separator `npos + 1` is 0 and the whole text is the name. An address that ends with
// "/" gives an empty name.
std::string UrlToFilename(std::string_view address) {
  address = WithoutQuery(address);
  return std::string(address.substr(address.find_last_of("/\\:") + 1));
}

// Only the last dot counts: "list.tar.GZ" gives "gz".
std::string UrlToExt(std::string_view address) {
  const std::string name = UrlToFilename(address);
  const size_t dot = name.rfind('.');
  return dot == std::string::npos ? "" : LowerText(std::string_view(name).substr(dot + 1));
}

std::string projectUrl(std::string_view address) {
  if (KindOfReference(address) == ReferenceKind::Cid) return std::string(address.substr(address.find(':') + 1));
  const auto path = PathOfReference(address);
  return path ? FileNameOf(*path) : std::string(address);
}

std::string ShortDisplayUrl(std::string_view address) {
  const std::vector<std::string> parts = ParseTokens(address, "/");
  return parts.size() > 2 ? parts[0] + "//" + parts[1] + "/.../" + parts.back() : std::string(address);
}

// "host:" counts as naming no port. The port isn't checked to be a number.
void ParseHostPort(std::string_view text, std::string &host, std::string &port) {
  const size_t colon = text.find(':');
  const std::string_view given = colon == std::string_view::npos ? "" : text.substr(colon + 1);
  host = text.substr(0, colon);
  port = given.empty() ? "80" : given;
}

bool IsUrlFromCache(std::string &address, const std::string &campaignFolder) {
  return IsInCampaign(address, campaignFolder, "Html/Cache/");
}

bool IsUrlFromIncluded(std::string &address, const std::string &campaignFolder) {
  return IsInCampaign(address, campaignFolder, "Html/Included/");
}

TUrl::TUrl(std::string_view address, const TUrl *base) {
  for (std::string_view scheme : {"http:", "https:", "ftp:", "news:", "mailto:", "file:"})
    if (BeginsNoCase(address, scheme)) {
      Scheme = scheme;
      address.remove_prefix(scheme.size());
      break;
    }
  // All of a mail address goes to Host, with its "?subject=..."; Path and Document stay empty.
  if (Scheme == "mailto:") {
    Host = address;
    return;
  }
  const size_t queryAt = std::min(address.find_first_of("?#"), address.size());
  const std::string_view query = address.substr(queryAt);
  address = address.substr(0, queryAt);
  if (address.starts_with("//")) {
    address.remove_prefix(2);
    const size_t slash = std::min(address.find('/'), address.size());
    SetHost(address.substr(0, slash));
    // "//host/page" takes nothing but the scheme from the base.
    if (Scheme.empty() && base) Scheme = base->Scheme;
    SetPath(slash < address.size() ? address.substr(slash) : "/", query);
    return;
  }
  if (base) {
    Scheme = base->Scheme;
    Host = base->Host;
    Port = base->Port;
    // On "b.htm?x=1#old", "#top" replaces only the fragment and gives "b.htm?x=1#top", while
    // "?y=2" replaces all from the "?" and gives "b.htm?y=2".
    if (address.empty()) { // another query of the same page
      Path = base->Path;
      Document =
          base->Document.substr(0, base->Document.find_first_of(query.starts_with('?') ? "?#" : "#")).append(query);
      return;
    }
  }
  SetPath(address.starts_with('/') ? std::string(address) : (base ? base->Path : "/") + std::string(address), query);
}

// Without "]" the search starts at 0. In "[::1]:8080" it starts behind the bracket, so Host is
// "[::1]" and Port 8080.
void TUrl::SetHost(std::string_view text) {
  const size_t colon = text.find(':', text.rfind(']') + 1); // an address of version 6 has colons between its brackets
  Host = text.substr(0, colon);
  if (colon != std::string_view::npos) Port = static_cast<int>(converttoint(text.substr(colon + 1), 80));
}

// "/a/b.htm" with "?x=1" gives Path "/a/" and Document "b.htm?x=1".
void TUrl::SetPath(std::string_view path, std::string_view query) {
  const size_t documentAt = path.find_last_of("/\\") + 1;
  Path = PlainFolder(path.substr(0, documentAt));
  Document = std::string(path.substr(documentAt)).append(query);
}

std::string TUrl::Text() const {
  if (Scheme == "mailto:") return Scheme + Host;
  return Scheme + "//" + Host + (Port >= 0 ? ":" + std::to_string(Port) : "") + Path + Document;
}

std::string UrlAbsolute(std::string_view address, std::string_view base) {
  const ReferenceKind kind = KindOfReference(address);
  const TUrl own(address);
  if (kind == ReferenceKind::Web && !own.Host.empty() && !own.Scheme.empty()) return own.Text();
  const bool isRelative = kind == ReferenceKind::SitePath || address.starts_with("//");
  if (base.empty() || !isRelative) return std::string(address);
  const TUrl page(base);
  return TUrl(address, &page).Text();
}

std::string UrlAbsolutePath(std::string_view address) {
  TUrl url(address);
  url.Document.clear();
  return url.Text();
}
