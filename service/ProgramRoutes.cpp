/*
 * Answers the HTTP requests by which the programs get their account, store links, fetch results
 * and report back. AddTo ties each path to a method; the methods take parameters, Base64 text or
 * lines of TAB fields apart, ask the store or the sessions, and reply through SendText. For one
 * campaign the path runs from Account, which hands out its id and the addresses, over SaveLinks to
 * Results, which prepares a delivery that Download streams by its name until DelResults removes
 * it. Unsubscribed and Told work through a body line by line, and there the order of the steps
 * matters. Lasting state lies in the stores and in files below the data folder; the one lock here
 * guards Support.txt.
 */
#include "service/ProgramRoutes.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "service/Backup.h"
#include "service/SessionFiles.h"
#include "shared/Dates.h"
#include "shared/ServiceSecret.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <charconv>
#include <fmt/format.h>
#include <fstream>

namespace {

constexpr std::string_view linksCommand = "UpdateLinksDatabase";
constexpr int accountNumber = 1;                            // this service has one company
constexpr std::string_view newSession = "2", results = "3"; // kinds of requests

void SendText(httplib::Response &response, const std::string &text) {
  response.set_content(text, "text/plain; charset=utf-8");
}

/// A value of the query that was sent as Base64.
std::string Base64Param(const httplib::Request &request, const char *name) {
  // Reading the query turns a "+" into a blank, but "+" is a Base64 digit: "ab+/" arrives as "ab
  // /" and must be restored before it is decoded.
  return DecodeURLBase64(Replace(request.get_param_value(name), " ", "+"), false);
}

// What one post to /qv/ev brings: links with an address in Links, bare numbers of links that
// unsubscribe in Unsubscribing.
struct TLinksList {
  std::string Campaign;
  TStore::TLinks Links;
  std::vector<int32_t> Unsubscribing;
};

/// The lines behind the command: campaign TAB link TAB address, and without an address what is a link to a page of the
/// sender that unsubscribes.
TLinksList ReadLinks(std::string_view body) {
  TLinksList list;
  for (const std::string &line : ParseTokens(body, "\r\n")) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    int32_t link = 0;
    // A command line without TABs gives one field and is dropped here, so it needs no special
    // case. A third field that is there but empty drops the line too, rather than making it a link
    // that unsubscribes.
    if (fields.size() < 2 || fields.size() > 3 || (fields.size() == 3 && fields[2].empty())) continue;
    const auto [end, error] = std::from_chars(fields[1].data(), fields[1].data() + fields[1].size(), link);
    // The number must fill the whole field: "12" passes, "12x" stops at the "x" and is dropped,
    // and so is an empty or overflowing one. Reading *end is allowed because a std::string ends
    // with a zero.
    if (error != std::errc() || *end != '\0') continue;
    // Each accepted line overwrites this, so the last one names the campaign under which the whole
    // list is saved.
    list.Campaign = fields[0];
    if (fields.size() == 3) list.Links.emplace_back(link, fields[2]);
    else list.Unsubscribing.push_back(link);
  }
  return list;
}

/// Of "lists TAB id TAB person".
TListener ListenerOf(const std::vector<std::string> &fields) {
  constexpr size_t longest = 100;
  // The caller must have checked that there are three fields. Both texts come from outside and are
  // cut to 100 bytes before they are kept.
  return {fields[1].substr(0, longest), TrimCtrlChars(fields[2]).substr(0, longest)};
}

/// The "+" between them has been read as a blank.
std::vector<std::string> SessionsParam(const httplib::Request &request) {
  return ParseTokens(request.get_param_value("ids"), " +;");
}

} // namespace

