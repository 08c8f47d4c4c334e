#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "engine/blocks/Md5.h"
#include "message/TextOfHtml.h"
#include "shared/Ciphers.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

TEST(MessageContent, ReferencesBecomeAbsoluteAndAreListed) {
  TTemporaryFolder folder;
  WriteFile(folder / "a b.png", "x");
  const std::string picture = FileUrl(folder / "a b.png");

  TMessageContent content;
  content.SetSourceUrl(FileUrl(folder / "page.html"));
  content.SetSource(
      "<body background='none.png'><IMG  alt=x src='a%20b.png'>  <a href='#top'>t</a><a href=http://a.fr/?x=1&y=2>l</a>"
      "<noscript><img src=http://b.fr/count.gif></noscript><img src='http://c.fr/{Email}.gif'>"
      "<style>p { background-image : url( 'a b.png' ) }</style>");
  EXPECT_EQ(content.GetSource(),
            "<body background='none.png'><IMG  alt=x src='" + picture +
                "'>  <a href='#top'>t</a><a href=http://a.fr/?x=1&amp;y=2>l</a>"
                "<noscript><img src=http://b.fr/count.gif></noscript><img src='http://c.fr/{Email}.gif'>"
                "<style>p { background-image : url( '" +
                picture + "' ) }</style>");
  EXPECT_THAT(content.ObjList(), ElementsAre(picture, "http://c.fr/{Email}.gif", "none.png"));
  EXPECT_THAT(content.EmbedList(), ElementsAre(picture, "none.png"));
  EXPECT_THAT(content.ContentLinks(), ElementsAre("http://a.fr/?x=1&y=2"));

  content.SetSource("<p>");
  EXPECT_THAT(content.ObjList(), IsEmpty());
  EXPECT_FALSE(content.Links.Find("http://a.fr/?x=1&y=2")->Tracked);
}

TEST(MessageContent, ABaseHoldsForTheWholePageAndGoes) {
  TMessageContent content;
  content.SetSource("<link href=s.css><base href='http://a.fr:81/dir/page.htm?q'><img src=../x.gif><a "
                    "href='?p=http://b/../c'><a href=//d.fr><a href=http://e.fr>");
  EXPECT_EQ(content.GetSource(),
            "<link href=\"http://a.fr:81/dir/s.css\"> <img src=\"http://a.fr:81/x.gif\">"
            "<a href='http://a.fr:81/dir/page.htm?p=http://b/../c'><a href=\"http://d.fr/\"><a href=http://e.fr>");
}

TEST(MessageContent, ParenthesesInAddressesOfStyles) {
  TMessageContent content;
  content.SetSourceUrl("http://a.fr/x(1)/");
  content.SetSource("<style>p{background-image:url(a.png)} a{background-image:url('b(2).png')}</style>");
  EXPECT_EQ(content.GetSource(), "<style>p{background-image:url(http://a.fr/x%281%29/a.png)} "
                                 "a{background-image:url('http://a.fr/x%281%29/b%282%29.png')}</style>");
}

/// A page that was taken out of one reader's mailbox.
TEST(MessageContent, NobodyClicksForTheReaderOfAFormerMessage) {
  const std::string bert = lowercaseStringToMd5("bert@x.example"), person = HTTPEncode(bert + "abcdefghijkl", true),
                    host = "https://news.shop.example/qv/",
                    relay = EncodeURLBase64("3\t" + bert + "\tC1\t4\thttps://shop.example/tea", true);
  const std::pair<std::string, std::string> links[] = {
      {"ev?3&C1&7&" + person + "&bert@x.example&info@shop.example&en", "http://YourUnsubscribeLink"},
      {"ub?2&C1&7&1&info@shop.example&en&" + person + "&bert@x.example", "http://YourUnsubscribeLink"},
      {"ev?3&C1&4&" + person, host + "ev?3&C1&4"},
      {"ev?3&C1&5&" + person + "&bert%40x.example&Bert", host + "ev?3&C1&5"},
      {"ev?" + relay, "https://shop.example/tea"},
      {"ev?3&C1&4", host + "ev?3&C1&4"},
  };
  const std::string own = host + links[0].first, wrapped = "https://safe.example/?url=" + UrlStr(own) + "&data=05%7C02";
  for (const std::string &address : {wrapped, "https://again.example/?u=" + UrlStr(wrapped)}) { // by mail servers
    TMessageContent content;
    content.SetSource("<a originalsrc=\"" + own + "\" href=\"" + address + "\">here</a>");
    EXPECT_EQ(content.GetSource(), "<a originalsrc=\"\" href=\"http://YourUnsubscribeLink\">here</a>");
  }
  TMessageContent told;
  told.SetSource("<a href=\"https://shop.example/\" ping=\"https://ads.example/\">here</a>");
  EXPECT_THAT(told.GetSource(), testing::Not(testing::HasSubstr("ads.example"))) << "who hears of each click";
  for (const auto &[link, expected] : links) {
    TMessageContent content;
    content.SetSource("<a href=\"" + host + link + "\">here</a><img src=\"" + host + "ev?3&C1&-1&" + person + "\">");
    content.SetText("Click here (" + host + link + ") or <" + host + link + ">.");
    EXPECT_EQ(content.ContentLinks(), std::vector{expected});
    EXPECT_THAT(content.ObjList(), testing::IsEmpty());
    EXPECT_EQ(content.GetText(), "Click here (" + expected + ") or <" + expected + ">.");
  }
}

