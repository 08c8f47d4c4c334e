/*
 * Takes pictures of the preview windows: empty, with five captures, with the service down, then
 * the header view and the viewer. The captures are put on disk as an earlier run would leave them,
 * and a scripted service and clock take the place of the real ones. Each picture builds on the
 * state that the steps before it left in the one workspace, so their order matters.
 */
#include "support/Gallery.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "editor/windows/HeaderView.h"
#include "previews/ScriptedServices.h"
#include "previews/windows/PreviewView.h"
#include "previews/windows/Viewer.h"
#include <QPainter>

namespace {

/// A newsletter as a child would draw it.
void Draw(const std::string &file, QSize size, const QColor &color) {
  QPixmap picture(size);
  picture.fill(Qt::white);
  QPainter painter(&picture);
  painter.fillRect(0, 0, size.width(), size.height() / 4, color);
  // At 240 by 240 the bars begin at y = 80 and are 180, 160 and 200 wide in turn, which looks like
  // ragged text.
  for (int y = size.height() / 3; y < size.height() - 10; y += 20)
    painter.fillRect(20, y, size.width() - 40 - y % 60, 6, Qt::darkGray);
  picture.save(QString::fromStdString(file));
}

} // namespace

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    windows.OpenExample();
    TPreviewView view(windows.workspace);
    view.resize(1100, 640);
    view.show();
    Save(view, folder + "empty.png");
    const std::string captures = windows.workspace.Campaign.Folder + CampaignFolder::Captures;
    ForcePath(captures);
    std::string ini = "[Details]\r\nJob=1\r\nCmp=2\r\nversion=2\r\n";
    const char *names[] = {"Thunderbird", "WebKit", "Chromium", "LibreOffice Writer", "Claws Mail"};
    // Number 2 gets another state than the rest and number 3 no picture files, so that one screen
    // shows the different cases.
    for (int i = 0; i < 5; ++i) {
      const std::string number = std::to_string(i);
      ini += "[Capture_00" + number + "]\r\nname=" + names[i] + "\r\nId=" + number +
             "\r\nState=" + (i == 2 ? "0" : "2") + "\r\nPictureState=2\r\n";
      if (i == 3) continue; // it couldn't show the message
      Draw(captures + "Thumb_0" + number + ".png", {240, 240}, QColor::fromHsv(i * 60, 160, 200));
      Draw(captures + "Cap_0" + number + ".png", {800, 1400}, QColor::fromHsv(i * 60, 160, 200));
    }
    WriteFile(captures + "Captures.ini", ini);
    const auto services = std::make_shared<TScriptedServices>();
    const auto clock = std::make_shared<TScriptedClock>();
    view.Events().Clock = clock;
    view.Events().MakeServices = [services] { return services; };
    // The captures are read on this signal, so the file, the clock and the services must be in
    // place before it.
    emit windows.workspace.Campaign.Opened();
    Save(view, folder + "pictures.png");
    // The ring sets off the request that finds the service down. Its failure is reported later, so
    // the picture has to wait for IsFault.
    services->IsDown = true;
    clock->Ring();
    WaitUntil([&] { return view.Events().IsFault(); });
    Save(view, folder + "down.png");
    // A sender without an address is one whose domain isn't set up.
    windows.workspace.Account.AccountType = 8;
    windows.workspace.Account.AccountNumber = 1;
    windows.workspace.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail.clear(); });
    THeaderView header(windows.workspace);
    header.resize(900, 420);
    header.show();
    header.ShowContent();
    Save(header, folder + "header.png", 1500);
    // Works on the events of the view above, with the captures laid down there. Declared after the
    // view, it is also destroyed before it.
    TfrmViewer viewer(view.Events(), 0);
    viewer.show();
    Save(viewer, folder + "viewer.png");
  });
}