void TProgramRoutes::AddTo(TWebServer &server) {
  // Makes a handler out of a pointer to a method. The handler keeps `this`, so this object must
  // live as long as the server may call its routes.
  const auto bind = [this](auto method) {
    return [this, method](const httplib::Request &request, httplib::Response &response) {
      (this->*method)(request, response);
    };
  };
  for (const char *method : {"GET", "POST"}) server.Route(method, "/qv/account", bind(&TProgramRoutes::Account));
  server.Route("POST", "/qv/address", bind(&TProgramRoutes::SetAddress));
  server.Route("POST", "/qv/ev", bind(&TProgramRoutes::SaveLinks));
  server.Route("GET", "/qv/ev", bind(&TProgramRoutes::Results));
  server.Route("POST", "/qv/unsubscribed", bind(&TProgramRoutes::Unsubscribed));
  server.Route("POST", "/qv/told", bind(&TProgramRoutes::Told));
  // The group in the pattern is what Download reads as matches[1]; it admits only the letters a to
  // z and the digits 2 to 7.
  server.Route("GET", "/qv/results/([a-z2-7]+)", bind(&TProgramRoutes::Download));
  server.Route("GET", "/qv/statistics", bind(&TProgramRoutes::Statistics));
  server.Route("POST", "/qv/session", bind(&TProgramRoutes::Session));
  server.Route("POST", "/qv/use", bind(&TProgramRoutes::Usage));
  server.Route("GET", "/qv/hot", bind(&TProgramRoutes::Support));
  server.Route("GET", "/getallbounces", bind(&TProgramRoutes::Bounces));
  server.Route("GET", "/qv/abuses", bind(&TProgramRoutes::Complaints));
  server.Route(
      "GET", "/", [](const httplib::Request &, httplib::Response &response) { SendText(response, "Tovarelle\r\n"); },
      RouteFor::Everybody);
}

// The fields about sending through the service. Without a mail server the answer is a plain no,
// and no session is announced.
std::string TProgramRoutes::RoutingAnswer(const httplib::Request &request, std::string_view recipients) {
  if (settings_.MailServer.Server.empty()) return "|CanRout=0";
  const TUrlParts server = ParseURL(settings_.ProgramsUrl);
  const bool isSession = request.get_param_value("KindOfRequest") == newSession;
  const bool isRouted = converttoint(request.get_param_value("TotalRout")) > 0;
  // RoutID stays empty unless a new session is asked for with TotalRout above 0, so a mere
  // question about the account announces nothing.
  return fmt::format("|CanRout=1|RoutID={}|RoutHost={}|RoutPort={}|NbRoutSrv=1|Routsrv1={}:{}",
                     isSession && isRouted ? sessions_.Announce(recipients) : "", server.Host, server.Port, server.Host,
                     server.Port);
}

std::string TProgramRoutes::PreviewAnswer() const {
  // When previews can't be shown, the answer carries the address of a page in place of an id and a
  // host.
  if (!previews_.CanShow()) return "|CanRout=0|ComUrlRouting=" + settings_.ProgramsUrl + "/pages/previews";
  const TUrlParts server = ParseURL(settings_.ProgramsUrl);
  return fmt::format("|CanRout=1|RoutID={}|RoutHost={}|RoutPort={}", TPreviewQueue::NewId(), server.Host, server.Port);
}

/// What the service knows of the campaign that is about to be sent, and of others with the same message.
std::string TProgramRoutes::SentBefore(const httplib::Request &request) {
  const std::string id = request.get_param_value("record"), message = request.get_param_value("message");
  std::string answer;
  // A Time of 0 marks a record that wasn't found; its fields are then left out of the answer.
  if (const TStore::TRecordSeen record = store_.FindRecord(id); record.Time)
    answer += fmt::format("|RecordSize={}|RecordPeople={}|RecordTime={}", record.Size, record.People, record.Time);
  if (message.empty()) return answer;
  answer += "|SameMessage=";
  // Each entry is id:size:people:time and ends with a comma, also the last. The campaign's own id
  // is handed over beside the message, as its record has been given above.
  for (const auto &[other, record] : store_.RecordsOfMessage(message, id))
    answer += fmt::format("{}:{}:{}:{},", UrlStr(other), record.Size, record.People, record.Time);
  return answer;
}

