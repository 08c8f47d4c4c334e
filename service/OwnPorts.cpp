/*
 * Picks two neighbouring ports on the local address for one person's service and keeps the first
 * in a file of the data folder. A remembered pair is used again if both ports are free. Otherwise
 * a search goes up in steps of two, from a place that depends on the user's id, and its result
 * replaces the remembered one.
 */
#include "service/OwnPorts.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "service/DataFolder.h"
#include "service/ListeningSocket.h"
#include "shared/Ini.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include <fmt/format.h>
#include <unistd.h>

namespace {

constexpr int usualPort = 8750, mostPeople = 500;

/// Services of two people may have their first start while the other one isn't running: each looks elsewhere first.
int FirstTriedPort(const std::string &data, bool hadPorts) {
  constexpr uid_t firstPerson = 1000;
  const bool hasSentLinks = !hadPorts && FileExists(data + "Service.db"); // from before ports were kept
  // Ids below 1000 are sorted out before the subtraction, which would wrap around in an unsigned
  // type.
  const uid_t person = hasSentLinks || getuid() < firstPerson ? 0 : getuid() - firstPerson;
  // User 1001 begins at 8752, user 1499 at 9748, and user 1500 at 8750 again.
  return usualPort + 2 * static_cast<int>(person % mostPeople);
}

bool IsFree(int port) {
  try {
    TListenAddress address{"127.0.0.1", port};
    // Only a trial: the socket is closed at once, and the service opens its own later.
    close(OpenListeningSocket(address));
    return true;
  } catch (const ETovarelle &) {
    return false;
  }
}

bool AreFree(int port) { return IsFree(port) && IsFree(port + 1); }

int ChoosePort(const std::string &data, bool hadPorts) {
  const int first = FirstTriedPort(data, hadPorts);
  // Tries 500 pairs at most: from 8750 the last one is 9748 and 9749.
  for (int port = first; port < first + 2 * mostPeople; port += 2)
    if (AreFree(port)) return port;
  throw ETovarelle("No port is free for the online service");
}

int RememberedPort(const std::string &path) {
  const std::string port = ParseURL(TIni::FromFile(path).ReadString("General", "Server")).Port;
  if (port.empty()) throw ETovarelle(path + " names no server");
  return static_cast<int>(converttoint(port));
}

} // namespace

int PortOfOwnService(const std::string &data) {
  const std::string path = data + OwnServiceFile;
  ForcePath(data);
  const TDataFolderLock lock(data); // a port that is taken now isn't taken by this service itself
  // 0 stands for no remembered port.
  const int remembered = FileExists(path) ? RememberedPort(path) : 0;
  if (remembered && AreFree(remembered)) return remembered;
  const int port = ChoosePort(data, remembered != 0);
  TIni chosen;
  chosen.WriteString("General", "Server", "http://127.0.0.1:" + std::to_string(port));
  chosen.SaveTo(path);
  GiveToService(data, path);
  if (remembered)
    fmt::print(stderr,
               "Another program has port {0} or {1}: links that were sent with port {1} don't lead here any more\n",
               remembered, remembered + 1);
  return port;
}
