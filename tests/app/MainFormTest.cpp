/*
 * Starts the real program again and again, answers its dialogs and checks what a person would
 * find: titles, pages, focus and stored campaigns. A test creates a TPerson before the program and
 * queues answers with Then, in the order in which the dialogs come. Building a TRunningProgram
 * already uses up the first answers, as the questions of the start are put there. Later answers
 * are queued ahead of the action that needs them, unless the dialog comes from the event loop
 * afterwards. Where a test starts the program twice, the first one is gone before the second
 * begins, so that they share just what is stored under Home.
 */
#include "RunningProgram.h"
#include "app/EndOfSession.h"
#include "app/SideBar.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "editor/windows/HeaderView.h"
#include "editor/windows/TextView.h"
#include "online/TrackingActions.h"
#include "sending/PlannedSend.h"
#include "sending/SendSession.h"
#include "shared/FileTrees.h"
#include "shared/Greetings.h"
#include "shared/Services.h"
#include "ui/NetProgress.h"
#include "ui/web/IE4WebBrowser.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/UnsavedWork.h"
#include <QComboBox>
#include <QElapsedTimer>
#include <QLabel>
#include <QStackedWidget>
#include <QTcpServer>
#include <QTimer>
#include <QTreeWidget>
#include <csignal>
#include <filesystem>
#include <set>

namespace {

using TMainFormTest = TProgramTest;

// Return takes the answer that is already chosen, which opens the sample without a question about
// a name.
void TakeTheSample(QWidget &question) { Press(question, Qt::Key_Return); }
// The program asks for a name next, so an answer from Name has to be queued right behind this one.
void BeginANewOne(QWidget &question) {
  Click(question, "Choice1");
  Click(question, "OkBut");
}
// The answer keeps the pointer and not the text, so the name must live until the prompt comes, as
// a literal does.
std::function<void(QWidget &)> Name(const char *name) {
  return [name](QWidget &prompt) {
    QTest::keyClicks(prompt.focusWidget(), name); // replaces the proposal
    Click(prompt, "OkBut");
  };
}
/// A click that opens a window above the present one, which is seen to only once the step has ended.
void ClickNext(QWidget &dialog, const char *button) {
  // The timer fires after the present answer has returned, so the answer to the upper window can
  // have its turn. If the dialog is destroyed first, its timer goes with it.
  QTimer::singleShot(0, &dialog, [&dialog, button] { Click(dialog, button); });
}

} // namespace

TEST_F(TMainFormTest, FirstStartOffersTheSampleCampaignOnce) {
  TPerson person;
  person.Then(TakeTheSample);
  // Started before the program is built, so that the limit of 3000 ms covers the whole start.
  QElapsedTimer time;
  time.start();
  {
    TRunningProgram program;
    EXPECT_LT(time.elapsed(), 3000) << "no service answers here";
    EXPECT_EQ(program.Title(), "Tovarelle 3: Sample campaign");
    EXPECT_EQ(program.Workspace.Campaign.Recipients.GetCount(), 12);
    EXPECT_EQ(program.Workspace.Campaign.References.Items.size(), 2u);
    // A campaign without changes can be closed without a question, which is why no answer is
    // queued for the close below.
    EXPECT_FALSE(program.Workspace.Campaign.IsDirty());
    EXPECT_TRUE(program.Window.close());
  }
  // With the sample gone, the second start has nothing to open. It must go straight to the prompt
  // for a name and must not make the sample again.
  DelTree(CampaignsOf(Home) + "Sample campaign/");
  person.Then(Name("Spring"));
  TRunningProgram again;
  EXPECT_EQ(again.Title(), "Tovarelle 3: Spring");
  EXPECT_FALSE(DirectoryExists(CampaignsOf(Home) + "Sample campaign"));
}

TEST_F(TMainFormTest, TheJobsOfTheStartComeBeforeTheCampaign) {
  TPerson person;
  person.Then(BeginANewOne); // a first start has no jobs
  person.Then(Name("Spring"));
  { const TRunningProgram first({}, true); }
  person.Then([](QWidget &jobs) {
    EXPECT_EQ(jobs.objectName(), "FormLaunchActions");
    Press(jobs, Qt::Key_Escape);
    // Escape need not hide the window at once, so the answer returns only after it has gone or the
    // wait has run out.
    EXPECT_TRUE(WaitUntil([&] { return !jobs.isVisible(); }));
  });
  TRunningProgram program({}, true);
  EXPECT_EQ(program.Title(), "Tovarelle 3: Spring");
}