/// Copied from a window that shows mails as plain text.
TEST(MessageContent, WordsOfAPageNameNoReaderEither) {
  TMessageContent content;
  const std::string link = "http://news.example/qv/ev?3&C1&7&" +
                           HTTPEncode(lowercaseStringToMd5("bert@x.example"), true) +
                           "&bert@x.example&info@shop.example&en";
  content.SetSource("<p>Tea &amp; more. Unsubscribe ( &lt;" + Replace(link, "&", "&amp;") + "&gt; )</p>");
  EXPECT_EQ(content.GetSource(), "<p>Tea &amp; more. Unsubscribe ( &lt;&gt; )</p>");
}

/// The campaign that it came from lies in the same folder.
TEST(MessageContent, TheLinksOfAFormerMessageLeadWhereTheyDid) {
  TTemporaryFolder folder;
  TMessageContent may;
  may.CampaignFolder = folder / "May/";
  may.SetSource("<a href=\"https://shop.example/p?mail={Email}\">tea</a>");
  TIni lists;
  may.SaveIncludedIni(lists);
  for (const char *part : {"May/Html", "June"}) ForcePath(folder / part);
  WriteFile(may.CampaignFolder + CampaignFile::Included, lists.Text());
  WriteFile(may.CampaignFolder + CampaignFile::Preferences, "[Tracking]\r\nIDCMP=LETTER7\r\n");
  TMessageContent june;
  june.CampaignFolder = folder / "June/";
  june.SetSource("<a href=\"https://news.example/qv/ev?3&LETTER7&" +
                 std::to_string(may.Links.Find("https://shop.example/p?mail={Email}")->LinkId) + "&" +
                 HTTPEncode(lowercaseStringToMd5("bert@x.example"), true) + "&bert%40x.example\">tea</a>");
  EXPECT_EQ(june.GetSource(), "<a href=\"https://shop.example/p?mail={Email}\">tea</a>");
}

TEST(MessageContent, FieldsAreRenamedEverywhere) {
  TMessageContent content;
  content.SetSource("<p>{PR&eacute;nom} {{prénom}}</p><a href='http://a.fr/?n={Prénom}&amp;x=1'>x</a><img "
                    "src=http://b.fr/{Prénom}.gif>{Prénoms}");
  content.SetText("{Prénom},");
  content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "{prénom}!"; });
  content.ReplaceEverywhere("{Prénom}", "{R&D}");
  EXPECT_EQ(content.GetSource(), "<p>{R&amp;D} {{R&amp;D}}</p><a href='http://a.fr/?n={R&amp;D}&amp;x=1'>x</a><img "
                                 "src=http://b.fr/{R&amp;D}.gif>{Prénoms}");
  EXPECT_EQ(content.GetText(), "{R&D},");
  EXPECT_EQ(content.HeaderInfos.Subject, "{R&D}!");
  EXPECT_THAT(content.ObjList(), ElementsAre("http://b.fr/{R&D}.gif"));
  ASSERT_EQ(content.Links.Items().size(), 2u);
  EXPECT_EQ(content.Links.Items()[1].Url, "http://a.fr/?n={R&D}&x=1");
  EXPECT_TRUE(content.Links.Items()[1].Tracked);
}

