// The login that a proxy asks for, one for all requests of the program, and what the desktop says about proxies.
// "Options.Ini" [ProxyAuthenticate] keeps it: Active, Login, Password (enciphered), Server.
#pragma once
#include "shared/Ask.h"
#include "shared/Services.h"
#include <string>
#include <string_view>

struct TProxyAuthenticate {
  bool Active = false;
  std::string Login = {}, Password = {}; // in clear, so in memory only
  std::string Server = {};               // the proxy that was in use when it was stored; empty: any

  /// Read anew for each request, since the options dialog may have changed it.
  static TProxyAuthenticate InitProxyAuthenticate(const std::string &applicationData);
  /// Only the options dialog stores a login; it then holds instead of one that was accepted.
  void MemProxyAuthenticate(const std::string &applicationData) const;
  /// What requests send: the accepted login, else the stored one while it is active. Also the answer to a web view whose
  /// proxy asks.
  TCredentials Authenticate() const;

  /// The proxy took a login that a person gave: it holds for all requests until the program ends. From any thread.
  static void Accept(const TCredentials &login);
};

/// The proxy that the system names for web requests.
struct TSystemProxy {
  enum : int {
    Direct = 1,
    ThroughProxy = 2,
    Script = 4,
    FoundScript = 8
  }; // FoundScript: the network tells its address
  int Kind = Direct;
  std::string Proxy; // host
  int Port = 0;
  std::string List, Bypass; // as the system writes them
  std::string ScriptUrl;
};
/// From the environment (http_proxy, all_proxy, no_proxy) or the desktop's settings. Requests follow the same.
TSystemProxy GetDefaultProxyServer();

/// The host and port of "http://proxy:3128/" or "proxy:3128"; without a port 80, or 443 for https.
int ExtractHostAndPort(std::string_view text, std::string &host);
