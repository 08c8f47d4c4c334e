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

void TakeChosenSettings(TProgramSettings &program, const TCampaignDocument &before, const TCampaignDocument &campaign) {
  TProgramSettings was, now;
  was.TakeFrom(before);
  now.TakeFrom(campaign);
  const auto take = [&](auto... settings) {
    ((now.*settings == was.*settings ? void() : void(program.*settings = now.*settings)), ...);
  };
  using TAll = TProgramSettings;
  take(&TAll::PauseCount, &TAll::PauseType, &TAll::Language, &TAll::UnsubscribeKind, &TAll::UnsubscribeTheme,
       &TAll::UnsubscribeAdmin, &TAll::UseRouting, &TAll::Authenticated, &TAll::UseAnalytics, &TAll::SetupFlags,
       &TAll::Charset);
  program.SentCount = std::max(program.SentCount, now.SentCount);
  // Whoever changes the port of a stranger's server, or the name before his address, chose neither of them.
  if (now.Smtp.Server != was.Smtp.Server || now.Smtp.Server == program.Smtp.Server) take(&TAll::Smtp);
  const auto isChosen = [&](auto mailbox) {
    const std::string address = AddressOf(now.*mailbox);
    return address != AddressOf(was.*mailbox) || address == AddressOf(program.*mailbox);
  };
  // One customer's answers must not go to another: both addresses are of the same campaign.
  const bool hasChanged = now.Sender != was.Sender || now.ReplyTo != was.ReplyTo;
  if (now.Sender.empty() || !hasChanged || !isChosen(&TAll::Sender)) return;
  program.ReplyTo = isChosen(&TAll::ReplyTo) ? now.ReplyTo : "";
  program.Sender = now.Sender;
}
