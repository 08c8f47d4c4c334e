/*
 * Judges the connection from the system's list of network cards, read afresh on each call, without
 * sending anything. Changes are found by polling: connectNotify starts the timer for the first
 * listener, Watch compares each answer with `lastConnected_`, and disconnectNotify stops the timer
 * after the last.
 */
#include "online/InternetContext.h"
#include <QMetaMethod>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <utility>

TInternetContext::TInternetContext() {
  timer_.setInterval(500);
  connect(&timer_, &QTimer::timeout, this, &TInternetContext::Watch);
}

bool TInternetContext::GetConnected() const {
  ifaddrs *first = nullptr;
  if (getifaddrs(&first) != 0) return true; // better a request that fails than none
  bool connected = false;
  for (const ifaddrs *card = first; card && !connected; card = card->ifa_next) {
    const bool running =
        (card->ifa_flags & IFF_UP) && (card->ifa_flags & IFF_RUNNING) && !(card->ifa_flags & IFF_LOOPBACK);
    if (!running || !card->ifa_addr) continue;
    // A card gives itself a link-local IPv6 address without any network behind it, so that kind
    // doesn't count.
    if (card->ifa_addr->sa_family == AF_INET) connected = true;
    else if (card->ifa_addr->sa_family == AF_INET6)
      connected = !IN6_IS_ADDR_LINKLOCAL(&reinterpret_cast<const sockaddr_in6 *>(card->ifa_addr)->sin6_addr);
  }
  freeifaddrs(first);
  return connected;
}

void TInternetContext::connectNotify(const QMetaMethod &signal) {
  if (signal != QMetaMethod::fromSignal(&TInternetContext::ConnectedStateChange) || timer_.isActive()) return;
  // Read before the timer starts, so that the first tick tells only of a change since then.
  lastConnected_ = GetConnected();
  timer_.start();
}

void TInternetContext::disconnectNotify(const QMetaMethod &) {
  if (!isSignalConnected(QMetaMethod::fromSignal(&TInternetContext::ConnectedStateChange))) timer_.stop();
}

void TInternetContext::Watch() {
  const bool connected = GetConnected();
  if (connected != std::exchange(lastConnected_, connected)) emit ConnectedStateChange(connected);
}
