/*
 * Opens the window for choosing a template on a workspace, saves it as gallery.png and closes it.
 */
#include "exchange/MessageImport.h"
#include "support/Gallery.h"
#include "templates/windows/SelectTemplate.h"
#include "workspace/Workspace.h"

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    TWorkspace &workspace = windows.workspace;
    workspace.Options.LastTemplate = AssetsFolder() + "Templates/Free/Welcome";
    TOnlineTemplates online(workspace, workspace.Internet, [] { return ""; });
    TMessageImport message(workspace, workspace.Internet);
    TFormSelectTemplate form(workspace, online);
    // Has to be started before Execute(): it fires 500 ms later, while the form is open, and its
    // close() lets Execute() return.
    QTimer::singleShot(500, &form, [&] {
      form.resize(1200, 760); // larger than the screen that a program without a display has
      Save(form, folder + "gallery.png");
      form.close();
    });
    form.Execute(message);
  });
}
