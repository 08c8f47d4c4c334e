#include "workspace/CampaignWatch.h"
#include "base/FolderLock.h"
#include "recipients/Recipients.h"
#include "sending/SendSession.h"
#include "shared/Loc.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"

namespace {

constexpr int WatchInterval = 500; // milliseconds

} // namespace

TCampaignWatch::TCampaignWatch(TWorkspace &workspace) : w_(workspace) {
  connect(&timer_, &QTimer::timeout, this, [this] {
    if (!IsBusy()) Look();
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

TCampaignWatch::Found TCampaignWatch::Look() {
  if (LookForOtherChanges()) return Found::Asked;
  w_.Recipients.DVDestFileChangeTimer();
  emit Looked();
  return Found::Nothing;
}

bool TCampaignWatch::LookForOtherChanges() {
  TCampaign &campaign = w_.Campaign;
  if (!campaign.IsOpen() || !(refused_ ? *refused_ : campaign.Seen).AreTouched(campaign.Folder)) return false;
  TSeenFiles now;
  {
    const TFolderLock lock(campaign.Folder); // not in the middle of a save
    now = TSeenFiles::In(campaign.Folder);
  }
  const unsigned changes = campaign.Seen.ChangesTo(now);
  const bool isAnswered = refused_ && !refused_->ChangesTo(now);
  TakeOverSending(w_);
  if (!changes) campaign.Seen = now;
  refused_ = changes ? std::optional(now) : std::nullopt; // a save asks again
  if (!changes || isAnswered) return false;
  emit campaign.FlushEdits();
  const bool losesEdits = campaign.IsDirty();
  const TQuestion question{
      .text = LocFormat(losesEdits ? "qsOtherChangedUnsaved" : "qsOtherChanged", NamesOfChanges(changes)),
      .caption = Loc("qsDialogCaptionAttention"),
      .buttons = Buttons::YesNo,
      .picture = Picture::Question,
      .buttonCaptions = "YesBut=qsOpenNewVersion\r\nNoBut=qsKeepMyVersion",
      .defaultButton = losesEdits ? Modal::No : Modal::None,
      .destroys = losesEdits};
  if (w_.Ask.Ask(question).button == Modal::Yes) w_.Campaigns.Open(std::string(campaign.Folder));
  return true;
}

std::string NamesOfChanges(unsigned changes) {
  std::string names;
  for (const auto &[part, key] : {std::pair(TSeenFiles::Message, "qsOtherMessage"),
                                  {TSeenFiles::Header, "qsOtherHeader"},
                                  {TSeenFiles::Settings, "qsOtherSettings"},
                                  {TSeenFiles::Contents, "qsOtherContents"}})
    if (changes & part) names += (names.empty() ? "" : ", ") + Loc(key);
  return names;
}

/// What another program has sent meanwhile is shown with the rest.
void TakeOverSending(TWorkspace &workspace) {
  const TSendHistory before = workspace.Campaign.History;
  workspace.Campaign.TakeOverSending();
  if (workspace.Campaign.History != before) emit workspace.Sending.HistoryChanged();
}
