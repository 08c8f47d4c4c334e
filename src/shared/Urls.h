// Addresses: percent-encoding, taking them apart, resolving them against a page. What stands on the local
// disk is the matter of Paths.h.
//
// Encoding works on bytes: where another charset than UTF-8 is wanted its user encodes the text first.
#pragma once
#include <string>
#include <string_view>

/// Percent-encodes all but letters, digits and "-_.~". A text that begins with "http://", "https://", "ftp://"
/// or "mailto:" is an address already and stays; so does one that begins with "%!", which is dropped.
std::string HTTPEncode(std::string_view text, bool spaceAsPlus, bool keepSlash, bool keepSpace);
std::string HTTPEncode(std::string_view text, bool encodeSlash = true);
/// A value of a query, whatever it looks like: everything encoded, spaces as "+".
std::string UrlStr(std::string_view text);
/// Undoes percent-encoding; "+" is a space unless `keepPlus` is set.
std::string HTTPDecode(std::string_view text, bool keepPlus = false);
/// HTTPDecode that keeps "+": how names in addresses are compared.
std::string WebString(std::string_view text);
/// True for a page with its query ("products.php?id=5"), which no name of a thing looks like.
bool IsEndOfAddress(std::string_view value);
std::string EncodeURLBase64(std::string_view text, bool percent);
std::string DecodeURLBase64(std::string_view text, bool percentDecodeFirst);

/// The file name that an address ends with, and its extension in lower case. The query of a web address doesn't count.
std::string UrlToFilename(std::string_view address);
std::string UrlToExt(std::string_view address);
/// The name under which a message refers to its own part: of "cid:" what follows, of a local file its name.
std::string projectUrl(std::string_view address);
/// "http://host/.../page" for addresses of more than two parts.
std::string ShortDisplayUrl(std::string_view address);
/// The port is "80" when the text names none.
void ParseHostPort(std::string_view text, std::string &host, std::string &port);

/// True when the address is a local file in the campaign's "Html/Cache/" ("Html/Included/") folder, on this
/// machine or on the one where the campaign was written; it then becomes the file's path here.
bool IsUrlFromCache(std::string &address, const std::string &campaignFolder);
bool IsUrlFromIncluded(std::string &address, const std::string &campaignFolder);

/// An address in its parts, without "." and "..".
struct TUrl {
  std::string Scheme; // with ":", lower case; empty when unknown
  std::string Host;
  int Port = -1;        // -1: none was given
  std::string Path;     // from the first "/" to the last one
  std::string Document; // what follows, with the query

  /// A relative address takes what it lacks from `base`.
  explicit TUrl(std::string_view address, const TUrl *base = nullptr);
  std::string Text() const;

private:
  void SetHost(std::string_view text);
  void SetPath(std::string_view path, std::string_view query);
};

/// The address as seen from a page. References that no page changes ("mailto:", "cid:", "data:", "#top",
/// merge fields) and local files stay as they are.
std::string UrlAbsolute(std::string_view address, std::string_view base);
/// The address without its document: what relative addresses of the page stand on.
std::string UrlAbsolutePath(std::string_view address);
