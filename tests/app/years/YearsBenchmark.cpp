// Does the program feel as on the first day after three years? For each thing that people do it prints the longest time
// that the window stood still and what the program itself worked in that time, how long all of it took, and how long it
// takes only to read the same files once.
//
//   build/benchmarks/years_benchmark [--slow] [FOLDER]
//
// The data are made once and kept in FOLDER, ~/.cache/years unless another is named: 2 GB. With --slow each access to a
// file takes half a millisecond more, as on a share.
#include "app/MainForm.h"
#include "app/years/FreezeProbe.h"
#include "app/years/YearsData.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/RecordFile.h"
#include "crm/ContactImport.h"
#include "crm/windows/MainCRM.h"
#include "deliverability/lists/ListFiles.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsPage.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/ManyHits.h"
#include "reports/ResultsMerge.h"
#include "sending/SendSession.h"
#include "shared/FileTrees.h"
#include "shared/FreeMemory.h"
#include "shared/Loc.h"
#include "ui/BoxAsk.h"
#include "ui/Look.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <QAction>
#include <QDialog>
#include <QProcess>
#include <QPushButton>
#include <QTimer>
#include <QToolButton>
#include <cstdio>
#include <filesystem>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

/// Says yes to everything at once, but waits as people do, behind the program's own window.
class TAgreeingPerson : public TBoxAsk {
public:
  // The question is printed, cut to 110 bytes, so that the output shows what a step asked. Yes
  // wins where it is offered, and Ok is the answer to the rest.
  TAnswer Ask(const TQuestion &question) override {
    std::printf("    %s\n", question.text.substr(0, 110).c_str());
    return {.button = question.buttons & Buttons::Yes ? Modal::Yes : Modal::Ok};
  }
  // Takes the proposed text unchanged, so the work goes on with the program's own proposal.
  TTextAnswer AskText(const TTextQuestion &question) override { return {.confirmed = true, .value = question.value}; }
  std::optional<int> AskChoice(const TChoiceQuestion &) override { return 0; }
  std::optional<std::string> AskFile(const TFileQuestion &) override { return std::nullopt; }
};

/// Looks at what the checks say, and doesn't send.
struct TNotNow : TSendDialogs {
  bool CheckFormDoCheck(const TSendNumbers &, bool, const TRowFaults &) override { return false; }
};

