// A session with folders of its own and a person who answers from a script.
#pragma once
#include "base/Paths.h"
#include "session/Session.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"

struct TTestSessionParts {
  TTestSessionParts() { Stored.Write("\\Paths", "AppData", Disk / "data/"); }
  TTemporaryFolder Disk;
  TSettings Stored{Disk / "settings.ini"};
  TScriptedAsk Person;
};

class TTestSession : public TTestSessionParts, public TSession {
public:
  TTestSession() : TSession(Stored, Person) {
    for (std::string *folder : {&Folders.Campaigns, &Folders.Archives, &Folders.Blacklists, &Folders.Crm, &Folders.Sub})
      *folder = Disk / "work/" + LastFolder(*folder) + "/";
  }
};
