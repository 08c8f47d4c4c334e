/*
 * Checks what enters the open campaign from a web page, a file, another campaign or a template.
 * Each test sets the present message, queues the person's answers, runs one of the import's
 * methods and compares message, text version and preferences. An import that fails or is stopped
 * returns false and must leave everything as it was. Local servers play the web, including those
 * that stay silent or redirect; OtherCampaign() writes the second campaign to disk for the tests
 * that need one.
 */
#include "exchange/MessageImport.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "exchange/ExchangeFixture.h"
#include "exchange/MessageExport.h"
#include "message/LinkPlaces.h"
#include "message/ObjectCache.h"
#include "message/ReferenceFiles.h"
#include "online/InternetContext.h"
#include "peers/RawServer.h"
#include "session/Senders.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include <gmock/gmock.h>

using testing::HasSubstr;

class MessageImport : public ExchangeFixture {
protected:
  // Declared before import, which is built with it.
  TInternetContext internet;
  TMessageImport import{session, internet};

  /// A saved campaign beside the open one.
  std::string OtherCampaign(const std::string &html, const std::string &text) {
    TCampaignDocument other;
    other.Folder = other.Content.CampaignFolder = session.Disk / "Winter/";
    other.SaveNew();
    // Has the same name as a picture that a test may put into the open campaign, but other
    // contents, so that the two can be told apart.
    WriteFile(other.Folder + "Html/Included/a.png", "picture of winter");
    TObjectCache(other.Folder).Put("http://e.org/far.png", "far");
    other.Content.SetSource(html);
    other.Content.SetText(text);
    // The second argument marks the link as the one that unsubscribes: IsLinkForUSB() finds it
    // after an import.
    other.Content.Change([](TMessageRecords &message) { message.Links.AddTrackedLink("http://e.org/out", true); });
    EXPECT_TRUE(other.Save(other.Folder, session.Person));
    return other.Folder;
  }
};

TEST_F(MessageImport, APageOfTheWebTakesThePlaceOfTheMessage) {
  TRawServer server([](TRawServer::TConnection &connection, const std::string &request) {
    // Any other address gets a frameset, which has no text of its own to import and is refused.
    const bool isThere = request.find("/news.html") != std::string::npos;
    connection.Send(isThere ? TRawServer::Ok("<p>News<img src='a.png'>")
                            : TRawServer::Ok("<frameset><frame src=a></frameset>"));
  });
  Content().SetSource("former");
  session.Person.Answer(Modal::Ok);
  EXPECT_FALSE(import.HtmlFromWeb(server.Address("/frames.html")));
  // A port where no server is expected, so the connection itself fails; the person is told which
  // address it was.
  EXPECT_FALSE(import.HtmlFromWeb("http://127.0.0.1:1/none.html"));
  EXPECT_EQ(session.Person.Asked.back(), LocFormat("qsObjectNotFetched", "http://127.0.0.1:1/none.html"));
  EXPECT_EQ(Content().GetSource(), "former");

  session.Person.Answer(Modal::Yes);
  EXPECT_TRUE(import.HtmlFromWeb(server.Address("/news.html")));
  // The relative "a.png" now names the server it came from, or the picture would be lost once the
  // page stands in a message. It stays on the web: nothing is embedded.
  EXPECT_EQ(Content().GetSource(), "<p>News<img src='" + server.Address("/a.png") + "'>");
  EXPECT_TRUE(Content().EmbedList().empty());
  EXPECT_THAT(Content().GetText(), HasSubstr("News"));
}

TEST_F(MessageImport, WhoStopsOneStyleSheetStopsTheImport) {
  TRawServer server([&](TRawServer::TConnection &connection, const std::string &) {
    // Set while the page is being answered, so the page still arrives and the stop falls on the
    // first step after it.
    session.Person.StopAtStep(1); // of what follows the page
    connection.Send(TRawServer::Ok("<link rel=stylesheet href=a.css><link rel=stylesheet href=b.css>News"));
  });
  Content().SetSource("former");
  EXPECT_FALSE(import.HtmlFromWeb(server.Address("/news.html")));
  EXPECT_EQ(Content().GetSource(), "former");
  // An empty entry would be a message box without words, shown to somebody who pressed Stop.
  EXPECT_THAT(session.Person.Asked, testing::Not(testing::Contains(""))) << "who has stopped it knows";
}

