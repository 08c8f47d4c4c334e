#include "templates/files/TemplateFiles.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;

class TemplateFiles : public testing::Test {
protected:
  void Put(const std::string &name) const {
    ForcePath(FolderOf(category + name));
    WriteFile(category + name, "x");
  }
  /// What a person of this language sees: names of pictures.
  std::vector<std::string> Shown(const char *language) const {
    std::vector<std::string> names;
    for (const TTemplateOnDisk &each : TemplatesIn(category, language)) names.push_back(FileNameOf(each.Picture));
    return names;
  }
  TTemporaryFolder disk;
  const std::string category = disk / "Shop/";
};

TEST_F(TemplateFiles, EachIsShownOnceAndItsPageHasTheLanguageOfThePicture) {
  for (const char *file : {"Promo/us_Promo.html", "Promo/fr_Promo.htm", "Promo/de_Promo.html"}) Put(file);
  Put("[ Thumbnails ]/us_Promo.png");
  EXPECT_THAT(Shown("fr"), ElementsAre("us_Promo.png"));
  EXPECT_THAT(PageOf(TemplatesIn(category, "fr")[0], category, "fr"), EndsWith("Promo/us_Promo.html"));
  Put("[ Thumbnails ]/de_Promo.png");
  EXPECT_THAT(Shown("fr"), ElementsAre("us_Promo.png"));
  Put("[ Thumbnails ]/fr_Promo.png");
  EXPECT_THAT(Shown("fr"), ElementsAre("fr_Promo.png"));
  EXPECT_THAT(PageOf(TemplatesIn(category, "fr")[0], category, "fr"), EndsWith("Promo/fr_Promo.htm"));
  EXPECT_THAT(Shown("de"), ElementsAre("de_Promo.png"));
}

TEST_F(TemplateFiles, ThePageIsAFileNamedAfterTheTemplate) {
  Put("Promo/Promo.html_files/a.html");
  Put("Promo/other.html");
  EXPECT_EQ(TemplateIsOnDisk("Promo", category, "fr"), "");
  Put("Promo/promo.HTM");
  EXPECT_THAT(TemplateIsOnDisk("Promo", category, "fr"), EndsWith("/promo.HTM"));
  Put("Promo/fr_Promo.htm");
  EXPECT_THAT(TemplateIsOnDisk("Promo", category, "fr"), EndsWith("/fr_Promo.htm"));
  for (const char *name : {"", "..", "[ Thumbnails ]"}) EXPECT_EQ(TemplateIsOnDisk(name, category, "fr"), "") << name;
}

TEST_F(TemplateFiles, ANameMayLookLikeALanguage) {
  Put("My_offer/My_offer.html");
  Put("[ Thumbnails ]/My_offer.png");
  ASSERT_EQ(TemplatesIn(category, "fr").size(), 1u);
  EXPECT_EQ(TemplatesIn(category, "fr")[0].Name, "My_offer");
  CleanThumbs(category);
  EXPECT_THAT(Shown("fr"), ElementsAre("My_offer.png"));
}

TEST_F(TemplateFiles, PicturesOfDeletedTemplatesGo) {
  Put("Promo/fr_Promo.html");
  for (const char *file : {"fr_Promo.png", "us_Promo.png", "fr_Gone.png", "Gone.png"})
    Put(std::string("[ Thumbnails ]/") + file);
  CleanThumbs(category);
  EXPECT_TRUE(FileExists(category + "[ Thumbnails ]/us_Promo.png"));
  EXPECT_FALSE(FileExists(category + "[ Thumbnails ]/fr_Gone.png"));
  EXPECT_FALSE(FileExists(category + "[ Thumbnails ]/Gone.png"));
}

TEST_F(TemplateFiles, OldNamesBecomeThePresentOnes) {
  Put("[ Vignettes ]/Promo.png");
  Put("Icone.png");
  ConvertOldNames(category);
  EXPECT_TRUE(FileExists(category + "[ Thumbnails ]/Promo.png"));
  EXPECT_TRUE(FileExists(category + "Icon.png"));
}
