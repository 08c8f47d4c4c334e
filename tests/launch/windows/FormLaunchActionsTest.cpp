/*
 * Tests the window that runs the jobs of a start, and the option pages that decide which jobs
 * those are. The fixture holds the jobs and their log, while TPerson plays the user: what is given
 * to Then acts on the window while Run blocks the test. The length of that block shows whether the
 * window closed by itself, stayed for its five seconds or was left early. Server addresses lead to
 * a local port, so no test depends on a network.
 */
#include "launch/windows/FormLaunchActions.h"
#include "deliverability/Blacklists.h"
#include "launch/windows/CampaignsOptionsPage.h"
#include "launch/windows/StartOptionsPage.h"
#include "online/TrackingActions.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "shared/Services.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include <QCheckBox>
#include <QElapsedTimer>
#include <QLabel>
#include <QListWidget>
#include <QProgressBar>
#include <QTreeWidget>
#include <atomic>
#include <thread>

using namespace std::chrono_literals;

class FormLaunch : public TWindowTest {
protected:
  FormLaunch() {
    TCheats cheats; // nobody answers
    cheats.Activated = true;
    cheats.Addresses["~qvservice"] = cheats.Addresses["~abuseswebservice"] = "http://127.0.0.1:1/";
    cheats.ApplyCheatsHosts();
    actions.AccountAnswered({});
  }
  // The addresses apply beyond this fixture, so an empty set of cheats puts the usual ones back.
  ~FormLaunch() override { TCheats().ApplyCheatsHosts(); }
  /// Milliseconds that it was open.
  qint64 Run(bool canUserCancel) {
    QElapsedTimer time;
    time.start();
    // The window is a temporary and is already destroyed when the time is read.
    TFormLaunchActions(actions, log, canUserCancel).Run();
    return time.elapsed();
  }
  static bool HasRun(QWidget &form) { return form.findChild<QLabel *>("State5")->property("state").toInt() == 2; }
  // Must be declared before actions, which is constructed with it.
  TLaunchLog log;
  TLaunchActions actions{workspace, log, {}};
  TPerson person;
};

TEST_F(FormLaunch, ClosesByItselfOrAtOnceByEscapeWhenAllIsDone) {
  person.Then([&](QWidget &form) {
    EXPECT_TRUE(WaitUntil([&] { return actions.HasEnded(); }));
    EXPECT_TRUE(HasRun(form));
    Press(form, Qt::Key_Escape);
    EXPECT_FALSE(form.isVisible());
  });
  // Less than the five seconds that the window stays when the log has news.
  EXPECT_LT(Run(false), 5000);
}

