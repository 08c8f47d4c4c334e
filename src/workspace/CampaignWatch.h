// One person writes at a time, and everybody sees the latest state. This object keeps to that for the open campaign, and
// nobody else does: colleagues on the share, another window, the start's own archiving and the file manager may change,
// move or delete it at any moment.
//
// Look() is called twice a second while nothing else goes on, and by everybody who is about to rely on the files: a save,
// the start of a send, a planned time, the end of a send.
//
//   nobody here has changed anything     what others have saved is shown, without a question
//   a part of what others have saved     the rest is waited for (campaign/LateFiles.h)
//   the first change                     takes the pen (campaign/Pen.h). When somebody else has it the person goes on in
//                                        another campaign, leaves it, or takes the pen over
//   somebody takes over this one's pen   what was written here becomes a campaign of its own
//   changes here, and other files        somebody wrote there without the pen: asked about once, before it is written over
//
// Nobody makes the folder of a campaign anew: when it is gone the person decides where to go on. While its disk or share
// is missing nobody has to decide anything: the window says so, and all goes on when it is back.
#pragma once
#include "campaign/FolderState.h"
#include "campaign/Pen.h"
#include "campaign/SeenFiles.h"
#include "jobs/Jobs.h"
#include "sending/ReachedTwice.h"
#include <QObject>
#include <QTimer>
#include <functional>
#include <memory>
#include <optional>

class TAsk;
class TWorkspace;

class TCampaignWatch : public QObject {
  Q_OBJECT
public:
  explicit TCampaignWatch(TWorkspace &workspace);

  /// Looks by itself from now on, whenever no long work runs and `isFree` agrees: no dialog may open above another.
  void Start(std::function<bool()> isFree);

  enum class Found {
    Nothing,  // or nothing that concerns who asks: the campaign is as it was
    Taken,    // the campaign has what others wrote
    Asked,    // the person has decided something: another version, or another campaign, may be open now
    Undecided // the person hasn't, or the files can't be read: nothing may be written there, nor sent
  };
  /// Also asks again about what the person has put off, and says when the disk or share is missing. Who is about to
  /// write needs the pen, whether anything was changed or not. Who has just merged results here sees them in any case.
  enum class Purpose { Read, Write, Results };
  Found Look(Purpose purpose = Purpose::Read);
  /// False, with a word about it, while the disk or share hangs: so would whoever reads or writes there.
  bool IsAnswering() const;
  /// Undecided since the files couldn't be read, not by the person's choice.
  bool HasFailed() const { return hasFailed_; }
  /// Before somebody takes the campaign away: who else has changes there that aren't saved; empty when nobody has.
  std::string OthersChanges(const std::string &campaignFolder) const;
  /// The pen goes on to others in a moment.
  void Saved();
  /// A send has saved what it sends: from here to its end only facts come in. Others may write once messages leave.
  void SendBegins() { isSending_ = true; }
  /// What can't be done before the folder's disk or share is back is done then, unless another campaign is open by then.
  void WhenBack(std::function<void()> work) { whenBack_ = std::move(work); }

  /// Again, in another language say.
  void ShowNotice();

signals:
  /// Another program has merged results.
  void ResultsChanged();
  /// What everybody should know of the open campaign as long as it holds: who is changing it, or that it is away. Empty
  /// when there is nothing.
  void NoticeChanged(const QString &notice);

private:
  struct TNewer;

  bool IsWorking() const;
  bool HasChanges() const;
  void LookByItself();
  void LookAtPen();
  void LookAtRecord();
  void TakeRecord(int64_t size);
  void KeepAllRecords();
  void ShowWriter(TPen::THeld writer);
  FolderState LookAtFolder();
  void SetAway(bool isAway);
  Found PutOffLate(TSeenFiles present);
  Found LookForChanges(Purpose purpose = Purpose::Read);
  std::unique_ptr<TNewer> Read(Purpose purpose = Purpose::Read);
  Found AskWhoWrites(const TPen::THolder &other);
  Found GiveWay(const TPen::THolder &other);
  Found Discard();
  Found KeepAsAnother();
  Found FolderIsGone();

  TWorkspace &w_;
  TPen pen_;
  TPen::THeld writer_;
  QTimer timer_;
  std::function<bool()> isFree_;
  bool isLooking_ = false, isSending_ = false, isAway_ = false, hasFailed_ = false;
  std::function<void()> whenBack_;
  int looksWithoutChange_ = 0, looksAtWriter_ = 0, looksAtRecord_ = 0, looksAtAllRecords_ = 0, looksAtHalf_ = 0;
  TJobHandle keeping_, measuring_;
  int64_t recorded_ = 0; // the size of the record
  TReachedTwice twice_;  // of the campaign that was open a moment ago
  bool isTwiceNew_ = false;
  std::optional<TSeenFiles> written_;               // since the last look: whoever writes there may not be done
  std::optional<TSeenFiles> putOff_;                // the person hasn't decided about this state
  bool isLatePutOff_ = false;                       // until the rest of it is there
  bool isGonePutOff_ = false, isPenPutOff_ = false; // nor about these
};

/// A synchronizing tool may bring one file after the other. False when the person leaves the campaign until all are there.
bool AreFilesThere(TAsk &ask, const std::string &campaignFolder);

/// What another program has sent meanwhile is shown with the rest.
void TakeOverSending(TWorkspace &workspace);
