// An archive comes back and takes the place of a campaign. To people who got it that goes on being one campaign, whoever has
// written what it says now: it keeps the record, the history and the results of what was sent from here.
#pragma once
#include <string>

class TAsk;
struct TMergePlaces;

/// Whoever was reached by one of them counts as reached in the other.
void KeepReached(const std::string &reachedFolder, const std::string &folder);
/// `folder`: what is about to take the place of the campaign in `replaced`. `isFromHere`: it lay among this person's archives. Only
/// when both were sent from here, each with a message of its own, the results are those of the archive. Throws ETovarelle.
void GoOnWith(const std::string &replaced, const std::string &folder, bool isFromHere, const TMergePlaces &places);
/// Whom somebody has deleted from the campaign himself, since the archive was made, doesn't come back unseen. Throws EAbort when the
/// person doesn't say.
void AskAboutDeleted(TAsk &ask, const std::string &replaced, const std::string &folder);
/// Somebody else has had the campaign with the record `original`, which others know, and gives back what he has made of it: as a
/// copy of it, which may say the same.
void NoteOriginal(const std::string &folder, const std::string &original, const std::string &campaignsFolder);
