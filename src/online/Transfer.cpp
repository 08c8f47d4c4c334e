/*
 * Carries out one libcurl exchange in a multi handle, so that it can be woken, stopped and timed.
 * A caller sets the address, headers, body and limits and then calls Run, which borrows a group of
 * connections, lets Drive turn the handle to its end and gives the group back. Meanwhile libcurl
 * calls the static functions, which find their object through the data pointer. They leave the
 * reason of an early end in refused_, keptBody_, silent_ or failure_, and Run makes its result
 * from these.
 */
#include "online/Transfer.h"
#include "online/DesktopProxy.h"
#include "online/PortOwner.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <cstdlib>
#include <netinet/in.h>
#include <new>
#include <sys/select.h>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

using namespace std::chrono_literals;

namespace {

using TTransferClock = std::chrono::steady_clock;

// The static is initialised once, also when several threads come here together. A failure is
// remembered, so each later call throws as well.
void InitCurlOnce() {
  static const CURLcode done = curl_global_init(CURL_GLOBAL_DEFAULT);
  if (done != CURLE_OK) throw std::bad_alloc();
}

/// The port and host of "socks5://proxy:1080", whatever its kind.
int SplitProxy(std::string_view proxy, std::string &host) {
  const size_t scheme = proxy.find("://");
  return ExtractHostAndPort(scheme == std::string_view::npos ? proxy : proxy.substr(scheme + 3), host);
}

/// Between two steps libcurl may have none, and forget to say that it goes on at once: an FTP server that has just told the
/// port for a file would wait out the longest pause.
bool HasSockets(CURLM *multi) {
  // curl_multi_fdset leaves the highest number at -1 when it has no socket to name. The sets are
  // only there because it wants them.
  fd_set reading, writing, failing;
  for (fd_set *set : {&reading, &writing, &failing}) FD_ZERO(set);
  int highest = -1;
  curl_multi_fdset(multi, &reading, &writing, &failing, &highest);
  return highest >= 0;
}

} // namespace

TTransfer::TTransfer() {
  InitCurlOnce();
  easy_.reset(curl_easy_init());
  if (!easy_) throw std::bad_alloc();
  // Without it libcurl may use signals for its time limits, which doesn't go with several threads.
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_QUICK_EXIT, 1L); // a name server that doesn't answer holds nobody up when the program closes
  Set(CURLOPT_CONNECTTIMEOUT_MS, 30000L);
  Set(CURLOPT_BUFFERSIZE, 64L * 1024);
  Set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  // Where a company keeps the certificates that it signed itself.
  if (const char *file = std::getenv("SSL_CERT_FILE")) Set(CURLOPT_CAINFO, file);

  Set(CURLOPT_HEADERFUNCTION, &TTransfer::TakeHeader);
  Set(CURLOPT_HEADERDATA, this);
  Set(CURLOPT_WRITEFUNCTION, &TTransfer::TakeData);
  Set(CURLOPT_WRITEDATA, this);
  Set(CURLOPT_XFERINFOFUNCTION, &TTransfer::GoOn);
  Set(CURLOPT_XFERINFODATA, this);
  // libcurl calls GoOn only when progress isn't switched off, which it is by default.
  Set(CURLOPT_NOPROGRESS, 0L);
  Set(CURLOPT_PREREQFUNCTION, &TTransfer::BeforeRequest); // also before each redirection
  Set(CURLOPT_PREREQDATA, this);
  Set(CURLOPT_OPENSOCKETFUNCTION, &TTransfer::OpenSocket);
  Set(CURLOPT_OPENSOCKETDATA, this);
  // Its data is set in Run: it is the group, not this object, since a connection may stay open
  // longer than the transfer that opened it.
  Set(CURLOPT_CLOSESOCKETFUNCTION, &TTransfer::CloseSocket);
}

std::string TTransfer::TextInfo(CURLINFO info) const {
  const char *text = Info<const char *>(info);
  return text ? text : "";
}

void TTransfer::SetUrl(const std::string &url) {
  url_ = Replace(url, " ", "%20");
  Set(CURLOPT_URL, url_);
}

void TTransfer::SetUrl(const std::string &url, const std::stop_token &stop) {
  SetUrl(url, DesktopProxyFor(Replace(url, " ", "%20"), stop));
}

