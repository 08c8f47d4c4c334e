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

/// Its machine is known, and nobody answers on this port.
class EPortError : public ESocketError {
public:
  using ESocketError::ESocketError;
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
  /// Encrypts the connection from here on. Unless `anyCertificate`, its certificate must be the host's.
  void StartTls(const std::string &host, bool anyCertificate = false);
  void Close();
  bool IsOpen() const { return handle_ >= 0; }
  bool IsEncrypted() const { return tls_ != nullptr; }
  /// The other side neither said anything that wasn't read yet nor hung up, as far as is known without waiting.
  bool IsQuiet();
  /// The other side is this machine, or has an address that only a private network gives.
  bool IsPeerLocal() const { return Peer() == TPeer::ThisMachine; }
  bool IsPeerPrivate() const { return Peer() != TPeer::Public; }
  /// This side's address as mail servers want it in a greeting: "[192.168.1.5]", "[IPv6:fd00::1]".
  std::string AddressLiteral() const;

  /// Without its line end. All of it must have come by `end`.
  std::string ReadLine(TClock::time_point end);
  void Write(std::string_view text);
  /// `before` is called when nothing but the system's call is left to do. It must not throw.
  void Write(std::string_view text, const std::function<void()> &before);
  /// All pieces in as few packets as possible. Whatever happens: when it returns, everything was handed over;
  /// when it throws, the last byte was not. `written` is told how many bytes have left so far.
  void Write(std::span<const std::string_view> pieces, const std::function<void(size_t)> &written = {});

  /// The other side speaks, or hangs up, within this time.
  bool HearsWithin(std::chrono::milliseconds time) { return IsReadable(time); }
  /// Returns when the other machine has taken all that was written and then neither spoke nor hung up for `quiet`.
  /// Speaking ends the wait early; hanging up throws.
  void WaitUntilTaken(std::chrono::milliseconds quiet);
  /// The connection has failed before all that was written had left this machine. The rest never will.
  bool HasLostEnd() const { return lostEnd_; }
  /// Interrupt ends it like any other wait.
  void Pause(std::chrono::milliseconds time);

  /// For a connection, and for each pause of a server that takes what is written.
  std::chrono::seconds TimeOut{60};
  /// From any thread: ends the present wait and all later ones with ESocketError, until Resume.
  void Interrupt();
  void Resume();

private:
  struct TTls;
  enum class TPeer { ThisMachine, PrivateNetwork, Public };
  TPeer Peer() const;
  bool IsReadable(std::chrono::milliseconds patience);
  void AskForMore() const;
  void AbandonRest();
  void WaitFor(int handle, short events, TClock::time_point end);
  void Wait(short events, TClock::time_point end) { WaitFor(handle_, events, end); }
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
  bool lostEnd_ = false;
  bool hasConnected_ = false; // once, since it was made
};
