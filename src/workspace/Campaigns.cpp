#include "workspace/Campaigns.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/CampaignArchive.h"
#include "campaign/FirstSending.h"
#include "campaign/FolderState.h"
#include "campaign/ForeignFiles.h"
#include "campaign/FormerMessages.h"
#include "campaign/KeptTexts.h"
#include "campaign/LateFiles.h"
#include "campaign/MailPasswords.h"
#include "campaign/OpenFolder.h"
#include "campaign/Record.h"
#include "campaign/RowAddress.h"
#include "campaign/SaveSending.h"
#include "contents/ConditionalContents.h"
#include "deliverability/Blacklists.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/ListsElsewhere.h"
#include "message/ReferenceFiles.h"
#include "online/LocalServers.h"
#include "publishing/WebCopyUpload.h"
#include "recipients/ListRefresh.h"
#include "recipients/Placeholders.h"
#include "recipients/RecipientRules.h"
#include "recipients/Recipients.h"
#include "reports/ResultsMerge.h"
#include "reports/SentMessages.h"
#include "routing/NotedSessions.h"
#include "routing/RoutingRecords.h"
#include "routing/SessionPeople.h"
#include "sending/DoubtfulPeople.h"
#include "sending/PlannedSend.h"
#include "sending/SameMessage.h"
#include "sending/SendSession.h"
#include "sending/SentFlags.h"
#include "sending/SessionHistory.h"
#include "session/AskUnlessNoMore.h"
#include "session/ChosenSettings.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Dates.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/FreeMemory.h"
#include "shared/Loc.h"
#include "shared/Logs.h"
#include "shared/OwnFiles.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/WorkFolder.h"
#include "workspace/BlockedPeople.h"
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignDialogs.h"
#include "workspace/CampaignImport.h"
#include "workspace/CampaignList.h"
#include "workspace/CampaignNames.h"
#include "workspace/CampaignWatch.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/SentFromHere.h"
#include "workspace/SharedEntries.h"
#include "workspace/UnsavedWork.h"
#include "workspace/Workspace.h"
#include <QScopedValueRollback>
#include <QTimer>
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <iterator>
#include <utility>

namespace {

constexpr int64_t longListBytes = 20'000'000; // below that reading and writing take a moment only
constexpr int64_t longHitsBytes = 500'000;    // of a download that was interrupted: merging them takes longer
constexpr int manyPictures = 200;             // each is waited for until the disk has it

bool IsOneOf(std::string_view text, std::initializer_list<std::string_view> list) {
  return std::any_of(list.begin(), list.end(), [&](std::string_view other) { return EqualNoCase(text, other); });
}

/// People may keep their campaigns anywhere. Those that were sent before there were records are known by this, too.
bool WasOpenedHere(const std::string &id, const std::string &folder, const TCampaignIds &ids) {
  if (id.empty() || id == TCampaignPreferences::SampleId) return false; // everybody has the example
  const std::string name = ids.GetCampaignNameFromCampaignID(id);
  return name != id && name == LastFolder(folder);
}

/// What else the program notes about a campaign: a failure must not stop the command, whose own work is done.
template <class TWork> void NoteBeside(const TWorkspace &workspace, TWork work) {
  try {
    work();
  } catch (const std::exception &error) {
    DebugHandleException(error, workspace.Folders.ApplicationData());
  }
}

/// Written at once, since the program may die, but not before the pages show the campaign: one that ends the program would do
/// so at each start.
void OpensAtNextStart(TWorkspace &workspace, const std::string &folder) {
  NoteBeside(workspace, [&] { workspace.Settings.Write("\\Filenames", "LastCampaign", folder); });
}

/// What a long list took goes back to the system, once the pages have let go of its rows.
void GiveMemoryBack(TWorkspace &workspace) {
  constexpr int moment = 200; // milliseconds
  QTimer::singleShot(moment, &workspace.Campaign, [&workspace] {
    workspace.Jobs.Start<bool>([](TJob &, bool &) { ReturnFreeMemory(); }, {}).Detach();
  });
}

/// Readers that texts had before one campaign gave them others: the latest that did. Its id stands in the first line.
class TFormerRules {
public:
  TFormerRules(const TReferences &references, const std::string &folder, const std::string &campaignId)
      : path_(folder + "FormerRules.dat"), id_(campaignId), former_{references.Items} {
    const std::string text = ReadFileIfExists(path_).value_or("");
    const size_t end = text.find('\n');
    const bool isOfCampaign = end != text.npos && text.substr(0, end) == id_;
    ReadRules(former_, isOfCampaign ? text.substr(end + 1) : "");
    before_ = former_.Items;
  }
  TReference &Of(size_t text) { return former_.Items[text]; }
  void Save() const {
    if (former_.Items != before_) WriteFile(path_, id_ + "\n" + RulesFileContent(former_));
  }

private:
  const std::string path_, id_;
  TReferences former_;
  std::vector<TReference> before_;
};

void ClearRules(TReference &text) {
  for (TContenu &content : text.Contents) content.Rules.clear();
}

/// New campaigns begin with them. One that is older than a text doesn't know its readers, and one with words of its own has
/// chosen them for these: also when it had the readers first.
void RememberRules(const TCampaign &campaign, const TReferences &stored, const std::string &folder) {
  const TReferences &references = campaign.References;
  const std::string file = folder + LastRulesFile;
  TReferences last{references.Items};
  LoadRuleFromFile(last, file);
  TFormerRules former(references, folder, campaign.Preferences.CampaignId);
  for (size_t i = 0; i < last.Items.size(); ++i) {
    const TReference &each = references.Items[i], *before = stored.GetReferenceWithName(each.Name);
    const bool isChanged =
        std::ranges::find(stored.Items, each) == stored.Items.end(); // others may have made the campaign
    if (each.Own) {
      if (HasReaders(former.Of(i))) last.Items[i] = former.Of(i);
      ClearRules(former.Of(i));
    } else if (HasReaders(each) && isChanged) {
      if (!before || !HasSameWords(*before, each)) ClearRules(former.Of(i)); // these words are for these readers
      else if (!HasReaders(former.Of(i))) former.Of(i) = last.Items[i];
      last.Items[i] = each;
    }
  }
  SaveRuleIntoFile(last, file);
  former.Save();
}

/// The folder of the sample campaign, whose name follows the language in which it was copied; empty without one.
std::string SampleCampaign(const std::string &campaignsFolder) {
  for (const TCampaignEntry &campaign : GetCampaigns(campaignsFolder)) {
    const std::string folder = campaignsFolder + campaign.Name + "/";
    if (ReadCampaignDateFromINI(folder + CampaignFile::Preferences) == TCampaignPreferences::SampleId) return folder;
  }
  return "";
}

/// People may have put something of their own into its folder.
bool IsAsDelivered(const std::string &sample) {
  const std::vector<std::string> files = GetFiles(sample, "*", true);
  return std::ranges::any_of(Languages, [&](std::string_view language) {
    const std::string source = AssetsFolder() + "Demo/" + std::string(language) + "/";
    return std::ranges::all_of(files, [&](const std::string &file) {
      return ReadFileIfExists(source + file.substr(sample.size())) == ReadFile(file);
    });
  });
}

} // namespace

TCampaigns::TCampaigns(TWorkspace &workspace) : w_(workspace), unsaved_(std::make_unique<TUnsavedWork>(workspace)) {}

TCampaigns::~TCampaigns() = default;

bool TCampaigns::DirtyWork() {
  emit w_.Campaign.FlushEdits();
  if (!w_.Campaign.IsOpen() || !w_.Campaign.IsDirty()) return true;
  const bool isAway = StateOfFolder(w_.Campaign) == FolderState::Away;
  if (isAway && w_.Campaign.Preferences.Version >= TCampaignPreferences::CurrentVersion) return LeaveWithoutDisk();
  const TAct act = AskAct(w_.Ask, {.text = LocFormat("qsFileChanged", w_.Campaign.Name()),
                                   .caption = Loc("qsFileChangedCaption"),
                                   .acts = {"qsSave", "qsDontSave"}});
  if (act == "qsDontSave") unsaved_->GiveUp();
  return act == "qsSave" ? SaveCampaign() : act.has_value();
}

