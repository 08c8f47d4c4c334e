// A connection over which both sides talk in lines. Every wait ends with the time-out or when another thread
// calls Interrupt, so that a send can be stopped at any moment.
#pragma once
#include "base/Errors.h"
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <poll.h>
#include <span>
#include <string>
#include <string_view>

/// The connection failed, was closed, timed out or was interrupted.
class ESocketError : public ETovarelle {
public:
  using ETovarelle::ETovarelle;
};

/// The server's certificate isn't valid for it.
class ECertificateError : public ESocketError {
public:
  using ESocketError::ESocketError;
};

class TLineSocket {
public:
  using TClock = std::chrono::steady_clock;

  TLineSocket();
  ~TLineSocket();
  TLineSocket(const TLineSocket &) = delete;
  TLineSocket &operator=(const TLineSocket &) = delete;

  void Connect(const std::string &host, int port);
  /// Encrypts the connection from here on and checks that the certificate is the host's.
  void StartTls(const std::string &host);
  void Close();
  bool IsOpen() const { return handle_ >= 0; }
  bool IsEncrypted() const { return tls_ != nullptr; }
  /// The other side neither said anything that wasn't read yet nor hung up, as far as is known without waiting.
  bool IsQuiet();

  /// Without its line end. All of it must have come by `end`.
  std::string ReadLine(TClock::time_point end);
  void Write(std::string_view text);
  /// All pieces in as few packets as possible. Whatever happens: when it returns, everything was handed over;
  /// when it throws, the last byte was not. `written` is told how many bytes have left so far.
  void Write(std::span<const std::string_view> pieces, const std::function<void(size_t)> &written = {});

  /// For a connection, and for each pause of a server that takes what is written.
  std::chrono::seconds TimeOut{60};
  /// From any thread: ends the present wait and all later ones with ESocketError, until Resume.
  void Interrupt();
  void Resume();

private:
  struct TTls;
  void Wait(short events, TClock::time_point end);
  void WaitToWrite() { Wait(POLLOUT, TClock::now() + TimeOut); }
  size_t Read(char *buffer, size_t size, TClock::time_point end);
  void WritePlain(std::span<const std::string_view> pieces, const std::function<void(size_t)> &written);
  void WriteEncrypted(std::string_view text);
  [[noreturn]] void Fail(int systemError);

  int handle_ = -1;
  int wakeUp_;
  std::atomic<bool> interrupted_ = false;
  std::unique_ptr<TTls> tls_;
  std::string input_;
  size_t inputFrom_ = 0;
};
