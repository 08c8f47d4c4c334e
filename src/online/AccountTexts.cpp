#include "online/AccountTexts.h"
#include "online/LocalServers.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "shared/Strings.h"

std::string LinksWarning(const TAccountAnswer &account) {
  if (!account.Failure.empty()) return account.Failure;
  for (const std::string &url : {account.HitUrl, account.UsbUrl})
    if (IsLoopback(url) && !TLocalServers().MayReach(url)) return LocFormat("qsLinksOnThisMachine", ParseURL(url).Host);
  if (LeadsToOwnNetwork(account.HitUrl) && !TLocalServers().MayReach(account.HitUrl))
    return LocFormat("qsLinksInOwnNetwork", ParseURL(account.HitUrl).Host);
  if (account.IsAtLinks == false)
    return LocFormat("qsLinksElsewhere", account.HitUrl.substr(0, account.HitUrl.rfind("/qv/ev")));
  return "";
}

std::string AwaitedText(std::string_view computers) {
  return LocFormat("qsAwaitedComputers", Replace(computers, "*", Loc("qsAwaitedOthers")));
}

std::string TrackingExpiryText(const TAccountAnswer &account, TDateTime now) {
  const TDateTime end = ReadDate(account.Exp, true);
  if (!end) return Loc("qsHelpTracking");
  if (end <= now) return Loc("qsHelpTrackingExpired");
  return Loc("qsHelpTrackingExpiration") + " " + InterfaceDate(end);
}

bool CountsCredits(const TAccountAnswer &account) {
  constexpr int FirstRouted = 3;
  return account.AccountType < FirstRouted || account.RoutPerMonth + account.RoutMonth + account.RoutYear > 0 ||
         !account.Exp.empty();
}

std::string RoutingCreditsText(const TAccountAnswer &account) {
  return LocFormat("qsHelpTrackingCreditsRoutage", account.AccountType == 0 ? 0 : account.RoutMonth + account.RoutYear);
}
