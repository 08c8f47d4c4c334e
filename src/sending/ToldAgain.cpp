/*
 * Posts the entries of Links one by one, then a single text with the rest: refusals, sessions and
 * sends, a line each. The new mark is stored only when the service has confirmed that text. A
 * failure before leaves `unknown` and the stored mark alone, and the caller has to start over.
 */
#include "sending/ToldAgain.h"
#include "base/Files.h"
#include "campaign/RecordFile.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/ListFiles.h"
#include "online/ServiceMemory.h"
#include "routing/OpenSessions.h"
#include "routing/OtherService.h"
#include "shared/Dates.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>

bool TellServiceAgain(const TForgetfulService &service, std::vector<std::string> &unknown, std::stop_token stop) {
  const auto post = [&](const char *path, const std::string &text) {
    TRequestHttpParams params;
    params.SetAddress(ParseURL(service.Url));
    params.Path = path;
    params.IsGet = false;
    params.PostData = text;
    params.Timeout = service.TimeOut;
    params.Proxy = service.Proxy;
    params.ServiceSecret = service.Secret;
    params.Stop = stop;
    // Empty stands for failure: any status but 200 and an answer without lines look the same to
    // the code below.
    return RequestHttp(params) == 200 ? ParseTokens(params.Content, "\r\n") : std::vector<std::string>();
  };
  MeetService(service.Id, service.ApplicationData, service.Blacklists);
  const TServiceMemory memory(service.ApplicationData);
  const TServiceMemory::TElsewhere elsewhere = memory.Elsewhere();
  for (const std::string &links : memory.Links())
    if (post("/qv/ev", links).empty()) return false;

  std::string text = "life\t" + memory.Mark() + "\r\n" + ListenerLine(service.Blacklists);
  text += "clock\t" + std::to_string(UTCTimeNow().Milliseconds() / 1000) + "\r\nmachine\t" + PresentStart() + "\r\n";
  const std::string saidNo = service.Blacklists + BesideLists::SaidNo;
  // The place is what follows the last tab, or the whole line when it has none.
  for (const std::string &line : ParseTokens(ReadFileIfExists(saidNo).value_or(""), "\r\n"))
    if (const std::string place = line.substr(line.rfind('\t') + 1); !IsPlaceOfCompany(place) && !elsewhere.Has(place))
      text += "no\t" + line + "\r\n";
  const TOpenSessions sessions(service.Blacklists);
  // Here the id comes first and ends at the first tab.
  for (const std::string &line : sessions.Closed())
    if (!elsewhere.Has(line.substr(0, line.find('\t')))) text += "session\t" + line + "\r\n";
  for (const TOpenSession &session : sessions.Items())
    if (!elsewhere.Has(session.Id)) text += "session\t" + session.Id + "\topen\r\n";
  // Kept for the comparison at the end: a send noted while the post is under way isn't in this
  // text, and stays owed.
  const std::vector<std::string> sends = memory.Sends();
  for (const std::string &send : sends) text += "sent\t" + send + "\r\n";
  // Who has never worked with the service has nothing to tell: others have.
  const bool knewIt =
      !memory.Mark().empty() || (elsewhere.IsEmpty() && FileExists(service.Blacklists + BesideLists::SentMessages));
  if (knewIt) text += "mark\t" + service.Mark + "\r\n";
  std::vector<std::string> answer = post("/qv/told", text);
  if (answer.empty() || answer.front() != "Told") return false;
  unknown.assign(answer.begin() + 1, answer.end());
  // Not before the answer: a mark stored too early would make a service that has heard nothing
  // look like one that was told.
  memory.SetMark(service.Mark);
  if (memory.Sends() == sends) memory.SetOwedSends(false);
  return true;
}
