// A web server on a free port of this machine that answers what the test says, byte by byte: also what no real
// server would send. Each connection is served on a thread of its own and closed after its answer.
#pragma once
#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

class TRawServer {
public:
  class TConnection {
  public:
    explicit TConnection(int socket) : socket_(socket) {}
    /// Head and body of the next request, cut after a megabyte; empty when the client left.
    std::string ReadRequest();
    void Send(std::string_view bytes);
    /// Until the client leaves or the server ends.
    void WaitForEnd();

  private:
    int socket_;
  };
  using TAnswer = std::function<void(TConnection &, const std::string &request)>;

  explicit TRawServer(TAnswer answer);
  /// Answers every request with the same text.
  explicit TRawServer(const std::string &answer);
  ~TRawServer();

  int Port() const { return port_; }
  std::string Address(const std::string &path = "/") const {
    return "http://127.0.0.1:" + std::to_string(port_) + path;
  }
  std::vector<std::string> Requests() const;

  /// "HTTP/1.1 200 OK", the length and the body.
  static std::string Ok(const std::string &body, const std::string &headers = "");

private:
  void Listen();
  void Serve(int socket);
  TAnswer answer_;
  int socket_ = -1, port_ = 0;
  mutable std::mutex mutex_;
  std::vector<std::string> requests_;
  std::vector<int> open_;
  std::vector<std::thread> threads_;
  std::thread listener_;
};