// Builds the answer field by field and encodes it as a whole at the end. Depending on the kind of
// request it may also create a campaign, take one back or announce a session.
void TProgramRoutes::Account(const httplib::Request &request, httplib::Response &response) {
  const std::string kind = request.get_param_value("KindOfRequest");
  const bool isPreview = request.get_param_value("DRC") == "1", proves = request.get_param_value("proves") == "1";
  std::string campaign = Base64Param(request, "CampaignID");
  // The order counts: a known campaign is kept, for a new session an unknown one is first taken
  // back if the store can, and only then is a new one created. Other kinds get an empty id when it
  // is unknown. A preview skips all this and keeps the id as it was sent.
  if (!isPreview && !store_.HasCampaign(campaign) && !(kind == newSession && store_.TakeBackCampaign(campaign)))
    campaign = kind == newSession ? store_.CreateCampaign(proves) : "";
  const std::string inLinks = store_.ProvingIdOf(campaign);
  if (!isPreview && kind == newSession && proves) store_.TakeBackCampaign(inLinks);
  // Only a question for results can get CanTrack=0, namely when the step above has left no
  // campaign.
  const bool canTrack = kind != results || !campaign.empty();

  // The address is read once, so that the URLs in the answer and the announced session agree even
  // if another request sets a new address meanwhile.
  const std::string recipients = address_.Get(), &programs = settings_.ProgramsUrl;
  std::string answer =
      fmt::format("|COK|CanTrack={0}|CampaignID={1}|HitUrl={2}/qv/ev?|UsbUrl={2}/qv/ub?|RealHitUrl={2}/qv/ev?|"
                  "RealUsbUrl={2}/qv/ub?|wwwRoot={2}/usb/|GetUrl={3}/qv/ev?|DnlUrl={3}/qv/results/|ListUrl={3}/",
                  canTrack ? 1 : 0, campaign, recipients, programs);
  answer += "|Service=" + store_.Identity() + "|Life=" + store_.Life().Mark;
  // Sent only when the id that proves differs from the campaign's; without this field the two are
  // the same.
  if (inLinks != campaign) answer += "|LinksID=" + inLinks;
  if (const std::string key = store_.PersonKeyOf(inLinks); !key.empty()) answer += "|PersonKey=" + key;
  answer += SentBefore(request);
  answer += isPreview ? PreviewAnswer() : RoutingAnswer(request, recipients);
  if (!settings_.SendingServers.empty() && !settings_.DkimKeys.empty())
    answer += "|AccountNumber=" + std::to_string(accountNumber);
  if (BackupProblem(AddEndSlash(settings_.Data))) answer += "|ComUrl=" + programs + "/pages/backup";
  // Pairs from the settings come last. A "CanRout" there, in upper or lower case, is passed over,
  // since the routing or preview fields have already answered it.
  for (const auto &[key, value] : settings_.Account)
    if (!EqualNoCase(key, "CanRout")) answer += "|" + key + "=" + value;
  SendText(response, EncodeURLBase64(answer + "|", false));
}

void TProgramRoutes::SetAddress(const httplib::Request &request, httplib::Response &response) {
  // The outcome of Set alone chooses the answer; for Kept the status stays at its default.
  switch (address_.Set(request.body)) {
  case TPublicAddress::Answer::Kept: return SendText(response, "OK\r\n");
  case TPublicAddress::Answer::Wrong: response.status = 400; return SendText(response, "No address\r\n");
  case TPublicAddress::Answer::Fixed: response.status = 409; return SendText(response, "RecipientsUrl is set\r\n");
  }
}

void TProgramRoutes::SaveLinks(const httplib::Request &request, httplib::Response &response) {
  const TLinksList list = ReadLinks(request.body);
  if (!request.body.starts_with(linksCommand)) {
    response.status = 400;
    return SendText(response, "No list of links\r\n");
  }
  // Links that unsubscribe don't count here: a list of nothing but such numbers is not saved
  // either. The status stays a success, and the text tells the difference.
  if (list.Links.empty()) return SendText(response, "Empty LinksList not saved\r\n");
  // This comes after the checks of the body, so a post that is refused for its form or is empty
  // takes no campaign back.
  if (!store_.TakeBackCampaign(list.Campaign)) {
    response.status = 404;
    return SendText(response, "Unknown campaign\r\n");
  }
  store_.SaveLinks(list.Campaign, list.Links, list.Unsubscribing);
  SendText(response, "LinksList Saved\r\nID=" + list.Campaign + "\r\n");
}