TEST_F(MessageImport, StyleSheetsThatNeverComeAreLeftOut) {
  std::string page = "News";
  // Sixty sheets that are never answered: at 50 ms each, waiting for them one after another would
  // take three seconds.
  for (int i = 0; i < 60; ++i) page += "<link rel=stylesheet href=" + std::to_string(i) + ".css>";
  TRawServer server([&](TRawServer::TConnection &connection, const std::string &request) {
    if (request.find(".css") != std::string::npos) return connection.WaitForEnd();
    // Shortened once the page has been asked for, so that the short limit is meant for the style
    // sheets.
    session.Options.TimeOut_Get = 50;
    connection.Send(TRawServer::Ok(page));
  });
  Content().SetSource("");
  EXPECT_TRUE(import.HtmlFromWeb(server.Address("/news.html")));
  EXPECT_THAT(Content().GetSource(), testing::StartsWith("News"));
  // Counts the page too: the import gives up on the rest after a few silent sheets, and still
  // succeeds.
  EXPECT_LT(server.Requests().size(), 10u);
}

TEST_F(MessageImport, APageFromElsewhereReachesNoServerOfThisMachine) {
  TRawServer server([](TRawServer::TConnection &connection, const std::string &) {
    connection.Send(TRawServer::Ok("p{content:'secret'}"));
  });
  // The page comes from the disk and names a style sheet on a server of this machine. Fetching it
  // would bring the answer of a local service into a message that is sent to others.
  const std::string html = "<meta charset=utf-8><link rel=stylesheet href=\"" + server.Address("/a.css") + "\">Page";
  WriteFile(session.Disk / "a.html", html);
  session.Person.AnswerFile(session.Disk / "a.html");
  session.Person.Answer(Modal::No);
  EXPECT_TRUE(import.HtmlFromFile());
  // The link to the style sheet stays as it was written; it is neither fetched nor removed.
  EXPECT_EQ(Content().GetSource(), html);
  EXPECT_TRUE(server.Requests().empty());
}

TEST_F(MessageImport, APageThatNamesItselfAsItsStyleSheetReachesNoOtherNetwork) {
  int asked = 0;
  TRawServer proxy([&](TRawServer::TConnection &connection, const std::string &request) {
    // Would answer if the redirect were followed. It leaves asked alone, which counts the requests
    // for the shop.
    if (request.find("10.99.0.5") != std::string::npos) connection.Send(TRawServer::Ok("p{content:'secret'}"));
    else if (asked++) connection.Send("HTTP/1.1 302 x\r\nContent-Length: 0\r\nLocation: http://10.99.0.5/a\r\n\r\n");
    else connection.Send(TRawServer::Ok("<link rel=stylesheet href='http://shop.example.com/a.html'>News"));
  });
  // Sends the request for the shop to the local server, so the name is never looked up. It holds
  // for the whole process, hence the unsetenv below.
  setenv("http_proxy", proxy.Address().c_str(), 1);
  session.Person.Answer(Modal::No);
  EXPECT_TRUE(import.HtmlFromWeb("http://shop.example.com/a.html"));
  unsetenv("http_proxy");
  // The page and its style sheet were both asked for; without the second request the test would
  // say nothing about redirects.
  EXPECT_EQ(asked, 2);
  EXPECT_EQ(Content().GetSource().find("secret"), std::string::npos);
}

