#include "workspace/CampaignWatch.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/NewerList.h"
#include "campaign/RecordFile.h"
#include "campaign/StoredText.h"
#include "campaign/WrittenText.h"
#include "contents/ConditionalContents.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"
#include "routing/RoutingSessions.h"
#include "sending/SendSession.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "workspace/Campaigns.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/SharedEntries.h"
#include "workspace/UnsavedWork.h"
#include "workspace/Workspace.h"
#include <QScopeGuard>
#include <QScopedValueRollback>
#include <filesystem>
#include <utility>

namespace {

constexpr int WatchInterval = 500; // milliseconds
// A colleague's program needs a moment to show what was saved here. Who begins to write before that still finds the pen taken.
constexpr int LooksAfterSave = 2;
constexpr int LooksForRecord = 10;
constexpr int LooksForOthers = 140;     // files of the same save: sync tools bring one after the other
constexpr int LooksForDeleted = 6;      // the same when they take them away, or put them back
constexpr int LooksForAllRecords = 120; // a minute

std::string WhenInWords(TDateTime time) {
  return InterfaceDate(time) == InterfaceDate(TDateTime::Now()) ? InterfaceTime(time) : InterfaceDateTime(time);
}

/// Sessions and counts are those of both by now (TakeOverSending), and the record knows who was reached.
void KeepWhatHappened(TCampaignDocument &newer, const TCampaignDocument &open) {
  newer.History = open.History;
  TCampaignPreferences &settings = newer.Preferences;
  const TCampaignPreferences &known = open.Preferences;
  settings.SendCount = known.SendCount;
  settings.SessionCount = known.SessionCount;
  settings.StartSendCmp = known.StartSendCmp;
  settings.StartSendZone = known.StartSendZone;
  settings.SentFor = known.SentFor;
  settings.SentWords = known.SentWords;
  settings.CopiedMessage = known.CopiedMessage;
  settings.Routing.Ids = known.Routing.Ids;
  settings.Routing.TestIds = known.Routing.TestIds;
  settings.Routing.LastIdDate = known.Routing.LastIdDate;
}

/// True when the list has other columns now. What people did to it can still be taken back when only sends and results have
/// changed it.
bool TakeList(TRecipients &recipients, const TNewerList &newer) {
  bool hasOtherColumns = false;
  const auto take = [&] { hasOtherColumns = newer.TakeInto(recipients.List()); };
  if (newer.HasSameText()) recipients.History.Follow(take);
  else take();
  if (hasOtherColumns) recipients.History.Clear(); // its rows have other numbers
  return hasOtherColumns;
}

/// What is the same in both states stays as people see it. True when the list has other columns now.
bool Renew(TWorkspace &workspace, TCampaignDocument newer, const TNewerList &people) {
  TCampaign &campaign = workspace.Campaign;
  const TCampaignPreferences before = campaign.Preferences;
  const bool hasOtherText = WrittenText(campaign) != WrittenText(newer);
  const bool hasOtherColumns = TakeList(workspace.Recipients, people);
  campaign.Recipients.Saved(campaign.Folder + CampaignFile::Recipients);
  newer.Content.OnChange = campaign.Content.OnChange;
  TCampaignDocument &open = campaign;
  open.Preferences = newer.Preferences;
  open.Content = newer.Content;
  open.Reached = newer.Reached;
  open.Id = newer.Id;
  open.Record = newer.Record;
  open.Renewed = newer.Renewed;
  open.History = newer.History;
  open.References = newer.References;
  newer.Content.OnChange = nullptr;
  campaign.SetStored(std::move(newer));
  if (hasOtherText) {
    emit campaign.PreferencesChanged(before);
    emit campaign.ContentChanged(~0U);
  }
  campaign.SetDirty(false); // views may have added columns for its links
  return hasOtherColumns;
}

} // namespace

/// What the folder holds now.
struct TCampaignWatch::TNewer {
  TCampaignDocument Campaign;
  std::optional<TNewerList> List; // from the one that is open
  bool HasSameText = false;       // as when it was last read or written here
};

