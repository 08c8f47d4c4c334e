// What goes with one sender, and with nobody else. An agency writes for many companies from one program: who becomes the sender of
// a campaign brings what his last one was sent with, and what the one before him had must not reach his people.
//
// The settings of the person have a key for each address that a campaign was sent from ("\Senders\info%40shop.example").
#pragma once
#include "campaign/CampaignDocument.h"
#include <array>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

class TCampaign;
class TSession;
class TUploadFtpSite;

enum class SenderPart {
  Name,
  Organization,
  AnswersName,
  Answers, // where replies go
  CopiesName,
  Copies,
  ReceiptsName,
  Receipts,
  RecipientsName, // before each address in "To"
  Recipients,     // an address that stands there for all of them
  Bounces,        // the address that mail servers see
  Unsubscribers,
  Tests,
  Signature,
  WebCopy,
  Source, // three values of web analytics
  Medium,
  Campaign
};
constexpr size_t SenderPartCount = 18;

struct TSenderSettings {
  std::array<std::string, SenderPartCount> Parts;
  TSmtpSetup Server; // without its Sender, which is a part
  TAutoLanguage PagesLanguage;
  int PagesTheme = 0; // of the page where people unsubscribe
  std::vector<std::string> Blacklists;
  std::vector<std::string> UnsubscribePages; // the company's own, without the values of the reader
  std::vector<std::string>
      Added; // signatures, web copies, their sites, attachments and logins that his messages have ever had: "SigID 20260101"
  std::string &operator[](SenderPart part) { return Parts[static_cast<size_t>(part)]; }
  const std::string &operator[](SenderPart part) const { return Parts[static_cast<size_t>(part)]; }
};

class TSenders {
public:
  explicit TSenders(const TSession &session) : session_(session) {}

  /// What was never noted of him is as in `unknown`.
  std::optional<TSenderSettings> Find(std::string_view address, const TSenderSettings &unknown = {}) const;
  /// What the campaign has is its sender's from now on. What it has not, he may still have for others.
  void Note(const TCampaignDocument &campaign);
  /// Its blocklists were `before` when it was saved last. Those that have come hold for his next campaigns, too.
  void NoteBlacklists(const TCampaignDocument &campaign, const std::vector<std::string> &before);
  /// The same for one of whom nothing is known yet.
  void NoteFirst(const TCampaignDocument &campaign);
  /// It was perhaps never sent: what is new in it is his, without what another company has. It may be a copy.
  void NoteUnsent(const TCampaignDocument &campaign);

  /// Whether a mail to that address was meant for another company that sends from here. For any thread.
  using TIsOfAnother = std::function<bool(const std::string &to)>;
  TIsOfAnother IsOfAnother(const std::string &sender) const;
  /// The same for several senders, from any thread.
  using TOthersOf = std::function<TIsOfAnother(const std::string &sender)>;
  TOthersOf OthersOf() const;

  // Another sender who was the last to use something, which this one has never done; empty without one.
  std::string OwnerOf(SenderPart part, const std::string &value, const std::string &sender) const;
  /// Of the login; who has none is served like everybody.
  std::string OwnerOf(const TSmtpSetup &server, const std::string &sender) const;
  /// The same from any thread, also of a login that isn't in use.
  using TOwnerOfLogin = std::function<std::string(const TSmtpSetup &server, const std::string &sender)>;
  TOwnerOfLogin OwnersOfLogins() const;
  /// Of the site that another company's web copies lie on, whatever it was called then.
  std::string OwnerOf(const TUploadFtpSite &site, const std::string &sender) const;
  /// Ids of those that another company's campaigns have, sent or not. The open one isn't looked at.
  std::set<std::string> WebCopiesOfOthers(const std::string &sender) const;
  /// Of an attachment: a copied campaign has it still.
  std::string OwnerOfAttachment(const std::string &file, const std::string &sender) const;
  /// Of a blocklist that no campaign begins with.
  std::string OwnerOfBlacklist(const std::string &list, const std::string &sender) const;
  /// Of the page where the readers of this message would unsubscribe.
  std::string OwnerOfUnsubscribePage(const TMessageContent &message) const;

