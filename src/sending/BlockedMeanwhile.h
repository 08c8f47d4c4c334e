// Whoever says no while the platform has a campaign for them: bounces, complaints and people blocked by hand, wherever they
// were heard. Each program that shares the blacklists looks after the sessions of all campaigns (TOpenSessions), tells the
// platform whom to leave out, and writes that down: their campaign frees them when it is open. Who unsubscribes at the online
// service needs nobody: the platform knows.
#pragma once
#include "routing/RoutingSessions.h"
#include "sending/SendDialogs.h"
#include "session/Session.h"
#include <QObject>
#include <QTimer>
#include <chrono>
#include <memory>
#include <string>
#include <vector>

class TBlockedMeanwhile : public QObject {
public:
  /// `interval`: between two looks.
  TBlockedMeanwhile(TSession &session, TRoutingSessions &routing, TSendRooms &rooms,
                    const std::chrono::milliseconds &interval);
  /// The program ends. Waits a few seconds at most, and only when there is somebody to tell of.
  void TellAtOnce();

private:
  struct TPeople {
    std::string Session = {};
    std::vector<std::string> Addresses = {};
  };
  struct TLook {
    std::string Campaign = {};            // folder of the open one
    std::string Folder = {}, Former = {}; // of the blacklists, now and at the last look
    std::string Seen = {};                // how they were when all was told
    std::function<void()> Renew = {};     // those that come from databases
    bool IsComplete = true;
    std::vector<TPeople> People = {};          // nobody: whether the session is over is asked
    std::vector<std::string> WithLeftOut = {}; // sessions of the campaign whose people are to be freed
  };
  void Look();
  TLook NextLook();
  void Tell(const TLook &found);
  void Told(const TLook &told);
  static void Find(TLook &look);
  static void Tell(TLook &look, TRoutingPlatform &platform, const std::stop_token &stop);
  static void FindLeftOut(TLook &look);

  TSession &session_;
  TRoutingSessions &routing_;
  TSendRooms &rooms_;
  const std::chrono::milliseconds &interval_;
  QTimer timer_;
  TJobHandle finding_, looking_;
  std::string folder_, seen_;
};
