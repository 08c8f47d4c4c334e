/*
 * Takes a snapshot of a campaign's folder, from which it can be told later whether something was
 * written there and whether another snapshot holds what this one lacks. AreTouched compares the
 * stamps of the files alone. Lack goes by the count of saves and their marks, which CountSave
 * writes and ReadSaves reads back, and turns to the times of the files where these don't decide.
 */
#include "campaign/SeenFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/Record.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>
#include <sys/stat.h>

namespace {

constexpr const char *Section = "History", *SavesKey = "Saves", *LatestKey = "LatestSaves";
constexpr size_t MostLatest = 30, MarkLength = 8;

} // namespace

std::array<TSeenFiles::TStamp, TSeenFiles::Count> TSeenFiles::StampsIn(const std::string &folder) {
  constexpr const char
      *names[Count] = {CampaignFile::Html,         CampaignFile::Text,           CampaignFile::Header,
                       CampaignFile::Preferences,  CampaignFile::Included,       CampaignFile::Rules,
                       CampaignFile::Recipients,   CampaignFile::Reached,        CampaignFile::History,
                       CampaignFile::TextsForSome, CampaignFile::TrackingResults}; // the last one: see HasSameResults
  // A missing file keeps its zeros, so that its coming or going also counts as a change.
  std::array<TStamp, Count> stamps;
  for (size_t i = 0; i < Count; ++i) {
    struct stat info;
    if (stat((folder + names[i]).c_str(), &info) == 0)
      stamps[i] = {int64_t{info.st_mtim.tv_sec} * 1'000'000'000 + info.st_mtim.tv_nsec, info.st_size, info.st_ino};
  }
  return stamps;
}

TSeenFiles TSeenFiles::In(const std::string &folder) {
  TSeenFiles seen;
  seen.stamps_ = StampsIn(folder); // first: a file written meanwhile is looked at again
  seen.Sending = SendingIn(folder);
  seen.ReadSaves(folder);
  return seen;
}

std::string TSeenFiles::NewMark() { return NewRecordId().substr(0, MarkLength); }

int64_t TSeenFiles::CountOfSaves(const TIni &ini) { return ini.ReadInteger(Section, SavesKey); }

std::string TSeenFiles::LatestSave(const TIni &ini) {
  const std::string latest = ini.ReadString(Section, LatestKey);
  // A single mark has no space before it: npos + 1 is 0, and the whole string is returned.
  return latest.substr(latest.rfind(' ') + 1);
}

void TSeenFiles::CountSave(TIni &ini, const std::string &mark, bool hasSeenLast) {
  constexpr int64_t most = 1'000'000'000; // a campaign from elsewhere may say anything
  // Bounded before one is added: -5 becomes 1, and the sum can't overflow.
  ini.WriteInteger(Section, SavesKey, std::clamp<int64_t>(CountOfSaves(ini), 0, most) + 1);
  std::string latest = ini.ReadString(Section, LatestKey);
  // The unseen save loses its mark to one that nobody else has. Lack then misses it in these files
  // and reports what it held as lost.
  if (!hasSeenLast) latest.replace(latest.rfind(' ') + 1, latest.npos, NewMark());
  latest += " " + mark;
  // 30 marks of 8 characters, each with a space before it, are 270 characters. With a 31st there
  // are 278, and the first 8, the oldest mark, are cut off.
  constexpr size_t longest = MostLatest * (MarkLength + 1);
  ini.WriteString(Section, LatestKey, Trim(latest.substr(latest.size() - std::min(latest.size(), longest))));
}

/// Those of the older file: a sync tool brings one after the other.
void TSeenFiles::ReadSaves(const std::string &folder) {
  for (const char *file : {CampaignFile::Preferences, CampaignFile::Header}) {
    try {
      const TIni ini = TIni::FromFile(folder + file);
      if (ini.Sections().empty()) continue; // it is still being copied
      const int64_t count = CountOfSaves(ini);
      // The smaller count wins, together with the marks beside it: with 7 in the settings and 5 in
      // the header fields it is 5.
      if (saves_ && *saves_ <= count) continue;
      saves_ = count;
      latest_ = ParseTokens(ini.ReadString(Section, LatestKey), " ");
    } catch (const EFileError &) {
      // The other one may say it.
    }
  }
}

TSeenFiles::TSending TSeenFiles::SendingIn(const std::string &folder) {
  TSending sending;
  try {
    const TIni settings = TIni::FromFile(folder + CampaignFile::Preferences);
    sending.SendCount = static_cast<int>(settings.ReadInteger("History", "SendCount"));
    sending.SessionCount = static_cast<int>(settings.ReadInteger("History", "SessionCount"));
    sending.StartSendCmp = settings.ReadString("Others", "StartSendCmp");
    sending.StartSendZone = settings.ReadString("Others", "StartSendZone");
    sending.SentFor = settings.ReadString("Others", "SentFor");
    sending.SentWords = settings.ReadString("Others", "SentWords");
    sending.CopiedMessage = settings.ReadString("Others", "CopiedMessage");
    sending.RoutingIds = settings.ReadString("Routing", "IDs");
    sending.TestRoutingIds = settings.ReadString("Routing", "TestIDs");
    sending.LastRoutingDate = settings.ReadString("Routing", "LastID_Date");
    sending.History =
        TSendHistory::FromText(ReadFileIfExists(folder + CampaignFile::History).value_or("")).value_or(TSendHistory());
    // After the tree has been read, since this erases nodes from it.
    sending.History.ReadDeleted(settings);
  } catch (const EFileError &) {
    // What can't be read is as if nothing had been sent.
  }
  return sending;
}

bool TSeenFiles::Lack(const TSeenFiles &others) const {
  if (saves_ && others.saves_) {
    if (saves_ < others.saves_) return true;
    // With 12 saves here and 10 there, the last one of the others is third from the end here.
    // Three marks reach back to it, so its absence means something; two don't, and then nothing is
    // concluded.
    const bool reachesBack = *saves_ - *others.saves_ < static_cast<int64_t>(latest_.size());
    if (reachesBack && !others.latest_.empty() && std::ranges::find(latest_, others.latest_.back()) == latest_.end())
      return true;
    // Equal counts don't settle it: single files may still be older, which the times below show.
    if (saves_ != others.saves_) return false;
  }
  constexpr int64_t wrongClock = int64_t{600} * 1'000'000'000; // of a colleague's computer
  // A file that is missing here has the time 0 and is passed over. One that is 9 minutes older is
  // put down to the clocks, one that is 11 minutes older isn't.
  for (size_t i = 0; i < Count; ++i)
    if (stamps_[i].Time && stamps_[i].Time < others.stamps_[i].Time - wrongClock) return true;
  return false;
}

bool TSeenFiles::AreTouched(const std::string &folder) const { return StampsIn(folder) != stamps_; }