TCampaignWatch::TCampaignWatch(TWorkspace &workspace) : w_(workspace), pen_(workspace.Jobs) {
  connect(&timer_, &QTimer::timeout, this, &TCampaignWatch::KeepAllRecords);
  // A look may ask something, which stands there over night. Posted, it doesn't hold the timer up.
  connect(&timer_, &QTimer::timeout, this, &TCampaignWatch::LookByItself, Qt::QueuedConnection);
  connect(&workspace.Campaign, &TCampaign::Opened, this, [this] {
    written_.reset();
    putOff_.reset();
    isGonePutOff_ = isPenPutOff_ = isLatePutOff_ = false;
    isSending_ = isSending_ && w_.Flags.GetAppFlag(AppFlag::Sending); // its folder has got another name
    whenBack_ = nullptr;
    measuring_.Drop();
    recorded_ = 0;
    looksAtRecord_ = looksAtAllRecords_ = 0;
    pen_.LetGo();
    ShowWriter({});
    SetAway(false);
  });
  connect(&workspace.Campaign, &TCampaign::DirtyChanged, this, [this](bool isDirty) {
    isPenPutOff_ = false;
    if (!isDirty) putOff_.reset(); // there is nothing left to decide
    if (!isDirty || isLooking_ || !timer_.isActive()) return;
    const auto look = [this] { // what is taken back at once, such as dates of results, is no change
      const bool isToBeSeen = HasChanges() && w_.Campaign.Place() && !isLooking_ && !IsWorking();
      if (isToBeSeen && LookAtFolder() == FolderState::There) LookAtPen();
    };
    QMetaObject::invokeMethod(this, look, Qt::QueuedConnection);
  });
  connect(&workspace.Flags, &TAppFlags::Changed, this, [this](AppFlag flag) {
    if (flag == AppFlag::Sending && !w_.Flags.GetAppFlag(flag)) isSending_ = false;
  });
}

void TCampaignWatch::Start(std::function<bool()> isFree) {
  isFree_ = std::move(isFree);
  timer_.start(WatchInterval);
}

bool TCampaignWatch::IsWorking() const {
  for (const AppFlag flag : {AppFlag::Importing, AppFlag::Loading, AppFlag::Saving, AppFlag::Sending})
    if (w_.Flags.GetAppFlag(flag)) return true;
  return false;
}

bool TCampaignWatch::HasChanges() const { return w_.Campaign.IsDirty() && !isSending_; }

void TCampaignWatch::Saved() {
  looksWithoutChange_ = 0;
  if (!timer_.isActive()) pen_.LetGo();
}

std::string TCampaignWatch::OthersChanges(const std::string &campaignFolder) const {
  const TPen::THeld writer = pen_.OtherWriter(campaignFolder);
  return writer
             ? LocFormat("qsOthersChanges", writer->Name, LastFolder(campaignFolder), DateAndTimeInWords(writer->Since))
             : "";
}

void TCampaignWatch::SetAway(bool isAway) {
  if (std::exchange(isAway_, isAway) != isAway) ShowNotice();
}

void TCampaignWatch::ShowNotice() {
  const std::string notice = isAway_   ? LocFormat("qsFolderAway", w_.Campaign.Name())
                             : writer_ ? LocFormat("qsWriterNow", writer_->Name, WhenInWords(writer_->Since))
                                       : "";
  emit NoticeChanged(QString::fromStdString(notice));
}

bool TCampaignWatch::IsAnswering() const {
  const TCampaign &campaign = w_.Campaign;
  const auto isSilent = [](const std::string &folder) { return StateOfDisk(folder) == DiskState::Silent; };
  if (!campaign.Place() || (!isSilent(campaign.Folder) && !isSilent(w_.Folders.Blacklists))) return true;
  w_.Ask.Tell(LocFormat("qsFolderAwayWait", campaign.Name()), Picture::Stopped);
  return false;
}

FolderState TCampaignWatch::LookAtFolder() {
  const FolderState state = StateOfFolder(w_.Campaign);
  const bool wasAway = isAway_;
  SetAway(state == FolderState::Away);
  if (state != FolderState::There) return state;
  isGonePutOff_ = false;           // it was put back
  if (wasAway) w_.Campaign.Hold(); // others have to see there again that it is open
  if (whenBack_) std::exchange(whenBack_, nullptr)();
  return state;
}