TEST_F(TMainFormTest, WhatWasSavedWhenClosingIsThereAtTheNextStart) {
  TPerson person;
  person.Then(BeginANewOne);
  // Qt takes an ampersand in many texts as the mark of a shortcut letter, so this name shows
  // whether the title keeps it.
  person.Then(Name("Summer & sun"));
  {
    TRunningProgram program;
    EXPECT_EQ(program.Title(), "Tovarelle 3: Summer & sun");
    // This makes the campaign dirty, so that both attempts to close ask, and each needs an answer
    // of its own.
    program.Workspace.Campaign.Content.SetText("Hello");
    person.Then([](QWidget &question) { Click(question, "CancelBut"); });
    // Cancel has to make the close fail and leave the change in place, or the second attempt would
    // have nothing to ask about.
    EXPECT_FALSE(program.Window.close());
    person.Then([](QWidget &question) { Click(question, "YesBut"); });
    EXPECT_TRUE(program.Window.close());
  }
  TRunningProgram again;
  EXPECT_EQ(again.Title(), "Tovarelle 3: Summer & sun");
  EXPECT_EQ(again.Workspace.Campaign.Content.GetText(), "Hello");
}

TEST_F(TMainFormTest, PagesAreChosenAtTheLeftUnlessASendRuns) {
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  EXPECT_EQ(program.Window.ActivePage(), "nbpDestinataires");
  Click(program.Window, "TBXItemEnvoi");
  program.Settle();
  EXPECT_EQ(program.Window.ActivePage(), "nbpEnvoi");
  EXPECT_TRUE(program.Window.ShowPage("nbpMessage", "tsText"));

  // The flag alone stands for a send here; none is running. It has to block the click at the left,
  // ShowPage and the closing of the window.
  program.Workspace.Flags.SetAppFlag(AppFlag::Sending, true);
  Click(program.Window, "TBXItemResultats");
  program.Settle();
  EXPECT_FALSE(program.Window.ShowPage("nbpResultats"));
  EXPECT_EQ(program.Window.ActivePage(), "nbpMessage");
  person.Then([](QWidget &message) { Click(message, "OkBut"); });
  EXPECT_FALSE(program.Window.close());
  // No button is pressed this time: once the flag is cleared, the message has to go away by
  // itself.
  person.Then([&](QWidget &message) {
    program.Workspace.Flags.SetAppFlag(AppFlag::Sending, false);
    EXPECT_TRUE(WaitUntil([&] { return !message.isVisible(); })) << "the send has ended";
  });
  // That the send has ended meanwhile doesn't turn the refused close into an accepted one. The
  // window stays and can change pages again.
  EXPECT_FALSE(program.Window.close());
  EXPECT_TRUE(program.Window.ShowPage("nbpResultats"));
}

TEST_F(TMainFormTest, APlannedSendThatBeginsAgainIsInView) {
  TPerson person;
  person.Then(TakeTheSample);
  {
    TRunningProgram program;
    // The plan holds the campaign's folder and a time 60 minutes ahead, so it is still to come
    // when the program starts again.
    RememberPlannedSend(program.Workspace.Settings,
                        {program.Workspace.Campaign.Folder, IncMinute(TDateTime::Now(), 60)});
    EXPECT_TRUE(program.Window.close());
  }
  // Declared before the program, because the answer below writes to it while the program runs.
  std::string page;
  person.Then([](QWidget &question) { Click(question, "YesBut"); });
  TRunningProgram again;
  // This can be queued after the start because the window comes later, from the event loop. The
  // page is noted while it is open, as the person would see it.
  person.Then([&](QWidget &next) { // the checks before a send
    page = again.Window.ActivePage();
    next.close();
  });
  EXPECT_TRUE(WaitUntil([&] { return !page.empty(); }));
  EXPECT_EQ(page, "nbpEnvoi");
}

