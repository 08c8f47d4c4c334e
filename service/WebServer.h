// One address that the service listens on. Requests are bounded in size and in time.
#pragma once
#include "service/Faults.h"
#include "service/ServiceSettings.h"
#include <httplib.h>
#include <string>
#include <thread>

/// The library lets five connections wait to be accepted; a mailing brings hundreds at once.
class TPatientServer : public httplib::Server {
public:
  void LetMoreWait();
};

class TWebServer {
public:
  /// `faults`: none outside of tests.
  TWebServer(size_t largestBody, TFaults *faults);
  ~TWebServer() { Stop(); }

  /// Answers requests of this method ("GET" or "POST") and path.
  void Route(const std::string &method, const std::string &path, httplib::Server::Handler handler);
  /// Begins to listen and gives the port. Throws ETovarelle when the address is taken.
  int Start(const TListenAddress &address);
  void Stop();

  TPatientServer Server;

private:
  TFaults *faults_;
  std::thread thread_;
};