TEST(CampaignDocument, RulesFollowTheirColumn) {
  TCampaignDocument document;
  document.Content.SetText("{Ville}");
  document.References.Items = {{"Offer", {{"A", "", false, {{true, "ville", SeekKind::Equal, "Paris"}}}}}};
  document.ReplaceEverywhere("{Ville}", "{Town}");
  EXPECT_EQ(document.Content.GetText(), "{Town}");
  EXPECT_EQ(document.References.Items[0].Contents[0].Rules[0].Field, "Town");
}

TEST(MessageContent, AddressesAreReplacedWhole) {
  TMessageContent content;
  content.SetSource(
      "<img src=http://a.fr/a.png><img src='http://a.fr/a.png?2'><p "
      "style=\"background:url(&quot;http://a.fr/a.png&quot;)\">"
      "http://a.fr/a.png, http://p/?u=http://a.fr/a.png<!--[if mso]><v:fill src='http://a.fr/a.png'><![endif]-->");
  content.SetEmbedded("http://a.fr/a.png", false);
  content.SetText("(http://a.fr/a.png) http://a.fr/a.png.old http://a.fr/a.png.");
  content.ReplaceEverywhere("http://a.fr/a.png", "http://b.fr/?a&b");
  EXPECT_EQ(content.GetSource(), "<img src=\"http://b.fr/?a&amp;b\"><img src='http://a.fr/a.png?2'><p "
                                 "style=\"background:url(&quot;http://b.fr/?a&amp;b&quot;)\">"
                                 "http://b.fr/?a&amp;b, http://p/?u=http://a.fr/a.png<!--[if mso]><v:fill "
                                 "src='http://b.fr/?a&amp;b'><![endif]-->");
  EXPECT_EQ(content.GetText(), "(http://b.fr/?a&b) http://a.fr/a.png.old http://b.fr/?a&b.");
  EXPECT_THAT(content.EmbedList(), ElementsAre("http://a.fr/a.png?2"));

  // A text holds addresses without blanks.
  content.SetSource("<a href='http://a.fr/old list.pdf'>x</a>");
  content.SetText("See http://a.fr/old%20list.pdf");
  content.ReplaceEverywhere("http://a.fr/old list.pdf", "http://a.fr/new list.pdf");
  EXPECT_EQ(content.GetText(), "See http://a.fr/new%20list.pdf");
}

TEST(MessageContent, OnlyTheCharsetOfTheHeadChanges) {
  TMessageContent content;
  const std::string head =
      "<!DOCTYPE html><meta name=GENERATOR content='x &amp; y'><META content=\"text/html; charset=";
  content.SetSource(head + "Windows-1252; x\" http-equiv=Content-Type><meta charset=utf-8 ><p>1 €");
  EXPECT_EQ(content.GetSource(), head + "UTF-8; x\" http-equiv=Content-Type><meta charset=utf-8 ><p>1 €");
  content.SetProjectCharset("iso-8859-1");
  EXPECT_EQ(content.GetSource(),
            head + "iso-8859-1; x\" http-equiv=Content-Type><meta charset=\"iso-8859-1\" ><p>1 &euro;");
  content.SetProjectCharset("-1");
  EXPECT_EQ(content.GetProjectCharset(), "iso-8859-1"); // the last choice is the default
}

TEST(MessageContent, ToldBySourceWhetherThereIsHtml) {
  const std::pair<const char *, bool> cases[] = {
      {"", false},
      {"<html><head><title>T</title><style>p{}</style></head><body>\r\n <p><br></body>", false},
      {"<script>x</script><!-- x -->", false},
      {"<p>x", true},
      {"<img>", true},
      {"<a name=x></a>", false},
      {"<a href=x></a>", true},
      {"<body background=x>", true}};
  for (const auto &[html, has] : cases) {
    TMessageContent content;
    content.SetSource(html);
    EXPECT_EQ(content.HasHtml(), has) << html;
  }
}

