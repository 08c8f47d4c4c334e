// What people write in a campaign (message, list, settings, texts for some) one of them changes at a time: who has the pen.
// It is taken with the first change, on a worker, since nobody waits for a disk while typing; and kept until the change is
// saved or given up. A program that ends lets go of it; one that hangs, or sleeps over a weekend, has it taken over.
//
//   ".pen"        names who has it: a word drawn for this one time, the person, the computer. Its time is the disk's own, since
//                 clocks of computers differ
//   ".pen-WORD"   empty, and locked for as long as that program runs. Who writes into a file that he holds locked is refused
//                 by some network drives, so nothing ever stands in it. Who has begun to write, and hasn't got the pen,
//                 has one too
//
// A folder that knows no locks, or can't be written to, has no pen: saving finds out what others have written there.
#pragma once
#include "base/LockFile.h"
#include "jobs/Jobs.h"
#include "shared/Dates.h"
#include <memory>

class TPen {
public:
  struct THolder {
    std::string Name; // "Ann Miller (office-2)"
    TDateTime Since;
    bool operator==(const THolder &) const = default;
  };
  /// Who has the pen of the folder; none when nobody else would be disturbed.
  using THeld = std::optional<THolder>;

  explicit TPen(TJobs &jobs) : jobs_(jobs) {}
  ~TPen() { LetGo(); }

  /// Never waits. `then` gets who has it instead.
  void Take(const std::string &folder, std::function<void(const THeld &)> then);
  /// Never waits either: `then` gets who else has the pen of the folder, and whether it is ours.
  void LookAt(const std::string &folder, std::function<void(const THeld &other, bool isOurs)> then);
  /// For who is about to write, and has to know.
  THeld Take(const std::string &folder);
  /// Whoever had it finds out by IsOurs.
  void TakeOver(const std::string &folder);
  void LetGo();

  /// It was taken here, and not let go of since.
  bool WasTaken() const { return !word_.empty(); }
  /// Somebody else has it, and knows that there are changes here too.
  bool IsWaiting() const { return lock_ && word_.empty(); }
  /// Looks at the disk: nobody has taken it over.
  bool IsOurs() const;
  /// Another program, perhaps this person's own.
  THeld OtherHolder(const std::string &folder) const;
  /// Also who has changes on another computer that no lock reaches: a tool copies the folder, or his program was killed.
  THeld OtherWriter(const std::string &folder) const;

private:
  struct TTaken {
    THeld Holder;
    std::string Folder, Word;
    std::unique_ptr<TLockFile> Lock;
  };
  static TTaken Try(const std::string &folder, bool takesOver);
  void Keep(TTaken taken);

  TJobs &jobs_;
  TJobHandle taking_, looking_;
  std::string folder_, word_; // empty while it isn't ours
  std::unique_ptr<TLockFile> lock_;
};
