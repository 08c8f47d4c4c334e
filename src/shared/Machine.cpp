/*
 * Finds out the names of the computer and of its user, and builds Message-IDs with the former.
 * GetHostName works its name out once and keeps it for the process; GetPersonHere and
 * GetFullMessageID both draw on it.
 */
#include "shared/Machine.h"
#include "base/Files.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cctype>
#include <pwd.h>
#include <random>
#include <unistd.h>

namespace {

/// The value behind a word at the start of a line of a configuration file.
std::string ValueBehind(const std::string &path, std::string_view word) {
  std::string content;
  try {
    content = ReadFileIfExists(path).value_or("");
  } catch (const std::exception &) {
    return ""; // such files are open to all as a rule; without them the rest must do
  }
  for (const std::string &line : ParseTokens(content, "\r\n"))
    if (line.starts_with(word)) return Trim(std::string_view(line).substr(word.size()));
  return "";
}

std::string MachineName() {
  char name[256] = "";
  // One byte less than the room, so that the zeros with which it was filled still end a name that
  // is cut off.
  gethostname(name, sizeof name - 1);
  std::string full = name;
  // A name without a dot gets the first domain of the resolver's configuration, "domain" before
  // "search": "pc7" with "search example.org lan" becomes "pc7.example.org".
  if (full.find('.') == std::string::npos)
    for (const char *word : {"domain ", "search "})
      if (const std::string domain = ValueBehind("/etc/resolv.conf", word); !domain.empty() && domain != ".") {
        full += "." + domain.substr(0, domain.find_first_of(" \t"));
        break;
      }
  // Others are dropped, not replaced: "my_pc" becomes "mypc". This can leave an empty name.
  std::erase_if(full, [](unsigned char c) { return c >= 128 || (!std::isalnum(c) && c != '-' && c != '.'); });
  return full;
}

} // namespace

std::string GetHostName() {
  static const std::string name = MachineName();
  return name;
}

std::string GetPersonHere() {
  passwd entry{}, *found = nullptr;
  char room[4096];
  getpwuid_r(getuid(), &entry, room, sizeof room, &found);
  std::string name = found && found->pw_gecos ? found->pw_gecos : ""; // most of them have written their name there
  // The field may hold more behind commas: of "Ann Miller,Room 4" only "Ann Miller" stays. A blank
  // name gives way to the login name.
  name.resize(std::min(name.find(','), name.size()));
  if (TrimView(name).empty() && found) name = found->pw_name;
  const std::string computer = GetHostName();
  return name + " (" + computer.substr(0, computer.find('.')) + ")";
}

std::string GetFullMessageID(std::string_view host, uint16_t randomLength, TDateTime date) {
  // One generator for each thread, seeded at its first use, so no lock is needed.
  thread_local std::mt19937_64 random = [] {
    std::random_device device;
    std::seed_seq seed{device(), device(), device(), device()};
    return std::mt19937_64(seed);
  }();
  const TDateTime::TFields when = (date ? date : UTCTimeNow()).Fields();
  char stamp[80];
  // The 14 digits of the stamp and the "." behind them are what QuotedMessageIds recognizes; the
  // two must change together.
  const int length = std::snprintf(stamp, sizeof stamp, "<%.4d%.2d%.2d%.2d%.2d%.2d.", when.year, when.month, when.day,
                                   when.hour, when.minute, when.second);
  std::string id(stamp, static_cast<size_t>(length));
  for (uint64_t digits = 0, i = 0; i < randomLength; ++i, digits >>= 4) {
    // A 64-bit number lasts for 16 digits of four bits each, so a length of 20 draws two.
    if (i % 16 == 0) digits = random();
    id += "0123456789abcdef"[digits & 15];
  }
  id += '@';
  id += host.empty() ? GetHostName() : std::string(host);
  return id + ">";
}
