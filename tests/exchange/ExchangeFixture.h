// An open campaign with one recipient, and a person who answers from a script.
#pragma once
#include "campaign/CampaignFiles.h"
#include "support/TestSession.h"

// Tests derive from it and reach the campaign through session; row is the recipient whose fields
// fill a personal message.
class ExchangeFixture : public testing::Test {
protected:
  ExchangeFixture() {
    TCampaignDocument campaign;
    campaign.Folder = campaign.Content.CampaignFolder = folder;
    MakeCampaignFolders(folder);
    session.Campaign.Open(std::move(campaign), false);
    TDataList &recipients = session.Campaign.Recipients;
    // Both columns must exist before AddLine, whose tab-separated values go into them in order.
    recipients.InsertColumn(0, FieldType::Str, ContentKind::Email, "Email");
    recipients.InsertColumn(1, FieldType::Str, ContentKind::None, "Name");
    row = recipients.AddLine("zoe@client.example\tZoé & co");
  }

  TMessageContent &Content() { return session.Campaign.Content; }

  TTestSession session;
  // Declared behind session because its value is made from session.Disk.
  const std::string folder = session.Disk / "Spring/";
  TRow row;
};
