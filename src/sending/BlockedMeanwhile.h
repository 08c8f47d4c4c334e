// Whoever says no while the platform has a campaign for them: bounces, complaints and people blocked by hand, wherever they
// were heard, and who has left the database that the list comes from. Each program that shares the blacklists looks after the
// sessions of all campaigns (TOpenSessions), tells the platform whom to leave out, and writes that down: their campaign frees
// them when it is open. Who unsubscribes at the online service needs nobody: the platform knows, unless it was restored from a
// backup. Then it is told all of it again, within two looks of any open program: somebody else may be about to send. Whom it
// couldn't be told of in time the person hears as soon as it answers.
#pragma once
#include "routing/OpenSessions.h"
#include "routing/RoutingSessions.h"
#include "sending/SendDialogs.h"
#include "sending/ToldAgain.h"
#include "session/Senders.h"
#include "session/Session.h"
#include <QObject>
#include <QTimer>
#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

class TBlockedMeanwhile : public QObject {
public:
  /// `interval`: between two looks.
  TBlockedMeanwhile(TSession &session, TTrackingActions &tracking, TRoutingSessions &routing, TSendRooms &rooms,
                    const std::chrono::milliseconds &interval);
  /// The program ends. Waits a few seconds at most, and only when there is somebody to tell of.
  void TellAtOnce();
  /// While there is a person, who hears whom the platform would still write to. Also asks what became of sessions that are still
  /// to come. False when the program stays.
  bool MayEnd();

private:
  struct TPeople {
    std::string Session = {};
    std::vector<std::string> Addresses = {};
  };
  struct TLook {
    std::string Service = {};  // whose platform hears of it
    std::string Campaign = {}; // folder of the open one
    std::string CampaignsFolder = {}, ApplicationData = {};
    std::string Folder = {}, Former = {}; // of the blacklists, now and at the last look
    std::string Seen = {};                // how they were when all was told
    std::function<void()> Renew = {};     // those that come from databases
    TSenders::TOthersOf IsOfAnother = {}; // whose answers say nothing to a sender
    std::set<std::string> Planned = {};   // folders of campaigns whose people may have left their database meanwhile
    bool IsComplete = true;
    /// Also whether sessions are over that are still to come: people cancel them in the browser, and a platform that is restored
    /// later must hear it. At each start, and when a person ends the program.
    bool AsksAll = false;
    std::vector<TPeople> People = {};          // nobody: whether the session is over is asked
    std::vector<TPeople> Untold = {};          // those of whom the platform hasn't heard
    std::vector<std::string> WithLeftOut = {}; // sessions of the campaign whose people are to be freed
    std::optional<TForgetfulService> Forgetful = {};
    std::map<std::string, TOpenSession> Open = {}; // by their ids, as all that follow
    std::vector<std::string> Unknown = {};         // sessions that the platform has lost
    std::vector<std::string> Kept = {};            // files with the people of those whose campaign is gone
    /// That are over, and not everybody is known to be reached: who isn't, where the platform tells it.
    std::map<std::string, std::vector<std::string>> InDoubt = {};
    /// That are over: who was blocked before, without the platform's hearing of it in time.
    std::map<std::string, std::vector<std::string>> TooLate = {};
    int64_t Time = 0, Interval = 0;                 // by the clock of the blacklists; seconds
    std::map<std::string, std::string> Asking = {}; // pages where their owner says whether they leave
  };
  void Look();
  TLook NextLook();
  void AskDatabases(const std::set<std::string> &campaigns);
  void Tell(const TLook &found);
  void Told(const TLook &told);
  static void Find(TLook &look);
  static void Tell(TLook &look, TRoutingPlatform *platform, const std::stop_token &stop);
  static void MeetPlatform(TLook &look);
  static bool FindTooLate(TLook &look, TRoutingPlatform &platform, const TPeople &people, const std::stop_token &stop);
  static void TellAgain(TLook &look, const std::stop_token &stop);
  static std::string KeepPeople(const TLook &look, const std::string &session, std::vector<std::string> people = {});
  static void FindLeftOut(TLook &look);
  std::optional<TForgetfulService> Forgetful() const;
  void AskService(const TLook &told);
  void TakeAccount(const std::string &answer);
  static std::string NameOf(const TLook &told, const std::string &id);
  void NameTooLate(const TLook &told);
  void NameRefused(const TLook &told, int status);
  void Name(const TLook &told);
  TLook FindAtOnce(bool asksAll);
  void TellAtOnce(TLook &look, const std::shared_ptr<TRoutingPlatform> &platform);
  std::shared_ptr<TRoutingPlatform> FindPlatformAtOnce();
  static std::string TextOfUntold(const TLook &look);
  std::vector<std::string> KeepDoubtful(const TLook &told);

  TSession &session_;
  TTrackingActions &tracking_;
  TRoutingSessions &routing_;
  TSendRooms &rooms_;
  const std::chrono::milliseconds &interval_;
  TSenders::TOthersOf isOfAnother_;
  QTimer timer_;
  TJobHandle finding_, looking_, asking_, service_;
  TAccountAnswer account_;      // as it has told last, to nobody else: a send must find its own answer in the session
  bool isRefused_ = false;      // the person has heard that the service doesn't speak to this program
  std::set<std::string> named_; // sessions of which the person has heard
  std::string folder_, seen_;
};