/// It takes connections and never answers. The program has asked it at its start, too.
TEST_F(TMainFormTest, WhoWaitsForAMuteServiceBeforeASendSeesItAndCanGiveUp) {
  // A closed port would refuse at once. This one lets the connection come about and then stays
  // silent, so the request goes on waiting.
  QTcpServer mute;
  // Without a port given, Qt lets the system pick a free one, which is read back below for the
  // address.
  ASSERT_TRUE(mute.listen(QHostAddress::LocalHost));
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  TWorkspace &workspace = program.Workspace;
  workspace.Cheats.Activated = true;
  workspace.Cheats.Addresses["~qvservice"] = "http://127.0.0.1:" + std::to_string(mute.serverPort()) + "/qv";
  workspace.Cheats.ApplyCheatsHosts();
  // The option is off, yet a send that waits for the service has to show the progress all the
  // same.
  workspace.Options.NetProgress = false;
  workspace.Campaign.Content.SetText("Hello");
  // Tracking is what makes the send turn to the service before it goes on.
  workspace.Campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  // A request that nobody waits for must show no progress. Its handle lives to the end of the
  // test, through both sends.
  const TJobHandle ofStart = workspace.Tracking.CheckRegister({.IsAwaited = false});
  EXPECT_FALSE(IsNetProgressShown());
  workspace.Sending.DoSendCampaign(false, {});
  // DoSendCampaign has returned without waiting for the service, so the answer for the progress
  // window is still in time here.
  person.Then([](QWidget &waiting) { Click(waiting, "StopBut"); });
  EXPECT_TRUE(WaitUntil([&] { return workspace.Sending.Stage() == SendStage::Idle; }));
  EXPECT_FALSE(IsNetProgressShown());

  workspace.Sending.DoSendCampaign(false, {});
  ASSERT_TRUE(WaitUntil([] { return IsNetProgressShown(); }));
  // A second waiter, held until the test ends. Aborting the send must hide the progress even
  // though this one hasn't let go.
  const std::shared_ptr<void> other = workspace.Tracking.Wait();
  workspace.Sending.Abort();
  EXPECT_TRUE(WaitUntil([&] { return workspace.Sending.Stage() == SendStage::Idle; }));
  EXPECT_FALSE(IsNetProgressShown()) << "whoever else asks the service";
}

TEST_F(TMainFormTest, WhoeverComesToThePageThatIsOpenHasTheKeyboardThere) {
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  TMainForm &window = program.Window;
  // It asks the window for its focus widget, not the application, so the answer doesn't depend on
  // whether the window is active.
  const auto isInPage = [&] {
    return window.focusWidget() && window.findChild<QStackedWidget *>("nbMain")->isAncestorOf(window.focusWidget());
  };
  // Clearing one widget may leave another as the window's focus widget, hence the loop until there
  // is none.
  const auto loseFocus = [&] {
    while (QWidget *focus = window.focusWidget()) focus->clearFocus();
  };
  ASSERT_TRUE(window.ShowPage("nbpEnvoi", "tsSendProperties"));
  loseFocus();
  ASSERT_TRUE(window.ShowPage("nbpEnvoi", "tsTestOrSend"));
  EXPECT_TRUE(isInPage());
  // The focus now lies outside the stack of pages, so the next ShowPage has to bring it over and
  // can't just leave it where it was.
  window.findChild<QWidget *>("TBXItemMessage")->setFocus();
  ASSERT_FALSE(isInPage());
  ASSERT_TRUE(window.ShowPage("nbpResultats"));
  EXPECT_TRUE(isInPage()) << "chosen in a menu";
  ASSERT_TRUE(window.ShowPage("nbpEnvoi"));
  loseFocus();
  // Counted from 0, 3 is the fourth page, nbpEnvoi, which is open already. Nothing has to change
  // but the focus.
  emit window.findChild<TSideBar *>()->PageWanted(3);
  EXPECT_TRUE(WaitUntil(isInPage));
}

TEST_F(TMainFormTest, ANoticeMovesNothingUnderTheMouse) {
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  const auto pages = program.Window.findChild<QStackedWidget *>("nbMain");
  // Were the notice put into the layout above or below the pages, they would move or shrink, and
  // this rectangle would no longer match.
  const QRect before = pages->geometry();
  emit program.Workspace.Watch.NoticeChanged("Ann Miller (office-2) is changing this campaign (since 10:31)");
  program.Settle();
  EXPECT_TRUE(program.Window.findChild<QLabel *>("notice")->isVisible());
  EXPECT_EQ(pages->geometry(), before);
}

