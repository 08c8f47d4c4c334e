/*
 * Makes the rooms of the workspace, ties them together and prepares the folders and files that
 * they work with. The rooms live in TRooms behind one pointer, and the workspace's public members
 * are references to them. A send reaches the other rooms through TRoomsForSending alone.
 * CheckWorkFolders has to settle the folders before CopyDataFiles and CopyExampleCampaign put
 * anything there, and when it returns false the work can't go on. Most steps run in Try, so that
 * one damaged file is told and doesn't keep the rest from loading.
 */
#include "workspace/Workspace.h"
#include "base/Disks.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/FolderState.h"
#include "campaign/Record.h"
#include "contents/ConditionalContents.h"
#include "deliverability/Blacklists.h"
#include "deliverability/Collections.h"
#include "exchange/sheets/ListSources.h"
#include "exchange/sql/SqlImport.h"
#include "online/TrackingActions.h"
#include "publishing/WebCopyUpload.h"
#include "recipients/Recipients.h"
#include "reports/ResultsMerge.h"
#include "reports/ResultsOfTests.h"
#include "routing/RoutingSessions.h"
#include "sending/SendSession.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "spelling/Spelling.h"
#include "workspace/AddonDownloads.h"
#include "workspace/BlockedPeople.h"
#include "workspace/CampaignDialogs.h"
#include "workspace/CampaignList.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/SharedEntries.h"
#include "workspace/StoredSending.h"
#include "workspace/UnsavedWork.h"
#include "workspace/WhoSaysNo.h"

namespace {

/// One that can't be made is found by the check that follows.
void MakeFolder(const std::string &folder) {
  try {
    ForcePath(folder);
  } catch (const EFileError &) {
  }
}

} // namespace

/// The rooms themselves, each after those that it stands on. None may use the workspace before all are made.
struct TWorkspace::TRooms {
  explicit TRooms(TWorkspace &workspace) : w(workspace) {}

  /// What a send needs of other rooms.
  class TRoomsForSending : public TSendRooms {
  public:
    explicit TRoomsForSending(TWorkspace &workspace) : w_(workspace) {}

    bool FitCharset() override { return w_.Campaigns.FitCharset(); }

    bool SaveCampaign() override {
      // The watch hears of the send only when the campaign was really saved.
      const bool isSaved = w_.Campaigns.SaveCampaign();
      if (isSaved) w_.Watch.SendBegins();
      return isSaved;
    }

    Others LookAtOthers() override {
      TakeSharedEntries(w_);
      using Found = TCampaignWatch::Found;
      const Found found = w_.Watch.Look();
      // The comparison leans on the order in which TCampaignWatch::Found lists its values: one
      // that is put before Taken would count here too. Customers of a test aren't separated.
      if (found <= Found::Taken && !w_.Sending.View().IsTest) SeparateCustomers(w_.Campaign, w_.Folders);
      return found == Found::Undecided ? Others::Undecided : found == Found::Asked ? Others::Decided : Others::Settled;
    }

    void FollowCampaign() override {
      // A campaign whose folder is still there stays where it is. Otherwise it is followed only to
      // a place inside the campaigns folder.
      if (StateOfFolder(w_.Campaign) == FolderState::There) return;
      const std::string place = PlaceNow(w_.Campaign, w_.Folders.Campaigns);
      if (w_.Folders.IsInCampaignFolder(place)) w_.Campaigns.FollowTo(place);
    }

    std::string StoreSending(bool hasReachedPeople) override { return ::StoreSending(w_, hasReachedPeople); }