bool TCampaigns::LeaveWithoutDisk() {
  const TAct act = AskAct(w_.Ask, {.text = LocFormat("qsFolderAwayLeave", w_.Campaign.Name()),
                                   .caption = Loc("qsFileChangedCaption"),
                                   .acts = {"qsKeepForLater", "qsDontSave"},
                                   .destroys = true});
  if (act == "qsDontSave") unsaved_->GiveUp();
  return act == "qsKeepForLater" ? unsaved_->LeaveForLater() : act.has_value();
}

TCampaignDocument TCampaigns::NewDocument() const {
  TCampaignDocument document;
  document.OwnData = w_.Folders.ApplicationData();
  document.References = w_.Contents.Stored(); // their rules come with each campaign
  w_.Program.GiveTo(document.Preferences);
  document.Preferences.DeleteFinalSlash = false;
  document.Preferences.TestEmails = w_.Settings.ReadString("\\Test", "Address");
  document.Preferences.CaclLengthsForMessage();
  document.Content.CorrectHtmlLinksSep = w_.Options.CorrectHTMLLinksSep;
  document.Content.DeleteFinalSlash = w_.Options.DelFinalSlash;
  document.Content.DefaultCharset = w_.Program.Charset;
  document.Content.BeginText();
  document.Content.Change([this](TMessageRecords &message) {
    message.TrackingActive = !w_.Program.NoMoreTrackingAsk;
    w_.Program.GiveTo(message.HeaderInfos);
  });
  TSenders(w_).GiveOwn(document);
  return document;
}

TCampaignDocument TCampaigns::NewDocumentOfSameSender() const {
  TCampaignDocument document = NewDocument();
  const THeaderInfos &open = w_.Campaign.Content.HeaderInfos;
  if (w_.Campaign.IsOpen() && w_.Campaign.Preferences.CampaignId != TCampaignPreferences::SampleId &&
      !w_.Campaign.Preferences.IsSenderGiven && IsEmail(Trim(open.FromMail))) { // else it may be a stranger's
    const THeaderUse use = document.Content.HeaderUse;
    const bool isLast = EqualNoCase(open.FromMail, document.Content.HeaderInfos.FromMail);
    if (!isLast) GiveSender(w_.Campaign, document); // the one that was typed last is another customer's
    document.Content.Change([&](TMessageRecords &message) {
      message.HeaderInfos = open;
      message.HeaderInfos.Subject.clear();
      message.HeaderUse = use;
      if (isLast) w_.Program.GiveTo(message.HeaderInfos);
    });
  }
  return document;
}

std::string TCampaigns::AskForFolder(TNameRequest request) {
  request.OpenCampaign = w_.Campaign.Folder;
  request.HandOverMode = handOverMode_;
  request.HandedList = handedList_;
  return SelectCampaignFolder(request, w_.Folders, w_.Ask);
}

bool TCampaigns::NewCampaign(std::string folder, bool mustName) {
  if (!DirtyWork()) return false;
  if (folder.empty()) folder = AskForFolder({.MustName = mustName});
  if (folder.empty()) return false;
  TCampaignDocument document = NewDocumentOfSameSender();
  document.Folder = folder = AddEndSlash(folder);
  document.Preferences.CampaignId = w_.CampaignIds.GetCampaignID();
  document.Preferences.DestCount = 0;
  bool isMade = false;
  try {
    MakeNewFolder(folder);
    isMade = true;
    document.SaveNew();
  } catch (const EFileError &error) {
    if (isMade) NoteBeside(w_, [&] { DelTree(folder); });
    w_.Ask.Tell(LocFormat("qsNewCampaignError", error.what()), Picture::Error);
    return false;
  }
  return Open(folder, true);
}

bool TCampaigns::NewCampaignCommand(CopiedPeople people) {
  TNewOrExisting question{
      Loc("qsNewProjectName"), Loc("qsNewCMP_Msg1"), Loc("qsNewCMP_Empty1"), Loc("qsNewCMP_Initialized1"), {}};
  for (const TCampaignEntry &campaign : GetCampaigns(w_.Ask, w_.Folders.Campaigns))
    question.Campaigns.push_back(campaign.Name);
  if (question.Campaigns.empty()) return NewCampaign();
  question.Proposed = w_.Campaign.Name();
  const auto chosen = w_.Dialogs.ActionNewOrExisting(question);
  if (!chosen) return false;
  return chosen->empty() ? NewCampaign()
                         : CreateNewCampaignFromAnotherOne(w_.Folders.Campaigns + *chosen + "/", nullptr, people);
}

bool TCampaigns::LoadCampaign(std::string folder) {
  if (!DirtyWork()) return false;
  if (folder.empty()) folder = w_.Dialogs.SelectCampaign();
  if (IsArchive(folder)) folder = TCampaignArchives(w_).Restore(folder);
  if (folder.empty()) return false;
  folder = AddEndSlash(folder);
  bool isCampaign = false;
  try {
    RunLong(Loc("qsOpeningCampaign"), folder, [&](TProgress *) { isCampaign = PrepareCampaignFolder(folder); });
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(LocFormat("qsOpenCampaignError", error.what()), Picture::Error);
  }
  if (isCampaign && Open(folder)) {
    unsaved_->Offer();
    return true;
  }
  if (!isCampaign) AskWhatToOpen("qsAskedCMP_Msg");
  else if (!w_.Campaign.IsOpen()) AskWhatToOpen("qsNoCMP_Msg"); // the person has left it at a question
  return false;
}

/// Hits that an interrupted download has left. Those of a campaign that lies elsewhere and was never open here may be a
/// stranger's. A failure leaves them for the next time: the campaign opens all the same.
bool TCampaigns::MergeLeftResults(const TCampaignDocument &document, TProgress *progress, std::string &problem) const {
  if (document.Preferences.Version < TCampaignPreferences::CurrentVersion || !IsMergeDue(document.Folder) ||
      w_.Blacklists.Pool.AreListsGone() || // who unsubscribes has to stand somewhere
      !(w_.Folders.IsInCampaignFolder(document.Folder) ||
        WasOpenedHere(document.Preferences.CampaignId, document.Folder, w_.CampaignIds)) ||
      !IsOriginal(document.Folder, w_.Folders.ApplicationData()))
    return false;
  try {
    MergeNewResults(document.Folder, {w_.Folders.Blacklists, w_.Folders.ApplicationData()}, progress);
  } catch (const EAbort &) {
    throw;
  } catch (const ETovarelle &error) {
    problem = error.what();
  }
  return true; // some of the files may be new
}

/// Of one from elsewhere: whoever has copied his campaigns to another computer knows what he has sent; the record is hidden, and
/// stayed behind. None when he doesn't say.
std::optional<bool> TCampaigns::IsSentByUs(const std::string &folder,
                                           const TCampaignPreferences::TTracking &messages) const {
  const std::string &data = w_.Folders.ApplicationData();
  if (messages.Id.empty() && messages.FormerIds.empty()) { // what lies there would count once it is sent from here
    NoteBeside(w_, [&] { KeepOwnMessages(folder, data); });
    return false;
  }
  const std::optional<bool> isOurs = AskWhoHasSent(w_.Ask, LastFolder(folder));
  if (isOurs) NoteBeside(w_, [&] { *isOurs ? EnterMessages(folder, folder, data) : KeepOwnMessages(folder, data); });
  return isOurs;
}

/// Somebody has put it among the campaigns.
bool TCampaigns::IsGiven(const std::string &folder) const {
  if (!w_.Folders.IsInCampaignFolder(folder)) return false;
  if (!IsKnownCampaign(folder, w_.Folders.ApplicationData())) return true;
  const std::string id = ReadCampaignDateFromINI(folder + CampaignFile::Preferences);
  return !WasOpenedHere(id, folder, w_.CampaignIds) &&
         HasIdsOfAnother(folder, w_.CampaignIds.GetCampaignNameFromCampaignID(id));
}

bool TCampaigns::MayRead(const std::string &folder) const {
  if (!IsGiven(folder)) return true;
  const auto reached = TakeInCampaign(w_.Ask, folder, w_.Folders.ApplicationData());
  if (!reached) return false;
  KeepOwnLinks(folder, w_.Folders.Blacklists);
  KnowCampaign(folder, w_.Folders.ApplicationData());
  MindListsOfSender(w_, folder);
  AskAboutBlocked(w_, folder);
  TellLeftOutByArchive(w_.Ask, *reached);
  return true;
}

