/*
 * Takes connections from the waiting room, sorts them by the secret into two pools of threads and
 * lets the library answer their requests there. The way is Receive, Serve, the handler set in the
 * constructor, then the route. MayAsk and IsTooLarge are asked twice for a request: in Serve, to
 * know that its body stays unread, and in that handler, which gives the refusal. Routes and
 * uploads have to be added before Start, because the threads read open_ and uploads_ without a
 * lock.
 */
#include "service/WebServer.h"
#include "service/ClientStream.h"
#include "service/ListeningSocket.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <algorithm>
#include <fmt/format.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr size_t threadsOfPrograms = 96, threadsOfStrangers = 16;
// With 16 strangers in threads, 16 more can wait; the next one is closed without an answer.
constexpr int mostStrangers = 32; // served or waiting for a thread
constexpr auto idleTime = 2s;     // a program's connection keeps its thread while it is open

constexpr size_t largestUpload = size_t{4} << 30, largestOfStrangers = 64 << 10;

} // namespace

bool IsSecret(std::string_view text, std::string_view secret) {
  // Differences are gathered and nothing returns early, so the time doesn't tell how many
  // characters were right. The length counts from the start: "abc" is refused for "abcd" although
  // all that is compared is equal.
  unsigned difference = text.size() == secret.size() ? 0 : 1;
  for (size_t i = 0; i < std::min(text.size(), secret.size()); ++i)
    difference |= static_cast<unsigned char>(text[i] ^ secret[i]);
  return difference == 0;
}

TWebServer::TWebServer(std::string secret, size_t largestBody, TFaults *faults)
    : secret_(std::move(secret)), largestBody_(largestBody), faults_(faults) {
  // The library has one limit for all requests, so it must let the largest upload through;
  // IsTooLarge holds the others to less.
  server_.set_payload_max_length(largestUpload);
  // Runs before the library reads the body. Unhandled lets it go on to the routes, Handled ends
  // the request with what is set here.
  server_.set_pre_routing_handler([this](const httplib::Request &request, httplib::Response &response) {
    const bool mayAsk = MayAsk(request);
    if (mayAsk && !IsTooLarge(request)) return httplib::Server::HandlerResponse::Unhandled;
    response.status = mayAsk ? 413 : 403;
    if (mayAsk) return httplib::Server::HandlerResponse::Handled;
    response.set_content("This service answers only programs that know its secret\r\n", "text/plain");
    return httplib::Server::HandlerResponse::Handled;
  });
  server_.set_exception_handler(
      [](const httplib::Request &request, httplib::Response &response, std::exception_ptr thrown) {
        try {
          std::rethrow_exception(thrown);
        } catch (const std::exception &error) {
          // The reason goes to the screen only; who asked gets a bare 500.
          fmt::print(stderr, "{}: {}\n", request.path, error.what());
        }
        response.status = 500;
      });
}

bool TWebServer::KnowsSecret(const httplib::Request &request) const {
  return IsSecret(request.get_header_value(ServiceSecretHeader), ServiceSecretValue(secret_));
}

bool TWebServer::MayAsk(const httplib::Request &request) const {
  // The whole path must match: an open "/pages/templates" doesn't open "/pages/templates/x".
  return KnowsSecret(request) ||
         std::ranges::any_of(open_, [&](const std::regex &path) { return std::regex_match(request.path, path); });
}

/// Bodies are held in memory, but for uploads. One that is sent in chunks or packed doesn't tell how much it will need.
bool TWebServer::IsTooLarge(const httplib::Request &request) const {
  // Upload adds nothing to open_, so being free of a limit here doesn't free a path from the
  // secret. The path is compared as plain text, so one with a pattern in it wouldn't be found.
  if (request.method == "POST" && std::ranges::find(uploads_, request.path) != uploads_.end()) return false;
  if (request.has_header("Transfer-Encoding") || request.has_header("Content-Encoding")) return true;
  // A missing length counts as 0. A stranger may send 65536 bytes, but not 65537.
  return request.get_header_value<uint64_t>("Content-Length") >
         (KnowsSecret(request) ? largestBody_ : largestOfStrangers);
}

void TWebServer::Upload(const std::string &path, httplib::Server::HandlerWithContentReader handler) {
  uploads_.push_back(path);
  server_.Post(path, std::move(handler));
}

void TWebServer::Route(const std::string &method, const std::string &path, httplib::Server::Handler handler,
                       RouteFor whom) {
  // Only the path is kept, not the method: what is opened for GET passes MayAsk for POST too.
  if (whom == RouteFor::Everybody) open_.emplace_back(path);
  if (faults_)
    handler = [faults = faults_, path, plain = std::move(handler)](const httplib::Request &request,
                                                                   httplib::Response &response) {
      faults->Answer(path, plain, request, response);
    };
  // Any method but "GET" is registered as a post.
  if (method == "GET") server_.Get(path, std::move(handler));
  else server_.Post(path, std::move(handler));
}

