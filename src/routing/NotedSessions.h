// Sessions in the record of their campaign (campaign/Record.h), as notes in the place of a letter: a folder from before they were
// planned may come back from a backup.
//
//   session:<id>:<campaign>:<send>:<start>   before anything leaves. `campaign` is its id: copies have another one. `send` names
//                                            its people, `start` is as in OpenSessions.h, 0 for one that wasn't planned
//   told:<id>                                the platform has told how it ended
//   never:<id>                               nobody gets anything of it, and it isn't shown
#pragma once
#include "campaign/Record.h"
#include "shared/Dates.h"
#include <cstdint>
#include <string>
#include <vector>

struct TNotedSession {
  std::string Id, Send;
  int64_t Start = 0;
  bool IsOver = false;
  /// By this computer's clock; none for one that wasn't planned.
  TDateTime LeavesAt(const std::string &blacklistsFolder) const;
};

/// Throws EFileError.
void NoteSession(const TRecordPlaces &record, const std::string &campaignId, const TNotedSession &session);
enum class SessionEnd { Told, Never };
/// False when that was known.
bool NoteSessionEnd(const TRecordPlaces &record, const std::string &id, SessionEnd end);
/// Those that the campaign's folder doesn't know, the earliest first.
std::vector<TNotedSession> ForgottenSessions(const std::string &campaignFolder, const std::string &ownData);
