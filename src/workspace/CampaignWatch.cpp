#include "workspace/CampaignWatch.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/CampaignJoin.h"
#include "message/ReferenceFiles.h"
#include "recipients/ListJoin.h"
#include "recipients/Placeholders.h"
#include "recipients/Recipients.h"
#include "sending/SendSession.h"
#include "shared/Loc.h"
#include "workspace/Campaigns.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/SharedEntries.h"
#include "workspace/Workspace.h"
#include <QScopedValueRollback>
#include <utility>

namespace {

constexpr int WatchInterval = 500; // milliseconds

std::string NamesOf(unsigned parts, const std::vector<std::string> &people) {
  constexpr size_t shown = 5; // the question stays in sight
  std::string names;
  const auto add = [&](const std::string &name) { names += (names.empty() ? "" : ", ") + name; };
  for (const auto &[part, key] : {std::pair(JoinedPart::Message, "qsOtherMessage"),
                                  {JoinedPart::Header, "qsOtherHeader"},
                                  {JoinedPart::Settings, "qsOtherSettings"},
                                  {JoinedPart::Rules, "qsOtherContents"}})
    if (parts & part) add(Loc(key));
  if (people.empty()) return names;
  std::string list;
  for (size_t i = 0; i < std::min(shown, people.size()); ++i) list += (i ? ", " : "") + people[i];
  if (people.size() > shown) list += "...";
  add(LocFormat("qsOtherPeople", static_cast<int>(people.size()), list));
  return names;
}

} // namespace

/// What the folder holds now, and how it comes together with what is open here.
struct TCampaignWatch::TOthers {
  TCampaignDocument Campaign;
  std::optional<TCampaignJoin> Parts;
  std::optional<TListJoin> List;
  bool AreDisputed() const { return Parts->Disputed() || !List->Disputed().empty(); }
};

TCampaignWatch::TCampaignWatch(TWorkspace &workspace) : w_(workspace) {
  connect(&timer_, &QTimer::timeout, this, &TCampaignWatch::LookByItself);
  connect(&workspace.Campaign, &TCampaign::Opened, this, [this] {
    written_.reset();
    putOff_.reset();
    isGonePutOff_ = false;
    whenBack_ = nullptr;
    SetAway(false);
  });
}

void TCampaignWatch::Start(std::function<bool()> isFree) {
  isFree_ = std::move(isFree);
  timer_.start(WatchInterval);
}

bool TCampaignWatch::IsBusy() const {
  for (const AppFlag flag : {AppFlag::Importing, AppFlag::Loading, AppFlag::Saving, AppFlag::Sending})
    if (w_.Flags.GetAppFlag(flag)) return true;
  return isFree_ && !isFree_();
}

void TCampaignWatch::SetAway(bool isAway) {
  if (isAway == isAway_) return;
  isAway_ = isAway;
  emit NoticeChanged(isAway ? QString::fromStdString(LocFormat("qsFolderAway", w_.Campaign.Name())) : "");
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
  if (isLooking_ || !campaign.Place() || IsBusy()) return;
  if (const FolderState state = LookAtFolder(); state != FolderState::There) {
    if (state != FolderState::Away && !isGonePutOff_) Look();
    return;
  }
  TakeSharedEntries(w_);
  if (!(putOff_ ? *putOff_ : campaign.Seen).AreTouched(campaign.Folder)) return;
  if (written_ && !written_->AreTouched(campaign.Folder)) Look();
  else written_ = TSeenFiles::In(campaign.Folder);
}

TCampaignWatch::Found TCampaignWatch::Look() {
  const TCampaign &campaign = w_.Campaign;
  if (!campaign.Place()) return Found::Nothing; // none is open, or this program is taking it away
  if (isLooking_) return Found::Undecided;      // a question of the first look is on the screen
  const QScopedValueRollback looking(isLooking_, true);
  written_.reset();
  if (const FolderState state = LookAtFolder(); state == FolderState::Away) {
    w_.Ask.Tell(LocFormat("qsFolderAwayWait", campaign.Name()), Picture::Stopped);
    return Found::Undecided;
  } else if (state != FolderState::There) return FolderIsGone();
  return campaign.Seen.AreTouched(campaign.Folder) ? LookForChanges() : Found::Nothing;
}

