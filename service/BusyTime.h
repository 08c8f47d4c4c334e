// Whether a session has missed its time. Whoever chose eight in the morning may not want it at night; but one that only waits
// for those before it leaves as soon as they are done, some hours late at most when somebody chose its time.
#pragma once
#include "service/SessionStore.h"
#include <algorithm>

class TBusyTime {
public:
  /// Somebody has just got a message.
  void Note(int64_t now) {
    if (now > until_ + MostLate) since_ = now;
    until_ = now;
  }
  /// Before a restart messages left from then until then.
  void GoOn(int64_t since, int64_t until) {
    since_ = since;
    until_ = until;
  }
  bool IsLate(const TSessionRow &session, int64_t now) const {
    const bool isPlanned = session.Chosen || session.Start > session.Created + AtOnce;
    const bool isBehindOthers = since_ <= session.Start + MostLate && now <= session.Start + MostBehind;
    return now > (isPlanned && !isBehindOthers ? session.Start : std::max(session.Start, until_)) + MostLate;
  }

private:
  static constexpr int64_t MostLate = 15 * 60;       // seconds, as for a send that waits in a program
  static constexpr int64_t MostBehind = 4 * 60 * 60; // others
  static constexpr int64_t AtOnce = 60;              // between announcing a session and its time: nobody chose it
  int64_t since_ = 0, until_ = 0;                    // without a rest as long as MostLate
};
