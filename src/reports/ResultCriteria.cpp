/*
 * Decides for one row after another whether its person meets criteria about hits. CheckThisRow
 * first gathers the sending time, the opening and one count for each criterion in members, which
 * Holds then reads; so the object can check just one row at a time. People without hits go another
 * way, on which only criteria of the kind Never count.
 */
#include "reports/ResultCriteria.h"
#include "message/TrackedLinks.h"
#include <algorithm>

namespace {

int64_t HoursOf(CriterionKind kind) {
  switch (kind) {
  case CriterionKind::In24Hours: return 24;
  case CriterionKind::In48Hours: return 48;
  case CriterionKind::In3Days: return 3 * 24;
  case CriterionKind::In1Week: return 7 * 24;
  default: return 14 * 24;
  }
}

} // namespace

TRememberedCriteria::TLink TRememberedCriteria::Of(int32_t link) const {
  for (const TLink &known : Links)
    if (known.Criterion.Link == link) return known;
  // A link that isn't remembered gets a criterion with its id and defaults for the rest.
  return {{.Link = link}};
}

TDateTime TSentTimes::Of(std::string_view key) const {
  const std::optional<int32_t> since = People ? TRecord::LetterSince(*People, key) : std::nullopt;
  return since ? std::max(First, HitTime(*since)) : First; // a planned letter is written down before its time
}

TCriteriaCheck::TCriteriaCheck(const TDataList &list, const THitIndex &hits, TCriteria criteria, TSentTimes sent)
    : keys_(list), hits_(hits), criteria_(std::move(criteria)), sent_(std::move(sent)),
      md5_(list.GetFieldByContent(ContentKind::Md5)), counts_(criteria_.Items.size()) {}

bool TCriteriaCheck::CheckThisRow(const TRow &row) {
  // The counts and the opening still belong to the row before.
  std::ranges::fill(counts_, 0);
  opened_.reset();
  sentTo_ = sent_.Of(md5_ < 0 ? std::string_view() : row.GetField(md5_));
  const std::optional<TRecipientKey> person = keys_.KeyOf(row);
  const bool hasHits = person && hits_.ForEach(*person, [this](const THit &hit) {
    // Keeps the first opening that comes; later ones don't replace it.
    if (hit.Link == TTrackedLinks::OpeningId && !opened_) opened_ = hit.Minute;
    for (size_t i = 0; i < counts_.size(); ++i) counts_[i] += hit.Link == criteria_.Items[i].Link;
  });
  return hasHits ? IsGoodForCriteria() : IsNeverOpenMailCorrect();
}

bool TCriteriaCheck::IsNeverOpenMailCorrect() const {
  const auto isNever = [](const TCriterion &criterion) { return criterion.Kind == CriterionKind::Never; };
  return criteria_.All ? !criteria_.Items.empty() && std::ranges::all_of(criteria_.Items, isNever)
                       : std::ranges::any_of(criteria_.Items, isNever);
}

bool TCriteriaCheck::IsGoodForCriteria() const {
  if (criteria_.Items.empty()) return false;
  // Stops at the first criterion that settles it: when all are wanted, one that fails gives false;
  // when any will do, one that holds gives true. If none settles it, the answer is the opposite.
  for (size_t i = 0; i < counts_.size(); ++i)
    if (Holds(i) != criteria_.All) return !criteria_.All;
  return criteria_.All;
}

bool TCriteriaCheck::Holds(size_t criterion) const {
  const TCriterion &wanted = criteria_.Items[criterion];
  const int hits = counts_[criterion];
  switch (wanted.Kind) {
  case CriterionKind::AtLeast: return hits >= wanted.Value;
  case CriterionKind::Exactly: return hits == wanted.Value;
  case CriterionKind::MoreThan: return hits > wanted.Value;
  case CriterionKind::LessThan: return hits < wanted.Value;
  case CriterionKind::Different: return hits != wanted.Value;
  // Holds is asked only about people with hits, and whoever has a hit of any kind isn't taken for
  // one who never opened the message.
  case CriterionKind::Never: return hits == 0 && wanted.Link != TTrackedLinks::OpeningId;
  // The limit itself still counts: for 24 hours, an opening 1440 minutes after the sending holds,
  // one a minute later doesn't. Without a sending time it fails.
  default: return sentTo_ && (!opened_ || HitTime(*opened_) <= IncMinute(sentTo_, HoursOf(wanted.Kind) * 60));
  }
}
