// The jobs of a start without a window, for the test that kills them: run_launch HOME. No server answers.
#include "launch/LaunchActions.h"
#include "online/TrackingActions.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "support/ScriptedAsk.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include <QCoreApplication>
#include <cstdlib>
#include <iostream>

// Runs the jobs to their end in the given home and prints the log. It returns 1 without an
// argument or when the work folders can't be used.
int main(int argc, char **argv) {
  if (argc < 2) return 1;
  // Set before anything asks for a folder. The XDG variables have precedence over HOME, so
  // changing HOME alone could still lead to the real settings.
  for (const char *variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME"}) setenv(variable, argv[1], 1);
  const QCoreApplication application(argc, argv);
  SetLanguage("us");
  LoadLanguage();
  TCheats cheats;
  cheats.Activated = true;
  cheats.Addresses["~qvservice"] = cheats.Addresses["~abuseswebservice"] = "http://127.0.0.1:1/";
  cheats.ApplyCheatsHosts();
  TSettings settings(SettingsFile());
  TScriptedAsk ask;
  TScriptedDialogs dialogs;
  TWorkspace workspace(settings, ask, dialogs);
  if (!workspace.CheckWorkFolders()) return 1;
  TLaunchLog log;
  TLaunchActions actions(workspace, log, {});
  // Connected before Start, so that the end of the jobs can't be missed and exec returns.
  QObject::connect(&actions, &TLaunchActions::Ended, &application, &QCoreApplication::quit);
  actions.AccountAnswered({});
  actions.Start();
  QCoreApplication::exec();
  std::cout << log.Text() << std::endl;
  return 0;
}