/// Programs call their lists of links and people a form, as the library for requests does by itself, and this one for answers
/// refuses long forms.
static void TakeAsText(httplib::Request &request) {
  // Short forms stay forms, so that the library still takes them apart into parameters.
  if (request.get_header_value<uint64_t>("Content-Length") <= CPPHTTPLIB_FORM_URL_ENCODED_PAYLOAD_MAX_LENGTH) return;
  if (!request.get_header_value("Content-Type").starts_with("application/x-www-form-urlencoded")) return;
  // Setting a header adds one more, so the old type has to go first.
  request.headers.erase("Content-Type");
  request.set_header("Content-Type", "text/plain");
}

void TWebServer::TServer::Serve(int socket, std::string begun, bool isProgram) {
  {
    // From here on Stop can find the connection and end its reading.
    const std::lock_guard lock(owner_.servedMutex_);
    owner_.served_.insert(socket);
  }
  TClientStream client(socket, std::move(begun));
  bool goesOn = true, closed = false, refused = false;
  // Ends also when Stop has taken the server's socket away, or when no further request begins
  // within idleTime.
  while (goesOn && !closed && !refused && svr_sock_ >= 0 && client.BeginRequest(idleTime)) {
    // The library calls this when it has the head but not yet the body: early enough to change the
    // type that decides how the body is read.
    goesOn = process_request(client, !isProgram, closed, [&](httplib::Request &request) {
      refused = !owner_.MayAsk(request) || owner_.IsTooLarge(request);
      TakeAsText(request);
    });
    goesOn &= isProgram;
  }
  // A refused body is still unread, and closing a socket with unread bytes can reset the
  // connection before the refusal has arrived.
  if (refused) client.Drain();
  {
    // Before the close: the system may give the number to a new connection at once, and Stop would
    // then shut down the wrong one.
    const std::lock_guard lock(owner_.servedMutex_);
    owner_.served_.erase(socket);
  }
  shutdown(socket, SHUT_RDWR);
  close(socket);
}

/// By the head alone: whether the library finds the secret there, too, is seen when the request is answered.
static bool HasSecret(std::string_view begun, const std::string &secret) {
  const std::string_view head = begun.substr(0, begun.find("\r\n\r\n"));
  // The line break before the name makes it count only at the start of a line, not within the
  // address or another header's value.
  const size_t name = PosFromNoCase(std::string("\n") + ServiceSecretHeader + ":", head);
  if (name == std::string::npos) return false;
  const std::string_view rest = head.substr(head.find(':', name) + 1);
  return IsSecret(TrimView(rest.substr(0, rest.find('\r'))), ServiceSecretValue(secret));
}

void TWebServer::Receive(int socket, std::string begun) {
  // Runs in the thread of the waiting room, so it only hands over. As that is the only thread that
  // counts strangers up, the check and the count can't be overtaken by another arrival.
  const bool isProgram = HasSecret(begun, secret_);
  if (!isProgram && strangersThere_ >= mostStrangers) return void(close(socket));
  if (!isProgram) ++strangersThere_;
  (isProgram ? programs_ : strangers_)->enqueue([this, socket, isProgram, begun = std::move(begun)] {
    server_.Serve(socket, begun, isProgram);
    if (!isProgram) --strangersThere_;
  });
}

int TWebServer::Start(TListenAddress address) {
  const int socket = OpenListeningSocket(address);
  // Serve answers only while the server has a socket, so this comes before any connection can
  // arrive.
  server_.SetSocket(socket);
  programs_ = std::make_unique<httplib::ThreadPool>(threadsOfPrograms);
  strangers_ = std::make_unique<httplib::ThreadPool>(threadsOfStrangers);
  // Last, since its thread may call Receive at once, which needs both pools.
  waiting_ = std::make_unique<TWaitingRoom>(
      socket, [this](int connection, std::string begun) { Receive(connection, std::move(begun)); });
  return address.Port;
}

void TWebServer::Stop() {
  // Nothing to do before Start or the second time, as when the destructor follows a call of Stop.
  if (!waiting_) return;
  // First of all, so that nothing new reaches the pools. This also closes the listening socket.
  waiting_.reset();
  server_.SetSocket(INVALID_SOCKET);
  {
    const std::lock_guard lock(servedMutex_);
    // Only reading ends: connections that wait for a next request wake up, while answers can still
    // be sent. Under the lock none of these sockets is closed meanwhile.
    for (const int socket : served_) shutdown(socket, SHUT_RD);
  }
  // Waits for the threads, so that afterwards no handler uses what the routes refer to.
  programs_->shutdown();
  strangers_->shutdown();
}
