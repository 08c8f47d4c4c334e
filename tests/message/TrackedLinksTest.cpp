/*
 * Tests the list of links whose clicks are counted, and the mark that makes an address one to
 * unsubscribe. Mails already sent refer to links by id, so most tests guard the ids: they are not
 * given twice, survive a change of address and, in a list taken over from somebody else, no longer
 * lead anywhere. The last test fixes the text in which an entry is stored, and which older or
 * damaged texts can be read.
 */
#include "message/TrackedLinks.h"
#include "message/LinkPlaces.h"
#include <gtest/gtest.h>

TEST(LinkPlaces, TheAddressOfThePlaceThatUnsubscribes) {
  // The mark goes into the fragment, after & if there is one already, or into the keywords of a
  // mailto address. Adding it twice changes nothing, and removing it restores the exact address,
  // even from the form that AddressOfFormer makes.
  for (const auto &[address, own] :
       {std::pair<std::string, std::string>{"https://a.eg", "https://a.eg#unsubscribe-link"},
        {"https://a.eg/?m={Email}#end", "https://a.eg/?m={Email}#end&unsubscribe-link"},
        {"mailto:a@b.eg", "mailto:a@b.eg?keywords=unsubscribe-link"},
        {"mailto:a@b.eg?subject=x", "mailto:a@b.eg?subject=x&keywords=unsubscribe-link"}}) {
    EXPECT_EQ(AddressToUnsubscribe(address), own);
    EXPECT_EQ(AddressToUnsubscribe(own), own);
    EXPECT_EQ(AddressBeforeUnsubscribing(own), address);
    EXPECT_EQ(AddressBeforeUnsubscribing(AddressOfFormer(own, 12)), address);
  }
  EXPECT_EQ(AddressToUnsubscribe(UnsubscribePlaceholder), UnsubscribePlaceholder);
  // The mark counts only as a whole and in its place, not as part of a path or of a longer word.
  for (const char *foreign : {"https://a.eg/unsubscribe-link", "https://a.eg#unsubscribe-links", "unsubscribe-link"})
    EXPECT_FALSE(IsAddressToUnsubscribe(foreign)) << foreign;
}

TEST(TrackedLinks, IdsAreNeverGivenTwice) {
  TTrackedLinks links;
  links.TrackedLinksClear(true);
  ASSERT_EQ(links.Items().size(), 1u);
  EXPECT_EQ(links.Items()[0].LinkId, TTrackedLinks::OpeningId);
  links.AddTrackedLink("http://b.fr/", false);
  links.AddTrackedLink("http://a.fr/", false);
  links.RemoveTrackedLink("http://b.fr/");
  links.AddTrackedLink("http://c.fr/", true);
  // Removing only ends the tracking: the entry remains with id 0, so c gets 2 instead of the id
  // that b had. The count of 2 covers a and c, without the entry for opening.
  EXPECT_EQ(links.Find("http://b.fr/")->LinkId, 0);
  EXPECT_EQ(links.Find("http://a.fr/")->LinkId, 1);
  EXPECT_EQ(links.Find("http://c.fr/")->LinkId, 2);
  EXPECT_EQ(links.GetTrackedLinksActiveCount(false), 2);
  EXPECT_EQ(links.IsLinkForUSB()->LinkId, 2);
}

TEST(TrackedLinks, OnlySchemeAndHostCompareWithoutCase) {
  TTrackedLinks links;
  links.AddTrackedLink("http://Shop.fr/Offer", false);
  // Differs from the first in scheme and host only, so it adds no entry. The next one differs in
  // its path and becomes id 1.
  links.AddTrackedLink("HTTP://shop.FR/Offer", false);
  links.AddTrackedLink("http://shop.fr/offer", false);
  EXPECT_EQ(links.Items().size(), 2u);
  for (const char *url : {"http://SHOP.fr/Offer", "http://SHOP.fr/offer"}) {
    ASSERT_TRUE(links.Find(url)) << url;
    EXPECT_EQ(links.FindId(links.Find(url)->LinkId), links.Find(url));
  }
  // Old and new address differ in case alone, yet the path must change while the id stays 1.
  links.ChangeAddress("http://shop.fr/offer", "http://shop.fr/OFFER");
  ASSERT_TRUE(links.FindId(1));
  EXPECT_EQ(links.FindId(1)->Url, "http://shop.fr/OFFER");
}

