/*
 * Serves the recipients over HTTP with several loops, each a thread that drives its own
 * libmicrohttpd daemon on the same listening socket. For a request the library calls Begin, then
 * Handle several times, then End. Handle gets the answer from the routes; if it holds a hit, the
 * request waits in waiting_ until Run has stored all waiting hits together, and only then is it
 * answered. While a loop runs, its connections and requests are touched by its thread alone and
 * need no lock; the store, routes, places and faults are shared by all loops.
 */
#include "service/RecipientServer.h"
#include "base/Errors.h"
#include "service/ListeningSocket.h"
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fmt/format.h>
#include <microhttpd.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <unordered_set>

namespace {

constexpr unsigned mostLoops = 8, mostConnections = 8000, idleSeconds = 5;
// The library's idle time starts anew with every byte, so a client that sends a little now and
// then would never reach it. These limits count from the start of the connection or the end of its
// last request, whatever arrives meanwhile.
constexpr std::time_t secondsOfRequest = 20, secondsWhenCrowded = 6;
constexpr std::chrono::milliseconds longestEnd{300};
constexpr size_t largestBody = 64 << 10;
// For address and headers. Above 32 KB the library takes it from the system and gives it back when the connection ends:
// thousands of them would scatter over the heap otherwise.
constexpr size_t memoryOfConnection = 40 << 10;

// A transparent picture of one pixel.
constexpr std::string_view openingPicture("GIF89a\x01\0\x01\0\x80\0\0\0\0\0\0\0\0!\xF9\x04\x01\0\0\0\0,\0\0\0\0"
                                          "\x01\0\x01\0\0\x02\x02\x44\x01\0;",
                                          43);

// Must stand before pageHeaders, which keeps a pointer into this string: within a file, variables
// are initialized in order. The digest has to be changed together with PageScript, or browsers
// refuse the script.
const std::string pagePolicy = fmt::format(
    "default-src 'none'; style-src 'unsafe-inline'; script-src 'sha256-{}'; frame-ancestors *", PageScriptDigest);
const std::pair<const char *, const char *> pageHeaders[] = {{"Content-Type", "text/html; charset=utf-8"},
                                                             {"Content-Security-Policy", pagePolicy.c_str()},
                                                             {"Referrer-Policy", "no-referrer"}};

/// How many connections the system lets this process have.
unsigned AllowedConnections() {
  // Raises the soft limit as far as needed and permitted, then keeps 200 handles back. With a hard
  // limit of 4096, 3896 connections remain; with a very high one, 8200 handles are wanted and 8000
  // connections result, also when the soft limit was higher before.
  constexpr rlim_t forTheRest = 200; // files, and the connections of programs
  rlimit files{};
  if (getrlimit(RLIMIT_NOFILE, &files) != 0) return 500;
  const rlim_t wanted = std::min<rlim_t>(files.rlim_max, mostConnections + forTheRest);
  if (files.rlim_cur < wanted) {
    files.rlim_cur = wanted;
    setrlimit(RLIMIT_NOFILE, &files);
  }
  return static_cast<unsigned>(std::clamp<rlim_t>(files.rlim_cur, forTheRest + 10, wanted) - forTheRest);
}

// The view points into the library's memory, so it is good only during the request. Its text ends
// with a zero byte even when the header is absent, which strtoull in Handle relies on.
std::string_view HeaderOf(MHD_Connection *connection, const char *name) {
  const char *value = MHD_lookup_connection_value(connection, MHD_HEADER_KIND, name);
  return value ? value : "";
}

/// Hands on the first bytes of a text, then breaks the connection.
struct TCutText {
  std::string text;
  static ssize_t Read(void *cut, uint64_t position, char *buffer, size_t size) {
    const std::string &text = static_cast<TCutText *>(cut)->text;
    if (position >= text.size()) return MHD_CONTENT_READER_END_WITH_ERROR;
    return static_cast<ssize_t>(text.copy(buffer, size, position));
  }
};

using TResponse = std::unique_ptr<MHD_Response, decltype(&MHD_destroy_response)>;

// For a cut text the announced size is one byte more than the body, so the client always notices
// the break: 100 bytes cut at 10 announce 101 and send 10. The text is copied in both cases,
// because the library sends it after this call has returned.
TResponse MakeResponse(std::string_view body, std::optional<size_t> cut) {
  if (!cut)
    return {MHD_create_response_from_buffer(body.size(), const_cast<char *>(body.data()), MHD_RESPMEM_MUST_COPY),
            MHD_destroy_response};
  return {MHD_create_response_from_callback(body.size() + 1, 1024, TCutText::Read,
                                            new TCutText{std::string(body.substr(0, *cut))},
                                            [](void *text) { delete static_cast<TCutText *>(text); }),
          MHD_destroy_response};
}

} // namespace

