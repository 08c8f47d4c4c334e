/*
 * Tests the commands that preview, import and export a message by triggering them on a message
 * page, much as a user would. SetUp gives each test a new campaign with a page and a text version,
 * and the tests change these through Content(). Files that a command opens are read back through
 * TOpenedFiles, while answers to forms and questions are set up before the command runs. Some
 * tests click the hints that an empty message or text version shows.
 */
#include "exchange/windows/Exchange.h"
#include "base/Files.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "recipients/Recipients.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "support/OpenedFiles.h"
#include "support/Person.h"
#include "support/WindowWorkspace.h"
#include "ui/DrawHintZone.h"
#include "workspace/Campaigns.h"
#include <QAction>
#include <QListWidget>
#include <gmock/gmock.h>

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

class Exchange : public TWindowTest {
protected:
  void SetUp() override {
    for (const char *name : {"Spring", "Summer"}) DelTree(workspace.Folders.Campaigns + name); // of the last test
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(workspace.Folders.Campaigns + "Spring/"));
    // These two files make Bird the default program for message/rfc822, which is where the
    // "Preview in Bird" expected below comes from.
    const std::string programs = qgetenv("XDG_DATA_HOME").toStdString() + "/applications/";
    ForcePath(programs);
    WriteFile(programs + "bird.desktop", "[Desktop Entry]\nName=Bird\nExec=bird\n");
    WriteFile(programs + "mimeapps.list", "[Default Applications]\nmessage/rfc822=bird.desktop\n");
    page = std::make_unique<TMessagePage>(workspace);
    ConnectExchange(*page, workspace);
    // There is no main window here to switch pages, so the fixture shows the wanted tab itself and
    // ignores the first argument.
    QObject::connect(page.get(), &TMainPage::PageWanted,
                     [this](const std::string &, const std::string &tab) { page->ShowTab(tab); });
    page->resize(900, 600);
    page->show();
    Content().SetSource("<p id=\"x\">The page</p>");
    Content().SetText("The text");
  }
  void Run(const char *name) {
    // Whether a command is enabled depends on the tab and the content, so it is worked out anew
    // first. Triggering a disabled action does nothing, and without the check a test would fail
    // later with a less clear message.
    page->Commands().Update();
    ASSERT_TRUE(page->Commands().Action(name)->isEnabled()) << name;
    page->Commands().Action(name)->trigger();
    QCoreApplication::processEvents();
  }
  TMessageContent &Content() { return workspace.Campaign.Content; }

  std::unique_ptr<TMessagePage> page;
  TPerson person;
};

TEST_F(Exchange, CommandsActOnTheViewThatIsShown) {
  TOpenedFiles opened;
  for (const char *tab : {"tsSource", "tsText"}) {
    const bool isText = tab == std::string("tsText");
    const char *shown = isText ? "The text" : "The page", *other = isText ? "The page" : "The text";
    page->ShowTab(tab);
    Run("TBXIEPreview");
    EXPECT_THAT(ReadFile(opened.Next()), testing::AllOf(HasSubstr(shown), Not(HasSubstr(other))));
    Run("TBXOEPreview");
    const std::string mail = ReadFile(opened.Next());
    // Both sides are bools: on tsSource the mail must contain text/html (false == false), on
    // tsText it must not (true == true).
    EXPECT_EQ(mail.find("text/html") == std::string::npos, isText);

    const std::string file = disk / (isText ? "a.txt" : "a.html");
    ask.AnswerFile(file);
    Run("TBXItem9");
    EXPECT_THAT(ReadFile(file), HasSubstr(shown));
    page->Commands().Update();
    EXPECT_EQ(page->Commands().Action("TBXExport")->isEnabled(), !isText);
  }
  EXPECT_EQ(page->Commands().Action("TBXOEPreview")->text(), "Preview in Bird");
  Run("Afficherlesource1");
  EXPECT_THAT(opened.Next(), EndsWith("/preview.txt"));
}

/// A browser asks for it at once, and a mail program may.
TEST_F(Exchange, PreviewsOfAStrangersMessageNameNobodyToHim) {
  TOpenedFiles opened;
  workspace.Recipients.ImportText("Email\r\nann@x.example\r\n");
  workspace.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.IsMessageGiven = true; });
  page->ShowTab("tsSource");
  // The second round adds a style whose address contains {Email}, so loading it would tell
  // a.example who reads the message.
  for (const bool tells : {false, true}) {
    Content().SetSource("<head>" +
                        std::string(tells ? "<style>p { background: url(//a.example/?{Email}) }</style>" : "") +
                        "</head><p>Hello {Email}</p>");
    for (const char *preview : {"TBXIEPreview", "TBXOEPreview"}) {
      Run(preview);
      // Without the style the address must be found in the preview (false == false); with it the
      // address must be missing (true == true).
      EXPECT_EQ(ReadFile(opened.Next()).find("ann@x.example") == std::string::npos, tells) << preview;
    }
  }
}

