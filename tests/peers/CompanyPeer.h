// The online service as a company runs it: behind nginx with https, set up by the examples of service/README.md as they
// stand, but for ports and names.
#pragma once
#include "peers/Peers.h"
#include <string_view>

/// The example of the README whose code is marked with this language.
std::string ReadmeExample(std::string_view language);

class TCompanyPeer {
public:
  /// `settings`: more lines for [Service].
  explicit TCompanyPeer(const std::string &settings = "");
  TServicePeer Service;

  /// "https://localhost:1234/mail"
  std::string RecipientsUrl() const { return url_ + "/mail"; }
  int Port() const { return port_; }
  int PlainPort() const { return plainPort_; } // the same without https
  std::string Certificate() const { return folder_ / "cert.pem"; }
  const TChildProcess &Nginx() const { return *nginx_; }

private:
  TCompanyPeer(const std::string &settings, int port, int programsPort);
  int port_, plainPort_ = FreePort();
  std::string url_;
  TTemporaryFolder folder_;
  std::unique_ptr<TChildProcess> nginx_;
};
