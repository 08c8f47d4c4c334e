// What the programs of the company ask: their account, the links of a campaign, its results. The requests and
// answers are fixed by what the program sends and reads; texts are Base64 where an address carries them.
//
//   /qv/account     the account exchange: "|COK" and key=value fields between "|", as Base64
//   /qv/address     a post tells where recipients reach the service; 409 when its settings say so, 400 for no address
//   /qv/ev          a post brings the links of a campaign; behind "?" are questions: "01", a command and the
//                   campaign between TABs. GetResults prepares a delivery, DelResults ends it.
//   /qv/results/    the lines of a delivery, under its name
//   /qv/unsubscribed  a post asks who has unsubscribed by these campaigns, which delivers and deletes nothing. A line
//                   for each: campaign TAB number of the last known hit TAB links that unsubscribe, with "," between.
//                   The answer has campaign TAB number for each, and below it the hits of who clicked such a link.
//                   The line "*" TAB number asks who has unsubscribed by any campaign behind that entry, also when its hits
//                   are gone: see SaidNo.h. Before all others "life" TAB the mark that the program knows: see Life.h.
//                   A first line "service" TAB name says whom it takes this service for; of another one nothing is heard: the
//                   answer is such a line with the right name.
//   /qv/told        after a restore a program tells again what it knows, a line each: "no" TAB who unsubscribed, as
//                   /qv/unsubscribed gives it; "session" TAB id TAB "delivered", "stopped", "lost" or "open"; "sent" TAB what a
//                   post to /qv/session said of a record: id, size, people, time, message. The answer names the open sessions
//                   that the service doesn't know. "life" TAB the mark that the program knew; "clock" TAB its seconds since
//                   1970; "mark" TAB the service's mark ends it: sessions may leave.
//   /qv/statistics  how a campaign did
//   /qv/session     a post after each send: how many messages left. The answer names the campaign for later posts.
//   /qv/use         a post brings a ZIP archive of what people did with the program; it is kept in "Usage/"
//   /qv/hot         what the support must know of a program, sent by a person; a line in "Support.txt"
//
// What the platform learns of the messages it sent. A session is one run of a campaign; several are joined by "+".
//   /getallbounces?ids=  "address TAB cause" of those that weren't delivered
//   /qv/abuses?after=    complaints since a tag: the new tag, then "address TAB session TAB yyyymmdd TAB type"
#pragma once
#include "service/PublicAddress.h"
#include "service/ServiceSettings.h"
#include "service/SessionStore.h"
#include "service/Store.h"
#include "service/WebServer.h"
#include "service/previews/PreviewQueue.h"
#include <mutex>

class TProgramRoutes {
public:
  TProgramRoutes(TStore &store, TSessionStore &sessions, const TServiceSettings &settings, TPublicAddress &address,
                 const TPreviewQueue &previews)
      : store_(store), sessions_(sessions), settings_(settings), address_(address), previews_(previews) {}
  void AddTo(TWebServer &server);

private:
  std::string SentBefore(const httplib::Request &request);
  void Account(const httplib::Request &request, httplib::Response &response);
  void SetAddress(const httplib::Request &request, httplib::Response &response);
  void SaveLinks(const httplib::Request &request, httplib::Response &response);
  void Results(const httplib::Request &request, httplib::Response &response);
  void Unsubscribed(const httplib::Request &request, httplib::Response &response);
  void Told(const httplib::Request &request, httplib::Response &response);
  void Download(const httplib::Request &request, httplib::Response &response);
  void Statistics(const httplib::Request &request, httplib::Response &response);
  void Session(const httplib::Request &request, httplib::Response &response);
  void Usage(const httplib::Request &request, httplib::Response &response);
  void Support(const httplib::Request &request, httplib::Response &response);
  void Bounces(const httplib::Request &request, httplib::Response &response);
  void Complaints(const httplib::Request &request, httplib::Response &response);
  /// What the account may have delivered. `recipients`: where the answer says that they reach the service.
  std::string RoutingAnswer(const httplib::Request &request, std::string_view recipients);
  /// Whether and where a message can be looked at in other mail programs.
  std::string PreviewAnswer() const;
  TStore &store_;
  TSessionStore &sessions_;
  const TServiceSettings &settings_;
  TPublicAddress &address_;
  const TPreviewQueue &previews_;
  std::mutex supportMutex_;
};
