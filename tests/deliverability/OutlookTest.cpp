#include "deliverability/MemoryOutlook.h"
#include "deliverability/MicrosoftOutlook.h"
#include <gmock/gmock.h>
#include <stdexcept>

using namespace testing;

namespace {

/// Each folder as "level name messages/items parent".
std::vector<std::string> Tree(const TMicrosoftOutlook &outlook) {
  std::vector<std::string> tree;
  for (const TMAPI_FolderInfo &folder : outlook.Folders())
    tree.push_back(std::to_string(folder.Level) + " " + folder.Name + " " + std::to_string(folder.MessageCount) + "/" +
                   std::to_string(folder.ItemCount) + " " + folder.ParentEntryID);
  return tree;
}

class TBrokenFolder : public TMemoryFolder {
public:
  using TMemoryFolder::TMemoryFolder;
  TList Folders() override { throw std::runtime_error("the store is damaged"); }
};

class TBrokenOutlook : public TOutlookSession {
public:
  TOutlookFolder::TList Stores() override {
    return {std::make_shared<TMemoryFolder>("Never reached", std::vector<TMemoryItem>()),
            std::make_shared<TBrokenFolder>("Broken", std::vector<TMemoryItem>())};
  }
  std::string NewsFeedsID() override { return ""; }
};

} // namespace

TEST(MicrosoftOutlook, WalksTheMailFolders) {
  TMicrosoftOutlook outlook(MemoryOutlook());
  for (int time = 0; time < 2; ++time) {
    outlook.InitArbo();
    EXPECT_THAT(Tree(outlook), ElementsAre("1 Archive 1/1 ", "1 Shop 1/1 ", "2 Returned 3/4 ID-Shop"));
    EXPECT_EQ(outlook.ItemTotal(), 6);
  }
}

TEST(MicrosoftOutlook, GivesMailsAndReportsOfFailure) {
  TMicrosoftOutlook outlook(MemoryOutlook());
  outlook.InitArbo();
  const auto message = [&](int number) { return outlook.GetMessageInFolderID("id-returned", number); };
  EXPECT_THAT(message(1), StartsWith("From: MAILER-DAEMON"));
  EXPECT_EQ(message(4), "OTLK_ReportItem:\r\nUndeliverable: Été\r\nYour message did not reach gone@c.example.");
  for (const int number : {0, 2, 3, 5}) EXPECT_EQ(message(number), "") << number;
  EXPECT_EQ(outlook.GetMessageInFolderID("ID-Feeds", 1), "");
}

TEST(MicrosoftOutlook, KeepsWhatItFoundBeforeAnError) {
  TMicrosoftOutlook broken(std::make_unique<TBrokenOutlook>()), none(nullptr);
  broken.InitArbo();
  EXPECT_THAT(Tree(broken), ElementsAre("1 Broken 0/0 "));
  none.InitArbo();
  EXPECT_THAT(none.Folders(), IsEmpty());
}