TEST_F(FormLaunch, WhoGoesOnWithoutWaitingIsHeldByNothing) {
  struct TLists : TSqlLists {
    // Atomic because the test changes them while the import reads them from its own thread.
    std::atomic<bool> Listens = true, HasTime = true, IsRunning = false;
    std::vector<TRenewed> AutoUpdateLists() const override { return {{"Customers.dbe", "A"}}; }
    std::optional<TAutoUpdateListInfos> AutoUpdateOf(const std::string &) const override { return std::nullopt; }
    // Stands for a long import. It ends when HasTime is taken away or, if Listens is set, as soon
    // as a stop is requested.
    int SqlImportUpdate(const std::string &, TAsk &ask) override {
      IsRunning = true;
      ask.RunWithProgress("", true, [&](TProgress &progress) {
        while (HasTime && !(Listens && progress.Stop().stop_requested())) std::this_thread::sleep_for(5ms);
      });
      return 0;
    }
    std::function<void()> Renewal(const std::vector<std::string> &) const override {
      return [] {};
    }
    void SetAutoUpdate(const std::string &, const TAutoUpdateListInfos &) override {}
  } lists;
  workspace.Blacklists.SqlLists = &lists;
  const auto click = [](QWidget &form) { Click(form, "BtnCancel"); };
  // Three ways to leave an import that listens to the stop, then one that doesn't.
  const struct {
    std::function<void(QWidget &)> leave;
    bool listens = true;
  } cases[] = {{click},
               {[](QWidget &form) { Press(form, Qt::Key_Escape); }},
               {[](QWidget &form) { form.close(); }},
               {click, false}};
  for (const auto &[leave, listens] : cases) {
    lists.Listens = listens;
    lists.HasTime = true;
    lists.IsRunning = false;
    // Fresh jobs for every case, as those of the case before have already ended.
    TLaunchActions left(workspace, log, {});
    person.Then([&](QWidget &form) {
      // Leaving earlier would only test jobs that haven't reached the import.
      EXPECT_TRUE(WaitUntil([&] { return lists.IsRunning.load(); }));
      leave(form);
    });
    TFormLaunchActions(left, log, false).Run();
    // Run returns in all four cases, but where the stop isn't heard the import is still busy at
    // this point.
    EXPECT_EQ(left.HasEnded(), listens) << "what doesn't listen ends beside the work";
    lists.HasTime = false;
    // Has to be awaited before left is destroyed and before the next case sets the flags again.
    EXPECT_TRUE(WaitUntil([&] { return left.HasEnded(); }));
  }
  EXPECT_EQ(log.Failures(), 0);
  // The tracking download comes after the import, so its title in the log would mean that the jobs
  // went on after the person had left.
  EXPECT_EQ(log.Text().find(Loc("qsLaunchActionDownloadTracking")), std::string::npos) << "nothing follows";
  // The workspace outlives the local lists and must not keep a pointer to them.
  workspace.Blacklists.SqlLists = nullptr;
}

TEST_F(FormLaunch, StaysForFiveSeconds) {
  // A single line of news is enough to keep the window open for reading.
  person.Then([&](QWidget &) { log.News("3 people have unsubscribed"); });
  EXPECT_GE(Run(false), 5000);
}

TEST_F(FormLaunch, CancelInTheCountdownRunsNothing) {
  person.Then([&](QWidget &form) {
    const auto left = form.findChild<QLabel *>("lblSecRemaining");
    EXPECT_EQ(left->text(), "Starts in 10 seconds");
    // Shows that the countdown was really running before the click stops it.
    EXPECT_TRUE(WaitUntil([&] { return left->text() == "Starts in 9 seconds"; }));
    Click(form, "State2");
    const int value = form.findChild<QProgressBar *>("pb")->value();
    // The condition can't become true, so this is a plain wait of 300 ms in which a running
    // countdown would move the bar.
    WaitUntil([] { return false; }, 300);
    EXPECT_EQ(form.findChild<QProgressBar *>("pb")->value(), value) << "a click on a picture stops it";
    Click(form, "BtnCancel");
  });
  Run(true);
  EXPECT_EQ(log.Text(), "");
}

TEST_F(FormLaunch, AClickIntoTheLinesKeepsItOpen) {
  person.Then([&](QWidget &form) {
    // Starts the jobs without waiting for the ten seconds.
    Click(form, "BtnOK");
    const auto lines = form.findChild<QListWidget *>("HtmListBox1");
    QTest::mouseClick(lines->viewport(), Qt::LeftButton, {}, {20, 60});
    const auto close = form.findChild<QWidget *>("BtnCancel");
    EXPECT_TRUE(close->isVisible());
    EXPECT_TRUE(WaitUntil([&] { return actions.HasEnded(); }));
    EXPECT_GT(lines->count(), 10);
    // Longer than the five seconds after which an untouched window closes.
    WaitUntil([] { return false; }, 5500);
    EXPECT_TRUE(form.isVisible());
    Click(form, "BtnCancel");
  });
  Run(true);
  EXPECT_TRUE(actions.HasEnded());
}