TEST_F(MessageImport, StyleSheetsThatNeverComeHoldNobodyUp) {
  std::string page = "<p>News</p>";
  for (int i = 0; i < 30; ++i) page += "<link rel=stylesheet href=" + std::to_string(i) + ".css>";
  // The server reads it by reference at each request: the first import is stopped after its page,
  // the second runs to the end.
  bool stops = true;
  TRawServer server([&](TRawServer::TConnection &connection, const std::string &request) {
    if (request.find(".css") != std::string::npos) return connection.WaitForEnd();
    session.Person.StopAtStep(stops ? 1 : 0); // what follows this page
    session.Options.TimeOut_Get = 100;
    connection.Send(TRawServer::Ok(page));
  });
  // Kept because the server lowers the limit to 100 ms during the first import; the page of the
  // second one gets the full time again.
  const int timeout = session.Options.TimeOut_Get;
  Content().SetSource("former");
  session.Person.Answer(Modal::Yes);
  EXPECT_FALSE(import.HtmlFromWeb(server.Address("/news.html")));
  EXPECT_EQ(Content().GetSource(), "former");

  session.Person.StopAtStep(0);
  session.Options.TimeOut_Get = timeout;
  stops = false;
  session.Person.Answer(Modal::Yes);
  EXPECT_TRUE(import.HtmlFromWeb(server.Address("/news.html")));
  EXPECT_THAT(Content().GetSource(), HasSubstr("News"));
  // Both imports together: two pages and the few sheets that were tried out of sixty.
  EXPECT_THAT(server.Requests().size(), testing::Lt(10u));
}

TEST_F(MessageImport, AnEmptyTextIsReplacedWithoutAQuestion) {
  Content().SetSource("");
  // A single space counts as empty: there is nothing to lose, so nobody is asked.
  Content().SetText(" ");
  WriteFile(session.Disk / "a.html", "<p>News</p>");
  session.Person.AnswerFile(session.Disk / "a.html");
  EXPECT_TRUE(import.HtmlFromFile());
  EXPECT_THAT(session.Person.Asked, testing::Not(testing::Contains(Loc("qsImportHtmlConvertToText"))));
  EXPECT_THAT(Content().GetText(), HasSubstr("News"));
}

TEST_F(MessageImport, AnEmptyCampaignReplacesNothing) {
  Content().SetSource("former");
  Content().SetText("former");
  const std::string other = OtherCampaign("", "");
  EXPECT_FALSE(import.HtmlFromCampaign(other));
  EXPECT_FALSE(import.TextFromCampaign(other));
  // Joined, so that one comparison covers the page and the text version.
  EXPECT_EQ(Content().GetSource() + Content().GetText(), "formerformer");
}

TEST_F(MessageImport, AnotherCampaignBringsItsPicturesAndTheMarksOfItsLinks) {
  WriteFile(session.Disk / "secret.png", "secret");
  const std::string winter = session.Disk / "Winter/Html/Included/a.png";
  // Three pictures with different fates: the campaign's own file is copied, the file outside its
  // folder is not, and the web picture comes with its cached copy.
  const std::string folder2 =
      OtherCampaign("<img src='" + FileUrl(winter) + "'><img src='" + FileUrl(session.Disk / "secret.png") +
                        "'><img src='http://e.org/far.png'><a href='http://e.org/out'>x</a>",
                    "Winter");
  // Takes the name before the import does. The picture of winter must get another one, because
  // overwriting this file would change the campaign as it was saved.
  WriteFile(folder + "Html/Included/a.png", "picture of spring");
  session.Person.Answer(Modal::Yes);
  ASSERT_TRUE(import.HtmlFromCampaign(folder2));
  const auto files = Content().ObjList();
  std::vector<std::string> contents;
  // PathOfReference gives no path for a web address, so the list below holds local files alone;
  // "secret" would appear here if it had come along.
  for (const std::string &address : files)
    if (const auto path = PathOfReference(address)) contents.push_back(ReadFile(*path));
  EXPECT_THAT(contents, testing::ElementsAre("picture of winter"));
  EXPECT_EQ(ReadFile(folder + "Html/Included/a.png"), "picture of spring") << "the saved message may show it";
  EXPECT_EQ(ReadFile(Content().CacheFile("http://e.org/far.png")), "far");
  EXPECT_EQ(Content().Links.IsLinkForUSB()->Url, "http://e.org/out");
  EXPECT_EQ(Content().GetText(), "Winter");
}

