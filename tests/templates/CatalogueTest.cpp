#include "templates/files/Catalogue.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(Catalogue, IsReadFromAnyDepthAndNewestFirst) {
  const TTemplateCatalogue catalogue = DeserializeOnlineTemplates(R"x(<DataStream>
    <coolname lng="fr" value="of nobody"/><template category="later" id="lost" date="1"/>
    <authentication value="true"/><part><infomail value="true"/>
    <category id="shop" imgURL="http://a.example/i.png"><COOLNAME lng="de" value="Einkaufen"/>
      <template category="shop" id="a" date="2010-01-05"><url name="zip" value="https://a.example/a.zip"/></template>
      <template category="shop" id="b" date="2011-03-01"><coolname lng="us" value="B &amp; co"/>
        <url name="details" value="file:///etc/passwd"/><author name="Zoé" url="javascript:alert(1)"/></template>
    </category></part>
    <template category="shop" id="c" date="2009-12-31"/></DataStream>)x");
  EXPECT_TRUE(catalogue.Authentication);
  EXPECT_TRUE(catalogue.InfoMail);
  ASSERT_EQ(catalogue.Categories.size(), 1u);
  const auto &templates = catalogue.Categories[0].Templates;
  ASSERT_EQ(templates.size(), 3u);
  EXPECT_THAT((std::vector{templates[0].Id, templates[1].Id, templates[2].Id}), ElementsAre("b", "a", "c"));
  EXPECT_EQ(GetCoolname(catalogue.Categories[0].Names, "DE"), "Einkaufen");
  EXPECT_EQ(GetCoolname(catalogue.Categories[0].Names, "fr"), "");
  EXPECT_EQ(GetCoolname(templates[0].Names, "us"), "B & co");
  EXPECT_EQ(templates[0].AuthorName, "Zoé");
  EXPECT_EQ(templates[0].AuthorUrl + templates[0].DetailsUrl, "") << "addresses lead to web servers only";
  EXPECT_EQ(templates[1].ZipUrl, "https://a.example/a.zip");
}

TEST(Catalogue, ComesBackAsTheServiceWroteIt) {
  TTemplateCatalogue written{.Authentication = true};
  written.Categories.push_back(
      {.Id = "Été & co", .ImageUrl = "http://a.example/1", .Names = {{0, "\"Été\""}, {3, "<b>"}}});
  written.Categories[0].Templates.push_back(
      {.Names = {{2, "Ü"}}, .Id = "x", .Date = "2026", .SnapshotUrl = "http://a.example/?a=1&b=2"});
  const TTemplateCatalogue read = DeserializeOnlineTemplates(SerializeOnlineTemplates(written));
  ASSERT_EQ(read.Categories.size(), 1u);
  EXPECT_EQ(read.Categories[0].Names, written.Categories[0].Names);
  EXPECT_EQ(read.Categories[0].Templates.at(0).SnapshotUrl, "http://a.example/?a=1&b=2");
  EXPECT_FALSE(read.InfoMail);
  EXPECT_TRUE(DeserializeOnlineTemplates("no <xml").Categories.empty());
}
