/*
 * Turns cells of an exported row into words, counts or dates taken from the hit index. Initialize
 * picks the columns and builds keys_, without which SetCurrentRow can't work; SetCurrentRow
 * gathers the person's hits by link once per row, and CalculateField then answers for each column
 * from what was gathered.
 */
#include "reports/EventRule.h"
#include "data/SentState.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr size_t MostDates = 10;

std::string TimeText(int32_t minute) { return InterfaceDateTime(UTCToLocal(HitTime(minute))); }

std::string SentText(SentState state) {
  switch (state) {
  case SentState::Sent: return Loc("qsYes");
  case SentState::Bounced: return Loc("qsBounced");
  case SentState::Abuse: return Loc("qsAbused");
  default: return Loc("qsNo");
  }
}

} // namespace

TDataRuleExportEvt::TDataRuleExportEvt(const THitIndex &hits, TEventExport events)
    : hits_(hits), events_(std::move(events)) {}

bool TDataRuleExportEvt::Initialize(const TDataList &table) {
  if (events_.Mode == EventMode::Cells) return false;
  keys_.emplace(table);
  sent_ = table.GetFieldByContent(ContentKind::Sent);
  if (sent_ >= 0) Declare(sent_);
  // A link's column is taken only if its caption reads as a number, since that number is matched
  // with the link that a hit names.
  for (int column = 0; column < table.GetfieldCount(); ++column)
    if (const std::string caption = table.getFieldCaption(column);
        table.GetFieldContent(column) == ContentKind::TrackedLink && IsMinusDigit(caption)) {
      Declare(column);
      links_.push_back({column, static_cast<int32_t>(converttoint(caption)), {}});
    }
  return sent_ >= 0 || !links_.empty();
}

void TDataRuleExportEvt::SetCurrentRow(const TRow &row) {
  TDataFieldCalculator::SetCurrentRow(row);
  // Emptied before the key is looked for: a row without one must not show the hits of the row
  // before.
  for (TLink &link : links_) link.Minutes.clear();
  const auto person = keys_->KeyOf(row);
  if (!person) return;
  hits_.ForEach(*person, [this](const THit &hit) {
    const auto link = std::ranges::find(links_, hit.Link, &TLink::Link);
    if (link != links_.end()) link->Minutes.push_back(hit.Minute);
  });
}

void TDataRuleExportEvt::CalculateField(int column, std::string &text) {
  if (column == sent_) return void(text = SentText(ReadSentState(CurrentRow().GetField(column))));
  const auto link = std::ranges::find(links_, column, &TLink::Column);
  if (link == links_.end()) return;
  const std::vector<int32_t> &minutes = link->Minutes;
  // Without hits the count is "0", while the date modes leave text as it came.
  if (events_.Mode == EventMode::Count) return void(text = std::to_string(minutes.size()));
  if (minutes.empty()) return;
  if (events_.Mode == EventMode::FirstDate) return void(text = TimeText(minutes.front()));
  if (events_.Mode == EventMode::LastDate) return void(text = TimeText(minutes.back()));
  // Goes from the back to have the newest first: of 12 minutes, indexes 11 down to 2 are written,
  // then "..." for the other two.
  for (size_t i = 0; i < std::min(minutes.size(), MostDates); ++i)
    (text += i ? events_.DatesSeparator : "") += TimeText(minutes[minutes.size() - 1 - i]);
  if (minutes.size() > MostDates) text += "...";
}
