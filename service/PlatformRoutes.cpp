/*
 * Answers the requests by which a program uploads, confirms, withdraws and follows its sessions,
 * and serves the page where a person cancels a session or lets it leave. The store holds each
 * session's stage, which decides what a request may do; its recipients and other data lie in
 * files. Requests that change these files for the program take the lock taking_ first. Most
 * answers are made from a row that is read after the change, so a repeated request learns the
 * present state.
 */
#include "service/PlatformRoutes.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "service/MergeMessage.h"
#include "service/MissedPeople.h"
#include "service/SessionFiles.h"
#include "shared/Archive.h"
#include "shared/Dates.h"
#include "shared/Strings.h"
#include <algorithm>
#include <ctime>
#include <fmt/format.h>
#include <fstream>

namespace {

// The limit in bytes for one form field, and how many sessions one question for numbers may name.
constexpr size_t longestField = 4096, mostIds = 10;
constexpr int cancelledByUser = 5, interrupted = 8; // among the reasons of a session that isn't sent

void SetText(httplib::Response &response, const std::string &text) {
  response.set_content(text, "text/plain; charset=utf-8");
}

/// Programs write UTC, with "Z" at its end; older ones write the time of this machine.
int64_t UnixTimeOf(const std::string &time) {
  // The first reading takes only what is marked as UTC, the second one takes the text as local
  // time.
  const TDateTime utc = DecodeDateISO8601(time, true), date = utc ? utc : LocalToUTC(DecodeDateISO8601(time));
  // A time that can't be read either way becomes the present one.
  return date ? date.Milliseconds() / 1000 : std::time(nullptr);
}

std::string DateOf(int64_t unixTime) {
  return FormatDateTime("dd/mm/yyyy hh:nn", UTCToLocal(TDateTime::FromUnixTime(unixTime * 1000)));
}

/// For people whose clocks may show another zone than that of this machine.
std::string TimeWithZone(int64_t unixTime) {
  const std::time_t time = unixTime;
  std::tm local = {};
  localtime_r(&time, &local);
  char text[64];
  // Gives for instance "2024-05-01 14:30 (UTC+0200)". strftime returns the length that it wrote,
  // which is the length of the string.
  return {text, std::strftime(text, sizeof text, "%Y-%m-%d %H:%M (UTC%z)", &local)};
}

/// Goes when nobody has taken it.
struct TUploadFile {
  explicit TUploadFile(std::string name) : path(std::move(name)), stream(path, std::ios::binary) {}
  ~TUploadFile() { DeleteFile(path); }
  // Declared before the stream, which is opened by this name: members are initialized in the order
  // of their declaration.
  std::string path;
  std::ofstream stream;
};

std::string NamesOfAwaited(const TLife &life) {
  std::string names;
  for (const auto &[lists, person] : life.Awaited) names += (names.empty() ? "" : ", ") + person;
  return names;
}

/// As the program reads it; see routing/RoutingRecords.h there.
std::string SectionOf(const TSessionRow &session, const TMissedPeople &missed, const TLife &life) {
  // These numbers go into the answer as they are, so the program depends on their values.
  enum { Waiting = -1, Held = 0, Sending = 1, Stopped = 2, Scheduled = 3 };
  const bool waits = session.Stage == SessionStage::Confirmed, isAsking = session.Stage == SessionStage::Asking;
  const bool isBroken = session.Stage == SessionStage::Broken;
  const bool isStopped = session.Stage == SessionStage::Stopped || isBroken;
  const bool hasEnded = isStopped || session.Stage == SessionStage::Done;
  // The first condition that fits wins. A session that is done also ends up as Sending here;
  // "finished=true" below tells the two apart.
  const int state = isStopped                            ? Stopped
                    : isAsking                           ? Held
                    : !waits                             ? Sending
                    : session.Start > std::time(nullptr) ? Scheduled
                                                         : Waiting;
  // A negative Delivered counts as nobody.
  const int64_t done = std::max<int64_t>(session.Delivered, 0) + session.Bounced,
                time = session.Chosen ? session.Chosen : std::max(session.Created, session.Start);
  // Whoever unsubscribed meanwhile was neither.
  const int64_t percent = session.Stage == SessionStage::Done ? 100
                          : session.Recipients > 0            ? done * 100 / session.Recipients
                                                              : 0;
  std::string text =
      fmt::format("[{}]\r\nstate={}\r\ndate={}\r\nutc={}\r\nrecipients_no={}\r\nnpai={}\r\npercent={}\r\n", session.Id,
                  state, DateOf(time), EncodeDateISO8601(TDateTime::FromUnixTime(time * 1000), true),
                  session.Recipients, session.Bounced, percent);
  // In the same example, with 2 people left out, 200 - 153 - 2 = 45 are waiting.
  const int64_t left = session.Recipients - done - static_cast<int64_t>(missed.LeftOut.size());
  if (!hasEnded && (!isAsking || session.IsLate) && left > 0) text += fmt::format("waiting={}\r\n", left);
  if (state == Scheduled) text += fmt::format("leavesin={}\r\n", session.Start - std::time(nullptr));
  if (!hasEnded && !isAsking && !session.Problem.empty()) {
    // The answer has one value per line, so a line break inside the problem would begin a new line
    // of it.
    text += "problem=" + TrimCtrlChars(Replace(session.Problem, "\r\n", " ")) + "\r\n";
    if (session.HeldUp > 0) text += fmt::format("heldup={}\r\n", session.HeldUp);
  }
  if (waits && session.AwaitsOthers && !life.Awaited.empty()) text += "awaited=" + NamesOfAwaited(life) + "\r\n";
  // Only while the session waits for its time or for an answer: the page for cancelling asks for
  // this value.
  if (waits || isAsking) text += "authid=" + session.AuthId + "\r\n";
  if (isStopped || isAsking) text += fmt::format("reason={}\r\n", isBroken || isAsking ? interrupted : cancelledByUser);
  if (!missed.Doubtful.empty()) text += fmt::format("indoubt={}\r\n", fmt::join(missed.Doubtful, " "));
  if (!missed.LeftOut.empty()) text += fmt::format("leftout={}\r\n", fmt::join(missed.LeftOut, " "));
  if (session.HasForgotten()) text += "forgotten=true\r\n";
  if (hasEnded) text += fmt::format("overfor={}\r\nfinished=true\r\n", std::time(nullptr) - session.Since);
  return text + "\r\n";
}

} // namespace