void TProgramRoutes::Results(const httplib::Request &request, httplib::Response &response) {
  // The query is one Base64 text without names, so it is cut from the raw target instead of being
  // read as parameters.
  const size_t query = request.target.find('?');
  const std::string text =
      query == std::string::npos ? "" : DecodeURLBase64(std::string_view(request.target).substr(query + 1), true);
  const std::vector<std::string> fields = StringToList(text, '\t');
  // The command stays empty unless there are exactly three fields, as in "01 TAB GetResults TAB
  // id". That is why fields[2] can be used below without another check.
  const std::string command = fields.size() == 3 && fields[0] == "01" ? fields[1] : "";
  if (command != "GetResults" && command != "DelResults") {
    response.status = 400;
    return SendText(response, "Unknown command\r\n");
  }
  if (!store_.HasCampaign(fields[2])) return SendText(response, command + " : Unknown campaign\r\n");
  if (command == "DelResults") {
    // Also when there is nothing left: the answer to the first request may have got lost.
    store_.DeleteDelivery(fields[2]);
    return SendText(response, "DelResults : OK.");
  }
  const std::string known = request.get_header_value(KnownHitHeader);
  // A missing or empty header becomes nullopt, which the store can tell from a known hit of 0.
  const TPreparedResults delivery =
      store_.PrepareDelivery(fields[2], known.empty() ? std::nullopt : std::optional<int64_t>(converttoint(known)));
  // The name travels encoded here, whereas Download takes it from the path as it stands.
  SendText(response, fmt::format("GetResults : {}\r\nHits = {}\r\n{}", delivery.Existed ? "Already Exists." : "OK.",
                                 delivery.Count, EncodeURLBase64(delivery.Name, true)));
}

// Handles the lines in the order they come, so "life" has to stand before "*" to have an effect on
// it.
void TProgramRoutes::Unsubscribed(const httplib::Request &request, httplib::Response &response) {
  std::string answer;
  TListener listener;
  bool knowsThisLife = false;
  for (const std::string &line : ParseTokens(request.body, "\r\n")) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    // Another service's name ends the request at once, and what was gathered so far is not sent. A
    // matching name goes on and is dropped by the check for three fields further down.
    if (fields.size() == 2 && fields[0] == "service" && fields[1] != store_.Identity())
      return SendText(response, "service\t" + store_.Identity() + "\r\n");
    if (fields.size() == 2 && fields[0] == "life") {
      // Compared before RiseAbove is called, because that can change the mark.
      knowsThisLife = fields[1] == store_.Life().Mark;
      store_.RiseAbove(fields[1]);
    }
    if (fields.size() == 3 && fields[0] == "lists") {
      listener = ListenerOf(fields);
      // This line has three fields like a question about a campaign; without the jump its "lists"
      // would be looked up as a campaign id.
      continue;
    }
    if (fields.size() == 2 && fields[0] == "*") {
      int64_t last = converttoint(fields[1]);
      // Only a program that has named the present mark may start the store anew after its number;
      // with another mark the number belongs to another life.
      if (knowsThisLife) store_.BeginsAnewAfter(last);
      // Read in a statement of its own, so that the answer below shows `last` as it stands after
      // the call, the number to ask with next time.
      const std::string people = store_.ReadWhoSaidNo(last);
      answer += fmt::format("*\t{}\r\n{}", last, people);
    }
    // Also ends the lines with two fields that were handled above. An unknown campaign gets no
    // line in the answer, not even an error.
    if (fields.size() != 3 || !store_.HasCampaign(fields[0])) continue;
    std::vector<int32_t> links;
    // "3,7,12" becomes three links; a hit on one of them counts as unsubscribing.
    for (const std::string &link : ParseTokens(fields[2], ","))
      links.push_back(static_cast<int32_t>(converttoint(link)));
    int64_t last = converttoint(fields[1]);
    const std::string hits = store_.ReadWhoClicked(fields[0], links, last);
    answer += fmt::format("{}\t{}\r\n{}", fields[0], last, hits);
  }
  // Called also when no "lists" line came, then with a listener as it is by default.
  store_.NoteListener(listener);
  if (listener.Lists != TListener::Others)
    for (const auto &[lists, person] : store_.Life().Awaited)
      if (lists != listener.Lists) answer += "awaited\t" + person + "\r\n";
  SendText(response, answer);
}