/// The program ends each line of the list. One without its end is still being brought here.
static bool IsCut(const std::string &list) {
  std::ifstream file(list, std::ios::binary | std::ios::ate);
  if (!file || file.tellg() <= 0) return false;
  file.seekg(-1, std::ios::end);
  return file.get() != '\n';
}

/// What a synchronizing tool has laid beside the campaign's own files: take(copy, original).
template <class TTake> static void EachConflictCopy(const std::string &folder, const TTake &take) {
  for (const char *part : {CampaignFile::Recipients, CampaignFile::Html, CampaignFile::Text})
    for (const std::string &file : GetFiles(FolderOf(folder + part), "*." + ExtensionOf(part)))
      if (OriginalOfCopy(file) == folder + part) take(file, folder + part);
}

/// A line for each.
static std::string ConflictCopies(const std::string &folder) {
  std::string copies;
  EachConflictCopy(folder, [&](const std::string &copy, const std::string &original) {
    if (ReadFile(copy) != ReadFile(original)) copies += "|\t" + copy;
  });
  return copies;
}

/// What people are asked about before a campaign is read.
struct TCampaigns::TFirstLook {
  bool AreFilesMissing = false, AreTextsGiven = false, IsGiven = false, IsForeign = false, IsCut = false;
  std::string ConflictCopies;
};

/// None when the person waits for files that are still to come.
std::optional<TCampaigns::TFirstLook> TCampaigns::LookInto(const std::string &folder, bool isNew, bool mindsMissing) {
  TFirstLook look;
  RunLong(Loc("qsOpeningCampaign"), folder, [&](TProgress *) {
    look.AreFilesMissing = !isNew && mindsMissing && !MissingFiles(folder).empty();
    if (look.AreFilesMissing) return;
    look.AreTextsGiven = AreTextsGiven(folder);
    if (isNew) return;
    look.IsGiven = IsGiven(folder);
    look.IsForeign =
        !w_.Folders.IsInCampaignFolder(folder) &&
        !WasOpenedHere(ReadCampaignDateFromINI(folder + CampaignFile::Preferences), folder, w_.CampaignIds);
    look.IsCut = FileExists(folder + CampaignFile::RecipientColumns) && IsCut(folder + CampaignFile::Recipients) &&
                 LateFiles(folder).empty(); // else the person knows
    look.ConflictCopies = ConflictCopies(folder);
  });
  if (!look.AreFilesMissing) return look;
  return AreFilesThere(w_.Ask, folder) ? LookInto(folder, isNew, false) : std::nullopt;
}

bool TCampaigns::Open(const std::string &folder, bool isNew) {
  const TFlagged loading(w_.Flags, AppFlag::Loading);
  TakeSharedEntries(w_);
  const std::string &data = w_.Folders.ApplicationData();
  const bool isInFolder = w_.Folders.IsInCampaignFolder(folder);
  TCampaignDocument document = NewDocument();
  std::unique_ptr<TOpenFolder> place;
  std::string mergeProblem, knownId;
  std::vector<std::string> leftOut;
  bool isGiven = false, isFromElsewhere = false, mayLackSessions = true;
  try {
    const std::optional<TFirstLook> look = LookInto(folder, isNew);
    if (!look) return false;
    isGiven = look->IsGiven;
    if (isGiven) {
      auto reached = TakeInCampaign(w_.Ask, folder, w_.Folders.ApplicationData());
      if (!reached) return false;
      leftOut = std::move(*reached);
      KeepOwnLinks(folder, w_.Folders.Blacklists);
      MindListsOfSender(w_, folder);
      AskAboutBlocked(w_, folder);
    }
    if (look->IsForeign) NoteBeside(w_, [&] { DoubtForeignSettings(folder); });
    if ((isGiven || look->AreTextsGiven) &&
        !AskAboutMissingTexts(w_.Ask, folder, LastFolder(folder), w_.Contents.Stored()))
      return false;
    if (look->IsCut && !AskAct(w_.Ask, {.text = LocFormat("qsCampaignListCut", folder + CampaignFile::Recipients),
                                        .caption = Loc("qsDialogCaptionAttention"),
                                        .acts = {"qsCampaignOpenCut"},
                                        .enterLeaves = true}))
      return false;
    if (!look->ConflictCopies.empty())
      w_.Ask.Tell(LocFormat("qsCampaignConflictCopies", look->ConflictCopies), Picture::Information);
    RunLong(
        Loc("qsOpeningCampaign"), folder,
        [&](TProgress *progress) { // with all that reads its files: each may take long on a share
          if (!isNew && !isGiven && isInFolder)
            NoteBeside(w_, [&] { TakeBackMessage(folder, data, w_.Folders.Blacklists); });
          isFromElsewhere = !isNew && isInFolder && IsFromElsewhere(folder, data);
          if (isFromElsewhere) NoteBeside(w_, [&] { KeepOwnLinks(folder, w_.Folders.Blacklists); });
          document.Load(folder);
          if (MergeLeftResults(document, progress, mergeProblem)) {
            document = NewDocument();
            document.Load(folder);
          }
          PrepareRecipients(document, progress);
          place = std::make_unique<TOpenFolder>(folder);
          NoteBeside(w_, [&] { DeleteSessionWork(folder); });
          if (!isInFolder || isFromElsewhere) return; // a person says first who has sent it
          if (!isNew && IsMergeDue(folder) && IsCopy(folder)) NoteBeside(w_, [&] { ForgetPendingResults(folder); });
          NoteBeside(w_, [&] { mayLackSessions = !ForgottenSessions(folder, data).empty(); });
          knownId = document.Preferences.CampaignId;
          NoteBeside(w_, [&] { KnowCampaign(folder, data, knownId); });
        },
        true);
    // At once: the record tells it once, and whoever changes nothing here saves nothing.
    RunLong(Loc("qsOpeningCampaign"), folder, [&](TProgress *) {
      const TSendHistory before = document.History;
      WriteInterruptedSession(document, AskAboutDoubtful(w_.Ask, document));
      if (document.History != before) SaveSending(document, w_.Ask);
      if (!mayLackSessions) NoteBeside(w_, [&] { w_.RoutingSessions.ReadAhead(folder); });
    });
  } catch (const EAbort &) {
    return false;
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(LocFormat("qsOpenCampaignError", error.what()), Picture::Error);
    return false;
  }
  if (!FileExists(folder + CampaignFile::Rules)) // it begins with those that were saved last
    NoteBeside(w_, [&] { LoadRuleFromFile(document.References, w_.Folders.Sub + LastRulesFile); });
  TCampaignPreferences &preferences = document.Preferences;
  const std::string original = isNew ? "" : OriginalOf(document, w_.Folders.Campaigns, w_.CampaignIds);
  if (!original.empty()) {
    KeepOwners(document, preferences);
    SeparateFromOriginal(document);
    TSenders(w_).GiveBlacklists(document.Content.HeaderInfos.FromMail, preferences);
    preferences.CampaignId.clear();
  }
  if (preferences.CampaignId.empty()) preferences.CampaignId = w_.CampaignIds.GetCampaignID();
  if (std::string &former = preferences.Tracking.FormerIds; !former.empty())
    former = WithoutMessages(former, MessagesOfOthers(w_.Folders.Campaigns, folder));
  bool isOwn = !isNew && isInFolder;
  if (isFromElsewhere) {
    const std::optional<bool> isOurs = IsSentByUs(folder, preferences.Tracking);
    if (!isOurs) return false; // without its messages a save would lose them
    isOwn = *isOurs;
    if (RecordIdOf(folder) != document.Id) {
      NoteBeside(w_, [&] { AskAboutFormerReaders(w_.Ask, folder, document.Id, data, leftOut); });
      return Open(folder);
    }
    if (!isOwn) {
      preferences.ForgetTracking();
      preferences.Tracking.FormerIds.clear();
    }
  }
  if (isOwn && mayLackSessions && original.empty() && !isGiven)
    NoteBeside(w_, [&] {
      if (TakeBackSessions(document, w_.Folders.Blacklists)) SaveSending(document, w_.Ask);
    });
  if (!isNew && isInFolder && !preferences.Tracking.Id.empty()) TSenders(w_).NoteFirst(document);
  // What lies elsewhere was perhaps given to this person. Pictures would come from the network where its page was.
  if (!isNew && !isInFolder && LeadsToOwnNetwork(document.Content.SourceUrl())) document.Content.SetSourceUrl("");
  // Somebody else's mail program: the header page offers only this person's, and the mail names what it shows.
  const std::string &mailer = document.Content.HeaderInfos.Mailer;
  if (!mailer.starts_with('-') && std::none_of(w_.Program.XMailers.begin(), w_.Program.XMailers.end(),
                                               [&](const std::string &own) { return EqualNoCase(own, mailer); }))
    document.Content.Change([](TMessageRecords &message) { message.HeaderInfos.Mailer = "-2"; });
  // The example has no server of its own, so that people try it with theirs.
  if (preferences.CampaignId == TCampaignPreferences::SampleId && TrimView(preferences.Smtp.Server).empty()) {
    TCampaignPreferences asNew;
    w_.Program.GiveTo(asNew);
    preferences.Smtp = asNew.Smtp;
  }
  if (isInFolder && preferences.CampaignId != knownId)
    NoteBeside(w_, [&] { KnowCampaign(folder, data, preferences.CampaignId); });
  const bool isOld = preferences.Version < TCampaignPreferences::CurrentVersion;
  // These can only be saved under another name: nothing to ask for unless people change them.
  const bool staysAsItIs = isOld || preferences.CampaignId == TCampaignPreferences::SampleId;
  KeepMailPasswordPrivate(folder, preferences.Smtp); // it may be from before the program did so
  NoteOpened(preferences, folder);
  const bool wasLong = w_.Campaign.Recipients.TextBytes() > longListBytes;
  w_.Campaign.Open(std::move(document), !original.empty() && !staysAsItIs, std::move(place));
  OpensAtNextStart(w_, w_.Program.LastCampaign);
  if (wasLong) GiveMemoryBack(w_);
  if (isOwn) NoteBeside(w_, [&] { FillMissingRecord(w_); });
  if (isOld) w_.Ask.Tell(Loc("qsOpenningOldCmpVer"));
  if (!original.empty()) w_.Ask.Tell(LocFormat("qsCampaignIsCopy", LastFolder(folder), LastFolder(original)));
  if (IsListMissing(folder)) w_.Ask.Tell(LocFormat("qsListMissing", LastFolder(folder)));
  if (!mergeProblem.empty()) w_.Ask.Tell(Loc("qsTrackingFailed") + "\n" + mergeProblem, Picture::Error);
  TellLeftOutByArchive(w_.Ask, leftOut);
  return true;
}

