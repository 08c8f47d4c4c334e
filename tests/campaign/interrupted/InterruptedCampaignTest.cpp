// Cuts the power at every call of a save: the campaign must open as it was before or after, never mixed. And at every
// call of a send: whoever got a message is known.
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/RecordFile.h"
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

std::string PeopleOf(const TRecordPlaces &places) {
  TRecord record(places);
  record.Read();
  std::string people;
  record.Each([&](std::string_view key) { people += key[0]; }, [](std::string_view) {});
  std::ranges::sort(people);
  return people;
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

TEST(InterruptedCampaign, WhoeverGotAMessageIsInTheRecord) {
  const TTemporaryFolder disk(MemoryDisk());
  const std::string folder = disk / "Campaigns/";
  const TRecordPlaces places = RecordPlacesOf(folder + "Spring/", "1");
  int cuts = 0;
  for (int call = 0;; ++call, ++cuts) {
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder); // no send makes it anew
    int mailbox[2];
    ASSERT_EQ(pipe(mailbox), 0);
    const bool cut = CutPowerAt(call, disk.Path(), [&] {
      TSendRecord record(places, "");
      for (const char person : {'a', 'b', 'c'}) {
        const std::string key(22, person);
        record.Write({&key, 1});
        __real_write(mailbox[1], &person, 1);
      }
    });
    close(mailbox[1]);
    char got[4] = {};
    const ssize_t count = read(mailbox[0], got, 3);
    close(mailbox[0]);
    const std::string known = PeopleOf(places);
    ASSERT_TRUE(known.starts_with(got)) << "cut at call " << call << ": " << got << " but " << known;
    ASSERT_LE(known.size(), static_cast<size_t>(count) + 1);
    if (!cut) break;
  }
  EXPECT_GT(cuts, 8);
}

TEST(InterruptedCampaign, AnAddressThatTheDiskDoesntTakeStopsTheSend) {
  const TTemporaryFolder disk;
  const std::string folder = disk / "Campaigns/", good(22, 'a'), lost(22, 'b');
  const TRecordPlaces places = RecordPlacesOf(folder + "Spring/", "1");
  for (int call = 0; call < 2; ++call) { // the write, the flush
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder); // no send makes it anew
    TSendRecord record(places, "");
    record.Write({&good, 1});
    mishap = Mishap::Error;
    callsLeft = call;
    EXPECT_THROW(record.Write({&lost, 1}), EFileError);
    EXPECT_EQ(PeopleOf(places), "a") << "the message was kept back";
    record.Write({&lost, 1});
    EXPECT_EQ(PeopleOf(places), "ab");
  }
}