void TTransfer::SetUrl(const std::string &url, const std::optional<std::string> &desktopProxy) {
  SetUrl(url);
  // No value and an empty one mean the same: CURLOPT_PROXY isn't set here, and ProxyFor asks for
  // the proxy of the environment instead.
  proxy_ = desktopProxy.value_or("");
  if (!proxy_.empty()) Set(CURLOPT_PROXY, proxy_);
}

void TTransfer::AddHeader(const std::string &line) {
  if (line.empty()) return;
  curl_slist *longer = curl_slist_append(headers_.get(), line.c_str());
  if (!longer) throw std::bad_alloc();
  // The longer list usually has the same head as the old one, so the old pointer is let go before
  // the reset, which would free the list otherwise. When appending fails, the old list is still
  // owned.
  headers_.release();
  headers_.reset(longer);
}

void TTransfer::AddHeaders(std::string_view lines) {
  for (const std::string &line : ParseTokens(lines, "\r\n")) AddHeader(line);
}

std::string TTransfer::ProxyFor(const std::string &url) const {
  return proxy_.empty() ? EnvironmentProxyFor(url) : proxy_;
}

std::string TTransfer::ProxyHost() const {
  std::string host;
  SplitProxy(ProxyFor(url_), host);
  return host;
}

void TTransfer::SetProxyLogin(const TCredentials &login) {
  if (login.userName.empty()) return;
  // A login that names no server, or this proxy, may be used with each method, Basic included. For
  // another proxy CURLAUTH_ANYSAFE leaves Basic out, which would send the password readable.
  const bool itsOwn = login.server.empty() || EqualNoCase(login.server, ProxyHost());
  Set(CURLOPT_PROXYUSERNAME, login.userName);
  Set(CURLOPT_PROXYPASSWORD, login.password);
  Set(CURLOPT_PROXYAUTH, itsOwn ? CURLAUTH_ANY : CURLAUTH_ANYSAFE);
}

void TTransfer::KeepTo(TLocalServers servers) { localServers_ = std::move(servers); }

static int PortOf(const sockaddr &address) {
  return ntohs(address.sa_family == AF_INET ? reinterpret_cast<const sockaddr_in &>(address).sin_port
                                            : reinterpret_cast<const sockaddr_in6 &>(address).sin6_port);
}

static std::string SiteOf(const std::string &address) {
  const std::string host = LowerText(ParseURL(address).Host);
  return host.substr(host.starts_with("www.") ? 4 : 0);
}

/// A server outside sends nobody into the own network, also not who has asked for its page. A name that looks like one outside may
/// be given by the own network; it stays where it is.
TLocalServers TTransfer::ServersFor(const std::string &url) const {
  // Callers make sure that localServers_ has a value. The copy is narrowed for this one address;
  // what KeepTo was given stays as it is for the next redirection.
  TLocalServers servers = *localServers_;
  servers.Network &= SiteOf(url) == SiteOf(url_) || LeadsToOwnNetwork(url_);
  return servers;
}

bool TTransfer::MayReach(const sockaddr &address) const {
  const std::string url = TextInfo(CURLINFO_EFFECTIVE_URL);
  const TLocalServers servers = ServersFor(url);
  if (!servers.IsClosed(address) || servers.MayReach(url)) return true;
  std::string host;
  const int proxyPort = SplitProxy(ProxyFor(url), host);
  return !host.empty() && PortOf(address) == proxyPort;
}

curl_socket_t TTransfer::OpenSocket(void *self, curlsocktype, curl_sockaddr *address) {
  auto &transfer = *static_cast<TTransfer *>(self);
  if (transfer.localServers_ && !transfer.MayReach(address->addr)) {
    // libcurl only learns that there is no socket; the flag lets Run tell LocalServerRefused
    // instead of a failed connection.
    transfer.refused_ = true;
    return CURL_SOCKET_BAD;
  }
  if (transfer.isPrivate_ && IsLoopback(transfer.TextInfo(CURLINFO_EFFECTIVE_URL)) &&
      IsPortOfAnother(PortOf(address->addr)))
    return CURL_SOCKET_BAD;
  // SOCK_CLOEXEC keeps the socket from programs that this one starts. The group notes each socket,
  // so that Shut can reach it.
  const curl_socket_t opened = socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
  if (opened != CURL_SOCKET_BAD) transfer.group_->Sockets.insert(opened);
  return opened;
}

