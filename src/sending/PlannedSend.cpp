#include "sending/PlannedSend.h"
#include "base/Errors.h"
#include "campaign/KnownComputers.h"
#include "campaign/RecordFile.h"
#include "data/RowsWhere.h"
#include "deliverability/lists/CompanyKey.h"
#include "message/HeaderFolding.h"
#include "message/HeaderInfos.h"
#include "message/MergeFields.h"
#include "sending/UnsubscribeLine.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "shared/Ciphers.h"
#include "shared/Loc.h"
#include "shared/Settings.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <compare>
#include <cstdint>
#include <filesystem>
#include <system_error>
#include <unordered_set>
#include <utility>

namespace {

/// By their folders. The former key holds one plan of an earlier version.
constexpr std::string_view Key = "\\PlannedSends", FormerKey = "\\PlannedSend";
/// A lock file, with the time behind it in seconds since 1970, a "-" and the computer. A tool that copies the folder takes it
/// along without its lock.
const std::string PlanMark = ".planned-";
constexpr int64_t LongestWait = 900; // seconds after its time in which a mark counts without its lock

struct TPlanMark {
  int64_t Time = 0;
  std::string Computer; // none of an earlier version
  auto operator<=>(const TPlanMark &) const = default;
  std::string Name() const { return PlanMark + std::to_string(Time) + "-" + Computer; }
};

int64_t SecondsOf(TDateTime time) { return LocalToUTC(time).Milliseconds() / 1000; }

/// Those whose sends are still to come.
std::vector<TPlanMark> PlanMarks(const TRecordPlaces &places) {
  std::vector<TPlanMark> marks;
  std::error_code ignored; // whoever sends is told
  for (const auto &entry : std::filesystem::directory_iterator(places.Shared, ignored)) {
    const std::string name = entry.path().filename();
    if (!name.starts_with(PlanMark)) continue;
    const size_t end = std::min(name.find('-', PlanMark.size()), name.size());
    const TPlanMark mark{converttoint(name.substr(PlanMark.size(), end - PlanMark.size())),
                         name.substr(std::min(end + 1, name.size()))};
    // Only here the lock tells that its program has ended, and takes the file away.
    const bool isElsewhere = !mark.Computer.empty() && mark.Computer != ThisComputer();
    if ((isElsewhere && SecondsOf(TDateTime::Now()) < mark.Time + LongestWait) ||
        TLockFile(places.Shared, name, TLockFile::Kind::Alone).IsTaken())
      marks.push_back(mark);
  }
  return marks;
}

/// In UTC: the next start may be in another time zone.
TDateTime ReadTime(std::string_view text) { return UTCToLocal(DecodeDateISO8601(text, true)); }

} // namespace

std::vector<TPlannedSend> RememberPlannedSend(TSettings &settings, const TPlannedSend &planned) {
  settings.BeginUpdate();
  std::vector<TPlannedSend> former = ForgetPlannedSend(settings, planned);
  settings.Write(Key, planned.CampaignFolder,
                 EncodeDateISO8601(LocalToUTC(planned.Time), true) + (planned.HasBegun ? "|begun|" : "|waits|") +
                     planned.CampaignId);
  settings.EndUpdate();
  return former;
}

std::vector<TPlannedSend> ForgetPlannedSend(TSettings &settings, const TPlannedSend &ofCampaign) {
  std::vector<TPlannedSend> forgotten;
  for (const TPlannedSend &planned : PlannedSends(settings)) {
    const bool hasSameId = !planned.CampaignId.empty() && planned.CampaignId == ofCampaign.CampaignId;
    if (!hasSameId && planned.CampaignFolder != ofCampaign.CampaignFolder) continue;
    if (settings.Has(Key, planned.CampaignFolder)) settings.Erase(Key, planned.CampaignFolder);
    else settings.EraseKey(FormerKey);
    forgotten.push_back(planned);
  }
  return forgotten;
}

