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
  content.SetSource("<link href=s.css><base href='http://a.fr:81/dir/page.htm'><img src=../x.gif>");
  EXPECT_EQ(content.GetSource(), "<link href=\"http://a.fr:81/dir/s.css\"><img src=\"http://a.fr:81/x.gif\">");
}
