// The lists of people who aren't written to, as the page "Lists" shows them and everybody else asks for them: the
// blacklists, one of which is open, the bounces and the complaints. It needs no window.
//
//   const TRowlistsAnswer lists = workspace.Blacklists.CreateRowlists(true);
#pragma once
#include "base/FileStamp.h"
#include "deliverability/BlacklistPool.h"
#include "deliverability/EditedList.h"
#include "deliverability/ShownRows.h"
#include "deliverability/lists/ListEntries.h"
#include "deliverability/lists/ListTexts.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/RowRefusals.h"
#include "deliverability/lists/Rowlists.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "exchange/sheets/ListSources.h"
#include "recipients/Recipients.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include <QObject>
#include <QTimer>

/// Lists that are filled from databases; the room of the exchanges fills this in.
class TSqlLists {
public:
  virtual ~TSqlLists() = default;
  /// The files that are renewed by themselves, and from where.
  struct TRenewed {
    std::string Name, Connection;
  };
  virtual std::vector<TRenewed> AutoUpdateLists() const = 0;
  /// From where a file is renewed; none when it isn't.
  virtual std::optional<TAutoUpdateListInfos> AutoUpdateOf(const std::string &path) const = 0;
  /// Renews one and gives the number of its entries, -1 when that failed. With an `ask` that may be used there it can run
  /// on any thread.
  virtual int SqlImportUpdate(const std::string &path, TAsk &ask) = 0;
  /// Renews these, for who has nobody to ask: a list that can't be renewed now stays as it is. It needs nothing of the
  /// program, and runs on any thread.
  virtual std::function<void()> Renewal(const std::vector<std::string> &paths) const = 0;
  /// From now on the list is renewed so; not any more when `infos` names no list.
  virtual void SetAutoUpdate(const std::string &path, const TAutoUpdateListInfos &infos) = 0;
};

/// What an imported file says, and the fields in which nothing could be read.
struct TReadEntries {
  std::vector<std::string> Entries, Unread;
};
/// The addresses in this column of a list that came in, or its domains.
TReadEntries EntriesOf(const TDataList &list, int column, ListKind kind);
/// Where they stand. A file may name the clerk beside each customer: when several columns have addresses, and none is called
/// so, the person is asked; none when he gives up. `why` comes before the question, which is asked in any case then.
std::optional<int> AskEntryColumn(const TDataList &list, ListKind kind, TAsk &ask, const std::string &why = "");
/// "*@x.example" among addresses blocks everybody there, and "@x.example" may be an address that has lost its first half: the
/// person is asked about those that `list` doesn't hold yet. Gives what is left out; none when he gives up.
std::optional<std::vector<std::string>> LeaveOutDomains(std::vector<std::string> &entries, const TDataList &list,
                                                        const TEachAddress &recipients, TAsk &ask);
/// The list is renewed by this column of the request alone.
void RenewByColumn(TAutoUpdateListInfos &infos, int column);

class TBlacklists : public QObject, public TRowlistSource {
  Q_OBJECT
public:
  TBlacklists(TSession &session, TRecipients &recipients);

  /// A list with what is shown of it.
  struct TList {
    explicit TList(const char *name, TBounceCauses *causes = nullptr) : Name(name), Shown(Edited, causes) {}
    const std::string Name; // in the keys of texts: "Blacklist", "Bounces", "Abuses"
    TEditedList Edited;
    TShownRows Shown;
    std::vector<std::string> Expected = {}; // entries that aren't saved yet
  };
  TBlacklistPool Pool;
  TBounceCauses Causes;
  TList Blacklist{"Blacklist"}, Bounces{"Bounces", &Causes}, Abuses{"Abuses"};
  TListTexts Texts;
  TSqlLists *SqlLists = nullptr;
  /// Where lists come in from; set by the workspace.
  const TListSources *Sources = nullptr;

  /// Reads what the page shows and the causes, once for each folder of blacklists. To be called before anything else.
  void Load();
  /// Shows another blacklist, or none. The person is asked about changes of the present one.
  void OpenBlacklist(const std::string &path);
  /// Its changes are lost.
  void CloseBlacklist();
  /// Reads the list anew from its file, and the changes are lost. A failure is told.
  void Reload(TList &list);
  /// The same when the person agrees.
  void AskToReload(TList &list);
  void ReloadBouncesDef();
  /// One entry a line, or each address of a line; the last one is returned.
  TRow Paste(TList &list, const TRow &before, const std::string &text);
  /// After rows were changed.
  void Refresh(TList &list);
  /// Some rows are ticked and another one is chosen: "qsDeleteMarked" or "qsDeleteChosen".
  TAct AskWhichToDelete(int marked);
  /// Asks when these are more than people see at once: one key may do it.
  bool MayDelete(int entries);

  // Changes that no file has yet
  enum class Question { None, SaveOrAbandon };
  enum class Outcome { NothingToDo, Saved, Abandoned, Kept, Failed };
  /// Kept also when the person closed the question; Failed when the file could not be written.
  Outcome DirtyWork(TList &list, Question question);
  /// All three lists.
  bool IsDirty() const;
  /// False when one has changes left.
  bool DirtyWorkAll(Question question);
  /// To be called twice a second: reads lists that other programs have changed.
  void CheckFiles();

