// What the files of a campaign's message and settings held when this program read or wrote them last. Two programs may
// have one campaign open: who saves later must not write over what the other one has saved without asking.
//
// The list of recipients has a watch of its own (TDataList::GetChangedFromDisk). What sends and tracking count by
// themselves is nobody's text: the sessions of other programs join those known here (TCampaignDocument::TakeOverSending).
#pragma once
#include "campaign/SendHistory.h"
#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

class TIni;

class TSeenFiles {
public:
  enum TPart : unsigned { Message = 1, Header = 2, Settings = 4, Contents = 8 };

  static TSeenFiles In(const std::string &folder);
  /// What sends have written down by themselves.
  struct TSending {
    TSendHistory History;
    int SendCount = 0, SessionCount = 0;
    std::string StartSendCmp, StartSendZone;
    std::string RoutingIds, TestRoutingIds, LastRoutingDate; // as in TCampaignPreferences
    /// All but the history, which has a file of its own.
    void WriteTo(TIni &settings) const;
  };
  TSending Sending;
  static TSending SendingIn(const std::string &folder);

  /// The parts that hold something else there; 0 for none.
  unsigned ChangesTo(const TSeenFiles &other) const;
  unsigned ChangesIn(const std::string &folder) const { return ChangesTo(In(folder)); }
  /// Somebody wrote there, perhaps the same. Costs no more than a look at the clock of each file.
  bool AreTouched(const std::string &folder) const;

private:
  static constexpr size_t Count = 6;
  std::array<int64_t, Count> times_{};
  std::array<size_t, Count> hashes_{};
};
