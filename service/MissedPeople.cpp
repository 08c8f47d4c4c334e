/*
 * Works out from a session's delivery record and its file of recipients whom it may not have
 * reached and who was left out. Both walks go through the file in step with the record: the line
 * of columns is number -1, then come the recipients 0, 1 and so on, each with the address up to
 * the first tab. Counting who would still get the message and giving a session up build on this
 * result.
 */
#include "service/MissedPeople.h"
#include "base/Files.h"
#include "message/BuiltMessage.h"
#include "service/SessionFiles.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_set>

/// Several people may have one address: who is left out there isn't free while another has got the message.
static void DropReached(std::vector<std::string> &leftOut, const TDeliveryRecord &record, std::string_view lines,
                        int64_t recipients) {
  if (leftOut.empty()) return;
  std::unordered_set<std::string> free;
  for (const std::string &address : leftOut) free.insert(LowerText(address));
  // Lower case on both sides, so one address written in two ways counts as one.
  for (int64_t number = -1; number < recipients; ++number) {
    const std::string_view line = lines.substr(0, lines.find("\r\n"));
    if (number >= 0 && (record.Get(number) == Delivery::Sent || record.Get(number) == Delivery::InDoubt))
      free.erase(LowerText(line.substr(0, line.find('\t'))));
    // The last line may have no line break: then its size plus 2 is more than what remains, and
    // remove_prefix must not go past the end.
    lines.remove_prefix(std::min(line.size() + 2, lines.size()));
  }
  std::erase_if(leftOut, [&](const std::string &address) { return !free.contains(LowerText(address)); });
}

TMissedPeople MissedPeople(const TDeliveryRecord &record, std::string_view lines, int64_t recipients,
                           bool sentOnElsewhere) {
  TMissedPeople people;
  // The loop eats up `lines`, and DropReached has to start again from the columns.
  const std::string_view all = lines;
  for (int64_t number = -1; number < recipients; ++number) { // the columns come first
    const std::string_view line = lines.substr(0, lines.find("\r\n"));
    // The columns count as sent, so their line is neither in doubt nor left out.
    const Delivery state = number < 0 ? Delivery::Sent : record.Get(number);
    if (state == Delivery::InDoubt || (sentOnElsewhere && IsLeft(state)))
      people.Doubtful.emplace_back(line.substr(0, line.find('\t')));
    if (state == Delivery::LeftOut) people.LeftOut.emplace_back(line.substr(0, line.find('\t')));
    lines.remove_prefix(std::min(line.size() + 2, lines.size()));
  }
  DropReached(people.LeftOut, record, all, recipients);
  return people;
}

std::optional<TMissedPeople> MissedPeople(const std::string &data, const TSessionRow &session) {
  const TSessionFiles files(data, session.Id);
  if (!FileExists(files.Record()) || !FileExists(files.Recipients())) return {};
  const TBuiltMessage recipients = TBuiltMessage::OfFile(files.Recipients());
  return MissedPeople(TDeliveryRecord(files.Record(), session.Recipients), recipients.Pieces().front(),
                      session.Recipients, true);
}

int64_t CountWaiting(const std::string &data, const TSessionRow &session) {
  const TSessionFiles files(data, session.Id);
  if (!FileExists(files.Recipients())) return session.Recipients;
  // The file of those left out holds no addresses but the MD5 of each in lower case, one per line.
  // The lookup below has to make its keys the same way.
  const std::vector<std::string> keys = ParseTokens(ReadFileIfExists(files.LeftOut()).value_or(""), "\n");
  const std::unordered_set<std::string> leftOut(keys.begin(), keys.end());
  std::vector<std::string> people;
  // The file of recipients is there, so no result means that the record is missing.
  if (const auto missed = MissedPeople(data, session)) {
    people = missed->Doubtful;
  } else { // nothing had left before the backup
    people = ParseTokens(ReadFile(files.Recipients()), "\r\n");
    people.erase(people.begin()); // the columns
  }
  return std::ranges::count_if(people, [&](std::string_view line) {
    return !leftOut.contains(lowercaseStringToMd5(line.substr(0, line.find('\t'))));
  });
}

bool GiveUp(TSessionStore &store, const std::string &data, const std::string &id) {
  const std::optional<TSessionRow> session = store.Find(id);
  // The names are read from the files and handed to the store before the files are deleted. When
  // the store doesn't accept, the files stay.
  if (!session || session->Stage != SessionStage::Asking || !store.GiveUp(id, MissedPeople(data, *session)))
    return false;
  TSessionFiles(data, id).Delete();
  return true;
}
