// Who notices that somebody else has changed, moved or deleted the open campaign? This object, and nobody else. A colleague
// on the share, another window, the start's own archiving and the file manager may do so at any moment.
//
// Look() is called twice a second while nothing else goes on, and by everybody who is about to rely on the files: a save,
// the start of a send, a planned time, the end of a send. What others have stored is compared with what was last seen
// here (TCampaign::Stored) and with what was done here since:
//
//   sent flags, sessions, results      taken over always
//   what this person hasn't changed    taken over, without a question
//   what both have changed otherwise   asked about once, by the names of people and parts
//
// Nobody makes the folder of a campaign anew: when it is gone the person decides where to go on. While its disk or share
// is missing nobody has to decide anything: the window says so, and all goes on when it is back.
#pragma once
#include "campaign/FolderState.h"
#include "campaign/SeenFiles.h"
#include <QObject>
#include <QTimer>
#include <functional>
#include <memory>
#include <optional>
#include <string>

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
  /// Also asks again about what the person has put off, and says when the disk or share is missing.
  Found Look();
  /// What can't be done before the folder's disk or share is back is done then, unless another campaign is open by then.
  void WhenBack(std::function<void()> work) { whenBack_ = std::move(work); }

signals:
  /// Another program has merged results.
  void ResultsChanged();
  /// What everybody should know of the open campaign as long as it holds; empty when there is nothing.
  void NoticeChanged(const QString &notice);

private:
  struct TOthers;
  enum class Version { KeepBoth, Take, Keep, Undecided };

  bool IsBusy() const;
  void LookByItself();
  FolderState LookAtFolder();
  void SetAway(bool isAway);
  Found LookForChanges();
  std::unique_ptr<TOthers> Read();
  Version AskAbout(const TOthers &others);
  void Take(TOthers &others, bool takesDisputed);
  void TakeMessage(const TOthers &others, unsigned parts);
  Found FolderIsGone();

  TWorkspace &w_;
  QTimer timer_;
  std::function<bool()> isFree_;
  bool isLooking_ = false;
  std::optional<TSeenFiles> written_; // since the last look: whoever writes there may not be done
  std::optional<TSeenFiles> putOff_;  // the person hasn't decided about this state
  bool isGonePutOff_ = false, isAway_ = false;
  std::function<void()> whenBack_;
};

/// What another program has sent meanwhile is shown with the rest.
void TakeOverSending(TWorkspace &workspace);
