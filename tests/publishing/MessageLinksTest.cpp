/*
 * Checks how the links of a message are listed, marked as tracked or unsubscribing, previewed and
 * tested against a server. Open puts HTML into a campaign, TMessageLinks lists its addresses, and
 * the tests change marks by index and read them back by address. Choosing a link to unsubscribe
 * changes its address in the message, so an index is looked up anew after such a change. The last
 * test needs no campaign and turns plain check results into words and stars.
 */
#include "publishing/MessageLinks.h"
#include "message/LinkPlaces.h"
#include "peers/RawServer.h"
#include "shared/Loc.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>

using namespace testing;

namespace {

class MessageLinks : public Test {
protected:
  // The assertion leaves just this function when the language can't be loaded; the test that
  // called it goes on and is marked as failed.
  void Open(const std::string &html) {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    TCampaignDocument document;
    document.Folder = document.Content.CampaignFolder = session.Disk / "campaign/";
    document.Content.SetSource(html);
    session.Campaign.Open(std::move(document), false);
  }
  static std::string Link(const std::string &address) { return "<a href=\"" + address + "\">x</a>"; }
  // An unknown address fails the test and gives 0, so the marks compared afterwards belong to the
  // first link and say little.
  size_t Index(std::string_view address) const {
    for (size_t i = 0; i < links.Items().size(); ++i)
      if (links.Items()[i].Address == address) return i;
    ADD_FAILURE() << address;
    return 0;
  }
  /// "TU" for a link that is tracked and unsubscribes.
  std::string Marks(std::string_view address) const {
    const TMessageLink &link = links.Items()[Index(address)];
    return std::string(link.Tracked ? "T" : "") + (link.Unsubscribe ? "U" : "");
  }
  TMessageContent &Content() { return session.Campaign.Content; }