std::vector<TPlannedSend> PlannedSends(const TSettings &settings) {
  std::vector<TPlannedSend> all;
  for (const std::string &folder : settings.Names(Key)) {
    const std::vector<std::string> parts = StringToList(settings.ReadString(Key, folder), '|');
    if (parts.size() == 3) all.push_back({folder, ReadTime(parts[0]), parts[2], parts[1] == "begun"});
  }
  all.push_back({settings.ReadString(FormerKey, "Campaign"), ReadTime(settings.ReadString(FormerKey, "Time")),
                 settings.ReadString(FormerKey, "CampaignID"), settings.ReadBool(FormerKey, "Begun")});
  std::erase_if(all, [](const TPlannedSend &planned) { return planned.CampaignFolder.empty() || !planned.Time; });
  std::ranges::sort(all, {}, &TPlannedSend::Time);
  return all;
}

std::unique_ptr<TLockFile> MarkPlan(const TRecordPlaces &places, TDateTime time) {
  try {
    MakeRecordFolder(places);
  } catch (const EFileError &) { // the send itself waits for the disk
  }
  const TPlanMark mark{SecondsOf(time), ThisComputer()};
  return std::make_unique<TLockFile>(places.Shared, mark.Name(), TLockFile::Kind::Alone);
}

TDateTime MayBeginAt(const TRecordPlaces &places, TDateTime planned, std::chrono::seconds start) {
  constexpr int64_t awake = 30; // seconds
  const TPlanMark own{SecondsOf(planned), ThisComputer()};
  const TDateTime now = TDateTime::Now();
  const bool hasSlept = now > IncSecond(planned, awake) && MayMeetColleagues(places);
  TDateTime begin = hasSlept ? IncSecond(now, start.count()) : planned;
  for (const TPlanMark &other : PlanMarks(places))
    if (other.Computer != own.Computer && other < own)
      begin = std::max(begin, IncSecond(planned, other.Time + start.count() - own.Time));
  return begin;
}

std::string TextOfOthersPlan(const TRecordPlaces &places) {
  const std::vector<TPlanMark> marks = PlanMarks(places);
  if (marks.empty()) return "";
  const TDateTime time = TDateTime::FromUnixTime(std::ranges::min(marks).Time * 1000);
  return LocFormat("qsPlannedElsewhere", DateAndTimeInWords(UTCToLocal(time)));
}

std::string TextOfOthersSend(const TRecordPlaces &places) {
  return TSendRecord::IsInUse(places) ? Loc("qsBeingSentElsewhere") : TextOfOthersPlan(places);
}

/// Subject and Charset: with the names of columns and that of the charset, as earlier versions made it.
enum class Lines { Message, Charset, Subject, All };
/// Nobody reads it, and it is written anew whenever the message gets another one.
static std::string WithoutCharset(std::string text) {
  constexpr std::string_view name = "charset=", tag = "<meta";
  for (size_t at = PosFromNoCase(name, text); at != text.npos; at = PosFromNoCase(name, text, at)) {
    const size_t begin = text.rfind('<', at), end = text.find('>', at);
    const bool isTag = begin != text.npos && end != text.npos && EqualNoCase(text.substr(begin, tag.size()), tag);
    if (isTag) text.erase(begin, end + 1 - begin);
    at = isTag ? begin : at + name.size();
  }
  return text;
}

/// `text`: what people read of it.
static std::string DigestOf(const TCampaignDocument &campaign, const TMessageSnapshot &message, std::string text,
                            Lines lines) {
  const bool isMessage = lines == Lines::Message || lines == Lines::Charset;
  if (lines == Lines::Message) text = WithoutCharset(std::move(text));
  for (const auto &[name, value] : message.HeaderLines) {
    const int kind = HeaderIndex(name);
    const bool isProgram = kind == static_cast<int>(HeaderKind::XMailer);
    if (lines == Lines::All ? !isProgram : kind == static_cast<int>(HeaderKind::Subject))
      text += '\0' + name + ":" + value;
  }
  for (const std::string &attachment : message.Attachments) text += '\0' + attachment;
  std::unordered_set<std::string> named; // so far
  const auto look = [&](size_t from) {
    for (const std::string_view field : FieldsOf(std::string_view(text).substr(from))) named.emplace(field);
  };
  look(0);
  for (const TReference &reference : campaign.References.Items) {
    if (!named.contains(reference.ID())) continue;
    const size_t from = text.size();
    for (const TContenu &content : reference.Contents) {
      text += '\0' + content.Text + (content.Inverted ? "!" : "");
      for (const TRegle &rule : content.Rules)
        text += '\0' + std::to_string(static_cast<int>(rule.Kind)) + (rule.And ? "&" : "|") +
                (isMessage ? "" : rule.Field) + "=" + rule.Value;
    }
    look(from);
  }
  if (isMessage) text = WithoutColumns(text);
  uint64_t digest = 14695981039346656037u; // FNV-1a
  // The campaign lies elsewhere on other computers, and a copy of it beside it.
  for (const char c : WithoutFolder(text, campaign.Folder))
    digest = (digest ^ static_cast<unsigned char>(c)) * 1099511628211u;
  return std::to_string(digest);
}

