// The address that the company's programs reach. A connection gets a thread when the head of its request is there (see
// WaitingRoom.h); programs that know the secret have threads of their own, so that no stranger can hold them up.
// Requests are bounded in size and time.
//
// A route answers only who knows the secret of this service (see shared/ServiceSecret.h); the bodies of others aren't
// even read. What people open in their browser is open to everybody, so it tells and changes nothing that isn't named by
// something that can't be guessed (NewSecretName).
#pragma once
#include "service/Faults.h"
#include "service/ServiceSettings.h"
#include "service/WaitingRoom.h"
#include <atomic>
#include <cstdint>
#include <httplib.h>
#include <memory>
#include <mutex>
#include <regex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

enum class RouteFor : uint8_t { Programs, Everybody };

/// Takes as long for a wrong text as for the right one.
bool IsSecret(std::string_view text, std::string_view secret);

class TWebServer {
public:
  /// `faults`: none outside of tests.
  TWebServer(std::string secret, size_t largestBody, TFaults *faults);
  ~TWebServer() { Stop(); }

  /// Answers requests of this method ("GET" or "POST") and path, which is a regular expression.
  void Route(const std::string &method, const std::string &path, httplib::Server::Handler handler,
             RouteFor whom = RouteFor::Programs);
  /// Answers a post whose body may be larger than the memory, for programs only.
  void Upload(const std::string &path, httplib::Server::HandlerWithContentReader handler);
  /// Begins to listen and gives the port. Throws ETovarelle when it can't.
  int Start(TListenAddress address);
  /// Requests that are there get their answers. Nobody waits for the rest of an upload: its program tries again.
  void Stop();

private:
  /// The library's server without its connections: its sockets share their port with other programs, and wait for ever.
  class TServer : public httplib::Server {
  public:
    explicit TServer(TWebServer &owner) : owner_(owner) {}
    /// It sends long answers only as long as it has one.
    void SetSocket(int socket) { svr_sock_ = socket; }
    /// Answers what comes on the connection and closes it. Who doesn't know the secret may ask once.
    void Serve(int socket, std::string begun, bool isProgram);

  private:
    TWebServer &owner_;
  };
  void Receive(int socket, std::string begun);
  bool KnowsSecret(const httplib::Request &request) const;
  bool MayAsk(const httplib::Request &request) const;
  bool IsTooLarge(const httplib::Request &request) const;

  const std::string secret_;
  const size_t largestBody_;
  std::vector<std::regex> open_;     // paths for everybody
  std::vector<std::string> uploads_; // paths
  TFaults *faults_;
  TServer server_{*this};
  std::unique_ptr<TWaitingRoom> waiting_;
  std::unique_ptr<httplib::ThreadPool> programs_, strangers_;
  std::atomic<int> strangersThere_ = 0;
  std::mutex servedMutex_;
  std::set<int> served_; // sockets
};
