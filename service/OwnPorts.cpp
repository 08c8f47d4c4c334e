#include "service/OwnPorts.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "service/DataFolder.h"
#include "service/ListeningSocket.h"
#include "shared/Ini.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include <unistd.h>

namespace {

constexpr int usualPort = 8750, mostPeople = 500;

/// Services of two people may have their first start while the other one isn't running: each looks elsewhere first.
int FirstTriedPort(const std::string &data) {
  constexpr uid_t firstPerson = 1000;
  const bool hasSentLinks = FileExists(data + "Service.db"); // from before ports were kept
  const uid_t person = hasSentLinks || getuid() < firstPerson ? 0 : getuid() - firstPerson;
  return usualPort + 2 * static_cast<int>(person % mostPeople);
}

bool IsFree(int port) {
  try {
    TListenAddress address{"127.0.0.1", port};
    close(OpenListeningSocket(address));
    return true;
  } catch (const ETovarelle &) {
    return false;
  }
}

int ChoosePort(const std::string &data) {
  const int first = FirstTriedPort(data);
  for (int port = first; port < first + 2 * mostPeople; port += 2)
    if (IsFree(port) && IsFree(port + 1)) return port;
  throw ETovarelle("No port is free for the online service");
}

} // namespace

int PortOfOwnService(const std::string &data) {
  const std::string path = data + OwnServiceFile;
  if (!FileExists(path)) {
    ForcePath(data);
    const TDataFolderLock lock(data); // whoever starts it twice has one service
    TIni chosen;
    chosen.WriteString("General", "Server", "http://127.0.0.1:" + std::to_string(ChoosePort(data)));
    chosen.SaveTo(path);
  }
  const std::string port = ParseURL(TIni::FromFile(path).ReadString("General", "Server")).Port;
  if (port.empty()) throw ETovarelle(path + " names no server");
  return static_cast<int>(converttoint(port));
}