// Gathers most of the lines first and applies them after the loop in a fixed order, whatever their
// order in the body. Only records and the ends of sessions take effect while reading.
void TProgramRoutes::Told(const httplib::Request &request, httplib::Response &response) {
  std::vector<TStore::TSaidNo> people;
  std::string mark, former, unknown, machine;
  std::vector<std::string> waiting;
  int64_t clock = 0;
  TListener listener;
  for (const std::string &line : ParseTokens(request.body, "\r\n")) {
    const std::vector<std::string> fields = StringToList(line, '\t');
    // The number comes first in the line but last in the struct: "no TAB 5 TAB a TAB b" becomes
    // {a, b, 5}.
    if (fields[0] == "no" && fields.size() == 4) people.push_back({fields[2], fields[3], converttoint(fields[1])});
    if (fields[0] == "mark" && fields.size() == 2) mark = fields[1];
    if (fields[0] == "life" && fields.size() == 2) former = fields[1];
    if (fields[0] == "clock" && fields.size() == 2) clock = converttoint(fields[1]);
    if (fields[0] == "machine" && fields.size() == 2) machine = fields[1];
    if (fields[0] == "lists" && fields.size() == 3) listener = ListenerOf(fields);
    if (fields[0] == "sent" && fields.size() == 6)
      store_.TakeRecord(fields[1], {converttoint(fields[2]), converttoint(fields[3]), converttoint(fields[4])},
                        fields[5]);
    // The id is used below to find the files that are deleted, so nothing that fails IsSessionId
    // may get past this line.
    if (fields[0] != "session" || fields.size() != 3 || !IsSessionId(fields[1])) continue;
    const std::string &id = fields[1], &how = fields[2];
    // An open session is kept as waiting even if the service doesn't know it; in that case it is
    // also named in the answer.
    if (how == "open") waiting.push_back(id);
    if (how == "open" && !sessions_.Find(id)) unknown += id + "\r\n";
    // Any word but "stopped" and "lost" counts as delivered. For "open" the value is worked out
    // too, but the next condition keeps it from being used.
    const auto end = how == "stopped" ? TSessionStore::Ended::Stopped
                     : how == "lost"  ? TSessionStore::Ended::Lost
                                      : TSessionStore::Ended::Delivered;
    // The files go only when TakeEnd has accepted the end.
    if (how != "open" && sessions_.TakeEnd(id, end)) TSessionFiles(settings_.Data, id).Delete();
  }
  store_.NoteListener(listener);
  // Must come before EndHold: once sessions may leave, those who said no have to be known already.
  store_.TakeWhoSaidNo(people);
  // 0 means that no usable "clock" line came, and nothing is compared.
  if (clock) sessions_.CompareClock(clock, machine);
  // Without a "mark" line the hold goes on, so a program can spread what it tells over several
  // posts. It stands before RiseAbove because the program sent the mark that was valid until now.
  if (!mark.empty()) store_.EndHold(mark, waiting, listener);
  store_.RiseAbove(former); // this gives another mark
  SendText(response, "Told\r\n" + unknown);
}

void TProgramRoutes::Download(const httplib::Request &request, httplib::Response &response) {
  const std::string name = request.matches[1];
  int64_t begin = 0;
  // The first piece is read before the answer begins, as a 404 can't be sent any more once the
  // content is under way.
  std::optional<std::string> first = store_.ReadDelivery(name, begin);
  if (!first) {
    response.status = 404;
    return;
  }
  // The provider runs after this method has returned, so it owns the name, the position and the
  // next piece. It is called again and again: each call writes the piece at hand and reads the one
  // after it.
  response.set_chunked_content_provider(
      "text/plain", [this, name, position = begin, lines = std::move(*first)](size_t, httplib::DataSink &sink) mutable {
        // An empty piece is the regular end, while nullopt means that the delivery is gone. A
        // delivery without lines thus ends properly at the first call.
        if (lines.empty()) {
          sink.done();
          return true;
        }
        if (!sink.write(lines.data(), lines.size())) return false;
        std::optional<std::string> next = store_.ReadDelivery(name, position);
        if (!next) return false; // deleted meanwhile: the download must not look whole
        lines = std::move(*next);
        return true;
      });
}

