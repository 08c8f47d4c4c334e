#include "templates/TemplateGallery.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "support/TestSession.h"
#include <filesystem>
#include <gmock/gmock.h>
#include <regex>

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

class TemplateGallery : public testing::Test {
protected:
  TemplateGallery() {
    SetLanguage("us");
    LoadLanguage();
    std::filesystem::remove_all(own);
  }
  void Put(const std::string &path) const {
    ForcePath(FolderOf(path));
    WriteFile(path, "x");
  }
  std::vector<std::string> Names() {
    gallery.ReadFolders();
    std::vector<std::string> names;
    for (const TThemeGroupObject &category : gallery.LocalCategories()) names.push_back(category.Name);
    return names;
  }
  const TThemeGroupObject &Category(std::string_view name) {
    return *std::ranges::find(gallery.LocalCategories(), name, &TThemeGroupObject::Name);
  }

  const std::string own = GetMyTemplatesFolder();
  TTestSession session;
  TTemplateGallery gallery{session};
};

TEST_F(TemplateGallery, ShowsShippedOwnAndInstalledCategories) {
  EXPECT_THAT(Names(), ElementsAre("Free", "Layouts", "My templates"));
  EXPECT_TRUE(gallery.HasOldCategories());
  EXPECT_THAT(gallery.NewCategories(), testing::SizeIs(1));

  const std::string pack = session.Disk / "pack/";
  Put(pack + "Extra/One/One.html");
  Put(pack + "Free/Two/Two.html");
  Put(pack + "Notes/readme.txt");
  session.Settings.Write("\\Brix Software\\Newsletters", "Path", pack.substr(0, pack.size() - 1));
  EXPECT_THAT(Names(), ElementsAre("Extra", "Free", "Layouts", "My templates"));
  EXPECT_EQ(Category("Free").Path, pack + "Free/") << "the later folder takes the place of the earlier one";
  session.Folders.Campaigns = pack + "Extra/";
  EXPECT_THAT(Names(), testing::Not(Contains("Extra"))) << "a work folder holds no templates";
}

TEST_F(TemplateGallery, TitlesAreInTheLanguageOfThePerson) {
  SetLanguage("de");
  LoadLanguage();
  EXPECT_THAT(Names(), ElementsAre("Kostenlos", "Layouts", "Meine Vorlagen"));
  std::vector<std::string> titles;
  for (const TGalleryTemplate &each : gallery.TemplatesOf(Category("Kostenlos"))) {
    titles.push_back(each.Title);
    EXPECT_TRUE(FileNameOf(TTemplateGallery::PageOf(Category("Kostenlos"), each)).starts_with("de_")) << each.Name;
    EXPECT_TRUE(FileNameOf(each.OnDisk.Picture).starts_with("de_")) << each.Name;
  }
  EXPECT_THAT(titles, ElementsAre("Brief", "Danke", "Neues aus dem Laden", "Willkommen"));
}

TEST_F(TemplateGallery, ShippedOnesAreWholeInEachLanguage) {
  size_t designs = 0;
  for (const char *base : {"Templates/", "OnlineTemplates/"})
    for (const TSubFolder &folder : GetFolders(AssetsFolder() + base))
      for (const char *language : {"fr", "us", "de", "es"})
        for (const TTemplateOnDisk &each : TemplatesIn(AssetsFolder() + base + folder.name + "/", language)) {
          ++designs;
          EXPECT_EQ(each.Language, language)
              << each.Name << ": setup/make-template-thumbnails draws the missing picture";
          const std::string page = PageOf(each, AssetsFolder() + base + folder.name + "/", language);
          ASSERT_NE(page, "");
          const std::string html = ReadFile(page), source = "src=\"";
          EXPECT_FALSE(std::regex_search(html, std::regex("<title|style=\"display:none|alt=\"[^\"]")))
              << page << ": what nobody sees would be sent by somebody who wrote another message";
          for (size_t at = html.find(source); at != html.npos; at = html.find(source, at + 1)) {
            const size_t name = at + source.size();
            EXPECT_TRUE(FileExists(FolderOf(page) + html.substr(name, html.find('"', name) - name))) << page;
          }
        }
  EXPECT_GE(designs, 4u * 20u);
}

TEST_F(TemplateGallery, OnlineCategoriesNeverReachTheDisk) {
  TTemplateCatalogue catalogue;
  catalogue.Categories.push_back({.Id = "../../etc", .Names = {{1, "Shop"}}});
  catalogue.Categories[0].Templates.push_back({.Names = {{0, "Promo"}}, .Id = "x"});
  gallery.SetCatalogue(catalogue);
  gallery.ReadFolders();
  const TThemeGroupObject online = gallery.NewCategories().at(1);
  EXPECT_EQ(online.Name, "Shop");
  EXPECT_TRUE(online.IsOnline());
  EXPECT_FALSE(online.IsOwn());
  EXPECT_EQ(TTemplateGallery::OnlineId(online), "../../etc");
  ASSERT_EQ(gallery.TemplatesOf(online).size(), 1u);
  EXPECT_EQ(gallery.TemplatesOf(online)[0].Title, "") << "it has no English name";
}

TEST_F(TemplateGallery, RenamingTakesPageFolderAndPictureAlong) {
  for (const char *file : {"Promo/Promo.html", "Promo/fr_Promo.htm", "Promo/Files/a.png", "[ Thumbnails ]/Promo.png"})
    Put(own + file);
  TTemplateGallery::Rename(own, "Promo", "Spring");
  const TFiles files = FilesBelow(own);
  std::vector<std::string> names;
  for (const auto &[name, content] : files) names.push_back(name);
  EXPECT_THAT(names, ElementsAre("Spring/Files/a.png", "Spring/Spring.html", "Spring/fr_Spring.htm",
                                 "[ Thumbnails ]/Spring.png"));
}

TEST_F(TemplateGallery, RenamingThatFailsChangesNothing) {
  for (const char *file : {"Promo/Promo.html", "Promo/Files/a.png", "[ Thumbnails ]/Promo.png"}) Put(own + file);
  // What can't be read as a file can't be copied, also by root.
  std::filesystem::create_symlink("loop", own + "Promo/loop");
  const TFiles before = FilesBelow(own + "[ Thumbnails ]/");
  EXPECT_THROW(TTemplateGallery::Rename(own, "Promo", "Spring"), EFileError);
  EXPECT_TRUE(FileExists(own + "Promo/Promo.html"));
  EXPECT_TRUE(FileExists(own + "Promo/Files/a.png"));
  EXPECT_FALSE(DirectoryExists(own + "Spring"));
  EXPECT_EQ(FilesBelow(own + "[ Thumbnails ]/"), before);
}

TEST_F(TemplateGallery, DeletingTakesOneTemplateAndNothingElse) {
  for (const char *file : {"Promo/Promo.html", "Other/Other.html", "[ Thumbnails ]/Promo.png"}) Put(own + file);
  for (const char *name : {"", ".", "..", "[ Thumbnails ]", "Other/..", "../My Templates"})
    TTemplateGallery::Delete(own, name);
  EXPECT_EQ(FilesBelow(own).size(), 3u);
  TTemplateGallery::Delete(own, "Promo");
  EXPECT_THAT(FilesBelow(own), ElementsAre(testing::Pair("Other/Other.html", "x")));
}