void TPlatformRoutes::AddTo(TWebServer &server) {
  // Makes a handler out of a method. It keeps a pointer to this object, which therefore has to
  // live as long as the server uses its routes.
  const auto bind = [this](auto method) {
    return [this, method](const httplib::Request &request, httplib::Response &response) {
      (this->*method)(request, response);
    };
  };
  server.Route("GET", "/getnumbers2", bind(&TPlatformRoutes::Numbers));
  // People come here from a link, without the program. GET shows the page, POST carries the
  // answer, and Cancel checks the secret itself.
  for (const char *method : {"GET", "POST"})
    server.Route(method, "/cancelCampaign2", bind(&TPlatformRoutes::Cancel), RouteFor::Everybody);
  server.Route("GET", "/qv/date", [](const httplib::Request &, httplib::Response &response) {
    SetText(response, EncodeDateISO8601(UTCTimeNow(), true));
  });
  server.Upload("/submit", [this](const httplib::Request &request, httplib::Response &response,
                                  const httplib::ContentReader &read) { Submit(request, response, read); });
  // Without a deliverer only previews can be submitted, and there is nothing to confirm or
  // withdraw.
  if (!deliverer_) return;
  server.Route("POST", "/confirmUpload", bind(&TPlatformRoutes::Confirm));
  server.Route("POST", "/withdrawUpload", bind(&TPlatformRoutes::Withdraw));
  server.Route("POST", "/leaveOut", bind(&TPlatformRoutes::LeaveOut));
}

