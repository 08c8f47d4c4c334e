/*
 * Checks the message as one recipient gets it, with the fields filled in, in the forms in which it
 * can be shown: mail, web archive, page and plain text. Each test changes the open message first
 * and builds a TPersonalMessage for the fixture's row afterwards. The page is meant for a browser,
 * so it must not count as an opening or a click, run scripts or point into the campaign folder.
 */
#include "exchange/PersonalMessage.h"
#include "base/Files.h"
#include "exchange/ExchangeFixture.h"
#include "message/ObjectCache.h"
#include "shared/FileTrees.h"
#include "shared/StoredPaths.h"
#include <gmock/gmock.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class PersonalMessage : public ExchangeFixture {};

TEST_F(PersonalMessage, IsAPageWithItsPicturesBesideIt) {
  // Decoded, the web address would end in "../a b.png": it must neither leave the folder of
  // pictures nor overwrite the campaign's own file of that name.
  const std::string own = CopyFile2Campaign(folder, "a b.png", "own"), web = "http://shop.example/x%2F..%2Fa%20b.png";
  CopyFile2Campaign(folder, web, "web");
  Content().SetSource("<!DOCTYPE html><body background=\"" + FileUrl(own) + "\">Hello {Name}<img src=\"" + web +
                      "\"><img src=\"http://shop.example/far.png\">");
  Content().SetEmbedded(web, true);
  const TPersonalMessage message(session, row);
  // A folder from an earlier page of the same name: old.png must be gone afterwards, or it would
  // turn up among the contents below.
  ForcePath(session.Disk / "seen_files/");
  WriteFile(session.Disk / "seen_files/old.png", "");
  const std::string path = message.SavePage(session.Disk.Path(), "seen");
  const std::string page = ReadFile(path);
  EXPECT_THAT(page, AllOf(HasSubstr("Hello Zoé"), HasSubstr("script-src 'none'"),
                          HasSubstr("http://shop.example/far.png"), Not(HasSubstr("cid:")), Not(HasSubstr("file:"))));
  // The added head comes behind the doctype, which has to stay first or browsers fall back to
  // quirks mode.
  EXPECT_THAT(page, testing::StartsWith("<!DOCTYPE html><meta charset"));
  std::vector<std::string> contents;
  for (const std::string &file : GetFiles(session.Disk / "seen_files/", "*.*")) contents.push_back(ReadFile(file));
  EXPECT_THAT(contents, testing::UnorderedElementsAre("own", "web"));
  EXPECT_THAT(message.WebArchive(), AllOf(HasSubstr("multipart/related"), HasSubstr("Content-ID: <a%20b.png>")));
}

TEST_F(PersonalMessage, RunsNoScriptFromBeforeItsRules) {
  // In HTML "--!>" closes a comment too, so the script is a real one. Whoever looks for "-->"
  // alone takes it for part of the comment and puts the rules behind it, where they come too late.
  Content().SetSource("<!-- a --!><script>b</script> --><body>Hello");
  const std::string page = TPersonalMessage(session, row).Page("").Html;
  EXPECT_LT(page.find("script-src 'none'"), page.find("<script>"));
}

TEST_F(PersonalMessage, IsNeitherAnOpeningNorAClick) {
  // Addresses of openings and clicks start with this, so its host must not appear in any form of
  // the message.
  session.Account.HitUrl = "http://count.example/qv/ev?";
  Content().SetSource("<a href=\"http://shop.example/\">x</a><a href=\"http://shop.example/out\">out</a>"
                      "<img src=\"http://count.example/qv/ev?3&amp;1&amp;-1\">");
  Content().SetText("{$List-Unsubscribe}");
  // With tracking on, the links would be replaced by counting addresses when the message is sent;
  // one is an ordinary link, the other unsubscribes.
  Content().Change([](TMessageRecords &message) {
    message.TrackingActive = true;
    message.HeaderInfos.Subject = "Spring";
    message.Links.AddTrackedLink("http://shop.example/", false);
    message.Links.AddTrackedLink("http://shop.example/out", true);
  });
  const TPersonalMessage message(session, row);
  for (const std::string &shown : {message.Mail(), message.WebArchive(), message.Page("").Html, message.Text()})
    EXPECT_THAT(shown, Not(HasSubstr("count.example")));
  EXPECT_THAT(message.Page("").Html, HasSubstr("http://shop.example/out"));
}

TEST_F(PersonalMessage, ShowsTheTextVersionOnItsOwn) {
  Content().SetSource("<b>html</b>");
  Content().SetText("1 < 2, {Name}");
  const TPersonalMessage message(session, row);
  // The name goes into plain text as it is; in the page below, the "<" of the message and the "&"
  // of the name are both escaped.
  EXPECT_EQ(message.Text(), "1 < 2, Zoé & co");
  EXPECT_THAT(message.Page("", false).Html, HasSubstr("1 &lt; 2, Zoé &amp; co"));
  EXPECT_THAT(message.Mail(false), Not(HasSubstr("text/html")));
  // An empty row leaves the field blank instead of showing its name.
  EXPECT_THAT(TPersonalMessage(session, TRow()).Text(), "1 < 2, ");
}
