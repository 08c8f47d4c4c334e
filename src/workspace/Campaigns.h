// The commands on campaigns as documents: new, open, save, save as, copy, delete. Each says itself what went wrong,
// and then leaves the open campaign and every stored one as they were.
#pragma once
#include "campaign/CampaignDocument.h"
#include <QDeadlineTimer>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class TProgress;
class TRowView;
class TUnsavedWork;
class TWorkspace;
struct TNameRequest;
struct TPlannedSend;

class TCampaigns {
public:
  explicit TCampaigns(TWorkspace &workspace);
  ~TCampaigns();

  /// Offers to save the open campaign before another takes its place. False: everything stays.
  bool DirtyWork();

  /// Without a folder it asks for a name. With `mustName` there will be a campaign, whatever is answered.
  bool NewCampaign(std::string folder = "", bool mustName = false);
  /// The people of a campaign that is copied: a copy for others never holds them, not even for a moment.
  enum class CopiedPeople { All, Nobody };
  /// The command of the menu: asks whether the new campaign begins empty or as a copy.
  bool NewCampaignCommand(CopiedPeople people = CopiedPeople::All);
  bool SaveCampaign();
  /// What is open here becomes a campaign of its own, since the stored one is another by now, or gone. Who was reached
  /// stays so: nobody gets it twice.
  bool SaveOwnVersion();
  /// The folder of the open campaign is there now. Changes that weren't saved stay.
  void FollowTo(const std::string &folder);
  /// The campaigns lie elsewhere now. The open one may have moved with them, or it stays where it is.
  void FollowFolder();
  /// The folder of the open campaign is gone, and nobody needs what is open here.
  void LeaveGone();
  /// A copy that was never sent, under a new name; it is the open campaign then.
  bool SaveCampaignAs();
  /// Without a path it lets the person choose. An archive comes back as a folder first.
  bool LoadCampaign(std::string folder = "");
  /// A folder that somebody has put among the campaigns: a person says whose it is before anything of it is used. False without an
  /// answer. Throws ETovarelle.
  bool MayRead(const std::string &folder) const;
  /// Puts the campaign of the folder in the place of the open one, whose changes are lost. False when it can't be read.
  bool Open(const std::string &folder, bool isNew = false);
  /// A new campaign with the message and the recipients of another, or with the given list.
  bool CreateNewCampaignFromAnotherOne(const std::string &source, const TDataList *list = nullptr,
                                       CopiedPeople people = CopiedPeople::All);
  /// The same with unsaved changes of a campaign that is gone. Who was reached stays so.
  bool CreateFromUnsaved(const std::string &copy);
  /// A new campaign for the marked people: an empty one, or with the message of the open one.
  bool CreateFromMark(const TRowView &view);
  /// Asks first. True when the program goes on with the same campaign as before.
  bool DestroyCampaign(const std::string &folder);

  /// None is open any more, and nobody is asked to save it: its folder is gone.
  void ForgetOpen();
  /// Asks what to open instead of a campaign that went.
  void OpenNext(const std::string &caption, const std::string &text);

  /// Offers another charset when the message's lacks a letter of the campaign, which may have been chosen before the
  /// text came. False when the person keeps it.
  bool FitCharset();

  /// Web analytics that are on need their three values. Else tells so where they are, and gives false.
  bool GoogleAnalyticsParamsOK() const;

  /// Lets the person choose a campaign or begin one. `text`: why, with the question; without one the last campaign isn't there.
  void AskWhatToOpen(const char *text = nullptr);
  /// The program speaks another language since: so does the sample campaign, and the page where people unsubscribe from a first
  /// campaign. `formerOfPages`: what new campaigns had for that page.
  void FollowLanguage(int formerOfPages);
  /// Folders that may open then: nobody takes them away until it is done.
  std::vector<std::string> AboutToOpen(const std::vector<std::string> &parameters) const;
  /// The campaign that the command line names, else the last one.
  void OpenAtStart(const std::vector<std::string> &parameters);
  /// Sends that waited here when the program ended: asks whether they are still wanted. Opens dialogs.
  void RecallPlannedSends();
  /// Reads or writes the files of a campaign, behind a window with progress when its list is long: then on another thread.
  void RunLong(const std::string &caption, const std::string &campaignFolder,
               const std::function<void(TProgress *)> &work, bool canStop = false);
  /// What another start of the program handed over, line by line: campaigns, archives and old projects to open, or a campaign for
  /// a list ("-QM", "-QN").
  void HandOver(const std::vector<std::string> &lines);

  /// What a crash or a power cut would take.
  TUnsavedWork &Unsaved() { return *unsaved_; }

private:
  /// Campaigns, archives and old projects that the command line names, or a file manager. False when there is none among them.
  bool OpenGiven(const std::vector<std::string> &names, bool isStart);
  /// Of a campaign or a file in it, as this program names it: another may come to it through a link. Empty for a file of none.
  std::string FolderOfGiven(const std::string &name) const;
  bool LeaveWithoutDisk();
  bool Recall(const TPlannedSend &planned);
  void RecallAtItsTime(const TPlannedSend &planned);
  void AskAboutLostPlan(const TPlannedSend &planned);
  TCampaignDocument NewDocument() const;
  TCampaignDocument NewDocumentOfSameSender() const;
  std::string AskForFolder(TNameRequest request);
  enum class Reached { Forget, Keep };
  bool CreateFrom(const std::string &source, const TDataList *list, CopiedPeople people, Reached reached);
  bool MergeLeftResults(const TCampaignDocument &document, TProgress *progress, std::string &problem) const;
  bool IsGiven(const std::string &folder) const;
  struct TFirstLook;
  std::optional<TFirstLook> LookInto(const std::string &folder, bool isNew, bool mindsMissing = true);
  std::optional<bool> IsSentByUs(const std::string &folder, const TCampaignPreferences::TTracking &messages) const;
  bool SaveIntoFolder();
  void TellOutdated(const std::string &text);
  void NoteOpened(const TCampaignPreferences &preferences, const std::string &folder);
  bool SaveCopy(const TNameRequest &request, Reached reached = Reached::Forget);
  std::string PlaceOfFiles() const;
  /// Stores the document in a new folder, which `copyFiles` fills first, as a campaign that was never sent.
  bool MakeCopy(TCampaignDocument &document, const std::string &source, const std::string &folder,
                const std::function<void()> &copyFiles, Reached reached = Reached::Forget);

  TWorkspace &w_;
  const std::unique_ptr<TUnsavedWork> unsaved_;
  std::string handOverMode_, handedList_;
  bool isRecalling_ = false; // a planned send: the person is being asked
  std::string toldOutdated_; // and where
  QDeadlineTimer knowsOutdated_;
};
