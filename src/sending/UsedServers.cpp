#include "sending/UsedServers.h"
#include "base/Errors.h"
#include "session/Session.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Logs.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>

namespace {

constexpr const char *servers = "MailServers", *addresses = "AnswerAddresses";

std::string ServerOf(const TCampaignPreferences &preferences) { return LowerText(TrimView(preferences.Smtp.Server)); }

std::vector<std::string> AnswerAddressesOf(const TMessageContent &content) {
  const THeaderInfos &header = content.HeaderInfos;
  std::vector<std::string> found;
  for (const auto &[isUsed, address] : {std::pair(true, header.ReplyToMail),
                                        {content.HeaderUse.Cc, header.CcMail},
                                        {content.HeaderUse.Confirmation, header.ConfirmMail}}) {
    const std::string plain = LowerText(TrimView(address));
    if (isUsed && IsEmail(plain) && !EqualNoCase(EmailDomain(plain), EmailDomain(header.FromMail)) &&
        std::ranges::find(found, plain) == found.end())
      found.push_back(plain);
  }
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

void NoteAnswerAddresses(const TSession &session) {
  if (const auto used = AnswerAddressesOf(session.Campaign.Content); !used.empty()) Note(session, addresses, used);
}

std::vector<std::string> StrangeAnswerAddresses(const TSession &session) {
  const std::vector<std::string> stored = AnswerAddressesOf(session.Campaign.Stored().Content);
  std::vector<std::string> found = AnswerAddressesOf(session.Campaign.Content);
  std::erase_if(found, [&](const std::string &address) {
    const bool wasEnteredHere = std::ranges::find(stored, address) == stored.end();
    return wasEnteredHere || IsNoted(session, addresses, address);
  });
  return found;
}
