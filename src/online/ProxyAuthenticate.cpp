#include "online/ProxyAuthenticate.h"
#include "online/DesktopProxy.h"
#include "shared/Ciphers.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include <cstdlib>
#include <mutex>

namespace {
constexpr std::string_view proxySection = "ProxyAuthenticate";

std::mutex acceptedMutex;
TCredentials acceptedLogin;

std::string EnvironmentText(const char *lower, const char *upper = "") {
  const char *value = std::getenv(lower);
  if (!value && *upper) value = std::getenv(upper);
  return value ? Trim(value) : "";
}
} // namespace

TProxyAuthenticate TProxyAuthenticate::InitProxyAuthenticate(const std::string &applicationData) {
  const TIni options = TOptionsFile(applicationData).Read();
  TProxyAuthenticate proxy;
  proxy.Active = options.ReadBool(proxySection, "Active");
  proxy.Login = options.ReadString(proxySection, "Login");
  proxy.Server = options.ReadString(proxySection, "Server");
  proxy.Password = DecodeBlowfish(options.ReadString(proxySection, "Password"));
  return proxy;
}

void TProxyAuthenticate::MemProxyAuthenticate(const std::string &applicationData) const {
  Accept({});
  TOptionsFile(applicationData).Change([this](TIni &options) {
    options.WriteBool(proxySection, "Active", Active);
    options.WriteString(proxySection, "Login", Login);
    options.WriteString(proxySection, "Password", EncodeBlowfish(Password));
    options.WriteString(proxySection, "Server", GetDefaultProxyServer().Proxy);
  });
}

TCredentials TProxyAuthenticate::Authenticate() const {
  const std::lock_guard lock(acceptedMutex);
  if (!acceptedLogin.userName.empty()) return acceptedLogin;
  return Active ? TCredentials{Login, Password, Server, true} : TCredentials();
}

void TProxyAuthenticate::Accept(const TCredentials &login) {
  const std::lock_guard lock(acceptedMutex);
  acceptedLogin = login;
}

TSystemProxy GetDefaultProxyServer() {
  TSystemProxy proxy;
  // In capitals it could come from a request's header where the program runs below a web server.
  proxy.List = EnvironmentText("http_proxy");
  if (proxy.List.empty()) proxy.List = EnvironmentText("all_proxy", "ALL_PROXY");
  proxy.Bypass = EnvironmentText("no_proxy", "NO_PROXY");
  if (const auto script = proxy.List.empty() ? DesktopProxyScript() : std::nullopt) {
    proxy.Kind |= script->empty() ? TSystemProxy::FoundScript : TSystemProxy::Script;
    proxy.ScriptUrl = *script;
    return proxy;
  }
  if (proxy.List.empty()) proxy.List = DesktopProxyFor("http://example.com/").value_or("");
  if (proxy.List.empty()) return proxy;
  proxy.Kind |= TSystemProxy::ThroughProxy;
  proxy.Port = ExtractHostAndPort(proxy.List, proxy.Proxy);
  return proxy;
}

int ExtractHostAndPort(std::string_view text, std::string &host) {
  const bool hasScheme = text.find("://") != std::string_view::npos;
  const TUrlParts parts = ParseURL(hasScheme ? std::string(text) : "http://" + std::string(text));
  host = parts.Host;
  return static_cast<int>(converttoint(parts.Port));
}
