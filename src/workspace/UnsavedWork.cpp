/*
 * Keeps a copy of the open campaign's unsaved changes in the application data, and offers what an
 * earlier run left there. Changes start a timer, the timer starts Keep, and Keep has a background
 * job write a snapshot; its end sets the next pause. A second job takes over the campaign's files.
 * Each of the two runs once at a time, and a request that comes meanwhile is remembered in a flag
 * and met when the job ends. A save or the opening of another campaign drops the copy.
 */
#include "workspace/UnsavedWork.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "recipients/Placeholders.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Logs.h"
#include "workspace/CampaignList.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include <QElapsedTimer>
#include <algorithm>
#include <array>
#include <utility>

namespace {

constexpr int Pause = 20'000, LongestPause = 45'000; // milliseconds from a change to its copy
constexpr int Share = 20; // writing a long list takes no more than one part of the time in so many

// The id is compared as well, since another campaign may have been given the folder's name by now.
bool LiesThere(const std::string &folder, const std::string &id) {
  try {
    return DirectoryExists(folder) && RecordIdOf(folder) == id;
  } catch (const EFileError &) { // a colleague's, that this person may not read
    return false;
  }
}

/// Where the campaign lies that was renamed since; empty without one.
std::string NewPlaceOf(const TUnsavedCopy::TNote &note, const std::string &campaignsFolder) {
  // Still in its place, so it wasn't renamed; callers can't tell this from a campaign that isn't
  // found.
  if (LiesThere(note.Folder, note.Id)) return "";
  for (const TCampaignEntry &campaign : GetCampaigns(campaignsFolder))
    if (std::string folder = campaignsFolder + campaign.Name + "/"; LiesThere(folder, note.Id)) return folder;
  return "";
}

} // namespace

TUnsavedWork::TUnsavedWork(TWorkspace &workspace) : w_(workspace) {
  timer_.setSingleShot(true);
  timer_.setInterval(Pause);
  // When a long command or a write is going on, the copy waits for another pause.
  connect(&timer_, &QTimer::timeout, this, [this] { MayKeep() ? Keep() : KeepSoon(); });
  TCampaign &campaign = workspace.Campaign;
  campaign.Recipients.AddListener(*this);
  connect(&campaign, &TCampaign::ContentChanged, this, &TUnsavedWork::KeepSoon);
  connect(&campaign, &TCampaign::PreferencesChanged, this, &TUnsavedWork::KeepSoon);
  // Each campaign gets a set of files of its own. A job that still runs for the former one holds
  // that set by its own pointer and can't mix its files into the new one.
  const auto begin = [this] {
    keeping_.Drop();
    isKeeping_ = hasNewFiles_ = false;
    files_ = std::make_shared<TKeptFiles>(w_.Folders.ApplicationData());
    KeepFiles();
  };
  begin();
  connect(&campaign, &TCampaign::Opened, this, [this, begin] {
    Drop();
    KeepSoon(); // of one that was moved with its changes
    begin();
  });
  connect(&campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    if (changes & (TMessageContent::ObjectsChanged | TMessageContent::AttachmentsChanged)) KeepFiles();
  });
  connect(&campaign, &TCampaign::DirtyChanged, this, [this](bool isDirty) {
    if (isDirty) return KeepSoon();
    Drop();
    KeepFiles(); // a save brings pictures of texts for some
  });
}

/// What isn't saved stays for the next start, unless the person has said something else.
TUnsavedWork::~TUnsavedWork() { w_.Campaign.Recipients.RemoveListener(*this); }

// A running timer isn't started anew, or steady typing would put the copy off again and again.
void TUnsavedWork::KeepSoon() {
  if (!timer_.isActive()) timer_.start();
}

/// Long commands change the campaign at their end.
bool TUnsavedWork::MayKeep() const {
  return !IsWriting() &&
         std::ranges::none_of(std::array{AppFlag::Importing, AppFlag::Loading, AppFlag::Saving, AppFlag::Sending},
                              [this](AppFlag flag) { return w_.Flags.GetAppFlag(flag); });
}