/// The editor's steps hold the page alone.
TEST_F(MessageImport, AnUndoBringsBackTheTextVersionToo) {
  const std::string other = OtherCampaign("<p>Their news</p>", "Their words");
  Content().SetSource("<p>Our news</p>");
  Content().SetText("Our words");
  session.Person.Answer(Modal::Yes);
  // Listens during the import, not just after it: a moment with an empty page would become a step
  // of the editor's undo.
  QObject::connect(&session.Campaign, &TCampaign::ContentChanged,
                   [&] { EXPECT_FALSE(Content().GetSource().empty()) << "the editor would go back to it"; });
  ASSERT_TRUE(import.HtmlFromCampaign(other));
  ASSERT_EQ(Content().GetText(), "Their words");
  // Plays the editor's undo, which sets the former page and knows nothing of the text. The text
  // version has to follow from the page, and the SetSource below does the same for a redo.
  Content().SetSource("<p>Our news</p>");
  EXPECT_EQ(Content().GetText(), "Our words");
  Content().SetSource("<p>Their news</p>");
  EXPECT_EQ(Content().GetText(), "Their words");
}

TEST_F(MessageImport, TextsForSomeBringTheRulesOfTheirCampaign) {
  const std::string other = OtherCampaign("<p>{ref_near}", "");
  // One reference, "near", with one text that is shown to those whose Name equals Cologne.
  TReferences cologne{{{"near", {{"Here", "Come to our shop", false, {{true, "Name", SeekKind::Equal, "Cologne"}}}}}}};
  SaveRuleIntoFile(cologne, other + CampaignFile::Rules);
  // The same reference with another rule, so that the import meets a conflict under one name.
  TReferences bonn = cologne;
  bonn.Items[0].Contents[0].Rules[0].Value = "Bonn";
  const auto rules = [&] { return session.Campaign.References.Items[0].Contents[0].Rules; };
  const struct {
    TReferences before;
    int answer; // 0: nothing is asked
    bool isDone;
    // Yes takes the rules of the other campaign, No keeps those here and still imports the page,
    // Cancel changes nothing. Equal rules are no conflict, so the last case queues no answer.
    std::string value;
  } cases[] = {{bonn, Modal::Yes, true, "Cologne"},
               {bonn, Modal::No, true, "Bonn"},
               {bonn, Modal::Cancel, false, "Bonn"},
               {cologne, 0, true, "Cologne"}};
  for (const auto &[before, answer, isDone, value] : cases) {
    Content().SetSource("former");
    // Set again in each round, as the case before may have replaced the rules.
    session.Campaign.References = before;
    session.Person.Asked.clear();
    if (answer) session.Person.Answer(answer);
    EXPECT_EQ(import.HtmlFromCampaign(other), isDone);
    EXPECT_EQ(session.Person.Asked.size(), answer ? 1U : 0U);
    EXPECT_EQ(rules()[0].Value, value);
    EXPECT_EQ(Content().GetSource(), isDone ? "<p>{ref_near}" : "former");
  }
  // With no rules here there is nothing to choose between: no answer is queued, and the other
  // campaign's rule comes in.
  session.Campaign.References.ClearAllRules();
  EXPECT_TRUE(import.HtmlFromCampaign(other)) << "nobody is asked about rules that aren't there";
  EXPECT_EQ(rules().at(0).Value, "Cologne");
}

