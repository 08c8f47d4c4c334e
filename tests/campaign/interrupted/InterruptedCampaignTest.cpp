// Cuts the power at every call of a save: the campaign must open as it was before or after, never mixed.
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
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
  const TTemporaryFolder disk(access("/dev/shm", W_OK) == 0 ? "/dev/shm" : std::filesystem::temp_directory_path());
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
