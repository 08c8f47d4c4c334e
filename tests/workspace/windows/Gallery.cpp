/*
 * Saves pictures of the windows and message boxes that deal with opening, archiving and restoring
 * campaigns. It first copies the example campaign into two campaigns and archives both, so that
 * the lists have something to show. The forms are then drawn from the gallery's own workspace,
 * while the boxes come from a second workspace whose questions appear as real boxes. The steps
 * share the folders on disk and build on each other, so their order matters.
 */
#include "support/Gallery.h"
#include "base/Files.h"
#include "campaign/CampaignArchive.h"
#include "shared/FileTrees.h"
#include "ui/BoxAsk.h"
#include "workspace/CampaignArchives.h"
#include "workspace/windows/ArchiveReport.h"
#include "workspace/windows/OpenCampaignForm.h"
#include <QComboBox>
#include <thread>

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [&](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    TWorkspace &workspace = windows.workspace;
    // Has to come first, since the copies below are taken from the folder of the open campaign.
    windows.OpenExample();
    const TFolders &folders = workspace.Folders;
    for (const char *name : {"2023", "2024"}) {
      CopyTree(workspace.Campaign.Folder, folders.Campaigns + name);
      ArchiveCampaign(
          {.Folder = folders.Campaigns + name, .Archive = folders.Archives + name + ".tvz", .Replace = true});
    }
    using Purpose = TOpenCampaignForm::Purpose;
    for (const auto &[purpose, name] : {std::pair(Purpose::Open, "open"),
                                        {Purpose::Destroy, "destroy"},
                                        {Purpose::Archive, "archive"},
                                        {Purpose::TakeHeader, "header"},
                                        {Purpose::TakeRecipients, "recipients"}}) {
      TOpenCampaignForm form(workspace, purpose);
      if (purpose == Purpose::Open) {
        const auto filter = form.findChild<QComboBox *>("cbFilterType");
        filter->setCurrentIndex(2);
        // Qt sends activated when a user picks an entry, not on setCurrentIndex, so it is emitted
        // by hand to make the form react to the filter.
        emit filter->activated(2);
      }
      Save(form, folder + name + ".png");
    }
    // Three outcomes side by side: archived, canceled without a reason, and canceled with a
    // problem to explain.
    TFArchiveReport report({{.CampaignName = "2023", .State = TArchiveInfo::State::Archived},
                            {.CampaignName = "2024", .State = TArchiveInfo::State::Canceled},
                            {.CampaignName = "Sommer",
                             .State = TArchiveInfo::State::Canceled,
                             .Problem = Loc("qsCampaignChangedMeanwhile")}});
    Save(report, folder + "report.png");

    TBoxAsk ask;
    TWorkspace asking{windows.settings, ask, windows.dialogs};
    // The dialogs are shared with the first workspace and have to serve this one while its boxes
    // are shown.
    windows.dialogs.Serve(asking);
    TCampaignArchives archives(asking);
    const std::string archive = folders.Archives + "2023.tvz";
    SaveBoxes(folder + "restore", 1, [&] { archives.Restore(archive); });
    SaveBoxes(folder + "delete", 1, [&] { archives.Destroy(archive); });
    // Puts the campaign folder in place so that the next restore meets a campaign of the same
    // name.
    CopyTree(workspace.Campaign.Folder, folders.Campaigns + "2023");
    SaveBoxes(folder + "restore-over", 1, [&] { archives.Restore(archive); });
    SaveBoxes(folder + "lot", 2, [&] { archives.ArchiveInLot({"2023"}); });
    SaveBoxes(folder + "progress", 1, [&] {
      // The work reports 40 of 100 over and over, which holds the bar still for the picture, and
      // ends once Step returns false.
      ask.RunWithProgress(Loc("qsUnArchiveTitle"), true, [](TProgress &progress) {
        progress.Say("Html/Included/hero.jpg");
        while (progress.Step(40, 100)) std::this_thread::sleep_for(std::chrono::milliseconds(20));
      });
    });
    DelTree(folders.Campaigns + "2023");
    // The second workspace is destroyed when this function ends, but windows lives on, so its
    // dialogs go back to the first one.
    windows.dialogs.Serve(workspace);
  });
}