void TProgramRoutes::Statistics(const httplib::Request &request, httplib::Response &response) {
  // Without a "?" find gives npos, for which substr would throw. The smaller value is then the
  // length, 14 for "/qv/statistics", and the text is empty.
  const size_t query = std::min(request.target.find('?'), request.target.size());
  store_.SaveStatistics(Base64Param(request, "CampaignID"), request.target.substr(query));
  SendText(response, "OK\r\n");
}

void TProgramRoutes::Session(const httplib::Request &request, httplib::Response &response) {
  const std::string known = request.get_param_value("StatID");
  // The body is saved whether or not the post names a record.
  store_.SaveStatistics(request.get_param_value("TRKID"), request.body);
  const auto number = [&](const char *name) { return converttoint(request.get_param_value(name)); };
  // The record gets the time of this service's clock, not one sent by the program. SentBefore
  // finds it later by its id or by its message.
  if (const std::string record = request.get_param_value("record"); !record.empty())
    store_.SaveRecord(record, {number("recordsize"), number("recordpeople"), std::time(nullptr)},
                      request.get_param_value("message"));
  // A StatID that was sent comes back unchanged, so later posts keep the same name; only a first
  // post gets a new one.
  SendText(response, "statid=" + HTTPEncode(known.empty() ? NewSecretName() : known) + "\r\n");
}

void TProgramRoutes::Usage(const httplib::Request &request, httplib::Response &response) {
  // ZIP archives begin with these two letters; nothing else of the content is checked.
  if (!request.body.starts_with("PK")) {
    response.status = 400;
    return SendText(response, "No archive\r\n");
  }
  const std::string folder = AddEndSlash(settings_.Data) + "Usage/";
  ForcePath(folder);
  // The secret name keeps archives of the same day apart, so none overwrites another.
  WriteFile(folder + FormatDateTime("yyyymmdd-", TDateTime::Now()) + NewSecretName() + ".zip", request.body);
  SendText(response, "use OK");
}

void TProgramRoutes::Support(const httplib::Request &request, httplib::Response &response) {
  if (request.get_param_value("code").empty()) {
    response.status = 400;
    return SendText(response, "No code\r\n");
  }
  std::string line = FormatDateTime("yyyy-mm-dd hh:nn:ss", TDateTime::Now());
  // The parameters are kept sorted by name, and one that was sent twice gives two fields.
  for (const auto &[name, value] : request.params) line += "\t" + TrimCtrlChars(name + "=" + value);
  // Requests can run at the same time; the lock keeps their lines from mixing. The line is built
  // before it, so others wait only for the writing.
  const std::lock_guard lock(supportMutex_);
  std::ofstream file(AddEndSlash(settings_.Data) + "Support.txt", std::ios::app | std::ios::binary);
  // The flush belongs to the test: without it a full disk might show only when the file is closed,
  // and nobody would hear of it.
  if (!(file << line << "\r\n" << std::flush)) response.status = 500;
  SendText(response, "OK\r\n");
}

void TProgramRoutes::Bounces(const httplib::Request &request, httplib::Response &response) {
  std::string lines;
  const bool times = request.get_param_value("times") == "1"; // older programs would take them for causes
  // The lines of the sessions follow each other in the order asked, with nothing between to tell
  // which session they belong to.
  for (const std::string &session : SessionsParam(request)) lines += store_.ReadBounces(session, times);
  SendText(response, lines);
}

void TProgramRoutes::Complaints(const httplib::Request &request, httplib::Response &response) {
  int64_t last = converttoint(request.get_param_value("after"));
  // Read before the answer is put together, so that its first line carries the tag as it stands
  // after the call.
  const std::string lines = store_.ReadComplaints(last);
  SendText(response, std::to_string(last) + "\r\n" + lines);
}