/// The archive goes to the disk as it comes.
void TPlatformRoutes::Submit(const httplib::Request &request, httplib::Response &response,
                             const httplib::ContentReader &read) {
  if (!request.is_multipart_form_data()) { // the library can't hand out the parts of anything else
    response.status = 400;
    return;
  }
  TUploadFile file(TSessionFiles::NewUpload(settings_.Data));
  std::map<std::string, std::string> fields;
  std::string name;
  // Either function ends the reading by returning false, and then `whole` is false. Content goes
  // to the field named by the latest part, the archive straight to the file. Parts with the same
  // name are joined, and the limit holds for their sum.
  const bool whole = read(
      [&](const httplib::MultipartFormData &part) {
        name = part.name;
        return fields.size() < 100;
      },
      [&](const char *bytes, size_t size) {
        if (name == "File") return static_cast<bool>(file.stream.write(bytes, static_cast<std::streamsize>(size)));
        return fields[name].append(bytes, size).size() <= longestField;
      });
  // Closed before the stream is checked: the last buffered bytes are written only now, so a full
  // disk may show as late as this.
  file.stream.close();
  if (!whole || !file.stream) {
    response.status = whole ? 507 : 400;
    return;
  }
  if (!IsSessionId(fields["RoutingCmpID"])) {
    response.status = 400;
    return;
  }
  if (fields["Mode"] == "preview") previews_.Add(fields["RoutingCmpID"], file.path);
  else if (deliverer_) Take(file.path, fields);
  else return void(response.status = 404);
  // This says only that the upload has come. If Take has refused it, the program learns so when it
  // confirms.
  SetText(response, fields["RoutingCmpID"] + " : Upload received\r\n");
}

void TPlatformRoutes::Take(const std::string &archive, const std::map<std::string, std::string> &fields) {
  const auto field = [&](const char *name) {
    const auto found = fields.find(name);
    return found == fields.end() ? "" : found->second;
  };
  const std::string id = field("RoutingCmpID");
  // Held to the end, so that the same upload coming twice at once isn't unpacked twice: the second
  // one waits and then finds the new stage.
  const std::lock_guard lock(taking_);
  const std::optional<TSessionRow> session = store_.Find(id);
  if (!session || session->Stage != SessionStage::Announced) return; // the same once more, or nobody's
  const TSessionFiles files(settings_.Data, id);
  const std::string chosen = field("ChosenTime");
  try {
    const int64_t recipients = files.Take(archive);
    // The archive's own count has to agree with the number that the program gave, or a part of the
    // list would be missing unnoticed.
    if (recipients != converttoint(field("NbRecipients"))) throw EBadUpload("Recipients are missing");
    // When the store doesn't accept the upload, nothing returns here and the files are deleted at
    // the end, as after a refusal.
    if (store_.Upload(id, recipients, field("Mode") == "test", UnixTimeOf(field("ScheduledSend")),
                      chosen.empty() ? 0 : UnixTimeOf(chosen)))
      return;
  } catch (const EFileError &) {
    files.Delete(); // this disk: the program may try again
    throw;
  } catch (const ETovarelle &error) {
    fmt::print(stderr, "Session {} refused: {}\n", id, error.what());
    // Unlike trouble with the disk, this lies in the upload itself, so the session isn't kept open
    // for another try.
    store_.Refuse(id);
  }
  files.Delete();
}

void TPlatformRoutes::Confirm(const httplib::Request &request, httplib::Response &response) {
  const std::string id = request.get_param_value("id"), latest = request.get_param_value("NotAfter");
  // No NotAfter means no limit. After the limit nothing is confirmed, but the answer still tells
  // the stage.
  const bool isTooLate = !latest.empty() && std::time(nullptr) > UnixTimeOf(latest);
  if (!isTooLate && store_.Confirm(id)) deliverer_->Wake();
  const std::optional<TSessionRow> session = store_.Find(id);
  // An unknown session is treated like one whose upload hasn't come. So the conditions below reach
  // session->Start only when there is a session.
  const SessionStage stage = session ? session->Stage : SessionStage::Announced;
  const bool isRefused = stage == SessionStage::Stopped || stage == SessionStage::Refused;
  // What has gone beyond the confirmation, a finished session for instance, also answers "Upload
  // Confirmed": asking twice does no harm.
  const char *verdict = stage == SessionStage::Announced  ? "Upload not found"
                        : stage == SessionStage::Uploaded ? "Upload Not Confirmed"
                        : isRefused                       ? "Upload Refused"
                        : stage == SessionStage::Confirmed && session->Start > std::time(nullptr) ? "Session Pending"
                                                                                                  : "Upload Confirmed";
  SetText(response, id + " : " + verdict);
}