void TCampaignWatch::LookByItself() {
  const TCampaign &campaign = w_.Campaign;
  if (isSending_ && w_.Sending.Stage() > SendStage::Registering) pen_.LetGo();
  if (isLooking_ || !campaign.Place() || IsWorking() || (isFree_ && !isFree_())) return;
  if (const FolderState state = LookAtFolder(); state != FolderState::There) {
    const bool mayComeBack = DirectoryExists(campaign.Folder) && ++looksAtHalf_ <= LooksForDeleted;
    if (state != FolderState::Away && !isGonePutOff_ && !mayComeBack) Look();
    return;
  }
  TakeSharedEntries(w_);
  LookAtPen();
  if (HasChanges() && writer_) {
    if (isPenPutOff_) return LookAtRecord(); // until the other is done
    // Who was writing just now is done in a moment, or is asked about.
    if (pen_.WasTaken() || ++looksAtWriter_ > LooksAfterSave) Look();
  }
  if (isLatePutOff_ && MissingFiles(campaign.Folder).empty()) putOff_.reset(); // the last one was a picture, say
  if (!(putOff_ ? *putOff_ : campaign.Seen).AreTouched(campaign.Folder)) return LookAtRecord();
  if (!written_ || written_->AreTouched(campaign.Folder)) written_ = TSeenFiles::In(campaign.Folder), looksAtHalf_ = 0;
  else if (MissingFiles(campaign.Folder).empty() || ++looksAtHalf_ > LooksForOthers) Look();
}

void TCampaignWatch::LookAtPen() {
  pen_.LookAt(w_.Campaign.Folder, [this](const TPen::THeld &other, bool isOurs) {
    if (isLooking_ || !w_.Campaign.Place() || IsWorking()) return;
    ShowWriter(other);
    if (HasChanges()) {
      looksWithoutChange_ = 0;
      if (!isOurs && !(writer_ && pen_.IsWaiting()))
        pen_.Take(w_.Campaign.Folder, [this](const TPen::THeld &holder) { ShowWriter(holder); });
    } else if (!pen_.WasTaken() || ++looksWithoutChange_ > LooksAfterSave) {
      pen_.LetGo();
    }
  });
}

/// Who sends a copy of the campaign, or tells at last whom an interrupted send has reached, changes no file of its folder.
void TCampaignWatch::LookAtRecord() {
  if (std::exchange(isTwiceNew_, false)) {
    const QScopedValueRollback looking(isLooking_, true);
    if (TellReachedTwice(w_, twice_)) emit w_.Sending.HistoryChanged();
  }
  if (isPenPutOff_ || putOff_) return; // whom others include again gets their version
  if (looksAtRecord_++ % LooksForRecord || measuring_.Running()) return;
  const auto measure = [places = w_.Campaign.RecordPlaces()](TJob &, std::optional<int64_t> &size) {
    try {
      const int64_t now = SizeOfRecord(places);
      if (!TSendRecord::IsInUse(places)) size = now; // else at the end of that send
    } catch (const EFileError &) {                   // whoever sends is told
    }
  };
  measuring_ = w_.Jobs.Start<std::optional<int64_t>>(measure, {.OnEnd = [this](std::optional<int64_t> &size) {
                                                       if (size) TakeRecord(*size);
                                                     }});
}

void TCampaignWatch::TakeRecord(int64_t size) {
  if (size == recorded_ || isLooking_ || isPenPutOff_ || putOff_ || !w_.Campaign.Place() || IsWorking()) return;
  recorded_ = size;
  const int sent = w_.Campaign.SentCount();
  w_.Recipients.FreePeople({}); // nobody but those whom the record frees
  if (w_.Campaign.SentCount() != sent) emit ResultsChanged();
}

/// Those of the campaigns that colleagues send, too, whatever goes on here. Then they tell who got a message twice.
void TCampaignWatch::KeepAllRecords() {
  if (looksAtAllRecords_++ % LooksForAllRecords) return;
  w_.Campaigns.Unsaved().KeepFiles(); // some may have come late
  if (keeping_.Running()) return;
  const auto keep = [campaigns = w_.Folders.Campaigns, own = w_.Folders.ApplicationData(), places = w_.CampaignPlaces(),
                     open = w_.Campaign.Place() ? w_.Campaign.Id : "", known = twice_](TJob &, TReachedTwice &twice) {
    try {
      KeepRecords(campaigns, own);
      if (!open.empty()) twice = FindReachedTwice(places, open, known);
    } catch (const EFileError &) { // the next minute tries again
    }
  };
  keeping_ = w_.Jobs.Start<TReachedTwice>(keep, {.OnEnd = [this](TReachedTwice &twice) {
                                            twice_ = std::move(twice);
                                            isTwiceNew_ = true;
                                          }});
}