    // Serves three purposes. With forSend a person is about to send, and all checks and questions
    // come. Without it, but at stage Waiting, a planned send is meant: the blacklists and earlier
    // refusals are brought in, and people who are alike are collected without a question. In any
    // other case people are only counted, and just the lists are read.
    TRowlistsAnswer CreateRowlists(bool forSend) override {
      const std::string &lists = w_.Folders.Blacklists; // who unsubscribes has to stand there
      // Tested before any question, so that nobody answers them all for a send that can't begin. A
      // folder that doesn't exist isn't judged here, and a test send passes.
      if (forSend && !w_.Flags.GetAppFlag(AppFlag::TestSend) && DirectoryExists(lists) &&
          !DirectoryAccessCorrect(lists))
        throw ETovarelle(LocFormat("qsListsReadOnly", lists));
      if (forSend) w_.Blacklists.DirtyWorkAll(TBlacklists::Question::None);
      // Has to come before CreateRowlists below, so that who was heard of just now is already in
      // the lists that it reads. An exception from here ends the send.
      if (forSend) HearWhoSaysNo(w_);
      if (forSend && !w_.Flags.GetAppFlag(AppFlag::TestSend)) AskAboutOtherSender(w_);
      const bool isLeaving = forSend || w_.Sending.Stage() == SendStage::Waiting; // else somebody only counts people
      if (isLeaving) {
        TSenders(w_).GiveNewBlacklists(w_.Campaign);
        MindWhoSaidNoBefore(w_);
      }
      std::vector<TAlikePerson> alike;
      if (isLeaving && !forSend && !w_.Flags.GetAppFlag(AppFlag::TestSend)) try {
          alike = w_.Blacklists.MeetPlanned();
        } catch (const ETovarelle &) { // a list that can't be read stops the send itself
        }
      TRowlistsAnswer answer = w_.Blacklists.CreateRowlists(forSend);
      // With forSend the answer keeps the Alike that CreateRowlists has given it.
      if (!forSend) answer.Alike = std::move(alike);
      return answer;
    }

    std::vector<std::string> WhoRefusesIn(const TDataList &list, const TRowlists &lists) override {
      std::vector<std::string> people;
      for (const TRowRefusal &refusal : w_.Blacklists.NewRowRefusals(list, lists)) people.push_back(refusal.Address);
      return people;
    }

    // The paths are collected now, the renewing happens when the returned function is called. Name
    // is simply put behind the folder, which therefore has to end in a slash.
    std::function<void()> RenewalOfLists() override {
      std::vector<std::string> paths;
      for (const auto &list : w_.SqlImports.AutoUpdateLists()) paths.push_back(w_.Folders.Blacklists + list.Name);
      return w_.SqlImports.Renewal(paths);
    }

    std::function<std::optional<TDataList>(const std::string &)> ReaderOfNamed() override {
      return w_.SqlImports.ReaderOfNamed();
    }

    std::vector<std::string> ListsInUse() override {
      std::vector<std::string> names;
      for (const std::string &path : w_.Blacklists.Pool.Selection()) names.push_back(FileNameOf(path));
      return names;
    }

    std::function<TLatest()> AskForLatest() override { return LatestForPlanned(w_); }

    bool UpdateRecipientsBeforeSend() override { return w_.SqlImports.UpdateRecipients("qsDontSend"); }

    std::function<TRowlistsAnswer()> ListReader() override { return ReaderOfLists(w_); }

    std::string TryWebCopy(const TSendOrder &order) override { return webCopy_.Try(order); }

    std::string PublishWebCopy(const TSendOrder &order) override { return webCopy_.Publish(order); }

    std::string PlaceOfWebCopy(const TSendOrder &order) override { return webCopy_.PlaceOf(order); }

    void KeepRoutingIds() override { w_.Collections.KeepRoutingIds(); }

    void DeleteDatasOf(const std::vector<std::string> &addresses) override { DeleteResultsOf(w_.Campaign, addresses); }

  private:
    TWorkspace &w_;
    TWebCopyUpload webCopy_{w_};
  };

