// A campaign on the disk that is open, with a list from a text, and a person who answers from a script.
#pragma once
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

class TScriptedRecipientDialogs : public TRecipientDialogs {
public:
  std::optional<int> column;         // chosen in either list
  std::deque<TColumnNaming> namings; // none left: the dialog is cancelled
  std::vector<std::string> offered;
  std::optional<int> likely;
  std::optional<int> ShowSelectColmunDest(const std::vector<std::string> &captions, const std::string &,
                                          const std::string &) override {
    return offered = captions, column;
  }
  std::string why;
  std::optional<int> AskEmailColumn(const std::string &why, const std::vector<std::string> &captions,
                                    std::optional<int> likely) override {
    return offered = captions, this->likely = likely, this->why = why, column;
  }
  std::optional<TColumnNaming> NameColumn(const TColumnNaming &) override {
    if (namings.empty()) return std::nullopt;
    const TColumnNaming naming = namings.front();
    namings.pop_front();
    return naming;
  }
  std::function<bool(TColumnPairs &)> pair; // without one the proposal is taken
  bool PairColumns(TColumnPairs &pairs) override { return !pair || pair(pairs); }
  bool PairRefreshed(TColumnPairs &pairs) override { return !pair || pair(pairs); }
};

class OpenCampaign : public testing::Test {
protected:
  void SetUp() override {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
    TCampaignDocument document;
    document.Folder = document.Content.CampaignFolder = folder;
    document.SaveNew();
    recipients.Dialogs = &dialogs;
  }
  /// What the file of the list holds when the campaign is opened.
  void Open(const std::string &list) {
    WriteFile(listFile, list);
    TCampaignDocument document;
    document.Load(folder);
    PrepareRecipients(document);
    campaign.Open(std::move(document), false);
  }
  std::vector<std::string> Values(const std::string &caption) const {
    std::vector<std::string> values;
    for (const TRow row : List().Rows()) values.emplace_back(row.GetField(Field(caption)));
    return values;
  }
  TDataList &List() const { return recipients.List(); }
  int Field(const std::string &caption) const { return List().Fields().FindByCaption(caption); }
  std::string File(const std::string &name, const std::string &content) const {
    WriteFile(disk / name, content);
    return disk / name;
  }

  TTemporaryFolder disk{MemoryDisk()};
  const std::string folder = disk / "Spring/", listFile = folder + CampaignFile::Recipients;
  TCampaign campaign;
  TScriptedAsk ask;
  TScriptedRecipientDialogs dialogs;
  TRecipients recipients{campaign, ask};
};
