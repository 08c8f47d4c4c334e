// What the headers of an answer say. Missing ones give an empty text, 0 or no date.
#pragma once
#include "shared/Dates.h"
#include <cstdint>
#include <string>
#include <string_view>

/// How a server or proxy asks for a login.
struct TAuthenticate {
  enum TScheme { Basic, Digest } Scheme = Basic;
  enum TAlgorithm { Md5, Md5Sess, None } Algorithm = None;
  std::string Realm, Nonce, Opaque;
  bool Stale = false;

  static TAuthenticate Parse(std::string_view header);
};

struct TInternetHttpHeaders {
  int StatusCode = 0;
  std::string StatusText;
  std::string ContentType, Server, Location, Cookie, ETag;
  int64_t ContentLength = 0;
  TDateTime Date, LastModified;                  // local
  bool Close = false, KeepAlive = false;         // of the connection
  std::string ContentEncoding, TransferEncoding; // in lower case
  TAuthenticate WWWAuthenticate, ProxyAuthenticate;

  /// The lines as they came, beginning with the status line.
  static TInternetHttpHeaders Parse(std::string_view headers);
};
