// A program beside the online service that it belongs to, after the answer of the account service.
#pragma once
#include "base/Files.h"
#include "peers/Peers.h"
#include "support/ScriptedAsk.h"
#include "support/WaitUntil.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include <gmock/gmock.h>

class TServiceFixture : public testing::Test {
protected:
  TServiceFixture() : Stored(Disk / "settings") {
    Stored.Write("\\Paths", "AppData", Data);
    Service.LetIn(Data);
    Workspace.emplace(Stored, Person, Dialogs);
    Workspace->Account.GetUrl = Service.ProgramsUrl() + "/qv/ev?";
  }

  TTemporaryFolder Disk;
  const std::string Data = Disk / "data/";
  const TServicePeer Service;
  TSettings Stored;
  TScriptedAsk Person;
  TScriptedDialogs Dialogs;
  std::optional<TWorkspace> Workspace;
};