/// What the program remembers of the campaigns that were open.
void TCampaigns::NoteOpened(const TCampaignPreferences &preferences, const std::string &folder) {
  w_.Program.LastCampaign = folder;
  w_.Program.SentCount = std::max(w_.Program.SentCount, preferences.SendCount);
  NoteBeside(w_, [&] { w_.CampaignIds.AddCIDIfNeeded(preferences.CampaignId, folder); });
  NoteBeside(w_, [&] { w_.RecentCampaigns.MruCampaignsAdd(folder); });
}

bool TCampaigns::GoogleAnalyticsParamsOK() const {
  const TCampaignPreferences::TAnalytics &analytics = w_.Campaign.Preferences.Analytics;
  const auto isFilled = [](const std::string &text) { return !TrimView(text).empty(); };
  if (!analytics.Use || !w_.Campaign.Content.TrackingActive) return true;
  if (isFilled(analytics.Source) && isFilled(analytics.Medium) && isFilled(analytics.Campaign)) return true;
  w_.Dialogs.ShowSendProperties();
  w_.Ask.Tell(Loc("qsMessageGoogleAnalyticsParamsError"), Picture::Stopped);
  return false;
}

bool TCampaigns::FitCharset() {
  TMessageContent &content = w_.Campaign.Content;
  std::string loss = w_.Campaign.FindLoss();
  const TMessageSnapshot message = w_.Snapshot(BuildPurpose::Preview);
  for (const auto &added : {message.Signature, message.WebCopy})
    if (loss.empty() && added) loss = LossIn(added->Text, w_.Campaign.CodePage());
  if (loss.empty()) return true;
  const TAct act = AskAct(w_.Ask, {.text = LocFormat("qsSaveCharsetLoss", content.GetProjectCharset(), loss),
                                   .caption = Loc("qsDialogCaptionAttention"),
                                   .acts = {"qsSwitchToUtf8"}});
  if (!act) return false;
  content.SetProjectCharset("UTF-8");
  return true;
}

bool TCampaigns::SaveCampaign() {
  TCampaign &campaign = w_.Campaign;
  emit campaign.FlushEdits();
  if (campaign.Preferences.CampaignId == TCampaignPreferences::SampleId) return SaveCampaignAs();
  if (!GoogleAnalyticsParamsOK()) return false;
  if (!campaign.IsOpen()) return NewCampaign();
  if (campaign.Preferences.Version < TCampaignPreferences::CurrentVersion) {
    w_.Ask.Tell(Loc("qsSaveOldCmpVer"), Picture::Stopped);
    return false;
  }
  const TFlagged saving(w_.Flags, AppFlag::Saving);
  const std::string folder = campaign.Folder;
  bool saved = false;
  // At once, since the program may end while the person reads why nothing was saved.
  if (StateOfFolder(campaign) == FolderState::Away) unsaved_->Keep();
  for (int tries = 0; tries < 10 && !saved; ++tries) { // others may save at the same moment
    const TCampaignWatch::Found found = w_.Watch.Look(TCampaignWatch::Purpose::Write);
    if (found == TCampaignWatch::Found::Undecided) {
      if (!w_.Watch.HasFailed()) return false; // the person wants it so, or knows that the disk is away
      break;
    }
    if (found == TCampaignWatch::Found::Asked && !campaign.IsDirty())
      return campaign.IsOpen(); // or saved as another one
    if (!FitCharset()) break;
    saved = SaveIntoFolder();
    if (!saved && !campaign.Seen.AreTouched(campaign.Folder)) break;
  }
  if (!saved) {
    unsaved_->Keep();
    w_.Ask.Ask({.text = Loc("qsSaveError"), .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Error});
    return false;
  }
  TakeChosenSettings(w_.Program, campaign.Stored(), campaign);
  if (const auto &before = campaign.Stored().Preferences.Blacklists; before != campaign.Preferences.Blacklists)
    NoteBeside(w_, [&] { // somebody may phone after the newsletter, or press "unsubscribe" in it
      TSenders(w_).NoteBlacklists(campaign, before);
      MindNewListsInPlanned(w_);
      RememberMessages({&campaign.Folder, 1}, w_.Folders.Blacklists);
    });
  NoteBeside(w_, [&] { AskAboutOtherSender(w_); }); // before its archive tells anybody of them
  NoteBeside(w_, [&] { w_.Contents.StoreTexts(); });
  TReferences stored = campaign.Stored().References;
  std::ranges::copy(campaign.TakenTexts, std::back_inserter(stored.Items));
  std::string outdated;
  if (w_.Sending.Stage() == SendStage::Idle)
    NoteBeside(w_, [&] { outdated = TextOfOutdatedSend(w_, campaign.Stored()); });
  campaign.Saved();
  w_.Watch.Saved();
  if (w_.Folders.IsInCampaignFolder(folder)) NoteBeside(w_, [&] { NoteState(folder); });
  // Who was included again: else the next start forgets it, and colleagues send the next message to the others alone.
  if (campaign.Record && campaign.Reached.IsCleared()) {
    NoteBeside(w_, [&] { // the answer was about this campaign, not about the one that it is a copy of
      TakeOwnRecord(campaign);
      KnowCampaign(campaign.Folder, w_.Folders.ApplicationData(), campaign.Preferences.CampaignId);
    });
    DelTree(campaign.Folder +
            CampaignFolder::Sessions); // one that is stopped later frees nobody whom a new send reaches
    w_.Recipients.FreePeople({});
  }
  NoteBeside(w_, [&] { w_.CampaignIds.AddCIDIfNeeded(campaign.Preferences.CampaignId, campaign.Folder); });
  NoteBeside(w_, [&] { RememberRules(campaign, stored, w_.Folders.Sub); });
  w_.WriteRegisters(); // the next campaign begins with this sender, also after a power cut
  TellOutdated(outdated);
  return true;
}

/// Whoever goes on correcting knows it.
void TCampaigns::TellOutdated(const std::string &text) {
  constexpr std::chrono::hours again(1);
  if (text.empty() || (text + w_.Campaign.Folder == toldOutdated_ && !knowsOutdated_.hasExpired())) return;
  toldOutdated_ = text + w_.Campaign.Folder;
  knowsOutdated_.setRemainingTime(again);
  w_.Ask.Tell(text, Picture::Information);
}

