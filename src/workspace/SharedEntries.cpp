#include "workspace/SharedEntries.h"
#include "base/Errors.h"
#include "contents/ConditionalContents.h"
#include "session/SharedFiles.h"
#include "workspace/Workspace.h"

void TakeSharedEntries(TWorkspace &workspace) {
  if (ReadSharedFiles(workspace)) {
    emit workspace.Campaign.PreferencesChanged(workspace.Campaign.Preferences); // their names are offered there
    emit workspace.Campaign.ContentChanged(0); // what is sent may be another message now
  }
  try {
    workspace.Contents.TakeOthers();
  } catch (const ETovarelle &) {
    // The texts that are known stay until the file can be read.
  }
}
