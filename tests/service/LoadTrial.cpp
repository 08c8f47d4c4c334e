// A bad day of the online service, set up as its README says: people click through nginx with https while thousands of
// slow connections hang on, the service is killed every minute, and results are fetched meanwhile. Tells how fast people
// were answered, and whether each answered click was fetched exactly once.
//
//   service_load_trial [HITS] [HITS A SECOND] [SECONDS BETWEEN KILLS]
//
// Without numbers 1000000, 2500 and 60: seven minutes. The machine must have room for it.
#include "base/Files.h"
#include "peers/CompanyPeer.h"
#include "peers/ServiceClient.h"
#include "shared/Folders.h"
#include "shared/Strings.h"
#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <fcntl.h>
#include <latch>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <unordered_map>
#include <utility>

namespace {

using namespace std::chrono_literals;
using TTrialClock = std::chrono::steady_clock;

// Thread t owns the people t, t + 2, t + 4 and so on, so the 2000 are split into 1000 for each of
// the two threads.
constexpr int people = 2000, slowOnes = 5000, peopleThreads = 2;
constexpr auto betweenFetches = 15s;

/// Each visitor has an address of his own, as the limits of nginx expect. -1 when nobody listens.
int ConnectTo(int port, int visitor, int network) {
  const int handle = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
  setsockopt(handle, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  // Without this option bind would reserve a port before the destination is known. With it the
  // port is chosen in connect, so thousands of connections don't use up the range.
  setsockopt(handle, IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT, &on, sizeof on);
  sockaddr_in own{}, server{};
  own.sin_family = server.sin_family = AF_INET;
  // The address is 127.network.(visitor / 250).(visitor % 250 + 1): visitor 1999 of network 1 gets
  // 127.1.7.250. The last byte stays between 1 and 250, and the two networks keep clickers and
  // slow ones apart.
  own.sin_addr.s_addr = htonl((127U << 24) + (static_cast<uint32_t>(network) << 16) +
                              (static_cast<uint32_t>(visitor / 250) << 8) + static_cast<uint32_t>(visitor % 250) + 1);
  server.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  server.sin_port = htons(static_cast<uint16_t>(port));
  if (bind(handle, reinterpret_cast<sockaddr *>(&own), sizeof own) == 0 &&
      connect(handle, reinterpret_cast<sockaddr *>(&server), sizeof server) == 0)
    return handle;
  close(handle);
  return -1;
}

// Shared by the main thread and the clicking threads. The fields before the latches are set once
// by main; count has to stay declared before milliseconds, which takes its size from it.
struct TClicks {
  int count, aSecond, port;
  std::string campaign;
  // Each thread counts connected down when its people are there. Main then sets start and opens
  // begin, so nobody reads start while it is written.
  std::latch connected{peopleThreads}, begin{1};
  TTrialClock::time_point start = {};
  // One slot for each click. A click belongs to one thread, so the slots are written without a
  // lock and read after the threads have been joined.
  std::vector<float> milliseconds = std::vector<float>(static_cast<size_t>(count), -1); // -1: not answered
  // refused counts whole answers that are no redirect, broken counts clicks whose connection
  // failed or ended before a whole answer came.
  std::atomic<int> refused = 0, broken = 0;

  // At 2500 a second, click 5000 is due 2 seconds after start. The product is made in 64 bits,
  // since click 5000 times 1'000'000 doesn't fit into an int.
  TTrialClock::time_point DueAt(int number) const {
    return start + std::chrono::microseconds(int64_t(number) * 1'000'000 / aSecond);
  }
};

/// One browser with its connection, which clicks again and again.
class TPerson {
public:
  // Connects at once and blocks until the handshake is over. Connect gives epoll a pointer to this
  // object, so a person must not move in memory; ClickAll keeps them behind unique_ptr for that.
  TPerson(TClicks &clicks, SSL_CTX *context, int number, int epoll)
      : clicks_(clicks), context_(context), number_(number), epoll_(epoll) {
    Connect();
  }
  ~TPerson() { Close(); }

  // Opens the connection again when it has ended since the last click. If that fails, Connected()
  // is false afterwards and the caller has to count the click, as no event will come for it.
  void Click(int click) {
    click_ = click;
    const std::string request =
        "GET /mail" + HitPath(clicks_.campaign, 1, click) + " HTTP/1.1\r\nHost: localhost\r\n\r\n";
    if (!ssl_) Connect();
    if (ssl_) SSL_write(ssl_, request.data(), static_cast<int>(request.size()));
    again_ = false;
  }
  bool Connected() const { return ssl_; }

  /// True when the click has its answer, or will never have one.
  bool Read() {
    // Reads until SSL has nothing left, because bytes that it has already taken from the socket
    // cause no further epoll event. Parts of an answer gather in answer_ over several calls.
    char bytes[4096];
    int count = 0;
    while ((count = SSL_read(ssl_, bytes, sizeof bytes)) > 0) answer_.append(bytes, static_cast<size_t>(count));
    const bool closed = SSL_get_error(ssl_, count) != SSL_ERROR_WANT_READ;
    const size_t headEnd = answer_.find("\r\n\r\n"), length = answer_.find("Content-Length: ");
    // Without the header, or with one found behind the head, the body counts as empty. With the
    // head ending at 150 and a length of 20, the answer is whole from 150 + 4 + 20 = 174 bytes on.
    const size_t body = length < headEnd ? std::strtoull(answer_.c_str() + length + 16, nullptr, 10) : 0;
    const bool whole = headEnd != std::string::npos && answer_.size() >= headEnd + 4 + body;
    if (!whole && !closed) return false;
    // Events also come for a person without a click, as when nginx ends an idle connection.
    // Returning false for them keeps ClickAll from putting the same person into the idle queue
    // twice.
    const bool waited = click_ >= 0;
    if (waited && closed && answer_.empty() && !std::exchange(again_, true)) { // an idle connection had just ended
      Close();
      Click(click_);
      // Click has just cleared the mark. It is set again so that the click is repeated once at
      // most; a second empty ending counts as broken.
      again_ = true;
      if (ssl_) return false;
    }
    // The wait runs from the time the click was due, not from when it was sent, so time spent
    // waiting for an idle person counts, too.
    if (waited && answer_.starts_with("HTTP/1.1 302"))
      clicks_.milliseconds[static_cast<size_t>(click_)] =
          std::chrono::duration<float, std::milli>(TTrialClock::now() - clicks_.DueAt(click_)).count();
    else if (waited) ++(whole ? clicks_.refused : clicks_.broken);
    click_ = -1;
    answer_.clear();
    if (closed) Close();
    return waited;
  }

private:
  void Connect() {
    const int handle = ConnectTo(clicks_.port, number_, 1);
    if (handle < 0) return;
    ssl_ = SSL_new(context_);
    SSL_set_fd(ssl_, handle);
    if (SSL_connect(ssl_) != 1) return Close();
    // start is still unset while the first connections are made, so later reconnects skip this
    // request. Its answer is read here, while the handle still blocks and before a click waits for
    // one.
    if (clicks_.start == TTrialClock::time_point()) { // nginx soon ends connections that never asked anything
      constexpr std::string_view first = "GET /mail/ HTTP/1.1\r\nHost: localhost\r\n\r\n";
      char answer[16384];
      SSL_write(ssl_, first.data(), first.size());
      SSL_read(ssl_, answer, sizeof answer);
    }
    // Set after the handshake, which relies on blocking calls. Read needs it from here on: its
    // last SSL_read would otherwise wait for bytes and hold up the whole thread.
    fcntl(handle, F_SETFL, O_NONBLOCK);
    epoll_event event{.events = EPOLLIN, .data = {.ptr = this}};
    epoll_ctl(epoll_, EPOLL_CTL_ADD, handle, &event);
  }
  // The handle has to be asked for before SSL_free, and is closed here because SSL_set_fd leaves
  // it to the caller. Closing it also takes it out of epoll.
  void Close() {
    if (!ssl_) return;
    close(SSL_get_fd(ssl_));
    SSL_free(ssl_);
    ssl_ = nullptr;
  }
  TClicks &clicks_;
  SSL_CTX *context_;
  int number_, epoll_, click_ = -1;
  bool again_ = false;
  SSL *ssl_ = nullptr;
  std::string answer_;
};

/// Clicks come at their time, however long the answers before them take.
void ClickAll(TClicks &clicks, int thread) {
  // Each thread has its own context, epoll and people; what the threads share is TClicks.
  const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
  const int epoll = epoll_create1(EPOLL_CLOEXEC);
  std::vector<std::unique_ptr<TPerson>> all;
  std::deque<TPerson *> idle;
  for (int number = thread; number < people; number += peopleThreads) {
    all.push_back(std::make_unique<TPerson>(clicks, context.get(), number, epoll));
    idle.push_back(all.back().get());
  }
  clicks.connected.count_down();
  clicks.begin.wait();
  epoll_event events[256];
  // Goes on until the thread's clicks are sent and its people are back in the idle queue, so
  // answers still on their way are waited for.
  for (int next = thread; next < clicks.count || idle.size() < all.size();) {
    // When nobody is idle, due clicks stay where they are and leave as soon as somebody is free,
    // with the delay in their measured wait.
    for (; next < clicks.count && !idle.empty() && clicks.DueAt(next) <= TTrialClock::now(); next += peopleThreads) {
      TPerson *const person = idle.front();
      idle.pop_front();
      person->Click(next);
      if (person->Connected()) continue;
      ++clicks.broken;
      idle.push_back(person);
    }
    // Waits one millisecond at most, as the next click may be due: at 2500 a second each of the
    // two threads has one every 0.8 ms.
    const int ready = epoll_wait(epoll, events, std::size(events), 1);
    for (int i = 0; i < ready; ++i)
      if (auto *const person = static_cast<TPerson *>(events[i].data.ptr); person->Read()) idle.push_back(person);
  }
  all.clear();
  close(epoll);
}

/// Half of them hang on nginx, half on the service itself. Who is thrown out comes again.
void HangOn(const std::stop_token &stop, int nginx, int service) {
  std::vector<int> handles(slowOnes, -1);
  while (!stop.stop_requested())
    for (int i = 0; i < slowOnes && !stop.stop_requested(); ++i) {
      int &handle = handles[static_cast<size_t>(i)];
      if (handle >= 0 && send(handle, "G", 1, MSG_NOSIGNAL | MSG_DONTWAIT) == 1) {
        // 5000 / 50 = 100 pauses of 20 ms make up one round through the connections.
        if (i % 50 == 0) std::this_thread::sleep_for(20ms); // a byte every two seconds or so
        continue;
      }
      if (handle >= 0) close(handle);
      handle = ConnectTo(i % 2 == 0 ? nginx : service, i, 2);
      // The bytes begin a TLS handshake for nginx and a request line for the service. Neither is
      // ever finished, so both servers are left waiting for more.
      if (handle >= 0) send(handle, i % 2 == 0 ? "\x16\x03\x01" : "GET", 3, MSG_NOSIGNAL);
    }
  for (const int handle : handles) close(handle);
}

/// As the program does it: a delivery is deleted when it is here.
bool Fetch(const TServicePeer &service, const std::string &campaign, std::vector<std::string> &fetched) {
  // Returns true when a delivery was taken whole or there was nothing to take, false when the
  // service gave no complete answer. fetched changes only after the deletion was confirmed, so a
  // failed fetch can be repeated without counting lines twice.
  const std::vector<std::string> prepared = ParseTokens(AskResults(service, "GetResults", campaign), "\r\n");
  if (prepared.size() < 2) return false;
  // "Hits = 123" gives 123: the number begins behind the seven characters of the label.
  const size_t count = std::strtoull(prepared[1].c_str() + std::string_view("Hits = ").size(), nullptr, 10);
  if (count == 0) return true;
  const std::vector<std::string> lines = FetchResults(service, campaign);
  if (lines.size() != count) return false; // broken off
  while (AskResults(service, "DelResults", campaign) != "DelResults : OK.") std::this_thread::sleep_for(100ms);
  for (const std::string &line : lines) fetched.push_back(StringToList(line, '\t').at(1));
  return true;
}

// Reads the resident memory from the process's status; 0 when the process or that line isn't
// there.
int64_t Kilobytes(pid_t process) {
  const std::string status = ReadFileIfExists("/proc/" + std::to_string(process) + "/status").value_or("");
  const size_t at = status.find("VmRSS:");
  return at == std::string::npos ? 0 : std::atoll(status.c_str() + at + 6);
}

double Load() { return std::atof(ReadFile("/proc/loadavg").c_str()); }

} // namespace

int main(int argc, char **argv) {
  setenv("PROGRAM_FOLDER", (ProgramFolder() + "../bin/").c_str(), 0);
  setenv("TEST_DATA", (ProgramFolder() + "../../tests/service/data/").c_str(), 0);
  // This process alone holds about 7000 connections. The limit is raised before the peers are
  // made, since processes inherit it from the one that starts them.
  const rlimit files{20000, 20000};
  setrlimit(RLIMIT_NOFILE, &files);
  TCompanyPeer company;
  TServicePeer &service = company.Service;
  TClicks clicks{.count = argc > 1 ? std::atoi(argv[1]) : 1'000'000,
                 .aSecond = argc > 2 ? std::atoi(argv[2]) : 2500,
                 .port = company.Port(),
                 .campaign = CreateCampaign(service)};
  SaveLinks(service, {{clicks.campaign, 1, "http://shop.example.com/offer"}});

  const std::chrono::seconds betweenKills(argc > 3 ? std::atoi(argv[3]) : 60);
  std::vector<std::string> fetched;
  int kills = 0, fetches = 0;
  {
    // At the end of the block the browsers are joined first; then the destructor of slow asks
    // HangOn to stop and waits for it.
    std::jthread slow([&](const std::stop_token &stop) { HangOn(stop, company.Port(), service.RecipientsPort()); });
    std::vector<std::jthread> browsers;
    std::atomic<int> running = peopleThreads;
    for (int i = 0; i < peopleThreads; ++i)
      browsers.emplace_back([&, i] {
        ClickAll(clicks, i);
        --running;
      });
    clicks.connected.wait();
    clicks.start = TTrialClock::now();
    clicks.begin.count_down();
    auto nextKill = clicks.start + betweenKills, nextFetch = clicks.start + betweenFetches;
    // Fetches and kills take turns in this one thread, so the service isn't killed by it in the
    // middle of a fetch.
    for (; running > 0; std::this_thread::sleep_for(100ms)) {
      const auto now = TTrialClock::now();
      if (now >= nextFetch) {
        fetches += Fetch(service, clicks.campaign, fetched);
        // Counted from now, so a slow fetch isn't followed by several at once; kills keep their
        // fixed rhythm instead.
        nextFetch = now + betweenFetches;
        std::printf("%4.0f s: %zu fetched, service %lld KB, load %.1f\n",
                    std::chrono::duration<double>(now - clicks.start).count(), fetched.size(),
                    static_cast<long long>(Kilobytes(service.Pid())), Load());
        std::fflush(stdout);
      }
      if (now >= nextKill) {
        service.Kill();
        service.Start();
        ++kills;
        nextKill += betweenKills;
      }
    }
  }
  // Ends when two fetches in a row have succeeded; a failure of either starts the pair again.
  while (!Fetch(service, clicks.campaign, fetched) || !Fetch(service, clicks.campaign, fetched)) {
  }

  std::unordered_map<std::string, int> times;
  for (const std::string &recipient : fetched) ++times[recipient];
  std::vector<float> waits;
  int lost = 0, doubled = 0;
  for (int i = 0; i < clicks.count; ++i) {
    const auto found = times.find(RecipientKey(i));
    const int seen = found == times.end() ? 0 : found->second;
    // A click counts as doubled even if its person got no answer, but as lost only if he did:
    // without an answer nobody was promised that it is recorded.
    doubled += seen > 1;
    if (const float wait = clicks.milliseconds[static_cast<size_t>(i)]; wait >= 0) {
      waits.push_back(wait);
      lost += seen == 0;
    }
  }
  std::ranges::sort(waits);
  // Needs the waits sorted. Of 1001 waits, a share of 0.5 picks number 500, the middle one.
  const auto part = [&](double share) { return waits[static_cast<size_t>(share * double(waits.size() - 1))]; };
  std::printf("%d clicks, %zu answered, %d refused, %d broken off; %d kills, %d fetches\n"
              "lost %d, doubled %d\nmilliseconds: half %.1f, 99 of 100 %.1f, 999 of 1000 %.1f, slowest %.0f\n",
              clicks.count, waits.size(), clicks.refused.load(), clicks.broken.load(), kills, fetches, lost, doubled,
              part(0.5), part(0.99), part(0.999), waits.back());
  // Refused and broken clicks are reported without failing the trial.
  return lost == 0 && doubled == 0 ? 0 : 1;
}
