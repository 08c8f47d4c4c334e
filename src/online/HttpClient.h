// The blocking HTTP client, for workers: every exchange with the online services and with web sites goes
// through one of three calls. A call takes a record that carries the request and its callbacks, and afterwards
// holds the answer. All state is in the record, so any number of threads may call at once.
//
// The result is the server's status, or one of HttpResult when no whole exchange came about. An answer that
// breaks off is no answer: it has no content and leaves no file.
#pragma once
#include "online/LocalServers.h"
#include "shared/Ask.h"
#include "shared/Dates.h"
#include "shared/Services.h"
#include <cstdint>
#include <functional>
#include <istream>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

/// Results that no server gives.
struct HttpResult {
  enum : int {
    NotExchanged = 1001,  // no connection, or no whole answer
    NoCredentials = 1002, // a login was asked for and the person gave none
    NotTrusted = 1003,    // nobody vouches for the server's certificate, so nothing was said to it
    NotSent = 2000        // there was nothing to post, or the exchange was stopped
  };
};

/// Beside the numbers of a post's progress: everything is sent; now the answer is read.
constexpr std::string_view SentMarker = "¤SENT¤", ReadMarker = "¤READ¤";
/// `total` is 0 when the server doesn't announce it. `cancel` stops the exchange.
using TTransferProgress = std::function<void(int64_t done, int64_t total, std::string_view marker, bool &cancel)>;

struct THttpParams {
  std::string Host, Port, Path;
  bool Secure = false;       // https, whatever the port; port "443" means it too
  std::string Headers;       // lines with CR LF between them
  int Timeout = 30000;       // milliseconds in which nothing moves
  TCredentials Proxy;        // its login, which no server ever gets
  std::string ServiceSecret; // for addresses of the online service: what it knows us by (see shared/ServiceSecret.h)
  /// Set for an address that others wrote: which servers of this machine it may lead to.
  std::optional<TLocalServers> LocalServers;
  int64_t LargestAnswer = int64_t(2) << 30; // bytes, unpacked; what stays in memory is smaller anyway
  std::stop_token Stop;                     // ends the call at once
  TTransferProgress OnProgress;
  std::function<bool()> KeepWaiting; // asked at least once a second; false stops the exchange

  // The answer
  std::string Content;
  bool Filtered = false; // a web filter blocked the request; Content is the key of a text that says so
  int ErrorNumber = 0;   // for results of 1000 and above, with its text for people
  std::string ErrorText;

  void SetAddress(const TUrlParts &parts);
};

struct TRequestHttpParams : THttpParams {
  bool IsGet = true; // else a post of PostData
  std::string PostData;
  bool FollowRedirects = true;
  bool UseCache = false; // take a copy from the cache while it is fresh, and leave one there (see IECache.h)
  int Attempts = 3;
  std::string FileName; // where the body of a successful answer goes instead of Content
  /// Asks for a login (status 401 for a server, 407 for the proxy) and says whether to try with it.
  std::function<bool(TCredentials &, bool forProxy)> OnCredentials;
  /// Looks at a body before it becomes FileName; `file` holds it and may be cut. With another code than 0 the
  /// body is in Content too.
  std::function<void(const std::string &file, int &code)> OnSaveFilter;
  std::function<void(std::string_view)> OnLog;

  int SaveFilterResult = 0;
  std::string Location;        // of a redirection that was not followed
  std::string ResponseHeaders; // with the status line, as they came
  TDateTime LastModified;      // local
};

/// Tries again while there is no whole answer, with a second between the attempts. A post is repeated only when nothing
/// of it left, and nobody waits twice for a server that has said nothing in its time.
int RequestHttp(TRequestHttpParams &params);

struct TPostHttpParams : THttpParams {
  std::string Referrer;
  std::shared_ptr<std::istream> Body; // sent from its first byte to its end
  bool AddTimeParam = false;          // GetVarParam in the query, so that no proxy answers from its memory
};

/// Posts a stream, again as RequestHttp tries. `step` moves from 4002 on to 4200 when a post was tried.
int PostHttp(TPostHttpParams &params, int &step);

struct TMultipartPostHttpParams : THttpParams {
  std::string LocalFile;
  std::string UploadName; // how the file is called in the form; without one it isn't sent
  std::string FormFields; // lines of name=value
  std::string Referrer;
  bool ScrambleFile = false; // see ScrambleHead
  bool DeleteAfter = false;  // the local file, whatever comes out
  bool AddTimeParam = false;
};

/// Posts a form with a file, once. `step` moves from 3010 on to 3200.
int MultiPartPostHttp(TMultipartPostHttpParams &params, int &step);

/// The first bytes of an uploaded file are combined by xor with one byte among them, which stays. The service
/// does the same again. Takes the beginning of the file; what is too short to hold that byte stays as it is.
constexpr size_t ScrambledBytes = 1024, ScrambleKeyPosition = 11;
void ScrambleHead(char *bytes, size_t size);

/// "pvar=" and the time to the millisecond.
std::string GetVarParam();