// What one request remembers between the calls of Handle. While answer.Hit is set and waiting_
// points here, the request can't be answered yet; `lost` tells afterwards that the hit couldn't be
// stored.
struct TRecipientServer::TRequest {
  std::string target;
  size_t bodySize = 0;
  bool begun = false, decided = false, lost = false;
  TVisitAnswer answer;
};

class TRecipientServer::TLoop {
public:
  TLoop(const TRecipientServer &server, int listeningSocket, unsigned connections);
  ~TLoop();
  /// Whoever has begun to ask still gets his answer. Others wait, when systemd holds the port.
  void BeginEnd() { eventfd_write(end_, 1); }

private:
  struct TConnection {
    int socket;
    std::time_t since; // the end of its last request
  };
  struct TCallbacks; // what the library calls
  void Run();
  void KeepHits();
  void EndSlowConnections(std::time_t now);
  /// False ends the connection.
  bool Handle(MHD_Connection *connection, TRequest &request, const char *method, size_t &bodyBytes);
  bool Send(MHD_Connection *connection, const TRequest &request) const;

  const TRecipientServer &server_;
  std::unordered_set<TConnection *> connections_;
  const size_t mostConnections_;
  bool isEnding_ = false;
  bool closed_ = false;             // a connection was, in the last run
  std::vector<TRequest *> waiting_; // for their hits to be kept
  // A member only to reuse its memory from one batch to the next.
  std::vector<THit> hits_;
  int end_;
  MHD_Daemon *daemon_;
  std::thread thread_;
};

struct TRecipientServer::TLoop::TCallbacks {
  // Called before the headers are read. Here the target still has its query, which the address
  // given to Handle lacks; the returned object comes back as `request` in the later calls.
  static void *Begin(void *, const char *target, MHD_Connection *) { return new TRequest{.target = target}; }

  static MHD_Result Handle(void *loop, MHD_Connection *connection, const char *, const char *method, const char *,
                           const char *, size_t *bodyBytes, void **request) {
    const bool goesOn =
        static_cast<TLoop *>(loop)->Handle(connection, *static_cast<TRequest *>(*request), method, *bodyBytes);
    return goesOn ? MHD_YES : MHD_NO;
  }

  // The client may leave while its hit waits, so the request must go from waiting_ before it is
  // deleted, or KeepHits would use a dead pointer. The new time gives the next request on the same
  // connection its full span.
  static void End(void *loop, MHD_Connection *connection, void **request, MHD_RequestTerminationCode) {
    std::erase(static_cast<TLoop *>(loop)->waiting_, *request);
    delete static_cast<TRequest *>(*request);
    const auto *info = MHD_get_connection_info(connection, MHD_CONNECTION_INFO_SOCKET_CONTEXT);
    static_cast<TConnection *>(info->socket_context)->since = std::time(nullptr);
  }

  // The library keeps the TConnection as the socket's context, where End finds it. The set owns
  // nothing by itself: the object is made at the start and deleted here at the end.
  static void Connection(void *loop, MHD_Connection *connection, void **kept, MHD_ConnectionNotificationCode code) {
    auto &connections = static_cast<TLoop *>(loop)->connections_;
    if (code == MHD_CONNECTION_NOTIFY_STARTED) {
      const auto *info = MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CONNECTION_FD);
      *kept = *connections.insert(new TConnection{info->connect_fd, std::time(nullptr)}).first;
    } else {
      connections.erase(static_cast<TConnection *>(*kept));
      delete static_cast<TConnection *>(*kept);
      static_cast<TLoop *>(loop)->closed_ = true;
    }
  }
};

// Without a thread of its own the daemon does nothing until Run calls MHD_run, so no callback sees
// a half-built loop. The thread starts last, when the daemon and end_ have been checked.
TRecipientServer::TLoop::TLoop(const TRecipientServer &server, int listeningSocket, unsigned connections)
    : server_(server), mostConnections_(connections), end_(eventfd(0, EFD_CLOEXEC)),
      daemon_(MHD_start_daemon(MHD_USE_EPOLL, 0, nullptr, nullptr, TCallbacks::Handle, this, MHD_OPTION_LISTEN_SOCKET,
                               listeningSocket, MHD_OPTION_CONNECTION_MEMORY_LIMIT, memoryOfConnection,
                               MHD_OPTION_CONNECTION_LIMIT, connections, MHD_OPTION_CONNECTION_TIMEOUT, idleSeconds,
                               MHD_OPTION_URI_LOG_CALLBACK, TCallbacks::Begin, nullptr, MHD_OPTION_NOTIFY_COMPLETED,
                               TCallbacks::End, this, MHD_OPTION_NOTIFY_CONNECTION, TCallbacks::Connection, this,
                               MHD_OPTION_END)) {
  if (end_ < 0 || !daemon_) throw ETovarelle("No connections can be served");
  thread_ = std::thread([this] { Run(); });
}

