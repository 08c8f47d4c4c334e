/*
 * Carries lines over a TCP connection, plain or under TLS, with waits that another thread can end.
 * Connect finds and tries the addresses, StartTls may then lay a TLS session over the same handle,
 * and from there reading and writing choose their way by whether tls_ is set. The handle doesn't
 * block: a call that can't go on lands in WaitFor, which watches it together with wakeUp_, the
 * event that Interrupt raises and Resume clears. A failure there goes through Fail, which closes
 * and throws, so that a new Connect has to follow. input_ keeps what was received beyond the line
 * last returned.
 */
#include "sending/smtp/LineSocket.h"
#include "sending/smtp/TimeSinceStart.h"
#include "shared/Loc.h"
#include "shared/OwnNetwork.h"
#include "shared/Strings.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <linux/sockios.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// Bounds what ReadLine gathers without finding a line end. It is checked before a read, so up to
// 4096 bytes more than these 65536 can be held.
constexpr size_t LongestLine = 64 * 1024;
// The most plain text that one TLS record can carry. Write fills records up to it.
constexpr size_t TlsRecord = 16 * 1024;

/// The system waits long for a name server that doesn't answer, and nothing ends that: a thread of its own waits instead,
/// and who asked may go.
struct TAddressSearch {
  explicit TAddressSearch(std::string name, int number) : host(std::move(name)), port(std::to_string(number)) {}
  // Runs when the later of the two owners, the thread and who asked, lets go. Neither may free the
  // list or the event by itself.
  ~TAddressSearch() {
    if (first) freeaddrinfo(first);
    close(done);
  }
  void Run(int flags = 0) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = flags;
    // A null `first` is the only sign of failure. Connect reads it as an unknown server.
    if (getaddrinfo(host.c_str(), port.c_str(), &hints, &first) != 0) first = nullptr;
  }
  static std::shared_ptr<TAddressSearch> Start(const std::string &host, int port) {
    auto search = std::make_shared<TAddressSearch>(host, port);
    search->Run(AI_NUMERICHOST); // needs nobody
    const uint64_t one = 1;
    if (search->first) {
      [[maybe_unused]] const auto written = write(search->done, &one, sizeof one);
      return search;
    }
    // The copied pointer keeps the search alive when Connect has timed out or was interrupted
    // meanwhile. The result is written before the event, so who sees the event may read `first`.
    std::thread([search, one] {
      search->Run();
      [[maybe_unused]] const auto written = write(search->done, &one, sizeof one);
    }).detach();
    return search;
  }
  const std::string host, port;
  const int done = eventfd(0, EFD_CLOEXEC);
  addrinfo *first = nullptr; // once `done` can be read
};

} // namespace

struct TLineSocket::TTls {
  SSL_CTX *context = nullptr;
  SSL *session = nullptr;
  ~TTls() {
    if (session) SSL_free(session);
    if (context) SSL_CTX_free(context);
  }
};

// The event doesn't block, so that Resume can read it even when nobody has called Interrupt.
TLineSocket::TLineSocket() : wakeUp_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  // The TLS library writes without MSG_NOSIGNAL: a server that hangs up must not end the program.
  std::signal(SIGPIPE, SIG_IGN);
}

TLineSocket::~TLineSocket() {
  Close();
  close(wakeUp_);
}

// The order matters: the last words are read while the handle is open, and AbandonRest needs it
// open too, since its setting takes effect in Close. With the handle already closed, as after
// ENOTCONN, these steps do nothing and only the exception remains.
void TLineSocket::Fail(int systemError) {
  std::string lastWords;
  if (!tls_ && (systemError == EPIPE || systemError == ECONNRESET)) {
    // A server that refuses a message in the middle of it says why before it hangs up.
    char text[500];
    const ssize_t count = recv(handle_, text, sizeof text, MSG_DONTWAIT);
    if (count > 0) lastWords = " (" + std::string(TrimView({text, static_cast<size_t>(count)})) + ")";
  }
  tls_.reset(); // without a farewell: it could carry what waits to be written
  AbandonRest();
  Close();
  throw ESocketError(SystemErrorText(systemError) + lastWords);
}