void TUnsavedWork::Keep() {
  const TCampaign &campaign = w_.Campaign;
  // During a write the request is only noted, and the end of that write calls Keep again.
  isWanted_ = IsWriting();
  if (isWanted_) return;
  timer_.stop();
  if (!campaign.IsOpen() || !campaign.IsDirty()) return;
  if (campaign.Preferences.Version < TCampaignPreferences::CurrentVersion) return; // can't be saved either
  // Made once and written over by later calls, until Drop lets go of it.
  if (!copy_) copy_ = std::make_shared<TUnsavedCopy>(w_.Folders.ApplicationData(), campaign.Stored());
  struct TResult {
    std::string Problem;
    qint64 Time = 0;
  };
  // The job gets a copy of the campaign, so the person can go on editing while it writes. Errors
  // are caught inside and handed over as text.
  const auto write = [copy = copy_, files = files_, now = campaign.Copy()](TJob &, TResult &result) {
    QElapsedTimer timer;
    timer.start();
    try {
      copy->Write(now, files.get());
    } catch (const ETovarelle &error) {
      result.Problem = error.what();
    }
    result.Time = timer.elapsed();
  };
  const auto end = [this](const TResult &result) {
    isWriting_ = false;
    // A write of 500 ms would give 10,000 and is raised to 20,000; 1,500 ms give 30,000; 3,000 ms
    // would give 60,000 and are cut to 45,000.
    timer_.setInterval(static_cast<int>(std::clamp<qint64>(Share * result.Time, Pause, LongestPause)));
    // Nobody has asked for it, so nobody is told: a full disk shows at the next save.
    if (std::exchange(problem_, result.Problem) != result.Problem && !result.Problem.empty())
      DebugHandleException(ETovarelle(result.Problem), w_.Folders.ApplicationData());
    // Changes that came during the write are kept at once; after a failure alone, the next try
    // waits for the timer.
    if (isWanted_) Keep();
    else if (!result.Problem.empty()) KeepSoon();
  };
  isWriting_ = true;
  job_ = w_.Jobs.Start<TResult>(write, {.OnEnd = end});
}

void TUnsavedWork::KeepFiles() {
  // A call during a run only sets the flag. Three such calls lead to one more run, which takes
  // what is there by then.
  hasNewFiles_ = isKeeping_;
  if (isKeeping_ || !w_.Campaign.IsOpen()) return;
  struct TNothing {};
  const auto take = [files = files_, folder = w_.Campaign.Folder](TJob &job, TNothing &) {
    files->Take(folder, job.Stop());
  };
  const auto end = [this](const TNothing &) {
    isKeeping_ = false;
    if (hasNewFiles_) KeepFiles();
  };
  isKeeping_ = true;
  keeping_ = w_.Jobs.Start<TNothing>(take, {.OnEnd = end});
}

void TUnsavedWork::KeepAtEnd() {
  emit Ending();
  if (!MayKeep() || !w_.Campaign.IsOpen()) return;
  // Edits that the pages still hold have to reach the campaign before it is copied.
  emit w_.Campaign.FlushEdits();
  Keep();
}

// Writes a new copy while the person waits. The earlier one is dropped only after that has
// succeeded, so a failure loses nothing that was kept.
bool TUnsavedWork::LeaveForLater() {
  const TCampaign &campaign = w_.Campaign;
  const auto copy = std::make_shared<TUnsavedCopy>(w_.Folders.ApplicationData(), campaign.Stored());
  try {
    w_.Campaigns.RunLong(Loc("qsSavingCampaign"), campaign.Folder,
                         [copy, files = files_, now = campaign.Copy()](TProgress *) { copy->Write(now, files.get()); });
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(error.what(), Picture::Error);
    return false;
  }
  Drop(); // the former one
  return true;
}

// Clearing isWanted_ keeps a write that is just ending from starting another. That write shares
// the ownership of the copy, which therefore lives until both the job and this have let go.
void TUnsavedWork::Drop() {
  timer_.stop();
  isWanted_ = false;
  if (!copy_) return;
  copy_->Drop();
  // Deleting a long list takes a moment.
  w_.Jobs.Start<bool>([copy = std::exchange(copy_, nullptr)](TJob &, bool &) mutable { copy.reset(); }, {}).Detach();
}

void TUnsavedWork::GiveUp() {
  Drop();
  KeepSoon();
}

void TUnsavedWork::DropLeft(const std::string &folder) {
  for (const auto &left : TUnsavedCopy::Left(w_.Folders.ApplicationData()))
    if (left->Note().Folder == folder) left->Drop();
}

