// Sends a campaign without any window, as the program does:
//
//   send_campaign_folder FOLDER [test]
//
// Settings are those of the person who runs it. Questions are printed, and answered so that the send goes on; what would
// lose something isn't confirmed. The exit code is 0 when the session ended well. LATER_PAUSE in the environment is how many
// seconds pass before people whom the server has put off are tried again.
#include "sending/SendSession.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "workspace/Campaigns.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include "workspace/sending/ConsoleAsk.h"
#include <QCoreApplication>
#include <cstdio>
#include <cstdlib>
#include <cstring>

int main(int argc, char **argv) {
  QCoreApplication application(argc, argv);
  if (argc < 2) {
    std::fprintf(stderr, "send_campaign_folder FOLDER [test]\n");
    return 2;
  }
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  TSettings settings(SettingsFile());
  SetLanguage("us");
  LoadLanguage();
  TConsoleAsk ask;
  TScriptedDialogs dialogs;
  TWorkspace workspace(settings, ask, dialogs);
  workspace.Cheats.InitCheats(workspace.Folders.ApplicationData());
  workspace.Cheats.ApplyCheatsHosts();
  if (!workspace.CheckWorkFolders() || !workspace.Campaigns.LoadCampaign(argv[1])) return 1;
  workspace.Program.CheckList = 0;
  workspace.Sending.OthersPatience = {}; // it is killed again and again
  if (const char *pause = std::getenv("LATER_PAUSE"))
    workspace.Sending.LaterPause = std::chrono::seconds(std::atoi(pause));
  int code = 1;
  QObject::connect(&workspace.Sending, &TSendSession::Ended, [&](const std::string &status) {
    std::printf("Ended: %s\n", status.c_str());
    code = status == "OK" ? 0 : 1;
    application.exit(code);
  });
  QMetaObject::invokeMethod(
      &application, [&] { workspace.Sending.DoSendCampaign(argc > 2 && std::strcmp(argv[2], "test") == 0); },
      Qt::QueuedConnection);
  return application.exec();
}