int TTransfer::CloseSocket(void *group, curl_socket_t socket) {
  // A number must leave the set when its socket closes: the system gives it to the next one
  // opened, and Shut would then cut a stranger's connection.
  static_cast<TOpenConnections::TGroup *>(group)->Sockets.erase(socket);
  return close(socket);
}

bool TTransfer::IsBodyForAnother(const std::string &url) const {
  const std::string method = TextInfo(CURLINFO_EFFECTIVE_METHOD);
  return Info<long>(CURLINFO_REDIRECT_COUNT) > 0 && method != "GET" && method != "HEAD" && SiteOf(url) != SiteOf(url_);
}

int TTransfer::BeforeRequest(void *self, char *, char *, int, int) {
  auto &transfer = *static_cast<TTransfer *>(self);
  const std::string url = transfer.TextInfo(CURLINFO_EFFECTIVE_URL);
  // The abort isn't a failure: Run sees keptBody_ and gives CURLE_OK, with the redirection as the
  // answer.
  if ((transfer.keptBody_ = transfer.IsBodyForAnother(url))) return CURL_PREREQFUNC_ABORT;
  if (!transfer.localServers_) return CURL_PREREQFUNC_OK;
  // OpenSocket isn't called for a connection that is used again, and behind a proxy it sees only
  // the proxy. So the address itself is judged here, before anything is asked.
  const TLocalServers servers = transfer.ServersFor(url);
  if (!servers.IsClosed(url) || servers.MayReach(url)) return CURL_PREREQFUNC_OK;
  transfer.refused_ = true;
  return CURL_PREREQFUNC_ABORT;
}

void TTransfer::SetBody(std::istream &body) {
  body_ = &body;
  Set(CURLOPT_READFUNCTION, &TTransfer::GiveBody);
  Set(CURLOPT_READDATA, this);
  Set(CURLOPT_SEEKFUNCTION, &TTransfer::SeekBody);
  Set(CURLOPT_SEEKDATA, this);
  // The stream may have been read before. libcurl calls SeekBody too, when it has to send the body
  // again, for instance after a login was demanded.
  SeekBody(this, 0, SEEK_SET);
}

CURLcode TTransfer::Run(const std::stop_token &stop, TSilence silence, TOpenConnections *connections) {
  failure_ = nullptr;
  refused_ = silent_ = keptBody_ = false;
  stop_ = stop;
  silence_ = silence;
  // No sum of bytes is -1, so the first TimeLeft sees a movement and starts its clock.
  moved_ = -1;
  taken_ = 0;
  lastLine_ = TClock::now();
  Set(CURLOPT_HTTPHEADER, headers_.get());
  // Without connections from the caller, this one goes at the end of Run and closes what was
  // opened.
  TOpenConnections own;
  TOpenConnections &used = connections ? *connections : own;
  std::unique_ptr<TOpenConnections::TGroup> group = used.Take();
  group_ = group.get();
  Set(CURLOPT_CLOSESOCKETDATA, group_);
  curl_multi_add_handle(group->Multi, Handle());
  const CURLcode result = Drive(group->Multi, stop);
  // Nobody waits for the end of what was given up, nor for a last word.
  if (result == CURLE_ABORTED_BY_CALLBACK || result == CURLE_OPERATION_TIMEDOUT) group->Shut();
  // The handle must be out before the group goes back, as another exchange may take the group at
  // once.
  curl_multi_remove_handle(group->Multi, Handle());
  used.Return(std::move(group));
  // The order counts: an exception of a callback comes first, then the reasons noted here, since
  // libcurl reports them merely as an abort or a failed write or connection.
  if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  if (refused_) return LocalServerRefused;
  if (keptBody_) return CURLE_OK;
  if (taken_ > LargestAnswer) return CURLE_FILESIZE_EXCEEDED;
  // GoOn can end an exchange only as an abort. Was it for silence, the caller gets a timeout,
  // unless a stop was asked for too.
  const bool gaveUp = result == CURLE_ABORTED_BY_CALLBACK && silent_ && !stop.stop_requested();
  return gaveUp ? CURLE_OPERATION_TIMEDOUT : result;
}

