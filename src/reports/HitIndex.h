// Finds what one person did without a search, for passes over a whole list.
#pragma once
#include "reports/FormerAddresses.h"
#include "reports/ProgramClicks.h"
#include <string>
#include <string_view>
#include <vector>

class THitIndex {
public:
  /// The results as they lie on the disk. Throws EFileError; a campaign without them has none.
  explicit THitIndex(const std::string &campaignFolder, const TUnsubscribeJudge &judge = {},
                     const TNewKeys &moved = {});
  THitIndex(const THitIndex &) = delete;
  THitIndex &operator=(const THitIndex &) = delete;

  /// Calls `look` with each hit of the person, in the order of their times. False when there is none.
  template <class TLook> bool ForEach(const TRecipientKey &person, TLook look) const {
    std::string_view rest = From(person);
    if (rest.empty()) return false;
    while (!rest.empty()) {
      const THit hit = *ReadStoredHit(TakeLine(rest));
      if (hit.Recipient != person) break;
      look(hit);
    }
    return true;
  }

private:
  /// The results from the person's first hit on.
  std::string_view From(const TRecipientKey &person) const;
  size_t PlaceOf(const TRecipientKey &key) const { return (key.First * 0x9E3779B97F4A7C15u) >> shift_; }

  struct TPlace {
    TRecipientKey Key;
    size_t Start = Free; // of the first hit
  };
  static constexpr size_t Free = SIZE_MAX;
  std::string file_, ordered_;
  std::string_view hits_;
  std::vector<TPlace> table_; // people by a digest of their keys
  int shift_ = 0;
};
