// When the files of a campaign were written that this program has read or written last. Two programs may have one campaign
// open: who saves later must not write over what he hasn't seen.
//
// What sends and tracking count by themselves is nobody's text: the sessions of other programs join those known here
// (TCampaignDocument::TakeOverSending).
#pragma once
#include "campaign/SendHistory.h"
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

class TIni;

class TSeenFiles {
public:
  static TSeenFiles In(const std::string &folder);
  /// What sends have written down by themselves.
  struct TSending {
    TSendHistory History;
    int SendCount = 0, SessionCount = 0;
    std::string StartSendCmp, StartSendZone, SentFor, SentWords, CopiedMessage;
    std::string RoutingIds, TestRoutingIds, LastRoutingDate; // as in TCampaignPreferences
  };
  TSending Sending;
  static TSending SendingIn(const std::string &folder);

  /// Somebody wrote there, perhaps the same. Costs no more than a look at the clock of each file.
  bool AreTouched(const std::string &folder) const;
  /// The files of people's settings and header fields count the saves of the campaign, so that neither comes back unseen, and
  /// name the latest ones; but not the last one when this one writes over what it hasn't seen of it.
  static void CountSave(TIni &ini, const std::string &mark, bool hasSeenLast);
  static std::string NewMark();
  static int64_t CountOfSaves(const TIni &ini);
  static std::string LatestSave(const TIni &ini); // its mark; empty without one
  /// What the `others` hold is lost in these. They came back from a backup: fewer saves have made them. Or a sync tool has
  /// put them there, and whoever saved them hadn't got the others yet. Where nothing tells, some are older, and no clock is
  /// that wrong.
  bool Lack(const TSeenFiles &others) const;
  /// The results that people look at are others there.
  bool HasSameResults(const TSeenFiles &other) const { return stamps_.back() == other.stamps_.back(); }

private:
  struct TStamp {
    int64_t Time = 0, Size = 0;
    uint64_t Number = 0; // each save makes new files, also twice within a tick of the clock
    bool operator==(const TStamp &) const = default;
  };
  static constexpr size_t Count = 11;
  static std::array<TStamp, Count> StampsIn(const std::string &folder);
  void ReadSaves(const std::string &folder);
  std::array<TStamp, Count> stamps_{};
  std::optional<int64_t> saves_;    // none when no file says it
  std::vector<std::string> latest_; // a mark for each of the latest saves, in their order
};
