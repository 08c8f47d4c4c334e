#include "routing/OpenSessions.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "routing/SessionPeople.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include <fstream>

namespace {
constexpr const char *sessionsFolder = "Sessions/";
} // namespace

TOpenSessions::TOpenSessions(const std::string &blacklistsFolder) : folder_(blacklistsFolder + sessionsFolder) {}

std::string TOpenSessions::PathOf(const std::string &id) const {
  if (!IsRoutingId(id)) throw ETovarelle("\"" + id + "\" is no routing id");
  return folder_ + id + ".txt";
}

void TOpenSessions::Add(const TOpenSession &session, const std::vector<std::string> &addresses) const {
  const std::string path = PathOf(session.Id);
  ForcePath(folder_);
  TSafeFile file(path);
  file.Write(std::to_string(session.Start));
  for (const std::string &name : session.Blacklists) file.Write("\t" + TrimCtrlChars(name));
  file.Write("\r\n");
  for (const std::string &address : addresses) file.Write(address + "\r\n");
  file.Commit();
}

std::vector<TOpenSession> TOpenSessions::Items() const {
  std::vector<TOpenSession> sessions;
  for (const std::string &path : GetFiles(folder_, "*.txt")) {
    std::ifstream file(path, std::ios::binary); // the head alone
    std::string head;
    const std::string id = ExtractFilenameNoExt(path);
    if (!std::getline(file, head) || !IsRoutingId(id)) continue;
    std::vector<std::string> fields = StringToList(Trim(head), '\t');
    const int64_t start = converttoint(fields.front());
    fields.erase(fields.begin());
    sessions.push_back({.Id = id, .Start = start, .Blacklists = std::move(fields)});
  }
  return sessions;
}

std::vector<std::string> TOpenSessions::AddressesOf(const std::string &id) const {
  std::vector<std::string> lines = ParseTokens(ReadFileIfExists(PathOf(id)).value_or(""), "\r\n");
  if (!lines.empty()) lines.erase(lines.begin());
  return lines;
}

void TOpenSessions::TakeFrom(const std::string &formerFolder) const {
  const std::vector<std::string> files = GetFiles(formerFolder + sessionsFolder, "*.txt");
  if (!files.empty()) ForcePath(folder_);
  for (const std::string &path : files) CopyFile(path, folder_ + FileNameOf(path));
}

void TOpenSessions::Delete(const std::string &id) const { DeleteFile(PathOf(id)); }
