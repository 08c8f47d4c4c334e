/*
 * Remembers where pictures were last looked for in the workspace's folder list, and swaps a
 * background's file reference for the one the design view's pictures return.
 */
#include "composition/windows/Backgrounds.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/MessagePage.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "workspace/Workspace.h"

std::string &PictureFolder(TWorkspace &workspace) {
  return workspace.Program.Folders[static_cast<size_t>(DefaultFolder::Images)];
}

bool TakeBackground(const TMessagePage &page, TWorkspace &workspace, std::string &address) {
  const auto path = PathOfReference(address);
  if (!path) return true;
  const std::string taken = page.Design().Pictures().Take(address);
  if (taken.empty()) {
    workspace.Ask.Tell(LocFormat("qsNoPictureFile", *path), Picture::Error);
    return false;
  }
  // Set only on success, so a refused file leaves the caller's address unchanged.
  address = taken;
  return true;
}
