// A line to a server of this machine that is as slow as the test says, and may fall silent for a while: what was sent
// meanwhile arrives when it speaks again.
#pragma once
#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <chrono>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

class TSlowLine {
public:
  TSlowLine(int serverPort, int bytesPerSecond) : serverPort_(serverPort), bytesPerSecond_(bytesPerSecond) {
    listening_ = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = Address(0);
    socklen_t length = sizeof address;
    bind(listening_, reinterpret_cast<sockaddr *>(&address), length);
    listen(listening_, 8);
    getsockname(listening_, reinterpret_cast<sockaddr *>(&address), &length);
    Port = ntohs(address.sin_port);
    threads_.emplace_back([this] { Listen(); });
  }
  ~TSlowLine() {
    isOver_ = true;
    threads_.front().join(); // no others come after it
    for (size_t i = 1; i < threads_.size(); ++i) threads_[i].join();
    close(listening_);
  }

  int Port = 0;
  std::atomic<bool> IsSilent = false;
  std::atomic<ssize_t> Carried = 0; // bytes in both directions

private:
  static sockaddr_in Address(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<uint16_t>(port));
    return address;
  }
  static bool HasData(int socket) {
    pollfd wanted{.fd = socket, .events = POLLIN, .revents = 0};
    return poll(&wanted, 1, 20) > 0;
  }
  void Listen() {
    while (!isOver_) {
      if (!HasData(listening_)) continue;
      const int client = accept(listening_, nullptr, nullptr), server = socket(AF_INET, SOCK_STREAM, 0);
      const sockaddr_in address = Address(serverPort_);
      connect(server, reinterpret_cast<const sockaddr *>(&address), sizeof address);
      threads_.emplace_back([this, client, server] { Carry(client, server); });
    }
  }
  /// As much as the time since the last time allows: a busy machine makes the line no slower.
  void Carry(int client, int server) {
    using TClock = std::chrono::steady_clock;
    std::vector<char> room(static_cast<size_t>(bytesPerSecond_ / 5));
    const auto carry = [&, carried = TClock::now()](int from, int to) mutable {
      if (!HasData(from)) return true;
      const std::chrono::duration<double> time = TClock::now() - std::exchange(carried, TClock::now());
      const size_t allowed = static_cast<size_t>(time.count() * bytesPerSecond_) + 1;
      const ssize_t count = recv(from, room.data(), std::min(allowed, room.size()), 0);
      Carried += count;
      return count > 0 && send(to, room.data(), static_cast<size_t>(count), MSG_NOSIGNAL) == count;
    };
    auto there = carry, back = carry;
    while (!isOver_) {
      std::this_thread::sleep_for(std::chrono::milliseconds(IsSilent ? 20 : 1));
      if (!IsSilent && (!there(client, server) || !back(server, client))) break;
    }
    close(client);
    close(server);
  }

  const int serverPort_, bytesPerSecond_;
  int listening_ = -1;
  std::atomic<bool> isOver_ = false;
  std::vector<std::thread> threads_;
};