TCampaignWatch::Found TCampaignWatch::LookForChanges() {
  TCampaign &campaign = w_.Campaign;
  emit campaign.FlushEdits(); // what is being typed counts too
  TakeOverSending(w_);
  const bool hasSameResults = campaign.Seen.HasSameResults(TSeenFiles::In(campaign.Folder));
  const std::unique_ptr<TOthers> others = Read();
  if (!others) return Found::Undecided;
  const bool wasDirty = campaign.IsDirty();
  const Version version = others->AreDisputed() ? AskAbout(*others) : Version::Keep;
  if (version == Version::KeepBoth) { // the copy says too who has got the message
    campaign.Reached.TakeOver(campaign.Recipients, campaign.Stored().Reached, others->Campaign.Reached);
    if (w_.Campaigns.SaveOwnVersion(campaign.Folder)) return Found::Asked;
  }
  const bool isPutOff = version == Version::Undecided || version == Version::KeepBoth;
  const TCampaignDocument before = campaign.Stored();
  Take(*others, version == Version::Take);
  campaign.SetDirty(wasDirty);
  if (isPutOff) { // what was agreed is here by now, the rest differs as before
    putOff_ = campaign.Seen;
    campaign.SetStored(before);
  }
  if (!hasSameResults) emit ResultsChanged();
  return isPutOff ? Found::Undecided : others->AreDisputed() ? Found::Asked : Found::Taken;
}

/// None when the person stops it, or, after a word about why, when the files can't be read.
std::unique_ptr<TCampaignWatch::TOthers> TCampaignWatch::Read() {
  const TCampaign &campaign = w_.Campaign;
  const TCampaignDocument &stored = campaign.Stored();
  auto others = std::make_unique<TOthers>(stored); // what the files don't say is as it was
  TCampaignDocument &theirs = others->Campaign;
  try {
    const auto read = [&, mine = campaign.Copy()](TProgress *progress) {
      {
        const TFolderLock lock(mine.Folder); // not in the middle of a save
        theirs.Load(mine.Folder);
      }
      PrepareRecipients(theirs, progress);
      if (!FileExists(mine.Folder + CampaignFile::Recipients)) { // nobody deletes people that way
        theirs.Recipients = stored.Recipients;
        theirs.Reached = stored.Reached;
        theirs.Renewed = stored.Renewed;
      }
      others->Parts.emplace(stored, mine, theirs);
      others->List.emplace(stored.Recipients, mine.Recipients, theirs.Recipients);
      if (progress && !progress->Step(0, 0)) throw EAbort();
    };
    w_.Campaigns.RunLong(Loc("qsReadingChanges"), campaign.Folder, read, true);
    return others;
  } catch (const EAbort &) {
    putOff_ = TSeenFiles::In(campaign.Folder); // whoever relies on the files reads them then
    return nullptr;
  } catch (const ETovarelle &error) {
    putOff_ = TSeenFiles::In(campaign.Folder);
    w_.Ask.Tell(LocFormat("qsOpenCampaignError", error.what()), Picture::Error);
    return nullptr;
  }
}

TCampaignWatch::Version TCampaignWatch::AskAbout(const TOthers &others) {
  const TAnswer answer =
      w_.Ask.Ask({.text = LocFormat("qsOtherSaved", w_.Campaign.Name(),
                                    NamesOf(others.Parts->Disputed(), others.List->Disputed())),
                  .caption = Loc("qsDialogCaptionAttention"),
                  .buttons = Buttons::YesNoCancel,
                  .picture = Picture::Question,
                  .buttonCaptions = "YesBut=qsOtherKeepBoth\r\nNoBut=qsOtherTake\r\nCancelBut=qsKeepMyVersion",
                  .defaultButton = Modal::Yes});
  if (answer.closed) return Version::Undecided;
  return answer.button == Modal::Yes ? Version::KeepBoth : answer.button == Modal::No ? Version::Take : Version::Keep;
}