TEST_F(FormLaunch, WhoSwitchedResultsOffIsAsked) {
  const auto isOn = [&] {
    // Reads the file again, so that an answer counts only when it was saved.
    return TOptionsFile(workspace.Folders.ApplicationData()).Read().ReadBool("Options", "OnLaunchDNLTracking");
  };
  EXPECT_FALSE(AskToDownloadTracking(workspace)) << "there is nothing to ask";
  workspace.Options.Change(workspace.Folders.ApplicationData(),
                           [](TOptions &options) { options.OnLaunchDNLTracking = false; });
  // No downloads this once and leaves the option off. Yes switches the option on and returns
  // false, since the download then belongs to the usual jobs. It has to come last, because with
  // the option on there is no question any more.
  const struct {
    TAnswer answer;
    bool now, isOn;
  } cases[] = {{{.closed = true}, false, false},
               {{.button = Modal::Cancel}, false, false},
               {{.button = Modal::No}, true, false},
               {{.button = Modal::Yes}, false, true}};
  for (const auto &expected : cases) {
    ask.Answer(expected.answer);
    EXPECT_EQ(AskToDownloadTracking(workspace), expected.now) << expected.answer.button;
    EXPECT_EQ(isOn(), expected.isOn) << expected.answer.button;
  }
}

TEST_F(FormLaunch, OptionsSayWhatRuns) {
  const std::string &data = workspace.Folders.ApplicationData();
  {
    TStartOptionsPage page(workspace);
    page.show();
    // The number of campaigns can only be typed once automatic saving is ticked.
    EXPECT_FALSE(Find(page, "AutoSaveNbCampaigns")->isEnabled());
    Click(page, "AutoSave");
    TypeInto(page, "AutoSaveNbCampaigns", "12");
    Click(page, "OnLaunchDnlPOPBounces");
    Click(page, "CanUserCancel");
    page.Apply();
  }
  // A new object filled from the disk, so the values can't come from the page or the workspace.
  TOptions options;
  options.ReadOptionsAffichage(data);
  EXPECT_EQ(options.AutoSaveNbCampaigns, 12);
  EXPECT_EQ(options.AutoSavePeriodicity, 1);
  EXPECT_EQ(options.AutoSaveAction, 2);
  EXPECT_TRUE(options.CanUserCancel && !options.OnLaunchDnlPOPBounces && options.OnLaunchDNLTracking);

  // The second name has an equals sign, which would break a list saved with the name as the key of
  // an ini line.
  for (const char *name : {"Spring", "Summer = sun"}) {
    ForcePath(workspace.Folders.Campaigns + name + "/Html");
    WriteFile(workspace.Folders.Campaigns + name + "/Preferences.ini", "[Tracking]\r\nActive=1\r\n");
  }
  const auto choose = [&](const char *campaign, bool all) {
    TCampaignsOptionsPage page(workspace);
    page.show();
    page.findChild<QCheckBox *>("AllForTracking")->setChecked(all);
    const auto list = page.findChild<QTreeWidget *>("CampaignList");
    EXPECT_EQ(list->isEnabled(), !all);
    const auto items = list->findItems(campaign, Qt::MatchExactly);
    EXPECT_EQ(items.size(), 1);
    // A loop instead of items[0]: a failed EXPECT doesn't stop the test, and an empty list must
    // not crash it.
    for (const auto item : items) item->setCheckState(0, Qt::Checked);
    page.Apply();
  };
  choose("Summer = sun", false);
  TScriptedAsk nobody;
  TJobs jobs{nobody};
  const TLaunchDownloads downloads(workspace, jobs, log, nullptr);
  EXPECT_EQ(downloads.TrackedCampaigns(), std::vector<std::string>{"Summer = sun"});
  EXPECT_EQ(downloads.RoutedCampaigns(), (std::vector<std::string>{"Spring", "Summer = sun"}));
  choose("Spring", false);
  // Summer = sun is still ticked from the first page, because applying a second one must keep the
  // earlier choice.
  EXPECT_EQ(downloads.TrackedCampaigns().size(), 2u);
}
