/*
 * Remembers in the options file which servers and addresses this person has sent with, and checks
 * an open campaign against them. Note and IsNoted are the two halves of that memory and must form
 * a key in the same way. Most checks also compare with the stored campaign, so that what was typed
 * since it was opened doesn't count as strange. AnswersOf gathers the addresses that could hear
 * from recipients, both for the check before a send and for noting them.
 */
#include "sending/UsedServers.h"
#include "base/Errors.h"
#include "message/LinkPlaces.h"
#include "sending/GivenMessage.h"
#include "sending/MistypedContact.h"
#include "session/Senders.h"
#include "session/Session.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Logs.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <ranges>
#include <unordered_set>

namespace {

constexpr const char *servers = "MailServers", *addresses = "AnswerAddresses", *links = "LinksAddresses";

// Trimmed and in lower case, so that " Mail.Example.com" and "mail.example.com" are one server in
// every comparison and one key in the options.
std::string ServerOf(const TCampaignPreferences &preferences) { return LowerText(TrimView(preferences.Smtp.Server)); }

/// In the order in which they were found.
struct TAnswers {
  // Each address stands here once, with the part under which it was found first: one that is both
  // reply address and copy address remains with Answers.
  std::vector<std::pair<std::string, SenderPart>> Items;
  bool Has(const std::string &address) const { return known_.contains(address); }
  void Add(const std::string &address, SenderPart part) {
    if (known_.insert(address).second) Items.emplace_back(address, part);
  }

private:
  std::unordered_set<std::string> known_; // a stranger's page may name any number
};

// An address with a merge field has no fixed value, so it can't be compared with the sender and
// counts as strange.
bool HasField(const std::string &address) { return address.find('{') != std::string::npos; }

/// Those that aren't of the company of `sender`. A field may lead anywhere.
enum class Use { Now, Any, InHeader };
// `use` sets how much is gathered. Now takes what the message really uses, Any adds copy and
// receipt addresses that are switched off, and InHeader leaves out the mail links in the HTML and
// the text.
TAnswers AnswersOf(const TCampaignDocument &campaign, const std::string &sender, Use use = Use::Now) {
  const TMessageContent &content = campaign.Content;
  const THeaderInfos &header = content.HeaderInfos;
  TAnswers found;
  const auto add = [&](bool isUsed, const std::string &text, SenderPart part) {
    const std::string address = Trim(ExtractEmailAddress("<" + text + ">")); // as the header takes it
    const std::string plain = HasField(address) ? address : LowerText(address);
    // Anybody has a mailbox at some providers, and nobody knows them all.
    const bool isOwn = campaign.Preferences.IsSenderGiven ? EqualNoCase(plain, TrimView(sender))
                                                          : CompanyOf(plain) == CompanyOf(sender);
    const bool isStrange = HasField(plain) || (IsEmail(plain) && !isOwn);
    if (isUsed && isStrange) found.Add(plain, part);
  };
  add(true, header.ReplyToMail, SenderPart::Answers);
  add(content.HeaderUse.Cc || use == Use::Any, header.CcMail, SenderPart::Copies);
  add(content.HeaderUse.Confirmation || use == Use::Any, header.ConfirmMail, SenderPart::Receipts);
  add(true, campaign.Preferences.Tracking.UnsubscribeAdmin, SenderPart::Unsubscribers);
  if (!content.TrackingActive && use != Use::InHeader) // else the service hears them
    WithMailsToUnsubscribe(campaign.WholeHtml() + "\n" + content.GetText(), [&](const std::string &link) {
      add(true, AddressOfMail(link), SenderPart::Unsubscribers);
      // Returned as it came: the walk serves only to read the links, and the text that it makes is
      // dropped.
      return link;
    });
  return found;
}

// Each entry is a key set to true, so noting it again changes nothing. The key goes through
// UrlStr, as it must in IsNoted.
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

/// Another customer of an agency isn't to get the answers.
std::string OfCompany(const std::string &address, const std::string &sender) {
  return address + " " + CompanyOf(sender);
}

TIni NotedIn(const TSession &session) { return TOptionsFile(session.Folders.ApplicationData()).ReadIfPossible(); }

bool IsNoted(const TIni &options, const char *section, const std::string &used) {
  return options.ReadBool(section, UrlStr(used));
}

} // namespace

void NoteUsedServer(const TSession &session) { Note(session, servers, {ServerOf(session.Campaign.Preferences)}); }

