// Keeps what isn't saved of the open campaign beside (campaign/UnsavedCopy.h), and offers it when a program has ended without
// asking. An import and what a save couldn't write are there at once, anything else well within a minute; while nobody changes
// anything, nothing is written.
// Saving, "Don't save" and every other orderly way out of a campaign drop the copy, unless its disk or share is away.
// The files that lie beside the text are kept from the moment that the campaign is open (campaign/KeptFiles.h).
#pragma once
#include "campaign/KeptFiles.h"
#include "campaign/UnsavedCopy.h"
#include "jobs/Jobs.h"
#include <QObject>
#include <QTimer>
#include <memory>

class TWorkspace;

class TUnsavedWork : public QObject, private TTableListener {
  Q_OBJECT
public:
  explicit TUnsavedWork(TWorkspace &workspace);
  ~TUnsavedWork() override;

  /// In a moment.
  void KeepSoon();
  /// At once, on a worker: for who has put a whole list there.
  void Keep();
  /// The program is asked to end, and perhaps nobody answers its questions: what was typed just now, too.
  void KeepAtEnd();
  bool IsWriting() const { return isWriting_; }
  /// The campaign is left with its changes: the next time that it is opened they are offered. False, with a word about why, when
  /// they can't be kept.
  bool LeaveForLater();
  /// Takes what has come into the folder since: on a worker.
  void KeepFiles();
  /// Those of the open campaign.
  const TKeptFiles &Files() const { return *files_; }
  /// The person doesn't want it.
  void Drop();
  /// The same before another campaign opens, or the program ends. Whoever then stays with this one has it kept anew.
  void GiveUp();
  /// The campaign was deleted here, with all that earlier runs have left of it.
  void DropLeft(const std::string &folder);

  /// The open campaign was opened just now: asks whether unsaved work of an earlier run comes back, as unsaved as it was.
  void Offer();
  /// The same for campaigns that have been deleted since: their copy can become a new one.
  void OfferOfDeleted();
  /// Where the campaign of this folder lies by now, when it has such work and was renamed; else empty.
  std::string RenamedSince(const std::string &folder) const;

signals:
  /// Windows that keep words of their own put them where they belong now.
  void Ending();

private:
  void ColumnsChanged(const std::vector<int> &) override { KeepSoon(); }
  void RowsChanged() override { KeepSoon(); }
  void RowChanged(const TRow &) override { KeepSoon(); }
  bool MayKeep() const;
  void Restore(const std::shared_ptr<TUnsavedCopy> &left, const std::string &savedText);
  bool MakeCampaignOf(const TUnsavedCopy &left);

  TWorkspace &w_;
  QTimer timer_;
  std::shared_ptr<TUnsavedCopy> copy_; // none while there is nothing to keep
  std::shared_ptr<TKeptFiles> files_;
  TJobHandle job_, keeping_;
  bool isWriting_ = false, isWanted_ = false; // the latter: at once after that
  bool isKeeping_ = false, hasNewFiles_ = false;
  std::string problem_;
};
