// Takes the hits that the online service has delivered into the results of their campaign. All of it is one unit, so
// that no hit is lost and none counts twice, wherever the program is killed:
//
//   Tracking/Results.txt      gains the hits, and an opening for each click without one in the two hours before it or the
//                             ten minutes after it; that lies in the same minute, since programs click as soon as the
//                             mail has left, and goes when the real one comes
//   Recipients.txt            marks who opened and who clicked what; its rows keep their order
//   Html/Included.ini         counts the hits of each link
//   Tracking/DNL/             keeps what was delivered, for RebuildResults
//   Tracking/LastHit.txt      id of the message, tab, number of its last hit: a service that was restored from a backup delivers
//                             hits once more
//   Tracking/Delivered.txt    says that the service may forget these hits, and of which message (see ResultsDownload.h)
//   Tracking/Unsubscribed.txt who is to be put into the blacklists, which lie elsewhere; deleted when they have them
//   Tracking/Results.last     goes
//
// Whoever has received the message counts with what he did, whether his row is still there or not: so the total of a
// report and its parts speak of the same people. Hits of all others count nowhere, but who has unsubscribed gets nothing
// more. Results name people by keys: who isn't in the list is looked up among all that were ever sent to.
//
// These calls belong on a worker. Nobody else writes files of the campaign meanwhile: an open one is saved before and
// read again afterwards.
#pragma once
#include "shared/Ask.h"
#include <optional>
#include <string>
#include <string_view>

struct ResultsFile {
  static constexpr const char *LastHit = "Tracking/LastHit.txt";
  static constexpr const char *Delivered = "Tracking/Results.last", *Archive = "Tracking/DNL/",
                              *Unsubscribed = "Tracking/Unsubscribed.txt",
                              *Disordered = "Tracking/Results.old",          // results that had to be put in order
                                  *Simulated = "Tracking/DNL/Generated.txt"; // see SimulatedHits.h
};

struct TMergeCounters {
  int Hits = 0;   // more than before: of known recipients, with the openings that were concluded
  int Clicks = 0; // but for those that unsubscribe
  int Opens = 0;
  int Unsubscriptions = 0; // clicks of people in the list, without the doubtful ones
  int Unsubscribed =
      0; // who was put into blacklists, in the list or not; without the doubtful ones (see UnsubscribeClicks.h)
  bool operator==(const TMergeCounters &) const = default;
};

/// What lies outside the campaign.
struct TMergePlaces {
  std::string Blacklists, ApplicationData = {}; // folders
};

/// The number of the last hit of this message that is in its results. None when nobody knows how far they go.
std::optional<int64_t> LastKnownHit(const std::string &campaignFolder, const std::string &message);
/// A service that was restored from a backup has forgotten clicks that no program had fetched. Those unsubscriptions that never
/// came are added to what it has delivered. `heard`: see HeardUnsubscriptions. False when none is missing.
bool DeliverForgotten(const std::string &campaignFolder, std::string_view heard);
/// An interrupted or refused merge has left something to do: MergeNewResults when the campaign is opened.
bool IsMergeDue(const std::string &campaignFolder);
/// Somebody else had the campaign, and may have written them.
void ForgetPendingResults(const std::string &campaignFolder);

/// Does nothing when nothing is due. Throws ETovarelle when a file can't be read or written, and EAbort when it was stopped: then
/// all of it is still to do. `message`: whose hits they are, where that is known; they go when the campaign has another by now.
TMergeCounters MergeNewResults(const std::string &campaignFolder, const TMergePlaces &places,
                               TProgress *progress = nullptr, const std::string &message = "");

/// The results are about to be deleted, but who has unsubscribed gets nothing more: what waits for the blacklists goes there.
/// Throws ETovarelle; then the results must stay.
void HearUnsubscribed(const std::string &campaignFolder, const TMergePlaces &places);

/// These blacklists don't know the campaign: it was copied to another computer, say. Who has unsubscribed by its own results goes
/// into them. Throws ETovarelle.
void HearOldResults(const std::string &campaignFolder, const TMergePlaces &places);

/// Makes results, marks and counts anew from all that was ever delivered. Without one hit there everything stays.
/// With made-up hits among them nobody gets into a blacklist.
TMergeCounters RebuildResults(const std::string &campaignFolder, const TMergePlaces &places,
                              TProgress *progress = nullptr);
