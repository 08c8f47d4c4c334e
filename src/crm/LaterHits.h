// What people did after their campaign had come into the store. Whoever opens the contact manager sees the results of today,
// as far as their campaigns are still there.
#pragma once
#include "reports/ProgramClicks.h"
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

class TCRM;
class TDatabase;

/// How much a campaign's results say. They only grow: a smaller file is an older copy.
struct TResultsState {
  int64_t Size = 0;
  std::string Doubtful; // whose clicks don't count; another text for other people
  static TResultsState Of(const std::string &campaignFolder, const TUnsubscribeJudge &judge);
  bool IsLaterThan(const TResultsState &known) const {
    return Size > known.Size || (Size == known.Size && Doubtful != known.Doubtful);
  }
  /// Beside the campaign. Throws ETovarelle.
  void Keep(TDatabase &database, int64_t campaign) const;
};

/// The folders of stored campaigns whose results say more than the store. `folderOf` finds that of a campaign's id.
std::vector<std::string> FoldersWithLaterHits(TCRM &crm,
                                              const std::function<std::string(const std::string &id)> &folderOf,
                                              const std::string &blacklistsFolder);