// The thread returns only after BeginEnd, so that must have been called before, or join waits
// forever. The daemon may be stopped only when nobody runs it any more; its last callbacks still
// use connections_ and waiting_.
TRecipientServer::TLoop::~TLoop() {
  thread_.join();
  MHD_stop_daemon(daemon_);
  close(end_);
}

/// The library could wait for events itself, but then it forgets events that came when there are many.
void TRecipientServer::TLoop::Run() {
  pollfd events[] = {{end_, POLLIN, 0}, {MHD_get_daemon_info(daemon_, MHD_DAEMON_INFO_EPOLL_FD)->epoll_fd, POLLIN, 0}};
  std::time_t lastCheck = 0;
  for (std::chrono::steady_clock::time_point end;;) {
    // The event is never read and stays signalled, so the exchange lets this happen once. The
    // quiesced daemon accepts nobody new and hands back the listening socket, which is then ours
    // to close.
    if (events[0].revents != 0 && !std::exchange(isEnding_, true)) {
      close(MHD_quiesce_daemon(daemon_));
      end = std::chrono::steady_clock::now() + longestEnd;
    }
    if (isEnding_ && (connections_.empty() || std::chrono::steady_clock::now() > end)) return;
    MHD_run(daemon_);
    // Requests whose hits were just stored are ready for their answers, so the library runs again
    // at once instead of waiting for an event that might not come.
    if (!waiting_.empty()) {
      KeepHits();
      continue;
    }
    // Only a new run accepts connections again after there were as many as there may be.
    if (std::exchange(closed_, false)) continue;
    // At most once a second, however often events wake the loop.
    if (const std::time_t now = std::time(nullptr); now != lastCheck) EndSlowConnections(lastCheck = now);
    MHD_UNSIGNED_LONG_LONG wait = 0;
    // If the library names no timeout, only an event wakes the loop. Otherwise it sleeps a second
    // at most, so slow connections are checked in time: 5000 ms become 1000. During the end only
    // the daemon's events are polled, since end_ would wake it at once, and 10 ms steps keep
    // longestEnd in sight.
    const bool waits = MHD_get_timeout(daemon_, &wait) == MHD_YES;
    if (isEnding_) poll(events + 1, 1, 10);
    else poll(events, std::size(events), waits ? static_cast<int>(std::min<MHD_UNSIGNED_LONG_LONG>(wait, 1000)) : -1);
  }
}

// One call to the store serves all waiting requests, so they share its result: if it fails, each
// of them counts as lost. Clearing Hit is what lets Handle go on to the answer.
void TRecipientServer::TLoop::KeepHits() {
  hits_.clear();
  for (const TRequest *request : waiting_) hits_.push_back(*request->answer.Hit);
  const bool kept = server_.store_.AddHits(hits_);
  for (TRequest *request : waiting_) {
    request->answer.Hit.reset();
    request->lost = !kept;
  }
  waiting_.clear();
}

void TRecipientServer::TLoop::EndSlowConnections(std::time_t now) {
  // Above three quarters the patience drops from 20 to 6 seconds: of 1000 connections, from the
  // 751st on.
  const bool crowded = connections_.size() > mostConnections_ / 4 * 3;
  const std::time_t seconds = crowded ? secondsWhenCrowded : secondsOfRequest;
  // Only shut down, not closed: the handle belongs to the library, which notices the end in a
  // later run and calls Connection. That removes the entry, so the set doesn't change during this
  // loop.
  for (const TConnection *connection : connections_)
    if (connection->since < now - seconds) shutdown(connection->socket, SHUT_RDWR);
}

