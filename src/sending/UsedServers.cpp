#include "sending/UsedServers.h"
#include "base/Errors.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Logs.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>

namespace {

constexpr const char *servers = "MailServers", *addresses = "AnswerAddresses", *links = "LinksAddresses";

std::string ServerOf(const TCampaignPreferences &preferences) { return LowerText(TrimView(preferences.Smtp.Server)); }

using TAnswers = std::vector<std::pair<std::string, SenderPart>>;

bool IsIn(const TAnswers &answers, const std::string &address) {
  return std::ranges::find(answers, address, &TAnswers::value_type::first) != answers.end();
}

bool HasField(const std::string &address) { return address.find('{') != std::string::npos; }

/// Those that aren't of the company of `sender`. A field may lead anywhere.
TAnswers AnswersOf(const TCampaignDocument &campaign, const std::string &sender) {
  const TMessageContent &content = campaign.Content;
  const THeaderInfos &header = content.HeaderInfos;
  TAnswers found;
  const auto add = [&](bool isUsed, const std::string &address, SenderPart part) {
    const std::string plain = HasField(address) ? Trim(address) : LowerText(TrimView(address));
    if (isUsed && (IsEmail(plain) || HasField(plain)) && CompanyOf(plain) != CompanyOf(sender) && !IsIn(found, plain))
      found.emplace_back(plain, part);
  };
  add(true, header.ReplyToMail, SenderPart::Answers);
  add(content.HeaderUse.Cc, header.CcMail, SenderPart::Copies);
  add(content.HeaderUse.Confirmation, header.ConfirmMail, SenderPart::Receipts);
  add(true, campaign.Preferences.Tracking.UnsubscribeAdmin, SenderPart::Unsubscribers);
  return found;
}

void Note(const TSession &session, const char *section, const std::vector<std::string> &used) {
  const std::string &ownData = session.Folders.ApplicationData();
  try {
    TOptionsFile(ownData).Change([&](TIni &options) {
      for (const std::string &each : used) options.WriteBool(section, UrlStr(each), true);
    });
  } catch (const EFileError &error) { // the message leaves all the same
    DebugHandleException(error, ownData);
  }
}

bool IsNoted(const TSession &session, const char *section, const std::string &used) {
  return TOptionsFile(session.Folders.ApplicationData()).ReadIfPossible().ReadBool(section, UrlStr(used));
}

} // namespace

void NoteUsedServer(const TSession &session) { Note(session, servers, {ServerOf(session.Campaign.Preferences)}); }

bool HasStrangeServer(const TSession &session) {
  const std::string server = ServerOf(session.Campaign.Preferences);
  return !server.empty() && server != LowerText(TrimView(session.Program.Smtp.Server)) &&
         server == ServerOf(session.Campaign.Stored().Preferences) && // else it was entered here
         !IsNoted(session, servers, server);
}

bool HasStrangeBounces(const TSession &session) {
  const TSmtpSetup &smtp = session.Campaign.Preferences.Smtp;
  const std::string bounces = Trim(smtp.Sender), sender = Trim(session.Campaign.Content.HeaderInfos.FromMail);
  if (bounces.empty() || !IsEmail(sender)) return false;
  const TSenders senders(session);
  if (!senders.OwnerOf(SenderPart::Bounces, bounces, sender).empty()) return true;
  const auto used = senders.Find(sender);
  return CompanyOf(bounces) != CompanyOf(sender) && !EqualNoCase(bounces, smtp.UserName) &&
         !(used && EqualNoCase((*used)[SenderPart::Bounces], bounces)) &&
         EqualNoCase(bounces, TrimView(session.Campaign.Stored().Preferences.Smtp.Sender)); // else it was entered here
}

void NoteAnswerAddresses(const TSession &session) {
  std::vector<std::string> used;
  const std::string &sender = session.Campaign.Content.HeaderInfos.FromMail;
  for (const auto &answer : AnswersOf(session.Campaign, sender)) used.push_back(answer.first);
  if (!used.empty()) Note(session, addresses, used);
}

void NoteRightLinksAddress(const TSession &session) { Note(session, links, {session.Account.HitUrl}); }

bool IsRightLinksAddress(const TSession &session) { return IsNoted(session, links, session.Account.HitUrl); }

std::vector<std::string> StrangeAnswerAddresses(const TSession &session) {
  const std::string &sender = session.Campaign.Content.HeaderInfos.FromMail;
  const TAnswers stored = AnswersOf(session.Campaign.Stored(), sender);
  std::vector<std::string> found;
  for (const auto &[address, part] : AnswersOf(session.Campaign, sender)) {
    const bool wasEnteredHere = !IsIn(stored, address);
    const bool isOthers = !TSenders(session).OwnerOf(part, address, sender).empty();
    if (!wasEnteredHere && (isOthers || !IsNoted(session, addresses, address))) found.push_back(address);
  }
  return found;
}