void TUnsavedWork::Offer() {
  const TCampaign &campaign = w_.Campaign;
  if (!campaign.IsOpen()) return;
  std::string text;
  for (const auto &left : TUnsavedCopy::Left(w_.Folders.ApplicationData())) {
    const TUnsavedCopy::TNote &note = left->Note();
    // A copy with this id that was made in another folder is passed over while a campaign with the
    // id still lies there. If not, the campaign was renamed, and the copy is offered here.
    if (note.Id != campaign.Id || (note.Folder != campaign.Folder && LiesThere(note.Folder, note.Id))) continue;
    // Worked out at the first copy that fits and used for the others, because reading a whole
    // campaign takes time.
    if (text.empty())
      w_.Campaigns.RunLong(Loc("qsOpeningCampaign"), campaign.Folder,
                           [&, open = campaign.Copy()](TProgress *) { text = DigestOfText(open); });
    if (note.Text == text) { // the program ended just after a save
      left->Drop();
      continue;
    }
    const TAct act =
        AskAct(w_.Ask, {.text = LocFormat("qsUnsavedLeft", campaign.Name(), DateAndTimeInWords(note.Time), note.People),
                        .caption = Loc("qsDialogCaptionAttention"),
                        .acts = {"qsUnsavedRestore", "qsUnsavedDelete"},
                        .leave = "qsLater",
                        .destroys = true});
    if (act == "qsUnsavedRestore") return Restore(left, text);
    // Later ends the questions, and this copy and the remaining ones stay.
    if (!act) return;
    left->Drop();
  }
}

/// `savedText` is the digest of the campaign as it was opened.
void TUnsavedWork::Restore(const std::shared_ptr<TUnsavedCopy> &left, const std::string &savedText) {
  TCampaign &campaign = w_.Campaign;
  // The work is done on copies, so when restoring fails, the open campaign is as it was.
  TCampaignDocument work = campaign.Copy(), stored = campaign.Stored();
  try {
    w_.Campaigns.RunLong(Loc("qsOpeningCampaign"), left->PlaceOfList(work.Folder), [&](TProgress *progress) {
      left->Restore(work);
      PrepareRecipients(work, progress);
    });
  } catch (const ETovarelle &error) {
    return w_.Ask.Tell(LocFormat("qsOpenCampaignError", error.what()), Picture::Error);
  }
  if (savedText != left->Note().SavedText) { // somebody has saved another text since: the watch asks whose holds
    const TSeenFiles::TSending sending = stored.Seen.Sending;
    stored = work;
    stored.Seen = {};
    stored.Seen.Sending = sending;
  }
  campaign.Open(std::move(work), true);
  campaign.SetStored(std::move(stored));
  Drop();
  // Comes after Drop, which would otherwise delete the copy just restored. From here on Keep
  // writes to it.
  copy_ = left;
}

bool TUnsavedWork::MakeCampaignOf(const TUnsavedCopy &left) {
  std::string whole;
  try {
    w_.Campaigns.RunLong(Loc("qsOpeningCampaign"), left.PlaceOfList(""),
                         [&](TProgress *) { whole = left.MakeWhole(""); });
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(LocFormat("qsOpenCampaignError", error.what()), Picture::Error);
    return false;
  }
  return w_.Campaigns.CreateFromUnsaved(whole);
}

// Empty also when the campaign still lies in `folder` or no copy was made there.
std::string TUnsavedWork::RenamedSince(const std::string &folder) const {
  for (const auto &left : TUnsavedCopy::Left(w_.Folders.ApplicationData()))
    if (left->Note().Folder == folder) return NewPlaceOf(left->Note(), w_.Folders.Campaigns);
  return "";
}

void TUnsavedWork::OfferOfDeleted() {
  for (const auto &left : TUnsavedCopy::Left(w_.Folders.ApplicationData())) {
    const TUnsavedCopy::TNote &note = left->Note();
    const std::string campaigns = FolderAbove(note.Folder);
    // When the disk or the folder above is away, nobody can say that the campaign was deleted, so
    // nothing is asked.
    if (StateOfDisk(note.Folder) != DiskState::There || !DirectoryExists(campaigns) || LiesThere(note.Folder, note.Id))
      continue;
    if (!NewPlaceOf(note, w_.Folders.Campaigns).empty()) continue;
    const char *text = left->HasPeople() ? "qsUnsavedOfDeleted" : "qsUnsavedWithoutPeople";
    const TAct act =
        AskAct(w_.Ask, {.text = LocFormat(text, LastFolder(note.Folder), DateAndTimeInWords(note.Time), note.People),
                        .caption = Loc("qsDialogCaptionAttention"),
                        .acts = {"qsUnsavedAsNew", "qsUnsavedDelete"},
                        .leave = "qsLater",
                        .destroys = true});
    if (!act) continue;
    // A copy goes only when the person deletes it or a campaign was made of it. If making one
    // fails, it stays to be offered again.
    if (act == "qsUnsavedDelete" || MakeCampaignOf(*left)) left->Drop();
  }
}
