/*
 * Tests the two steps by which a link becomes a tracked address. GetTRKURL first puts a marked
 * text into the mail that is the same for all recipients, and GetTRKURLFinal later turns it into
 * the address for one recipient, whole or in parts. The form depends on the way of sending and the
 * kind of unsubscribing, so the tables combine both. GetBuildUSBLink gives the marked text for the
 * header to unsubscribe.
 */
#include "message/TrackingUrls.h"
#include <gtest/gtest.h>

namespace {

TMessageSnapshot Campaign(SendMode mode, UnsubscribeKind kind) {
  TMessageSnapshot campaign;
  campaign.Mode = mode;
  campaign.Columns = {{"Email", ContentKind::Email}, {"Nom", ContentKind::LastName}, {"Ville", ContentKind::City}};
  auto &tracking = campaign.Tracking;
  tracking.Active = true;
  tracking.CampaignId = "CID";
  tracking.HitUrl = "http://hit/?";
  tracking.UsbUrl = "http://usb/?";
  tracking.wwwRoot = "http://www/";
  tracking.UsbKind = kind;
  tracking.UsbTheme = 4;
  tracking.UsbAdmin = "adm@x.fr";
  // As the first link added it gets id 0, which is the 0 in the header's text below. The true
  // makes it the link to unsubscribe.
  campaign.Links.AddTrackedLink("http://a.fr/bye", true);
  return campaign;
}

} // namespace

TEST(TrackingUrls, MarkedAndFinalForms) {
  using Kind = UnsubscribeKind;
  // The marked text holds campaign and link id, then the columns used in the address; {$date} is
  // no column and is left out. When sending directly, what differs by recipient comes as a part of
  // its own. With routing it is already within the address, the part for the recipient is empty,
  // and {$calclng} stands where the language would be.
  struct {
    SendMode mode;
    Kind kind;
    bool unsubscribe;
    const char *url, *marked, *address, *rest, *recipient;
  } const cases[] = {
      {SendMode::Direct, Kind::Own, false, "http://a.fr/", "CID&amp;7", "http://hit/?3&amp;CID&amp;7", "",
       "&amp;m%2Fd"},
      {SendMode::Direct, Kind::Own, true, "http://a.fr/", "CID&amp;7", "http://hit/?3&amp;CID&amp;7", "", "&amp;m%2Fd"},
      {SendMode::Direct, Kind::None, true, "http://a.fr/", "CID&amp;7", "http://hit/?3&amp;CID&amp;7", "",
       "&amp;m%2Fd"},
      {SendMode::Direct, Kind::Own, false, "http://a.fr/?n={Nom}&v={Ville}&d={$date}",
       "CID&amp;7¤PARAMS¤&amp;{Nom}&amp;{Ville}", "http://hit/?3&amp;CID&amp;7", "",
       "&amp;m%2Fd&amp;{Nom}&amp;{Ville}"},
      {SendMode::Direct, Kind::Service, true, "http://a.fr/?n={Nom}", "¤USB1-¤CID&amp;7", "http://hit/?3&amp;CID&amp;7",
       "&amp;adm@x.fr&amp;de", "&amp;m%2Fd&amp;b@x.fr"},
      {SendMode::Direct, Kind::ServiceConfirmed, true, "http://a.fr/", "¤USB2-¤CID&amp;7",
       "http://usb/?2&amp;CID&amp;7&amp;4&amp;adm@x.fr&amp;de", "", "&amp;m%2Fd&amp;b@x.fr"},
      {SendMode::Routing, Kind::Own, false, "http://a.fr/?n={Nom}", "CID&amp;7¤PARAMS¤&amp;{Nom}",
       "http://hit/?3&amp;CID&amp;7&amp;m%2Fd&amp;{Nom}", "", ""},
      {SendMode::Routing, Kind::Own, true, "http://a.fr/", "CID&amp;7", "http://hit/?3&amp;CID&amp;7&amp;m%2Fd", "",
       ""},
      {SendMode::Routing, Kind::None, true, "http://a.fr/", "CID&amp;7", "http://hit/?3&amp;CID&amp;7&amp;m%2Fd", "",
       ""},
      {SendMode::Routing, Kind::Service, true, "http://a.fr/", "¤USB1-¤CID&amp;7",
       "http://hit/?3&amp;CID&amp;7&amp;m%2Fd&amp;b@x.fr", "&amp;adm@x.fr&amp;{$calclng}", ""},
      {SendMode::Routing, Kind::ServiceConfirmed, true, "http://a.fr/", "¤USB2-¤CID&amp;7",
       "http://usb/?2&amp;CID&amp;7&amp;4&amp;adm@x.fr&amp;{$calclng}&amp;m%2Fd&amp;b@x.fr", "", ""},
  };
  for (const auto &[mode, kind, unsubscribe, url, marked, address, rest, recipient] : cases) {
    const auto campaign = Campaign(mode, kind);
    EXPECT_EQ(GetTRKURL(campaign, url, 7, false, unsubscribe), marked);
    EXPECT_EQ(GetTRKURL(campaign, url, 7, true, unsubscribe), "¤TRK¤" + std::string(marked) + "¤/TRK¤");
    // The final step sees only the marked text, not the url, so all it needs must be in there or
    // in the campaign. The slash in "m/d" has to come out as %2F.
    const auto part = [&](AddressPart part) { return GetTRKURLFinal(campaign, marked, "b@x.fr", "m/d", "de", part); };
    EXPECT_EQ(part(AddressPart::Address), address);
    EXPECT_EQ(part(AddressPart::Language), rest);
    EXPECT_EQ(part(AddressPart::Recipient), recipient);
    EXPECT_EQ(part(AddressPart::Whole), std::string(address) + recipient + rest);
  }
}

