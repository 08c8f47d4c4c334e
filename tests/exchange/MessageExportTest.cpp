/*
 * Checks what leaves the program as a page, a template or a text file. Each test queues the
 * person's answers in session.Person first, then calls the exporter, which takes them in that
 * order, and finally looks at the files. Most of the care goes to names and folders that exist
 * already: what belongs to somebody else has to survive.
 */
#include "exchange/MessageExport.h"
#include "base/Files.h"
#include "exchange/ExchangeFixture.h"
#include "message/LinkPlaces.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include <gmock/gmock.h>

class MessageExport : public ExchangeFixture {
protected:
  MessageExport() {
    const std::string picture = CopyFile2Campaign(folder, "a.png", "picture");
    Content().SetSource("<meta charset=UTF-8><img src=\"" + FileUrl(picture) + "\">");
  }
  TMessageExport exporter{session};
};

TEST_F(MessageExport, AFileHasItsPicturesBesideIt) {
  // Only the last extension is dropped for the folder's name: "out.v1.html" gives "out.v1".
  const std::string file = session.Disk / "out.v1.html", files = session.Disk / (Loc("qsFilesOf") + " out.v1/");
  session.Person.AnswerFile(file);
  exporter.HtmlToFile();
  EXPECT_THAT(ReadFile(file), testing::HasSubstr("%20out.v1/a.png\""));
  EXPECT_EQ(ReadFile(files + "a.png"), "picture");

  // A file that the export didn't write makes it ask before the folder is replaced; No leaves the
  // file alone.
  WriteFile(files + "other.txt", "of the person");
  session.Person.AnswerFile(file);
  session.Person.Answer(Modal::No);
  exporter.HtmlToFile();
  EXPECT_TRUE(FileExists(files + "other.txt"));
}

TEST_F(MessageExport, TemplatesHavePlainNamesAndReplaceOnlyTheirOwn) {
  const std::string templates = GetMyTemplatesFolder();
  ForcePath(templates + "[ Thumbnails ]");
  WriteFile(templates + "[ Thumbnails ]/Promo.png", "thumbnail");
  // Four names that are turned down, each followed by a new question. The last is the folder of
  // thumbnails in other letters, so case doesn't count.
  for (const char *refused : {"", "..", " . ", "[ thumbnails ]"}) session.Person.AnswerText(refused);
  session.Person.AnswerText("../Promo");
  exporter.HtmlToTemplates();
  // "../Promo" has become "_._Promo", a plain name that stays inside the templates folder.
  EXPECT_EQ(ReadFile(templates + "_._Promo/Files/a.png"), "picture");

  session.Person.AnswerText("Promo");
  exporter.HtmlToTemplates();
  // The thumbnail showed an earlier template of this name and goes when a new one takes its place.
  EXPECT_FALSE(FileExists(templates + "[ Thumbnails ]/Promo.png"));
  WriteFile(templates + "Promo/old", "");
  // Finds "Promo" in spite of the case. Yes leads to the question for another name, so the old
  // folder stays; No, further down, replaces it.
  session.Person.AnswerText("promo");
  session.Person.Answer(Modal::Yes);
  session.Person.AnswerText("Promo 2");
  exporter.HtmlToTemplates();
  EXPECT_TRUE(FileExists(templates + "Promo/old"));
  EXPECT_TRUE(FileExists(templates + "Promo 2/Promo 2.html"));
  session.Person.AnswerText("promo");
  session.Person.Answer(Modal::No);
  exporter.HtmlToTemplates();
  EXPECT_FALSE(FileExists(templates + "Promo/old"));
  EXPECT_TRUE(FileExists(templates + "Promo/Promo.html"));
  EXPECT_TRUE(DirectoryExists(templates + "[ Thumbnails ]"));
}

TEST_F(MessageExport, ATemplateUnsubscribesFromWhoeverSendsIt) {
  // This address differs from the sender's, so it must come through unchanged, while the link to
  // the sender's own address becomes the placeholder.
  const std::string own =
      "<a href=\"" + MailToUnsubscribe("stop@agency.example") + "\">b</a>"; // a person has chosen it
  Content().Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "info@shoes.example"; });
  Content().SetSource("<a href=\"" + MailToUnsubscribe("info@shoes.example") + "\">a</a>" + own);
  session.Person.AnswerText("Shoes");
  exporter.HtmlToTemplates();
  EXPECT_THAT(ReadFile(GetMyTemplatesFolder() + "Shoes/Shoes.html"),
              AllOf(HasSubstr("<a href=\"" + std::string(UnsubscribePlaceholder) + "\">a</a>"), HasSubstr(own)));
}

TEST_F(MessageExport, TheTextVersionIsWrittenAsItIs) {
  // The accent and the CRLF would both show a conversion on the way out.
  Content().SetText("café\r\n");
  session.Person.AnswerFile(session.Disk / "a.txt");
  exporter.TextToFile();
  EXPECT_EQ(ReadFile(session.Disk / "a.txt"), "café\r\n");
}