TEST_F(TMainFormTest, ANewCampaignBeginsOnTheFirstPage) {
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  // Starts far from the first page, so that a page merely left as it was would be noticed.
  ASSERT_TRUE(program.Window.ShowPage("nbpMessage", "tsLinks"));
  person.Then([](QWidget &question) { Click(question, "OkBut"); }); // an empty one
  person.Then(Name("Summer"));
  program.Window.findChild<QAction *>("TBXNewCampaign")->trigger();
  program.Settle();
  EXPECT_EQ(program.Workspace.Campaign.Name(), "Summer");
  EXPECT_EQ(program.Window.ActivePage(), "nbpDestinataires");
}

TEST_F(TMainFormTest, DeletingTheOpenCampaignLeadsToAnother) {
  TPerson person;
  person.Then(BeginANewOne);
  person.Then(Name("Old"));
  TRunningProgram program;
  // The question whether to delete opens above the list, so a direct click would keep this answer
  // from ending before the next one is needed.
  person.Then([](QWidget &list) { ClickNext(list, "OkBut"); });
  person.Then([](QWidget &question) { Click(question, "YesBut"); });
  // The sample lies in the campaigns' folder although a new campaign was chosen at the start, so
  // there is an existing one to go to.
  person.Then([](QWidget &next) {
    Click(next, "rbExistingCampaign");
    Click(next, "OkBut");
  });
  program.Choose("TBXDestroyCampaign");
  EXPECT_TRUE(WaitUntil([&] { return program.Title() == "Tovarelle 3: Sample campaign"; })) << program.Title();
  EXPECT_FALSE(DirectoryExists(CampaignsOf(Home) + "Old"));
}

TEST_F(TMainFormTest, AfterTheOpenCampaignWasDeletedThereHasToBeAnother) {
  TPerson person;
  person.Then(BeginANewOne);
  person.Then(Name("Old"));
  TRunningProgram program;
  person.Then([](QWidget &list) { ClickNext(list, "OkBut"); });
  person.Then([](QWidget &question) { Click(question, "YesBut"); });
  // The cancel button may be missing or hidden; both will do. Escape and the close of the window
  // are then really tried, and the box has to outlast them.
  const auto hasNoWayOut = [](QWidget &box) {
    const auto cancel = box.findChild<QWidget *>("CancelBut");
    EXPECT_TRUE(!cancel || !cancel->isVisible());
    Press(box, Qt::Key_Escape);
    box.close();
    EXPECT_TRUE(box.isVisible());
  };
  // No choice is clicked, so OK takes the one already set: a new campaign, whose name is asked
  // next.
  person.Then([&](QWidget &next) {
    hasNoWayOut(next);
    Click(next, "OkBut");
  });
  person.Then([&](QWidget &prompt) {
    hasNoWayOut(prompt);
    TypeInto(prompt, "Edit", "Next");
    Click(prompt, "OkBut");
  });
  program.Choose("TBXDestroyCampaign");
  EXPECT_TRUE(WaitUntil([&] { return program.Title() == "Tovarelle 3: Next"; })) << program.Title();
}

TEST_F(TMainFormTest, AnotherCampaignsFolderTellsWhatStaysInTheOld) {
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  const std::string other = Home / "Other/";
  ForcePath(other);
  // Joins the texts of all labels, so the tests below don't depend on which of them holds the
  // folder or the number.
  const auto textOf = [](QWidget &box) {
    std::string all;
    for (const auto label : box.findChildren<QLabel *>()) all += label->text().toStdString() + "\n";
    return all;
  };
  std::string told, empty;
  person.Then([&](QWidget &options) {
    TypeInto(options, "Campaigns", other.c_str());
    QTimer::singleShot(0, &options, [&options] { Press(options, Qt::Key_Return); }); // it asks before it closes
  });
  person.Then([](QWidget &shared) { Press(shared, Qt::Key_Escape); }); // do colleagues use it?
  person.Then([&](QWidget &message) {
    told = textOf(message);
    Click(message, "OkBut");
  });
  program.Choose("TBXItemFoldersOptions");
  EXPECT_NE(told.find(other), std::string::npos) << told;
  // The 1 is the sample, the one campaign left behind in the old folder.
  EXPECT_NE(told.find("old folder: 1"), std::string::npos) << told;
  EXPECT_EQ(program.Title(), "Tovarelle 3: Sample campaign") << "the open one stays open";
  // The new folder was just made and is empty, so the dialog has to say so and name the folder.
  person.Then([&](QWidget &dialog) {
    const auto label = dialog.findChild<QLabel *>("NoCampaigns");
    EXPECT_TRUE(label->isVisible());
    empty = label->text().toStdString();
    Click(dialog, "CancelBut");
  });
  program.Choose("TBXOpenCampaign");
  EXPECT_NE(empty.find(other), std::string::npos) << empty;
}

