/*
 * Keeps the sessions of a campaign folder in two lists, one for each ini file, and merges them
 * with what other programs wrote there meanwhile. Loading fills each list together with a second
 * copy of how it stood on disk. The Add and Delete methods change the first copy alone; a Save
 * method then locks the folder, reads the files anew, lets Join compare the three versions and
 * writes the outcome. Ids are compared without regard to case.
 */
#include "routing/RoutingRecords.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "campaign/CampaignFiles.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

template <class TItems> auto FindId(TItems &items, std::string_view id) {
  return std::find_if(items.begin(), items.end(), [&](const auto &item) { return EqualNoCase(item.Id, id); });
}

} // namespace

int64_t SecondsAhead(const std::string &folder) {
  const int64_t ahead = UTCTimeIn(folder).Milliseconds() - UTCTimeNow().Milliseconds();
  // Integer division cuts towards zero, so half a second is added away from zero first: 1600 ms
  // gives 2100 / 1000 = 2, and -1600 ms gives -2.
  return (ahead + (ahead < 0 ? -500 : 500)) / 1000;
}

void TRoutingRecords::LoadFinishedRoutingIds(const std::string &campaignFolder) {
  EmptyFinishedRoutingIds();
  const TIni finished(ReadFileIfExists(campaignFolder + CampaignFile::FinishedSessions).value_or(""));
  for (const std::string &id : finished.Sections()) {
    const TFinishedRoutingID missing;
    const auto number = [&](const char *key, int value) {
      return static_cast<int>(finished.ReadInteger(id, key, value));
    };
    // A record without state or reason gets the defaults of TFinishedRoutingID, not 0, which would
    // be a state of its own. An empty npai stays none, while npai=0 is a known zero.
    finished_.Items.push_back(
        {.Id = id,
         .Date = finished.ReadString(id, "date"),
         .AuthId = finished.ReadString(id, "authID"),
         .State = number("state", missing.State),
         .Recipients = number("recipients_no", 0),
         .Percent = number("percent", 0),
         .Reason = number("reason", missing.Reason),
         .LeftOut = number("leftout", 0),
         .Undelivered = number("undelivered", 0),
         .Npai = finished.ReadString(id, "npai").empty() ? std::nullopt : std::optional(number("npai", 0))});
  }
  finished_.Stored = finished_.Items;
  const TIni delayed(ReadFileIfExists(campaignFolder + CampaignFile::DelayedSessions).value_or(""));
  const std::vector<std::string> ids = delayed.Sections();
  // The folder's clock is read only when there is a date to convert.
  const int64_t ahead = ids.empty() ? 0 : SecondsAhead(campaignFolder);
  for (const std::string &id : ids) {
    // With a folder clock 120 seconds ahead, leaves=07:02:00Z is 07:00:00 UTC here, which then
    // becomes local time. A record without leaves keeps its senddate as written.
    const TDateTime written = DecodeDateISO8601(delayed.ReadString(id, "senddate")),
                    leaves = DecodeDateISO8601(delayed.ReadString(id, "leaves"), true),
                    sendDate = leaves ? UTCToLocal(IncSecond(leaves, -ahead)) : written;
    // The emit date has no twin by the folder's clock, so it moves as far as the send date did:
    // written 08:00 and read as 09:00 gives 3600 seconds, and the span between the two dates stays
    // the same.
    const int64_t shift = written && leaves ? (sendDate.Milliseconds() - written.Milliseconds()) / 1000 : 0;
    delayed_.Items.push_back({id, delayed.ReadString(id, "authID"), sendDate,
                              IncSecond(DecodeDateISO8601(delayed.ReadString(id, "emitdate")), shift),
                              delayed.ReadString(id, "message")});
  }
  delayed_.Stored = delayed_.Items;
}

// With A and B stored, A and C here, and A, B and D there, the result is A, D, C: B was taken out
// here, D is new there, C is new here.
template <class TItem> void TRoutingRecords::TKept<TItem>::Join(const std::vector<TItem> &there) {
  std::vector<TItem> all;
  for (const TItem &item : there) {
    const auto own = FindId(Items, item.Id), stored = FindId(Stored, item.Id);
    // Of what is new in both, whoever wrote first knew more: he has deleted the files of the session.
    const bool isChanged = own != Items.end() && stored != Stored.end() && *own != *stored;
    if (isChanged) all.push_back(*own);
    else if (own != Items.end() || stored == Stored.end()) all.push_back(item);
  }
  // An own item that was stored but is gone from the folder was taken out by another program, so
  // it isn't brought back.
  for (const TItem &own : Items)
    if (FindId(Stored, own.Id) == Stored.end() && FindId(all, own.Id) == all.end()) all.push_back(own);
  Stored = Items = std::move(all);
}

