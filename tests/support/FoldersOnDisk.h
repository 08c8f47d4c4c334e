// Folders of the program on the disk of a test, as a person has set them in the options.
#pragma once
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Services.h"
#include "shared/Settings.h"
#include "support/TemporaryFolder.h"

inline void StoreFolders(TSettings &settings, const TTemporaryFolder &disk) {
  settings.Write("\\Paths", "AppData", disk / "data/");
  TIni options;
  for (const char *key : {"CampaignPath", "ArchivePath", "BlacklistPath", "CRMPath", "SUBPath"}) {
    ForcePath(disk / key);
    options.WriteString("Options", key, disk / key);
  }
  ForcePath(disk / "data/");
  options.SaveTo(disk / "data/Options.Ini");
}

/// Else each send looks for them.
inline void SwitchOffServices(TCheats &services) {
  services.Activated = true;
  for (const char *key : {"~qvservice", "~qvserviceNewSession", "~qvupdatedownload", "~unsubscribed"})
    services.Addresses[key] = "";
  services.ApplyCheatsHosts();
}
