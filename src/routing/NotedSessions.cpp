/*
 * Keeps notes of sessions in the campaign's record and finds those that its folder has lost.
 * NoteSession writes the first note of a session, and NoteSessionEnd adds how it ended.
 * ForgottenSessions compares these notes with the ids in the campaign's preferences.
 */
#include "routing/NotedSessions.h"
#include "base/Errors.h"
#include "campaign/CampaignFiles.h"
#include "campaign/RecordFile.h"
#include "routing/RoutingRecords.h"
#include "routing/SessionPeople.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *sessionMark = "session:", *toldMark = "told:", *neverMark = "never:";

bool Has(const std::vector<std::string> &items, const std::string &item) {
  return std::ranges::find(items, item) != items.end();
}

} // namespace

// Start follows the folder's clock, so its lead is taken off first: 1000 with 60 seconds ahead
// gives 940, passed on as 940000 milliseconds.
TDateTime TNotedSession::LeavesAt(const std::string &blacklistsFolder) const {
  return Start ? UTCToLocal(TDateTime::FromUnixTime((Start - SecondsAhead(blacklistsFolder)) * 1000)) : TDateTime();
}

void NoteSession(const TRecordPlaces &record, const std::string &campaignId, const TNotedSession &session) {
  AddNote(record,
          sessionMark + session.Id + ":" + campaignId + ":" + session.Send + ":" + std::to_string(session.Start));
}

bool NoteSessionEnd(const TRecordPlaces &record, const std::string &id, SessionEnd end) {
  try {
    const std::vector<std::string> notes = NotedLetters(record);
    // The colon behind the id keeps 12 from matching the note of 123.
    const std::string note = (end == SessionEnd::Told ? toldMark : neverMark) + id, session = sessionMark + id + ":";
    // False only for the same end noted before. Without a note of the session nothing is written,
    // yet the result is true.
    if (Has(notes, note)) return false;
    if (std::ranges::any_of(notes, [&](const std::string &each) { return each.starts_with(session); }))
      AddNote(record, note);
  } catch (const EFileError &) { // the platform would tell it once more
  }
  return true;
}

std::vector<TNotedSession> ForgottenSessions(const std::string &campaignFolder, const std::string &ownData) {
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  const std::string campaignId = settings.ReadString("Others", "CampaignID");
  const std::vector<std::string> known = StringToList(settings.ReadString("Routing", "IDs"), ';'),
                                 notes =
                                     NotedLetters(RecordPlacesOf(campaignFolder, RecordIdOf(campaignFolder), ownData));
  std::vector<TNotedSession> forgotten;
  for (const std::string &note : notes) {
    const std::vector<std::string> parts = StringToList(note, ':');
    // The mark counts as a part, so a whole note has five.
    if (!note.starts_with(sessionMark) || parts.size() != 5 || campaignId.empty() || parts[2] != campaignId) continue;
    const std::string &id = parts[1];
    if (!IsRoutingId(id) || Has(notes, neverMark + id)) continue;
    // A known session shows that the folder was current by then, so earlier ones that are over are
    // dropped. With A told, B not told, C known and D told, in this order, B and D remain.
    if (!Has(known, id)) forgotten.push_back({id, parts[3], converttoint(parts[4]), Has(notes, toldMark + id)});
    else std::erase_if(forgotten, [](const TNotedSession &earlier) { return earlier.IsOver; }); // the latest are kept
  }
  return forgotten;
}
