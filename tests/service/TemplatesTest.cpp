// Templates as the programs get them from the real service.
#include "base/Files.h"
#include "base/Paths.h"
#include "online/HttpClient.h"
#include "peers/ServiceClient.h"
#include "shared/Archive.h"
#include "shared/Strings.h"
#include "support/TestFolders.h"
#include "templates/files/Catalogue.h"
#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Posts a form with the service's secret, as a program does. A path such as "/qv/templates" is put
// after the service's own address, while an address taken from a catalogue already starts with
// http and is used whole. The body must already be URL-encoded. Whoever needs the HTTP status
// passes a pointer for it; the others get only the content.
std::string PostForm(const TServicePeer &service, const std::string &url, const std::string &body,
                     int *status = nullptr) {
  TRequestHttpParams request;
  request.SetAddress(ParseURL(url.starts_with("http") ? url : service.ProgramsUrl() + url));
  request.ServiceSecret = service.Secret();
  request.IsGet = false;
  request.PostData = body;
  const int answered = RequestHttp(request);
  if (status) *status = answered;
  return request.Content;
}

/// As a browser, which doesn't know the secret.
int Visit(const std::string &url, std::string &content) {
  TRequestHttpParams request;
  request.SetAddress(ParseURL(url));
  const int status = RequestHttp(request);
  content = request.Content;
  return status;
}

// The default login is empty and asks for German, which is why the page in the archive is later
// expected to say "Alles muss raus".
TTemplateCatalogue CatalogueOf(const TServicePeer &service, const std::string &login = "email=&password=&lng=de") {
  return DeserializeOnlineTemplates(PostForm(service, "/qv/templates", login));
}

// Writes the archive to disk, unpacks it into "files/" beside it and returns the names that
// ExtractArchive lists. The folder must end with a slash, since the names are simply appended to
// it.
std::vector<std::string> FilesOf(const std::string &zip, const std::string &folder) {
  ForcePath(folder);
  WriteFile(folder + "a.zip", zip);
  return ExtractArchive(folder + "a.zip", folder + "files/");
}

// The result points into the catalogue, so it is valid only while the catalogue lives and its
// categories stay unchanged. It is null for an unknown id, which callers check with ASSERT_TRUE
// before they use it.
const TCatalogueCategory *Find(const TTemplateCatalogue &catalogue, std::string_view id) {
  const auto found = std::ranges::find(catalogue.Categories, id, &TCatalogueCategory::Id);
  return found == catalogue.Categories.end() ? nullptr : &*found;
}

} // namespace

TEST(ServiceTemplates, ItBringsDesignsWithPicturesAndOnePageInTheAskedLanguage) {
  const TServicePeer service;
  const TTemplateCatalogue catalogue = CatalogueOf(service);
  EXPECT_TRUE(catalogue.Authentication) << "everybody is accepted while there are no logins";
  size_t designs = 0;
  std::string content;
  for (const TCatalogueCategory &category : catalogue.Categories) {
    EXPECT_EQ(Visit(category.ImageUrl, content), 200) << category.Id;
    for (const TTemplateDefinition &each : category.Templates) {
      ++designs;
      EXPECT_EQ(Visit(each.SnapshotUrl, content), 200) << each.Id;
      // A PNG file has these letters right after its first byte, so a text page answered with 200
      // doesn't pass for a picture.
      EXPECT_THAT(content, HasSubstr("PNG"));
    }
  }
  // Lower limits, so that further designs can be added without touching this test.
  EXPECT_GE(designs, 12u);
  EXPECT_GE(catalogue.Categories.size(), 4u);

  const TCatalogueCategory *shop = Find(catalogue, "Shop");
  ASSERT_TRUE(shop);
  EXPECT_EQ(GetCoolname(shop->Names, "de"), "Shop");
  const auto sale = std::ranges::find(shop->Templates, "Sale", &TTemplateDefinition::Id);
  ASSERT_NE(sale, shop->Templates.end());
  const TTemporaryFolder disk;
  // ElementsAre also checks the order: the page comes first, then its picture in the "Files"
  // folder that the page refers to. The archive comes from the address in the catalogue, asked for
  // with the secret.
  EXPECT_THAT(FilesOf(PostForm(service, sale->ZipUrl, "email=&password="), disk.Path()),
              ElementsAre("Sale.html", "Files/hero.png"));
  EXPECT_THAT(ReadFile(disk / "files/Sale.html"), HasSubstr("Alles muss raus"));
  // The language is added with "&", so DetailsUrl must already contain a query. The page then
  // answers in French although the catalogue was asked for in German.
  EXPECT_EQ(Visit(sale->DetailsUrl + "&lng=fr", content), 200);
  EXPECT_THAT(content, HasSubstr("Promotion"));
  EXPECT_EQ(Visit(service.ProgramsUrl() + "/pages/templates?from=program&lng=fr", content), 200);
  EXPECT_THAT(content, HasSubstr("Promotion"));
  EXPECT_EQ(Visit(sale->ZipUrl, content), 403) << "files are for programs";
}

