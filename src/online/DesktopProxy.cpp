#include "online/DesktopProxy.h"
#include <algorithm>
#include <array>
#include <cstdlib>
#include <gio/gio.h>
#include <memory>

std::optional<std::string> DesktopProxyFor(const std::string &url, const std::stop_token &stop) {
  constexpr std::array variables = {"http_proxy", "https_proxy", "HTTPS_PROXY", "ftp_proxy", "all_proxy", "ALL_PROXY"};
  if (std::ranges::any_of(variables, [](const char *name) { return std::getenv(name) != nullptr; }))
    return std::nullopt;

  const std::unique_ptr<GCancellable, decltype(&g_object_unref)> cancellable(g_cancellable_new(), g_object_unref);
  const std::stop_callback cancel(stop, [&] { g_cancellable_cancel(cancellable.get()); });
  const std::unique_ptr<gchar *, decltype(&g_strfreev)> proxies(
      g_proxy_resolver_lookup(g_proxy_resolver_get_default(), url.c_str(), cancellable.get(), nullptr), g_strfreev);
  if (!proxies || !*proxies || std::string(*proxies) == "direct://") return std::nullopt;
  return *proxies;
}
