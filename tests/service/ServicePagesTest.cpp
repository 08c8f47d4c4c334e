// The service's own pages and the latest version, as the programs see them.
#include "base/Files.h"
#include "online/HttpClient.h"
#include "peers/ServiceClient.h"
#include "shared/Version.h"
#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

/// As somebody who isn't one of the programs.
std::string Visit(const TServicePeer &service, const std::string &path, int &status) {
  // The request carries no secret, so the service has to treat it like any browser. The status
  // goes out through the reference and the content is the result.
  TRequestHttpParams request;
  request.SetAddress(ParseURL(service.ProgramsUrl() + path));
  status = RequestHttp(request);
  return request.Content;
}

} // namespace

TEST(ServicePages, ExplainInTheVisitorsLanguage) {
  const TServicePeer service;
  int status = 0;
  EXPECT_THAT(Visit(service, "/pages/tracking?lng=de", status), HasSubstr("ohne Tracking senden"));
  EXPECT_EQ(status, 200);
  for (const char *page : {"/account?lng=de", "/account/domain?lng=de", "/pages/routing-offer?lng=de"}) {
    Visit(service, page, status);
    EXPECT_EQ(status, 200) << page;
  }
  EXPECT_THAT(Visit(service, "/pages/news?from=program&lng=us", status), HasSubstr("SlideBlock"));
  Visit(service, "/pages/news?from=program&published=3.0", status);
  EXPECT_EQ(status, 404) << "nobody is bothered with a page without news";
  // The service is already running, so a page put into its data folder has to show without a
  // restart.
  WriteFile(service.Data() + "News.html", "<h1>New colours</h1>");
  EXPECT_EQ(Visit(service, "/pages/news?published=3.0", status), "<h1>New colours</h1>");
  Visit(service, "/pages/routing", status);
  EXPECT_EQ(status, 404) << "there is nothing to offer, so the program shows nothing";
}

TEST(ServicePages, TellTheLatestVersionAndHandItOut) {
  const TServicePeer service;
  int status = 0;
  // The dot at the end asks for a further part of the number. Without it, version=3.1 would also
  // be found in version=3.10.
  EXPECT_THAT(Ask(service, "/qv/update"), HasSubstr("version=" + ProductVersion() + "."));
  ForcePath(service.Data() + "Updates/");
  // This file takes the place of the built-in answer and is handed out unchanged, line end
  // included.
  WriteFile(service.Data() + "Updates/latest.ini", "version=9.0.0.0\r\n");
  WriteFile(service.Data() + "Updates/new.deb", std::string(200000, 'x'));
  EXPECT_EQ(Ask(service, "/qv/update"), "version=9.0.0.0\r\n");
  EXPECT_EQ(Visit(service, "/qv/updates/new.deb", status).size(), 200000u);
  // %2f is an encoded slash, so the path means ../secret, outside the Updates folder. It is
  // refused with 403, whether or not such a file exists.
  Visit(service, "/qv/updates/..%2fsecret", status);
  EXPECT_EQ(status, 403);
}
