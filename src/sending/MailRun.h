// The sending itself, without a window: one recipient after the other gets a message of their own, or up to a hundred
// share one that is the same for everybody. It blocks, so it runs on a thread of its own; commands and questions may come
// from any other, and commands act between two messages.
//
// Who was reached is on the disk before their message has left (TSendRecord). Therefore nobody is written to twice,
// whenever the program or the machine dies.
//
// Servers put people off ("greylisting", rate limits). They are taken again at the end, LaterRounds times at most and
// LaterPause apart; who still isn't reached stays unsent.
//
// A provider that refuses the message, or takes no more, holds up nobody else: its people come behind the others. When
// people are refused in a row, or MostPutOff are put off, a few of other providers are tried, wherever they stand in the
// list. If none of them gets it the run ends; who was put off is taken once more before, after a pause.
//
// A server that goes away during a run may come back within Patience.
//
// The same campaign may be open in another program, on a shared folder: one of them sends at a time, and each begins with
// what the files know of the people who were reached by then. Where a tool copies the folder between computers, each can
// only see what others have written: a run leaves out whom they have reached, makes way for one that began before it, and goes
// on afterwards.
#pragma once
#include "campaign/Record.h"
#include "data/DataList.h"
#include "sending/ListsOfRun.h"
#include "sending/NoticeCopy.h"
#include "sending/RecipientWalk.h"
#include "sending/SameMessage.h"
#include "sending/SendJournal.h"
#include "sending/SendRun.h"
#include "sending/TriedPeople.h"
#include "sending/smtp/SPAM.h"
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <vector>

class TDebugStore;
class TMsgBuilder;
class TOpenFolder;
class TSendRecord;

/// Copies of all that a run needs.
struct TMailPlan {
  std::string CampaignFolder;
  TRecordPlaces Record;
  TMessageSnapshot Message;
  std::string MessageDigest; // see DigestOfMessage, MessageInWordings
  TDataList Recipients;
  TTestAddresses Tests;
  std::shared_ptr<const TRowlists> Lists;
  std::shared_ptr<TSameMessage> SameMessage;
  /// Reads their files again: people may have landed there since. For any thread; null when they can't be read.
  std::function<std::shared_ptr<const TRowlists>()> ReadLists;
  std::chrono::milliseconds ListsInterval{30'000}; // between two readings
  std::chrono::milliseconds OthersInterval{5000};  // between two looks at what others have sent
  std::chrono::seconds OthersPatience{0};          // whoever is still sending writes by then, and a tool brings it here
  bool IsTest = false;
  TSmtpSetup Smtp;
  std::string ProtocolLog; // empty: none
  int Maximum = 0;         // people to write to; the rest waits for another session
  int PauseCount = 0;      // delivered messages between two pauses; 0: none
  std::chrono::seconds PauseLength{0};
  bool SendingPackets = true; // several people may share a message
  bool NewMessageIds = true;  // for each of such messages
  bool WriteJournal = true;
  std::shared_ptr<TDebugStore> DebugRecord = {}; // gets the recipients that a platform is given
  bool AsksForRelay = false;                     // whether the server is one
  TNoticeCopy Notice;
  int LaterRounds = 2, MostPutOff = 20;
  std::chrono::seconds LaterPause{300};
  std::chrono::milliseconds RetryPause{3000}; // after a failure of the server
  std::chrono::seconds Patience{600};
  std::chrono::seconds RefusalPatience{0}; // with a server that refuses a login which it has taken before
};

/// The plan's people, of whom the sent column says who was reached by now. Throws EFileError. To be called by who holds the
/// TSendRecord.
TDataList PeopleLeft(const TMailPlan &plan, TRecord &record);

/// With its fields unfilled.
std::string SubjectOf(const TMessageSnapshot &message);

class TMailRun : public TSendRun {
public:
  explicit TMailRun(TMailPlan plan);
  ~TMailRun() override;

  SendMode Engine() const override { return SendMode::Direct; }
  void Pause() override;
  void Resume() override;
  void Stop() override;
  void Interrupt() override;
  /// The server is the relay, which wants the campaign as a whole: nobody was written to.
  bool HasFoundRelay() const { return hasFoundRelay_; }
  /// Where a person mends what stopped it, once Run has returned.
  MendAt Place() const { return mendAt_; }

private:
  std::string Work() override;
  struct TLetter {
    std::string Address;
    TRow Row;
    TRecipient Recipient;
    std::vector<std::string_view> Fields;
    std::string Reason;      // why it comes later
    bool IsHeldBack = false; // others of the same provider were tried, not this one
  };
  using TBatch = std::deque<TLetter>;