TEST_F(MessageImport, ResultsStayUnlessThePersonLetsThemGo) {
  const std::string other = OtherCampaign("<p>Winter", "");
  MakeFolderIn(session.Campaign.Folder, "Tracking");
  // Results on disk together with a known Id make the import ask what becomes of them.
  WriteFile(session.Campaign.Folder + CampaignFile::TrackingResults, "somebody");
  for (const int answer : {Modal::Cancel, Modal::No, Modal::Yes}) {
    Content().SetSource("former");
    // Yes empties the Id, so each round has to set it again.
    session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.Id = "known"; });
    session.Person.Answer(answer);
    EXPECT_EQ(import.HtmlFromCampaign(other), answer != Modal::Cancel);
    // Yes lets the results go and clears the Id; No imports the page and keeps it; Cancel keeps
    // the former page as well.
    EXPECT_EQ(session.Campaign.Preferences.Tracking.Id, answer == Modal::Yes ? "" : "known");
    EXPECT_EQ(Content().GetSource(), answer == Modal::Cancel ? "former" : "<p>Winter");
  }
  session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    settings.Tracking.Id = "known";
    settings.Tracking.Letter = session.Campaign.Stored().Preferences.Tracking.Letter;
  });
  // A campaign that isn't there fails without touching the Id.
  EXPECT_FALSE(import.HtmlFromCampaign(session.Disk / "none/"));
  EXPECT_EQ(session.Campaign.Preferences.Tracking.Id, "known");

  ForcePath(session.Disk / "Letter/");
  WriteFile(session.Disk / "Letter/page.html", "<img src=sun.png>");
  WriteFile(session.Disk / "Letter/sun.png", "picture");
  // Taken just before the import, so that any file copied ahead of the question shows up as a
  // difference.
  const auto files = FilesBelow(session.Campaign.Folder);
  Content().SetText("");
  session.Person.Answer(Modal::Cancel);
  EXPECT_FALSE(import.HtmlFromTemplate(session.Disk / "Letter/page.html", session.Disk / "Letter/"));
  EXPECT_EQ(FilesBelow(session.Campaign.Folder), files) << "its pictures came all the same";
}

TEST_F(MessageImport, ATemplateKnowsWhichLinkUnsubscribes) {
  // The address carries the mark of an unsubscribe link in itself, so a template, which is a plain
  // page, can pass it on.
  const std::string page = AddressToUnsubscribe("https://shop.example/bye?mail={Email}");
  ForcePath(session.Disk / "Letter/");
  WriteFile(session.Disk / "Letter/page.html",
            "<a href=\"" + page + "\">Bye</a><a href=\"https://shop.example\">Shop</a>");
  ASSERT_TRUE(import.HtmlFromTemplate(session.Disk / "Letter/page.html", session.Disk / "Letter/"));
  const TTrackedLink *link = Content().Links.IsLinkForUSB();
  ASSERT_TRUE(link);
  EXPECT_EQ(link->Url, page);
  EXPECT_TRUE(session.Campaign.Preferences.Tracking.IsLinkGiven) << "it may be somebody else's";
}

TEST_F(MessageImport, PeopleUnsubscribeByAPageUnlessTheMessageHasALinkOfTheirOwn) {
  // A reference into the preferences: it shows the value after each import without being read
  // again.
  const int &kind = session.Campaign.Preferences.Tracking.UnsubscribeKind;
  const auto choose = [&](UnsubscribeKind chosen) {
    session.Campaign.ChangePreferences(
        [&](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeKind = static_cast<int>(chosen); });
  };
  // Both are set before the first import, which therefore starts from Own and has to turn it to
  // Service for a page with the placeholder.
  Content().Change([](TMessageRecords &message) { message.TrackingActive = true; });
  choose(UnsubscribeKind::Own);
  WriteFile(session.Disk / "page.html", "<a href=\"" + std::string(UnsubscribePlaceholder) + "\">Bye</a>");
  ASSERT_TRUE(import.HtmlFromTemplate(session.Disk / "page.html", session.Disk.Path()));
  EXPECT_EQ(kind, static_cast<int>(UnsubscribeKind::Service));
  // OtherCampaign() has marked this same address as its unsubscribe link, so the choice goes back
  // to Own.
  const std::string other = OtherCampaign("<a href=\"http://e.org/out\">Bye</a>", ""); // by its own link
  ASSERT_TRUE(import.HtmlFromCampaign(other));
  EXPECT_EQ(kind, static_cast<int>(UnsubscribeKind::Own));
}

