/*
 * Keeps in the options file the day on which each dated action was last done, and tells whether
 * its period is over. Both functions work on the same key in [ACTIONS] and count whole days, so
 * the hour of a start doesn't matter. Writing a day also removes the key in the older form.
 */
#include "launch/DatedActions.h"
#include "shared/OptionsFile.h"

namespace {

constexpr const char *section = "ACTIONS";

std::string OlderKeyOf(DatedAction action) {
  return action == DatedAction::CampaignsArchived ? "LastCmpAutoArchive" : "LastBlkBkp";
}

TDateTime DayOf(TDateTime date) {
  const TDateTime::TFields fields = date.Fields();
  return TDateTime(fields.year, fields.month, fields.day);
}

// The newer key wins even when its text is bad: "2024031" has 7 characters and gives no date,
// without a look at the older key.
TDateTime LastDay(const TIni &options, DatedAction action) {
  const std::string older = OlderKeyOf(action);
  const auto day = options.Find(section, older + "2");
  if (!day) return ReadDate(options.ReadString(section, older), true);
  return day->size() == 8 ? ReadStamp(*day + "0000") : TDateTime();
}

} // namespace

bool IsActionDone(const std::string &applicationData, DatedAction action, ActionPeriod period, TDateTime now) {
  if (period == ActionPeriod::EveryStart) return false;
  const TDateTime today = DayOf(now), last = LastDay(TOptionsFile(applicationData).Read(), action);
  if (!last || last > today) return false;
  switch (period) {
  case ActionPeriod::Day: return last == today;
  // Last done on the 1st, it is due again on the 8th.
  case ActionPeriod::Week: return today < IncDay(last, 7);
  case ActionPeriod::Month: return today < IncDay(last, 30);
  default: return false;
  }
}

void SetActionDone(const std::string &applicationData, DatedAction action, TDateTime now) {
  TOptionsFile(applicationData).Change([&](TIni &options) {
    const std::string older = OlderKeyOf(action);
    options.EraseKey(section, older);
    options.WriteString(section, older + "2", FormatDateTime("yyyymmdd", now));
  });
}