  // The session stands first because recipients and links hold on to it: members are built in this
  // order and destroyed in the reverse one.
  TTestSession session;
  TInternetContext internet;
  TRecipients recipients{session.Campaign, session.Person};
  TMessageLinks links{session, internet, recipients};
};

TEST_F(MessageLinks, OneLinkUnsubscribesAndIsTracked) {
  Open(Link("http://a.example/") + Link("http://b.example/") + Link("http://A.example/") + Link("javascript:x()") +
       Link("#top"));
  // Five links give three entries: the two spellings of a.example differ in the case of the host
  // alone and share one, and "#top" leads to no other page and is left out.
  ASSERT_EQ(links.Items().size(), 3u) << "each address once";
  const std::string upper = "http://A.example/";
  const size_t a = Index(upper), b = Index("http://b.example/"), script = Index("javascript:x()");
  links.SetTracked(b, false);
  links.SetUnsubscribe(a, true);
  // The mark moves from the first link to this one. Its tracking was switched off above and comes
  // back with the choice, hence "TU" below.
  links.SetUnsubscribe(Index("http://b.example/"), true);
  const std::string chosen = AddressToUnsubscribe("http://b.example/");
  EXPECT_EQ(Marks(upper), "T");
  EXPECT_EQ(Marks(chosen), "TU");
  EXPECT_EQ(Content().Links.IsLinkForUSB()->Url, chosen);
  // A link that unsubscribes has to be tracked, so switching off its tracking takes the other mark
  // away as well.
  links.SetTracked(Index(chosen), false);
  EXPECT_EQ(Marks(chosen), "");
  EXPECT_FALSE(Content().Links.IsLinkForUSB());
  // Asking for a script to be tracked has no effect; it can't be followed like a page.
  links.SetTracked(script, true);
  EXPECT_EQ(Marks("javascript:x()"), "");
  EXPECT_TRUE(session.Campaign.IsDirty());
}

TEST_F(MessageLinks, TheLinkOfATemplateUnsubscribesUntilAnotherOneDoes) {
  const std::string ofTemplate = "http://YourUnsubscribeLink", other = "http://b.example/#bye";
  Open(Link(ofTemplate) + Link(other));
  const auto unsubscribes = [&](const std::string &address) {
    return links.Unsubscribes(links.Items()[Index(address)]);
  };
  // The placeholder address of a template counts without having been chosen, as long as no other
  // link holds the mark.
  EXPECT_TRUE(unsubscribes(ofTemplate));
  EXPECT_FALSE(unsubscribes(other));
  links.SetUnsubscribe(Index(other), true);
  EXPECT_FALSE(unsubscribes(ofTemplate));
}

TEST_F(MessageLinks, ThePersonChoosesTheLinkThatUnsubscribesAmongThoseToOnePage) {
  const std::string shop = "http://shop.example/?a=1&b=2", own = shop + "#unsubscribe-link",
                    other = "http://b.example/";
  const auto page = [](const std::string &first, const std::string &second, const std::string &third) {
    const auto link = [](const std::string &address, const char *text) {
      // The address has to be escaped in HTML, where "a=1&b=2" is written "a=1&amp;b=2". The plain
      // text of the message holds it unescaped, so the two are compared separately.
      return "<a href=\"" + Replace(address, "&", "&amp;") + "\">" + text + "</a>";
    };
    return link(first, "<img alt=\"Logo\" src=\"http://shop.example/l.png\">") + link(second, "Roses") +
           link(third, "Roses") + link("http://b.example/", "b");
  };
  // The first text names the address three times, as the page does, so the second mention follows
  // the second link. The other text names it once, which can't be matched to one of three links,
  // and stays as written.
  struct {
    const char *text;   // as a person has written it
    std::string chosen; // the same with the choice
  } const texts[] = {
      {"Roses ( %s ), more: ( %s ) ( %s )", "Roses ( " + shop + " ), more: ( " + own + " ) ( " + shop + " )"},
      {"Our shop: %s.", "Our shop: " + shop + "."}};
  for (const UnsubscribeKind kind : {UnsubscribeKind::Own, UnsubscribeKind::Service})
    for (const auto &[written, chosen] : texts) {
      Open(page(shop, shop, shop));
      const std::string text = Replace(written, "%s", shop);
      Content().SetText(text);
      session.Campaign.ChangePreferences(
          [&](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeKind = static_cast<int>(kind); });
      // Choices count from 0: answer 1 stands for the second of the three links to the shop, the
      // first one around "Roses".
      session.Person.AnswerChoice(1);
      const auto place = links.AskUnsubscribePlace(Index(shop));
      // Has to be an assertion, since the place is dereferenced next and may be empty.
      ASSERT_EQ(place, 1u);
      links.SetUnsubscribe(Index(shop), true, *place);
      // The chosen link alone gets the fragment; the two others keep the plain address, so one
      // page now has two entries with marks of their own.
      EXPECT_EQ(Content().GetSource(), page(shop, own, shop));
      EXPECT_EQ(Content().GetText(), chosen);
      EXPECT_EQ(Marks(shop), "T");
      EXPECT_EQ(Marks(own), "TU");
      Content().SetSource(Content().GetSource() + Link(shop));
      EXPECT_EQ(Marks(shop), "T") << "a link that is added later";

      // Choosing a link to another page undoes the first choice completely: the fragment
      // disappears from the plain text too.
      links.SetUnsubscribe(Index(other), true);
      EXPECT_EQ(Content().GetText(), text);
      EXPECT_EQ(Marks(shop), "T");
      EXPECT_EQ(Content().Links.IsLinkForUSB()->Url, AddressToUnsubscribe(other));
    }
}

TEST_F(MessageLinks, MarksWaitUntilTheCampaignIsFollowed) {
  Open(Link("http://a.example/") + Link("http://b.example/"));
  // With tracking inactive no marks are shown, whatever the links themselves hold.
  Content().Change([](TMessageRecords &message) { message.TrackingActive = false; });
  EXPECT_EQ(Marks("http://a.example/"), "");
  // A single mark shows at once but doesn't switch tracking on for the campaign; that waits for
  // FollowMarks.
  links.SetTracked(Index("http://b.example/"), true);
  EXPECT_FALSE(Content().TrackingActive);
  EXPECT_EQ(Marks("http://b.example/"), "T");
  // Makes the shown marks the real ones. The first link showed none, so it is recorded as not
  // tracked instead of becoming tracked along with the campaign.
  links.FollowMarks();
  EXPECT_TRUE(Content().TrackingActive);
  EXPECT_EQ(Marks("http://a.example/"), "");
  EXPECT_EQ(Marks("http://b.example/"), "T");
  EXPECT_FALSE(Content().Links.Find("http://a.example/")->Tracked);
}

TEST_F(MessageLinks, AFieldShowsSomebodyLikeTheChosenRecipientAndNobodyIsUnsubscribed) {
  const std::string page = "http://a.example/?m={Email}&n={Name}&id={Id}&y={Year}",
                    bye = "http://a.example/bye?m={Email}";
  Open(Link(page) + Link(bye) + Link("http://YourUnsubscribeLink") + Link("mailto:me@a.example"));
  ASSERT_GT(recipients.ImportText("Email\tName\tId\tYear\njoe@b.example\tJoe Doe\t4711\t2026\n"
                                  "ann@b.example\tAnn\t4712\t2026\n"),
            0);
  recipients.SetCurrent(session.Campaign.Recipients.Rows()[0]);
  const auto preview = [&](const std::string &address) { return links.PreviewAddress(Index(address)); };
  // Name and year come from the row of Joe, with the blank written as %20. His address is replaced
  // by an invented one and his id stays empty, so opening the preview can't act on the real
  // person.
  EXPECT_EQ(preview(page), "http://a.example/?m=jane.doe%40example.com&n=Joe%20Doe&id=&y=2026");
  links.SetUnsubscribe(Index(bye), true);
  const std::string chosen = AddressToUnsubscribe(bye);
  EXPECT_EQ(preview(chosen), "http://a.example/bye?m=jane.doe%40example.com#unsubscribe-link");
  EXPECT_EQ(preview("http://YourUnsubscribeLink"), "");
  EXPECT_EQ(preview("mailto:me@a.example"), "");
  session.Account.wwwRoot = "http://service.example/";
  // With this kind the link leads to the service, under wwwRoot, and no longer to the page that
  // the message names.
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeKind = 1; });
  EXPECT_THAT(preview(chosen), StartsWith("http://service.example/0/usb.htm?l="));
  EXPECT_THAT(links.Caption(links.Items()[Index(chosen)]), StartsWith("Unsubscribe ("));
}