TEST(ServiceTemplates, ACompanyCopiesItsOwnOnes) {
  const TServicePeer service;
  // The folder name becomes the category's id. Its accent, spaces and ampersand have to survive
  // the way from the disk through the catalogue and the addresses built from it.
  const std::string own = service.Data() + "Templates/Zoé & co/";
  ForcePath(own + "Promo/Files/");
  WriteFile(own + "Promo/Promo.html", "<img src='Files/a.png'>");
  WriteFile(own + "Promo/Files/a.png", "x");
  // Pictures lie beside the templates, under the template's name. This folder must not turn up as
  // a template itself, so the category is expected to have exactly one.
  ForcePath(own + "[ Thumbnails ]/");
  WriteFile(own + "[ Thumbnails ]/Promo.png", "first");
  const TTemplateCatalogue catalogue = CatalogueOf(service);
  const TCatalogueCategory *category = Find(catalogue, "Zoé & co");
  ASSERT_TRUE(category);
  ASSERT_EQ(category->Templates.size(), 1u);
  const TTemplateDefinition &promo = category->Templates[0];
  EXPECT_EQ(GetCoolname(promo.Names, "es"), "Promo");
  std::string content;
  Visit(promo.SnapshotUrl, content);
  EXPECT_EQ(content, "first");
  WriteFile(own + "[ Thumbnails ]/Promo.png", "second");
  Visit(promo.SnapshotUrl, content);
  EXPECT_EQ(content, "second") << "the same address gives the changed picture";
  const TTemporaryFolder disk;
  EXPECT_THAT(FilesOf(PostForm(service, promo.ZipUrl, "email=&password="), disk.Path()),
              ElementsAre("Promo.html", "Files/a.png"));
  Visit(service.ProgramsUrl() + "/pages/templates?lng=fr", content);
  EXPECT_THAT(content, testing::Not(HasSubstr("Zoé"))) << "what isn't published yet is nobody's business";
  // Any status but 200 will do. The second key decodes to "../Service.db", so a key must never
  // lead to a file outside the templates.
  for (const char *key : {"00000000000000000000000000000000", "..%2FService.db"})
    EXPECT_NE(Visit(service.ProgramsUrl() + "/pages/templates/" + key, content), 200);
}

TEST(ServiceTemplates, LoginsAreAddedOnTheCommandLineAndStoredAsHashes) {
  const TServicePeer service;
  // Data() ends with a slash, which has to go before FolderOf can give the parent: "/t/Data/"
  // becomes "/t/Data", then "/t/", and the settings are "/t/Service.ini".
  const std::string settings = FolderOf(service.Data().substr(0, service.Data().size() - 1)) + "Service.ini";
  // The password goes in through standard input and not as an argument. It stands in single quotes
  // for the shell, so it can't contain one itself. The result is 0 only if the command succeeded.
  const auto add = [&](const std::string &password) {
    return std::system(("printf '%s\\n' '" + password + "' | '" + ProgramFolderOfBuild() +
                        "TovarelleService' --settings '" + settings +
                        "' --add-template-login anna@a.example >/dev/null 2>&1")
                           .c_str());
  };
  // The second call for the same address replaces the first password, so one line is stored and
  // "wrong first" is refused below. An empty password is an error.
  ASSERT_EQ(add("wrong first"), 0);
  ASSERT_EQ(add("p&1 x"), 0);
  EXPECT_NE(add(""), 0);
  const std::string stored = ReadFile(service.Data() + "TemplateLogins");
  EXPECT_THAT(stored, testing::Not(HasSubstr("p&1")));
  EXPECT_EQ(ParseTokens(stored, "\n").size(), 1u);

  const std::string good = "email=Anna%40a.example&password=p%261+x";
  EXPECT_TRUE(CatalogueOf(service, good).Authentication);
  // A replaced password, no login at all and an address that was never added. Each still gets the
  // categories, but their archives only with the good login; "PK" is how a ZIP file begins.
  for (const char *bad :
       {"email=anna%40a.example&password=wrong+first", "email=&password=", "email=zoe%40a.example&password=p"}) {
    const TTemplateCatalogue catalogue = CatalogueOf(service, bad);
    EXPECT_FALSE(catalogue.Authentication) << bad;
    ASSERT_FALSE(catalogue.Categories.empty());
    const std::string zip = catalogue.Categories[0].Templates.at(0).ZipUrl;
    EXPECT_EQ(PostForm(service, zip, bad), "authentication failed");
    EXPECT_THAT(PostForm(service, zip, good), testing::StartsWith("PK"));
  }
}

TEST(ServiceTemplates, WhoWantsNewsStandsInAnOnlineList) {
  const TServicePeer service;
  const auto choose = [&](const char *login, const char *wanted) {
    return PostForm(service, "/qv/templates/news", std::string("login=") + login + "&password=p&infomail=" + wanted);
  };
  EXPECT_EQ(choose("anna%40a.example", "1"), "OK");
  EXPECT_EQ(choose("zoe%40a.example", "1"), "OK");
  EXPECT_EQ(choose("Anna%40a.example", "1"), "OK");
  EXPECT_EQ(choose("", "1"), "authentication failed") << "nobody can be written to without an address";
  // The address decodes to two addresses with a line break between them. As the list has one
  // address per line, accepting it would enter both.
  EXPECT_EQ(choose("a%40a.example%0D%0Ab%40a.example", "1"), "authentication failed");
  // Anna chose twice, the second time with a capital. Her old line is gone and the new one stands
  // at the end, after Zoe's, so an address is in the list once whatever its capitals.
  EXPECT_EQ(ReadFile(service.Data() + "Lists/Template news.txt"), "zoe@a.example\r\nAnna@a.example\r\n");
  EXPECT_TRUE(CatalogueOf(service, "email=anna%40a.example&password=p").InfoMail);
  EXPECT_EQ(choose("zoe%40a.example", "0"), "OK");
  EXPECT_FALSE(CatalogueOf(service, "email=zoe%40a.example&password=p").InfoMail);
  EXPECT_THAT(Ask(service, "/qv/list?ac=list_enum&id=1"), HasSubstr("Template news\t1"));
}