  // Has to stand first: the initialisers below read it, and members are made in the order in which
  // they stand here. For the same reason a room that is handed to another one has to stay above
  // it.
  TWorkspace &w;
  TRecentCampaigns RecentCampaigns;
  TRecipients Recipients{w.Campaign, w.Ask};
  TListSources Sources;
  TBlacklists Blacklists{w, Recipients};
  TSqlImports SqlImports{w, Recipients};
  TConditionalContents Contents{w};
  TSpelling Spelling{w};
  TCampaigns Campaigns{w};
  TCampaignWatch Watch{w};
  TCheats Cheats;
  TInternetContext Internet;
  TTrackingActions Tracking{w, Internet};
  TCollections Collections{w, Tracking, Cheats};
  TRoutingSessions RoutingSessions{w, Tracking, Recipients, Cheats};
  TRoomsForSending ForSending{w};
  TSendSession Sending{w, Tracking, Recipients, RoutingSessions, ForSending};
  // Empty at first, because its timer asks through the workspace, whose references are bound only
  // after TRooms is made. As the last member it is also destroyed first, so the timer is gone
  // before the rooms that it needs.
  std::optional<THearing> Hearing;
};

// The rooms get a workspace that isn't finished: only its base TSession stands by then, so their
// constructors may use Campaign or Ask but none of the references. rooms_ has to be initialised
// before these, as they are taken out of it.
TWorkspace::TWorkspace(TSettings &settings, TAsk &ask, TCampaignDialogs &dialogs)
    : TSession(settings, ask), rooms_(std::make_unique<TRooms>(*this)), Dialogs(dialogs),
      RecentCampaigns(rooms_->RecentCampaigns), Recipients(rooms_->Recipients), Sources(rooms_->Sources),
      Blacklists(rooms_->Blacklists), SqlImports(rooms_->SqlImports), Contents(rooms_->Contents),
      Spelling(rooms_->Spelling), Campaigns(rooms_->Campaigns), Watch(rooms_->Watch), Cheats(rooms_->Cheats),
      Internet(rooms_->Internet), Tracking(rooms_->Tracking), Collections(rooms_->Collections),
      RoutingSessions(rooms_->RoutingSessions), Sending(rooms_->Sending) {
  rooms_->Hearing.emplace(*this);
  Blacklists.Sources = &Sources;
  // Set here, since SqlImports is made after Blacklists and can't be given to its constructor.
  Blacklists.SqlLists = &SqlImports;
  Campaign.BeforeResultsGo = [this](const std::string &folder) {
    HearUnsubscribed(folder, {Folders.Blacklists, Folders.ApplicationData()});
  };
  AddFileSources(Sources, Ask);
  AddContactSources(Sources, Ask, {.WindowsContacts = GetSysFolder(ShellFolder::Home) + "Contacts/"});
  // RoutingSessions is the context, and it is destroyed before Collections: the connection is cut
  // before the room that the lambda calls is gone.
  QObject::connect(&Campaign, &TCampaign::Opened, &RoutingSessions, [this] { Collections.KeepRoutingIds(); });
  // then is called in either case, so whoever waits for it hears of an end. After an error it gets
  // an empty value, not what was read up to there.
  RoutingSessions.FindRefused = [this](const std::string &id, TRoutingSessions::TOnRefused then) {
    return Collections.CollectSession(
        id, {.OnEnd = [then = std::move(then)](TBouncesResults &results) {
          if (!results.Error.empty()) return then({});
          then(TRoutingSessions::TRefused{std::move(results.Missing), std::move(results.Undelivered)});
        }});
  };
  QObject::connect(&RoutingSessions, &TRoutingSessions::PeopleMissing, &Blacklists, [this] { Blacklists.ShowFates(); });
  TUnsavedWork &unsaved = Campaigns.Unsaved();
  // A changed file of recipients is kept at once. Changes of the contents may follow each other
  // quickly and are kept only soon.
  QObject::connect(&Recipients, &TRecipients::DestFileChanged, &unsaved, &TUnsavedWork::Keep);
  QObject::connect(&Contents, &TConditionalContents::Changed, &unsaved, &TUnsavedWork::KeepSoon);
}

// Defined here, because the unique_ptr needs the complete TRooms to delete it.
TWorkspace::~TWorkspace() = default;