void TPlatformRoutes::LeaveOut(const httplib::Request &request, httplib::Response &response) {
  const std::string id = request.get_param_value("id");
  if (!IsSessionId(id)) {
    response.status = 400;
    return;
  }
  const std::lock_guard lock(taking_); // others may name more people
  // Reads the session anew at each call, since it is asked before the addresses are written and
  // again after that.
  const auto verdict = [&] {
    const std::optional<TSessionRow> session = store_.Find(id);
    const bool isHeld = session && session->Waits(store_.Life());
    switch (session ? session->Stage : SessionStage::Announced) {
    case SessionStage::Announced:
    case SessionStage::Uploaded: return " : Upload not found"; // whom it writes to isn't settled
    case SessionStage::Confirmed: return isHeld ? " : Session Held" : " : Session Pending";
    case SessionStage::Sending: return isHeld ? " : Session Held" : " : Session Not Pending"; // held: it goes on later
    case SessionStage::Asking: return " : Session Asking";
    case SessionStage::Done: return store_.Missed(id).Doubtful.empty() ? " : Session Over" : " : Session In Doubt";
    case SessionStage::Broken: return " : Session In Doubt";
    default: return " : Upload Refused";
    }
  };
  const std::string_view before = verdict();
  // The names are kept when the session is held, pending, asking or already being sent. In the
  // other cases the body is ignored and only the verdict goes back.
  if (before.starts_with(" : Session") && before != " : Session Over" && before != " : Session In Doubt") {
    const std::vector<std::string> addresses = ParseTokens(request.body, "\r\n");
    try {
      TSessionFiles(settings_.Data, id).LeaveOut(addresses);
    } catch (const EFileError &) { // the disk is full, say: the program tells of them again until there is room
      // The deliverer gets the names directly, as the file may not have them. It exists here,
      // since this route is added only with one. The exception goes on, so the program doesn't
      // take the request for done.
      deliverer_->LeaveOut(id, addresses);
      throw;
    }
  }
  // Asked again: whoever begins meanwhile looks into the file once more.
  SetText(response, id + verdict());
}

void TPlatformRoutes::Withdraw(const httplib::Request &request, httplib::Response &response) {
  const std::string id = request.get_param_value("id");
  if (!IsSessionId(id)) {
    response.status = 400;
    return;
  }
  const std::lock_guard lock(taking_); // an upload that is being looked at comes first
  // Refuse is tried first. Only with "all=1" may Stop end a session that Refuse doesn't take.
  const bool isStopped = store_.Refuse(id) || (request.get_param_value("all") == "1" && store_.Stop(id));
  const std::optional<TSessionRow> session = store_.Find(id);
  if (!session) return SetText(response, id + " : Upload not found"); // of a former life: who knows
  // One that was stopped before counts too, so a repeated request gets the same answer.
  const bool isOver = isStopped || session->Stage == SessionStage::Stopped;
  if (isOver) TSessionFiles(settings_.Data, id).Delete();
  SetText(response, id + (isOver ? " : Upload Refused" : " : Upload Confirmed"));
}

void TPlatformRoutes::Numbers(const httplib::Request &request, httplib::Response &response) {
  std::string text;
  std::vector<std::string> ids = ParseTokens(request.get_param_value("ids"), " +;");
  // If the clock was set back, the stored time may lie ahead; the answer never names a time after
  // the present one.
  const int64_t since = std::min<int64_t>(store_.AloneSince(), std::time(nullptr));
  // Further ids are dropped without a word, so a program with more of them has to ask in portions.
  ids.resize(std::min(ids.size(), mostIds));
  // An unknown id gets a section that says since when this store could have known it. A session
  // that is known but not yet confirmed, or refused, gets none.
  for (const std::string &id : ids)
    if (const auto session = store_.Find(id); !session && IsSessionId(id))
      text += fmt::format("[{}]\r\nunknownsince={}\r\nnow={}\r\n\r\n", id,
                          EncodeDateISO8601(TDateTime::FromUnixTime(since * 1000), true),
                          EncodeDateISO8601(UTCTimeNow(), true));
    else if (session && session->Stage >= SessionStage::Confirmed && session->Stage != SessionStage::Refused)
      text += SectionOf(*session, store_.Missed(session->Id), store_.Life());
  SetText(response, text);
}

