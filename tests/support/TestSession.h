// A session in a folder of its own, for tests of the rooms that stand on it.
#pragma once
#include "session/Session.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"

struct TTestSession {
  TTemporaryFolder Folder;
  TScriptedAsk Ask;
  TSettings Settings{Folder / "settings"};
  TSession Session{SettingsIn(Folder / "data/"), Ask};

private:
  TSettings &SettingsIn(const std::string &applicationData) {
    Settings.Write("\\Paths", "AppData", applicationData);
    return Settings;
  }
};
