#include "session/Session.h"
#include "base/Paths.h"
#include "message/MsgBuilder.h"
#include "shared/FileTrees.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/TestFolders.h"
#include <gmock/gmock.h>

using testing::HasSubstr;

TEST(Session, BuildsTheMessageOfAnyCampaign) {
  const TTemporaryFolder disk;
  CopyTree(PlainPath(TestData("../../campaign/data/windows/Printemps")), disk / "Printemps");
  TSettings settings(disk / "settings");
  TScriptedAsk ask;
  TSession session(settings, ask);
  TCampaignDocument campaign;
  campaign.Load(disk / "Printemps/");
  campaign.Preferences.SignatureId = session.Signatures.AddSignature("Shop", "<i>The shop</i>", "-- the shop");

  const std::vector<std::string_view> fields = {"zoe@client.example", "Zoé", "1"};
  const TRecipient recipient{fields, 1};
  const std::string message = TMsgBuilder(session.Snapshot(campaign, BuildPurpose::Send)).Text(&recipient);
  EXPECT_THAT(message, HasSubstr("Subject: =?iso-8859-1?Q?=22Th=E9_vert=22"));
  EXPECT_THAT(message, HasSubstr("<zoe@client.example>"));
  EXPECT_THAT(message, HasSubstr("filename=\"tarifs.pdf\""));
  EXPECT_THAT(message, HasSubstr("-- the shop"));
}
