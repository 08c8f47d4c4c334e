// Cuts the power at every call of a save: the campaign must open as it was before or after, never mixed. And at every
// call of a send: whoever got a message is known.
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ReceivedJournal.h"
#include "support/PowerCut.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"

namespace {

/// Each part of the campaign says which state it is of.
void Write(TCampaignDocument &document, const std::string &state) {
  document.Content.SetText(state);
  document.Content.SetSource("<p>" + state);
  document.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.Subject = state; });
  document.Preferences.StatId = state;
  document.Recipients.Clear(true);
  document.Recipients.InsertColumn(-1, FieldType::Str, ContentKind::Email, "Email");
  document.Recipients.InsertColumn(-1, FieldType::Str, ContentKind::None, state);
  document.Recipients.AddLine("a@x.example\t" + state);
  document.History.Nodes = {{0, state}};
}

std::set<std::string> StatesOf(const TCampaignDocument &document) {
  return {document.Content.GetText(),
          document.Content.GetSource().substr(3),
          document.Content.HeaderInfos.Subject,
          document.Preferences.StatId,
          document.Recipients.getFieldCaption(1),
          std::string(document.Recipients.Get(0).GetField(1)),
          document.History.Nodes.at(0).Text};
}

} // namespace

TEST(InterruptedCampaign, OpensAsBeforeOrAfter) {
  const TTemporaryFolder disk(MemoryDisk());
  const std::string folder = disk / "Campaign/";
  TScriptedAsk ask;
  int before = 0, after = 0;
  for (int call = 0;; ++call) {
    std::filesystem::remove_all(folder);
    TCampaignDocument document;
    document.Folder = folder;
    document.SaveNew();
    Write(document, "before");
    ASSERT_TRUE(document.Save(folder, ask));
    Write(document, "after");
    if (!CutPowerAt(call, disk.Path(), [&] { document.Save(folder, ask); })) break;

    TCampaignDocument read;
    read.Load(folder);
    const std::set<std::string> states = StatesOf(read);
    ASSERT_EQ(states.size(), 1u) << "cut at call " << call << ": " << testing::PrintToString(states);
    ++(*states.begin() == "before" ? before : after);
  }
  EXPECT_GT(before, 40);
  EXPECT_GT(after, 8);
}

TEST(InterruptedCampaign, WhoeverGotAMessageIsInTheJournal) {
  const TTemporaryFolder disk(MemoryDisk());
  const std::string folder = disk / "Campaign/", path = folder + CampaignFile::Received;
  int cuts = 0;
  for (int call = 0;; ++call, ++cuts) {
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder); // no send makes it anew
    int mailbox[2];
    ASSERT_EQ(pipe(mailbox), 0);
    const bool cut = CutPowerAt(call, disk.Path(), [&] {
      TReceivedJournal journal(folder);
      for (const std::string address : {"a@x.example", "b@x.example", "c@x.example"}) {
        journal.EmailsDbWrite({&address, 1});
        __real_write(mailbox[1], address.data(), 1);
      }
    });
    close(mailbox[1]);
    char got[4] = {};
    const ssize_t count = read(mailbox[0], got, 3);
    close(mailbox[0]);
    std::string known;
    TReceivedJournal::Read(ReadFileIfExists(path).value_or(""),
                           [&](std::string_view address, SentState) { known += address[0]; });
    ASSERT_TRUE(known.starts_with(got)) << "cut at call " << call << ": " << got << " but " << known;
    ASSERT_LE(known.size(), static_cast<size_t>(count) + 1);
    if (!cut) break;
  }
  EXPECT_GT(cuts, 8);
}

TEST(InterruptedCampaign, AnAddressThatTheDiskDoesntTakeStopsTheSend) {
  const TTemporaryFolder disk;
  const std::string folder = disk / "Campaign/", good = "a@x.example", lost = "b@x.example";
  for (int call = 0; call < 2; ++call) { // the write, the flush
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder); // no send makes it anew
    TReceivedJournal journal(folder);
    journal.EmailsDbWrite({&good, 1});
    mishap = Mishap::Error;
    callsLeft = call;
    EXPECT_THROW(journal.EmailsDbWrite({&lost, 1}), EFileError);
    const auto people = [&] {
      std::string all;
      TReceivedJournal::Read(ReadFile(folder + CampaignFile::Received),
                             [&](std::string_view address, SentState) { all += address; });
      return all;
    };
    EXPECT_EQ(people(), good) << "the message was kept back";
    journal.EmailsDbWrite({&lost, 1});
    EXPECT_EQ(people(), good + lost);
  }
}