// Lets the caller go on after a step that failed: the error is shown and ends here. Exceptions
// that aren't an ETovarelle pass through.
void TWorkspace::Try(const std::function<void()> &work) {
  try {
    work();
  } catch (const ETovarelle &error) {
    Ask.Tell(error.what(), Picture::Error);
  }
}

// Goes round until the folder can be used or the person gives up. Campaigns and blacklists are
// recognised by their address, so the member of Folders itself has to be passed: a copy would miss
// their special cases. After true, folder may hold another path than before; after false, the
// program has no folder to work with.
bool TWorkspace::CheckFolder(std::string &folder, const char *label) {
  while (!DirectoryAccessCorrect(folder)) {
    // An assignment, not a comparison: it notes for the folders that follow that looking is
    // enough, and returns true.
    if (&folder == &Folders.Campaigns && MayLookAtCampaigns(Ask, folder)) return mayOnlyLook_ = true;
    if (mayOnlyLook_ && MayLookInto(folder)) return true;
    // Whom colleagues block in common lists later, nobody hears of who has lists of his own.
    const bool areListsReadOnly = &folder == &Folders.Blacklists && !GetFiles(folder, "*.db?").empty();
    if (areListsReadOnly || IsDiskAway(folder)) {
      const TAct act = AskAct(Ask, {.text = areListsReadOnly ? LocFormat("qsListsReadOnly", folder)
                                                             : LocFormat("qsFolderDiskAway", Loc(label), folder),
                                    .acts = {"qsRetry", "qsChooseFolder"},
                                    .leave = "qsQuit"});
      if (!act) return false; // the folders are as they were at the next start
      if (act == "qsRetry") continue;
    }
    const std::string chosen =
        Dialogs.SelectFolder(LocFormat("qsSelectFolderTitle", Loc(label)), Loc("qsFolderNotFoundPleaseSelect"), folder);
    if (chosen.empty()) {
      Dialogs.CopyToClipboard(folder);
      Ask.Ask({.text = LocFormat("qsInfoUserCloseAppFolderMissing", Loc(label), folder),
               .caption = Loc("qsDialogCaptionAttention"),
               .picture = Picture::Stopped});
      return false;
    }
    // The choice goes through the loop's test like the first path. It gets its slash because file
    // names are simply put behind it everywhere.
    folder = AddEndSlash(chosen);
    ForgetDiskOf(folder);
  }
  return true;
}

bool TWorkspace::CheckWorkFolders() {
  mayOnlyLook_ = false;
  std::string applicationData = Folders.ApplicationData();
  if (!CheckFolder(applicationData, "qsOfApplicationData")) return false;
  // Folders is built anew from the settings, so the chosen path has to be written there first.
  if (applicationData != Folders.ApplicationData()) {
    Settings.Write("\\Paths", "AppData", applicationData);
    Folders = TFolders(Settings);
  }
  Try([&] { ReadOptionsAffichage(); });
  if (!Settings.KeptFile().empty()) Ask.Tell(LocFormat("qsSettingsDamaged", Settings.KeptFile()));

  struct TWorkFolder {
    // A pointer to the member, so that CheckFolder gets the member itself and can recognise it by
    // its address.
    std::string TFolders::*folder;
    const char *label;
  };
  // They were on a share, and lie in an ordinary folder of the same name now.
  if (IsDiskAway(Folders.Campaigns) && HasLatestRecord(Folders.Campaigns, Folders.ApplicationData()))
    ForgetDiskOf(Folders.Campaigns);
  const TFolders defaults = TFolders::Defaults();
  // Kept to see after the loop whether the person has chosen another folder.
  const std::string campaigns = Folders.Campaigns;
  // Campaigns has to stay first: whether somebody may only look is decided there and then holds
  // for the others.
  for (const auto &[folder, label] : {TWorkFolder{&TFolders::Campaigns, "qsOfCampaigns"},
                                      {&TFolders::Archives, "qsOfArchives"},
                                      {&TFolders::Blacklists, "qsOfBlacklists"},
                                      {&TFolders::Crm, "qsOfCRM"},
                                      {&TFolders::Sub, "qsOfSUB"}}) {
    // Only the usual places are made: another may be on a disk that isn't there just now.
    if (Folders.*folder == defaults.*folder) MakeFolder(defaults.*folder);
    if (!CheckFolder(Folders.*folder, label)) return false;
  }
  // The last campaign moves along with its folder: "C:/A/Spring/" becomes "D:/B/Spring/" when
  // "D:/B/" was chosen.
  if (Folders.Campaigns != campaigns && !Program.LastCampaign.empty())
    Program.LastCampaign = Folders.Campaigns + LastFolder(Program.LastCampaign) + "/";

  const std::string &data = Folders.ApplicationData();
  Try([&] { Folders.MemAllFolders(Settings); });
  Try([&] { Contents.LoadReferences(); });
  Try([&] { Signatures.LoadSignatures(data); });
  if (!UploadSites.Load(data)) Ask.Tell(LocFormat("qsUploadSitesDamaged", data + TUploadSites::FileName + ".damaged"));
  if (!WebCopies.Load(data)) Ask.Tell(LocFormat("qsWebCopiesDamaged", data + TWebCopies::FileName + ".damaged"));
  Try([&] { RecentCampaigns.MruCampaignsLoad(data); });
  Try([&] { CampaignIds.GenCIDDatabase(data, Folders.Campaigns); });
  return true;
}