/// What still waits in this machine must not leave after somebody was told that it hasn't.
void TLineSocket::AbandonRest() {
  // SIOCOUTQNSD counts the bytes not sent yet, without those that are only unacknowledged. With
  // 300 left, the zero linger makes the close discard them and reset the connection, and lostEnd_
  // is set. With 0 left everything is on its way, and lostEnd_ stays false: TSPAM then treats a
  // missing answer as unconfirmed instead of trying again.
  int unsent = 0;
  if (handle_ < 0 || ioctl(handle_, SIOCOUTQNSD, &unsent) != 0 || unsent <= 0) return;
  const linger atOnce{1, 0};
  setsockopt(handle_, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
  lostEnd_ = true;
}

// Tries the addresses in the order of the search until one accepts. The search and each address
// have a time-out of their own: with 60 seconds and three silent addresses it can take 240. An
// earlier Interrupt still holds here, since only Resume lifts it.
void TLineSocket::Connect(const std::string &host, int port) {
  Close();
  lostEnd_ = false;
  const std::shared_ptr<TAddressSearch> addresses = TAddressSearch::Start(host, port);
  WaitFor(addresses->done, POLLIN, TClock::now() + TimeOut);
  if (!addresses->first) throw ESocketError(LocFormat("qsSmtpUnknownServer", host));
  std::string lastError;
  for (auto *address = addresses->first; address; address = address->ai_next) {
    handle_ = socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, address->ai_protocol);
    if (handle_ < 0) continue;
    int error = connect(handle_, address->ai_addr, address->ai_addrlen) == 0 ? 0 : errno;
    try {
      if (error == EINPROGRESS) {
        // The handle becomes writable when the attempt has ended either way. SO_ERROR then tells
        // which, with 0 for success.
        WaitToWrite();
        socklen_t size = sizeof error;
        getsockopt(handle_, SOL_SOCKET, SO_ERROR, &error, &size);
      }
    } catch (const ESocketError &) {
      // Without this an interrupted send would go on to the next address. Fail has closed the
      // handle already, so the Close below finds nothing to do.
      if (interrupted_) throw;
      error = ETIMEDOUT; // the next address may answer
    }
    if (error == 0) {
      const int on = 1, wholeMessage = 1 << 20;
      // Short commands leave at once instead of waiting for the acknowledgement of earlier ones.
      // The large buffer, which the system may cap, lets much of a message be handed over without
      // a wait.
      setsockopt(handle_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      setsockopt(handle_, SOL_SOCKET, SO_SNDBUF, &wholeMessage, sizeof wholeMessage);
      // Close leaves this set. A later Connect of the same object that fails throws ESocketError
      // and not EPortError, which PlaceOfFailure would blame on the port.
      hasConnected_ = true;
      return;
    }
    lastError = SystemErrorText(error);
    Close();
  }
  if (hasConnected_) throw ESocketError(LocFormat("qsSmtpServerLost", host, lastError)); // the port was right
  throw EPortError(LocFormat("qsSmtpNoConnection", host, port, lastError));
}

// The session stays in a local variable until the handshake is done, so tls_ never holds an
// unfinished one. A wait that fails meanwhile closes the handle as for a plain connection.
void TLineSocket::StartTls(const std::string &host, bool anyCertificate) {
  // What was sent before the encryption began must not be read as if it had been encrypted.
  input_.clear();
  inputFrom_ = 0;
  auto tls = std::make_unique<TTls>();
  tls->context = SSL_CTX_new(TLS_client_method());
  SSL_CTX_set_min_proto_version(tls->context, TLS1_2_VERSION);
  SSL_CTX_set_default_verify_paths(tls->context);
  SSL_CTX_set_verify(tls->context, anyCertificate ? SSL_VERIFY_NONE : SSL_VERIFY_PEER, nullptr);
  tls->session = SSL_new(tls->context);
  // With partial writes SSL_write may return after taking only a part, which the loop in
  // WriteEncrypted expects. SSL_set_fd doesn't take over the handle: closing it remains the work
  // of Close.
  SSL_set_mode(tls->session, SSL_MODE_AUTO_RETRY | SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  SSL_set_fd(tls->session, handle_);
  auto *parameters = SSL_get0_param(tls->session);
  if (X509_VERIFY_PARAM_set1_ip_asc(parameters, host.c_str()) != 1) {
    SSL_set1_host(tls->session, host.c_str());
    SSL_set_tlsext_host_name(tls->session, host.c_str());
  }
  // One deadline covers the whole handshake, however many waits it takes.
  for (const auto end = TClock::now() + TimeOut;;) {
    // SSL_get_error also looks at this thread's error queue. An old entry left there would make a
    // mere wait look like a failure.
    ERR_clear_error();
    const int result = SSL_connect(tls->session);
    if (result == 1) break;
    const int error = SSL_get_error(tls->session, result);
    if (error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE) {
      Wait(error == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT, end);
      continue;
    }
    // Both must be fetched before tls is released, since the verification result belongs to the
    // session.
    const long verification = SSL_get_verify_result(tls->session);
    const unsigned long reason = ERR_peek_error();
    tls.reset();
    Close();
    if (verification != X509_V_OK && !anyCertificate)
      throw ECertificateError(LocFormat("qsSmtpCertificateError", host, X509_verify_cert_error_string(verification)));
    const char *text = reason ? ERR_reason_error_string(reason) : nullptr;
    throw ESocketError(host + ": " + (text ? text : SystemErrorText(ECONNRESET)));
  }
  tls_ = std::move(tls);
}

// May be called at any time, also twice. SSL_shutdown sends the farewell without waiting for the
// other side's. Dropping the input keeps lines of this connection from being read as answers on
// the next one.
void TLineSocket::Close() {
  if (tls_) SSL_shutdown(tls_->session);
  tls_.reset();
  if (handle_ >= 0) close(handle_);
  handle_ = -1;
  input_.clear();
  inputFrom_ = 0;
}

bool TLineSocket::IsQuiet() {
  if (handle_ < 0 || inputFrom_ < input_.size()) return false;
  char byte;
  // Of the three outcomes of a peek only "nothing there yet" is quiet: a positive count means that
  // the server spoke, and 0 that it hung up.
  if (!tls_) return recv(handle_, &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && (errno == EAGAIN || errno == EWOULDBLOCK);
  ERR_clear_error();
  // The peek goes through the session, because bytes on the socket can be records of TLS itself,
  // such as session tickets, that hold nothing for the reader.
  return SSL_get_error(tls_->session, SSL_peek(tls_->session, &byte, 1)) == SSL_ERROR_WANT_READ;
}

TLineSocket::TPeer TLineSocket::Peer() const {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  const bool isKnown = getpeername(handle_, reinterpret_cast<sockaddr *>(&address), &size) == 0;
  // An unknown peer counts as public, the strictest case: TSPAM then refuses to log in without
  // encryption.
  const TNetwork network = isKnown ? NetworkOf(reinterpret_cast<const sockaddr &>(address)) : TNetwork::Public;
  return network == TNetwork::ThisMachine ? TPeer::ThisMachine
         : network == TNetwork::Private   ? TPeer::PrivateNetwork
                                          : TPeer::Public;
}

std::string TLineSocket::AddressLiteral() const {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  char text[INET6_ADDRSTRLEN] = "127.0.0.1";
  getsockname(handle_, reinterpret_cast<sockaddr *>(&address), &size);
  if (address.ss_family == AF_INET6) {
    inet_ntop(AF_INET6, &reinterpret_cast<sockaddr_in6 &>(address).sin6_addr, text, sizeof text);
    return "[IPv6:" + std::string(text) + "]";
  }
  if (address.ss_family == AF_INET)
    inet_ntop(AF_INET, &reinterpret_cast<sockaddr_in &>(address).sin_addr, text, sizeof text);
  return "[" + std::string(text) + "]";
}

/// False when the time is over.
bool TLineSocket::IsReadable(std::chrono::milliseconds patience) {
  // POLLRDHUP makes a hang-up count as readable too, so a true result doesn't promise any bytes.
  pollfd waiting[] = {{handle_, POLLIN | POLLRDHUP, 0}, {wakeUp_, POLLIN, 0}};
  const int ready = poll(waiting, 2, static_cast<int>(patience.count()));
  if (interrupted_) Fail(ECANCELED);
  return ready > 0 && waiting[0].revents != 0;
}

void TLineSocket::WaitUntilTaken(std::chrono::milliseconds quiet) {
  const auto end = TClock::now() + TimeOut;
  // SIOCOUTQ counts what the other machine hasn't acknowledged. It may go 5000, 1200, 0, with 2 ms
  // of listening before each look. The initial 1 only lets the loop begin, and the deadline is for
  // the whole wait.
  for (int untaken = 1; untaken > 0;) {
    if (IsReadable(std::chrono::milliseconds(2))) break;
    if (ioctl(handle_, SIOCOUTQ, &untaken) != 0) Fail(errno);
    if (TClock::now() > end) Fail(ETIMEDOUT);
  }
  if (!IsReadable(quiet)) return;
  char byte;
  // Peeking tells speech from a hang-up and leaves the bytes for ReadLine.
  const ssize_t count = recv(handle_, &byte, 1, MSG_PEEK | MSG_DONTWAIT);
  if (count == 0) Fail(ECONNRESET);
  if (count < 0 && errno != EAGAIN && errno != EWOULDBLOCK) Fail(errno);
}

// Throws without Fail, so an interrupted pause leaves the connection as it is.
void TLineSocket::Pause(std::chrono::milliseconds time) {
  pollfd waiting{wakeUp_, POLLIN, 0};
  constexpr long long second = 1000; // poll waits on where it was when the machine has slept
  for (const auto end = TimeSinceStart() + time; !interrupted_;) {
    // Rounded up: with 0.4 ms left it polls for 1 ms, where rounding down would end the pause too
    // early.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - TimeSinceStart()).count();
    if (left <= 0) return;
    poll(&waiting, 1, static_cast<int>(std::min<long long>(left, second)));
  }
  throw ESocketError(SystemErrorText(ECANCELED));
}

// Returns on any event of the handle, errors included: the caller's next call on it finds out
// which. An `end` that has passed fails even if data is there. Being woken by wakeUp_ or a signal
// leads round the loop, where the flag and the time are looked at again.
void TLineSocket::WaitFor(int handle, short events, TClock::time_point end) {
  pollfd waiting[] = {{handle, events, 0}, {wakeUp_, POLLIN, 0}};
  for (;;) {
    if (interrupted_) Fail(ECANCELED);
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - TClock::now()).count();
    if (left <= 0) Fail(ETIMEDOUT);
    const int ready = poll(waiting, 2, static_cast<int>(std::min<long long>(left, INT_MAX)));
    if (ready < 0 && errno != EINTR) Fail(errno);
    if (ready > 0 && waiting[0].revents != 0) return;
  }
}

void TLineSocket::Interrupt() {
  // Set before the event is raised, so that a thread woken by it finds the flag. The event isn't
  // read by the waits and thus ends later ones too.
  interrupted_ = true;
  const uint64_t one = 1;
  [[maybe_unused]] const auto written = write(wakeUp_, &one, sizeof one);
}

void TLineSocket::Resume() {
  interrupted_ = false;
  uint64_t count;
  // One read sets the counter back to 0, however many times Interrupt has added to it.
  [[maybe_unused]] const auto taken = read(wakeUp_, &count, sizeof count);
}

/// A server that answers several commands one by one may hold back the second answer until the first has been
/// acknowledged, and the system takes its time for that when there is nothing to send.
void TLineSocket::AskForMore() const {
  // The system may leave this mode by itself, so Read asks for it again after each receive.
  const int on = 1;
  setsockopt(handle_, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
}

size_t TLineSocket::Read(char *buffer, size_t size, TClock::time_point end) {
  for (;;) {
    if (handle_ < 0) Fail(ENOTCONN);
    if (tls_) {
      ERR_clear_error();
      // Tried before any wait: the session may hold decrypted bytes from an earlier record, and
      // poll on the socket wouldn't show them. TLS may also have to write before it can read on.
      const int count = SSL_read(tls_->session, buffer, static_cast<int>(size));
      AskForMore();
      if (count > 0) return static_cast<size_t>(count);
      const int error = SSL_get_error(tls_->session, count);
      if (error == SSL_ERROR_WANT_READ) Wait(POLLIN, end);
      else if (error == SSL_ERROR_WANT_WRITE) Wait(POLLOUT, end);
      else Fail(ECONNRESET);
    } else {
      Wait(POLLIN, end); // an answer is never there at once
      const ssize_t count = recv(handle_, buffer, size, 0);
      AskForMore();
      if (count > 0) return static_cast<size_t>(count);
      if (count == 0) Fail(ECONNRESET);
      if (errno != EAGAIN && errno != EWOULDBLOCK && errno != EINTR) Fail(errno);
    }
  }
}

// Takes one line from input_ and reads more only when no line end is there. With "250-a\r\n250
// b\r\n" received at once, the first call returns "250-a" and moves inputFrom_ to 7; the second
// returns "250 b", reaches 14, the end, and empties the buffer.
std::string TLineSocket::ReadLine(TClock::time_point end) {
  for (size_t searchFrom = inputFrom_;;) {
    const size_t lineEnd = input_.find('\n', searchFrom);
    if (lineEnd != std::string::npos) {
      std::string line = input_.substr(inputFrom_, lineEnd - inputFrom_);
      inputFrom_ = lineEnd + 1;
      if (inputFrom_ == input_.size()) {
        input_.clear();
        inputFrom_ = 0;
      }
      while (line.ends_with('\r')) line.pop_back();
      return line;
    }
    if (input_.size() - inputFrom_ > LongestLine) Fail(EMSGSIZE);
    // What was searched holds no line end, so the next search begins with the new bytes.
    searchFrom = input_.size();
    char buffer[4096];
    const size_t count = Read(buffer, sizeof buffer, end);
    input_.append(buffer, count);
  }
}

void TLineSocket::Write(std::string_view text) { Write(std::span(&text, 1)); }

void TLineSocket::Write(std::string_view text, const std::function<void()> &before) {
  before();
  // A single send follows `before` directly. If it takes all 5 bytes of "\r\n.\r\n", the Write
  // below has nothing left. If it fails, or the connection is encrypted or closed, 0 counts as
  // written and Write gets the whole text.
  const ssize_t written = tls_ || handle_ < 0 ? 0 : send(handle_, text.data(), text.size(), MSG_NOSIGNAL);
  Write(text.substr(static_cast<size_t>(std::max<ssize_t>(written, 0)))); // it also tells what went wrong
}

void TLineSocket::Write(std::span<const std::string_view> pieces, const std::function<void(size_t)> &written) {
  if (!tls_) return WritePlain(pieces, written);
  std::string record;
  size_t total = 0;
  const auto flush = [&](std::string_view text) {
    WriteEncrypted(text);
    total += text.size();
    if (written) written(total);
  };
  for (auto piece : pieces) {
    // Small pieces are gathered into full records. With 16000 bytes in the record and a piece of
    // 1000, 384 fill it up, it is written, and the other 616 begin the next.
    while (record.size() + piece.size() >= TlsRecord) {
      const size_t taken = TlsRecord - record.size();
      record += piece.substr(0, taken);
      piece.remove_prefix(taken);
      flush(record);
      record.clear();
    }
    record += piece;
  }
  if (!record.empty()) flush(record);
}

void TLineSocket::WritePlain(std::span<const std::string_view> pieces, const std::function<void(size_t)> &written) {
  std::vector<iovec> rest;
  // The entries only point into the caller's pieces, which must stay unchanged until this returns.
  rest.reserve(pieces.size());
  for (auto piece : pieces)
    if (!piece.empty()) rest.push_back({const_cast<char *>(piece.data()), piece.size()});
  size_t total = 0;
  for (size_t first = 0; first < rest.size();) {
    if (handle_ < 0) Fail(ENOTCONN);
    msghdr message{};
    message.msg_iov = &rest[first];
    // The system refuses more than IOV_MAX entries in one call; the rest goes with the next round.
    message.msg_iovlen = std::min<size_t>(rest.size() - first, IOV_MAX);
    ssize_t count = sendmsg(handle_, &message, MSG_NOSIGNAL);
    if (count < 0) {
      if (errno != EAGAIN && errno != EWOULDBLOCK && errno != EINTR) Fail(errno);
      // The time-out begins anew with each wait, so a slow server that keeps taking data isn't cut
      // off.
      WaitToWrite();
      continue;
    }
    total += static_cast<size_t>(count);
    if (written) written(total);
    // Steps over what was sent. For pieces of 10, 20 and 30 bytes and a count of 25, the first is
    // done, 15 remain, and the second goes on from its byte 15 with 5 left.
    for (; first < rest.size() && static_cast<size_t>(count) >= rest[first].iov_len; ++first)
      count -= static_cast<ssize_t>(rest[first].iov_len);
    if (count > 0) {
      rest[first].iov_base = static_cast<char *>(rest[first].iov_base) + count;
      rest[first].iov_len -= static_cast<size_t>(count);
    }
  }
}

void TLineSocket::WriteEncrypted(std::string_view text) {
  while (!text.empty()) {
    if (handle_ < 0) Fail(ENOTCONN);
    ERR_clear_error();
    const int count = SSL_write(tls_->session, text.data(), static_cast<int>(text.size()));
    if (count > 0) {
      text.remove_prefix(static_cast<size_t>(count));
      continue;
    }
    // After a wait the loop offers the same text again, as OpenSSL demands for a write that it
    // couldn't finish. It may have to read first, for instance when the other side changes keys.
    const int error = SSL_get_error(tls_->session, count);
    if (error == SSL_ERROR_WANT_READ) Wait(POLLIN, TClock::now() + TimeOut);
    else if (error == SSL_ERROR_WANT_WRITE) WaitToWrite();
    else Fail(ECONNRESET);
  }
}