void TCampaignWatch::ShowWriter(TPen::THeld writer) {
  if (!writer) looksAtWriter_ = 0, isPenPutOff_ = false;
  if (std::exchange(writer_, std::move(writer)) != writer_) ShowNotice();
}

TCampaignWatch::Found TCampaignWatch::Look(Purpose purpose) {
  TCampaign &campaign = w_.Campaign;
  if (!campaign.Place()) return Found::Nothing; // none is open, or this program is taking it away
  if (isLooking_) return Found::Undecided;      // a question of the first look is on the screen
  const QScopedValueRollback looking(isLooking_, true);
  written_.reset();
  hasFailed_ = false;
  if (const FolderState state = LookAtFolder(); state == FolderState::Away) {
    w_.Ask.Tell(LocFormat("qsFolderAwayWait", campaign.Name()), Picture::Stopped);
    return Found::Undecided;
  } else if (state != FolderState::There) return FolderIsGone();
  emit campaign.FlushEdits(); // what is being typed counts too
  if (purpose == Purpose::Write || HasChanges()) {
    const bool hadPen = pen_.WasTaken();
    ShowWriter(pen_.Take(campaign.Folder));
    if (writer_) return hadPen && HasChanges() ? GiveWay(*writer_) : AskWhoWrites(*writer_);
  }
  return campaign.Seen.AreTouched(campaign.Folder) ? LookForChanges(purpose) : Found::Nothing;
}

/// The person waits for what is still to come.
TCampaignWatch::Found TCampaignWatch::PutOffLate(TSeenFiles present) {
  putOff_ = std::move(present);
  isLatePutOff_ = true;
  return Found::Undecided;
}

TCampaignWatch::Found TCampaignWatch::LookForChanges(Purpose purpose) {
  TCampaign &campaign = w_.Campaign;
  const int sent = campaign.SentCount();
  if (const std::string page = campaign.Folder + CampaignFile::Html;
      !FileExists(page)) { // nothing can be read without it
    if (!AreFilesThere(w_.Ask, campaign.Folder)) return PutOffLate(TSeenFiles::In(campaign.Folder));
    try {
      if (!FileExists(page))
        WriteFile(page, EncodeStored(campaign.Stored().Content.GetSource(), campaign.Stored().CodePage()));
    } catch (const EFileError &error) { // its share has gone just now
      hasFailed_ = true;
      w_.Ask.Tell(error.what(), Picture::Error);
      return Found::Undecided;
    }
  }
  TakeOverSending(w_);
  putOff_.reset();
  isLatePutOff_ = false;
  const bool hasSameResults = campaign.Seen.HasSameResults(TSeenFiles::In(campaign.Folder));
  const std::unique_ptr<TNewer> newer = Read(purpose);
  if (!newer) return Found::Undecided;
  const bool isMine = HasChanges() || newer->Campaign.Seen.Lack(campaign.Seen);
  const bool wasDirty = campaign.IsDirty(), isDisputed = isMine && !newer->HasSameText;
  if (isDisputed) {
    const TAct act = AskAct(w_.Ask, {.text = LocFormat("qsOtherSaved", campaign.Name()),
                                     .caption = Loc("qsDialogCaptionAttention"),
                                     .acts = {"qsOtherKeepBoth", "qsOtherTake"}});
    if (act == "qsOtherKeepBoth") return KeepAsAnother();
    if (!act) {
      putOff_ = newer->Campaign.Seen;
      campaign.SetDirty(true); // the files have another version: who closes it is asked once more
      return Found::Undecided;
    }
  }
  std::vector<std::string> late = MissingFiles(campaign.Folder);
  if (campaign.Recipients.GetChangedFromDisk()) std::erase(late, CampaignFile::Recipients); // somebody has put it there
  if (!late.empty()) {
    if (!AreFilesThere(w_.Ask, campaign.Folder)) return PutOffLate(newer->Campaign.Seen);
    if (newer->Campaign.Seen.AreTouched(campaign.Folder)) return LookForChanges(purpose);
  }
  if (HasChanges() && !isDisputed) { // others have only sent, or looked for results
    // Results of the letter that was given up here aren't those of the new one.
    const bool isSameLetter = newer->Campaign.Preferences.Letter() == campaign.Preferences.Letter();
    bool hasOtherColumns = false;
    w_.Recipients.History.Follow([&] {
      hasOtherColumns = isSameLetter && newer->List->TakeResultsInto(campaign.Recipients);
      campaign.Reached.TakeOver(campaign.Recipients, campaign.Stored().Reached, newer->Campaign.Reached);
    });
    if (isSameLetter)
      campaign.Content.Change([&](TMessageRecords &message) {
        for (const TTrackedLink &link : newer->Campaign.Content.Links.Items())
          message.Links.SetHits(link.LinkId, link.Hits);
      });
    if (hasOtherColumns) emit w_.Recipients.DestFileChanged();
    campaign.SetStored(std::move(newer->Campaign));
  } else {
    const bool hasOtherRules = campaign.References != newer->Campaign.References;
    if (Renew(w_, std::move(newer->Campaign), *newer->List)) emit w_.Recipients.DestFileChanged();
    if (hasOtherRules) emit w_.Contents.Changed();
  }
  campaign.SetDirty(wasDirty && !isDisputed);
  if (!hasSameResults || campaign.SentCount() != sent) emit ResultsChanged();
  return isDisputed ? Found::Asked : Found::Taken;
}