TEST(TrackingUrls, TheRelayGetsTheAddressItself) {
  using Kind = UnsubscribeKind;
  // Base64 of the kind of hit, the digest and the marked text, joined by TABs.
  const char *plain = "http://hit/?MwltL2QJQ0lECTcJaHR0cDovL2EuZnIv";
  // Here the marked text has TABs instead of &amp; and carries the address itself, or ¤LNK¤ if a
  // service handles the unsubscribing. The 4 in ¤USB1-4¤ is UsbTheme. Base64 may contain / and =,
  // which appear as %2F and %3D in the query.
  struct {
    Kind kind;
    const char *marked, *address;
  } const cases[] = {
      {Kind::Own, "CID\t7\thttp://a.fr/", plain},
      {Kind::Service, "¤USB1-4¤CID\t7\t¤LNK¤",
       "http://hit/?MwltL2QJQ0lECTcJaHR0cDovL3d3dy80L3VzYi5odG0%2FbD1mciZwPWNmJm1lbD1iQHguZnImYWRtPWFkbUB4LmZy"},
      {Kind::ServiceConfirmed, "¤USB2-4¤CID\t7\t¤LNK¤",
       "http://usb/"
       "?MglodHRwOi8vd3d3LzQvdXNiLmh0bT9sPWZyJnA9dmwmbWVsPWJAeC5mciZhZG09YWRtQHguZnImbG5rPWh0dHA6Ly9oaXQvP6RLpDMJbS9kCU"
       "NJR"
       "Ak3CWh0dHA6Ly93d3cvNC91c2IuaHRtP2w9ZnImcD12Y2YmbWVsPWJAeC5mcg%3D%3D"},
      {Kind::None, "CID\t7\thttp://a.fr/", plain},
  };
  for (const auto &[kind, marked, address] : cases) {
    const auto campaign = Campaign(SendMode::Relay, kind);
    // Although the link is one to unsubscribe, the kinds Own and None treat it like any other link
    // and give the same address.
    EXPECT_EQ(GetTRKURL(campaign, "http://a.fr/", 7, false, true), marked);
    EXPECT_EQ(GetTRKURLFinal(campaign, marked, "b@x.fr", "m/d", "", AddressPart::Whole), address);
  }
}

TEST(TrackingUrls, UnsubscribeHeader) {
  // Even the kind None yields a header, with the same mark as Service.
  EXPECT_EQ(GetBuildUSBLink(Campaign(SendMode::Direct, UnsubscribeKind::None)), "¤TRK¤¤USB1-¤CID&amp;0¤/TRK¤");
  EXPECT_EQ(GetBuildUSBLink(Campaign(SendMode::Routing, UnsubscribeKind::Service)), "¤TRK¤¤USB1-¤CID&amp;0¤/TRK¤");
  auto without = Campaign(SendMode::Direct, UnsubscribeKind::Own);
  // With the kind Own the header needs a link of the mail to point to. Without one it stays empty.
  without.Links.RemoveTrackedLink("http://a.fr/bye");
  EXPECT_EQ(GetBuildUSBLink(without), "");
}