void TRoutingRecords::SaveFinishedRoutingIds(const std::string &campaignFolder) {
  // The lock spans reading, joining and writing, or another program's record written in between
  // would be lost.
  const TFolderLock lock(campaignFolder);
  TRoutingRecords there;
  there.LoadFinishedRoutingIds(campaignFolder);
  finished_.Join(there.finished_.Items);
  std::string text;
  for (const TFinishedRoutingID &session : finished_.Items)
    text += "[" + session.Id + "]\r\nstate=" + std::to_string(session.State) + "\r\ndate=" + session.Date +
            "\r\nrecipients_no=" + std::to_string(session.Recipients) +
            "\r\nnpai=" + (session.Npai ? std::to_string(*session.Npai) : "") +
            (session.Undelivered ? "\r\nundelivered=" + std::to_string(session.Undelivered) : "") +
            "\r\npercent=" + std::to_string(session.Percent) + "\r\nreason=" + std::to_string(session.Reason) +
            (session.LeftOut ? "\r\nleftout=" + std::to_string(session.LeftOut) : "") + "\r\nauthID=" + session.AuthId +
            "\r\n\r\n";
  WriteFile(campaignFolder + CampaignFile::FinishedSessions, text);
}

void TRoutingRecords::SaveDelayedRoutingIds(const std::string &campaignFolder) {
  const TFolderLock lock(campaignFolder);
  TRoutingRecords there;
  there.LoadFinishedRoutingIds(campaignFolder);
  delayed_.Join(there.delayed_.Items);
  // The reverse of loading: the local date goes to UTC and then forward by what the folder's clock
  // is ahead.
  const int64_t ahead = delayed_.Items.empty() ? 0 : SecondsAhead(campaignFolder);
  std::string text;
  for (const TDelayedRoutingID &session : delayed_.Items)
    text += "[" + session.Id + "]\r\nsenddate=" + EncodeDateISO8601(session.SendDate) +
            "\r\nleaves=" + EncodeDateISO8601(IncSecond(LocalToUTC(session.SendDate), ahead), true) +
            "\r\nemitdate=" + EncodeDateISO8601(session.EmitDate) + "\r\nauthID=" + session.AuthId +
            "\r\nmessage=" + session.Message + "\r\n\r\n";
  const std::string path = campaignFolder + CampaignFile::DelayedSessions;
  text.empty() ? DeleteFile(path) : WriteFile(path, text);
}

void TRoutingRecords::EmptyFinishedRoutingIds() {
  finished_ = {};
  delayed_ = {};
}

const TFinishedRoutingID *TRoutingRecords::IsFinishedID(std::string_view id) const {
  const auto found = FindId(finished_.Items, id);
  return found == finished_.Items.end() ? nullptr : &*found;
}

void TRoutingRecords::AddFinished(TFinishedRoutingID session) {
  // The first record of an id stays; a later one is ignored.
  if (!IsFinishedID(session.Id)) finished_.Items.push_back(std::move(session));
}

void TRoutingRecords::AddDelayedRoutingID(const std::string &id, TDateTime sendDate, TDateTime emitDate,
                                          const std::string &message) {
  // An id has one entry, so planning it again replaces the old one. Its AuthId is empty until an
  // answer of the platform brings it.
  DeleteDelayedRoutingID(id);
  delayed_.Items.push_back({id, "", sendDate, emitDate, message});
}

TDelayedRoutingID *TRoutingRecords::GetDelayedRoutingID(std::string_view id) {
  const auto found = FindId(delayed_.Items, id);
  return found == delayed_.Items.end() ? nullptr : &*found;
}

bool TRoutingRecords::DeleteDelayedRoutingID(std::string_view id) {
  const auto found = FindId(delayed_.Items, id);
  if (found == delayed_.Items.end()) return false;
  delayed_.Items.erase(found);
  return true;
}
