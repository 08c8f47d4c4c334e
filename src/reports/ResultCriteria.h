// Whom people look for by what they did: "at least 2 clicks on this link", "never opened the message".
//
// Who did nothing at all meets only "never", not "less than 3", whether the message reached him or not. Somebody with clicks
// but without an opening has opened the message, and in time: its pictures were hidden.
#pragma once
#include "campaign/Record.h"
#include "data/DataList.h"
#include "reports/HitIndex.h"
#include "reports/RecipientMarks.h"
#include "shared/Dates.h"
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// In the order in which people choose them; after Never for the opening alone.
enum class CriterionKind : uint8_t {
  AtLeast = 0,
  Exactly = 1,
  MoreThan = 2,
  LessThan = 3,
  Different = 4,
  Never = 5,
  In24Hours = 6, // after the message was sent
  In48Hours = 7,
  In3Days = 8,
  In1Week = 9,
  In2Weeks = 10,
};
constexpr bool HasNumber(CriterionKind kind) { return kind < CriterionKind::Never; }

struct TCriterion {
  int32_t Link = 0;
  CriterionKind Kind = CriterionKind::AtLeast;
  int Value = 1; // hits of one person on the link
  bool operator==(const TCriterion &) const = default;
};

struct TCriteria {
  std::vector<TCriterion> Items;
  bool All = true; // must hold; otherwise one is enough
};

/// What was chosen for each link when the window was last left with "OK".
struct TRememberedCriteria {
  struct TLink {
    TCriterion Criterion;
    bool Ticked = false;
  };
  std::vector<TLink> Links;
  bool All = true;
  bool GroupsByMark = false;
  /// A link that wasn't there then isn't ticked.
  TLink Of(int32_t link) const;
};

/// When people got the message, in UTC.
struct TSentTimes {
  TDateTime First;                                    // none for a campaign that was never sent
  std::shared_ptr<const TKeyCounts> People = nullptr; // later sends reached some of them
  TDateTime Of(std::string_view key) const;
};

/// Asks row by row about a recipient list.
class TCriteriaCheck {
public:
  TCriteriaCheck(const TDataList &list, const THitIndex &hits, TCriteria criteria, TSentTimes sent);
  bool CheckThisRow(const TRow &row);

private:
  bool IsNeverOpenMailCorrect() const;
  bool IsGoodForCriteria() const;
  bool Holds(size_t criterion) const;

  const TRowKeys keys_;
  const THitIndex &hits_;
  const TCriteria criteria_;
  const TSentTimes sent_;
  const int md5_;
  TDateTime sentTo_;              // the present person
  std::vector<int> counts_;       // of the present person's hits, by criterion
  std::optional<int32_t> opened_; // for the first time, in minutes
};
