// What others do to the open campaign, and what this program does about it. A colleague on the share, another window, the
// start's own archiving and the file manager may change, move or delete any of its files at any moment: nobody else looks
// for that.
//
// Look() is called twice a second while nothing else goes on, and by everybody who is about to rely on the files: a save,
// the start of a send, a planned time, the end of a send. It takes over by itself what no person has made (sessions, sent
// flags, results) and what meets no change of this person; it asks once about the rest.
#pragma once
#include "campaign/SeenFiles.h"
#include <QObject>
#include <QTimer>
#include <functional>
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
    Nothing, // or nothing that concerns who asks: the campaign is as it was
    Taken,   // the campaign has what others wrote
    Asked    // the person has decided something: another version, or another campaign, may be open now
  };
  Found Look();

signals:
  /// Somebody may have merged new results: whoever shows them compares their time.
  void Looked();

private:
  bool IsBusy() const;
  bool LookForOtherChanges();

  TWorkspace &w_;
  QTimer timer_;
  std::function<bool()> isFree_;
  std::optional<TSeenFiles> refused_; // what another program saved and the person doesn't want to read
};

/// What was changed, for people; the parts are those of TSeenFiles.
std::string NamesOfChanges(unsigned changes);
/// What another program has sent meanwhile is shown with the rest.
void TakeOverSending(TWorkspace &workspace);