// Called first with the headers, then for each piece of the body, then without any, and again
// after a hit was stored. True without a queued response means that the request isn't finished.
bool TRecipientServer::TLoop::Handle(MHD_Connection *connection, TRequest &request, const char *method,
                                     size_t &bodyBytes) {
  const TVisit visit{method, request.target, HeaderOf(connection, "Accept-Language")};
  if (!request.begun) { // the headers are there
    request.begun = true;
    // A header that is absent or no number counts as 0 and passes; the size is then checked as the
    // body arrives. Exactly 64 KB is still accepted.
    const bool tooLarge = std::strtoull(HeaderOf(connection, "Content-Length").data(), nullptr, 10) > largestBody;
    const bool isVisit = visit.Method == "GET" || visit.Method == "POST" || visit.Method == "HEAD";
    if (!tooLarge && isVisit) return true;
    request.answer.Status = isVisit ? 413 : 405;
    return Send(connection, request);
  }
  if (bodyBytes > 0) { // nothing that is posted matters
    // Setting the count to 0 tells the library that the piece is used up. Beyond the limit the
    // connection ends without an answer.
    request.bodySize += std::exchange(bodyBytes, 0);
    return request.bodySize <= largestBody;
  }
  // The routes are asked once per request. Handle is called again after the hit is stored, and a
  // second question would make a second hit.
  if (!request.decided) {
    request.decided = true;
    request.answer = server_.routes_.AnswerOf(visit);
    if (request.answer.Hit) {
      const auto *info = MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CLIENT_ADDRESS);
      request.answer.Hit->Place = server_.places_.Find(*info->client_addr, HeaderOf(connection, "X-Forwarded-For"));
      waiting_.push_back(&request);
    }
  }
  if (request.answer.Hit) return true; // called again when it is kept
  // Only answers that bring a PageIfLost change, such as a "no" that has to be asked again. A
  // followed link still leads on, though its hit is lost.
  if (request.lost && !request.answer.PageIfLost.empty())
    request.answer = {.Status = 503, .Page = std::move(request.answer.PageIfLost)};
  return Send(connection, request);
}

bool TRecipientServer::TLoop::Send(MHD_Connection *connection, const TRequest &request) const {
  const TVisitAnswer &answer = request.answer;
  // The routes leave the page empty for an opening, so 200 without a page means the picture. A
  // redirect has no page either, but its status keeps it apart.
  const bool isPicture = answer.Status == 200 && answer.Page.empty();
  int status = answer.Status;
  std::string_view body = isPicture ? openingPicture : answer.Page;
  // Faults are looked up by path alone, without the query, and can replace the status, the content
  // or both. The headers still follow the real answer, except for "Allow".
  const auto fault =
      server_.faults_ ? server_.faults_->Take(request.target.substr(0, request.target.find('?'))) : std::nullopt;
  if (fault) {
    std::this_thread::sleep_for(std::chrono::milliseconds(fault->delay));
    if (fault->status != 0) status = fault->status;
    if (fault->content) body = *fault->content;
  }
  const TResponse response = MakeResponse(body, fault ? fault->cut : std::nullopt);
  const auto add = [&](const char *name, const char *value) { MHD_add_response_header(response.get(), name, value); };
  add("Cache-Control", "no-store");
  if (isPicture) add("Content-Type", "image/gif");
  if (isEnding_) add("Connection", "close"); // the next service answers what comes later
  if (status == 405) add("Allow", "GET, HEAD, POST");
  if (!answer.Location.empty()) add("Location", answer.Location.c_str());
  if (!answer.Page.empty())
    for (const auto &[name, value] : pageHeaders) add(name, value);
  // The queued response holds a reference of its own, so ours may be dropped on return.
  return MHD_queue_response(connection, static_cast<unsigned>(status), response.get()) == MHD_YES;
}

TRecipientServer::TRecipientServer(TStore &store, const TRecipientRoutes &routes, const TVisitorPlaces &places,
                                   TFaults *faults)
    : store_(store), routes_(routes), places_(places), faults_(faults) {}

// All loops are told before the first is joined, which happens when loops_ is destroyed after this
// body. They end side by side: eight loops take about 300 ms at most for open connections, not
// eight times that.
TRecipientServer::~TRecipientServer() {
  for (const auto &loop : loops_) loop->BeginEnd();
}

int TRecipientServer::Start(TListenAddress address) {
  const int socket = OpenListeningSocket(address);
  // An unknown number of processors is reported as 0 and gives two loops.
  const unsigned loops = std::clamp(std::thread::hardware_concurrency(), 2U, mostLoops);
  // Of four loops the first three get duplicates and the last the socket itself, so none is left
  // over. The allowed connections are shared out evenly, 8000 among eight loops as 1000 each.
  for (unsigned i = 0; i < loops; ++i) // each closes its own handle of the socket
    loops_.push_back(
        std::make_unique<TLoop>(*this, i + 1 < loops ? dup(socket) : socket, AllowedConnections() / loops));
  return address.Port;
}