  void Begin();
  void SendAll();
  bool WasRefused(const TLetter &letter) const;
  void AnnounceNext();
  std::vector<std::string> Scout();
  bool IsReachedElsewhere(const std::string &address) const;
  bool IsListedNow(const std::string &address) const;
  bool IsAwaited(const std::string &address) const;
  void PassOver(const std::string &address);
  bool Take(TBatch &batch);
  bool Take(TBatch &batch, const TNextDest &next);
  bool IsEndOfList();
  void TakeMore(TBatch &batch);
  void Send(TBatch &batch);
  TBatch TakeRest(TBatch &batch, const std::vector<TDelivery> &deliveries);
  bool HoldBackRefusing();
  enum class WhyNot { Refused, PutOff };
  bool ReachesOthers(WhyNot others);
  bool TakeSample(TBatch &batch, WhyNot others);
  void SendToOthers(TBatch &rest);
  bool IsFolderBack();
  void LookAtOthers();
  void KeepPlace();
  void GiveWay() override;
  void ShowAction(std::string action) override;
  void ShowStep(const std::string &text);
  void Build(const TBatch &batch);
  void Judge(TBatch &batch, const std::vector<TDelivery> &deliveries, const std::string &error);
  void AddUnreached(TUnreached::TWhy why, const TLetter &letter, std::string reason);
  void SendToRefusedElsewhere();
  void SendLater();
  bool TakeLaterAgain();
  void TakeLater(TBatch &batch);
  void SeeWhetherAllArePutOff();
  void SeeWhetherDomainIsFull(const TLetter &letter);
  bool HasOtherDomains(const std::string &domain);
  void PutBehind(TLetter letter);
  ESpamError WhyAllArePutOff() const;
  void WriteDown(const std::vector<TDelivery> &deliveries);
  void Conclude(TSPAM::Verdict verdict);
  void Log(const TLetter &letter, std::string_view result);
  void RestIfDue();
  /// False when the run was stopped meanwhile.
  bool Rest(std::optional<std::chrono::seconds> length);
  bool IsRelay();

  const TMailPlan plan_;
  TSendJournal journal_;
  bool isPersonal_ = true; // each gets their own message
  TSPAM client_;
  std::chrono::nanoseconds looked_{};  // when it was read
  std::set<std::string> awaited_;      // keys: another computer's server has their message, and hadn't answered by then
  TBatch elsewhere_;                   // these people, until the end
  std::unique_ptr<TOpenFolder> place_; // whoever moves the campaign doesn't stop it, whoever deletes it does
  std::vector<std::string> onItsWay_;  // people of the latest message
  std::unique_ptr<TMsgBuilder> builder_;
  struct TSubject;
  std::unique_ptr<TSubject> subject_;
  TBuiltMessage message_;
  TDataList people_;
  std::unique_ptr<TTriedPeople> tried_;
  std::optional<TRecipientWalk> walk_, scout_; // the second goes the same way, ahead of the first
  std::unique_ptr<TListsOfRun> lists_;         // none for a test
  int scouted_ = 0, taken_ = 0, announced_ = 0;
  std::vector<std::string> ahead_;     // being announced while others are written to
  std::vector<std::string> announces_; // these, and those who are written to
  std::future<void> announcing_;
  TBatch later_;
  std::map<std::string, int> putOff_;              // people in a row, by domains, for what wasn't their own reason
  std::map<std::string, std::string> fullDomains_; // whose people come later, and why
  std::map<std::string, std::string> refusing_;    // domains since somebody was reached, and why
  std::set<std::string> sampled_;                  // before their turn came, in small letters
  bool takesSamples_ = false;
  std::minstd_rand random_;
  bool isChoosy_ = false; // the server puts people off, and takes others
  int sincePause_ = 0;
  bool hasDelivered_ = false;
  std::string sends_; // what people read while the present messages leave
  MendAt mendAt_ = MendAt::Nowhere;
  std::atomic<bool> hasFoundRelay_ = false;
  bool pauseAsked_ = false; // under the mutex
};