/// A colleague's folder on the first day, say.
TEST_F(TMainFormTest, WhoHasNoCampaignOpenChoosesOneOfAnotherFolder) {
  TPerson person;
  // Escape leaves the program running without a campaign, which is the state this test needs.
  person.Then([](QWidget &question) { Press(question, Qt::Key_Escape); });
  TRunningProgram program;
  const std::string other = Home / "Other/";
  // A campaign made by hand: its folder and one empty file, with nothing that the program has
  // stored.
  ForcePath(other + "Spring/Html/");
  CreateEmptyFile(other + "Spring/" + CampaignFile::Html);
  person.Then([&](QWidget &options) {
    TypeInto(options, "Campaigns", other.c_str());
    QTimer::singleShot(0, &options, [&options] { Press(options, Qt::Key_Return); });
  });
  person.Then([](QWidget &shared) { Press(shared, Qt::Key_Escape); });
  person.Then([](QWidget &message) { Click(message, "OkBut"); }); // the sample stays in the old one
  bool isList = false;
  person.Then([&](QWidget &dialog) {
    // The label is looked for whether visible or not, as it merely tells the dialog that lists
    // campaigns from others. It has to come by itself, for TBXOpenCampaign isn't chosen here.
    isList = dialog.findChild<QLabel *>("NoCampaigns") != nullptr;
    Click(dialog, "CancelBut");
  });
  program.Choose("TBXItemFoldersOptions");
  EXPECT_TRUE(isList);
}

TEST_F(TMainFormTest, CampaignsAreListedWithWhatIsKnownOfThem) {
  TPerson person;
  person.Then(BeginANewOne);
  person.Then(Name("Campaign 10"));
  TRunningProgram program;
  // Copied on disk while the program runs, so the list has to be read afresh when the dialog
  // opens.
  CopyTree(CampaignsOf(Home) + "Campaign 10", CampaignsOf(Home) + "Campaign 9");
  person.Then([](QWidget &dialog) {
    const auto list = dialog.findChild<QTreeWidget *>("CampaignList");
    // The open campaign, its copy and the sample.
    ASSERT_EQ(list->topLevelItemCount(), 3);
    // Numbers in names count as numbers: 9 comes before 10, whereas by letters "Campaign 10" would
    // be first, as "1" sorts before "9".
    EXPECT_EQ(list->topLevelItem(0)->text(0), "Campaign 9");
    EXPECT_EQ(list->currentItem()->text(0), "Campaign 10");
    // From the open campaign in the second row this leads to the third, the sample. Its 12
    // recipients may be shown a little later, hence the wait.
    Press(dialog, Qt::Key_Down);
    EXPECT_TRUE(WaitUntil([&] { return dialog.findChild<QLabel *>("DestCount")->text() == "12"; }));
    Press(dialog, Qt::Key_Return);
  });
  program.Choose("TBXOpenCampaign");
  EXPECT_EQ(program.Title(), "Tovarelle 3: Sample campaign");
}

