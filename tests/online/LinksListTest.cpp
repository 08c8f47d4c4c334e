#include "online/LinksList.h"
#include <gmock/gmock.h>

TEST(LinksList, NamesWhatTheServiceFollows) {
  TMessageSnapshot campaign;
  EXPECT_EQ(CalcLinksStream(campaign), "");
  campaign.Columns = {{"Town", ContentKind::None}};
  campaign.Tracking.CampaignId = "c1";
  campaign.Tracking.wwwRoot = "http://h/usb/";
  campaign.Tracking.UsbTheme = 3;
  campaign.Links.AddTrackedLink("-1", false);
  campaign.Links.AddTrackedLink("http://a/?t={Town}&amp;x={other}#top", false);
  campaign.Links.AddTrackedLink("ftp://a/b", false);
  campaign.Links.AddTrackedLink("http://bye/", true);
  const auto id = [&](const char *url) { return std::to_string(campaign.Links.Find(url)->LinkId); };
  const std::string first = "c1\t" + id("http://a/?t={Town}&amp;x={other}#top") + "\thttp://a/?t={Town}&x=%7Bother%7D";
  const std::string file = "c1\t" + id("ftp://a/b") + "\tftp://a/b\r\n";
  const std::string last = "c1\t" + id("http://bye/") + "\t";
  EXPECT_EQ(CalcLinksStream(campaign), "UpdateLinksDatabase\r\n" + file + first + "#top\r\n" + last +
                                           "http://bye/\r\n" + "c1\t" + id("http://bye/") + "\r\n")
      << "the service knows which of them unsubscribes";
  campaign.Tracking.UsbKind = UnsubscribeKind::Service;
  EXPECT_EQ(CalcLinksStream(campaign, GetGoogleAnalyticsURLSuffix("news", "e mail", "May")),
            "UpdateLinksDatabase\r\n" + file + first + "&utm_source=news&utm_medium=e+mail&utm_campaign=May#top\r\n" +
                last + "http://h/usb/3/usb.htm?p=cf&mel={email}&adm={admin}&l={language}\r\n");
  campaign.Tracking.UsbAdmin = "shop+news@x.example";
  EXPECT_THAT(CalcLinksStream(campaign),
              testing::EndsWith("?p=cf&adm=shop%2Bnews%40x.example&mel={email}&adm={admin}&l={language}\r\n"));
}