bool TCampaigns::SaveIntoFolder() {
  TCampaign &campaign = w_.Campaign;
  bool saved = false;
  RunLong(Loc("qsSavingCampaign"), campaign.Folder, [&, document = campaign.Copy()](TProgress *) {
    unsaved_->Files().PutBack(document.Folder, document.Content.OwnFiles()); // others may have thrown out what is new
    saved = document.Save(document.Folder, w_.Ask, &campaign.Seen);
    if (saved && campaign.Place() && LateFiles(document.Folder).empty()) // they may name some
      campaign.Place()->WhileAlone([&] { document.ClearUnusedFromHtmlCacheIncluded(document.Folder); });
  });
  return saved;
}

/// Where the pictures of the open campaign lie, those of unsaved changes too; empty when nobody knows.
std::string TCampaigns::PlaceOfFiles() const {
  const TCampaign &campaign = w_.Campaign;
  if (!campaign.Place()) return "";
  const std::string place = campaign.Place()->PathNow();
  if (!place.empty()) return place;
  return DirectoryExists(campaign.Folder) ? campaign.Folder : PlaceNow(campaign, w_.Folders.Campaigns);
}

/// Files that the message of the new campaign should have.
static void TellMissing(TWorkspace &workspace) {
  const TCampaign &campaign = workspace.Campaign;
  std::vector<std::string> missing = campaign.Content.OwnFiles();
  std::erase_if(missing, [&](const std::string &name) { return FileExists(campaign.Folder + name); });
  TellLeftOut(workspace.Ask, missing, "qsFilesNotSaved");
}

/// The campaign as it is here, under another name; the stored one stays what it is.
bool TCampaigns::SaveCopy(const TNameRequest &request, Reached reached) {
  const std::string folder = AskForFolder(request);
  if (folder.empty()) return false;
  const std::string source = PlaceOfFiles(); // others may have renamed it while the person was asked
  NoteBeside(w_, [&] { w_.Contents.StoreTexts(); });
  TCampaignDocument document = w_.Campaign.Copy();
  KeepOwners(w_.Campaign.Stored(), document.Preferences);
  const std::vector<std::string> own = document.Content.OwnFiles();
  const auto copyFiles = [&] {
    const bool isThere = FileExists(source + CampaignFile::Html); // a tool may delete one file after the other
    DirectoryExists(source) ? CopyAsEmpty(source, folder) : MakeCampaignFolders(folder);
    isThere ? unsaved_->Files().PutBack(folder, own) : unsaved_->Files().PutBack(folder);
  };
  const std::vector<std::string> leftOut = ForeignEntries(source); // links that came after it was opened
  if (!MakeCopy(document, source, folder, copyFiles, reached)) return false;
  TellLeftOut(w_.Ask, leftOut);
  TellMissing(w_);
  return true;
}

bool TCampaigns::SaveOwnVersion() {
  if (!SaveCopy({.Numbered = true, .CanceledKey = "qsSaveAsCanceled"}, Reached::Keep)) return false;
  w_.Ask.Tell(Loc("qsOneOfTwoVersions"), Picture::Information);
  return true;
}

void TCampaigns::FollowTo(const std::string &folder) {
  TCampaign &campaign = w_.Campaign;
  NoteBeside(w_, [&] { w_.RecentCampaigns.MruCampaignsDelete(campaign.Folder); });
  if (emit campaign.FlushEdits(); !campaign.IsDirty()) {
    if (Open(folder)) campaign.SetDirty(false); // nothing has changed but its place
    return;
  }
  TCampaignDocument document = campaign.Copy(), stored = campaign.Stored();
  stored.Seen = document.Seen; // else what was sent since is counted again
  for (TCampaignDocument *moved : {&document, &stored}) {
    moved->ChangeRootFolder(folder);
    moved->Recipients.Saved(folder + CampaignFile::Recipients);
  }
  if (document.RecordPlaces().Shared != campaign.RecordPlaces().Shared) { // colleagues may have sent it there
    document.Record.reset();
    NoteBeside(w_, [&] {
      RunLong(Loc("qsOpeningCampaign"), folder, [&](TProgress *progress) { PrepareRecipients(document, progress); });
    });
    stored.Record = document.Record;
  }
  NoteOpened(document.Preferences, folder);
  campaign.Open(std::move(document), true);
  OpensAtNextStart(w_, folder);
  campaign.SetStored(std::move(stored));
}

void TCampaigns::FollowFolder() {
  const TCampaign &campaign = w_.Campaign;
  const std::string &folder = w_.Folders.Campaigns;
  if (!campaign.IsOpen()) return void(GetCampaigns(w_.Ask, folder).empty() ? NewCampaign() : LoadCampaign());
  const std::string moved = folder + campaign.Name() + "/";
  if (!DirectoryExists(moved)) {
    if (!DirectoryExists(campaign.Folder)) AskWhatToOpen();
  } else if (RecordIdOf(moved) == campaign.Id) FollowTo(moved); // changes saved where it was would be missing here
  else LoadCampaign(moved);
}

void TCampaigns::LeaveGone() {
  ForgetOpen();
  OpenNext(Loc("qsDialogCaptionAttention"), Loc("qsActionAfterDestroyActive"));
}

bool TCampaigns::SaveCampaignAs() {
  TCampaign &campaign = w_.Campaign;
  emit campaign.FlushEdits();
  if (!GoogleAnalyticsParamsOK()) return false;
  const bool isSample = campaign.Preferences.CampaignId == TCampaignPreferences::SampleId;
  if (!isSample) {
    if (!DirtyWork()) return false; // after "no" the copy has the changes all the same
    const bool tracked = !campaign.Preferences.Tracking.Id.empty();
    const TActQuestion question{.text = Loc(tracked ? "qsConfirmSaveAsEqualNewCMPTRK" : "qsConfirmSaveAsEqualNewCMP"),
                                .caption = Loc("qsDialogCaptionWarning"),
                                .picture = Picture::Stopped,
                                .acts = {"qsContinue"}};
    if (!AskUnlessNoMore(w_.Questions, NoMore::SaveAs, question, question.acts.front())) return false;
  }
  const TFlagged saving(w_.Flags, AppFlag::Saving);
  return SaveCopy({.Numbered = true,
                   .TextKey = isSample ? "qsSampleStays" : "qsNewProjectNameWhat",
                   .OkKey = "qsSave",
                   .CanceledKey = "qsSaveAsCanceled"});
}

bool TCampaigns::CreateNewCampaignFromAnotherOne(const std::string &source, const TDataList *list,
                                                 CopiedPeople people) {
  return CreateFrom(source, list, people, Reached::Forget);
}

bool TCampaigns::CreateFromUnsaved(const std::string &copy) {
  if (!CreateFrom(copy, nullptr, CopiedPeople::All, Reached::Keep)) return false;
  TellMissing(w_);
  return true;
}

bool TCampaigns::CreateFrom(const std::string &source, const TDataList *list, CopiedPeople people, Reached reached) {
  if (!DirtyWork()) return false;
  std::string folder;
  {
    const TFlagged fromAnother(w_.Flags, AppFlag::CampaignFromAnother);
    folder = AskForFolder({.Numbered = true, .SourceName = LastFolder(source), .CanceledKey = "qsNewFromCanceled"});
  }
  if (folder.empty()) return false;
  try {
    PrepareCampaignFolder(source); // its files may have names in other letter case
    if (!MayRead(source) || !AskAboutMissingTexts(w_.Ask, source, LastFolder(source), w_.Contents.Stored()))
      return false;
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(LocFormat("qsOpenCampaignError", error.what()), Picture::Error);
    return false;
  }
  const TFlagged saving(w_.Flags, AppFlag::Saving);
  TCampaignDocument document = NewDocument();
  return MakeCopy(
      document, source, folder,
      [&] {
        document.Load(source);
        KeepOwners(document, document.Preferences);
        if (list) document.Recipients = *list;
        else if (reached == Reached::Forget) DropFormerAddresses(document.Recipients);
        else document.Reached.Remember(document.Recipients); // the record doesn't know everybody
        if (reached == Reached::Forget)
          document.Preferences.MaxCount = 0; // else the next newsletter reaches a few only
        if (people == CopiedPeople::Nobody) {
          document.Recipients.Clear(); // its columns stay, which the message uses
          document.Preferences.PeopleOf.clear();
        }
        if (list || people == CopiedPeople::Nobody) { // a refresh would bring all others back
          document.Preferences.AutoUpdate.clear();
          document.Renewed.clear();
        }
        for (const char *part : {"Html/", CampaignFolder::Attached, CampaignFolder::Text, CampaignFolder::Recipients})
          if (DirectoryExists(source + part)) CopyTree(source + part, folder);
        for (const char *file : {CampaignFile::Preferences, CampaignFile::Header, CampaignFile::Rules})
          if (FileExists(source + file)) CopyFile(source + file, folder + file);
      },
      reached);
}

