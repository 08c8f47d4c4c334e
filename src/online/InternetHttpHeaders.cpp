/*
 * Turns the raw header lines of an answer into typed fields, each looked up by its name.
 * TInternetHttpHeaders::Parse takes the status from the first line and hands the two headers that
 * ask for a login to TAuthenticate::Parse, which splits the scheme from its directives.
 */
#include "online/InternetHttpHeaders.h"
#include "online/AnswerText.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <ctime>
#include <curl/curl.h>

namespace {

TDateTime LocalHttpDate(const std::string &text) {
  // curl_getdate gives -1 for text it can't read, which is treated like a missing date; 0, the
  // start of 1970, is a valid one.
  const std::time_t time = text.empty() ? -1 : curl_getdate(text.c_str(), nullptr);
  return time < 0 ? TDateTime() : UTCToLocal(TDateTime::FromUnixTime(static_cast<int64_t>(time) * 1000));
}

/// `realm="me, you"`: quotes protect the comma.
std::string Directive(std::string_view challenge, std::string_view name) {
  for (const std::string &part : ParseFields(challenge, ",")) {
    // Only the first equals sign splits, so a nonce such as abc== keeps its own.
    const size_t equals = part.find('=');
    if (equals != std::string::npos && EqualNoCase(TrimView(std::string_view(part).substr(0, equals)), name))
      return Trim(std::string_view(part).substr(equals + 1));
  }
  return "";
}

} // namespace

TAuthenticate TAuthenticate::Parse(std::string_view header) {
  TAuthenticate challenge;
  const size_t blank = header.find(' ');
  // A missing header, or a scheme without directives, leaves the defaults: Basic, no algorithm,
  // empty texts.
  if (blank == std::string_view::npos) return challenge;
  if (EqualNoCase(header.substr(0, blank), "digest")) challenge.Scheme = Digest;
  header.remove_prefix(blank + 1);
  challenge.Realm = Directive(header, "realm");
  challenge.Nonce = Directive(header, "nonce");
  challenge.Opaque = Directive(header, "opaque");
  challenge.Stale = EqualNoCase(Directive(header, "stale"), "true");
  // Digest without an algorithm means MD5 by the standard. One that isn't known here, such as
  // SHA-256, stays None.
  const std::string algorithm = Directive(header, "algorithm");
  if (EqualNoCase(algorithm, "md5-sess")) challenge.Algorithm = Md5Sess;
  else if (EqualNoCase(algorithm, "md5") || (algorithm.empty() && challenge.Scheme == Digest))
    challenge.Algorithm = Md5;
  return challenge;
}

TInternetHttpHeaders TInternetHttpHeaders::Parse(std::string_view headers) {
  TInternetHttpHeaders read;
  const std::string_view status = headers.substr(0, headers.find_first_of("\r\n"));
  if (const size_t blank = status.find(' '); blank != std::string_view::npos) {
    read.StatusCode = static_cast<int>(converttoint(status.substr(blank + 1, 3)));
    // In "HTTP/1.1 200 OK" the blank is at 8, the code at 9 to 11 and the text follows from 12.
    // The min matters for a line cut short, as substr throws when it starts beyond the end.
    read.StatusText = Trim(status.substr(std::min(blank + 4, status.size())));
  }
  read.ContentType = HeaderValue(headers, "Content-Type");
  read.Server = HeaderValue(headers, "Server");
  read.Location = HeaderValue(headers, "Location");
  read.Cookie = HeaderValue(headers, "Set-Cookie");
  read.ETag = HeaderValue(headers, "ETag");
  // A negative length becomes 0 as well, so 0 can mean an empty body or an unknown length.
  read.ContentLength = std::max<int64_t>(converttoint(HeaderValue(headers, "Content-Length")), 0);
  read.Date = LocalHttpDate(HeaderValue(headers, "Date"));
  read.LastModified = LocalHttpDate(HeaderValue(headers, "Last-Modified"));
  const std::string connection = LowerText(HeaderValue(headers, "Connection"));
  read.Close = connection.starts_with("close");
  read.KeepAlive = connection.starts_with("keep-alive");
  read.ContentEncoding = LowerText(HeaderValue(headers, "Content-Encoding"));
  read.TransferEncoding = LowerText(HeaderValue(headers, "Transfer-Encoding"));
  read.WWWAuthenticate = TAuthenticate::Parse(HeaderValue(headers, "WWW-Authenticate"));
  read.ProxyAuthenticate = TAuthenticate::Parse(HeaderValue(headers, "Proxy-Authenticate"));
  return read;
}