/// A send asks for digests again and again, and a stranger's page may take a while to read.
static std::string KnownWordsWithoutLine(const TMessageSnapshot &message) {
  struct TKnown {
    std::string Html, Text, Words = WordsWithoutLine({});
  };
  thread_local TKnown known;
  if (known.Html != message.Html || known.Text != message.Text)
    known = {message.Html, message.Text, WordsWithoutLine(message)};
  return known.Words;
}

static std::string DigestOfWords(const TSession &session, const TCampaignDocument &campaign, Lines lines) {
  const TMessageSnapshot message = session.Snapshot(campaign, BuildPurpose::Send);
  return DigestOf(campaign, message, KnownWordsWithoutLine(message), lines);
}
static std::string DigestOfWords(const TSession &session, Lines lines) {
  return DigestOfWords(session, session.Campaign, lines);
}

std::string DigestOfMessage(const TSession &session) { return DigestOfWords(session, Lines::Message); }

std::string DigestOfPlan(const TSession &session) { return DigestOfWords(session, Lines::All); }

std::vector<std::string> DigestsOfMessage(const TSession &session) {
  const TMessageSnapshot message = MessageToSend(session);
  return {DigestOfMessage(session), DigestOfWords(session, Lines::Charset), DigestOfWords(session, Lines::Subject),
          DigestOfPlan(session), DigestOf(session.Campaign, message, message.Html + '\0' + message.Text, Lines::All)};
}

/// Whose addresses the list had before, and has no more.
static int CountGone(const TDataList &before, const TDataList &now) {
  std::unordered_set<std::string> present;
  const int email = now.GetFieldByContent(ContentKind::Email), former = before.GetFieldByContent(ContentKind::Email);
  for (const TRow row : now.Rows()) present.insert(LowerText(row.GetField(email)));
  const auto isGone = [&](const TRow &row) { return !present.contains(LowerText(row.GetField(former))); };
  return static_cast<int>(RowsWhere(before.Rows(), isGone).size());
}

std::string TextOfOutdatedSend(const TSession &session, const TCampaignDocument &before) {
  const TCampaign &campaign = session.Campaign;
  const TRecordPlaces places = campaign.RecordPlaces();
  const bool isLeaving = TSendRecord::IsInUse(places);
  const std::string others = isLeaving ? Loc("qsBeingSentElsewhere") : TextOfOthersPlan(places);
  if (others.empty()) return "";
  std::string text;
  if (DigestOfPlan(session) != DigestOfWords(session, before, Lines::All) ||
      (!isLeaving && MailServerOf(campaign) != MailServerOf(before)))
    text = "||" + Loc(isLeaving ? "qsSavedDuringSend" : "qsSavedBeforeSend");
  // A planned one takes the list as it is then.
  const int gone = isLeaving && campaign.Recipients.IsDirty() ? CountGone(before.Recipients, campaign.Recipients) : 0;
  if (gone > 0) text += "||" + LocFormat("qsDeletedDuringSend", gone);
  return text.empty() ? "" : others + text;
}

std::string ServiceNameOfMessage(const TSession &session) {
  const std::string key = CompanyKey(session.Folders.Blacklists);
  return key.empty() ? "" : KeyedDigest(key, "message/" + DigestOfMessage(session));
}

std::string DigestOfSend(const TSession &session) {
  const TDataList &list = session.Campaign.Recipients;
  const int email = list.GetFieldByContent(ContentKind::Email);
  size_t people = 0;
  for (const TRow row : list.Rows()) people = people * 31 + std::hash<std::string_view>()(row.GetField(email));
  return DigestOfPlan(session) + "/" + std::to_string(people);
}
