/*
 * Settles with the person who counts as reached when the outcome of a send is in doubt, and puts
 * such doubts into words. The record holds the keys of the doubtful, and AddressesOf finds the
 * people of the recipient list for them. Answers go back into the record, and MeetRecord then
 * brings campaign.Reached in line with it. Unless the person decides otherwise, the doubtful keep
 * counting as reached. The two helpers at the top rely on their callers to have checked that there
 * is a record.
 */
#include "sending/DoubtfulPeople.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "campaign/KnownComputers.h"
#include "campaign/Record.h"
#include "sending/SessionHistory.h"
#include "shared/Acts.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include <algorithm>
#include <iterator>
#include <vector>

namespace {

/// Until the computer that was sending has told whom it reached, they count as reached.
void AskAboutAnnounced(TAsk &ask, TCampaignDocument &campaign) {
  // Only people in the present list are named, and without any of them nothing is asked. A yes
  // takes back all the keys, also those without an address in the list.
  const std::vector<std::string> keys = campaign.Record->Doubtful(TRecord::Doubt::Elsewhere),
                                 people = AddressesOf(campaign.Recipients, keys);
  if (people.empty() ||
      !MayRepeat(ask, LocFormat("qsDoubtfulElsewhere", static_cast<int>(people.size()), NamesOf(people)),
                 "qsDoubtfulElsewhereWait"))
    return;
  campaign.Record->TakeBack(keys);
  campaign.Reached.MeetRecord(*campaign.Record, campaign.Recipients);
}

/// Whoever puts a record beside the campaigns could leave out a company's customers (campaign/KnownComputers.h).
void AskAboutUnknownComputers(TAsk &ask, TCampaignDocument &campaign) {
  auto [keys, announced] = campaign.Record->WhoGetsItFromUnknown(); // they may come into the list later
  const char *text = keys.empty() ? "qsWhoMayReach" : "qsWhoHasReached";
  // With 3 reached and 2 announced, the question is about the 3 and adds a line for 2 more. With 0
  // and 2, the swap makes it a question about the 2, and the added line falls away as announced is
  // empty then.
  if (keys.empty()) keys.swap(announced);
  if (keys.empty()) return;
  std::string names = NamesOf(AddressesOf(campaign.Recipients, keys));
  if (!announced.empty()) names += "||" + LocFormat("qsMoreMayBeReached", static_cast<int>(announced.size()));
  const TAct act = AskAct(ask, {.text = LocFormat(text, static_cast<int>(keys.size()), names),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsWhoHasSentWe", "qsWhoHasSentOthers"},
                                .enterLeaves = true});
  if (act == "qsWhoHasSentWe") KnowComputersOf(campaign.RecordPlaces());
  // A closed question has no act and leaves here too, without making the computers known.
  if (act != "qsWhoHasSentOthers") return; // they count as reached
  // The question covered both groups, so both are taken back.
  std::ranges::move(announced, std::back_inserter(keys));
  campaign.Record->TakeBack(keys);
  campaign.Reached.MeetRecord(*campaign.Record, campaign.Recipients);
}

} // namespace

bool MayRepeat(TAsk &ask, const std::string &text, const char *leave) {
  const TActQuestion question{.text = text,
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsKeepReachedNo"},
                              .leave = leave,
                              .destroys = true}; // somebody may get it twice
  // Only one act is offered, so having an answer at all means to write again; leaving the question
  // means no.
  return AskAct(ask, question).has_value();
}

bool AskWhetherToRepeat(TAsk &ask, const std::string &campaign, std::span<const std::string> people) {
  return MayRepeat(ask, LocFormat("qsDoubtfulPeople", static_cast<int>(people.size()), campaign, NamesOf(people)));
}

