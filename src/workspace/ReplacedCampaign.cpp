/*
 * Hands on what a campaign has gathered to the folder that takes its place. GoOnWith settles first
 * which record goes on, then joins the reached people and the histories; files and results of the
 * sending follow only if the old record goes on. People deleted since the archive was made are a
 * separate step with a question, and a message given back can be tied to its original by a note in
 * the settings. All work on the folders on disk, so the replaced one must still be there.
 */
#include "workspace/ReplacedCampaign.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/DeletedPeople.h"
#include "campaign/FirstSending.h"
#include "campaign/Record.h"
#include "recipients/Placeholders.h"
#include "reports/LinkCounters.h"
#include "reports/ResultsMerge.h"
#include "shared/Acts.h"
#include "shared/Ciphers.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/SentFromHere.h"
#include <algorithm>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

namespace {

bool HasReachedSomebody(const TRecordPlaces &places) {
  TRecord record(places);
  record.Read();
  bool hasReached = false;
  // Only what Each hands to the first function counts as reached; the second takes the rest and
  // ignores it.
  record.Each([&](std::string_view) { hasReached = true; }, [](std::string_view) {});
  return hasReached;
}

TSendHistory HistoryIn(const std::string &folder) {
  return TSendHistory::FromText(ReadFileIfExists(folder + CampaignFile::History).value_or("")).value_or(TSendHistory());
}

void TakeFiles(const std::string &from, const std::string &to) {
  for (const char *file :
       {CampaignFile::Journal, CampaignFile::FormerJournal, CampaignFile::Received, CampaignFile::Announced,
        CampaignFile::Tried, CampaignFile::FinishedSessions, CampaignFile::DelayedSessions})
    if (FileExists(from + file)) CopyFile(from + file, to + file);
  for (const char *part : {CampaignFolder::Tracking, CampaignFolder::Captures, CampaignFolder::Sessions}) {
    // Deleted even if the source has no such folder, so that results of two sends don't mix. The
    // single files above stay when the source lacks them.
    DelTree(to + part);
    if (DirectoryExists(from + part)) CopyTree(from + part, to + part);
  }
}

/// The archive knows of a send from here that the campaign doesn't know.
bool KnowsMore(const TCampaignDocument &archived, const TCampaignDocument &sent, bool isFromHere) {
  const std::vector<std::string> known = LettersOf(sent.Folder), letters = LettersOf(archived.Folder);
  const auto isNew = [&](const std::string &letter) { return std::ranges::find(known, letter) == known.end(); };
  // A letter that the campaign doesn't know is enough, wherever the archive comes from. Session
  // counts and results are compared only for the person's own archives.
  if (std::ranges::any_of(letters, isNew)) return true;
  const auto results = [](const TCampaignDocument &campaign) {
    return FileSize(campaign.Folder + CampaignFile::TrackingResults);
  };
  return isFromHere && (archived.Preferences.SessionCount > sent.Preferences.SessionCount ||
                        (!letters.empty() && results(archived) > results(sent)));
}

void TakeSending(const std::string &replaced, const std::string &folder, bool isFromHere, const TMergePlaces &places) {
  TCampaignDocument sent, document;
  sent.LoadMessage(replaced);
  document.LoadMessage(folder);
  const std::string settings = folder + CampaignFile::Preferences, links = folder + CampaignFile::Included;
  TIni ini = TIni::FromFile(settings);
  if (KnowsMore(document, sent, isFromHere)) {
    // The archive keeps its own results here. Only this one setting comes from the replaced
    // campaign, and the steps below are left out.
    ini.WriteString("Tracking", "USBAdmin", sent.Preferences.Tracking.UnsubscribeAdmin);
    return ini.SaveTo(settings);
  }
  document.Preferences.TakeSending(sent.Preferences);
  // Written into the settings that were read from this file, so that keys it doesn't set are kept.
  document.Preferences.SavePreferencesIni(ini, document.Content);
  ini.SaveTo(settings);
  TIni included = TIni::FromFile(links);
  TLinkCounters counters(included);
  counters.GoOnAfter(TLinkCounters(TIni::FromFile(replaced + CampaignFile::Included)));
  counters.Save(included);
  included.SaveTo(links);
  TakeFiles(replaced, folder);
  // Must follow TakeFiles, when the journals and tracking folders of the replaced campaign are in
  // place.
  RebuildResults(folder, places); // its list knows nothing of them
}

} // namespace