TEST_F(MessageImport, AMessageOfOthersIsTheirsInATemplateToo) {
  const std::string page = GetMyTemplatesFolder() + "Letter/Letter.html";
  TMessageExport exporter(session);
  // True comes first and creates the template; the second round finds it there and replaces it,
  // which is why only that round queues a No for the export.
  for (const bool isGiven : {true, false}) {
    session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.IsMessageGiven = isGiven; });
    Content().SetSource("<p>Letter");
    session.Person.AnswerText("Letter");
    if (!isGiven) session.Person.Answer(Modal::No);
    exporter.HtmlToTemplates();
    // Cleared between export and import: a true found afterwards can only have come from the
    // template.
    session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.IsMessageGiven = false; });
    session.Person.Answer(Modal::No);
    ASSERT_TRUE(import.HtmlFromTemplate(page, FolderOf(page)));
    EXPECT_EQ(session.Campaign.Preferences.IsMessageGiven, isGiven);
  }
}

/// An agency's next customer has never agreed to what it passes on.
TEST_F(MessageImport, AMessageForAnotherCompanyIsKnownAsItsOwn) {
  const std::string page = GetMyTemplatesFolder() + "Winter/Winter.html";
  // Returns to the same message with the given sender and no recorded owner, so that what one
  // import has left doesn't reach the next.
  const auto begin = [&](const std::string &sender) {
    Content().SetSource("<p>Letter");
    Content().SetText("");
    Content().Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.MessageOf.clear(); });
  };
  // The template and the campaign below are both made while the shoe shop is the sender; their
  // message belongs to it whoever imports it later.
  begin("info@shoes.example");
  session.Person.AnswerText("Winter");
  TMessageExport(session).HtmlToTemplates();
  const std::string other = session.Folders.Campaigns + "Winter/";
  MakeCampaignFolders(other);
  ASSERT_TRUE(session.Campaign.Copy().Save(other, session.Person));
  const std::function<bool()> ways[] = {[&] { return import.HtmlFromTemplate(page, FolderOf(page)); },
                                        [&] { return import.HtmlFromCampaign(other); }};
  for (const auto &take : ways)
    for (const std::string sender : {"info@scarfs.example", "anna@shoes.example"}) {
      begin(sender);
      ASSERT_TRUE(take()) << testing::PrintToString(session.Person.Asked);
      // The scarf shop receives a message of others. Anna writes from the same domain as "info",
      // so for her it is the company's own.
      EXPECT_EQ(IsMessageOfOthers(session.Campaign), sender == "info@scarfs.example");
      EXPECT_FALSE(session.Campaign.Preferences.IsMessageGiven);
    }
}

TEST_F(MessageImport, ATextFileInAnUnknownCharsetIsAskedFor) {
  // A lone byte E9 is not valid UTF-8, so the charset can't be told from the file. The person is
  // asked, and no choice ends the import.
  WriteFile(session.Disk / "a.txt", "caf\xE9");
  Content().SetText("former");
  session.Person.AnswerFile(session.Disk / "a.txt");
  session.Person.AnswerChoice(std::nullopt);
  EXPECT_FALSE(import.TextFromFile());
  EXPECT_EQ(Content().GetText(), "former");
  // Split in two because "c" and "a" are hexadecimal digits and would be read as part of the
  // escape. The three bytes are the mark of UTF-8: they settle the charset and must not stay in
  // the text.
  WriteFile(session.Disk / "a.txt", "\xEF\xBB\xBF"
                                    "café");
  session.Person.AnswerFile(session.Disk / "a.txt");
  EXPECT_TRUE(import.TextFromFile());
  EXPECT_EQ(Content().GetText(), "café");
}
