#include "service/ListeningSocket.h"
#include "base/Errors.h"
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <fmt/format.h>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int waitingConnections = 1024; // a mailing brings hundreds at once

/// -1 when systemd holds none for this address.
int HeldSocket(const addrinfo &place) {
  const char *process = getenv("LISTEN_PID"), *count = getenv("LISTEN_FDS");
  if (!process || !count || atoi(process) != getpid()) return -1;
  constexpr int first = 3;
  for (int handle = first; handle < first + atoi(count); ++handle) {
    sockaddr_storage held{};
    socklen_t size = sizeof held;
    if (getsockname(handle, reinterpret_cast<sockaddr *>(&held), &size) != 0 || size != place.ai_addrlen ||
        memcmp(&held, place.ai_addr, size) != 0)
      continue;
    fcntl(handle, F_SETFD, FD_CLOEXEC);
    return handle;
  }
  return -1;
}

/// -1 with errno when it can't listen there.
int ListenOn(const addrinfo &place) {
  if (const int held = HeldSocket(place); held >= 0) return held;
  const int handle = socket(place.ai_family, place.ai_socktype | SOCK_CLOEXEC, place.ai_protocol);
  if (handle < 0) return -1;
  const int on = 1; // a service that was just ended leaves its address free
  setsockopt(handle, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  setsockopt(handle, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on); // accepted connections inherit it
  if (bind(handle, place.ai_addr, place.ai_addrlen) == 0 && listen(handle, waitingConnections) == 0) return handle;
  const int error = errno;
  close(handle);
  errno = error;
  return -1;
}

int PortOf(int handle) {
  sockaddr_storage place{};
  socklen_t size = sizeof place;
  getsockname(handle, reinterpret_cast<sockaddr *>(&place), &size);
  return ntohs(place.ss_family == AF_INET6 ? reinterpret_cast<const sockaddr_in6 &>(place).sin6_port
                                           : reinterpret_cast<const sockaddr_in &>(place).sin_port);
}

} // namespace

int OpenListeningSocket(TListenAddress &address) {
  const addrinfo wanted{.ai_flags = AI_PASSIVE | AI_NUMERICSERV, .ai_family = AF_UNSPEC, .ai_socktype = SOCK_STREAM};
  addrinfo *found = nullptr;
  const std::string where = fmt::format("{}:{}", address.Host, address.Port);
  const int unknown = getaddrinfo(address.Host.c_str(), std::to_string(address.Port).c_str(), &wanted, &found);
  if (unknown != 0) throw ETovarelle(fmt::format("{}: {}", where, gai_strerror(unknown)));
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> places(found, freeaddrinfo);
  for (const addrinfo *place = found; place; place = place->ai_next)
    if (const int handle = ListenOn(*place); handle >= 0) {
      address.Port = PortOf(handle);
      return handle;
    }
  throw ETovarelle(errno == EADDRINUSE ? where + " can't be listened on: another program has it"
                                       : fmt::format("{} can't be listened on: {}", where, std::strerror(errno)));
}
