#include "routing/SessionTexts.h"
#include "online/AccountTexts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

namespace {

constexpr int otherReason = 6, lostReason = 9;

std::string RejectionText(int reason, const TIni &causes, bool allCauses) {
  static constexpr const char *own[] = {"qsKDW_23", "qsKDW_15", "qsKDW_16", "qsKDW_17",
                                        "qsKDW_18", "qsKDW_19", "qsKDW_20", "qsKDW_22"};
  if (!allCauses && reason >= 0 && reason < static_cast<int>(std::size(own))) return Loc(own[reason]);
  const std::string number = std::to_string(reason), language = InterfaceLanguage();
  if (const auto text = causes.Find(language, number); text && !text->empty()) return *text;
  if (const auto text = causes.Find(language, std::to_string(otherReason)); text && !text->empty())
    return *text + " (" + number + ")";
  // Without the platform's list the program's own texts say more than a number.
  if (reason >= 0 && reason < static_cast<int>(std::size(own))) return Loc(own[reason]);
  return Loc("qsKDW_20") + " (" + number + ")";
}

/// Credits of the month are used up before additional ones.
struct TCredits {
  explicit TCredits(const TAccountAnswer &account)
      : month(account.RoutMonth), more(account.RoutYear),
        isNone((account.AccountType == 1 || account.AccountType == 2) && month + more == 0),
        isExpired(!account.Exp.empty() && IsExpired(account.Exp) && month + more != 0) {}
  int64_t month, more;
  bool isNone, isExpired;
};

std::string CostBody(const TAccountAnswer &account, int64_t cost) {
  const TCredits credits(account);
  const int64_t all = credits.month + credits.more;
  if (account.AccountType == 0) return Loc("qsRoutingCostDlgFree");
  if (credits.isExpired) return Loc("qsRoutingCostDlgExpired");
  if (credits.isNone) return Loc("qsRoutingCostDlgNoCredits");
  if (cost > all)
    return credits.more == 0 ? LocFormat("qsRoutingCostDlgNotEnoughCredits", credits.month)
                             : LocFormat("qsRoutingCostDlgNotEnoughCreditsAppoint", all, credits.month, credits.more);
  const int64_t month = std::max<int64_t>(credits.month - cost, 0);
  const int64_t more = credits.more + std::min<int64_t>(credits.month - cost, 0);
  if (month != 0 && month >= account.RoutPerMonth / 10) return LocFormat("qsRoutingCostDlgOK", credits.month, month);
  if (credits.more != 0) return LocFormat("qsRoutingCostDlgLess10PercentCreditsAppoint", all - cost, month, more);
  return LocFormat("qsRoutingCostDlgLess10PercentCredits", credits.month - cost);
}

} // namespace

TSessionText SessionText(const TRoutingSession &session, const TIni &causes, bool allCauses) {
  const std::string cancel = session.CancelUrl();
  if (!session.Awaited.empty())
    return {.State = AwaitedText(session.Awaited),
            .Percent = {},
            .Link = cancel,
            .LinkText = Loc("qsKDW_26"),
            .IsFault = true};
  switch (session.State) {
  case RoutingState::Waiting:
    if (cancel.empty()) return {.State = Loc("qsKDW_08"), .Percent = {}};
    return {.State = session.Problem.empty() ? Loc("qsKDW_27") : LocFormat("qsKDW_28", session.Problem),
            .Percent = {},
            .LinkText = Loc("qsKDW_12"),
            .IsFault = !session.Problem.empty(),
            .MayCancel = true};
  case RoutingState::Moderated:
    if (cancel.empty()) return {.State = Loc("qsKDW_14"), .Percent = {}, .IsFault = true};
    if (session.IsInterrupted())
      return {.State = Loc("qsKDW_25"), .Percent = {}, .Link = cancel, .LinkText = Loc("qsKDW_26"), .IsFault = true};
    return {.State = Loc(session.SendDate ? "qsKDW_09_bis" : "qsKDW_09"),
            .Percent = {},
            .LinkText = Loc("qsKDW_10"),
            .MayCancel = true};
  case RoutingState::Sending: {
    const int percent = session.Percent.value_or(0);
    if (percent >= 100 && session.Problem.empty())
      return {.State = Loc("qsRoutingAllSent") +
                       (session.LeftOut ? ". " + LocFormat(session.IsCutShort() ? "qsStoppedSession" : "qsListedResult",
                                                           session.LeftOut)
                                        : ""),
              .Percent = {}};
    TSessionText text{.State = Loc("qsSuivi01"), .Percent = {}, .LinkText = Loc("qsStopSession")};
    text.MayCancel = session.MayStop;
    text.IsFault = !session.Problem.empty();
    if (text.IsFault)
      text.State = session.HeldUp > 0 ? LocFormat("qsHeldUpSession", percent, session.HeldUp, session.Problem)
                                      : LocFormat("qsKDW_30", percent, session.Problem);
    else if (percent > 0) text.State = LocFormat("qsKDW_11", percent), text.Percent = percent;
    return text;
  }
  case RoutingState::Stopped: {
    if (session.IsInterrupted()) return {.State = Loc("qsKDW_24"), .Percent = {}, .IsFault = true};
    const int reason = session.Reason.value_or(otherReason);
    if (reason == lostReason) return {.State = Loc("qsKDW_29"), .Percent = {}, .IsFault = true};
    const std::string page = LocUrl("qsKDW_21");
    return {.State = RejectionText(reason, causes, allCauses),
            .Percent = {},
            .Link = page.empty() ? "" : page + "?reason=" + std::to_string(reason) + "#rejected",
            .LinkText = Loc("qsKDW_13")};
  }
  case RoutingState::Scheduled:
    return {.State = session.TimeLeft(),
            .Percent = session.PercentWaited(),
            .LinkText = Loc("qsKDW_12"),
            .MayCancel = !cancel.empty()};
  case RoutingState::NoAnswer:
    return {.State = session.Problem.empty() ? Loc("qsKDW_14") : Replace(session.Problem, "|", " "),
            .Percent = {},
            .IsFault = true};
  }
  return {};
}

std::string GetScheduledSendDateTime(TDateTime time, TDateTime now) {
  if (!time) return "";
  const std::string text = Loc(now > time ? "qsSendScheduledStartDateTimePassed" : "qsSendScheduledStartDateTime");
  return Replace(Replace(text, "%date%", DateInWords(time)), "%hour%", InterfaceTime(time));
}

std::string RoutingCostText(const TAccountAnswer &account, int recipients) {
  const int64_t cost = int64_t{account.RoutCost} * recipients;
  if (cost == 0 && account.AccountType != 0) return LocFormat("qsRoutingCostDlgHeader", cost); // whatever is left
  return LocFormat("qsRoutingCostDlgHeader", cost) + "<br><br>" + CostBody(account, cost) + "<br><br>" +
         Loc("qsRoutingCostDlgFooter");
}

std::string RoutingCreditsDetails(const TAccountAnswer &account) {
  const TCredits credits(account);
  const auto body = [&] {
    if (credits.isNone) return Loc("qsRoutingCreditsBasicOrTracking");
    if (credits.isExpired) return Loc("qsRoutingCreditsExpired");
    if (credits.more != 0)
      return LocFormat("qsRoutingCreditsAppoint", credits.month + credits.more, credits.month, credits.more);
    return LocFormat("qsRoutingCreditsNormal", credits.month);
  };
  return Loc("qsRoutingCreditsDlgHeader") + "<br><br>" + body();
}