TEST_F(TMainFormTest, LanguageChangesWhileTheProgramRuns) {
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  person.Then([](QWidget &options) {
    const auto language = options.findChild<QComboBox *>("Language");
    language->setFocus();
    // Letters typed into a closed combo box choose the entry that begins with them.
    QTest::keyClicks(language, "Esp");
    Click(options, "DestFirst");
    Press(options, Qt::Key_Return);
  });
  // Counts the different shortcut letters of the menu bar. With two menus sharing a letter, the
  // set would be smaller than the number of menus.
  const auto letters = [&] {
    std::set<QKeySequence> found;
    for (const QAction *menu : program.Window.menuBar()->actions()) found.insert(QKeySequence::mnemonic(menu->text()));
    return found.size();
  };
  const auto menus = size_t(program.Window.menuBar()->actions().size());
  EXPECT_EQ(letters(), menus);
  program.Choose("TBXItem66");
  EXPECT_EQ(program.Window.menuBar()->actions().front()->text(), "&Campaña");
  EXPECT_EQ(letters(), menus);
  const TDataList &list = program.Workspace.Campaign.Recipients;
  const int greeting = list.GetFieldByContent(ContentKind::Greeting);
  ASSERT_GE(greeting, 0);
  // Asked for after the change, so these are the greetings in the new language, and the list's
  // field must have followed.
  const auto choices = GreetingChoices();
  // With both ends given, std::equal also fails when the lengths differ.
  EXPECT_TRUE(std::equal(choices.begin(), choices.end(), list.Fields()[greeting].ValueList.begin(),
                         list.Fields()[greeting].ValueList.end()));
  EXPECT_FALSE(program.Workspace.Campaign.IsDirty());
  const auto y = [&](const char *button) { return Find(program.Window, button)->y(); };
  // A smaller y is higher up: DestFirst was clicked in the options, and the message now stands
  // above the recipients.
  EXPECT_TRUE(WaitUntil([&] { return y("TBXItemMessage") < y("TBXItemDestinataires"); }));
  // Reads the language from the stored settings through an object of its own, as a later start
  // would.
  TSettings settings(SettingsFile());
  EXPECT_TRUE(InitTrad(settings));
  EXPECT_EQ(InterfaceLanguage(), "es");
}

TEST_F(TMainFormTest, TheHeaderPageSavesByKeyAndIsNeverReloaded) {
  TPerson person;
  person.Then(BeginANewOne);
  person.Then(Name("Spring"));
  TRunningProgram program;
  ASSERT_TRUE(program.Window.ShowPage("nbpMessage", "tsHeader"));
  const auto view = program.Window.findChild<THeaderView *>();
  // The script's result comes back through a callback, so the event loop has to run until it is
  // there.
  const auto read = [&](const std::string &script) {
    std::optional<std::string> value;
    view->RunScript(script, [&](const TPageValue &result) { value = result.Text(); });
    EXPECT_TRUE(WaitUntil([&] { return value.has_value(); }));
    return value.value_or("");
  };
  // The mark belongs to the loaded page and would be lost with a reload. The text is inserted as
  // if typed, and the final 0 is the value the script returns.
  read("window.mark = 'same page', EditObject.focus(), document.execCommand('insertText', false, 'Sun'), 0");
  // A web view may hand its focus to an inner widget, and keys sent to the view itself would then
  // miss the page.
  const auto keys = view->focusProxy() ? view->focusProxy() : view;
  keys->setFocus();
  QTest::keyClick(keys, Qt::Key_F5);
  TRunningProgram::Settle();
  // After a reload the mark would be undefined and the typed text gone.
  EXPECT_EQ(read("window.mark + EditObject.value"), "same pageSun");
  QTest::keyClick(keys, Qt::Key_S, Qt::ControlModifier);
  EXPECT_TRUE(WaitUntil([&] { return !program.Workspace.Campaign.IsDirty(); }, 5000));
  EXPECT_EQ(program.Workspace.Campaign.Content.HeaderInfos.Subject, "Sun");
  // Saving must not load the page again either, so the same check is made once more.
  EXPECT_EQ(read("window.mark + EditObject.value"), "same pageSun");
}

TEST_F(TMainFormTest, AListHandedOverBecomesACampaignOnceNoDialogIsOpen) {
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  // A heading and two rows, hence the 2 recipients expected below.
  WriteFile(Home / "people.csv", "Email;City\r\na@example.com;Bonn\r\nb@example.com;Ulm\r\n");
  person.Then([&](QWidget &dialog) {
    program.Window.HandOver({"-QM", Home / "people.csv"});
    // Gives the program the chance to act too early. A prompt that came now would find no answer,
    // as its answer is queued on the next line.
    TRunningProgram::Settle();
    person.Then([](QWidget &prompt) { Click(prompt, "OkBut"); });
    Click(dialog, "CancelBut");
  });
  program.Choose("TBXOpenCampaign");
  EXPECT_TRUE(WaitUntil([&] { return program.Workspace.Campaign.Recipients.GetCount() == 2; }));
  EXPECT_EQ(program.Title(), "Tovarelle 3: Quillamet list 0001");
  EXPECT_FALSE(program.Workspace.Campaign.IsDirty());
}