// The content is thrown away: this is the bare cost of the disk, to set beside the time of a step.
// A folder counts with all the files below it, and an empty list gives about zero.
double SecondsToRead(const std::vector<std::string> &paths) {
  const auto begin = std::chrono::steady_clock::now();
  for (const std::string &path : paths)
    if (!std::filesystem::is_directory(path)) ReadFile(path);
    else
      for (const auto &entry : std::filesystem::recursive_directory_iterator(path))
        if (entry.is_regular_file()) ReadFile(entry.path().string());
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

// The file counts in pages, first the whole address space, then what is in memory. With pages of
// 4096 bytes, 51,200 held pages are 209,715,200 bytes, and the shift by 20 makes 200 of them. The
// result is -1 if the numbers can't be read.
int MegabytesHeld() {
  long all = 0, held = 0;
  const auto file = std::fopen("/proc/self/statm", "r");
  if (!file || std::fscanf(file, "%ld %ld", &all, &held) != 2) return -1;
  std::fclose(file);
  return static_cast<int>(held * sysconf(_SC_PAGESIZE) >> 20);
}

// One running program that goes through all the steps. Start comes first, since it connects the
// dialogs and waits until the program is ready. The other parts build on what is open: a step
// finds the campaign, the page and the sorting that the step before has left.
class TYearsOfUse {
public:
  explicit TYearsOfUse(const std::string &home) : years_(home), settings_(home + "settings.ini") {}
  void Start();
  void UseCampaigns();
  void UseLargeList();
  void UseContacts();
  void UseResults();

private:
  // Called while workspace_ is being initialized, so that the path of the data is in the settings
  // before the workspace gets them. In the body of the constructor it would come too late.
  TSettings &Settings() {
    settings_.Write("\\Paths", "AppData", years_.Home + "data/");
    return settings_;
  }
  // The files are read after the work has been measured. The other way round they would already be
  // in the system's cache, and the step would look faster than it is.
  template <class TWork> void Step(const char *name, const std::vector<std::string> &files, const TWork &work) {
    const TFreezeProbe::TTimes times = probe_.Measure(work);
    std::printf("%-38s frozen %5.2f s (worked %5.2f), took %6.2f s, reading alone %4.2f s, %4d MB\n", name,
                times.Frozen, times.Worked, times.All, SecondsToRead(files), MegabytesHeld());
    // Shows each line as soon as its step is done, also when the output goes into a file or a
    // pipe.
    std::fflush(stdout);
  }
  void Open(const std::string &folder) { EXPECT_TRUE(workspace_.Campaigns.LoadCampaign(folder)); }
  // Finds the action by its object name, as if chosen from the menu. The name has to exist,
  // because the result of the search is used unchecked.
  void Choose(const char *command) { window_.findChild<QAction *>(command)->trigger(); }
  void ColleagueSaves() const;
  void MakeFollowed(const std::string &folder);

  // The order of the members matters: they are built from top to bottom and destroyed from bottom
  // to top. The workspace needs the settings, the person and the dialogs, and the window needs the
  // workspace.
  const TYears years_;
  TSettings settings_;
  TAgreeingPerson person_;
  TCampaignWindows dialogs_;
  TWorkspace workspace_{Settings(), person_, dialogs_};
  TMainForm window_{workspace_};
  TFreezeProbe probe_;
  TNotNow notNow_;
};

void TYearsOfUse::Start() {
  dialogs_.Serve(workspace_);
  QTimer close; // nobody reads what the jobs of the start have to say
  // A modal window runs an event loop of its own, in which this timer still fires. So it can press
  // the button while the start waits for that window. Other modal windows are left alone.
  QObject::connect(&close, &QTimer::timeout, [] {
    QWidget *window = QApplication::activeModalWidget();
    if (!window || window->objectName() != "FormLaunchActions") return;
    const auto close = window->findChild<QPushButton *>("BtnCancel");
    if (close->text().toStdString() == Loc("qsClose")) close->click(); // before, that would leave out the rest
  });
  close.start(20);
  Step("start until one can work", {years_.Home + "data/", years_.Blacklists}, [this] {
    window_.Start({});
    // Waits inside the measured work, for ten minutes at most. Otherwise a quiet moment during the
    // start could pass for its end.
    WaitUntil([this] { return workspace_.Flags.GetAppFlag(AppFlag::Started); }, 600'000);
  });
}

void TYearsOfUse::UseCampaigns() {
  Step("another campaign", {years_.Small(2)}, [this] { Open(years_.Small(2)); });
  Step("the lists", {years_.Blacklists}, [this] { window_.ShowPage("nbpFiltres"); });
  // Leaves the lists outside a step, so that this change of page isn't timed itself.
  window_.ShowPage("nbpMessage");
  Step("another campaign after the lists", {years_.Small(3)}, [this] { Open(years_.Small(3)); });
  Step("save it", {years_.Small(3)}, [this] {
    // Nothing has been edited since the campaign was opened, so it is marked as changed to give
    // the saving something to do.
    workspace_.Campaign.SetDirty(true);
    EXPECT_TRUE(workspace_.Campaigns.SaveCampaign());
  });
}

/// From another computer: one person more.
void TYearsOfUse::ColleagueSaves() const {
  // Goes past the workspace straight to the file, so the open campaign still holds the old list
  // until the watch looks.
  const std::string file = years_.Large + CampaignFile::Recipients;
  WriteFile(file, ReadFile(file) + "colleague@x.example\r\n");
}

void TYearsOfUse::UseLargeList() {
  window_.ShowPage("nbpDestinataires");
  // The same grid serves all the steps below, so the reference has to stay valid while campaigns
  // are opened and saved.
  TRecipientsGrid &grid = window_.findChild<TRecipientsPage *>()->findChild<TRecipientsView *>()->Grid();
  Step("open a million people", {years_.Large}, [this] { Open(years_.Large); });
  Step("sort by address", {}, [&] { grid.DoColSort(*grid.EmailCol(), CompareType::ByType); });
  Step("sort by frequency", {}, [&] { grid.DoColAction(TDataView::SortByFrequency, *grid.GetCol(2)); });
  Step("mark bounces", {years_.Blacklists}, [this] { Choose("TBXMarkBounces"); });
  Step("checks of a send", {years_.Large, years_.Blacklists}, [this] {
    // The checks run in full, then the dialog's refusal ends the send. The dialogs stay set after
    // this step, which is why they are a member and not a local variable.
    workspace_.Sending.Dialogs = &notNow_;
    workspace_.Sending.DoSendCampaign(false);
  });
  // Done between the steps, so that the time of the next one is that of noticing and loading the
  // change, not of writing it.
  ColleagueSaves();
  Step("a colleague's list", {years_.Large}, [this] { workspace_.Watch.Look(); });
  Step("take over a million people", {years_.List}, [this] { workspace_.Recipients.SrcSelectText(years_.List); });
  Step("save them", {years_.Large}, [this] { EXPECT_TRUE(workspace_.Campaigns.SaveCampaign()); });
  // Marks every row beforehand, so the step measures only the making of the campaign.
  grid.View().MarkAll(true);
  Step("a new campaign for the marked people", {years_.Large},
       [&] { EXPECT_TRUE(workspace_.Campaigns.CreateFromMark(grid.View())); });
}

void TYearsOfUse::UseContacts() {
  const std::string file = years_.Contacts + TCRM::FileName;
  Step("close the large campaign", {years_.Small(4)}, [this] { Open(years_.Small(4)); });
  {
    // The window and its history live in this block only and are gone before the import opens the
    // same database. The history is declared first and so outlives the window that was given it.
    TContactHistory history;
    TMainCRM contacts(workspace_, history);
    Step("the contact manager", {file}, [&] {
      EXPECT_TRUE(contacts.Open());
      contacts.show();
    });
  }
  // Loaded outside the step: the time of the import is without that of reading the list.
  TDataList people;
  people.LoadFromFile(years_.List);
  TCRM crm(person_);
  EXPECT_TRUE(crm.OpenDatabase(file));
  TImportChoice choice{TFieldMapping::ForImport(people), {}, GroupMode::Keep};
  choice.Mapping.Propose();
  TImportCounts counts;
  Step("import a million into the contacts", {file}, [&] {
    person_.RunWithProgress("", true, [&](TProgress &progress) { ImportList(crm, people, choice, progress, counts); });
  });
  std::printf("    %d new, %d known\n", counts.Added, counts.Updated);
}

/// A million people have got it, and a download that was interrupted has left a million hits.
void TYearsOfUse::MakeFollowed(const std::string &folder) {
  EXPECT_TRUE(workspace_.Campaigns.NewCampaign(folder));
  TCampaign &campaign = workspace_.Campaign;
  campaign.Content.SetSource("<p><a href='http://a.example/1'>One</a> <a href='http://a.example/2'>Two</a></p>");
  campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  campaign.ChangePreferences([](TCampaignPreferences &settings) {
    settings.Tracking.Id = "F1";
    settings.Tracking.HelpAsked = true;
    settings.StartSendCmp = "202411010000";
  });
  // Has to be the id that was set as Tracking.Id above, so that the letter and the campaign belong
  // together.
  NoteLetter(campaign.RecordPlaces(), "F1");
  // Saved before the files are put in place by hand. A later save would write the small list in
  // memory over the million people.
  EXPECT_TRUE(workspace_.Campaigns.SaveCampaign());
  const TFilesOfCampaign files = MakeFiles(TYears::People, TYears::People);
  WriteFile(folder + CampaignFile::Recipients, files.recipients);
  DeleteFile(folder + CampaignFile::RecipientColumns);
  ForcePath(folder + CampaignFolder::Tracking);
  WriteFile(folder + ResultsFile::Delivered, files.delivered);
  // Opens another campaign, so that the next opening of this one starts from the files and finds
  // the hits still to be merged.
  Open(years_.Small(5));
}

void TYearsOfUse::UseResults() {
  const std::string folder = years_.CampaignsFolder + "Followed/", results = folder + CampaignFile::TrackingResults;
  MakeFollowed(folder);
  // The first opening has the waiting hits to merge, the second one below finds that done. The
  // difference between the two is the cost of the merging.
  Step("open a campaign with hits to merge", {folder}, [&] { Open(folder); });
  Open(years_.Small(5));
  Step("open it again", {folder}, [&] { Open(folder); });
  Step("its results", {results}, [&] {
    window_.ShowPage("nbpResultats");
    // The page may be shown before its numbers are there, so the step lasts until hits have
    // arrived, a minute at most.
    WaitUntil([this] { return workspace_.Campaign.Content.Links.FindId(-1)->Hits > 0; }, 60'000);
  });
  const auto click = [this](const char *name) { window_.findChild<QToolButton *>(name)->click(); };
  // BtnDistinct is there twice so that a second press in a row is timed as well.
  for (const char *button : {"BtnFirstDates", "BtnLastDates", "BtnHits", "BtnDistinct", "BtnDistinct"})
    Step(button, {}, [&] { click(button); });
  Step("the statistics", {results}, [this] { window_.ShowPage("nbpResultats", "tsStatistiques"); });
  Step("the list of results again", {}, [this] { window_.ShowPage("nbpResultats", "tsResults"); });
  QTimer press; // "OK" in the window of the criteria
  QObject::connect(&press, &QTimer::timeout, [] {
    QWidget *window = QApplication::activeModalWidget();
    if (window && window->objectName() == "FormMarkExport") window->findChild<QPushButton *>("BtnOK")->click();
  });
  press.start(50);
  bool isMarked = false;
  // With the timer as its context the connection ends when this function does. Without it, a later
  // signal would write into isMarked, which is gone by then.
  QObject::connect(&workspace_.Recipients, &TRecipients::RowsMarked, &press, [&] { isMarked = true; });
  Step("mark by what people did", {results}, [&] {
    Choose("TBXItem34");
    WaitUntil([&] { return isMarked; }, 60'000);
  });
  // Taken before the command: the step is over when the file has another time and the import has
  // ended. The flag alone would also be clear before the import has begun, and the time alone
  // could change while it is still running.
  const int64_t before = FileTime(results);
  Step("make the results anew", {folder}, [&] {
    Choose("TBXItemRebuildResultats");
    WaitUntil([&] { return FileTime(results) != before && !workspace_.Flags.GetAppFlag(AppFlag::Importing); }, 120'000);
  });
}

// The parts, each a process of its own with its own home

int RunPart(const std::string &part, const std::string &home, int argc, char **argv) {
  // These variables have to be set before QApplication is built, which reads the platform. A
  // platform that is already named stays.
  if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
  // The browser engine doesn't start as root with its sandbox on.
  if (geteuid() == 0) qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
  // Turns every place for settings and caches to the given home, so that the measurements neither
  // read nor change those of the user.
  for (const auto variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
    qputenv(variable, home.c_str());
  LimitFreeMemory();
  QApplication application(argc, argv);
  SetLanguage("us");
  LoadLanguage();
  StartLook();
  if (part == "make") {
    TYears(home).Make();
    return 0;
  }
  TYearsOfUse use(home);
  // "start" ends after the start, "use" goes on. The contacts come last because their first step
  // closes the large campaign that the part before has opened.
  use.Start();
  if (part != "use") return 0;
  use.UseCampaigns();
  use.UseResults();
  use.UseLargeList();
  use.UseContacts();
  return 0;
}

} // namespace

// Called by hand, it prepares the homes and starts itself again for each part, as "part:make",
// "part:start" or "part:use" with the home behind it. Each part thus starts with fresh memory, and
// a part that crashes shows as an exit code other than 0.
int main(int argc, char **argv) {
  std::vector<std::string> arguments(argv + 1, argv + argc);
  if (arguments.size() == 2 && arguments[0].starts_with("part:"))
    return RunPart(arguments[0].substr(5), arguments[1], argc, argv);
  // The switch may stand anywhere: it is taken out, and what is left in front is the folder.
  const bool isSlow = std::erase(arguments, "--slow") > 0;
  const std::string folder =
      (arguments.empty() ? qEnvironmentVariable("HOME").toStdString() + "/.cache/years" : arguments[0]) + "/";
  const std::string made = folder + "made/", home = folder + "home/";
  const auto run = [&](const char *part) {
    return QProcess::execute(argv[0], {QString("part:") + part, QString::fromStdString(home)}) == 0;
  };
  // The data are made in home/, moved to made/ and copied back to home/ for use. So a path stored
  // while they were made fits again.
  const auto begin = [&] { // stored paths name this folder
    std::filesystem::remove_all(home);
    std::filesystem::create_directories(home);
  };
  if (!std::filesystem::exists(made)) {
    std::printf("making the data ...\n");
    begin();
    if (!run("make") || !run("start")) return 1; // the first start does some things once
    // Comes last, so that made/ exists only if both parts went well. After a failure the next run
    // begins anew.
    std::filesystem::rename(home, made);
  }
  // The loader reads these variables when a process starts, so they slow the parts but not this
  // process: the copying below runs at full speed. The data were made before, at full speed too.
  if (isSlow) {
    const std::string library = std::filesystem::canonical("/proc/self/exe").parent_path() / "libslow_files.so";
    qputenv("SLOW_FOLDER", home.c_str());
    qputenv("LD_PRELOAD", library.c_str());
  }
  std::printf("an empty home\n");
  std::fflush(stdout);
  begin();
  if (!run("start")) return 1;
  std::printf("three years\n");
  std::fflush(stdout);
  begin();
  // A copy, so that made/ stays as it was and the next run begins with the same data.
  std::filesystem::copy(made, home,
                        std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing);
  return run("use") ? 0 : 1;
}