TEST_F(Exchange, APersonTakesTheMessageOfAnotherCampaign) {
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace.Campaigns.NewCampaign(workspace.Folders.Campaigns + "Summer/"));
  page->ShowTab("tsHeader");
  // Both steps are queued before Run, because the forms appear while the command is running: the
  // first picks the archive, the second confirms with Return.
  person.Then([](QWidget &form) { Click(form, "LinkArchive"); });
  person.Then([](QWidget &form) { Press(form, Qt::Key_Return); });
  ask.Answer(Modal::No);
  Run("TBXImport");
  EXPECT_THAT(Content().GetSource(), HasSubstr("The page"));
  EXPECT_EQ(page->ActiveTab(), "tsWysiwyg");

  // The campaign holds a page by now, so the last question must be the one about overwriting it.
  Run("TBXImport");
  EXPECT_EQ(ask.Asked.back(), Loc("qsOverwriteHtml"));

  page->ShowTab("tsText");
  person.Then([](QWidget &form) { Click(form, "LinkLocal"); });
  WriteFile(disk / "b.txt", "Summer");
  ask.Answer(Modal::Yes);
  ask.AnswerFile(disk / "b.txt");
  Run("TBXImportText");
  EXPECT_EQ(Content().GetText(), "Summer");
  // The text is now "Summer", so importing again has something to overwrite and must ask.
  ask.Answer(Modal::Cancel);
  Run("TBXImportText");
  EXPECT_EQ(ask.Asked.back(), Loc("qsOverwriteTextVersion"));
}

TEST_F(Exchange, AnEmptyMessageOffersTemplates) {
  page->ShowTab("tsWysiwyg");
  const auto hint = page->findChild<TDrawHintZone *>("hzTemplates");
  ASSERT_TRUE(hint);
  EXPECT_FALSE(hint->isVisible());
  // The hint follows the content at once; nothing is waited for between the change and the check.
  Content().SetSource("");
  EXPECT_TRUE(hint->isVisible());
  person.Then([](QWidget &form) {
    EXPECT_EQ(form.objectName(), "FormSelectTemplate");
    // The list may fill after the form is shown, and Return is pressed only once there is an entry
    // to take.
    EXPECT_TRUE(WaitUntil([&] { return form.findChild<QListWidget *>("LVEx")->count() > 0; }));
    Press(form, Qt::Key_Return);
  });
  ask.Answer(Modal::Yes); // there are words of an own text version
  emit hint->LinkClicked("");
  ASSERT_TRUE(WaitUntil([&] { return Content().HasHtml(); }));
  EXPECT_FALSE(hint->isVisible());
}

TEST_F(Exchange, AnEmptyTextVersionOffersTheWordsOfTheMessage) {
  page->ShowTab("tsText");
  const auto hint = page->findChild<TDrawHintZone *>("hzText");
  ASSERT_TRUE(hint);
  Content().SetSource("<p>Winter sale</p>");
  Content().SetText("Other words");
  EXPECT_FALSE(hint->isVisible());
  // The hint needs an empty text version and a page to take words from. Here only the text is
  // empty, so it shows; at the end both are empty, so it hides.
  Content().SetText("");
  EXPECT_TRUE(hint->isVisible());
  emit hint->LinkClicked("");
  ASSERT_TRUE(WaitUntil([&] { return !Content().GetText().empty(); }));
  EXPECT_THAT(Content().GetText(), testing::HasSubstr("Winter sale"));
  EXPECT_FALSE(hint->isVisible());
  Content().SetText("");
  Content().SetSource("");
  EXPECT_FALSE(hint->isVisible()) << "there is nothing to take them from";
}

TEST_F(Exchange, TagsAreShownButNoPartOfTheMessage) {
  page->ShowTab("tsWysiwyg");
  Editor &editor = page->Design().Editor();
  // The script looks up the element x, so the page has to be loaded before it is asked.
  ASSERT_TRUE(WaitUntil([&] { return !editor.Busy(); }));
  // The answer comes through a callback that writes to these locals, so the function waits for it
  // before returning. An element without a mark gives "none".
  const auto mark = [&] {
    QString content;
    bool answered = false;
    editor.Ask("getComputedStyle(document.getElementById('x'), '::before').content",
               [&](const QVariant &answer) { content = answer.toString(), answered = true; });
    EXPECT_TRUE(WaitUntil([&] { return answered; }));
    return content.toStdString();
  };
  EXPECT_EQ(mark(), "none");
  Run("TBXDetails");
  // A computed content value keeps its quotes, so the tag name p arrives as "p" with them.
  EXPECT_EQ(mark(), "\"p\"");
  EXPECT_TRUE(page->Commands().Action("TBXDetails")->isChecked());
  // The mark is a ::before pseudo-element, which belongs to the style and not to the document, so
  // the source stays as it was.
  EXPECT_EQ(editor.GetSource(), "<p id=\"x\">The page</p>");
}