void TWorkspace::CopyDataFiles() {
  // With replace the program's file overwrites the one there; without it only a missing file is
  // brought. Folders within the assets are dropped: "Loc/lngrules.dat" lands as "lngrules.dat".
  const auto copy = [&](const std::string &asset, bool replace) {
    const std::string source = AssetsFolder() + asset, target = Folders.ApplicationData() + FileNameOf(asset);
    if (FileExists(source) && (replace || !FileExists(target))) Try([&] { CopyFile(source, target); });
  };
  copy("logo.gif", true);
  const std::string &sounds = Program.Folders[static_cast<size_t>(DefaultFolder::Sounds)];
  // A single file in the folder is enough to leave it alone, so a person's own choice of sounds
  // isn't mixed with these.
  if (DirectoryExists(sounds) && GetFiles(sounds, "*.*").empty())
    for (const std::string &file : GetFiles(AssetsFolder() + "Sounds/", "*.*"))
      Try([&] { CopyFile(file, sounds + FileNameOf(file)); });
  // Stays false when the file can't be read, and the program's own then replaces it.
  bool isOfService = false;
  Try([&] { isOfService = HasCausesOfService(Folders.ApplicationData()); });
  copy("BouncesDef.dat", !isOfService); // each version knows more
  for (const char *asset : {"ModerationRejectCauses.dat", "Loc/lngrules.dat"}) copy(asset, false);
  Spelling.PrepareDictionnaries();
  Try([&] { InitUserCharsetsCodePages(Folders.ApplicationData() + "UserCP.dat"); });
}

void TWorkspace::CopyExampleCampaign() {
  const std::string source = AssetsFolder() + "Demo/" + InterfaceLanguage() + "/";
  const std::string target = Folders.Campaigns + Loc("qsDemoCampaign");
  // Once it is noted as copied, an example that the person has deleted doesn't come back.
  if (_readAlreadyCopiedDemo(Settings) || DirectoryExists(target) || !DirectoryExists(source)) return;
  if (!DirectoryAccessCorrect(Folders.Campaigns)) return; // somebody who may only look there knows it
  Try([&] {
    CopyTree(source, target);
    Contents.AddExamples(AddEndSlash(target));
    KnowCampaign(AddEndSlash(target), Folders.ApplicationData());
    // Noted last: when one of the steps above throws, the copy doesn't count as done.
    _WriteAlreadyCopiedDemo(Settings, true);
  });
}

std::string TWorkspace::CaptionTitle() const {
  return Campaign.IsOpen() ? LocFormat("qsWindowTitle", ProductTitle(), Campaign.Name()) : ProductTitle();
}