bool TCampaigns::CreateFromMark(const TRowView &view) {
  if (!view.MarkedCount()) {
    w_.Ask.Tell(Loc("qsNoRcptMarked"), Picture::Stopped);
    return false;
  }
  const auto choice = w_.Ask.AskChoice({.text = LocFormat("qsNewCMP_Msg", view.MarkedCount()),
                                        .choices = {Loc("qsNewCMP_Empty"), Loc("qsNewCMP_Initialized")},
                                        .caption = Loc("qsNewProjectName"),
                                        .picture = Picture::Question});
  if (!choice) return false;
  TDataList people;
  const std::string source = w_.Campaign.Folder;
  const bool isEmpty = *choice != 1;
  RunLong(Loc("qsSavingCampaign"), source, [&, all = view.Table()](TProgress *) {
    people.LoadFromDatalist(all, FlagMask(view.Marked));
    TakeRefusals(people, all);
    DropFormerAddresses(people);
    for (int column = people.GetfieldCount(); isEmpty && column-- > 0;)
      if (people.Fields()[column].IsOwn()) people.DeleteColumn(column);
  });
  if (!isEmpty) return CreateNewCampaignFromAnotherOne(source, &people);
  if (!DirtyWork()) return false;
  const std::string folder = AskForFolder({.Numbered = true, .CanceledKey = "qsNewFromCanceled"});
  if (folder.empty()) return false;
  const TFlagged saving(w_.Flags, AppFlag::Saving);
  TCampaignDocument document = NewDocument();
  if (w_.Campaign.Preferences.CampaignId != TCampaignPreferences::SampleId) GiveSender(w_.Campaign, document);
  document.Recipients = people;
  document.Preferences.PeopleOf = OwnersOfPeople(w_.Campaign);
  return MakeCopy(document, source, folder, [&] {
    MakeCampaignFolders(folder);
    for (const std::string_view file : {BlockedElsewhereFile, GivenPeopleFile})
      if (const std::string known = source + std::string(file); FileExists(known))
        CopyFile(known, folder + std::string(file));
  });
}

/// Somebody else has included everybody again since, for another message. This version remembers by itself whom it has reached.
static void KeepReached(TCampaignDocument &version) {
  TRecord record(version.RecordPlaces());
  record.Read();
  const std::vector<std::string> people = version.Reached.Received();
  const auto freed = std::ranges::count_if(
      people, [&](const std::string &key) { return record.StateOf(key) == TRecord::State::Freed; });
  if (2 * freed <= std::ssize(people)) return; // some were to get it again
  version.Id = NewRecordId();
  TRecord(version.RecordPlaces()).Add(people);
}

bool TCampaigns::MakeCopy(TCampaignDocument &document, const std::string &source, const std::string &folder,
                          const std::function<void()> &copyFiles, Reached reached) {
  bool made = false, isNew = false;
  std::string problem;
  try {
    RunLong(Loc("qsSavingCampaign"), source, [&](TProgress *) {
      MakeNewFolder(folder); // a colleague may have taken the name while the person was asked
      isNew = true;
      copyFiles();
      KeepMailPasswordPrivate(folder, document.Preferences.Smtp); // also when the program ends before it is saved
      EachConflictCopy(folder, [](const std::string &copy, const std::string &) { DeleteFile(copy); });
      TCampaignDocument::DeleteFilesOfSending(folder);
      const bool wasSent = document.Id.empty() ? WasSentAtAll(source, w_.Folders.ApplicationData())
                                               : SizeOfRecord(document.RecordPlaces()) > 0; // the source may be gone
      if (wasSent) // they are this company's recipients by now
        DeleteFile(folder + std::string(GivenPeopleFile));
      WriteFile(folder + CampaignFile::Journal, "");
      const TReachedPeople people = document.Reached;
      const std::string id = document.Id, last = id.empty() ? "" : LastMessageSentIn(document.RecordPlaces().Shared);
      const std::vector<std::string> sent = document.OriginalsOfCopy(last);
      const std::string words = document.Preferences.SentWords;
      document.ForgetSending();
      if (reached == Reached::Keep) { // they write to the same people
        document.Id = id;
        document.Preferences.SentWords = words; // by the same record
        (document.Reached = people).Restore(document.Recipients);
        KeepReached(document);
      } else {
        DeleteFile(folder + CampaignFile::Elsewhere); // it says why some count as reached
        // Whoever stood in earlier lists has got nothing from the copy, and may be another customer's.
        if (document.Preferences.AutoUpdate.empty()) document.Renewed.clear();
        ForgetFormerKeys(document.Recipients, document.Renewed);
        TSenders(w_).GiveBlacklists(document.Content.HeaderInfos.FromMail, document.Preferences);
      }
      document.Preferences.CampaignId = w_.CampaignIds.GetCampaignID();
      document.ChangeRootFolder(folder);
      document.NoteOriginals(sent);
      const std::string place = FolderAbove(source);
      if (place != FolderAbove(folder) && !place.starts_with(w_.Folders.ApplicationData())) // of unsaved work
        document.Preferences.NotePlaceOfOriginal(place);
      made = document.Save(folder, w_.Ask);
      document.ClearUnusedFromHtmlCacheIncluded(folder);
    });
  } catch (const ETovarelle &error) {
    problem = error.what();
  }
  if (!made) {
    if (isNew) NoteBeside(w_, [&] { DelTree(folder); });
    w_.Ask.Tell(LocFormat("qsSaveAsError", problem), Picture::Error);
    return false;
  }
  return Open(folder, true);
}

/// The platform has the message and its people. What a program sends by itself doesn't leave then, perhaps a colleague's.
static std::string WhatStillLeaves(const std::string &folder, const TFolders &folders) {
  std::vector<TDateTime> times;
  try {
    TRoutingRecords sessions;
    sessions.LoadFinishedRoutingIds(folder);
    for (const TDelayedRoutingID &session : sessions.Delayed()) times.push_back(session.SendDate);
    for (const TNotedSession &session : ForgottenSessions(folder, folders.ApplicationData()))
      if (!session.IsOver) times.push_back(session.LeavesAt(folders.Blacklists));
  } catch (const EFileError &) { // some are known, perhaps
  }
  std::string text;
  for (const TDateTime &time : times)
    if (time > TDateTime::Now()) text += "||" + LocFormat("qsDeletedStillLeaves", DateAndTimeInWords(time));
  const TIni settings = TIni::FromFile(FindWhateverCase(folder + CampaignFile::Preferences));
  const TDateTime planned =
      FirstSending(settings.ReadString("Others", "StartSendCmp"), settings.ReadString("Others", "StartSendZone"));
  if (text.empty() && IsPlanned(planned, RecordPlacesOf(folder, RecordIdOf(folder))))
    text = "||" + LocFormat("qsDeletedWontLeave", DateAndTimeInWords(planned));
  return text;
}

