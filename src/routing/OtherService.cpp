/*
 * Notices when the program talks to another online service than before and keeps the knowledge of
 * the two apart. MeetService compares the remembered service with the present one. On a real move
 * it drops the marks of what was heard, collects the ids known so far and hands them to the
 * service memory.
 */
#include "routing/OtherService.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "data/TabFields.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/ListFiles.h"
#include "online/ServiceMemory.h"
#include "routing/OpenSessions.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include <set>

namespace {

constexpr std::string_view everybody = "*\t"; // what was heard of them, see reports/SentMessages.h

std::vector<std::string> LinesOf(const std::string &path) {
  return ParseTokens(ReadFileIfExists(path).value_or(""), "\r\n");
}

/// Of messages and sessions.
std::set<std::string> KnownIds(const std::string &folder) {
  // A set, as the same id may stand in several of these files.
  std::set<std::string> ids;
  for (const std::string &line : LinesOf(folder + BesideLists::SaidNo))
    if (const std::string_view place = FieldOfLine(line, 2); !IsPlaceOfCompany(place)) ids.emplace(place);
  for (const std::string &line : LinesOf(folder + BesideLists::SentMessages))
    if (!line.starts_with(everybody)) ids.emplace(FieldOfLine(line, 0));
  const TOpenSessions sessions(folder);
  for (const std::string &line : sessions.Closed()) ids.emplace(FieldOfLine(line, 0));
  for (const TOpenSession &session : sessions.Items()) ids.insert(session.Id);
  return ids;
}

// Removes the lines that begin with "*" and a tab and keeps the others in order. Without such a
// line the file isn't written.
void HearFromTheBeginning(const std::string &folder) {
  const TFolderLock lock(folder);
  std::string text;
  bool hasHeard = false;
  for (const std::string &line : LinesOf(folder + BesideLists::SentMessages))
    if (line.starts_with(everybody)) hasHeard = true;
    else text += line + "\r\n";
  if (hasHeard) WriteFile(folder + BesideLists::SentMessages, text);
}

} // namespace

bool MeetService(const std::string &service, const std::string &applicationData, const std::string &blacklistsFolder) {
  const TUrlParts server = ParseURL(LocUrl("~qvservice"));
  const TServiceMemory::TService present{service, server.Host + ":" + server.Port};
  const TServiceMemory memory(applicationData);
  if (service.empty() || memory.Service() == present) return false; // former versions of the service don't say it
  ForcePath(applicationData);
  const TFolderLock lock(applicationData);
  // Read again under the lock: another program may have made the move meanwhile.
  const TServiceMemory::TService former = memory.Service();
  // Three cases only renew the memory: nothing was remembered, the same service has a new address,
  // or a new one answers at the old address. With A at host:443 remembered, B at host:443 replaces
  // it, but B at other:443 is a move.
  if (former.Id.empty() || former.Id == service || former.Address == present.Address) {
    memory.SetService(present);
    return false;
  }
  // Done before GoTo, so that a failure here leaves the former service remembered and the next
  // call tries again.
  HearFromTheBeginning(blacklistsFolder);
  memory.GoTo(present, KnownIds(blacklistsFolder));
  return true;
}
