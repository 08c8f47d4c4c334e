// One exchange of libcurl, for the clients of this room: what all of them set alike, streams instead of
// buffers, and an end at any moment. Certificates of secure servers are always checked.
#pragma once
#include "online/LocalServers.h"
#include "shared/Ask.h"
#include "shared/Strings.h"
#include <chrono>
#include <cstdint>
#include <curl/curl.h>
#include <exception>
#include <functional>
#include <istream>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

/// Connections that stay open for the next exchange with the same scheme, host and port. Exchanges that run at the
/// same time have connections of their own.
///
/// Whoever lets go of them waits for nobody. libcurl says farewell to an FTP server and waits two minutes for the answer:
/// before it comes to that, its sockets are shut.
class TOpenConnections {
public:
  TOpenConnections() = default;
  TOpenConnections(const TOpenConnections &) = delete;
  TOpenConnections &operator=(const TOpenConnections &) = delete;

private:
  friend class TTransfer;
  /// A multi handle with all sockets that it has open.
  struct TGroup {
    TGroup();
    ~TGroup();
    TGroup(const TGroup &) = delete;
    TGroup &operator=(const TGroup &) = delete;
    void Shut() const;
    CURLM *const Multi;
    std::set<curl_socket_t> Sockets;
  };
  std::unique_ptr<TGroup> Take();
  void Return(std::unique_ptr<TGroup> group);
  std::mutex mutex_;
  std::vector<std::unique_ptr<TGroup>> idle_;
};

class TTransfer {
public:
  TTransfer();
  TTransfer(const TTransfer &) = delete;
  TTransfer &operator=(const TTransfer &) = delete;

  template <class T> void Set(CURLoption option, T value) { curl_easy_setopt(easy_.get(), option, value); }
  void Set(CURLoption option, const std::string &value) { curl_easy_setopt(easy_.get(), option, value.c_str()); }
  template <class T> T Info(CURLINFO info) const {
    T value{};
    curl_easy_getinfo(easy_.get(), info, &value);
    return value;
  }
  std::string TextInfo(CURLINFO info) const;
  /// Blanks may stand in it, as pages write them.
  void SetUrl(const std::string &url);
  /// The address is reached as the system says.
  void SetUrl(const std::string &url, const std::stop_token &stop);
  /// The same with what DesktopProxyFor has told for another address of this server.
  void SetUrl(const std::string &url, const std::optional<std::string> &desktopProxy);
  void AddHeader(const std::string &line);
  /// Lines as callers hold them, separated by CR LF.
  void AddHeaders(std::string_view lines);
  /// For an address that others wrote: it and its redirections reach no other server of this machine.
  void KeepTo(TLocalServers servers);
  /// For what nobody else of this machine may hear.
  void KeepFromOthersHere() { isPrivate_ = true; }
  /// The login is for the proxy alone: no server ever sees it, and no other proxy gets it in the clear. Call it when
  /// the address is set.
  void SetProxyLogin(const TCredentials &login);
  /// The host that an exchange for this address goes through; empty without.
  std::string ProxyHost() const;
  /// What is sent, from its first byte on. The stream stays the caller's.
  void SetBody(std::istream &body);

  /// What they throw ends the exchange and comes out of Run.
  std::function<void(std::string_view)> OnHeader, OnData;
  /// An answer may have so many bytes, unpacked.
  int64_t LargestAnswer = int64_t(2) << 30;
  /// How long a server that talks before it takes anything, as FTP servers do, may be silent between two lines. Without
  /// it only the time to connect has a limit, which an open connection doesn't need.
  std::chrono::milliseconds LongestPause = {};
  /// Called by Run whenever something may have moved; false ends the exchange.
  std::function<bool()> OnStep;

  int64_t Sent() const { return Info<curl_off_t>(CURLINFO_SIZE_UPLOAD_T); }
  /// -1 when nothing is, or before it is known.
  int64_t ToSend() const { return Info<curl_off_t>(CURLINFO_CONTENT_LENGTH_UPLOAD_T); }
  int64_t Received() const { return Info<curl_off_t>(CURLINFO_SIZE_DOWNLOAD_T); }
  /// Of what is received; -1 when the server doesn't say.
  int64_t Announced() const { return Info<curl_off_t>(CURLINFO_CONTENT_LENGTH_DOWNLOAD_T); }

  struct TSilence {
    std::chrono::milliseconds sending = {}, receiving = {}; // how long nothing may move; 0: for ever
  };
  /// CURLE_ABORTED_BY_CALLBACK when it was stopped. An answer that trickles ends too. A redirection that would take a body to
  /// another server is the answer itself.
  CURLcode Run(const std::stop_token &stop, TSilence silence, TOpenConnections *connections = nullptr);

  CURL *Handle() const { return easy_.get(); }

private:
  /// Runs it in a multi handle, which can be woken.
  CURLcode Drive(CURLM *multi, const std::stop_token &stop);
  bool Step();
  /// Notes what has moved, and gives the time that is left until something must have.
  std::chrono::milliseconds TimeLeft();
  TLocalServers ServersFor(const std::string &url) const;
  bool MayReach(const sockaddr &address) const;
  std::string ProxyFor(const std::string &url) const;
  /// Called also while libcurl waits by itself, as it does for the last words of an FTP server.
  static int GoOn(void *self, curl_off_t, curl_off_t, curl_off_t, curl_off_t);
  static curl_socket_t OpenSocket(void *self, curlsocktype, curl_sockaddr *address);
  static int CloseSocket(void *group, curl_socket_t socket);
  bool IsBodyForAnother(const std::string &url) const;
  static int BeforeRequest(void *self, char *, char *, int, int);
  static size_t TakeHeader(char *bytes, size_t size, size_t count, void *self);
  static size_t TakeData(char *bytes, size_t size, size_t count, void *self);
  static size_t GiveBody(char *bytes, size_t size, size_t count, void *self);
  static int SeekBody(void *self, curl_off_t offset, int origin);
  size_t Take(const std::function<void(std::string_view)> &taker, std::string_view bytes);

  struct TFreeEasy {
    void operator()(CURL *easy) const { curl_easy_cleanup(easy); }
  };
  struct TFreeList {
    void operator()(curl_slist *list) const { curl_slist_free_all(list); }
  };
  std::unique_ptr<curl_slist, TFreeList> headers_;
  std::unique_ptr<CURL, TFreeEasy> easy_;
  std::istream *body_ = nullptr;
  std::string url_, proxy_; // the proxy of the desktop
  std::optional<TLocalServers> localServers_;
  bool isPrivate_ = false;
  bool refused_ = false, silent_ = false, keptBody_ = false; // why it ended

  // Of the exchange that runs
  TOpenConnections::TGroup *group_ = nullptr;
  using TClock = std::chrono::steady_clock;
  std::stop_token stop_;
  TSilence silence_;
  TClock::time_point lastMove_, lastLine_, answerBegan_;
  int64_t moved_ = -1, taken_ = 0;
  std::exception_ptr failure_;
};

/// Instead of a code of libcurl: the address leads to this machine (see LocalServers.h).
constexpr CURLcode LocalServerRefused = CURL_LAST;

/// What went wrong, for the person at the screen; empty for 0.
std::string NetErrorText(int curlCode);