void KeepReached(const std::string &reachedFolder, const std::string &folder) {
  TCampaignDocument there, document;
  there.Load(reachedFolder);
  PrepareRecipients(there);
  document.Load(folder);
  PrepareRecipients(document);
  document.Reached.AddText(there.Reached.Text(TDataList()));
  const std::string text = document.Reached.Text(document.Recipients);
  if (!text.empty()) WriteFile(folder + CampaignFile::Reached, text);
  const std::string why = ReadFileIfExists(reachedFolder + CampaignFile::Elsewhere).value_or(""),
                    known = ReadFileIfExists(folder + CampaignFile::Elsewhere).value_or("");
  // Both texts are kept: "a" here and "b" there give two lines, a and b. Equal ones aren't
  // doubled.
  if (!why.empty() && why != known)
    WriteFile(folder + CampaignFile::Elsewhere, known.empty() ? why : known + "\n" + why);
}

void GoOnWith(const std::string &replaced, const std::string &folder, bool isFromHere, const TMergePlaces &places) {
  // Both ids are read before the file with the id may be overwritten below.
  const std::string record = RecordIdOf(replaced), own = RecordIdOf(folder), &data = places.ApplicationData;
  const bool isKnown = IsKnownCampaign(replaced, data); // else nobody has said yet whose it is
  // With different records the old one goes on only if the replaced campaign is known and nobody
  // was reached under the archive's record. Otherwise the folder keeps its own record and takes no
  // results, but reached people and history are still joined.
  const bool goesOn = record == own || (isKnown && !HasReachedSomebody(RecordPlacesOf(replaced, own)));
  if (goesOn) WriteFile(folder + CampaignFile::Id, record);
  KeepReached(replaced, folder);
  TSendHistory history = HistoryIn(folder);
  history.TakeOver(HistoryIn(replaced), {});
  WriteFile(folder + CampaignFile::History, history.ToText());
  if (goesOn && WasSentOrPlanned(replaced) && !IsFromElsewhere(replaced, data))
    TakeSending(replaced, folder, isFromHere, places);
}

void AskAboutDeleted(TAsk &ask, const std::string &replaced, const std::string &folder) {
  TDeletedKeys all = PeopleLeftOut(folder);
  std::set<std::string> keys;
  for (const auto &person : PeopleLeftOut(replaced))
    if (all.insert(person).second) keys.insert(person.first);
  if (keys.empty()) return;
  TCampaignDocument document;
  document.Load(folder);
  PrepareRecipients(document);
  std::vector<TRow> rows;
  std::vector<std::string> people;
  const int email = document.Recipients.GetFieldByContent(ContentKind::Email);
  // The keys are digests, not addresses, so each row's address is trimmed and hashed to be
  // compared.
  for (const TRow row : document.Recipients.Rows())
    if (std::string address = Trim(row.GetField(email)); keys.contains(lowercaseStringToMd5(address))) {
      rows.push_back(row);
      people.push_back(std::move(address));
    }
  if (people.empty()) return;
  const TAct act = AskAct(ask, {.text = LocFormat("qsDeletedReturn", people.size(), AllNamesOf(people)),
                                .caption = Loc("qsUnArchiveTitle"),
                                .acts = {"qsDeletedStayOut", "qsDeletedComeBack"}});
  // Nothing has been written yet, so giving up here leaves the folder as it was.
  if (!act) throw EAbort();
  if (act != "qsDeletedStayOut") return;
  // Flags from before are cleared, else PackToDelete would take those rows along with the chosen
  // ones.
  document.Recipients.SetFlagOfAll(RowFlag::ToDelete, false);
  for (const TRow &row : rows) row.SetFlag(RowFlag::ToDelete, true);
  document.Recipients.Rows().PackToDelete();
  if (!document.SaveRecipients(ask)) throw EAbort();
  // Stored only after the recipients were saved, so that nobody is noted as left out who still
  // stands in the list.
  SetPeopleLeftOut(folder, all);
}

void NoteOriginal(const std::string &folder, const std::string &original, const std::string &campaignsFolder) {
  // RecordPlacesOf wants a campaign's folder, but only the shared place under `campaignsFolder`
  // matters here; no campaign named "-" has to exist.
  const std::string sent = RecordPlacesOf(campaignsFolder + "-/", original).Shared;
  // The id becomes part of a path, so its form is tested before the disk is asked.
  if (!IsRecordId(original) || !DirectoryExists(sent)) return;
  TCampaignDocument document;
  document.LoadMessage(folder);
  const std::string path = folder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(path);
  // Set in memory only, so that the note names the original. The document isn't saved: just
  // CopiedMessage goes into the settings, and the folder keeps its own id.
  document.Id = original;
  document.NoteOriginals(document.OriginalsOfCopy(LastMessageSentIn(sent)));
  settings.WriteString("Others", "CopiedMessage", document.Preferences.CopiedMessage);
  settings.SaveTo(path);
}
