/*
 * Moves the bytes of one client connection to and from httplib, with one time budget for waiting
 * in both directions. BeginRequest starts that budget anew, so it has to come before each request.
 * After that, read and write pass through WaitFor before they touch the socket, and the bytes they
 * count in moved_ extend what it allows.
 */
#include "service/ClientStream.h"
#include <algorithm>
#include <cerrno>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

constexpr auto patience = 8s;
constexpr int64_t slowestBytesASecond = 4000;

using TClock = std::chrono::steady_clock;

// Also true on a hang-up or socket error, which the recv or send that follows then reports.
bool Poll(int socket, short event, std::chrono::milliseconds time) {
  pollfd events{socket, event, 0};
  return poll(&events, 1, static_cast<int>(time.count())) > 0;
}

void TellAddress(int (*ask)(int, sockaddr *, socklen_t *), int socket, std::string &ip, int &port) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  char host[NI_MAXHOST] = "", service[NI_MAXSERV] = "";
  if (ask(socket, reinterpret_cast<sockaddr *>(&address), &size) != 0) return;
  getnameinfo(reinterpret_cast<sockaddr *>(&address), size, host, sizeof host, service, sizeof service,
              NI_NUMERICHOST | NI_NUMERICSERV);
  ip = host;
  port = std::atoi(service);
}

} // namespace

bool TClientStream::BeginRequest(std::chrono::milliseconds idle) {
  waited_ = 0ms;
  moved_ = 0;
  // Bytes already taken from the socket would not wake poll, so they are looked for first.
  return !read_.empty() || Poll(socket_, POLLIN, idle);
}

void TClientStream::Drain() {
  shutdown(socket_, SHUT_WR);
  const auto end = TClock::now() + 500ms;
  // The limit on the whole loop stops a client that keeps sending.
  while (TClock::now() < end && Poll(socket_, POLLIN, 100ms) && recv(socket_, buffer_.data(), buffer_.size(), 0) > 0) {
  }
}

bool TClientStream::WaitFor(short event) {
  // After 40,000 bytes, 10 s are added to the 8 s: 18 s of waiting in all.
  const auto allowed = patience + std::chrono::milliseconds(moved_ * 1000 / slowestBytesASecond);
  if (waited_ >= allowed) return false;
  const auto start = TClock::now();
  const bool ready = Poll(socket_, event, std::chrono::ceil<std::chrono::milliseconds>(allowed - waited_));
  waited_ += std::chrono::floor<std::chrono::milliseconds>(TClock::now() - start);
  return ready;
}

bool TClientStream::is_writable() const {
  char byte;
  const ssize_t left = recv(socket_, &byte, 1, MSG_PEEK | MSG_DONTWAIT); // 0: the client has gone
  // With nothing to read recv gives -1, which counts as writable.
  return left != 0;
}

ssize_t TClientStream::read(char *bytes, size_t size) {
  if (read_.empty()) {
    if (!WaitFor(POLLIN)) return -1;
    const ssize_t count = recv(socket_, buffer_.data(), buffer_.size(), 0);
    if (count <= 0) return count;
    moved_ += count;
    read_ = {buffer_.data(), static_cast<size_t>(count)};
  }
  // What doesn't fit into `bytes` stays in read_ for the next call.
  const size_t taken = read_.copy(bytes, size);
  read_.remove_prefix(taken);
  return static_cast<ssize_t>(taken);
}

ssize_t TClientStream::write(const char *bytes, size_t size) {
  for (size_t sent = 0; sent < size;) { // the library takes less than all for an error
    if (!WaitFor(POLLOUT)) return -1;
    // A blocking send could wait for room outside the budget; EAGAIN just leads back to WaitFor.
    const ssize_t count = send(socket_, bytes + sent, size - sent, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (count < 0 && errno != EAGAIN) return -1;
    sent += static_cast<size_t>(std::max<ssize_t>(count, 0));
    moved_ += std::max<ssize_t>(count, 0);
  }
  return static_cast<ssize_t>(size);
}

void TClientStream::get_remote_ip_and_port(std::string &ip, int &port) const {
  TellAddress(getpeername, socket_, ip, port);
}

void TClientStream::get_local_ip_and_port(std::string &ip, int &port) const {
  TellAddress(getsockname, socket_, ip, port);
}
