/*
 * One thread waits for new connections, for bytes on those that are here and for the end, and
 * gathers what each visitor sends until the head of the request is complete. Then the socket and
 * all its bytes go to serve_, which has to close it from then on; before that, closing is done
 * here. Only this thread touches visitors_ until the destructor has joined it, so there is no
 * lock.
 */
#include "service/WaitingRoom.h"
#include <algorithm>
#include <array>
#include <cerrno>
#include <poll.h>
#include <string_view>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr size_t largestHead = 16 << 10, mostLines = 100, mostVisitors = 40;
constexpr auto longestStay = 5s;

} // namespace

// The thread is the last member, so all that Run uses exists when it starts.
TWaitingRoom::TWaitingRoom(int listeningSocket, TServe serve)
    : listening_(listeningSocket), end_(eventfd(0, EFD_CLOEXEC)), serve_(std::move(serve)), thread_([this] { Run(); }) {
}

TWaitingRoom::~TWaitingRoom() {
  // Wakes the thread from poll. The sockets may be closed only after the join, since Run uses them
  // until then.
  eventfd_write(end_, 1);
  thread_.join();
  for (const TVisitor &visitor : visitors_) close(visitor.Socket);
  close(listening_);
  close(end_);
}

void TWaitingRoom::Run() {
  std::vector<pollfd> events;
  for (;;) {
    // Entry 0 is the end, 1 the listening socket, and visitor i has entry i + 2.
    events = {{end_, POLLIN, 0}, {listening_, POLLIN, 0}};
    for (const TVisitor &visitor : visitors_) events.push_back({visitor.Socket, POLLIN, 0});
    // With nobody here it sleeps until something happens; otherwise it wakes twice a second to
    // find those who stay silent too long.
    poll(events.data(), events.size(), visitors_.empty() ? -1 : 500);
    if (events[0].revents != 0) return;
    const auto latest = std::chrono::steady_clock::now() - longestStay;
    size_t index = 2;
    std::erase_if(visitors_, [&](TVisitor &visitor) {
      // Each visitor is asked once and in order, which keeps index in step with events.
      if (events[index++].revents != 0) return !Listen(visitor);
      if (visitor.Since > latest) return false;
      close(visitor.Socket);
      return true;
    });
    // Only after the loop above: Accept adds and removes visitors, and events would no longer fit
    // them.
    if (events[1].revents != 0) Accept();
  }
}

void TWaitingRoom::Accept() {
  const int socket = accept4(listening_, nullptr, nullptr, SOCK_CLOEXEC);
  if (socket < 0) {
    // The connection stays pending, so poll would return at once again and again without this
    // pause.
    if (errno == EMFILE || errno == ENFILE) std::this_thread::sleep_for(10ms); // others are about to end
    return;
  }
  TVisitor visitor{socket, std::chrono::steady_clock::now()};
  // Whose head is already here goes on at once and takes no place from others.
  if (!Listen(visitor)) return;
  if (visitors_.size() >= mostVisitors) {
    close(visitors_.front().Socket);
    visitors_.erase(visitors_.begin());
  }
  visitors_.push_back(std::move(visitor));
}

bool TWaitingRoom::Listen(TVisitor &visitor) {
  std::array<char, 4096> bytes;
  const ssize_t count = recv(visitor.Socket, bytes.data(), bytes.size(), MSG_DONTWAIT);
  if (count < 0 && (errno == EAGAIN || errno == EINTR)) return true;
  if (count <= 0) return close(visitor.Socket), false;
  const size_t seen = visitor.Begun.size();
  visitor.Begun.append(bytes.data(), static_cast<size_t>(count));
  constexpr std::string_view end = "\r\n\r\n";
  // The end may come in two pieces: with 100 bytes seen, the search starts at 96 and finds one
  // that began at 97.
  const size_t head = visitor.Begun.find(end, seen > end.size() ? seen - end.size() : 0);
  // Without an end this is everything so far, so the limits hold for unfinished heads too; a body
  // behind the end doesn't count.
  const std::string_view lines = std::string_view(visitor.Begun).substr(0, head);
  const auto lineCount = static_cast<size_t>(std::count(lines.begin(), lines.end(), '\n'));
  if (lines.size() > largestHead || lineCount > mostLines) {
    constexpr std::string_view refusal =
        "HTTP/1.1 431 Request Header Fields Too Large\r\nConnection: close\r\nContent-Length: 0\r\n\r\n";
    send(visitor.Socket, refusal.data(), refusal.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    return close(visitor.Socket), false;
  }
  if (head == std::string::npos) return true;
  // The socket now belongs to serve_: false takes the visitor off the list without closing it.
  serve_(visitor.Socket, std::move(visitor.Begun));
  return false;
}