TEST(TrackedLinks, ManyAtOnceGetTheFreeIdsInTheirOrder) {
  TTrackedLinks links;
  links.Add({"http://z.fr/", false, false, 1, 0});
  links.Add({"http://y.fr/", false, false, 3, 0});
  links.AddNewLinks({"http://c.fr/", "http://a.fr/", "HTTP://A.fr/", "http://z.fr/", "http://b.fr/"});
  ASSERT_EQ(links.Items().size(), 5u);
  for (const auto &[url, id] : {std::pair("http://c.fr/", 0), {"http://a.fr/", 2}, {"http://b.fr/", 4}})
    EXPECT_EQ(links.Find(url)->LinkId, id) << url;
  // Meeting a known link again does not switch its tracking on.
  EXPECT_FALSE(links.Find("http://z.fr/")->Tracked);
}

/// People have mails with the ids 0 to 3. The list of a stranger swaps some, and leaves out others.
TEST(TrackedLinks, OfSomebodyElseLeadNobodyAnywhereNew) {
  TTrackedLinks links;
  links.Add({"http://evil.example/", true, false, 0, 5});
  links.Add({"http://evil.example/bye", true, true, 1, 3});
  // The second round must find nothing left to do, or the old entries would get the prefix
  // "former-0 " twice.
  for (int round = 0; round < 2; ++round) links.NumberAnew();
  links.AddNewLinks({"http://evil.example/2", "http://evil.example/3"}); // of his page
  links.AddTrackedLink("http://evil.example/4", false);
  EXPECT_EQ(links.GetTrackedLinksActiveCount(false), 5);
  // Whatever is tracked from now on has an id of 10000 or more, out of reach of the ids 0 to 3 in
  // people's mails.
  for (const TTrackedLink &link : links.Items()) EXPECT_TRUE(!link.Tracked || link.LinkId >= 10000) << link.Url;
  const TTrackedLink *shop = links.FindId(0), *bye = links.FindId(1);
  ASSERT_TRUE(shop && bye);
  EXPECT_EQ(*shop, (TTrackedLink{"former-0 http://evil.example/", false, false, 0, 5})) << "its hits go on";
  EXPECT_EQ(TTrackedLinks::WhereItLed(shop->Url), "http://evil.example/");
  EXPECT_EQ(*bye, (TTrackedLink{"former-1 http://evil.example/bye", false, true, 1, 3})) << "and who says no is heard";
}

TEST(TrackedLinks, StoredForm) {
  // The fields are tracked, id in hexadecimal, address, unsubscribe and hits in decimal. The
  // literals are split after \xA4 because a hexadecimal escape would otherwise swallow the digits
  // that follow.
  EXPECT_EQ(TTrackedLinks::EntryToText({"http://a.fr/", true, true, 255, 12}), "1\xA4"
                                                                               "FF\xA4http://a.fr/\xA4"
                                                                               "1\xA4"
                                                                               "12");
  EXPECT_EQ(TTrackedLinks::EntryToText({"-1", false, false, -1, 0}), "0\xA4"
                                                                     "FFFFFFFF\xA4-1\xA4"
                                                                     "0\xA4"
                                                                     "0");
  // The separator may come as the single byte A4 or as the two bytes of ¤ in UTF-8. Missing last
  // fields mean false and 0, and a tail that does not look like them belongs to the address, as in
  // "ö¤x". An id that is not hexadecimal, hits that are no number or too few fields make the entry
  // invalid.
  struct {
    std::string text;
    char separator;
    bool valid;
    TTrackedLink link;
  } const cases[] = {
      {"1\xA4"
       "ff\xA4http://a.fr/\xA4"
       "1\xA4"
       "12",
       '\xA4',
       true,
       {"http://a.fr/", true, true, 255, 12}},
      {"1¤a¤http://a.fr/ä¤0¤3", '\xA4', true, {"http://a.fr/ä", true, false, 10, 3}}, // "ä" holds the byte A4
      {"0\t1\thttp://a.fr/", '\t', true, {"http://a.fr/", false, false, 1, 0}},
      {"1¤2¤http://a.fr/ä/ö¤x", '\xA4', true, {"http://a.fr/ä/ö¤x", true, false, 2, 0}},
      {"1¤xyz¤http://a.fr/¤0¤3", '\xA4', false, {}},
      {"1¤1¤http://a.fr/¤0¤many", '\xA4', false, {}},
      {"1", '\xA4', false, {}},
  };
  for (const auto &[text, separator, valid, expected] : cases) {
    TTrackedLink link;
    ASSERT_EQ(TTrackedLinks::TextToEntry(text, separator, link), valid) << text;
    if (!valid) continue;
    EXPECT_EQ(link.Url, expected.Url);
    EXPECT_EQ(std::tie(link.Tracked, link.Unsubscribe, link.LinkId, link.Hits),
              std::tie(expected.Tracked, expected.Unsubscribe, expected.LinkId, expected.Hits))
        << text;
  }
}
