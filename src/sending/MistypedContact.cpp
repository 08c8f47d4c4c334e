#include "sending/MistypedContact.h"
#include "session/Session.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <string_view>

namespace {

struct TDomain {
  explicit TDomain(std::string_view domain)
      : Name(domain.substr(0, domain.rfind('.'))), Ending(domain.substr(domain.rfind('.') + 1)) {}
  std::string_view Name, Ending;
};

/// Many companies have "shop.de" and "shop.fr", and short names are soon alike.
bool IsSlipOf(std::string_view domain, std::string_view right) {
  constexpr size_t longEnding = 3, longName = 5, longerName = 8;
  const TDomain one(domain), other(right);
  if (one.Name == other.Name)
    return one.Ending != other.Ending && std::max(one.Ending.size(), other.Ending.size()) >= longEnding &&
           IsAlike(one.Ending, other.Ending, 1);
  const size_t length = std::min(one.Name.size(), other.Name.size());
  return length >= longName && IsAlike(domain, right, length >= longerName ? 2 : 1);
}

} // namespace

std::string MistypedContact(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  const THeaderInfos &header = campaign.Content.HeaderInfos;
  const TSmtpSetup &own = campaign.Preferences.Smtp, &usual = session.Program.Smtp;
  const std::string logins[] = {EmailDomain(Trim(own.UserName)), EmailDomain(Trim(usual.UserName))},
                    bounces[] = {EmailDomain(Trim(own.Sender)), EmailDomain(Trim(usual.Sender))};
  for (const std::string &typed :
       {header.FromMail, header.ReplyToMail, campaign.Preferences.Tracking.UnsubscribeAdmin}) {
    const std::string contact = Trim(typed), domain = EmailDomain(contact);
    if (!IsEmail(contact) || contact.find('{') != contact.npos || std::ranges::count(logins, domain)) continue;
    const auto isSlip = [&](const std::string &right) { return !right.empty() && IsSlipOf(domain, right); };
    if (std::ranges::any_of(logins, isSlip) || std::ranges::any_of(bounces, isSlip)) return contact;
  }
  return "";
}