  /// An older campaign that is copied or sent anew minds the blocklists of its day. People may have said no in later ones.
  void GiveBlacklists(std::string_view sender, TCampaignPreferences &campaign) const;
  /// Nor does one know them that was saved before they came. Those that somebody has unticked in it stay so.
  void GiveNewBlacklists(TCampaign &campaign) const;
  /// The same for one that isn't open: its lists, with those. `id` is that of its record.
  std::vector<std::string> WithNewBlacklists(std::vector<std::string> lists, const std::string &sender,
                                             const std::string &id) const;
  /// A new campaign begins with what was chosen last, perhaps for somebody else.
  void GiveOwn(TCampaignDocument &campaign) const;
  /// The program speaks another language, and so do the pages of new campaigns. Whose were in `former`, as usual, follow.
  void FollowLanguage(int former) const;

private:
  void Note(const TCampaignDocument &campaign, TSenderSettings used);
  TSenderSettings UsedBy(const TCampaignDocument &campaign) const;
  std::vector<std::string> SitesOf(const std::vector<std::string> &added) const;
  template <class TUses> std::string OwnerWhere(const std::string &sender, TUses uses) const;
  /// The same for what all senders of a company share.
  template <class TUses> std::string CompanyWhere(const std::string &sender, TUses uses) const;
  const TSession &session_;
};

/// The design of a message may come from another company's campaign, with the links by which its people unsubscribe by mail: they
/// go to this campaign's contact when that company sends from here, too, and so do those to its own sender.
std::string WithOwnMails(const TSession &session, std::string text, const TCampaignDocument &campaign);
/// The same when the campaign's message has just been taken over from `other`.
void TakeMailsOf(TCampaign &campaign, const TCampaignDocument &other);

/// The campaign is for people of `other`, which stays as it is: they know its sender, and some have said no to him.
void GiveSender(const TCampaignDocument &other, TCampaignDocument &campaign);

/// The open campaign has another sender than `former`. What wasn't chosen since it was opened or saved follows him; a server, a
/// signature and a web copy stay with one whom nobody knows yet, and the checklist names them. Blacklists only come:
/// nobody knows whom else the people in them have said no to, so the checklist asks about those of another company.
void FollowSender(TSession &session, const std::string &former);

// Whose people the campaign writes to: a copy has those of the customer whose it was until somebody has sent it to them.

/// The companies, with blanks between them.
std::string OwnersOfPeople(const TCampaignDocument &campaign);
/// The same when the sender's own isn't among them; else nothing.
std::vector<std::string> OtherOwnersOfPeople(const TCampaignDocument &campaign);

// For whom its message was written, in the same way: another customer has never agreed to what it passes on, and to whom.

/// "?" when somebody else has written it.
std::string OwnersOfMessage(const TCampaignDocument &campaign);
std::vector<std::string> OtherOwnersOfMessage(const TCampaignDocument &campaign);
/// Also when a stranger's it is: what it would tell, and to whom, is asked about before it leaves.
bool IsMessageOfOthers(const TCampaignDocument &campaign);
/// Whether the sender isn't among `owners`.
bool AreOthers(const std::string &owners, const TCampaignDocument &campaign);

/// A copy of `original` knows whose its people and its message were.
void KeepOwners(const TCampaignDocument &original, TCampaignPreferences &copy);
/// They are the sender's from now on, too.
void TakeOver(TCampaign &campaign);

// What a person means who left a field empty. It is never stored: the next campaign may be another company's.

/// No mail server takes a message without a sender: it is the one whom recipients see.
TSmtpSetup MailServerOf(const TCampaignDocument &campaign);
/// To whom people write whose request the service can't read: to the sender, when nobody else is named, and where answers go when
/// the message isn't followed.
std::string UnsubscribeContact(const TCampaignDocument &campaign);
std::string UnsubscribeContact(const TCampaignDocument &campaign, bool isTracked);
/// The sender of a campaign that the program brings: nobody reads what comes there.
bool IsSampleAddress(std::string_view address);
/// Or to the sender himself, as links say that were made before.
bool IsToSender(const TCampaignDocument &campaign, std::string_view address);
