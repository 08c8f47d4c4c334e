#include "composition/Hyperlink.h"
#include <gmock/gmock.h>

namespace {

TEST(Hyperlink, TypedAddressesAreFinished) {
  const std::pair<const char *, const char *> cases[] = {
      {" http:// ", ""},
      {"mailto:", ""},
      {"www.example.com", "http://www.example.com"},
      {"example.com:8080/a?b=1", "http://example.com:8080/a?b=1"},
      {"HTTPS://example.com/A", "https://example.com/A"},
      {"me@example.com", "mailto:me@example.com"},
      {"#top", "#top"},
      {"page.html", "page.html"},
      {"{Site}", "{Site}"},
      {"tel:+33.1.23", "tel:+33.1.23"},
      {"030 / 123 45-67", "tel:0301234567"},
      {"tel: +49 (0)30 1234567", "tel:+49301234567"},
      {"01.23.45.67.89", "tel:0123456789"},
      {"192.168.1.20", "http://192.168.1.20"},
  };
  for (const auto &[typed, finished] : cases) EXPECT_EQ(FinishedAddress(typed), finished) << typed;
}

TEST(Hyperlink, TheKindFollowsTheAddressAndTellsWhatCanBeTracked) {
  const TMessageContent content;
  THyperlinkEdit link(content, false, "");
  const auto kind = [&] { return LinkKinds()[link.Kind()].Prefix; };
  EXPECT_EQ(kind(), "http://");
  link.Unsubscribe(true);
  for (const auto &[typed, prefix, canTrack] :
       {std::tuple("mailto:a@e.org", "mailto:", true), {"gopher://e.org", "gopher://", false}, {"page", "", false}}) {
    link.Type(typed);
    EXPECT_EQ(kind(), prefix);
    EXPECT_EQ(link.Result().Tracked, canTrack) << typed;
    EXPECT_EQ(link.Result().Unsubscribes, canTrack) << typed;
  }
  link.Type("http://e.org");
  link.ChooseKind(KindOfLink("https://"));
  EXPECT_EQ(link.Typed(), "https://e.org");
  for (const char *local : {"file:///home/me/a.pdf", "C:\\a.pdf"}) {
    link.Type(local);
    EXPECT_TRUE(link.IsLocalFile()) << local;
  }
}

TEST(Hyperlink, AnAddressThatComesBackIsFollowed) {
  constexpr const char *address = "https://e.org/a";
  const std::string html = "<a href='" + std::string(address) + "'>a</a>";
  TMessageContent content;
  const auto isTracked = [&content] {
    THyperlinkEdit link(content, false, "");
    link.Type(address);
    return link.Result().Tracked;
  };
  content.SetSource(html);
  content.SetSource("<p>without it</p>");
  EXPECT_TRUE(isTracked());
  content.SetSource(html);
  content.Change([](TMessageRecords &message) { message.Links.RemoveTrackedLink(address); });
  EXPECT_FALSE(isTracked()) << "as somebody has said of the same link";
}

TEST(Hyperlink, OnlyOneLinkUnsubscribes) {
  TMessageContent content;
  content.SetSource("<a href='http://e.org/a'>a</a><a href='http://e.org/b'>b</a>");
  StoreHyperlink(content, {"http://e.org/a", true, true});
  THyperlinkEdit link(content, false, "http://e.org/b");
  EXPECT_FALSE(link.Unsubscribes());
  EXPECT_EQ(link.OtherUnsubscribeLink(), "");
  link.Unsubscribe(true);
  EXPECT_EQ(link.OtherUnsubscribeLink(), "http://e.org/a");
  StoreHyperlink(content, link.Result());
  EXPECT_EQ(content.Links.IsLinkForUSB()->Url, "http://e.org/b");
  EXPECT_FALSE(content.Links.Find("http://e.org/a")->Unsubscribe);
  EXPECT_TRUE(content.Links.Find("http://e.org/a")->Tracked);

  // Its own address may change without a question.
  THyperlinkEdit same(content, false, "http://e.org/b");
  EXPECT_TRUE(same.Unsubscribes());
  same.Type("http://e.org/c");
  EXPECT_TRUE(same.Result().Unsubscribes);
  EXPECT_EQ(same.OtherUnsubscribeLink(), "");
  same.Track(false);
  StoreHyperlink(content, same.Result());
  EXPECT_FALSE(same.Result().Unsubscribes);
}

TEST(Hyperlink, WithoutTrackingALinkIsFollowedOnWishOnly) {
  TMessageContent content;
  content.SetSource("<a href='http://e.org/a'>a</a>");
  content.Change([](TMessageRecords &message) { message.TrackingActive = false; });
  THyperlinkEdit link(content, false, "http://e.org/a");
  EXPECT_FALSE(link.Tracked());
  StoreHyperlink(content, link.Result());
  EXPECT_TRUE(content.Links.Find("http://e.org/a")->Tracked); // once the campaign is followed again
  link.Track(true);
  EXPECT_TRUE(link.Result().Tracked);
  EXPECT_FALSE(THyperlinkEdit(content, false, "").Tracked()) << "who has switched it off isn't asked again";

  EXPECT_FALSE(HintOfLink(content, "http://e.org/a", "").Tracked);
  content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  EXPECT_TRUE(HintOfLink(content, "http://e.org/a", "").Tracked);
  EXPECT_FALSE(HintOfLink(content, "#top", "").Tracked);
}

TEST(Hyperlink, OnlyTheChangedLinkUnsubscribesAmongThoseToOnePage) {
  const std::string shop = "http://shop.example/", own = shop + "#unsubscribe-link";
  for (const bool servicePage : {false, true}) {
    TMessageContent content;
    content.SetSource("<a href='" + shop + "'>buy</a><a href='" + shop + "'>no more</a>");
    THyperlinkEdit link(content, servicePage, shop);
    link.Unsubscribe(true);
    const THyperlink result = link.Result();
    EXPECT_EQ(result.Address, own);
    content.SetSource("<a href='" + shop + "'>buy</a><a href='" + own + "'>no more</a>");
    StoreHyperlink(content, result);
    EXPECT_FALSE(content.Links.Find(shop)->Unsubscribe);
    EXPECT_EQ(content.Links.IsLinkForUSB()->Url, own);
    EXPECT_THAT(KnownAddresses(content), testing::ElementsAre(shop));

    THyperlinkEdit back(content, servicePage, own);
    EXPECT_TRUE(back.Unsubscribes());
    back.Unsubscribe(false);
    EXPECT_EQ(back.Result().Address, shop);
  }
}

TEST(Hyperlink, TheServicesPageNeedsNoAddress) {
  TMessageContent content;
  THyperlinkEdit link(content, true, "");
  link.Unsubscribe(true);
  EXPECT_TRUE(link.ShowsServicePage());
  EXPECT_EQ(link.Result().Address, "http://YourUnsubscribeLink");
  EXPECT_TRUE(link.Result().Unsubscribes);
  link.Unsubscribe(false);
  EXPECT_EQ(link.Result().Address, "");
}

} // namespace
