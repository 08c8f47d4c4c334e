// A message page with everything that this room puts behind its commands.
#pragma once
#include "base/Files.h"
#include "composition/windows/AttachmentsView.h"
#include "composition/windows/Hyperlinks.h"
#include "composition/windows/PageCommands.h"
#include "composition/windows/Pictures.h"
#include "composition/windows/Tables.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include "workspace/Campaigns.h"
#include <QAction>

// Gives each test a new campaign on disk and a visible page whose commands are connected. Show
// puts HTML into the editor, Run triggers a command by its name, and Source reads the result. What
// person shall do in a form is queued before the Run that opens it.
class Composition : public TWindowTest {
protected:
  void SetUp() override {
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Spring/"));
    workspace.Campaign.ChangePreferences([](TCampaignPreferences &settings) {
      settings.Tracking.UnsubscribeKind = static_cast<int>(UnsubscribeKind::Own);
    });
    page = std::make_unique<TMessagePage>(workspace);
    ConnectHyperlinks(*page, workspace);
    ConnectPictures(*page, workspace);
    ConnectTables(*page, workspace);
    ConnectPageCommands(*page, workspace);
    ConnectAttachments(*page, workspace);
    page->resize(900, 600);
    page->show();
    QApplication::setActiveWindow(page.get());
  }
  void Show(const char *html) {
    Content().SetSource(html);
    page->ShowTab("tsWysiwyg");
    ASSERT_TRUE(WaitUntil([&] { return !Editor().Busy(); }));
  }
  void Run(const char *name) {
    // Commands become enabled as the editor reports its state, hence the wait of up to 5000 ms. A
    // failed ASSERT_TRUE leaves only Run, and the test itself goes on.
    ASSERT_TRUE(WaitUntil([&] { return page->Commands().Action(name)->isEnabled(); }, 5000)) << name;
    page->Commands().Action(name)->trigger();
    QCoreApplication::processEvents();
  }
  /// The source as the page gives it back.
  const std::string &Source() {
    // Brings edits from the view into the content first. The result is a reference, so a test that
    // compares before and after keeps a copy.
    page->Commit();
    return Content().GetSource();
  }
  TMessageContent &Content() { return workspace.Campaign.Content; }
  ::Editor &Editor() const { return page->Design().Editor(); }

  std::unique_ptr<TMessagePage> page;
  TPerson person;
};
