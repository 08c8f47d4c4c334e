#include "composition/Attachments.h"
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "shared/FileTrees.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

namespace {

class AttachmentsOfACampaign : public testing::Test {
protected:
  void SetUp() override {
    document.Folder = document.Content.CampaignFolder = disk / "Spring/";
    document.SaveNew();
    for (const char *folder : {"one/", "two/"}) {
      ForcePath(disk / folder);
      WriteFile(disk / folder + "a.pdf", folder);
    }
  }
  std::vector<std::string> Files() const {
    std::vector<std::string> names;
    for (const std::string &file : GetFiles(document.Folder + "Attached/", "*.*")) names.push_back(ReadFile(file));
    std::sort(names.begin(), names.end());
    return names;
  }
  TTemporaryFolder disk;
  TCampaignDocument document;
  TScriptedAsk ask;
};

TEST_F(AttachmentsOfACampaign, FilesOfOneNameStayApart) {
  const auto errors = Attach(document.Content, {disk / "one/a.pdf", disk / "missing.pdf", disk / "two/a.pdf"});
  ASSERT_EQ(errors.size(), 1u);
  EXPECT_THAT(errors[0], testing::HasSubstr("missing.pdf"));
  const auto attached = Attachments(document.Content);
  ASSERT_EQ(attached.size(), 2u);
  EXPECT_EQ(attached[0].Name, "a.pdf");
  EXPECT_NE(attached[0].File, attached[1].File);
  EXPECT_EQ(ReadFile(attached[0].File) + ReadFile(attached[1].File), "one/two/");
  EXPECT_TRUE(attached[0].Place.empty());
}

TEST_F(AttachmentsOfACampaign, ACorrectedFileKeepsTheNameThatCustomersSee) {
  Attach(document.Content, {disk / "one/a.pdf"});
  for (const char *corrected : {"better", "best"}) {
    const std::string former = document.Content.Attachments[0], before = ReadFile(former);
    WriteFile(disk / "one/a.pdf", corrected);
    Detach(document.Content, 0);
    Attach(document.Content, {disk / "one/a.pdf"});
    const TAttachment now = Attachments(document.Content)[0];
    EXPECT_EQ(now.Name + ReadFile(now.File) + now.Place, std::string("a.pdf") + corrected);
    EXPECT_EQ(ReadFile(former), before) << "the saved campaign has it until the next save";
    document.ClearUnusedFromHtmlCacheIncluded(document.Folder);
    EXPECT_FALSE(FileExists(former));
    EXPECT_TRUE(FileExists(now.File));
  }
  Attach(document.Content, {disk / "two/a.pdf"});
  EXPECT_EQ(Attachments(document.Content)[1].Name, "a-2.pdf") << "two in one message";
}

TEST_F(AttachmentsOfACampaign, AFileGoesWithItsLastEntryOnceThatIsSaved) {
  Attach(document.Content, {disk / "one/a.pdf", disk / "two/a.pdf", disk / "one/a.pdf"});
  ASSERT_EQ(document.Content.Attachments.size(), 3u);
  Detach(document.Content, 0);
  document.ClearUnusedFromHtmlCacheIncluded(document.Folder);
  EXPECT_EQ(Files(), (std::vector<std::string>{"one/", "two/"})); // the third entry names it, too
  Detach(document.Content, 1);
  EXPECT_EQ(Files().size(), 2u); // the stored campaign needs it
  document.ClearUnusedFromHtmlCacheIncluded(document.Folder);
  EXPECT_EQ(Files(), std::vector<std::string>{"two/"});

  // An entry whose name was spoilt on its way from another machine.
  document.Content.Change([](TMessageRecords &message) { message.Attachments[0] += "?"; });
  document.ClearUnusedFromHtmlCacheIncluded(document.Folder);
  EXPECT_EQ(Files(), std::vector<std::string>{"two/"});
}

} // namespace