bool TCampaigns::DestroyCampaign(const std::string &folder) {
  const bool wasOpen = folder == w_.Campaign.Folder;
  const auto isUsedByOthers = [&] { // else this program has let it go
    if (wasOpen) w_.Campaign.LetGo();
    try {
      RefuseWhileUsed(folder);
      return false;
    } catch (const ETovarelle &error) {
      if (wasOpen) w_.Campaign.Hold();
      w_.Ask.Tell(error.what(), Picture::Stopped);
      return true;
    }
  };
  if (isUsedByOthers()) return true;
  if (wasOpen) w_.Campaign.Hold();
  std::string doubtful;
  NoteBeside(w_, [&] { doubtful = TextOfDoubtful(folder); }); // else a copy takes them for people who have the message
  if (!doubtful.empty()) doubtful = "||" + doubtful;
  const auto concerns = [&] {
    const std::string changes = w_.Watch.OthersChanges(folder);
    return (changes.empty() ? "" : "||" + changes) + WhatStillLeaves(folder, w_.Folders);
  };
  std::string told, known = concerns();
  do {
    told = std::exchange(known, "");
    if (!AskAct(w_.Ask, {.text = LocFormat("qsDeleteprojectWarning", LastFolder(folder)) + told + doubtful,
                         .caption = Loc("qsDeleteprojectCaption"),
                         .acts = {"qsdestroy"},
                         .destroys = true}))
      return true;
    known = concerns();
  } while (!known.empty() && known != told); // a colleague has planned or changed it meanwhile
  if (isUsedByOthers()) return true;
  try {
    if (!IsFromElsewhere(folder, w_.Folders.ApplicationData())) {
      if (!IsCopy(folder)) RememberGone(folder, {w_.Folders.Blacklists, w_.Folders.ApplicationData()});
      NoteBeside(w_, [&] { NoteGone(folder, w_.Folders.ApplicationData()); });
      NoteBeside(w_, [&] { NoteMinded(folder); });
    }
    TakeAway(folder);
  } catch (const ETovarelle &error) {
    if (wasOpen) w_.Campaign.Hold();
    w_.Ask.Tell(LocFormat("qsDeleteCampaignError", error.what()), Picture::Error);
    return true;
  }
  NoteBeside(w_, [&] { w_.RecentCampaigns.MruCampaignsDelete(folder); });
  NoteBeside(w_, [&] { unsaved_->DropLeft(folder); });
  ForgetPlannedSend(w_.Settings, {folder, {}});
  if (!wasOpen) return true;

  ForgetOpen();
  OpenNext(Loc("qsDeleteActiveProjectCaption"), Loc("qsActionAfterDestroyActive"));
  return false;
}

void TCampaigns::ForgetOpen() { w_.Campaign.Open(NewDocument(), false); }

void TCampaigns::OpenNext(const std::string &caption, const std::string &text) {
  TNewOrExisting next{caption, text, Loc("qsDeleteActiveProjectNEW"), Loc("qsDeleteActiveProjectExisting"), {}, false};
  for (const TCampaignEntry &campaign : GetCampaigns(w_.Ask, w_.Folders.Campaigns))
    next.Campaigns.push_back(campaign.Name);
  const std::string chosen = next.Campaigns.empty() ? "" : w_.Dialogs.ActionNewOrExisting(next).value_or("");
  if (!chosen.empty()) LoadCampaign(w_.Folders.Campaigns + chosen); // may end with another one
  if (!w_.Campaign.IsOpen()) NewCampaign("", true);
}

void TCampaigns::FollowLanguage(int formerOfPages) {
  TCampaign &open = w_.Campaign;
  const std::string sample = SampleCampaign(w_.Folders.Campaigns);
  const bool showsSample = open.IsOpen() && open.Folder == sample;
  // Who has sent some knows in which language his recipients read.
  if (open.IsOpen() && !showsSample && w_.Program.SentCount == 0 && open.Preferences.SessionCount == 0 &&
      open.Preferences.Language.Mode == formerOfPages)
    open.ChangePreferences([this](TCampaignPreferences &own) { own.Language.Mode = w_.Program.Language.Mode; });
  NoteBeside(w_, [&] { TSenders(w_).FollowLanguage(formerOfPages); });
  if (sample.empty() || (showsSample && open.IsDirty())) return;
  NoteBeside(w_, [&] {
    const std::string translated = w_.Folders.Campaigns + Loc("qsDemoCampaign") + "/";
    if (DirectoryExists(translated) || !IsAsDelivered(sample)) return;
    _WriteAlreadyCopiedDemo(w_.Settings, false);
    w_.CopyExampleCampaign();
    _WriteAlreadyCopiedDemo(w_.Settings, true);
    if (!DirectoryExists(translated) || (showsSample && !Open(translated)) || IsOpenSomewhere(sample)) return;
    DelTree(sample);
    w_.RecentCampaigns.MruCampaignsDelete(sample);
  });
}

void TCampaigns::AskWhatToOpen(const char *text) {
  if (GetCampaigns(w_.Ask, w_.Folders.Campaigns).empty()) {
    NewCampaign();
    return;
  }
  const bool isFirst = !text && w_.Program.LastCampaign.empty(); // nothing is missing then
  if (isFirst && !w_.RecentCampaigns.Folders().empty())          // the last start ended while it opened one
    return void(LoadCampaign());
  const std::string example = isFirst ? SampleCampaign(w_.Folders.Campaigns) : "";
  const bool offersExample = !example.empty();
  const auto choice =
      w_.Ask.AskChoice({.text = Loc(isFirst ? "qsLastCMPDemo_Msg"
                                    : text  ? text
                                            : "qsLastCMP_Msg"),
                        .choices = {Loc(offersExample ? "qsLastCMPDemo_Open" : "qsLastCMP_Open"), Loc("qsLastCMP_New")},
                        .caption = Loc("qsDialogCaptionAttention"),
                        .picture = Picture::Question});
  if (!choice) return;
  if (*choice == 1) NewCampaign();
  else LoadCampaign(offersExample ? example : "");
}

std::vector<std::string> TCampaigns::AboutToOpen(const std::vector<std::string> &parameters) const {
  std::vector<std::string> folders{AddEndSlash(w_.Program.LastCampaign)};
  for (const std::string &parameter : parameters)
    if (!parameter.starts_with('-')) folders.push_back(FolderOfGiven(parameter));
  for (const TPlannedSend &planned : PlannedSends(w_.Settings)) folders.push_back(AddEndSlash(planned.CampaignFolder));
  return folders;
}

void TCampaigns::OpenAtStart(const std::vector<std::string> &parameters) {
  for (const std::string &folder :
       {w_.Folders.Campaigns, w_.Folders.Archives, w_.Folders.ApplicationData() + "Archive/", std::string()})
    NoteBeside(w_, [&] { TWorkFolder::DropLeft(folder); });
  NoteBeside(w_, [&] { TCampaignArchives(w_).FinishMove(); });
  const std::string first = parameters.empty() ? "" : parameters.front();
  if (IsOneOf(first, {"-QM", "-QN"})) return HandOver(parameters);
  if (IsOneOf(first, {"-TVZOPEN"}) && parameters.size() == 2 && LoadCampaign(parameters[1])) return;
  if (OpenGiven(parameters, true)) return;
  std::string last = w_.Program.LastCampaign;
  if (!last.empty() && !DirectoryExists(last)) last = Unsaved().RenamedSince(last);
  if (last.empty() || !w_.Folders.IsInCampaignFolder(last)) return AskWhatToOpen();
  OpensAtNextStart(w_, "");
  LoadCampaign(last);
  OpensAtNextStart(w_, w_.Program.LastCampaign);
}

/// In whose folder the file lies; empty for one of none.
static std::string CampaignAround(const std::string &file) {
  std::string folder = FolderOf(file);
  while (folder.size() > 1 && !FileExists(folder + CampaignFile::Html)) folder = FolderAbove(folder);
  return folder.size() > 1 ? folder : "";
}

std::string TCampaigns::FolderOfGiven(const std::string &name) const {
  const std::string path = MakeFilename(name, w_.Folders.ApplicationData()),
                    folder = FileExists(path) ? CampaignAround(path) : AddEndSlash(path);
  if (folder.empty()) return "";
  std::error_code ignored;
  const bool isCampaign = std::filesystem::equivalent(FolderAbove(folder), w_.Folders.Campaigns, ignored);
  return isCampaign ? w_.Folders.Campaigns + LastFolder(folder) + "/" : folder;
}

bool TCampaigns::OpenGiven(const std::vector<std::string> &names, bool isStart) {
  bool isDone = false;
  for (const std::string &name : names) {
    if (name.empty() || name.starts_with('-')) break;
    const std::string path = MakeFilename(name, w_.Folders.ApplicationData()), kind = ExtensionOf(path);
    if (IsArchive(path)) {
      isDone |= LoadCampaign(path);
    } else if (kind == "mlg" && !DirectoryExists(path)) {
      isDone |= TCampaignImport(w_).ImportTovarelleMLG(path, isStart && !w_.Campaign.IsOpen());
    } else if (const std::string folder = FolderOfGiven(name); !folder.empty()) {
      if (folder != w_.Campaign.Folder) LoadCampaign(folder);
      isDone = true;
    }
  }
  return isDone;
}