CURLcode TTransfer::Drive(CURLM *multi, const std::stop_token &stop) {
  // It may run on the thread that asks for the stop; curl_multi_wakeup is made for that. Leaving
  // Drive removes it, so it never wakes a group that was given back.
  const std::stop_callback wake(stop, [multi] { curl_multi_wakeup(multi); });
  while (!stop.stop_requested()) {
    int running = 0;
    curl_multi_perform(multi, &running);
    if (!Step()) return CURLE_ABORTED_BY_CALLBACK;
    if (running == 0) {
      int left = 0;
      const CURLMsg *message = curl_multi_info_read(multi, &left);
      return message ? message->data.result : CURLE_FAILED_INIT;
    }
    const auto left = TimeLeft();
    if (left <= 0ms) return CURLE_OPERATION_TIMEDOUT;
    // A wait lasts a second at most, so that OnStep and the time limits get their turn also when
    // nothing arrives.
    const std::chrono::milliseconds longest = HasSockets(multi) ? 1s : 1ms;
    curl_multi_poll(multi, nullptr, 0, static_cast<int>(std::min(left, longest).count()), nullptr);
  }
  return CURLE_ABORTED_BY_CALLBACK;
}

std::chrono::milliseconds TTransfer::TimeLeft() {
  constexpr int64_t slowestBytesASecond = 200;
  const auto now = TClock::now();
  const int64_t answered = Received() + Info<long>(CURLINFO_HEADER_SIZE);
  const int64_t moved = Sent() + answered + Info<long>(CURLINFO_REQUEST_SIZE);
  const bool connecting = Info<curl_off_t>(CURLINFO_PRETRANSFER_TIME_T) == 0; // has a limit of its own
  if (moved != std::exchange(moved_, moved) || connecting) lastMove_ = now;
  // ToSend is -1 without a body, which makes this false, and the limit for receiving holds.
  const bool sending = Sent() < ToSend();
  if (sending || answered == 0 || connecting) answerBegan_ = now;
  if (connecting && LongestPause > 0ms)
    return std::chrono::ceil<std::chrono::milliseconds>(lastLine_ + LongestPause - now);
  const auto limit = sending ? silence_.sending : silence_.receiving;
  // No limit: a second is always left, and the exchange goes on.
  if (limit <= 0ms) return 1s;
  // Two limits, of which the earlier counts: nothing moved for `limit`, or the whole answer is too
  // slow. With 60 s and 20,000 bytes so far, the answer may last 2 * 60 + 20,000 / 200 = 220 s;
  // each further 200 bytes bring another second.
  const auto end = std::min(lastMove_ + limit, answerBegan_ + 2 * limit + 1s * (answered / slowestBytesASecond));
  return std::chrono::ceil<std::chrono::milliseconds>(end - now);
}

int TTransfer::GoOn(void *self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  auto &transfer = *static_cast<TTransfer *>(self);
  transfer.silent_ = transfer.TimeLeft() <= 0ms;
  return transfer.silent_ || transfer.stop_.stop_requested() || !transfer.Step() ? 1 : 0;
}

bool TTransfer::Step() {
  try {
    // Exceptions must not pass through the C code of libcurl. They wait in failure_ until Run
    // throws them again.
    return !OnStep || OnStep();
  } catch (...) {
    failure_ = std::current_exception();
    return false;
  }
}

TOpenConnections::TGroup::TGroup() : Multi(curl_multi_init()) {
  if (!Multi) throw std::bad_alloc();
}

TOpenConnections::TGroup::~TGroup() {
  // Cleaning up closes the sockets through CloseSocket, which still needs the set; it is destroyed
  // only after this body.
  Shut();
  curl_multi_cleanup(Multi);
}

void TOpenConnections::TGroup::Shut() const {
  // Shut but not closed: the descriptors belong to libcurl, which closes them itself.
  for (const curl_socket_t socket : Sockets) shutdown(socket, SHUT_RDWR);
}