TEST(MessageContent, ATextVersionThatNobodyHasWrittenFollowsTheHtml) {
  TMessageContent content;
  content.SetSource("<p>Template of {Town}</p>");
  content.SetText(EditorHtml2Text(content.GetSource(), true));
  content.ReplaceEverywhere("{Town}", "{City}");
  content.SetSource("<p>Own words of {City}</p>");
  EXPECT_EQ(TrimView(content.GetText()), "Own words of {City}");
  content.SetBoth("<p>Own words <a href=\"http://e.org/\">Bye</a></p>", "never taken");
  EXPECT_THAT(content.GetText(), testing::HasSubstr("http://e.org/"));
  content.SetSource(""); // all deleted, and taken back
  EXPECT_EQ(content.GetText(), "");
  content.SetSource("<p>Words</p>");
  EXPECT_EQ(TrimView(content.GetText()), "Words");
  content.SetText("written");
  content.SetSource("<p>Other words</p>");
  EXPECT_EQ(content.GetText(), "written");
}

TEST(MessageContent, ATextIsNoOlderBecauseTheProgramIsNewer) {
  const std::string html = "<p>Rake</p><ul><li>leaves</ul>";
  TIni stored;
  stored.WriteString("General", "TextOf", StringToMD5(TextsOfHtml(html)[1]));
  TMessageContent content;
  content.SetText("written");
  content.Load(html, stored, 3);
  EXPECT_FALSE(content.IsTextOlder());
  content.SetSource(html + "<p>Cut roses</p>");
  EXPECT_TRUE(content.IsTextOlder());
}

TEST(MessageContent, LinksOfTheContentAreFollowed) {
  TMessageContent content;
  ASSERT_EQ(content.Links.Items().size(), 1u);
  EXPECT_EQ(content.Links.Items()[0], (TTrackedLink{"-1", true, false, -1, 0}));
  content.SetSource("<a href='http://b.fr/x%20y'><form action=http://f.fr/><a href='javascript:x()'><A "
                    "HREF='Http://c.fr'><a href='http://a.fr'>");
  content.SetSource("<a href='http://b.fr/x%20y'><a href='http://d.fr/'>");
  std::string links;
  for (const auto &link : content.Links.Items())
    links += link.Url + (link.Tracked ? "+" : "-") + std::to_string(link.LinkId) + " ";
  EXPECT_EQ(links, "-1+-1 http://a.fr-1 http://b.fr/x%20y+0 http://d.fr/+2 ");
  EXPECT_FALSE(content.HaveYourUnsubscribeLink(UnsubscribeKind::Own));
  content.SetSource("<a href='HTTP://YourUnsubscribeLink'>");
  EXPECT_TRUE(content.HaveYourUnsubscribeLink(UnsubscribeKind::Own));
  EXPECT_FALSE(content.HaveYourUnsubscribeLink(UnsubscribeKind::Service));
}

TEST(MessageContent, ALinkThatComesBackHasTheMarksItHad) {
  TMessageContent content;
  const char *html = "<a href='http://a.fr/'></a><a href='http://b.fr/'></a><a href='http://c.fr/'></a>";
  content.SetSource(html);
  content.Change([](TMessageRecords &message) {
    message.Links.UnsubscribeTrackedLink("http://a.fr/", true);
    message.Links.RemoveTrackedLink("http://b.fr/");
  });
  const TTrackedLinks before = content.Links;
  content.SetSource("<a href='http://c.fr/'></a>");
  EXPECT_FALSE(content.Links.Find("http://a.fr/")->Tracked);
  TIni ini;
  content.SaveIncludedIni(ini);
  content.SetSource(html);
  EXPECT_TRUE(content.Links == before);

  const auto afterOpening = [&](const TIni &stored) {
    TMessageContent later;
    later.Load("<a href='http://c.fr/'></a>", stored, 3);
    later.SetSource(html);
    return later.Links;
  };
  EXPECT_TRUE(afterOpening(ini) == before) << "in the letter after the next";
  ini.EraseKey("General", "LeftTracked"); // as earlier versions have left it
  EXPECT_TRUE(afterOpening(ini).Find("http://a.fr/")->Tracked);
  EXPECT_TRUE(afterOpening(ini).Find("http://a.fr/")->Unsubscribe);
}

