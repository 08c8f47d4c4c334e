// The service as the platform that delivers whole campaigns, where the settings name a mail server.
//
//   /submit             a form with the archive "File" and the fields of the session. An id is taken once. With
//                       "Mode=preview" the message is only shown here (see previews/), also without a mail server.
//   /confirmUpload?id=  "<id> : " and "Upload Confirmed", "Session Pending" (it leaves later), "Upload Refused" or "Upload
//                       not found". Nothing leaves before this was asked. With "NotAfter=", a time as in "ScheduledSend", a
//                       question that was held up on its way changes nothing: "Upload Not Confirmed".
//   /withdrawUpload?id= nobody gets what was never confirmed, also when it still arrives; with &all=1 neither what has not
//                       begun to leave. Answers "Upload Refused", or "Upload Confirmed" when it is too late.
//   /leaveOut?id=       the addresses of the body, one a line, don't get this session; they aren't recorded as unsubscribed.
//                       Answers "Session Pending" when that holds for all of them, or "Session Held" when besides the
//                       service waits for /qv/told; "Session Not Pending" when some may have got it already; "Session
//                       Asking" when its owner must say whether it leaves; "Session Over" or "Upload Refused" when nobody
//                       gets anything any more, else "Upload not found".
//   /getnumbers2?ids=   how sessions stand, a section for each; several ids are joined by "+". Of an id that isn't known it
//                       tells "unknownsince", since when nobody but this life of the service sends (see Clock.h).
//   /qv/date            the clock by which "ScheduledSend" is understood; "ChosenTime" is the same time by the program's own
//   /cancelCampaign2    a page that asks, then cancels a session that hasn't begun to leave. It is for browsers, so it is
//                       open to everybody who knows the session's "authid", which can't be guessed. Of a session that
//                       may have left before a restore, or is late, it asks whether it leaves.
#pragma once
#include "service/Deliverer.h"
#include "service/RecipientPages.h"
#include "service/SessionStore.h"
#include "service/WebServer.h"
#include "service/previews/PreviewQueue.h"
#include <string>

class TPlatformRoutes {
public:
  TPlatformRoutes(TSessionStore &store, const TServiceSettings &settings, const TRecipientPages &pages,
                  TDeliverer *deliverer, TPreviewQueue &previews)
      : store_(store), settings_(settings), pages_(pages), deliverer_(deliverer), previews_(previews) {}
  void AddTo(TWebServer &server);

private:
  void Submit(const httplib::Request &request, httplib::Response &response, const httplib::ContentReader &read);
  void Take(const std::string &archive, const std::map<std::string, std::string> &fields);
  void Confirm(const httplib::Request &request, httplib::Response &response);
  void Withdraw(const httplib::Request &request, httplib::Response &response);
  void LeaveOut(const httplib::Request &request, httplib::Response &response);
  void Numbers(const httplib::Request &request, httplib::Response &response);
  void Cancel(const httplib::Request &request, httplib::Response &response);

  TSessionStore &store_;
  const TServiceSettings &settings_;
  const TRecipientPages &pages_;
  TDeliverer *const deliverer_; // none without a mail server
  TPreviewQueue &previews_;
  std::mutex taking_;
};
