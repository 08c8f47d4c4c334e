/*
 * Lets people change the five work folders kept in workspace_.Folders, with a line edit and a
 * browse button for each. One table of member pointers drives the layout, and fields_ then pairs
 * each folder with its edit for Check() and Apply(). What is typed stays in the edits until
 * Apply() stores it. Apply() doesn't test the folders itself, so Check() has to return true first.
 */
#include "workspace/windows/FoldersOptionsPage.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "contents/ConditionalContents.h"
#include "deliverability/Blacklists.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "ui/FileDialogs.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignList.h"
#include "workspace/SentFromHere.h"
#include "workspace/Workspace.h"
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QToolButton>

namespace {

// Campaigns must stay first: Check() takes the front of fields_, which is filled in this order,
// for the campaigns folder. The names also become the object names of the widgets.
constexpr std::pair<const char *, std::string TFolders::*> WorkFolderFields[] = {{"Campaigns", &TFolders::Campaigns},
                                                                                 {"Archives", &TFolders::Archives},
                                                                                 {"Blacklists", &TFolders::Blacklists},
                                                                                 {"Crm", &TFolders::Crm},
                                                                                 {"Sub", &TFolders::Sub}};

// Comparing, checking and storing go through this one form, so that " /data/crm " counts as
// "/data/crm/".
std::string FolderIn(const QLineEdit &edit) { return AddEndSlash(edit.text().trimmed().toStdString()); }

} // namespace

TFoldersOptionsPage::TFoldersOptionsPage(TWorkspace &workspace) : workspace_(workspace) {
  const auto grid = new QGridLayout(this);
  grid->setContentsMargins(2, 2, 2, 2);
  grid->setHorizontalSpacing(Space::Tight);
  grid->setVerticalSpacing(Space::Tight);
  int row = 0;
  for (const auto &[name, folder] : WorkFolderFields) {
    const auto label = new QLabel;
    const auto edit = new QLineEdit(QString::fromStdString(workspace.Folders.*folder));
    const auto browse = new QToolButton;
    label->setObjectName(QString(name) + "Label");
    label->setBuddy(edit);
    edit->setObjectName(name);
    browse->setObjectName(QString(name) + "Browse");
    browse->setIcon(Icon("folder-open"));
    // The label has no text yet when this is connected, so the title is read at the click. The &
    // only marks the shortcut letter.
    connect(browse, &QToolButton::clicked, this, [this, label, edit] {
      const auto title = label->text().remove('&').toStdString();
      if (const auto chosen = SelectFolder(this, title, FolderIn(*edit)))
        edit->setText(QString::fromStdString(*chosen));
    });
    // Three grid rows for each folder: the label, the edit with its button, and an empty gap.
    grid->addWidget(label, row++, 0, 1, 2);
    grid->addWidget(edit, row, 0);
    grid->addWidget(browse, row++, 1);
    grid->setRowMinimumHeight(row++, Space::Near);
    fields_.push_back({folder, edit});
  }
  // After five folders row is 15, below the last gap; it takes the spare height and keeps the
  // fields together at the top.
  grid->setRowStretch(row, 1);
  (new TFormTexts(this, "FoldersOptionsPage"))->Fill();
}

bool TFoldersOptionsPage::Check() {
  // Asks about the campaigns folder as it is typed now, not as it is stored, so that several
  // folders can change in one go.
  const auto mayOnlyLook = [this] { return !DirectoryAccessCorrect(FolderIn(*fields_.front().edit)); };
  for (const auto &[folder, edit] : fields_) {
    const auto chosen = FolderIn(*edit);
    // An unchanged folder passes even when it can't be reached at the moment. A changed one must
    // be an absolute path.
    if (chosen == workspace_.Folders.*folder || (chosen.starts_with('/') && DirectoryAccessCorrect(chosen))) continue;
    const bool areCampaigns = folder == &TFolders::Campaigns;
    // A second chance for a folder that failed the access check. The campaigns folder has its own
    // test, which gets workspace_.Ask; the others pass only while the campaigns folder fails the
    // access check too.
    if (chosen.starts_with('/') &&
        (areCampaigns ? MayLookAtCampaigns(workspace_.Ask, chosen) : MayLookInto(chosen) && mayOnlyLook()))
      continue;
    ErrorMessage(chosen + "||" + Loc("qsFolderNotFoundPleaseSelect")); // one of five
    edit->setFocus();
    edit->selectAll();
    return false;
  }
  return true;
}

void TFoldersOptionsPage::Apply() {
  // Copies of the old folders, taken before the loop overwrites them: the steps below run only for
  // a folder that differs.
  const std::string references = workspace_.Folders.Sub, archives = workspace_.Folders.Archives,
                    blacklists = workspace_.Folders.Blacklists, campaigns = workspace_.Folders.Campaigns;
  for (const auto &[folder, edit] : fields_) workspace_.Folders.*folder = FolderIn(*edit);
  if (workspace_.Folders.Sub != references) workspace_.Contents.LoadReferences();
  workspace_.Folders.MemAllFolders(workspace_.Settings);
  if (workspace_.Folders.Blacklists != blacklists) workspace_.Blacklists.Load(); // which asks who stays blocked
  if (workspace_.Folders.Campaigns != campaigns) {
    // A failure here must not keep the blacklists and archives below from following the change.
    try {
      EnterPresentMessages(workspace_.Folders.Campaigns, workspace_.Folders.ApplicationData());
    } catch (const EFileError &) { // the next start tries it again
    }
    workspace_.Blacklists.ShareWithColleagues();
  }
  // Gets the former folder, since the workspace already holds the new one.
  if (workspace_.Folders.Archives != archives) TCampaignArchives(workspace_).CopyOnChangeArchiveFolder(archives);
}
