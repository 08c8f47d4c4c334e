// A campaign ready to be sent through a mail server of the test.
#pragma once
#include "base/Files.h"
#include "campaign/RecordFile.h"
#include "recipients/Recipients.h"
#include "sending/SendSession.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "support/FoldersOnDisk.h"
#include "support/MailServer.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "workspace/Campaigns.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include <gmock/gmock.h>
#include <optional>

// Takes the place of the windows of a send. It notes each place to which the session leads the
// person, and agrees to the checklist, so that a send goes on without anybody.
class TScriptedSendDialogs : public TSendDialogs {
public:
  std::vector<SendPlace> Places;
  bool Marked = false;
  void ShowPlace(SendPlace place) override { Places.push_back(place); }
  void ShowMarkedRecipients() override { Marked = true; }
  // Runs before the checklist is agreed to, so a test can look at the campaign, or change
  // something, at that very moment.
  std::function<void()> WhileChecklistIsOpen;
  bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override {
    if (WhileChecklistIsOpen) WhileChecklistIsOpen();
    return true;
  }
};

class SendSession : public testing::Test {
protected:
  // Start has to come before the campaign is made, since campaign() belongs to the workspace. The
  // message needs no tracking service, and the mail server is reached at the port that it got for
  // this test.
  SendSession() : settings(disk / "settings") {
    SetLanguage("us");
    LoadLanguage();
    StoreFolders(settings, disk);
    SwitchOffServices(services);
    Start();
    EXPECT_TRUE(workspace->Campaigns.NewCampaign(Folder()));
    campaign().Content.SetText("Hello {Name}");
    campaign().Content.Change([](TMessageRecords &message) {
      message.TrackingActive = false;
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = "News for {Name}";
    });
    campaign().ChangePreferences([&](TCampaignPreferences &preferences) {
      preferences.Smtp.Server = "localhost";
      preferences.Smtp.Port = server.Port();
      preferences.Smtp.Sender = "shop@example.org";
      preferences.PauseCount = 0;
    });
  }

  void Start() { Start(settings); }
  // A second call replaces the workspace, as a new start of the program does. What a test has set
  // on the former workspace, such as pauses or dialogs, is lost then and has to be set again.
  void Start(TSettings &ofPerson) {
    workspace.emplace(ofPerson, ask, dialogs);
    workspace->Program.CheckList = 0;
    workspace->Sending.Dialogs = &windows;
    workspace->Sending.RetryPause = workspace->Sending.ConfirmPause = std::chrono::milliseconds(20);
    workspace->Sending.OthersPatience = {};
    EXPECT_TRUE(workspace->CheckWorkFolders());
  }
  std::string Folder() const { return disk / "CampaignPath/Spring/"; }
  TCampaign &campaign() { return workspace->Campaign; }
  TDataList &list() { return campaign().Recipients; }

  // Row i gets Address(i) and the name N followed by i, so a test can tell from a message whom it
  // was written for.
  void MakeList(int count) {
    std::string text = "Email\tName\r\n";
    for (int i = 0; i < count; ++i) text += Address(i) + "\tN" + std::to_string(i) + "\r\n";
    EXPECT_EQ(workspace->Recipients.ImportText(text), count);
  }
  static std::string Address(int i) { return "a" + std::to_string(i) + "@x.example"; }

  // Gives the status with which the session ended: "OK", the reason why it stopped, or an empty
  // string when it was refused before anything left. The connection is made before the send
  // begins, since that may end within the call, and is cut afterwards, because the function refers
  // to a local variable. "never ended" means that the patience, in milliseconds, ran out.
  std::string Send(bool test = false, TDateTime scheduled = {}, int patience = 30'000) {
    std::optional<std::string> status;
    const auto connection =
        QObject::connect(&workspace->Sending, &TSendSession::Ended, [&](const std::string &told) { status = told; });
    workspace->Sending.DoSendCampaign(test, scheduled);
    EXPECT_TRUE(WaitUntil([&] { return status.has_value(); }, patience));
    QObject::disconnect(connection);
    return status.value_or("never ended");
  }
  void Write(const std::string &text) { campaign().Content.SetBoth("<p>" + text + "</p>", text); }
  /// The send was stopped, and "Rest" is a copy to go on with.
  void CopyAfterTheFirstOfFour() {
    MakeList(4);
    campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 1; });
    ASSERT_EQ(Send(), "OK") << testing::PrintToString(ask.Asked);
    ask.AnswerText("Rest");
    ask.Answer(Modal::Yes); // nobody counts as having received it
    ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
    campaign().ChangePreferences([](TCampaignPreferences &settings) { settings.MaxCount = 0; });
  }
  /// Of a program that was killed when it had written to the first and announced the others.
  void LeaveKilledSend(const std::vector<std::string> &reached, const std::vector<std::string> &announced = {}) {
    const auto keysOf = [this](const std::vector<std::string> &people) {
      std::vector<std::string> keys;
      for (const std::string &address : people) keys.push_back(KeyOfAddress(address, list()));
      return keys;
    };
    const TRecordPlaces places = campaign().RecordPlaces();
    {
      TSendRecord send(places, "");
      if (!announced.empty()) send.Announce(keysOf(announced));
      send.Write(keysOf(reached), MessageFate::Arrived);
    }
    for (const std::string &folder : {places.Shared, places.Own})
      for (const std::string &file : GetFiles(folder, "*"))
        if (const std::string text = ReadFile(file); text.find("\ne ") != text.npos)
          WriteFile(file, text.substr(0, text.find("\ne ") + 1));
  }
  // One entry for each row, in the order of the list: "1" for who was reached, an empty string for
  // who wasn't. The tests also meet "2" for a bounce and "3" for a complaint.
  std::vector<std::string> SentFlags() {
    std::vector<std::string> flags;
    const int sent = list().GetFieldByContent(ContentKind::Sent);
    for (const TRow row : list().Rows()) flags.emplace_back(row.GetField(sent));
    return flags;
  }

  // The order of these members matters. The settings are made from a path in disk, so disk comes
  // first. The workspace comes last, so it is destroyed before the settings, the answers and the
  // dialogs that it was given.
  TTemporaryFolder disk;
  TCheats services;
  TMailServer server;
  TSettings settings;
  TScriptedAsk ask;
  TScriptedDialogs dialogs;
  TScriptedSendDialogs windows;
  std::optional<TWorkspace> workspace;
};
