// Who must not be written to, as it is known while a run lasts: somebody says no at any moment. A thread reads the lists again
// and again, so that no message waits for a disk, a database or the online service; unless they are old, since the disk
// stood still or the machine slept.
//
//   TListsOfRun lists(plan.ReadLists, plan.ListsInterval);   // reads them
//   if (const auto now = lists.Now(); now && now->IsInBlackList(address)) ...
#pragma once
#include "deliverability/lists/Rowlists.h"
#include <chrono>
#include <functional>
#include <memory>

class TListsOfRun {
public:
  /// Null when they can't be read: then those from before hold. It owns all that it uses, since a reading that takes long
  /// may go on when nobody wants it any more.
  using TRead = std::function<std::shared_ptr<const TRowlists>()>;
  TListsOfRun(TRead read, std::chrono::milliseconds interval);
  ~TListsOfRun();

  /// Null when they could never be read.
  std::shared_ptr<const TRowlists> Now();
  /// After a pause: waits for those of now.
  void ReadAgain();

private:
  struct TReading;
  void Begin();
  void Take();
  void Wait();

  const TRead read_;
  const std::chrono::milliseconds interval_;
  std::chrono::nanoseconds begun_{}, known_{}; // the latest reading, and the latest that has ended
  std::shared_ptr<TReading> reading_;          // none while nobody reads
  std::shared_ptr<const TRowlists> lists_;
};
