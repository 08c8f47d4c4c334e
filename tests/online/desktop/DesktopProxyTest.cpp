#include "base/Files.h"
#include "base/Paths.h"
#include "online/HttpClient.h"
#include "online/ProxyAuthenticate.h"
#include "peers/RawServer.h"
#include <cstdlib>
#include <gio/gio.h> // before Qt, whose keywords it uses as names
#include <gmock/gmock.h>

using namespace testing;

TEST(DesktopProxy, RequestsGoWhereTheDesktopSays) {
  TRawServer proxy(TRawServer::Ok("through the proxy")), near(TRawServer::Ok("directly"));
  const std::string settings = AddEndSlash(std::getenv("XDG_CONFIG_HOME")) + "glib-2.0/settings/";
  ForcePath(settings);
  WriteFile(settings + "keyfile", "[system/proxy]\nmode='manual'\nignore-hosts=['127.0.0.0/8']\n"
                                  "[system/proxy/http]\nhost='127.0.0.1'\nport=" +
                                      std::to_string(proxy.Port()) + "\n");
  const std::pair<std::string, std::string> cases[] = {{"http://far.example.com/page", "through the proxy"},
                                                       {near.Address(), "directly"}};
  for (const auto &[url, content] : cases) {
    TRequestHttpParams params;
    params.SetAddress(ParseURL(url));
    EXPECT_EQ(RequestHttp(params), 200) << url;
    EXPECT_EQ(params.Content, content);
  }
  EXPECT_THAT(proxy.Requests(), ElementsAre(StartsWith("GET http://far.example.com")));
  EXPECT_EQ(GetDefaultProxyServer().Port, proxy.Port());

  GSettings *const desktop = g_settings_new("org.gnome.system.proxy");
  g_settings_set_string(desktop, "autoconfig-url", "http://far.example.com/proxy.pac");
  g_settings_set_string(desktop, "mode", "auto");
  const TSystemProxy script = GetDefaultProxyServer();
  g_object_unref(desktop);
  EXPECT_EQ(script.ScriptUrl, "http://far.example.com/proxy.pac");
  EXPECT_EQ(script.Kind, TSystemProxy::Direct | TSystemProxy::Script);
}