void TCampaignWatch::Take(TOthers &others, bool takesDisputed) {
  TCampaign &campaign = w_.Campaign;
  const bool hasOtherColumns = others.List->TakeInto(campaign.Recipients, takesDisputed);
  campaign.Reached.TakeOver(campaign.Recipients, campaign.Stored().Reached, others.Campaign.Reached);
  if (others.Campaign.Renewed != campaign.Stored().Renewed) campaign.Renewed = others.Campaign.Renewed;
  const unsigned news = others.Parts->News(takesDisputed);
  if (news & (JoinedPart::Message | JoinedPart::Rules)) TakeMessage(others, news);
  if (news & (JoinedPart::Settings | JoinedPart::Message)) // whether links are followed stands among the settings
    campaign.ChangePreferences(
        [&](TCampaignPreferences &settings) { others.Parts->TakeSettings(settings, campaign.Content, takesDisputed); });
  if (news & (JoinedPart::Header | JoinedPart::Message)) others.Parts->TakeHeader(campaign, takesDisputed);
  campaign.Content.Change([&](TMessageRecords &message) {
    for (const TTrackedLink &link : others.Campaign.Content.Links.Items())
      message.Links.SetHits(link.LinkId, link.Hits);
  });
  campaign.SetStored(std::move(others.Campaign));
  if (hasOtherColumns) emit w_.Recipients.DestFileChanged();
}

/// Editors and tables of rules show the campaign anew.
void TCampaignWatch::TakeMessage(const TOthers &others, unsigned parts) {
  TCampaignDocument document = w_.Campaign.Copy();
  if (parts & JoinedPart::Message) document.Content = others.Campaign.Content;
  if (parts & JoinedPart::Rules) // the texts themselves belong to this computer
    LoadRuleFromFile(document.References, document.Folder + CampaignFile::Rules, document.RuleCaptions());
  w_.Campaign.Open(std::move(document), w_.Campaign.IsDirty());
}

TCampaignWatch::Found TCampaignWatch::FolderIsGone() {
  TCampaign &campaign = w_.Campaign;
  emit campaign.FlushEdits();
  const std::string name = campaign.Name(), moved = PlaceNow(campaign, w_.Folders.Campaigns);
  const bool isMoved = !moved.empty();
  const TAnswer answer =
      w_.Ask.Ask({.text = isMoved ? LocFormat("qsCampaignMoved", name, moved) : LocFormat("qsCampaignGone", name),
                  .caption = Loc("qsDialogCaptionAttention"),
                  .buttons = Buttons::YesNo,
                  .picture = Picture::Question,
                  .buttonCaptions = isMoved ? "YesBut=qsOpenThere\r\nNoBut=qsOtherKeepBoth"
                                            : "YesBut=qsOtherKeepBoth\r\nNoBut=qsOpenAnother"});
  isGonePutOff_ = true;
  if (answer.closed || answer.button == Modal::Cancel) return Found::Undecided;
  const bool isFirst = answer.button == Modal::Yes;
  if (isMoved && isFirst) w_.Campaigns.FollowTo(moved);
  else if (!isMoved && !isFirst) w_.Campaigns.LeaveGone();
  else if (!w_.Campaigns.SaveOwnVersion(moved)) return Found::Undecided;
  return Found::Asked;
}

/// What another program has sent meanwhile is shown with the rest.
void TakeOverSending(TWorkspace &workspace) {
  const TSendHistory before = workspace.Campaign.History;
  workspace.Campaign.TakeOverSending();
  if (workspace.Campaign.History != before) emit workspace.Sending.HistoryChanged();
}
