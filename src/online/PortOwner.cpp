#include "online/PortOwner.h"
#include <charconv>
#include <fstream>
#include <sstream>
#include <string>
#include <unistd.h>

namespace {

bool IsAnotherPerson(uid_t user) {
  constexpr uid_t firstPerson = 1000, firstOfSystemd = 61184, nobody = 65534;
  const bool isOfSystem = user < firstPerson || (user >= firstOfSystemd && user < nobody);
  return user != getuid() && !isOfSystem;
}

/// Within a container the users of other ones all look like nobody.
bool AreUsersKnown() {
  std::ifstream file("/proc/self/uid_map");
  uid_t first = 0, outside = 0, count = 0;
  return file >> first >> outside >> count && outside == first && count + 1 == 0;
}

} // namespace

bool IsPortOfAnother(int port) {
  for (const char *table : {"/proc/net/tcp", "/proc/net/tcp6"}) {
    std::ifstream file(table);
    std::string line, number, local, remote, state, queues, timer, again;
    for (std::getline(file, line); std::getline(file, line);) {
      std::istringstream fields(line);
      uid_t user = 0;
      if (!(fields >> number >> local >> remote >> state >> queues >> timer >> again >> user) || state != "0A")
        continue;
      int listens = 0;
      std::from_chars(local.data() + local.find(':') + 1, local.data() + local.size(), listens, 16);
      if (listens == port && IsAnotherPerson(user)) return AreUsersKnown();
    }
  }
  return false;
}
