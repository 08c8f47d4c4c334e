// A program without windows that works through a day at the office, one command a line:
//
//   office_program FILE
//
//   send CAMPAIGN         as a person starts it
//   plan CAMPAIGN 5       in so many seconds
//   collect               the bounces of the mail accounts
//   results CAMPAIGN
//   replace CAMPAIGN FILE the list of recipients
//   archive CAMPAIGN
//   restore CAMPAIGN
//   wait 3                seconds
//
// Settings are those of the person who runs it. Who says no is heard more often than on ordinary days: LISTS_INTERVAL, in
// milliseconds.
#include "base/Files.h"
#include "deliverability/Collections.h"
#include "online/LocalServers.h"
#include "recipients/Recipients.h"
#include "reports/ResultsDownload.h"
#include "sending/SendSession.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include "workspace/sending/ConsoleAsk.h"
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QThread>

namespace {

class TOffice {
public:
  explicit TOffice(TWorkspace &workspace) : w_(workspace) {}

  void Do(const std::vector<std::string> &words) {
    const std::string &command = words.front(), name = words.size() > 1 ? words[1] : "";
    const std::string folder = w_.Folders.Campaigns + name + "/";
    if (command == "wait") return Wait([] { return false; }, std::stoi(name) * 1000);
    if (command == "collect") return Collect();
    if (command == "archive") return void(TCampaignArchives(w_).ArchiveInLot({name}));
    if (command == "restore") return void(TCampaignArchives(w_).Restore(w_.Folders.Archives + name + ".tvz"));
    if (!w_.Campaigns.LoadCampaign(folder)) return void(std::printf("%s can't be opened\n", name.c_str()));
    if (command == "replace") {
      w_.Recipients.SrcSelectText(words[2]);
      w_.Campaigns.SaveCampaign();
    } else if (command == "results") {
      Results();
    } else {
      Send(command == "plan" ? IncSecond(TDateTime::Now(), std::stoi(words[2])) : TDateTime());
    }
  }

private:
  template <class TCondition> static void Wait(TCondition condition, int most = 120'000) {
    QElapsedTimer time;
    for (time.start(); !condition() && time.elapsed() < most; QThread::msleep(2)) QCoreApplication::processEvents();
  }
  void Send(TDateTime scheduled) {
    std::string status;
    bool hasEnded = false;
    const auto connection = QObject::connect(&w_.Sending, &TSendSession::Ended, [&](const std::string &told) {
      status = told;
      hasEnded = true;
    });
    w_.Sending.DoSendCampaign(false, scheduled);
    Wait([&] { return hasEnded; });
    QObject::disconnect(connection);
    std::printf("Ended: %s\n", status.c_str());
  }
  void Collect() {
    for (const auto &[name, request] : w_.Collections.MailboxRequests()) {
      bool hasEnded = false;
      w_.Collections.UpdateBounces(request, {.OnEnd = [&](const TBouncesResults &results) {
                                     std::printf("Bounces: %d %s\n", results.Found, results.Error.c_str());
                                     hasEnded = true;
                                   }});
      Wait([&] { return hasEnded; });
    }
  }
  void Results() {
    bool hasEnded = false;
    const TJobHandle job = StartDownloadTrackingResults(w_.Jobs, DownloadOfOpenCampaign(w_, w_.Tracking),
                                                        {.OnEnd = [&](const TDownloadTrackingResult &result) {
                                                          std::printf("%s\n", ReportOf(result).Text.c_str());
                                                          hasEnded = true;
                                                        }});
    Wait([&] { return hasEnded; });
    w_.Watch.Look();
  }

  TWorkspace &w_;
};

} // namespace

int main(int argc, char **argv) {
  QCoreApplication application(argc, argv);
  if (argc < 2) return 2;
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  TSettings settings(SettingsFile());
  SetLanguage("us");
  LoadLanguage();
  if (const char *url = std::getenv("RECIPIENTS_URL")) TLocalServers::AllowInTests(url);
  TConsoleAsk ask;
  TScriptedDialogs dialogs;
  TWorkspace workspace(settings, ask, dialogs);
  workspace.Cheats.InitCheats(workspace.Folders.ApplicationData());
  workspace.Cheats.ApplyCheatsHosts();
  if (!workspace.CheckWorkFolders()) return 1;
  workspace.Program.CheckList = 0;
  workspace.Sending.RetryPause = workspace.Sending.ConfirmPause = std::chrono::milliseconds(100);
  if (const char *interval = std::getenv("LISTS_INTERVAL"))
    workspace.Sending.ListsInterval = std::chrono::milliseconds(std::atoi(interval));
  TOffice office(workspace);
  for (const std::string &line : ParseTokens(ReadFile(argv[1]), "\n")) {
    std::printf("---- %s\n", line.c_str());
    office.Do(ParseTokens(line, " "));
  }
  workspace.Campaign.SetDirty(false);
  return 0;
}
