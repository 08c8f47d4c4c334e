/*
 * Stores each session as a few files named by its id, with one common file for how sessions ended.
 * Nothing but the folder's path is held in memory: each call reads the files again and so sees
 * what other programs have changed. Add makes a session visible to Items, and Close notes its end
 * before Delete removes its files. The list of those left out survives that, until it is emptied
 * or has grown too old. Changes to that list, to the noes and to the ended sessions are written
 * under a lock of the folder.
 */
#include "routing/OpenSessions.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "routing/SessionPeople.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include <algorithm>
#include <ctime>
#include <fstream>

namespace {
constexpr const char *sessionsFolder = "Sessions/", *leftOut = ".out", *gone = ".gone", *nameFile = ".name",
                     *noes = ".no", *endedFile = "ended";
constexpr const char *stopped = "\tstopped", *delivered = "\tdelivered", *lost = "\tlost"; // behind their ids there
constexpr size_t mostEnded = 1000;
constexpr int64_t longestClosed = int64_t{366} * 86'400; // seconds: by then nobody opens the campaign any more
} // namespace

TOpenSessions::TOpenSessions(const std::string &blacklistsFolder) : folder_(blacklistsFolder + sessionsFolder) {}

// Throws before a file is touched when the id isn't valid, so code that takes ids from file names
// checks them first.
std::string TOpenSessions::PathOf(const std::string &id, std::string_view ending) const {
  if (!IsRoutingId(id)) throw ETovarelle("\"" + id + "\" is no routing id");
  return folder_ + id + std::string(ending);
}

void TOpenSessions::Add(const TOpenSession &session, const std::vector<std::string> &addresses) const {
  const std::string path = PathOf(session.Id);
  ForcePath(folder_);
  // Written before the session's own file, as Items goes by the .txt files and would otherwise
  // find a session without its name.
  WriteFile(PathOf(session.Id, nameFile), session.Campaign + "\n" + session.Sender);
  TSafeFile file(path);
  // The head of a session that starts at 5000 with the blacklists A and B is "5000", tab, "A",
  // tab, "B".
  file.Write(std::to_string(session.Start));
  for (const std::string &name : session.Blacklists) file.Write("\t" + TrimCtrlChars(name));
  file.Write("\r\n");
  for (const std::string &address : addresses) file.Write(address + "\r\n");
  file.Commit();
  // The only place where old lists of left out people are cleared.
  DeleteForgotten();
}

std::vector<TOpenSession> TOpenSessions::Items() const {
  std::vector<TOpenSession> sessions;
  for (const std::string &path : GetFiles(folder_, "*.txt")) {
    std::ifstream file(path, std::ios::binary); // the head alone
    std::string head;
    const std::string id = ExtractFilenameNoExt(path);
    // An empty file or a foreign name is passed over; PathOf below would throw for such a name and
    // end the whole listing.
    if (!std::getline(file, head) || !IsRoutingId(id)) continue;
    // Trim also removes the CR that getline leaves.
    std::vector<std::string> fields = StringToList(Trim(head), '\t');
    const int64_t start = converttoint(fields.front());
    fields.erase(fields.begin());
    const std::string names = ReadFileIfExists(PathOf(id, nameFile)).value_or("");
    // "Spring", line break, "Ann" gives end 6, and the sender begins at 7. Without a line break
    // both limits stop at the size, and the sender is empty.
    const size_t end = std::min(names.find('\n'), names.size());
    sessions.push_back({.Id = id,
                        .Start = start,
                        .Blacklists = std::move(fields),
                        .Campaign = names.substr(0, end),
                        .Sender = names.substr(std::min(end + 1, names.size()))});
  }
  return sessions;
}

bool TOpenSessions::Has(const std::string &id) const { return FileExists(PathOf(id)); }

std::vector<std::string> TOpenSessions::AddressesOf(const std::string &id) const {
  std::vector<std::string> lines = ParseTokens(ReadFileIfExists(PathOf(id)).value_or(""), "\r\n");
  // The first line is the head and no address. A missing file has no lines at all.
  if (!lines.empty()) lines.erase(lines.begin());
  return lines;
}

// Copies, so the former folder keeps its files. The new folder is made only when there is
// something to copy.
void TOpenSessions::TakeFrom(const std::string &formerFolder) const {
  for (const char *mask : {"*.txt", "*.out", "*.gone", "*.name", "*.no", endedFile})
    for (const std::string &path : GetFiles(formerFolder + sessionsFolder, mask)) {
      ForcePath(folder_);
      CopyFile(path, folder_ + FileNameOf(path));
    }
}

void TOpenSessions::Close(const std::string &id, Ended how) const {
  const std::string line = id + (how == Ended::Stopped ? stopped : how == Ended::Lost ? lost : delivered);
  // This first look needs no lock and spares writing when the end is already noted.
  if (std::vector<std::string> lines = Closed(); std::ranges::find(lines, line) == lines.end()) {
    ForcePath(folder_);
    const TFolderLock lock(folder_);
    // Read again under the lock, since another program may have added a line after the first look.
    lines = Closed();
    lines.push_back(line);
    std::string text;
    // Keeps the latest: of 1003 lines the first three are dropped.
    for (size_t i = lines.size() > mostEnded ? lines.size() - mostEnded : 0; i < lines.size(); ++i)
      text += lines[i] + "\r\n";
    WriteFile(folder_ + endedFile, text);
  }
  // Comes last, so that an interruption leaves a session that is still listed and can be closed
  // again.
  Delete(id);
}