bool HasStrangeServer(const TSession &session) {
  const std::string server = ServerOf(session.Campaign.Preferences);
  // The options file is read last, and only for a server that is named, differs from the program's
  // own and came with the stored campaign.
  return !server.empty() && server != LowerText(TrimView(session.Program.Smtp.Server)) &&
         server == ServerOf(session.Campaign.Stored().Preferences) && // else it was entered here
         !IsNoted(NotedIn(session), servers, server);
}

bool HasStrangeBounces(const TSession &session) {
  const TSmtpSetup &smtp = session.Campaign.Preferences.Smtp;
  const std::string bounces = Trim(smtp.Sender), sender = Trim(session.Campaign.Content.HeaderInfos.FromMail);
  // Without a bounce address, or with a sender that is no address, there is nothing to compare.
  if (bounces.empty() || !IsEmail(sender)) return false;
  const TSenders senders(session);
  // An owner found for this address makes it strange at once, whatever the login, the company or
  // earlier use would say.
  if (!senders.OwnerOf(SenderPart::Bounces, bounces, sender).empty()) return true;
  const auto used = senders.Find(sender);
  const bool isLogin = smtp.Authentification && EqualNoCase(bounces, smtp.UserName) && // some servers take no other
                       !session.Campaign.Preferences.IsSenderGiven;
  const bool isOwn = session.Campaign.Preferences.IsSenderGiven ? EqualNoCase(bounces, sender)
                                                                : CompanyOf(bounces) == CompanyOf(sender);
  // Four things clear the address: it is the sender's own, it is the login, this sender has used
  // it before, or it differs from the stored one.
  return !isOwn && !isLogin && !(used && EqualNoCase((*used)[SenderPart::Bounces], bounces)) &&
         EqualNoCase(bounces, TrimView(session.Campaign.Stored().Preferences.Smtp.Sender)); // else it was entered here
}

// Keys hold the sender's company as well, so an address agreed to for one company is asked about
// again for another.
void NoteAnswerAddresses(const TSession &session) {
  std::vector<std::string> used;
  const std::string &sender = session.Campaign.Content.HeaderInfos.FromMail;
  const auto note = [&](const std::string &answer) { used.push_back(OfCompany(answer, sender)); };
  // To those that the checklist hasn't named nobody has agreed.
  const auto named = std::views::take(MostStrangersNamed);
  std::ranges::for_each(AnswersOf(session.Campaign, sender).Items | std::views::keys | named, note);
  const TGivenMessage given(session);
  // The limit holds for each of the three lists by itself, as it does for the header's addresses
  // above.
  for (const auto *all : {&given.Told, &given.Clicked, &given.Answers}) std::ranges::for_each(*all | named, note);
  if (const std::string contact = MistypedContact(session); !contact.empty()) note(contact);
  if (!used.empty()) Note(session, addresses, used);
}

// Reads the options once for many questions. What is noted later isn't seen by this object.
TAgreedAddresses::TAgreedAddresses(const TSession &session)
    : options_(NotedIn(session)), sender_(session.Campaign.Content.HeaderInfos.FromMail) {}

bool TAgreedAddresses::Has(const std::string &what) const {
  return IsNoted(options_, addresses, OfCompany(what, sender_));
}

// The address itself is the key, so a new one for the account has to be confirmed again.
void NoteRightLinksAddress(const TSession &session) { Note(session, links, {session.Account.HitUrl}); }

bool IsRightLinksAddress(const TSession &session) { return IsNoted(NotedIn(session), links, session.Account.HitUrl); }

std::vector<std::string> StrangeAnswerAddresses(const TSession &session) {
  const std::string &sender = session.Campaign.Content.HeaderInfos.FromMail;
  // The stored campaign is searched with Any. If it came with a copy address switched off and the
  // person only switches copies on, that address still counts as having come with the campaign and
  // is named.
  const TAnswers stored = AnswersOf(session.Campaign.Stored(), sender, Use::Any),
                 typed = AnswersOf(session.Campaign, sender, Use::InHeader); // links come with a page
  const TAgreedAddresses agreed(session);
  std::vector<std::string> found;
  for (const auto &[address, part] : AnswersOf(session.Campaign, sender).Items) {
    if (typed.Has(address) && !stored.Has(address)) continue; // it was entered here
    // Where a field leads, a list says, and that came with a stranger's campaign.
    const bool isKnown = agreed.Has(address) && !(HasField(address) && session.Campaign.Preferences.IsSenderGiven);
    // Agreement isn't enough where OwnerOf finds somebody else for the address: then it is named
    // again.
    if (!isKnown || !TSenders(session).OwnerOf(part, address, sender).empty()) found.push_back(address);
  }
  return found;
}