TEST(MessageContent, IncludedIniComesBack) {
  TTemporaryFolder folder;
  WriteFile(folder / "Preferences.ini", "");
  std::filesystem::create_directories(folder / "Html/Included");
  WriteFile(folder / "Html/Included/Été.png", "x");
  TMessageContent content;
  content.CampaignFolder = folder.Path();
  content.SetProjectCharset("iso-8859-1");
  content.SetSource("<img src='" + FileUrl(folder / "Html/Included/Été.png") +
                    "'><img src=http://a.fr/a.png><a href='http://a.fr/é'>");
  content.SetEmbedded("http://a.fr/a.png", false);
  content.SetEmbedded(FileUrl(folder / "Html/Included/Été.png"), false); // local files always travel with it
  content.Change([&](TMessageRecords &message) {
    message.Links.SetHits(0, 12);
    message.Links.UnsubscribeTrackedLink("http://a.fr/é", true);
    message.Attachments = {folder / "Prix €.pdf"};
  });
  TIni ini("[General]\r\nOther=1\r\n[ObjEntries]\r\nN7=old\r\n");
  content.SaveIncludedIni(ini);
  EXPECT_EQ(ini.ReadString("General", "Other"), "1");
  EXPECT_EQ(ini.Find("ObjEntries", "N7"), std::nullopt);
  EXPECT_EQ(ini.ReadString("General", "TrackedLinksSep"), "164");
  EXPECT_EQ(ini.ReadString("TrackedLinksEntries", "N1"), "1\xA4"
                                                         "0\xA4http://a.fr/\xE9\xA4"
                                                         "1\xA4"
                                                         "12");

  TMessageContent read;
  read.CampaignFolder = folder.Path();
  read.SetProjectCharset("iso-8859-1");
  EXPECT_FALSE(read.Load(content.GetSource(), TIni(ini.Text()), 3));
  EXPECT_EQ(read.ObjList(), content.ObjList());
  EXPECT_EQ(read.EmbedList(), content.EmbedList());
  EXPECT_EQ(read.EmbedList().size(), 1u);
  EXPECT_EQ(read.Attachments, content.Attachments);
  EXPECT_EQ(read.Links, content.Links);
}

TEST(MessageContent, APageWithoutEndOfLinksIsReadAtOnce) {
  constexpr int count = 50'000;
  std::string html;
  for (int i = count; i-- > 0;) html += "<a href=\"https://a.example/" + std::to_string(i) + "\">x</a> ";
  TMessageContent content;
  const auto start = std::chrono::steady_clock::now();
  content.SetSource(html);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20)) << "it took minutes";
  EXPECT_EQ(content.Links.Find("https://a.example/" + std::to_string(count - 1))->LinkId, 0) << "the first of the page";
  EXPECT_EQ(content.Links.Find("https://a.example/0")->LinkId, count - 1);
}

TEST(MessageContent, CampaignsOfOtherMachinesAreMended) {
  TTemporaryFolder folder;
  WriteFile(folder / "Preferences.ini", "");
  std::filesystem::create_directories(folder / "Html/Included");
  WriteFile(folder / "Html/Included/Logo.png", "x");
  const std::string logo = FileUrl(folder / "Html/Included/Logo.png");
  TMessageContent content;
  content.CampaignFolder = folder.Path();
  const TIni ini(
      "[General]\r\nObjCount=2000000000\r\nEmbedCount=2\r\nTrackedLinksCount=3\r\n"
      "[ObjEntries]\r\nN0= c:\\users\\ann\\summer\\html\\included\\Logo.png\r\n"
      "[EmbedEntries]\r\nN0=C:\\Users\\Ann\\Summer\\Html\\Included\\logo.PNG\r\nN1=http://a.fr/{Email}.png\r\n"
      "[TrackedLinksEntries]\r\nN0=1\t7\thttp://a.fr/x y\r\nN1=1\txyz\thttp://b.fr\r\n");
  EXPECT_TRUE(content.Load("<img src=\"C:\\Users\\Ann\\Summer\\Html\\Included\\logo.PNG\"><a href='http://a.fr/x%20y'>",
                           ini, 3));
  EXPECT_EQ(content.GetSource(), "<img src=\"" + logo + "\"><a href='http://a.fr/x%20y'>");
  EXPECT_THAT(content.ObjList(), ElementsAre(logo));
  EXPECT_THAT(content.EmbedList(), ElementsAre(logo));
  ASSERT_EQ(content.Links.Items().size(), 2u); // that of the opening is added
  EXPECT_EQ(content.Links.Items()[1], (TTrackedLink{"http://a.fr/x%20y", true, false, 7, 0}));
}
