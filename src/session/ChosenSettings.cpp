#include "session/ChosenSettings.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

/// Of "Sales Team <sales@x.example>", or of an address alone.
std::string AddressOf(const std::string &mailbox) {
  return mailbox.find('<') == mailbox.npos ? Trim(mailbox) : ExtractEmailAddress(mailbox);
}

} // namespace

void TChosenSettings::Begin(const TCampaignDocument &campaign) {
  opened_ = {};
  opened_.TakeFrom(campaign);
}

void TChosenSettings::TakeInto(TProgramSettings &program, const TCampaignDocument &campaign) const {
  TProgramSettings now;
  now.TakeFrom(campaign);
  const auto take = [&](auto... settings) {
    ((now.*settings == opened_.*settings ? void() : void(program.*settings = now.*settings)), ...);
  };
  using TAll = TProgramSettings;
  take(&TAll::MaxCount, &TAll::PauseCount, &TAll::PauseType, &TAll::Language, &TAll::UnsubscribeKind,
       &TAll::UnsubscribeTheme, &TAll::UnsubscribeAdmin, &TAll::UseRouting, &TAll::Authenticated, &TAll::UseAnalytics,
       &TAll::SetupFlags, &TAll::Charset);
  program.SentCount = std::max(program.SentCount, now.SentCount);
  // Whoever changes the port of a stranger's server, or the name before his address, chose neither of them.
  if (now.Smtp.Server != opened_.Smtp.Server || now.Smtp.Server == program.Smtp.Server) take(&TAll::Smtp);
  for (const auto mailbox : {&TAll::Sender, &TAll::ReplyTo}) {
    const std::string address = AddressOf(now.*mailbox);
    if (!address.empty() && (address != AddressOf(opened_.*mailbox) || address == AddressOf(program.*mailbox)))
      take(mailbox);
  }
}
