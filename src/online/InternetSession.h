// What web requests of one purpose have in common: how they reach the network, how they name themselves, and
// connections that a later request to the same scheme, host and port takes over.
#pragma once
#include <memory>
#include <string>

class TOpenConnections;

enum class InternetAccess { Direct, Preconfig, Proxy }; // Preconfig: as the system says

class TInternetSession {
public:
  InternetAccess Access = InternetAccess::Preconfig;
  std::string Proxy;       // "host:port", for InternetAccess::Proxy
  std::string ByPassProxy; // hosts that need no proxy, between ","
  std::string Agent = "Mozilla/4.0 (compatible)";
  int Timeout = 30000; // milliseconds to connect, and in which nothing moves

  const std::shared_ptr<TOpenConnections> &Connections() const { return connections_; }
  TInternetSession();

private:
  std::shared_ptr<TOpenConnections> connections_;
};
