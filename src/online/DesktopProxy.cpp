#include "online/DesktopProxy.h"
#include <algorithm>
#include <array>
#include <cstdlib>
#include <gio/gio.h>
#include <iterator>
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

std::string EnvironmentProxyFor(const std::string &url) {
  const std::string own = url.substr(0, url.find(':')) + "_proxy"; // "https_proxy"
  std::string
      capitals; // but for http: there it could come from a request's header, where a web server runs the program
  if (own != "http_proxy") std::ranges::transform(own, std::back_inserter(capitals), toupper);
  for (const std::string &name : {own, capitals, std::string("all_proxy"), std::string("ALL_PROXY")})
    if (const char *value = std::getenv(name.c_str()); value && *value) return value;
  return "";
}

std::optional<std::string> DesktopProxyScript() {
  constexpr const char *schema = "org.gnome.system.proxy"; // other desktops fill it too
  GSettingsSchemaSource *const source = g_settings_schema_source_get_default();
  const std::unique_ptr<GSettingsSchema, decltype(&g_settings_schema_unref)> known(
      source ? g_settings_schema_source_lookup(source, schema, true) : nullptr, g_settings_schema_unref);
  if (!known) return std::nullopt;
  const std::unique_ptr<GSettings, decltype(&g_object_unref)> settings(g_settings_new(schema), g_object_unref);
  const auto read = [&](const char *key) {
    const std::unique_ptr<gchar, decltype(&g_free)> text(g_settings_get_string(settings.get(), key), g_free);
    return std::string(text.get());
  };
  return read("mode") == "auto" ? std::optional(read("autoconfig-url")) : std::nullopt;
}