/// None when the person stops it, or, after a word about why, when the files can't be read.
std::unique_ptr<TCampaignWatch::TNewer> TCampaignWatch::Read(Purpose purpose) {
  const TCampaign &campaign = w_.Campaign;
  const TCampaignDocument &stored = campaign.Stored();
  auto newer = std::make_unique<TNewer>(stored); // what the files don't say is as it was
  TCampaignDocument &theirs = newer->Campaign;
  theirs.References = w_.Contents.Stored(); // the folder has the rules, and other words for some
  try {
    const auto read = [&, open = campaign.Copy()](TProgress *progress) {
      {
        const TFolderLock lock(open.Folder); // not in the middle of a save
        theirs.Load(open.Folder);
      }
      if (!FileExists(open.Folder + CampaignFile::Id)) theirs.Id = open.Id; // else nobody would count as reached
      PrepareRecipients(theirs, progress);
      if (!FileExists(open.Folder + CampaignFile::Rules)) theirs.References = stored.References; // it began with others
      if (!FileExists(open.Folder + CampaignFile::Recipients)) { // nobody deletes people that way
        theirs.Recipients = stored.Recipients;
        theirs.Renewed = stored.Renewed;
      }
      KeepWhatHappened(theirs, open);
      newer->HasSameText =
          WrittenText(theirs) == WrittenText(stored) && TNewerList(stored.Recipients, theirs.Recipients).HasSameText();
      newer->List.emplace(open.Recipients, theirs.Recipients);
      if (progress && !progress->Step(0, 0)) throw EAbort();
    };
    const bool isOwn = purpose == Purpose::Results;
    w_.Campaigns.RunLong(Loc(isOwn ? "qsReadingResults" : "qsReadingChanges"), campaign.Folder, std::cref(read),
                         !isOwn); // without a second list
    return newer;
  } catch (const EAbort &) {
    putOff_ = TSeenFiles::In(campaign.Folder); // whoever relies on the files reads them then
    return nullptr;
  } catch (const ETovarelle &error) {
    hasFailed_ = true;
    putOff_ = TSeenFiles::In(campaign.Folder);
    w_.Ask.Tell(LocFormat("qsOpenCampaignError", error.what()), Picture::Error);
    return nullptr;
  }
}

/// The first change here, while a colleague is changing it too.
TCampaignWatch::Found TCampaignWatch::AskWhoWrites(const TPen::THolder &other) {
  const TCampaign &campaign = w_.Campaign;
  TActQuestion question{.text = LocFormat("qsOtherWrites", other.Name, campaign.Name(), WhenInWords(other.Since)),
                        .caption = Loc("qsDialogCaptionAttention"),
                        .acts = {"qsOtherKeepBoth", "qsTakePenOver"},
                        .leave = "qsLater",
                        .enterLeaves = true}; // nobody gets a second campaign, and its mails, by pressing a key
  if (HasChanges()) {
    question.text += "|" + Loc("qsOtherWritesLater");
    question.acts.push_back("qsGiveUpChange");
  }
  const TAct act = AskAct(w_.Ask, question);
  isPenPutOff_ = true;
  if (!act) return Found::Undecided;
  if (act == "qsOtherKeepBoth") return KeepAsAnother();
  if (act == "qsGiveUpChange") return Discard();
  pen_.TakeOver(campaign.Folder);
  ShowWriter({});
  return campaign.Seen.AreTouched(campaign.Folder) ? LookForChanges() : Found::Nothing;
}

