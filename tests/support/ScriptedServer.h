// A server on loopback that plays a script: for each connection it sends the replies in turn, one for each line
// that it reads, and keeps what it read.
#pragma once
#include <arpa/inet.h>
#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

class TScriptedServer {
public:
  /// What happens on one connection, on the server's thread.
  class TConnection {
  public:
    explicit TConnection(int handle) : handle_(handle) {}
    int Handle() const { return handle_; }
    /// How long everything takes to come here, and how often something came.
    std::chrono::milliseconds Distance{0};
    int Flights = 0;
    /// Empty when the other side has hung up.
    std::string ReadLine() {
      for (;;) {
        if (const size_t end = input_.find('\n'); end != std::string::npos) {
          std::string line = input_.substr(0, end + 1);
          input_.erase(0, end + 1);
          return line;
        }
        const int atOnce = 1; // the other side may wait until we have what it sent
        setsockopt(handle_, IPPROTO_TCP, TCP_QUICKACK, &atOnce, sizeof atOnce);
        char buffer[65536];
        if (Distance.count() > 0 && recv(handle_, buffer, 1, MSG_PEEK) > 0) std::this_thread::sleep_for(Distance);
        const ssize_t count = recv(handle_, buffer, sizeof buffer, 0);
        ++Flights;
        if (count <= 0) return {};
        input_.append(buffer, static_cast<size_t>(count));
      }
    }
    /// False when the other side has hung up.
    bool Write(const std::string &text) {
      return send(handle_, text.data(), text.size(), MSG_NOSIGNAL) == ssize_t(text.size());
    }

  private:
    int handle_;
    std::string input_;
  };

  explicit TScriptedServer(std::function<void(TConnection &, int number)> play, int port = 0) : play_(std::move(play)) {
    handle_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int again = 1; // the port of a server that went away
    setsockopt(handle_, SOL_SOCKET, SO_REUSEADDR, &again, sizeof again);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<uint16_t>(port));
    socklen_t size = sizeof address;
    bind(handle_, reinterpret_cast<sockaddr *>(&address), size);
    listen(handle_, 16);
    getsockname(handle_, reinterpret_cast<sockaddr *>(&address), &size);
    port_ = ntohs(address.sin_port);
    thread_ = std::thread([this] { Serve(); });
  }
  ~TScriptedServer() {
    shutdown(handle_, SHUT_RDWR);
    {
      const std::lock_guard lock(mutex_);
      if (connection_ >= 0) shutdown(connection_, SHUT_RDWR);
    }
    thread_.join();
    close(handle_);
  }

  int Port() const { return port_; }
  int Connections() const { return connections_; }

private:
  void Serve() {
    for (;;) {
      const int handle = accept(handle_, nullptr, nullptr);
      if (handle < 0) return;
      {
        const std::lock_guard lock(mutex_);
        connection_ = handle;
      }
      TConnection connection(handle);
      play_(connection, connections_++);
      const std::lock_guard lock(mutex_);
      connection_ = -1;
      close(handle);
    }
  }

  std::function<void(TConnection &, int)> play_;
  int handle_ = -1, port_ = 0, connection_ = -1;
  std::atomic<int> connections_ = 0;
  std::mutex mutex_;
  std::thread thread_;
};
