#include "campaign/MessageContent.h"
#include "shared/Files.h"
#include "shared/Paths.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

TEST(MessageContent, ReferencesBecomeAbsoluteAndAreListed) {
  TTemporaryFolder folder;
  WriteFile(folder / "a b.png", "x");
  const std::string picture = FileUrl(folder / "a b.png");

  TMessageContent content;
  content.SetSourceUrl(FileUrl(folder / "page.html"));
  content.SetSource("<body background='none.png'><IMG  alt=x src='a%20b.png'>  <a href='#top'>t</a><a href=http://a.fr/?x=1&y=2>l</a>"
                    "<noscript><img src=http://b.fr/count.gif></noscript><img src='http://c.fr/{Email}.gif'>"
                    "<style>p { background-image : url( 'a b.png' ) }</style>");
  EXPECT_EQ(content.GetSource(),
            "<body background='none.png'><IMG  alt=x src='" + picture + "'>  <a href='#top'>t</a><a href=http://a.fr/?x=1&amp;y=2>l</a>"
            "<noscript><img src=http://b.fr/count.gif></noscript><img src='http://c.fr/{Email}.gif'>"
            "<style>p { background-image : url( '" + picture + "' ) }</style>");
  EXPECT_THAT(content.ObjList(), ElementsAre(picture, "http://c.fr/{Email}.gif"));
  EXPECT_THAT(content.EmbedList(), ElementsAre(picture));
  EXPECT_THAT(content.ContentLinks(), ElementsAre("http://a.fr/?x=1&y=2"));

  content.SetSource("<p>");
  EXPECT_THAT(content.ObjList(), IsEmpty());
  EXPECT_FALSE(content.Links.Find("http://a.fr/?x=1&y=2")->Tracked);
}

TEST(MessageContent, ABaseHoldsForTheWholePageAndGoes) {
  TMessageContent content;
  content.SetSource("<link href=s.css><base href='http://a.fr:81/dir/page.htm?q'><img src=../x.gif><a href='?p=http://b/../c'><a href=//d.fr><a href=http://e.fr>");
  EXPECT_EQ(content.GetSource(), "<link href=\"http://a.fr:81/dir/s.css\"><img src=\"http://a.fr:81/x.gif\">"
                                 "<a href='http://a.fr:81/dir/page.htm?p=http://b/../c'><a href=\"http://d.fr/\"><a href=http://e.fr>");
}

TEST(MessageContent, FieldsAreRenamedEverywhere) {
  TMessageContent content;
  content.SetSource("<p>{PR&eacute;nom} {{prénom}}</p><a href='http://a.fr/?n={Prénom}&amp;x=1'>x</a><img src=http://b.fr/{Prénom}.gif>{Prénoms}");
  content.SetText("{Prénom},");
  content.HeaderInfos.Subject = "{prénom}!";
  content.ReplaceEverywhere("{Prénom}", "{R&D}");
  EXPECT_EQ(content.GetSource(), "<p>{R&amp;D} {{R&amp;D}}</p><a href='http://a.fr/?n={R&amp;D}&amp;x=1'>x</a><img src=http://b.fr/{R&amp;D}.gif>{Prénoms}");
  EXPECT_EQ(content.GetText(), "{R&D},");
  EXPECT_EQ(content.HeaderInfos.Subject, "{R&D}!");
  EXPECT_THAT(content.ObjList(), ElementsAre("http://b.fr/{R&D}.gif"));
  ASSERT_EQ(content.Links.Items().size(), 1u);
  EXPECT_EQ(content.Links.Items()[0].Url, "http://a.fr/?n={R&D}&x=1");
  EXPECT_TRUE(content.Links.Items()[0].Tracked);
}

TEST(MessageContent, AddressesAreReplacedWhole) {
  TMessageContent content;
  content.SetSource("<img src=http://a.fr/a.png><img src='http://a.fr/a.png?2'><p style=\"background:url(&quot;http://a.fr/a.png&quot;)\">"
                    "http://a.fr/a.png, http://p/?u=http://a.fr/a.png<!--[if mso]><v:fill src='http://a.fr/a.png'><![endif]-->");
  content.SetEmbedded("http://a.fr/a.png", false);
  content.SetText("(http://a.fr/a.png) http://a.fr/a.png.old http://a.fr/a.png.");
  content.ReplaceEverywhere("http://a.fr/a.png", "http://b.fr/?a&b");
  EXPECT_EQ(content.GetSource(), "<img src=\"http://b.fr/?a&amp;b\"><img src='http://a.fr/a.png?2'><p style=\"background:url(&quot;http://b.fr/?a&amp;b&quot;)\">"
                                 "http://b.fr/?a&amp;b, http://p/?u=http://a.fr/a.png<!--[if mso]><v:fill src='http://b.fr/?a&amp;b'><![endif]-->");
  EXPECT_EQ(content.GetText(), "(http://b.fr/?a&b) http://a.fr/a.png.old http://b.fr/?a&b.");
  EXPECT_THAT(content.EmbedList(), ElementsAre("http://a.fr/a.png?2"));
}