std::vector<std::string> TOpenSessions::Closed() const {
  return ParseTokens(ReadFileIfExists(folder_ + endedFile).value_or(""), "\r\n");
}

// Stopped wins when both ends are noted. A lost session gives none, as nobody knows who has got
// it.
std::optional<TOpenSessions::Ended> TOpenSessions::EndOf(const std::string &id) const {
  const std::vector<std::string> lines = Closed();
  const auto has = [&](const char *end) { return std::ranges::find(lines, id + end) != lines.end(); };
  if (has(stopped)) return Ended::Stopped;
  return has(delivered) ? std::optional(Ended::Delivered) : std::nullopt;
}

// The .out file isn't among them: its addresses have yet to be freed by the campaign.
void TOpenSessions::Delete(const std::string &id) const {
  for (const char *ending : {".txt", gone, nameFile, noes}) DeleteFile(PathOf(id, ending));
}

// Replaces the whole list. An unchanged list isn't written again, and an empty one deletes the
// file.
void TOpenSessions::SetGone(const std::string &id, const std::vector<std::string> &addresses) const {
  std::string text;
  for (const std::string &address : addresses) text += address + "\r\n";
  if (text == ReadFileIfExists(PathOf(id, gone)).value_or("")) return;
  text.empty() ? DeleteFile(PathOf(id, gone)) : WriteFile(PathOf(id, gone), text);
}

std::vector<std::string> TOpenSessions::Gone(const std::string &id) const {
  return ParseTokens(ReadFileIfExists(PathOf(id, gone)).value_or(""), "\r\n");
}

void TOpenSessions::DeleteGone(const std::string &id, const std::vector<std::string> &addresses) const {
  const std::set<std::string> known(addresses.begin(), addresses.end());
  // Starts from the present file, not from what the caller has seen: with a, b and c gone and a
  // and b known, c stays.
  std::vector<std::string> left = Gone(id);
  std::erase_if(left, [&](const std::string &address) { return known.contains(address); });
  SetGone(id, left);
}

// The map takes the first line of an address and ignores later ones, so the earliest note counts.
std::map<std::string, int64_t> TOpenSessions::Noes(const std::string &id) const {
  std::map<std::string, int64_t> found;
  for (const std::string &line : ParseTokens(ReadFileIfExists(PathOf(id, noes)).value_or(""), "\r\n"))
    found.emplace(line.substr(line.find('\t') + 1), converttoint(line.substr(0, line.find('\t'))));
  return found;
}

void TOpenSessions::AddNoes(const std::string &id, const std::vector<std::string> &addresses,
                            std::optional<int64_t> since) const {
  // Read before the lock, so two programs may both add an address; Noes then goes by the first
  // line.
  const auto known = Noes(id);
  std::string text;
  for (const std::string &address : addresses)
    if (!known.contains(address)) text += std::to_string(since.value_or(0)) + "\t" + address + "\r\n";
  // Without its .txt file the session is closed, and a new .no file would be left behind.
  if (text.empty() || !FileExists(PathOf(id))) return;
  const TFolderLock lock(folder_);
  WriteFile(PathOf(id, noes), ReadFileIfExists(PathOf(id, noes)).value_or("") + text);
}

std::map<std::string, int64_t> TOpenSessions::HeardLate(const std::string &id) const {
  std::map<std::string, int64_t> found = Noes(id);
  // 0 marks those of whom the platform heard at once.
  std::erase_if(found, [](const auto &no) { return no.second == 0; });
  return found;
}

/// Several programs do so.
void TOpenSessions::ChangeLeftOut(const std::string &id,
                                  const std::function<void(std::set<std::string> &addresses)> &edit) const {
  // Held from reading to writing, or the change of another program in between would be lost.
  const TFolderLock lock(folder_);
  const std::vector<std::string> before = LeftOut(id);
  std::set<std::string> addresses(before.begin(), before.end());
  edit(addresses);
  std::string text;
  for (const std::string &address : addresses) text += address + "\r\n";
  // Without a file WithLeftOut doesn't list the session any more.
  if (text.empty()) return void(DeleteFile(PathOf(id, leftOut)));
  ForcePath(folder_);
  WriteFile(PathOf(id, leftOut), text);
}

void TOpenSessions::AddLeftOut(const std::string &id, const std::vector<std::string> &addresses) const {
  ChangeLeftOut(id, [&](std::set<std::string> &all) { all.insert(addresses.begin(), addresses.end()); });
}

void TOpenSessions::DeleteLeftOut(const std::string &id, const std::vector<std::string> &addresses) const {
  ChangeLeftOut(id, [&](std::set<std::string> &all) {
    for (const std::string &address : addresses) all.erase(address);
  });
}

std::vector<std::string> TOpenSessions::LeftOut(const std::string &id) const {
  return ParseTokens(ReadFileIfExists(PathOf(id, leftOut)).value_or(""), "\r\n");
}

// Includes closed sessions, as their .out files remain.
std::vector<std::string> TOpenSessions::WithLeftOut() const {
  std::vector<std::string> ids;
  for (const std::string &path : GetFiles(folder_, "*.out"))
    if (std::string id = ExtractFilenameNoExt(path); IsRoutingId(id)) ids.push_back(std::move(id));
  return ids;
}

void TOpenSessions::DeleteForgotten() const {
  // The file's time is divided down to seconds to compare with time(). It is that of the last
  // writing, so each written change gives the list another 366 days.
  for (const std::string &id : WithLeftOut())
    if (FileTime(PathOf(id, leftOut)) / 1'000'000'000 + longestClosed < std::time(nullptr))
      DeleteFile(PathOf(id, leftOut));
}
