// Pictures of the jobs of the start and their options, in each language, light and dark.
#include "support/Gallery.h"
#include "launch/windows/CampaignsOptionsPage.h"
#include "launch/windows/FormLaunchActions.h"
#include "launch/windows/StartOptionsPage.h"
#include "online/TrackingActions.h"
#include "ui/Messages.h"
#include <QApplication>
#include <QListWidget>

// Each picture is taken from a real window over an example campaign. The jobs run once, and the
// later pictures reuse the same workspace.
int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    windows.workspace.CopyExampleCampaign();
    TLaunchLog log;
    TLaunchActions actions(windows.workspace, log, {});
    actions.AccountAnswered({});
    {
      TFormLaunchActions waiting(actions, log, true);
      // Shown with a countdown and dropped at the end of this block, well before the ten seconds
      // are over, so the jobs are still unused for the next window.
      waiting.show();
      Save(waiting, folder + "countdown.png", 200);
    }
    TFormLaunchActions form(actions, log, false);
    form.show();
    // The picture is to show the finished lines, so it waits for the jobs and not for a fixed
    // time.
    WaitUntil([&] { return actions.HasEnded(); });
    Save(form, folder + "jobs.png", 100);
    const std::vector<TOptionsEntry> pages{{TStartOptionsPage::Number, "qsOptionsStart", "calendar-check",
                                            [&] { return new TStartOptionsPage(windows.workspace); }},
                                           {TCampaignsOptionsPage::Number, "qsOptionsCampaigns", "list-checks",
                                            [&] { return new TCampaignsOptionsPage(windows.workspace); }}};
    for (const int number : {TStartOptionsPage::Number + 0, TCampaignsOptionsPage::Number + 0}) {
      TFormOptionsAffichage options(pages, number);
      options.show();
      Save(options, folder + "options-" + QString::number(number) + ".png", 200);
    }
    // With the option on, AskToDownloadTracking would return without showing a question.
    windows.workspace.Options.OnLaunchDNLTracking = false;
    // Set up before the call below, which blocks as long as the question is open; the timer fires
    // inside that wait.
    QTimer::singleShot(200, [&] {
      const auto question = QApplication::activeModalWidget();
      Save(*question, folder + "question.png", 100);
      // Closing counts as an answer and lets AskToDownloadTracking return.
      question->close();
    });
    AskToDownloadTracking(windows.workspace);
  });
}
