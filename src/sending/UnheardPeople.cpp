/*
 * Remembers to which mailboxes a company's messages send people who unsubscribe by mail, and tells
 * which of them the program doesn't read. NoteUnsubscribeMails adds entries of the form
 * "mailbox|campaign" to the options under the key of the sender, and UnreadMailboxes takes them
 * apart again. Both questions to the outside, UnheardContact and UnreadMailboxes, are settled by
 * ReadsMailboxOf.
 */
#include "sending/UnheardPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "deliverability/lists/ListFiles.h"
#include "message/LinkPlaces.h"
#include "session/Senders.h"
#include "shared/Emails.h"
#include "shared/Logs.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <optional>
#include <set>

namespace {

constexpr const char *section = "UnsubscribeMails";
constexpr char behindMailbox = '|';

std::string KeyOfSender(const TSession &session) {
  return UrlStr(CompanyOf(LowerText(TrimView(session.Campaign.Content.HeaderInfos.FromMail))));
}

/// A login without a domain may be that of any address, unless the mailbox is called by another one.
bool ReadsMailboxOf(const std::string &contact, const TSession &session) {
  const std::string mailboxes = ReadFileIfExists(session.Folders.ApplicationData() + MailboxesFile).value_or("");
  // Both outlast a single line, because name, server and login of a mailbox may stand on lines of
  // their own; a login is judged by the last name and server before it.
  std::string name;
  bool hasServer = true;
  for (const std::string &part : StringToList(mailboxes, '\n')) {
    const auto value = [&](const std::string &tag) -> std::optional<std::string> {
      const size_t begin = part.find("<" + tag + ">"), end = part.find("</" + tag + ">");
      if (begin == part.npos || end == part.npos) return std::nullopt;
      return part.substr(begin + tag.size() + 2, end - begin - tag.size() - 2);
    };
    if (const auto called = value("NickName")) name = *called;
    if (const auto server = value("HostName"))
      hasServer = !TrimView(*server).empty(); // else it was added, and left empty
    const std::string login = hasServer ? value("UserName").value_or("") : "";
    const std::string address = login.find('@') == login.npos && IsEmail(name) ? name : login;
    if (!address.empty() && (address.find('@') == address.npos || EqualNoCase(address, contact))) return true;
  }
  return false;
}

} // namespace

std::string UnheardContact(const TSession &session) {
  std::string contact = UnsubscribeContact(session.Campaign, false);
  return ReadsMailboxOf(contact, session) ? "" : contact;
}

void NoteUnsubscribeMails(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  if (campaign.Content.TrackingActive) return; // the service hears them
  std::set<std::string> used;
  // The walk only collects addresses here: each link goes back as it was, and the resulting text
  // is dropped.
  WithMailsToUnsubscribe(campaign.WholeHtml() + "\n" + campaign.Content.GetText(), [&](const std::string &link) {
    used.insert(LowerText(AddressOfMail(link)) + behindMailbox + campaign.Preferences.CampaignId);
    return link;
  });
  if (used.empty()) return;
  const std::string &ownData = session.Folders.ApplicationData();
  try {
    TOptionsFile(ownData).Change([&](TIni &options) {
      const std::string key = KeyOfSender(session);
      std::string text;
      // Old and new entries meet in one set, so a campaign that is sent in several sessions keeps
      // one entry for each mailbox.
      for (const std::string &known : ParseTokens(options.ReadString(section, key), " ")) used.insert(known);
      for (const std::string &each : used) text += (text.empty() ? "" : " ") + each;
      options.WriteString(section, key, text);
    });
  } catch (const EFileError &error) { // the message leaves all the same
    DebugHandleException(error, ownData);
  }
}

std::vector<std::string> UnreadMailboxes(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  const TIni options = TOptionsFile(session.Folders.ApplicationData()).ReadIfPossible();
  std::set<std::string> mailboxes;
  for (const std::string &known : ParseTokens(options.ReadString(section, KeyOfSender(session)), " ")) {
    // Without the separator end is npos: the whole entry is then the mailbox, and end + 1 is 0, so
    // it is also what gets compared with the campaign.
    const size_t end = known.find(behindMailbox);
    // A campaign that has already reached somebody isn't held up by its own entry, only by those
    // of others. Before its first mail its own entry counts too.
    const bool goesOn = campaign.SentCount() > 0 && known.substr(end + 1) == campaign.Preferences.CampaignId;
    if (const std::string mailbox = known.substr(0, end); !goesOn && !ReadsMailboxOf(mailbox, session))
      mailboxes.insert(mailbox);
  }
  return {mailboxes.begin(), mailboxes.end()};
}