/// In the file manager, say, while a campaign waits for its time.
TEST_F(TMainFormTest, ACampaignOpenedDuringASendDoesntTakeItsPlaceAtTheEnd) {
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  const std::string open = program.Workspace.Campaign.Folder, other = CampaignsOf(Home) + "Other/";
  // A true copy, so that the other campaign could be opened and isn't passed over for being
  // incomplete.
  CopyTree(open, CampaignsOf(Home) + "Other");
  program.Workspace.Flags.SetAppFlag(AppFlag::Sending, true);
  // The send ends while the message about it is still open, which is the moment when the other
  // campaign might slip in.
  person.Then([&](QWidget &) { program.Workspace.Flags.SetAppFlag(AppFlag::Sending, false); });
  program.Window.HandOver({other});
  // Nothing is to happen, so the whole 1000 ms have to pass before the test can go on.
  EXPECT_FALSE(WaitUntil([&] { return program.Workspace.Campaign.Folder != open; }, 1000));
}

TEST_F(TMainFormTest, ARenamedHomeFolderChangesNothing) {
  TPerson person;
  person.Then(BeginANewOne);
  person.Then(Name("Winter"));
  // The program lives just for this statement, so it has ended before its folder is renamed.
  EXPECT_TRUE(TRunningProgram().Window.close());
  // The path ends with a slash, which has to go before the suffix is added: "/tmp/a/" becomes
  // "/tmp/a-renamed/".
  const std::string moved = Home.Path().substr(0, Home.Path().size() - 1) + "-renamed/";
  std::filesystem::rename(Home.Path(), moved);
  for (const auto variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME"}) qputenv(variable, moved.c_str());
  {
    TRunningProgram again;
    EXPECT_EQ(again.Title(), "Tovarelle 3: Winter");
    EXPECT_EQ(again.Workspace.Folders.Campaigns, moved + "Documents/Tovarelle 3/Campaigns/");
    // Exactly one entry: the old path mustn't stay in the list beside the new one.
    EXPECT_EQ(again.Workspace.RecentCampaigns.Folders(), std::vector{again.Workspace.Campaign.Folder});
  }
  EXPECT_FALSE(DirectoryExists(Home.Path()));
  // Home still holds the old path, so the folder gets its name back before the test ends.
  std::filesystem::rename(moved, Home.Path());
}

TEST_F(TMainFormTest, WhoHasMadeHisFirstCampaignGoesOnInItsPage) {
  TPerson person;
  person.Then(BeginANewOne);
  person.Then(Name("Spring"));
  TRunningProgram program;
  // QApplication::focusWidget knows a widget only while one of the program's windows is active.
  QApplication::setActiveWindow(&program.Window);
  const auto isInPage = [&] {
    const QWidget *focus = QApplication::focusWidget();
    return focus && focus->isVisible() && !program.Window.findChild<QWidget *>("pnlButtons")->isAncestorOf(focus);
  };
  EXPECT_TRUE(WaitUntil(isInPage)) << "Enter opens a menu";
}

/// French keyboards write digits with Shift.
TEST_F(TMainFormTest, ControlAndAnyKeyOfTheDigitsShowsAPage) {
  TPerson person;
  person.Then(BeginANewOne);
  person.Then(Name("Spring"));
  TRunningProgram program;
  QApplication::setActiveWindow(&program.Window);
  program.Window.findChild<QWidget *>("BtnManageCampaigns")->setFocus(); // as after the first questions
  // The place of the key on the keyboard, which stays the same whatever sign is printed on it.
  constexpr quint32 third = 12;
  // On a French keyboard the third digit key gives a quotation mark without Shift. The key code
  // holds no digit, so the page has to be found by the scan code.
  QKeyEvent key(QEvent::ShortcutOverride, Qt::Key_QuoteDbl, Qt::ControlModifier, third, 0, 0);
  QApplication::sendEvent(&program.Window, &key);
  // Accepting a ShortcutOverride tells Qt that the key is taken and mustn't set off a shortcut as
  // well.
  EXPECT_TRUE(key.isAccepted());
  EXPECT_TRUE(WaitUntil([&] { return program.Window.ActivePage() == "nbpFiltres"; })) << program.Window.ActivePage();
  const QWidget *focus = program.Window.focusWidget();
  EXPECT_TRUE(focus && !program.Window.findChild<QWidget *>("pnlButtons")->isAncestorOf(focus)) << "typing goes astray";
}

TEST_F(TMainFormTest, WhatIsTypedBehindThePagesKeyReachesNoTextThatIsLeft) {
  TPerson person;
  person.Then(TakeTheSample);
  TRunningProgram program;
  QApplication::setActiveWindow(&program.Window);
  ASSERT_TRUE(program.Window.ShowPage("nbpMessage", "tsText"));
  const auto text = program.Window.findChild<TTextView *>();
  text->setFocus();
  const QString before = text->toPlainText();
  // Looks up the focus anew for each key, so the second one goes wherever the first has left it,
  // or to the window if nothing has it.
  const auto press = [&](int key, Qt::KeyboardModifiers with, const QString &letter) {
    QWidget *focus = program.Window.focusWidget();
    QTest::sendKeyEvent(QTest::Click, focus ? focus : &program.Window, Qt::Key(key), letter, with);
  };
  {
    // While the flag is set the page can't be left, so the keyboard has to come back to the text.
    // The flag falls at the end of the block.
    const TFlagged blocked(program.Workspace.Flags, AppFlag::Blocking);
    emit program.Window.findChild<TSideBar *>()->PageWanted(3);
    EXPECT_TRUE(WaitUntil([&] { return program.Window.focusWidget() == text; })) << "the page has stayed";
  }
  // No event loop runs between the two keys, so x may come before the page has changed. It must be
  // lost rather than end up in the message.
  press(Qt::Key_4, Qt::ControlModifier, "");
  press(Qt::Key_X, {}, "x");
  EXPECT_EQ(text->toPlainText(), before);
  EXPECT_TRUE(WaitUntil([&] { return program.Window.ActivePage() == "nbpEnvoi"; }));
}

TEST_F(TMainFormTest, TheEndOfTheSessionAsksWhatTheCrossAsks) {
  TPerson person;
  person.Then(BeginANewOne);
  person.Then(Name("Autumn"));
  TRunningProgram program;
  // Has to exist before SIGTERM is raised, which by default ends the process. Its hooks lead to
  // the window's own question and close.
  TEndOfSession end;
  end.AskPerson = [&] { return program.Window.MayEnd(); };
  end.Close = [&] { return program.Window.close(); };
  QObject::connect(&end, &TEndOfSession::Ending, &program.Window, &TMainForm::KeepUnsaved);
  program.Workspace.Campaign.Content.SetText("Hello");
  bool isAsked = false;
  person.Then([&](QWidget &question) {
    isAsked = true;
    Click(question, "CancelBut");
  });
  std::raise(SIGTERM);
  // The signal only starts things off; the question comes later, from the event loop.
  EXPECT_TRUE(WaitUntil([&] { return isAsked; }));
  EXPECT_TRUE(program.Window.isVisible());

  // The desktop asks first and closes later, but another program may keep it from that.
  person.Then([](QWidget &question) { Click(question, "NoBut"); });
  // No gives up the changes and allows the end, but MayEnd itself closes nothing.
  EXPECT_TRUE(program.Window.MayEnd());
  // A key shows that the person works on, so the earlier No has lapsed and MayEnd has to ask
  // again.
  Press(program.Window, Qt::Key_Shift);
  person.Then([](QWidget &question) { Click(question, "NoBut"); });
  EXPECT_TRUE(program.Window.MayEnd());
  // No further answer is queued: the No just given still holds, and the window has to close
  // without a question.
  std::raise(SIGTERM);
  EXPECT_TRUE(WaitUntil([&] { return !program.Window.isVisible(); }));
  // The program has ended: until it runs again no dialog of the next tests would stay open.
  QTimer::singleShot(0, [] { QApplication::exit(); });
  QApplication::exec();
  // Unsaved work may still be being written, and a look at the folder before that is done would
  // prove nothing.
  EXPECT_TRUE(WaitUntil([&] { return !program.Workspace.Campaigns.Unsaved().IsWriting(); }));
  EXPECT_TRUE(GetFiles(program.Workspace.Folders.ApplicationData() + "Unsaved/", "Unsaved.ini", true).empty())
      << "he doesn't want it";
}
