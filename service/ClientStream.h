// A connection of the programs' address, whose client can't hold it up: waiting for its bytes, in both directions, may
// take a few seconds for each request, and longer only as far as bytes really come or go.
#pragma once
#include <array>
#include <chrono>
#include <httplib.h>
#include <string>
#include <string_view>

class TClientStream : public httplib::Stream {
public:
  /// `begun`: what was read of it already.
  TClientStream(int socket, std::string begun) : socket_(socket), begun_(std::move(begun)), read_(begun_) {}

  /// Waits for the first byte of a request; false when none comes in this time.
  bool BeginRequest(std::chrono::milliseconds idle);
  /// Reads what a refused request still brings, for a moment: else the system could drop the answer.
  void Drain();

  bool is_readable() const override { return true; }
  bool is_writable() const override;
  ssize_t read(char *bytes, size_t size) override;
  ssize_t write(const char *bytes, size_t size) override;
  void get_remote_ip_and_port(std::string &ip, int &port) const override;
  void get_local_ip_and_port(std::string &ip, int &port) const override;
  socket_t socket() const override { return socket_; }

private:
  /// False when the client has used up its time.
  bool WaitFor(short event);
  int socket_;
  const std::string begun_;
  std::array<char, 4096> buffer_;
  std::string_view read_; // of one of both, not yet taken
  std::chrono::milliseconds waited_{0};
  int64_t moved_ = 0;
};