std::unique_ptr<TOpenConnections::TGroup> TOpenConnections::Take() {
  const std::lock_guard lock(mutex_);
  if (idle_.empty()) return std::make_unique<TGroup>();
  // Moved out under the lock, a group belongs to one exchange at a time. The one returned last
  // goes first.
  std::unique_ptr<TGroup> group = std::move(idle_.back());
  idle_.pop_back();
  return group;
}

void TOpenConnections::Return(std::unique_ptr<TGroup> group) {
  const std::lock_guard lock(mutex_);
  idle_.push_back(std::move(group));
}

size_t TTransfer::Take(const std::function<void(std::string_view)> &taker, std::string_view bytes) {
  try {
    if (taker) taker(bytes);
    return bytes.size();
  } catch (...) {
    failure_ = std::current_exception();
    // One more than came is wrong for each length, also for 0, where returning 0 would mean
    // success.
    return bytes.size() + 1; // ends the exchange
  }
}

size_t TTransfer::TakeHeader(char *bytes, size_t size, size_t count, void *self) {
  auto &transfer = *static_cast<TTransfer *>(self);
  // Replies of an FTP server arrive as header lines too; each starts LongestPause anew.
  transfer.lastLine_ = TClock::now();
  return transfer.Take(transfer.OnHeader, {bytes, size * count});
}

size_t TTransfer::TakeData(char *bytes, size_t size, size_t count, void *self) {
  auto &transfer = *static_cast<TTransfer *>(self);
  transfer.taken_ += static_cast<int64_t>(size * count);
  if (transfer.taken_ > transfer.LargestAnswer) return 0; // any other number than what came ends the exchange
  const auto start = TClock::now();
  const size_t taken = transfer.Take(transfer.OnData, {bytes, size * count});
  transfer.answerBegan_ += TClock::now() - start; // the server isn't slow when we are
  return taken;
}

size_t TTransfer::GiveBody(char *bytes, size_t size, size_t count, void *self) {
  std::istream &body = *static_cast<TTransfer *>(self)->body_;
  try {
    body.read(bytes, static_cast<std::streamsize>(size * count));
  } catch (...) {
    return CURL_READFUNC_ABORT;
  }
  // At the end a read comes up short and sets eof and fail, which is no error: gcount gives the
  // rest, and then 0, the end for libcurl. Only bad() means a broken stream.
  return body.bad() ? CURL_READFUNC_ABORT : static_cast<size_t>(body.gcount());
}

int TTransfer::SeekBody(void *self, curl_off_t offset, int) {
  std::istream &body = *static_cast<TTransfer *>(self)->body_;
  // After reading to the end the fail bit is set, and seekg would do nothing.
  body.clear();
  body.seekg(offset);
  return body.good() ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
}

std::string NetErrorText(int curlCode) {
  switch (curlCode) {
  case CURLE_OK: return "";
  case CURLE_URL_MALFORMAT: return Loc("qsNetErrorAddress");
  case LocalServerRefused: return Loc("qsNetErrorThisMachine");
  case CURLE_FILESIZE_EXCEEDED: return Loc("qsNetErrorTooLarge");
  case CURLE_COULDNT_RESOLVE_HOST: return Loc("qsNetErrorHost");
  case CURLE_COULDNT_RESOLVE_PROXY:
  case CURLE_PROXY: return Loc("qsNetErrorProxy");
  case CURLE_COULDNT_CONNECT: return Loc("qsNetErrorConnect");
  case CURLE_OPERATION_TIMEDOUT: return Loc("qsNetErrorTimeout");
  case CURLE_PEER_FAILED_VERIFICATION: return Loc("qsNetErrorCertificate");
  case CURLE_SSL_CONNECT_ERROR: return Loc("qsNetErrorSecure");
  case CURLE_GOT_NOTHING:
  case CURLE_PARTIAL_FILE:
  case CURLE_SEND_ERROR:
  case CURLE_RECV_ERROR: return Loc("qsNetErrorBroken");
  case CURLE_LOGIN_DENIED:
  case CURLE_REMOTE_ACCESS_DENIED: return Loc("qsNetErrorLogin");
  case CURLE_ABORTED_BY_CALLBACK: return Loc("qsNetErrorStopped");
  default: return LocFormat("qsNetErrorOther", curl_easy_strerror(static_cast<CURLcode>(curlCode)));
  }
}
