// The results of a campaign as people look at them: when somebody hit a link. The file's lines stay as they are and are
// found by their order, so that millions of them are there at once.
#pragma once
#include "data/DataList.h"
#include "reports/FormerAddresses.h"
#include "reports/ProgramClicks.h"
#include "shared/Dates.h"
#include <string>
#include <string_view>
#include <vector>

/// Times are local.
struct THitHistory {
  int Count = 0;
  TDateTime First, Last;
  std::string Dates; // "31/12/2024 14:05" for each hit, newest first
  std::string Lines; // the same in lines, date and time apart, and the place when it is wanted and one of them is known
};

struct THistoryForm {
  int MostLines = -1; // all
  std::string_view Separator = "\t";
  bool Ellipsis = false; // "..." stands for hits that don't fit
  bool Places = false;   // see HitPlaces.h
};

class TCampaignResults {
public:
  TCampaignResults() = default;
  TCampaignResults(const TCampaignResults &) = delete;
  TCampaignResults &operator=(const TCampaignResults &) = delete;
  /// Throws EFileError. A campaign without the file has no results.
  void Load(const std::string &campaignFolder, const TUnsubscribeJudge &judge = {}, const TNewKeys &moved = {});
  /// For who has loaded them on another thread.
  void TakeOver(TCampaignResults &loaded);

  bool IsEmpty() const { return hits_.empty(); }
  /// All of them: lines as Hits.h describes them, ordered. Until the next Load.
  std::string_view Hits() const { return hits_; }
  /// `md5` is the key of the person's address.
  THitHistory GetHistoryHitOnLink(std::string_view md5, int32_t link, const THistoryForm &form = {}) const;
  /// What a grid tells of the cell under the pointer.
  std::string Hint(std::string_view md5, int32_t link, bool places = false) const;
  /// UTC; now when there is no hit.
  TDateTime GetFirstDateofHit() const;
  /// Fills the columns with the dates of first and last hits, as stamps in UTC. Needed once after the results or the list
  /// were read, before such columns are shown.
  void CalculTrackingDate(TDataList &list) const;

private:
  /// From the first hit of the person on.
  std::string_view From(const TRecipientKey &recipient) const;
  std::string file_, ordered_;
  std::string_view hits_;
};