void TCampaigns::HandOver(const std::vector<std::string> &lines) {
  if (lines.size() == 2 && IsOneOf(lines[0], {"-TVZOPEN"})) {
    LoadCampaign(lines[1]);
    return;
  }
  if (lines.size() < 2 || !IsOneOf(lines[0], {"-QM", "-QN"})) return void(OpenGiven(lines, false));
  if (!FileExists(lines[1])) return w_.Ask.Tell(EFileError(lines[1], ENOENT).what(), Picture::Error);
  handOverMode_ = lines[0];
  handedList_ = ExtractFilenameNoExt(lines[1]);
  const bool made = NewCampaign();
  handOverMode_.clear();
  if (!made) return;
  TCampaign &campaign = w_.Campaign;
  try {
    CopyFile2Campaign(campaign.Folder, CampaignPart::Recipients, lines[1]);
    campaign.Seen = TSeenFiles::In(campaign.Folder);
    campaign.LoadRecipients();
    PrepareRecipients(campaign);
    campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.LastImportFile = "QM"; });
    emit w_.Recipients.DestFileChanged();
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(LocFormat("qsOpenCampaignError", error.what()), Picture::Error);
    return;
  }
  campaign.SetDirty(true);
  SaveCampaign();
}

void TCampaigns::RunLong(const std::string &caption, const std::string &campaignFolder,
                         const std::function<void(TProgress *)> &work, bool canStop) {
  constexpr std::chrono::milliseconds slow(30); // for two folders on a share: a save touches dozens of files
  std::future<bool> isShort = std::async(std::launch::async, [folder = campaignFolder] {
    std::error_code ignored;
    const std::filesystem::directory_iterator files(folder, ignored),
        pictures(folder + CampaignFolder::Included, ignored);
    return FileSize(folder + CampaignFile::Recipients) < longListBytes &&
           FileSize(folder + ResultsFile::Delivered) < longHitsBytes &&
           std::distance(begin(pictures), end(pictures)) < manyPictures;
  });
  if (isShort.wait_for(slow) == std::future_status::ready && isShort.get()) return work(nullptr);
  w_.Ask.RunWithProgress(caption, canStop, [&](TProgress &progress) { work(&progress); });
}

/// It never came about: results would be counted from its date.
static void TakeBackDate(const std::string &folder, TDateTime planned, TCampaign &open) {
  TCampaignPreferences dated;
  SetFirstSending(dated, planned);
  const std::string file = folder + CampaignFile::Preferences;
  TIni ini = TIni::FromFile(file);
  if (ini.ReadString("Others", "StartSendCmp") != dated.StartSendCmp) return;
  ini.WriteString("Others", "StartSendCmp", "");
  ini.WriteString("Others", "StartSendZone", "");
  ini.SaveTo(file);
  if (open.Folder != folder) return;
  const bool wasDirty = open.IsDirty();
  open.ChangePreferences(ForgetFirstSending);
  open.SetDirty(wasDirty);
}

/// The share may not be there yet.
void TCampaigns::AskAboutLostPlan(const TPlannedSend &planned) {
  const TActQuestion question{
      .text = LocFormat("qsPlannedSendLost", LastFolder(planned.CampaignFolder), DateAndTimeInWords(planned.Time)),
      .caption = Loc("qsDialogCaptionAttention"),
      .acts = {"qsPlannedSendLostNo"},
      .leave = "qsPlannedSendLostYes",
      .enterLeaves = true};
  if (AskAct(w_.Ask, question)) ForgetPlannedSend(w_.Settings, planned);
}

/// The program ended while the open campaign was being sent. True when it sends again.
static bool AskAboutRest(TWorkspace &workspace, const TPlannedSend &begun) {
  const int left = workspace.Sending.CalcDest(true).Send;
  bool sends = false;
  if (left) {
    const TAct act = AskAct(workspace.Ask, {.text = LocFormat("qsSendStoppedByEnd", workspace.Campaign.Name(), left),
                                            .caption = Loc("qsDialogCaptionAttention"),
                                            .acts = {"qsSendRadioSend", "qsDontSend"},
                                            .leave = "qsLater",
                                            .enterLeaves = true});
    if (!act) return false; // the next start asks again
    sends = act == "qsSendRadioSend";
  }
  ForgetPlannedSend(workspace.Settings, begun);
  if (!sends) return false;
  workspace.Sending.DoSendCampaign(false);
  return true;
}

/// A colleague has finished it meanwhile.
static bool IsRestSent(const TWorkspace &workspace, const std::string &folder, TDateTime begun) try {
  const TRecordPlaces places = RecordPlacesOf(folder, RecordIdOf(folder));
  bool isSent = false;
  ReadRecords(workspace, {places.Shared}, [&] {
    TRecord record(places);
    record.Read();
    isSent = record.IsRestSent(LocalToUTC(begun).Milliseconds() / 1000);
  });
  return isSent;
} catch (const ETovarelle &) { // nobody knows
  return false;
}

void TCampaigns::RecallPlannedSends() {
  bool isBusy = false; // one at a time: it is asked about the others later
  for (const TPlannedSend &planned : PlannedSends(w_.Settings))
    isBusy ? RecallAtItsTime(planned) : void(isBusy = Recall(planned));
}

void TCampaigns::RecallAtItsTime(const TPlannedSend &planned) {
  constexpr int64_t least = 60; // another send may go on then
  const int64_t left = planned.Time > TDateTime::Now() ? SecondsBetween(TDateTime::Now(), planned.Time) + 1 : least;
  QTimer::singleShot(std::chrono::seconds(left), Qt::PreciseTimer, &w_.Campaign, [=, this] {
    const bool isLeft = std::ranges::any_of(PlannedSends(w_.Settings), [&](const TPlannedSend &each) {
      return !each.HasBegun && each.CampaignFolder == planned.CampaignFolder && each.Time == planned.Time;
    });
    const bool isBusy = isRecalling_ || w_.Flags.GetAppFlag(AppFlag::Sending);
    if (isLeft) isBusy ? RecallAtItsTime(planned) : void(Recall(planned));
  });
}

/// True when it leaves, or waits for its time again.
bool TCampaigns::Recall(const TPlannedSend &planned) {
  const QScopedValueRollback recalling(isRecalling_, true);
  std::string folder = planned.CampaignFolder;
  if (!DirectoryExists(folder)) {
    TCampaignPreferences ids;
    ids.CampaignId = planned.CampaignId;
    folder = CampaignWithIds(ids, w_.Folders.Campaigns, folder);
  }
  if (planned.HasBegun) {
    if (folder.empty()) return false;
    if (IsRestSent(w_, folder, planned.Time)) {
      ForgetPlannedSend(w_.Settings, planned);
      return false;
    }
    if (folder != w_.Campaign.Folder) { // only an open one knows who waits
      const TActQuestion question{.text = LocFormat("qsSendStoppedElsewhere", LastFolder(folder)),
                                  .caption = Loc("qsDialogCaptionAttention"),
                                  .acts = {"qsOpen"},
                                  .leave = "qsLater"};
      if (!AskAct(w_.Ask, question) || !LoadCampaign(folder)) return false;
    }
    return AskAboutRest(w_, planned);
  }
  if (folder.empty()) {
    AskAboutLostPlan(planned);
    return false;
  }
  const bool hasPassed = planned.Time <= TDateTime::Now();
  const char *declines = hasPassed ? "qsDontSend" : "qsDontPlanSend";
  const TActQuestion question{.text = LocFormat(hasPassed ? "qsPlannedSendMissed" : "qsPlannedSendStopped",
                                                LastFolder(folder), DateAndTimeInWords(planned.Time)),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {hasPassed ? "qsSendRadioSend" : "qsPlanSend", declines},
                              .leave = "qsLater",
                              .enterLeaves = true};
  const TAct act = AskAct(w_.Ask, question);
  if (!act && !hasPassed) RecallAtItsTime(planned);
  if (!act) return false; // the next start asks again, as after all that fails from here on
  if (act == declines) {
    ForgetPlannedSend(w_.Settings, planned);
    try {
      TakeBackDate(folder, planned.Time, w_.Campaign);
    } catch (const EFileError &) {
      // The next sending sets its own.
    }
    return false;
  }
  if (w_.Campaign.Folder != folder && !LoadCampaign(folder)) return false;
  w_.Sending.DoSendCampaign(false, hasPassed ? TDateTime() : planned.Time);
  return true;
}