TEST_F(MessageLinks, OnlyWhoAsksForItSeesTheOwnNetwork) {
  session.Account.HitUrl = "http://10.0.0.9/hit?";
  constexpr const char *outside = "http://a.example/", *own = "http://10.0.0.5/reboot",
                       *service = "http://10.0.0.9/page";
  // A private address is shown if the person asked for one, even on another machine of the
  // network, but not if the page asked for lies outside. The host of HitUrl is an exception and
  // needs no asking. The loopback address stays closed even to somebody who asked for a private
  // one.
  for (const auto &[address, asked, isShown] : {std::tuple(outside, "", true),
                                                {own, "", false},
                                                {own, outside, false},
                                                {own, own, true},
                                                {own, "http://wiki.intranet/", true},
                                                {service, "", true},
                                                {"http://127.0.0.1:1/", own, false},
                                                {"ws://10.0.0.5/", "", false}})
    EXPECT_EQ(links.MayShow(address, asked), isShown) << address << " for " << asked;
}

TEST_F(MessageLinks, ResultsStayWithTheirAddress) {
  TRawServer web([](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(request.starts_with("GET /missing") ? "HTTP/1.1 404 No\r\nContent-Length: 0\r\n\r\n"
                                                        : "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
  });
  TLocalServers::AllowInTests(web.Address());
  Open(Link(web.Address("/here")) + Link(web.Address("/missing")));
  bool ended = false;
  // Connected before the check starts, so that its end can't be missed. The signal also comes for
  // other changes, so the state is asked each time.
  QObject::connect(&links, &TMessageLinks::CheckingChanged, [&] { ended = !links.IsChecking(); });
  ASSERT_TRUE(links.InitCheck());
  // A second check is refused while the first one runs; the Blocking flag is set for the same
  // span.
  EXPECT_FALSE(links.InitCheck());
  EXPECT_TRUE(session.Flags.GetAppFlag(AppFlag::Blocking));
  ASSERT_TRUE(WaitUntil([&] { return ended; }));
  EXPECT_FALSE(session.Flags.GetAppFlag(AppFlag::Blocking));
  // The new link goes in front and may shift the others. Results tied to positions would now stand
  // beside the wrong addresses, and the new link would show one without having been checked.
  Content().SetSource(Link("http://a.example/") + Content().GetSource());
  EXPECT_EQ(links.Items()[Index(web.Address("/here"))].Check, "200");
  EXPECT_EQ(links.Items()[Index(web.Address("/missing"))].Check, "404");
  EXPECT_EQ(links.Items()[Index("http://a.example/")].Check, "");
}

TEST(LinkVerdict, TellsPeopleWhatServersSaid) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  // The address is judged as well as the result: "/shop" is bad although it wasn't checked, and a
  // mailto link is called uncheckable with no result at all. For FTP the beginning decides, "OK"
  // against a code in brackets. A number without a known meaning, such as 999, gets no star.
  const std::tuple<const char *, const char *, TLinkVerdict::TStar, const char *> cases[] = {
      {"http://a/", "", TLinkVerdict::None, ""},
      {"http://a/", "-1", TLinkVerdict::Untested, "Not checked"},
      {"http://a/", "200", TLinkVerdict::Good, "OK (200)"},
      {"http://a/", "301", TLinkVerdict::Good, "Redirected (301)"},
      {"http://a/", "404", TLinkVerdict::Bad, "Page missing or access denied (404)"},
      {"http://a/", "503", TLinkVerdict::Bad, "Site error (503)"},
      {"http://a/", "999", TLinkVerdict::None, "Unknown error (999)"},
      {"http://a/", "Timeout", TLinkVerdict::Bad, "Timeout"},
      {"/shop", "-1", TLinkVerdict::Bad, "The beginning of the address is missing: nobody could open it."},
      {"mailto:a@b.c", "", TLinkVerdict::Untested, "This kind of link can't be checked"},
      {"ftp://a/", "OK 250 there", TLinkVerdict::Good, "OK 250 there"},
      {"ftp://a/", "[530] no", TLinkVerdict::Bad, "[530] no"},
  };
  for (const auto &[address, result, star, text] : cases) {
    const TLinkVerdict verdict = VerdictOf({.Address = address, .Check = result});
    EXPECT_EQ(verdict.Star, star) << address << result;
    EXPECT_EQ(verdict.Text, text) << address;
  }
}

} // namespace