std::vector<std::string> AskAboutUnanswered(TAsk &ask, TCampaignDocument &campaign) {
  if (!campaign.Record) return {};
  std::vector<std::string> people =
      AddressesOf(campaign.Recipients, campaign.Record->Doubtful(TRecord::Doubt::Nobodys));
  // Without any of them in the list the record stays undecided, so the question can still come
  // once they are in it.
  if (people.empty()) return {};
  const bool areReached = !AskWhetherToRepeat(ask, LastFolder(campaign.Folder), people);
  // The record is changed but campaign.Reached isn't; AskAboutDoubtful matches the two afterwards.
  campaign.Record->Decide(areReached);
  if (!areReached) WriteRepeated(campaign.History, people);
  return areReached ? people : std::vector<std::string>();
}

std::string TextOfDoubtful(const TDataList &recipients, const TRecord &record) {
  constexpr size_t few = 3; // the text tells how many there are
  std::string text;
  // One sentence for each kind of doubt that has people in the list, in this order. With 5 awaited
  // and nobody else, the text is a single sentence that tells 5 and is given 3 as the limit for
  // names.
  for (const auto &[whose, key] : {std::pair(TRecord::Doubt::Awaited, "qsSendDoubtfulAwaited"),
                                   {TRecord::Doubt::Elsewhere, "qsSendDoubtfulElsewhere"},
                                   {TRecord::Doubt::Nobodys, "qsSendDoubtful"}}) {
    const std::vector<std::string> people = AddressesOf(recipients, record.Doubtful(whose));
    if (!people.empty()) text += (text.empty() ? "" : " ") + LocFormat(key, people.size(), NamesInLine(people, few));
  }
  return text;
}

// Goes through the same three kinds as TextOfDoubtful, so that number and text agree; a new kind
// has to be added to both.
int CountDoubtful(const TDataList &recipients, const TRecord &record) {
  size_t people = 0;
  for (const TRecord::Doubt whose : {TRecord::Doubt::Awaited, TRecord::Doubt::Elsewhere, TRecord::Doubt::Nobodys})
    people += AddressesOf(recipients, record.Doubtful(whose)).size();
  return static_cast<int>(people);
}

std::string TextOfSentMeanwhile(const TDataList &recipients, const TRecord &record) {
  const std::string doubtful = TextOfDoubtful(recipients, record);
  return doubtful.empty() ? Loc("qsSentMeanwhile") : doubtful;
}

std::string TextOfDoubtful(const std::string &campaignFolder) {
  TRecord record(RecordPlacesOf(campaignFolder, RecordIdOf(campaignFolder)));
  record.Read();
  // The recipients are loaded only when there is a doubt to tell of.
  if (!record.HasDoubtful()) return "";
  TCampaignDocument campaign;
  // LoadRecipients has nothing but the folder to go by in this fresh document, so it must be set
  // first.
  campaign.Folder = campaignFolder;
  campaign.LoadRecipients();
  return TextOfDoubtful(campaign.Recipients, record);
}

std::vector<std::string> AskAboutDoubtful(TAsk &ask, TCampaignDocument &campaign) {
  if (!campaign.Record) return {};
  // Each question reads the record anew, after the answers to those before it.
  AskAboutUnknownComputers(ask, campaign);
  AskAboutAnnounced(ask, campaign);
  std::vector<std::string> people = AskAboutUnanswered(ask, campaign);
  // Needed even though the helpers do the same: the answer about the unanswered has changed the
  // record since.
  campaign.Reached.MeetRecord(*campaign.Record, campaign.Recipients);
  return people;
}

void TakeInterruptedSession(TAsk &ask, TCampaign &campaign) {
  if (!campaign.Record) return;
  // Copied before any question, since AskAboutUnanswered may already write to the history.
  const TSendHistory before = campaign.History;
  const bool hasNews = campaign.Record->Read();
  // With news, AskAboutDoubtful asks this itself, so it is asked here only without.
  if (!hasNews) AskAboutUnknownComputers(ask, campaign);
  // It may have waited until a colleague's send had ended.
  WriteInterruptedSession(campaign, hasNews ? AskAboutDoubtful(ask, campaign) : std::vector<std::string>());
  // A campaign whose history stayed the same isn't marked as changed.
  if (campaign.History != before) campaign.SetDirty(true);
}
