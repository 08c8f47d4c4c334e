/*
 * Accepts connections on one thread and gives each a thread of its own, which reads one request,
 * records it and lets the callback write the answer. The mutex guards the recorded requests and
 * the list of sockets. While threads run, client sockets are only shut down; they are closed after
 * the last join, so that no descriptor number is reused under a thread that still holds it.
 */
#include "peers/RawServer.h"
#include <arpa/inet.h>
#include <cstdlib>
#include <netinet/in.h>
#include <stdexcept>
#include <sys/socket.h>
#include <unistd.h>

// `whole` stays npos until the blank line has come. A head of 100 bytes with that line and a
// length of 50 then makes it 150. What goes beyond the kept megabyte is still received and
// counted, so a big upload can finish.
std::string TRawServer::TConnection::ReadRequest() {
  constexpr size_t mostKept = 1 << 20;
  std::string request;
  size_t whole = std::string::npos;
  char bytes[65536];
  for (size_t received = 0; received < whole;) {
    const ssize_t count = recv(socket_, bytes, sizeof bytes, 0);
    if (count <= 0) return "";
    received += static_cast<size_t>(count);
    if (request.size() < mostKept) request.append(bytes, static_cast<size_t>(count));
    const size_t headEnd = request.find("\r\n\r\n");
    if (whole != std::string::npos || headEnd == std::string::npos) continue;
    whole = headEnd + 4;
    const size_t length = request.find("Content-Length: ");
    // A missing header gives npos, which is never below `headEnd`; one that stands only in the
    // body doesn't count either.
    if (length < headEnd) whole += std::strtoull(request.c_str() + length + 16, nullptr, 10);
    // Such a client holds its body back until it gets this interim answer or tires of waiting.
    if (request.find("Expect: 100-continue") < headEnd) Send("HTTP/1.1 100 Continue\r\n\r\n");
  }
  return request;
}

void TRawServer::TConnection::Send(std::string_view bytes) {
  while (!bytes.empty()) {
    // Without MSG_NOSIGNAL a client that has left would end the whole test process by SIGPIPE.
    const ssize_t count = send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count <= 0) return;
    bytes.remove_prefix(static_cast<size_t>(count));
  }
}

void TRawServer::TConnection::WaitForEnd() {
  char byte;
  while (recv(socket_, &byte, 1, 0) > 0) {
  }
}

TRawServer::TRawServer(const std::string &answer)
    : TRawServer([answer](TConnection &connection, const std::string &) { connection.Send(answer); }) {}

TRawServer::TRawServer(TAnswer answer) : answer_(std::move(answer)) {
  socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  // The port is 0 in the zeroed address, so the system chooses one and getsockname tells which.
  if (bind(socket_, reinterpret_cast<sockaddr *>(&address), size) != 0 || listen(socket_, 64) != 0 ||
      getsockname(socket_, reinterpret_cast<sockaddr *>(&address), &size) != 0)
    throw std::runtime_error("no free port");
  port_ = ntohs(address.sin_port);
  listener_ = std::thread([this] { Listen(); });
}

TRawServer::~TRawServer() {
  // This wakes the listener from accept4. Once it is joined no thread is added any more, so
  // `threads_` can be walked without the lock.
  shutdown(socket_, SHUT_RDWR);
  listener_.join();
  {
    // Given back before the joins, since a thread in Serve may still need it to record its
    // request.
    const std::lock_guard lock(mutex_);
    for (const int open : open_) shutdown(open, SHUT_RDWR);
  }
  for (std::thread &thread : threads_) thread.join();
  for (const int open : open_) close(open);
  close(socket_);
}

void TRawServer::Listen() {
  for (;;) {
    const int client = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC);
    if (client < 0) return;
    const std::lock_guard lock(mutex_);
    open_.push_back(client);
    threads_.emplace_back([this, client] { Serve(client); });
  }
}

void TRawServer::Serve(int socket) {
  TConnection connection(socket);
  if (const std::string request = connection.ReadRequest(); !request.empty()) {
    {
      // Recorded before it is answered, so whoever has the answer also finds the request in
      // Requests.
      const std::lock_guard lock(mutex_);
      requests_.push_back(request);
    }
    answer_(connection, request);
  }
  shutdown(socket, SHUT_RDWR);
}

std::vector<std::string> TRawServer::Requests() const {
  const std::lock_guard lock(mutex_);
  return requests_;
}

std::string TRawServer::Ok(const std::string &body, const std::string &headers) {
  // `headers` must bring its own line ends, as in "X: 1\r\n"; the blank line before the body is
  // added here.
  return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n" + headers + "\r\n" + body;
}
