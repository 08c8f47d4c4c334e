// The address that the company's programs reach: each connection has a thread. Requests are bounded in size and time.
#pragma once
#include "service/Faults.h"
#include "service/ServiceSettings.h"
#include <httplib.h>
#include <string>
#include <thread>

class TSocketServer : public httplib::Server {
public:
  /// To be followed by listen_after_bind. The library's own sockets share their port with other programs.
  void Take(int socket) { svr_sock_ = socket; }
};

class TWebServer {
public:
  /// `faults`: none outside of tests.
  TWebServer(size_t largestBody, TFaults *faults);
  ~TWebServer() { Stop(); }

  /// Answers requests of this method ("GET" or "POST") and path.
  void Route(const std::string &method, const std::string &path, httplib::Server::Handler handler);
  /// Begins to listen and gives the port. Throws ETovarelle when it can't.
  int Start(TListenAddress address);
  void Stop();

  TSocketServer Server;

private:
  TFaults *faults_;
  std::thread thread_;
};
