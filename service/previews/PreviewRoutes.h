// What programs ask about a message that is shown in other mail programs (see PreviewQueue.h) and about the domain that it
// comes from. Ids go as "id=1-2", pictures as "capture=3".
//
//   /qv/previews/captures   the mail programs, a line for each: the id of its picture, -1 for none yet, TAB, its name
//   /qv/previews/status     3 while other messages come first, then 4; below it is over
//   /qv/previews/ready      ids of pictures that nobody has confirmed, a line for each. The answer waits for the last one.
//   /qv/previews/picture, /qv/previews/thumbnail   PNG; without content while there is none, 410 when none will come
//   /qv/previews/confirm    a post: the program has it. The answer is the picture's id
//   /qv/previews/close, /qv/previews/end           posts: nobody asks any more; the pictures may go. The answer is 0
//   /qv/dns?domain=         "1 0 1": an SPF record, one that lets the company's servers send, a DKIM key
#pragma once
#include "service/SenderDomains.h"
#include "service/WebServer.h"
#include "service/previews/PreviewQueue.h"
#include "shared/PageTexts.h"

class TPreviewRoutes {
public:
  TPreviewRoutes(TPreviewQueue &previews, const TSenderDomains &domains, const TPageTexts &texts)
      : previews_(previews), domains_(domains), texts_(texts) {}
  void AddTo(TWebServer &server);

private:
  void Captures(const httplib::Request &request, httplib::Response &response);
  void Ready(const httplib::Request &request, httplib::Response &response);
  void Picture(const httplib::Request &request, httplib::Response &response, TPreviewQueue::Size size);
  void Domain(const httplib::Request &request, httplib::Response &response);
  TPreviewQueue &previews_;
  const TSenderDomains &domains_;
  const TPageTexts &texts_;
};
