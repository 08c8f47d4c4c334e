// The sessions of the routing platform in the service's database. A session is one run of a campaign, known by its
// routing id: "1-", and a number that grows. Each change of its stage is one step that either happens or doesn't, so
// nothing is delivered that was taken back, and nothing is taken back that has begun to leave.
#pragma once
#include "service/Life.h"
#include "shared/Database.h"
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Numbers of the database.
enum class SessionStage : int64_t {
  Announced = 0, // the program has its id
  Uploaded = 1,  // nothing leaves before the program has confirmed it
  Confirmed = 2, // waits for its time
  Sending = 3,
  Done = 4,
  Stopped = 5, // before anything has left
  Refused = 6, // nobody will ever get it, whatever still arrives
  Asking = 7,  // its owner says whether it leaves: since a restore it may have left, or its time has passed long ago
  Broken = 8   // has ended, and nobody knows who got it
};

struct TSessionRow {
  int64_t Number = 0;
  std::string Id, AuthId; // AuthId can't be guessed: who has it may cancel the session
  SessionStage Stage = SessionStage::Announced;
  bool IsTest = false;
  int64_t Created = 0, Start = 0; // seconds since 1970
  int64_t Recipients = 0, Delivered = 0,
          Bounced = 0;       // Delivered below 0: it went on after the backup, see HasForgotten
  std::string Problem = {};  // why it doesn't leave, or go on
  bool IsLate = false;       // nobody has got it: it is asked about for its time alone
  bool IsHeld = false;       // since a restore its program hasn't told who said no, see Life.h
  std::string Address = {};  // where recipients reached the service when the message was made
  bool AwaitsOthers = false; // it is of a former life or was planned, and nobody has released it since
  int64_t Since = 0;         // it is in its stage
  int64_t Chosen = 0;        // Start by the clock of its program, which people are shown; 0 when nobody chose it

  int64_t HeldUp = 0; // people whom Problem is about; 0 when nobody has counted them

  int64_t ShownStart() const { return Chosen ? Chosen : Start; }
  /// It has ended in a former life: more people may have been refused than anybody here knows.
  bool HasForgotten() const { return Delivered < 0; }
  /// Somebody may have said no, and only a program knows it.
  bool Waits(const TLife &life) const { return IsHeld || life.Holds || (AwaitsOthers && !life.Awaited.empty()); }
};

/// Whom a session hasn't surely reached so far, but for bounces.
struct TMissedPeople {
  std::vector<std::string> Doubtful; // nobody knows whether they got the message
  std::vector<std::string> LeftOut;  // they had said no, or the company had taken them out
};

class TSessionStore {
public:
  /// The folder of the store, whose tables are there.
  explicit TSessionStore(const std::string &folder);

  /// The id of a new session. `address`: where recipients reach the service, as the program is told with the id. An upload
  /// that takes long, or is tried again, still has it in its links.
  std::string Announce(std::string_view address);
  std::optional<TSessionRow> Find(std::string_view id);
  /// False when there is a message already, or won't be any.
  /// `chosen`: the same time as `start` by the program's clock; 0 when it doesn't say.
  bool Upload(std::string_view id, int64_t recipients, bool isTest, int64_t start, int64_t chosen = 0);
  bool Confirm(std::string_view id) { return Change(id, SessionStage::Uploaded, SessionStage::Confirmed); }
  /// Whatever comes of an upload: nobody gets it. False when it was confirmed. An id that isn't known belongs to a former life
  /// of the service: nobody can say who has got it.
  bool Refuse(std::string_view id);
  bool Stop(std::string_view id) { return Change(id, SessionStage::Confirmed, SessionStage::Stopped); }

  /// How a session has ended, as its program knows: a restored service may think that it is still to come.
  enum class Ended { Delivered, Stopped, Lost }; // lost: nobody knows who has got it
  bool TakeEnd(std::string_view id, Ended how);
  TLife Life();
  /// Its time has passed long ago, and nobody has got it. False when it has begun or was stopped.
  bool AskAsLate(std::string_view id, int64_t now);
  /// `people`: how many it holds up; 0 when nobody has counted them.
  void SetProblem(std::string_view id, std::string_view problem, int64_t people = 0);

  // After a restore
  /// See Clock.h.
  void CompareClock(int64_t theirs, std::string_view machine = {});
  int64_t AloneSince();
  // Its answer; false when it had one
  /// Whoever isn't known to have it gets it now, or at its time, also when some programs never come back.
  bool Release(std::string_view id, int64_t now);
  /// Nobody does any more. `missed`: none when nobody knows who has it.
  bool GiveUp(std::string_view id, const std::optional<TMissedPeople> &missed);
  /// That wait for an answer since before then.
  std::vector<std::string> Unanswered(int64_t since);
  /// All that aren't over, but for those that were only announced.
  std::vector<TSessionRow> Open();

  /// Uploads that nobody has confirmed since then.
  std::vector<std::string> Forgotten(int64_t since);

  // For the delivery
  /// What is to be sent now, in the order of the sessions.
  std::optional<TSessionRow> TakeNext(int64_t now, int64_t behind);
  void SetCounts(std::string_view id, int64_t delivered, int64_t bounced);
  void AddBounce(std::string_view id, std::string_view address, std::string_view cause);
  void AddMissed(std::string_view id, const TMissedPeople &people);
  TMissedPeople Missed(std::string_view id);
  /// To be called now and then while HasSaidNo is: clicks on pages of the senders themselves are judged.
  void TakeUnsubscriptions();
  /// Whether this person has unsubscribed or complained. `recipient`: as hits name people.
  bool HasSaidNo(std::string_view recipient, std::string_view address, int64_t since);
  /// Before the first message leaves. False when the session was stopped: then none may.
  bool Begin(std::string_view id) { return Change(id, SessionStage::Confirmed, SessionStage::Sending); }
  /// Also of a session of which nothing could leave.
  void End(std::string_view id) {
    if (!Change(id, SessionStage::Sending, SessionStage::Done)) Change(id, SessionStage::Confirmed, SessionStage::Done);
  }
  /// Its message is lost.
  void Break(std::string_view id) {
    if (!Change(id, SessionStage::Sending, SessionStage::Broken))
      Change(id, SessionStage::Confirmed, SessionStage::Broken);
  }

private:
  bool Change(std::string_view id, SessionStage from, SessionStage to);
  void Add(std::string_view id, const TMissedPeople &people);
  std::mutex mutex_;
  TDatabase database_;
};
