#include "workspace/SharedEntries.h"
#include "base/Errors.h"
#include "contents/ConditionalContents.h"
#include "workspace/Workspace.h"

void TakeSharedEntries(TWorkspace &workspace) {
  try {
    workspace.Contents.TakeOthers();
  } catch (const ETovarelle &) {
    // The texts that are known stay until the file can be read.
  }
}
