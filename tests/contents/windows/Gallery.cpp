/*
 * Saves pictures of the windows for conditional contents and signatures as PNG files in the folder
 * it is handed. The windows share one workspace, and the order matters: none.png is taken before
 * the example is opened, and two rules are added to the first content of its first reference
 * before the other pictures are taken.
 */
#include "support/Gallery.h"
#include "contents/ConditionalContents.h"
#include "contents/windows/AddOptionSUB.h"
#include "contents/windows/ContentEdit.h"
#include "contents/windows/EditRefTextSUB.h"
#include "contents/windows/FrameSubstitution.h"
#include "contents/windows/TextForSomeForm.h"

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [&](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    TWorkspace &workspace = windows.workspace;
    TFrameSubstitution frame(workspace);
    frame.resize(820, 640); // what the smallest window leaves
    Save(frame, folder + "none.png");
    windows.OpenExample();
    // This needs the opened example. The two names are copied into strings of their own, so they
    // stay usable whatever AddRule does to the list.
    const TReference &first = workspace.Contents.References().Items.at(0);
    const std::string reference = first.Name, content = first.Contents.at(0).Name;
    workspace.Contents.AddRule(reference, content, {false, "", SeekKind::BeginsWith, "44"});
    workspace.Contents.AddRule(reference, content, {true, "Email", SeekKind::NotEqual, ""});
    Save(frame, folder + "frame.png");
    TTextForSomeForm some(workspace.Contents, "");
    some.show();
    Save(some, folder + "some.png");
    TFAddOptionSUB rule(workspace.Contents, reference, content);
    rule.show();
    Save(rule, folder + "rule.png");
    TFEditRefTextSUB contents(workspace, reference);
    contents.show();
    Save(contents, folder + "contents.png");
    TContentEdit signature(workspace, {"", "Shop", "<b>Eva</b><br>Shop", "Eva"});
    signature.show();
    Save(signature, folder + "signature.png");
  });
}
