/*
 * Puts load on a web server on this machine and measures requests per second, the slowest answer
 * and the number of good ones. Two threads each drive their share of the connections through an
 * epoll of their own. A connection sends one request, reads until the answer is whole, and then
 * takes the next number from the shared TRun, until the numbers run out. The counters there are
 * atomic, as both threads change them.
 */
#include "peers/HitClient.h"
#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

using THitClock = std::chrono::steady_clock;

struct TRun {
  int port;
  int requests;
  const std::function<std::string(int)> &path;
  std::atomic<int> next = 0, answered = 0;
  std::atomic<int64_t> slowest = 0; // microseconds
};

class TConnection {
public:
  TConnection(TRun &run, int epoll) : run_(run), epoll_(epoll) {}
  ~TConnection() { close(socket_); }

  /// False when all requests are made.
  bool SendNext() {
    // Each number is handed out once. With 10 requests 0 to 9 are sent; later calls get 10 or more
    // and end their connection's work.
    const int number = run_.next++;
    if (number >= run_.requests) return false;
    request_ = "GET " + run_.path(number) + " HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n";
    started_ = THitClock::now();
    SendRequest();
    return true;
  }

  /// True when the answer is there.
  bool Read() {
    char bytes[16384];
    const ssize_t count = recv(socket_, bytes, sizeof bytes, 0);
    // Whatever part of an answer has come is dropped and the same request is sent again on a new
    // connection. started_ stays as it is, so the time lost counts as part of the answer.
    if (count <= 0) { // the server ends a connection after many requests
      answer_.clear();
      close(std::exchange(socket_, -1));
      SendRequest();
      return false;
    }
    answer_.append(bytes, static_cast<size_t>(count));
    const size_t headEnd = answer_.find("\r\n\r\n");
    if (headEnd == std::string::npos) return false;
    const size_t length = answer_.find("Content-Length: ");
    // Without the header find gives npos, which is not below headEnd, so the body counts as empty.
    // The label has 16 characters. With the head ending at 100 and a length of 6, the answer is
    // whole at 110 bytes, 4 of them for the blank line.
    const size_t body = length < headEnd ? std::strtoull(answer_.c_str() + length + 16, nullptr, 10) : 0;
    if (answer_.size() < headEnd + 4 + body) return false;
    // In "HTTP/1.1 200" the status starts at position 9, so 2xx and 3xx count and 4xx and 5xx do
    // not.
    if (answer_.compare(9, 1, "4") < 0) ++run_.answered;
    const int64_t time = std::chrono::duration_cast<std::chrono::microseconds>(THitClock::now() - started_).count();
    // When the other thread was quicker, compare_exchange_weak loads its value and the loop
    // compares again, so a smaller time does not replace a larger one.
    for (int64_t slowest = run_.slowest; time > slowest && !run_.slowest.compare_exchange_weak(slowest, time);) {
    }
    answer_.clear();
    return true;
  }

private:
  void Connect() {
    socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int on = 1;
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(run_.port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(socket_, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0) std::abort();
    // The event carries the address of this object, so a connection must stay where it is; that is
    // why the vector holds pointers.
    epoll_event event{.events = EPOLLIN, .data = {.ptr = this}};
    epoll_ctl(epoll_, EPOLL_CTL_ADD, socket_, &event);
  }
  void SendRequest() {
    if (socket_ < 0) Connect();
    if (send(socket_, request_.data(), request_.size(), MSG_NOSIGNAL) < 0) {
      close(std::exchange(socket_, -1));
      SendRequest();
    }
  }
  TRun &run_;
  int epoll_, socket_ = -1;
  std::string request_, answer_;
  THitClock::time_point started_;
};

void DriveConnections(TRun &run, int count) {
  const int epoll = epoll_create1(EPOLL_CLOEXEC);
  {
    std::vector<std::unique_ptr<TConnection>> connections;
    int open = 0;
    for (int i = 0; i < count; ++i) {
      connections.push_back(std::make_unique<TConnection>(run, epoll));
      // Adds 1 only if a request was left. Connections beyond the number of requests open no
      // socket and are not waited for.
      open += connections.back()->SendNext();
    }
    epoll_event events[64];
    while (open > 0) {
      const int ready = epoll_wait(epoll, events, 64, -1);
      for (int i = 0; i < ready; ++i) {
        auto &connection = *static_cast<TConnection *>(events[i].data.ptr);
        if (connection.Read() && !connection.SendNext()) --open;
      }
    }
  }
  close(epoll);
}

} // namespace

THitTimes SendRequests(int port, int connections, int requests, const std::function<std::string(int)> &path) {
  constexpr int clientThreads = 2;
  TRun run{.port = port, .requests = requests, .path = path};
  const auto start = THitClock::now();
  {
    std::vector<std::jthread> threads;
    // The share is a whole number: 5 connections become 2 for each thread. The threads are joined
    // at the end of the block, before the time is taken and while path is still valid.
    for (int i = 0; i < clientThreads; ++i)
      threads.emplace_back([&] { DriveConnections(run, connections / clientThreads); });
  }
  const double seconds = std::chrono::duration<double>(THitClock::now() - start).count();
  return {requests / seconds, static_cast<double>(run.slowest) / 1000, run.answered};
}
