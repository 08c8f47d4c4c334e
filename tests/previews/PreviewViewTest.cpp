// The tab and the viewer, and a preview on its whole way through the real service.
#include "previews/windows/PreviewView.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "peers/Peers.h"
#include "previews/ScriptedServices.h"
#include "previews/windows/PictureCanvas.h"
#include "previews/windows/Viewer.h"
#include "shared/FileTrees.h"
#include "shared/Services.h"
#include "support/WindowWorkspace.h"
#include <QApplication>
#include <QPixmap>
#include <QPushButton>
#include <QtTest>
#include <cstdlib>
#include <gmock/gmock.h>

class PreviewView : public TWindowTest {
protected:
  PreviewView() {
    OpenExample();
    // The folder goes before the signal, so that whoever answers Opened finds no captures from an
    // earlier test.
    DelTree(Folder()); // of another test
    emit workspace.Campaign.Opened();
  }
  std::string Folder() const { return workspace.Campaign.Folder + CampaignFolder::Captures; }
  // Gives an empty text when no widget has the focus, so a lost focus fails the comparison instead
  // of ending the test run.
  static std::string Focused() {
    const QWidget *widget = QApplication::focusWidget();
    return widget ? widget->objectName().toStdString() : "";
  }
};

TEST_F(PreviewView, ArrowsWalkTheGridAndAPictureOpensWhenItIsThere) {
  ForcePath(Folder());
  std::string ini = "[Details]\r\nJob=1\r\nCmp=2\r\nversion=2\r\n";
  // Captures 0 to 3 get State=2 and capture 4 gets State=0, which makes the last panel the one
  // whose picture can't be opened yet.
  for (const char *number : {"0", "1", "2", "3", "4"})
    ini += "[Capture_00" + std::string(number) + "]\r\nname=P\r\nId=" + number +
           "\r\nState=" + (*number == '4' ? "0" : "2") + "\r\n";
  WriteFile(Folder() + "Captures.ini", ini);
  QPixmap picture(800, 400);
  picture.fill(Qt::red);
  QByteArray png;
  QBuffer buffer(&png);
  picture.save(&buffer, "PNG");
  const auto services = std::make_shared<TScriptedServices>();
  services->Png = png.toStdString();
  TPreviewView view(workspace);
  view.Events().Clock = std::make_shared<TScriptedClock>();
  view.Events().MakeServices = [&] { return services; };
  view.resize(800, 600); // three in a row
  view.show();
  QApplication::setActiveWindow(&view);
  // The pattern is anchored and takes one digit, so children of a panel with longer names don't
  // count among the five.
  const auto panels = view.findChildren<QWidget *>(QRegularExpression("^DollyPanelPreview[0-9]$"));
  ASSERT_EQ(panels.size(), 5);
  panels[0]->setFocus();
  // Five panels lie as 0 1 2 above 3 4. Down from 1 leads to 1 + 3 = 4, and Left from 4 to 3. A
  // step without a target keeps the focus: Right at 2 doesn't wrap to 3, and Down at 2 would need
  // a panel 5.
  const std::pair<Qt::Key, const char *> steps[] = {{Qt::Key_Left, "0"},  {Qt::Key_Up, "0"},    {Qt::Key_Right, "1"},
                                                    {Qt::Key_Down, "4"},  {Qt::Key_Right, "4"}, {Qt::Key_Down, "4"},
                                                    {Qt::Key_Left, "3"},  {Qt::Key_Up, "0"},    {Qt::Key_Right, "1"},
                                                    {Qt::Key_Right, "2"}, {Qt::Key_Right, "2"}, {Qt::Key_Down, "2"}};
  for (const auto &[key, to] : steps) {
    QTest::keyClick(QApplication::focusWidget(), key);
    EXPECT_EQ(Focused(), "DollyPanelPreview" + std::string(to)) << key;
  }

  QTest::mouseDClick(panels[4], Qt::LeftButton);
  // The condition can't come true, so this just lets the event loop run for 50 ms, time enough for
  // a viewer to show up by mistake.
  WaitUntil([] { return false; }, 50);
  EXPECT_EQ(QApplication::activeModalWidget(), nullptr) << "it isn't there yet";

  QTest::mouseDClick(panels[2], Qt::LeftButton);
  const auto viewer = [] { return qobject_cast<TfrmViewer *>(QApplication::activeModalWidget()); };
  std::string calls;
  // The timer fires while the wait below runs the event loop. It takes the calls before it closes
  // the viewer, and its limit of 10 s is shorter than the 15 s outside, so its own failure is
  // reported first.
  QTimer::singleShot(0, [&] {
    EXPECT_TRUE(WaitUntil([&] { return viewer() && viewer()->findChild<TPictureCanvas *>()->HasPicture(); }, 10000));
    calls = services->TakeCalls();
    if (viewer()) viewer()->close();
  });
  EXPECT_TRUE(WaitUntil([&] { return !calls.empty() && !viewer(); }, 15000));
  // One request and one confirmation: the picture is fetched a single time, and the service hears
  // that it has arrived.
  EXPECT_EQ(calls, "picture2 confirm-picture2");
  EXPECT_EQ(view.Events().Captures().Items[2].PictureState, PictureState::Finished);
}

TEST_F(PreviewView, APreviewComesFromTheClickToItsPictures) {
  // A missing bwrap and a system that forbids it both give a result other than 0, and both skip
  // the test.
  if (std::system("bwrap --unshare-all --ro-bind / / true 2> /dev/null") != 0)
    GTEST_SKIP() << "this system locks in no programs";
  const TServicePeer service;
  service.LetIn(workspace.Folders.ApplicationData());
  TCheats cheats;
  cheats.Activated = true;
  cheats.Addresses["~qvservice"] = service.ProgramsUrl() + "/qv/account";
  cheats.Addresses["~drcwebservice"] = service.ProgramsUrl() + "/qv/previews";
  cheats.ApplyCheatsHosts();
  TPreviewView view(workspace);
  const auto clock = std::make_shared<TScriptedClock>();
  view.Events().Clock = clock;
  view.show();
  QTest::mouseClick(view.findChild<QPushButton *>("BtnLaunchPreview"), Qt::LeftButton);
  const auto &captures = view.Events().Captures();
  const auto isThere = [&] { return !captures.Items.empty() && FileExists(captures.ThumbFile(0)); };
  // Rings whenever a pause is set, so the waiting between two questions to the service costs no
  // real time. The 200 rounds keep a preview that doesn't finish from looping for ever.
  for (int i = 0; i < 200 && !isThere(); ++i) {
    WaitUntil([&] { return clock->IsSet() || isThere(); }, 30000);
    if (clock->IsSet()) clock->Ring();
  }
  EXPECT_TRUE(isThere());
  EXPECT_EQ(captures.Items.at(0).Name, "WebKit");
  EXPECT_FALSE(workspace.Account.CanRout) << "the platform is offered to nobody by that";
  EXPECT_EQ(workspace.Campaign.SentCount(), 0);
  // Cheats without addresses come last, so that later tests don't ask the peer of this one.
  TCheats().ApplyCheatsHosts();
}