  // Text files
  enum class ImportMode { Replace = 0, Complete = 1, Cancel = 2 };
  ImportMode AddOrReplaceBLOrNPAI(TList &list);
  /// Asks what to do with the entries that are there, and what the source has to know. -1 when nothing was imported.
  int ImportFrom(TList &list, RecipientSource source);
  /// Whether the list is renewed from a database.
  bool IsRenewed(const TList &list) const { return SqlLists && SqlLists->AutoUpdateOf(list.Edited.Path()); }
  /// Renews it now.
  void SqlUpdateNow(TList &list);
  /// Asks; then the list stays as it is from now on.
  void SqlUpdateDelete(const TList &list);
  /// Asks where to. What is shown, or of it only what is marked.
  void ExportFile(TList &list, bool markedOnly);

  // Who may be written to
  /// The paths of those that the campaign minds and that come from databases.
  std::vector<std::string> RenewedInUse() const;
  TRowlistsAnswer CreateRowlists(bool forSend) override;
  /// At the time of a planned send, when nobody may be there to be asked: who of the campaign seems to have said no at another
  /// address waits for a person. Returns who has another one, whatever he said. Throws ETovarelle.
  std::vector<TAlikePerson> MeetPlanned();
  /// Whose own row in such a list says that they want no newsletter, without those whom the person writes to all the same.
  TRowRefusals NewRowRefusals(const TDataList &list, const TRowlists &lists);
  /// Whoever says no to one of the people who share campaigns gets nothing from the others: looks whether there are others,
  /// and uses the lists of them all. False while the person leaves it open.
  bool ShareWithColleagues();
  /// After results came, and at the latest before the next send: see OpenQuestions.h.
  bool SettleDoubts(const std::vector<TRecipients::TMoved> &moved = {});
  /// These people have had the addresses with these keys. Who was blocked there gets nothing until the person has said whether he
  /// may; he is asked at once.
  void AskAboutMoved(const std::vector<TRecipients::TMoved> &people);
  /// The account includes the routing platform, which knows of bounces and complaints.
  bool HasPlatform() const { return session_.Account.CanRout || !session_.Account.RoutServers.empty(); }
  /// People whom the open campaign has reached, and of whom a list tells something about it.
  struct TPeopleOfCampaign {
    int All = 0, ByPlatform = 0;
  };
  /// The platform names the campaign, and so does a mail that quotes its message. One that quotes nothing counts when it came
  /// back soon after the sending.
  TPeopleOfCampaign GetCampaignNPAICount() const { return FindOfCampaign(Bounces, true).Count(); }
  TPeopleOfCampaign GetCampaignAbusesCount() const { return FindOfCampaign(Abuses, false).Count(); }
  /// The recipients say the same. Whoever is off the bounces hasn't got the message, and may have it.
  void ShowFates() { ShowFates(Entries::Ignored); }

  /// Somebody reports complaints here at all: without that, none doesn't mean none.
  bool HearsOfComplaints() const;

signals:
  /// Other rows are shown, or another list.
  void Changed();

private:
  std::vector<TList *> Lists() { return {&Blacklist, &Bounces, &Abuses}; }
  void OpenFirst();
  bool OpenList(TList &list, const std::string &path);
  void DeleteReplaced(TList &list) const;
  TEachAddress KnownPeople() const;
  void ReadChangedFiles();
  void RemoveExpired();
  void ReadLists(int64_t bytes, const std::function<void()> &read);
  TRowlistsAnswer ReadAllRowlists();
  std::string UpdateSQLBlacklists();
  std::string SettleBeforeSend(std::vector<TAlikePerson> &alike);
  bool AskOpenQuestions(const std::vector<TRecipients::TMoved> &moved, const TMovedPeople &met);
  std::vector<std::string> BlockByRemarks(const TRowRefusals &remarks);
  bool BlockRowRefusals(const TRowlists &lists);
  void Block(const std::vector<std::string> &people);
  std::vector<std::string> ListsWatchedForLosses() const;
  void NoteLists();
  void LeaveOutUnsaved(const std::string &path, std::vector<std::string> &lost) const;
  void PutBack(const std::string &path, const std::vector<std::string> &lost) const;
  void BringBack(const std::string &path, std::vector<std::string> lost);
  void NoteEntered(TList &list);
  void ForgetExpected(TList &list);
  bool SettleLosses();
  bool MayBlockDomainsOf(std::vector<std::string> people);
  void KeepMoved(const std::vector<TRecipients::TMoved> &people);
  void KeepWordsBeside(const std::vector<TWordsBeside> &people);
  TMovedPeople MeetPeople(std::vector<TAlikePerson> &alike);
  void Tell(const std::string &text, int picture);
  struct TFound { // keys
    std::set<std::string, std::less<>> All, ByPlatform,
        Former; // the message did come back, and they are off the list since
    TPeopleOfCampaign Count() const { return {static_cast<int>(All.size()), static_cast<int>(ByPlatform.size())}; }
  };
  /// What people enter themselves says nothing of a campaign, but that its address is wrong.
  enum class Entries { Ignored, Counted };
  TFound FindOfCampaign(const TList &list, bool byDate, Entries entered = Entries::Ignored) const;
  void ShowFates(Entries entered);
  std::string LineForExport(const TList &list, const TRow &row) const;

  TSession &session_;
  TRecipients &recipients_;
  struct {
    std::weak_ptr<const TRowlists> Lists;
    std::string Error, Missing;
  } rowlists_;                               // the latest answer, as long as somebody holds it
  std::shared_ptr<const TRowlists> marking_; // while recipients are marked
  TRowRefusals writtenToNow_;                // a notice must reach them, and the next newsletter asks again
  std::string textFile_;                     // the last one read or written
  bool isLoaded_ = false, awaitsLists_ = false, isAsking_ = false;
  QTimer watch_;
  std::vector<TFileStamp> noted_; // of the lists whose entries the person's own data know
  TJobHandle noting_;
};
