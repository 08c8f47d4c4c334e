/*
 * Keeps the files of one session in a folder of its own and clears away folders that nobody needs.
 * Take replaces the folder with the content of an uploaded archive, splits the recipients off the
 * message and counts them. LeaveOut adds keys to a list beside the message, so it has to come
 * after Take, which empties the folder first.
 */
#include "service/SessionFiles.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "message/BuiltMessage.h"
#include "service/MergeMessage.h"
#include "shared/Archive.h"
#include "shared/Ciphers.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <algorithm>
#include <filesystem>
#include <unordered_set>

namespace {

constexpr std::string_view uploadPrefix = "upload-";
constexpr int64_t largestMessage = int64_t{8} << 30;

std::string SessionsFolder(const std::string &data) { return AddEndSlash(data) + "Sessions/"; }

std::string FolderOfSession(const std::string &data, const std::string &id) {
  // The check comes before the path is built, since Delete removes the folder with all that is in
  // it: "1-1700000000" passes, while ".." or a name with a slash throws.
  if (!IsSessionId(id)) throw EBadUpload("\"" + id + "\" is no session");
  return SessionsFolder(data) + id + "/";
}

} // namespace

bool IsSessionId(std::string_view id) {
  return !id.empty() && id.size() < 40 && id.find_first_not_of("0123456789-") == std::string_view::npos;
}

TSessionFiles::TSessionFiles(const std::string &data, const std::string &id) : folder_(FolderOfSession(data, id)) {}

int64_t TSessionFiles::Take(const std::string &archive) const {
  Delete();
  ExtractArchive(archive, folder_, {.masks = {"PowerMTA.eml", "!Infos.txt"}, .maxBytes = largestMessage});
  if (!FileExists(Message())) throw EBadUpload("The archive has no message");
  SyncFolder(FolderAbove(folder_)); // its program forgets the message once it is confirmed
  TMergeMessage message(Message());
  message.ExtractRecipients(Recipients());
  const TBuiltMessage recipients = TBuiltMessage::OfFile(Recipients());
  if (recipients.Pieces().empty()) throw EBadUpload("The message has no recipients");
  const std::string_view lines = recipients.Pieces().front();
  message.SetColumns(lines.substr(0, lines.find("\r\n")));
  // The first line holds the column names, so it is taken off: a heading and two people, each
  // ended by a line break, give 3 - 1 = 2. Text without a line break gives 0, not -1.
  return std::max<int64_t>(std::count(lines.begin(), lines.end(), '\n') - 1, 0);
}

void TSessionFiles::Delete() const { std::filesystem::remove_all(folder_); }

void TSessionFiles::LeaveOut(const std::vector<std::string> &addresses) const {
  if (!FileExists(Message())) return;
  std::string text = ReadFileIfExists(LeftOut()).value_or("");
  const std::vector<std::string> lines = ParseTokens(text, "\n");
  std::unordered_set<std::string> known(lines.begin(), lines.end()); // several programs tell of the same people
  const size_t before = text.size();
  for (const std::string &address : addresses)
    if (const std::string key = lowercaseStringToMd5(address); known.insert(key).second) text += key + "\n";
  if (text.size() > before) WriteFile(LeftOut(), text);
}

std::string TSessionFiles::NewUpload(const std::string &data) {
  ForcePath(SessionsFolder(data));
  return SessionsFolder(data) + std::string(uploadPrefix) + NewSecretName();
}

void TSessionFiles::DeleteAllBut(const std::string &data, const std::set<std::string> &open) {
  std::error_code ignored;
  for (const auto &entry : std::filesystem::directory_iterator(SessionsFolder(data), ignored)) {
    const std::string name = entry.path().filename().string();
    // Folders of open sessions stay, and so does whatever has a name of neither kind.
    if (name.starts_with(uploadPrefix) || (IsSessionId(name) && !open.contains(name)))
      std::filesystem::remove_all(entry.path(), ignored);
  }
}
