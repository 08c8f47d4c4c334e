/*
 * Brings the session's shared lists up to date and tells which of the items that the open campaign
 * names by id are not in them.
 */
#include "session/SharedFiles.h"
#include "session/Session.h"
#include "shared/Loc.h"
#include <algorithm>

bool ReadSharedFiles(TSession &session) {
  // The array makes all three calls happen; joined by ||, the first news would keep the later
  // lists from being read.
  const bool isNew[] = {session.Signatures.TakeOthers(), session.UploadSites.TakeOthers(),
                        session.WebCopies.TakeOthers()};
  return std::ranges::find(isNew, true) != std::end(isNew);
}

std::vector<std::string> MissingHere(const TSession &session) {
  const TCampaignPreferences &settings = session.Campaign.Preferences;
  // An empty id and NoId both mean that nothing was chosen, so nothing can be missing.
  const auto isNamed = [](const std::string &id) { return !id.empty() && id != TCampaignPreferences::NoId; };
  std::vector<std::string> missing;
  if (isNamed(settings.SignatureId) && !session.Signatures.SignatureExists(settings.SignatureId))
    missing.push_back(Loc("qsMissingSignature"));
  if (isNamed(settings.WebCopyId) && !session.WebCopies.ExistsID(settings.WebCopyId))
    missing.push_back(Loc("qsMissingWebCopy"));
  return missing;
}