void TPlatformRoutes::Cancel(const httplib::Request &request, httplib::Response &response) {
  const auto language =
      TPageTexts::LanguageOf(request.get_param_value("lng"), request.get_header_value("Accept-Language"));
  const TPageVisitor visitor{.Language = language};
  const std::string id = request.get_param_value("id"), authId = request.get_param_value("authid");
  const std::optional<TSessionRow> session = store_.Find(id);
  // The address of this page holds the secret, which the browser would otherwise pass on to a page
  // that is opened from here.
  response.set_header("Referrer-Policy", "no-referrer");
  // Only the style inside the page is allowed, no scripts or pictures, and no other page may show
  // this one in a frame.
  response.set_header("Content-Security-Policy",
                      "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'");
  const auto show = [&](const std::string &page) { response.set_content(page, "text/html; charset=utf-8"); };
  // An unknown session and a wrong secret give the same page, so the answer doesn't tell which ids
  // exist.
  if (!session || !IsSecret(authId, session->AuthId)) {
    response.status = 404;
    return show(pages_.NoLink(visitor));
  }
  const auto showSent = [&] {
    show(session->Start > std::time(nullptr) ? pages_.LeavesLater(visitor, TimeWithZone(session->ShownStart()))
                                             : pages_.Answered(visitor, true));
  };
  const std::string action = "?id=" + id + "&authid=" + authId, answer = request.get_param_value("answer");
  const bool leaves = answer == "send";
  // Each acts only on the stage that it belongs to: what comes twice, or after somebody else's answer, changes nothing.
  if (request.method == "POST") {
    // A POST without an answer comes from the question whether to cancel. A "no" to the question
    // whether to send stops a confirmed session only if it awaits others or is held. A GET gets
    // none of this: opening the link changes nothing.
    const bool isPlanned = answer.empty() || (!leaves && (session->AwaitsOthers || session->IsHeld));
    if (isPlanned && store_.Stop(id)) TSessionFiles(settings_.Data, id).Delete();
    // Does nothing unless the session is asking, so it doesn't get in the way of the stop above.
    if (!answer.empty() && !leaves) GiveUp(store_, settings_.Data, id);
    if (leaves && store_.Release(id, std::time(nullptr))) {
      if (deliverer_) deliverer_->Wake();
      return showSent();
    }
  }
  // Read again, because the answer may just have changed the stage, and the page has to show the
  // new one.
  const TSessionRow now = *store_.Find(id);
  const std::string awaited = now.AwaitsOthers ? NamesOfAwaited(store_.Life()) : "";
  const bool isAsking = now.Stage == SessionStage::Asking;
  // Here the question is whether to send at all. An asking session that isn't late may have left
  // in part; otherwise the reason depends on whether its start is still ahead. The number shown
  // leaves out those who surely have the message.
  if (isAsking || (now.Stage == SessionStage::Confirmed && (now.IsHeld || !awaited.empty())))
    return show(pages_.AskToSend(visitor, action,
                                 isAsking && !now.IsLate          ? WhyAsked::MayHaveLeft
                                 : now.Start > std::time(nullptr) ? WhyAsked::Unconfirmed
                                                                  : WhyAsked::Late,
                                 CountWaiting(settings_.Data, now), awaited));
  switch (now.Stage) {
  case SessionStage::Confirmed:
    // Whoever says "send" a second time finds the session released already, and falls through to
    // the same page as the first time.
    if (!leaves) return show(pages_.AskToCancel(visitor, action, now.Recipients));
    [[fallthrough]];
  // Sending has begun, so a wish to cancel gets the page for one that came too late.
  case SessionStage::Sending: return leaves ? showSent() : show(pages_.Cancelled(visitor, false));
  case SessionStage::Done:
  case SessionStage::Broken: return show(pages_.Answered(visitor, false));
  case SessionStage::Stopped:
  case SessionStage::Refused: return show(pages_.Cancelled(visitor, true));
  default: return show(pages_.NoLink(visitor));
  }
}
