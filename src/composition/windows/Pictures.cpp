/*
 * Lets the person choose a picture file, takes it into the message's pictures and inserts its tag
 * into the editor.
 */
#include "composition/windows/Pictures.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/EditorPaste.h"
#include "editor/windows/MessagePage.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "workspace/Workspace.h"
#include <QStandardPaths>

void ConnectPictures(TMessagePage &page, TWorkspace &workspace) {
  // The mutable lambda keeps the last chosen file as the start of the next dialog; until one is
  // chosen, that is the system's folder of pictures.
  const auto insert = [&page, &workspace,
                       last =
                           QStandardPaths::writableLocation(QStandardPaths::PicturesLocation).toStdString()]() mutable {
    const auto file = workspace.Ask.AskFile({.kinds = "img,all", .start = last});
    if (!file) return;
    last = *file;
    const std::string picture = page.Design().Pictures().Take(FileUrl(*file));
    // Nothing is inserted when the file couldn't be taken.
    if (picture.empty()) return workspace.Ask.Tell(LocFormat("qsNoPictureFile", *file), Picture::Error);
    page.Design().Editor().InsertHTML(PictureTag(picture));
    page.Design().Editor().setFocus();
  };
  page.Commands().Connect("TBXImage", insert,
                          [&page] { return page.Design().isVisible() && !page.Design().Editor().Busy(); });
}