/// Back to what the files hold.
TCampaignWatch::Found TCampaignWatch::Discard() {
  const std::unique_ptr<TNewer> newer = Read();
  if (!newer) return Found::Undecided;
  if (Renew(w_, std::move(newer->Campaign), *newer->List)) emit w_.Recipients.DestFileChanged();
  emit w_.Contents.Changed();
  return Found::Asked;
}

/// Somebody has taken the pen over while this program was asleep, or nobody was there.
TCampaignWatch::Found TCampaignWatch::GiveWay(const TPen::THolder &other) {
  w_.Ask.Tell(LocFormat("qsPenTakenOver", other.Name, w_.Campaign.Name()));
  return KeepAsAnother();
}

TCampaignWatch::Found TCampaignWatch::KeepAsAnother() {
  return w_.Campaigns.SaveOwnVersion() ? Found::Asked : Found::Undecided;
}

TCampaignWatch::Found TCampaignWatch::FolderIsGone() {
  TCampaign &campaign = w_.Campaign;
  emit campaign.FlushEdits();
  const std::string name = campaign.Name(), moved = PlaceNow(campaign, w_.Folders.Campaigns);
  const bool isMoved = !moved.empty();
  const TAct act =
      AskAct(w_.Ask, {.text = isMoved ? LocFormat("qsCampaignMoved", name, moved) : LocFormat("qsCampaignGone", name),
                      .caption = Loc("qsDialogCaptionAttention"),
                      .acts = isMoved ? std::vector<std::string>{"qsOpenThere", "qsOtherKeepBoth"}
                                      : std::vector<std::string>{"qsOtherKeepBoth", "qsOpenAnother"}});
  isGonePutOff_ = true;
  if (!act) return Found::Undecided;
  const QScopeGuard tidy([folder = campaign.Folder] { // its name is free again when nothing is left there
    std::error_code ignored;
    std::filesystem::remove(folder, ignored);
  });
  if (act == "qsOpenAnother") w_.Campaigns.LeaveGone();
  else if (act == "qsOtherKeepBoth") return KeepAsAnother();
  else if (const std::string now = PlaceNow(campaign, w_.Folders.Campaigns); !now.empty()) w_.Campaigns.FollowTo(now);
  else return isGonePutOff_ = false, Found::Undecided; // gone, or renamed once more, while the question was open
  return Found::Asked;
}

bool AreFilesThere(TAsk &ask, const std::string &campaignFolder) {
  const std::vector<std::string> missing = MissingFiles(campaignFolder);
  if (missing.empty()) return true;
  bool areThere = false;
  const TAct act =
      AskAct(ask, {.text = LocFormat("qsCampaignArrives", LastFolder(campaignFolder), NamesInLine(missing)),
                   .caption = Loc("qsDialogCaptionAttention"),
                   .acts = {"qsGoOnWithoutFiles"},
                   .leave = "qsLater",
                   .enterLeaves = true,
                   .isSettled = [&] { return areThere = MissingFiles(campaignFolder).empty(); }});
  return areThere || act.has_value();
}

/// What another program has sent meanwhile is shown with the rest.
void TakeOverSending(TWorkspace &workspace) {
  const TSendHistory before = workspace.Campaign.History;
  const std::string sessions = workspace.Campaign.Preferences.Routing.Ids;
  workspace.Campaign.TakeOverSending();
  const bool isPlanned =
      workspace.Campaign.Preferences.Routing.Ids != sessions && workspace.RoutingSessions.HasScheduled();
  if (isPlanned) workspace.RoutingSessions.Ask(); // as when it is opened: else its people seem to have the message
  if (workspace.Campaign.History != before) emit workspace.Sending.HistoryChanged();
}
