#include "routing/RoutingRecords.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

template <class TItems> auto FindId(TItems &items, std::string_view id) {
  return std::find_if(items.begin(), items.end(), [&](const auto &item) { return EqualNoCase(item.Id, id); });
}

} // namespace

void TRoutingRecords::LoadFinishedRoutingIds(const std::string &campaignFolder) {
  EmptyFinishedRoutingIds();
  const TIni finished(ReadFileIfExists(campaignFolder + CampaignFile::FinishedSessions).value_or(""));
  for (const std::string &id : finished.Sections()) {
    const TFinishedRoutingID missing;
    const auto number = [&](const char *key, int value) {
      return static_cast<int>(finished.ReadInteger(id, key, value));
    };
    finished_.push_back({.Id = id,
                         .Date = finished.ReadString(id, "date"),
                         .AuthId = finished.ReadString(id, "authID"),
                         .State = number("state", missing.State),
                         .Recipients = number("recipients_no", 0),
                         .Npai = number("npai", 0),
                         .Percent = number("percent", 0),
                         .Reason = number("reason", missing.Reason)});
  }
  const TIni delayed(ReadFileIfExists(campaignFolder + CampaignFile::DelayedSessions).value_or(""));
  for (const std::string &id : delayed.Sections())
    delayed_.push_back({id, delayed.ReadString(id, "authID"), DecodeDateISO8601(delayed.ReadString(id, "senddate")),
                        DecodeDateISO8601(delayed.ReadString(id, "emitdate")), delayed.ReadString(id, "message")});
}

void TRoutingRecords::SaveFinishedRoutingIds(const std::string &campaignFolder) const {
  std::string text;
  for (const TFinishedRoutingID &session : finished_)
    text += "[" + session.Id + "]\r\nstate=" + std::to_string(session.State) + "\r\ndate=" + session.Date +
            "\r\nrecipients_no=" + std::to_string(session.Recipients) + "\r\nnpai=" + std::to_string(session.Npai) +
            "\r\npercent=" + std::to_string(session.Percent) + "\r\nreason=" + std::to_string(session.Reason) +
            "\r\nauthID=" + session.AuthId + "\r\n\r\n";
  WriteFile(campaignFolder + CampaignFile::FinishedSessions, text);
}

void TRoutingRecords::SaveDelayedRoutingIds(const std::string &campaignFolder) const {
  std::string text;
  for (const TDelayedRoutingID &session : delayed_)
    text += "[" + session.Id + "]\r\nsenddate=" + EncodeDateISO8601(session.SendDate) +
            "\r\nemitdate=" + EncodeDateISO8601(session.EmitDate) + "\r\nauthID=" + session.AuthId +
            "\r\nmessage=" + session.Message + "\r\n\r\n";
  const std::string path = campaignFolder + CampaignFile::DelayedSessions;
  text.empty() ? DeleteFile(path) : WriteFile(path, text);
}

void TRoutingRecords::EmptyFinishedRoutingIds() {
  finished_.clear();
  delayed_.clear();
}

const TFinishedRoutingID *TRoutingRecords::IsFinishedID(std::string_view id) const {
  const auto found = FindId(finished_, id);
  return found == finished_.end() ? nullptr : &*found;
}

void TRoutingRecords::AddFinished(TFinishedRoutingID session) {
  if (!IsFinishedID(session.Id)) finished_.push_back(std::move(session));
}

void TRoutingRecords::AddDelayedRoutingID(const std::string &id, TDateTime sendDate, TDateTime emitDate,
                                          const std::string &message) {
  DeleteDelayedRoutingID(id);
  delayed_.push_back({id, "", sendDate, emitDate, message});
}

TDelayedRoutingID *TRoutingRecords::GetDelayedRoutingID(std::string_view id) {
  const auto found = FindId(delayed_, id);
  return found == delayed_.end() ? nullptr : &*found;
}

bool TRoutingRecords::DeleteDelayedRoutingID(std::string_view id) {
  const auto found = FindId(delayed_, id);
  if (found == delayed_.end()) return false;
  delayed_.erase(found);
  return true;
}
