// What a campaign's folder keeps of its sessions at the routing platform, beside their ids in the settings:
//
//   HistoKDW.ini          sessions that have ended, which nobody needs to ask for again
//     [1-1766654444]
//     state=1             see RoutingState
//     date=25/12/2026 10:00
//     recipients_no=1000
//     npai=3              recipients who couldn't be reached
//     undelivered=1         of them who may have it another time; none without it
//     percent=100
//     leftout=2           who had been blocked or deleted by then; none without it
//     reason=6            of a stopped session
//     authID=...          lets whoever has it cancel the session
//   HistoKDWDelayed.ini   those that leave later
//     [1-1766654445]
//     senddate=20261226T080000   by the clock of the computer that wrote it, as the next
//     emitdate=20261225T100000
//     leaves=20261226T070000Z    the same moment by the clock of the folder: colleagues live in other zones, or their clocks
//                                are wrong. Each reads both dates by his own clock.
//     authID=...
//     message=...                of what people will read, see DigestOfMessage
#pragma once
#include "shared/Dates.h"
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// As the platform counts them.
enum class RoutingState : int {
  Waiting = -1,
  Moderated = 0, // held until somebody of the platform has looked at it
  Sending = 1,   // also when all is sent
  Stopped = 2,   // nobody gets it
  Scheduled = 3,
  NoAnswer = 3000 // no server said anything of it
};

struct TFinishedRoutingID {
  std::string Id, Date, AuthId;
  int State = 3, Recipients = 0, Percent = 0, Reason = 6, LeftOut = 0, Undelivered = 0;
  std::optional<int> Npai = {}; // none when the platform had forgotten it
  bool operator==(const TFinishedRoutingID &) const = default;
};

struct TDelayedRoutingID {
  std::string Id, AuthId;
  TDateTime SendDate, EmitDate;
  std::string Message = {};
  bool operator==(const TDelayedRoutingID &) const = default;
};

/// How many seconds the clock of a folder is before this computer's.
int64_t SecondsAhead(const std::string &folder);

class TRoutingRecords {
public:
  /// Both files; a missing one is empty. Throws EFileError.
  void LoadFinishedRoutingIds(const std::string &campaignFolder);
  /// What other programs have written there since stays, but for what was changed or taken out here.
  void SaveFinishedRoutingIds(const std::string &campaignFolder);
  void SaveDelayedRoutingIds(const std::string &campaignFolder);
  void EmptyFinishedRoutingIds();

  const TFinishedRoutingID *IsFinishedID(std::string_view id) const;
  void AddFinished(TFinishedRoutingID session);

  void AddDelayedRoutingID(const std::string &id, TDateTime sendDate, TDateTime emitDate,
                           const std::string &message = "");
  TDelayedRoutingID *GetDelayedRoutingID(std::string_view id);
  /// False when there was none.
  bool DeleteDelayedRoutingID(std::string_view id);
  const std::vector<TDelayedRoutingID> &Delayed() const { return delayed_.Items; }

private:
  template <class TItem> struct TKept {
    std::vector<TItem> Items, Stored; // the second as this object has last read or written it
    void Join(const std::vector<TItem> &there);
  };
  TKept<TFinishedRoutingID> finished_;
  TKept<TDelayedRoutingID> delayed_;
};
