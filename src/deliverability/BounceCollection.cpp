#include "deliverability/BounceCollection.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "data/TabFields.h"
#include "deliverability/ListsOfSender.h"
#include "deliverability/OutlookStore.h"
#include "deliverability/bounces/AnswerCause.h"
#include "deliverability/bounces/MailAddresses.h"
#include "deliverability/bounces/Wishes.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/CollectedRows.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/EarlierRows.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/RoutingBounces.h"
#include "deliverability/lists/Rowlists.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "online/NetworkJobs.h"
#include "online/Unencrypted.h"
#include "routing/RoutingServer.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/EachAtOnce.h"
#include "shared/Emails.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/MessageProofs.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <set>
#include <span>
#include <unordered_map>
#include <utility>

namespace {

/// By a mail to one address.
struct TLeaving {
  struct TPerson {
    TUnsettledPerson Person; // in no list yet
    int64_t ReceivedAt;
    std::vector<std::string> Quoted = {}; // ids of messages, when none went to the writer
    std::vector<std::string> Hosts = {};  // behind each of them
    std::string Answers = {};             // the company to which he says it, when somebody else was written to
    bool NeedsReader = false;             // his words say little: counts if a message went to somebody
    int Mail = 0;                         // its number
    bool IsKnown = false;                 // messages went to him, too
  };
  std::vector<TPerson> Certain;
  std::vector<TPerson> Doubtful; // who perhaps wants it, or of whom somebody else says so
};

/// The person at the screen is asked about them before the next send. Who is blocked already, and who was asked about because of
/// the same mail, isn't named again. `lists`: those of whom they wrote to. Gives the new mails, and about whom each is.
std::set<std::pair<std::string, std::string>>
AddDoubtful(const std::string &folder, const std::map<std::string, TLeaving> &leaving,
            const std::map<std::string, std::vector<std::string>> &lists) {
  std::map<std::string, TRowlists> blocked;
  std::map<std::string, TRemovals> removals;
  for (const auto &[to, names] : lists)
    for (const std::string &name : names) {
      if (leaving.at(to).Doubtful.empty() || !removals.try_emplace(name, folder + name).second) continue;
      TDataList list;
      LoadList(list, folder + name);
      blocked[name].Add(ListKind::Emails, list);
    }
  std::set<std::pair<std::string, std::string>> added;
  if (blocked.empty()) return added;
  ChangeUnsettled(folder, [&](TUnsettledPeople &unsettled) {
    std::set<std::pair<std::string, std::string>> asked; // mails and people
    for (const TUnsettledPerson &person : unsettled) asked.emplace(person.Message, LowerText(person.Who));
    for (const auto &[to, people] : leaving)
      for (const TLeaving::TPerson &each : people.Doubtful) {
        TUnsettledPerson person = each.Person;
        const std::pair mail(person.Message, LowerText(person.Who));
        if (asked.contains(mail)) continue;
        person.To = to;
        for (const std::string &name : lists.at(to)) {
          if (blocked.at(name).IsInBlackList(person.Who) || removals.at(name).IsFreedSince(person.Who, each.ReceivedAt))
            continue;
          person.List = name;
          unsettled.push_back(person);
          asked.insert(mail);
          added.insert(mail);
        }
      }
  });
  return added;
}

void BlockLeaving(const std::map<std::string, TLeaving> &leaving, const TBouncesRequest &request,
                  TBouncesResults &results) {
  const std::string &folder = request.BlacklistsFolder;
  constexpr size_t most = 50; // anybody can name thousands: for each all campaigns are looked through
  std::map<std::string, std::vector<std::string>> lists;
  for (const auto &[to, people] : leaving) {
    const bool isSought = lists.size() < most || !people.Certain.empty();
    lists[to] = isSought ? ListsOfSender(to, folder, request.CampaignsFolder) : ListsOfAddresses(folder);
    if (people.Certain.empty()) continue;
    std::set<std::string> saidNo; // it may get lists of its own, which know none of them
    for (const std::string &name : lists[to]) {
      const TRemovals removals(folder + name);
      std::vector<std::string> writers;
      for (const TLeaving::TPerson &each : people.Certain)
        if (!removals.IsFreedSince(each.Person.Who, each.ReceivedAt)) writers.push_back(each.Person.Who);
      const std::vector<std::string> added = AddToBlacklist(folder + name, writers);
      if (!added.empty()) results.UnsubscribedIn.insert(name);
      results.Unsubscribed.insert(added.begin(), added.end());
      saidNo.insert(writers.begin(), writers.end());
    }
    KeepSaidNoTo(folder, PlaceOfCompany(to), saidNo);
  }
  std::set<std::string> mails;
  for (const auto &[mail, who] : AddDoubtful(folder, leaving, lists))
    if (!request.IsRecipient || request.IsRecipient(who)) mails.insert(mail);
  results.Doubtful += static_cast<int>(mails.size());
}

/// What a mail tells of the person it is about.
struct TMailFinding {
  TMailedPerson Person;
  std::string Key; // of whom the quoted message was sent to
  int64_t ReceivedAt;
  std::string Sender; // to whom he complains
};
using TMailFindings = std::vector<TMailFinding>;

TMailFinding FindingOf(const TReturnedMailResult &mail) {
  const std::string today = ListDate();
  const std::string date = FormatDateTime("yyyymmdd", UTCToLocal(TDateTime::FromUnixTime(mail.ReceivedAt * 1000)));
  return {{IsEmail(mail.Address) ? mail.Address : "", mail.Message.Campaign,
           mail.ReceivedAt > 0 && date < today ? date : today,
           mail.Cause.empty() ? std::string(TBounceCauses::NoCode) : mail.Cause},
          mail.Message.Recipient,
          mail.ReceivedAt,
          mail.Sender};
}

/// Mail providers hide who complained, or give another address for it. The links of the quoted message name the person by a
/// key, and this workstation knows to whom it has written. Who stays unknown gets nothing more all the same.
std::vector<TMailedPerson> NamePeople(const TMailFindings &complaints, const TBouncesRequest &request) {
  std::map<std::string, std::string, std::less<>> hidden; // addresses by key
  for (const auto &[person, key, receivedAt, sender] : complaints)
    if (!key.empty() && lowercaseStringToMd5(person.Address) != key)
      hidden[key] = ""; // what the mail says of him is no proof
  if (!hidden.empty() && !request.ApplicationData.empty())
    AddressesOfWorkstation(request.ApplicationData)([&](std::string_view address) {
      const auto found = hidden.find(lowercaseStringToMd5(TrimView(address)));
      if (found != hidden.end()) found->second = TrimView(address);
    });
  std::vector<TMailedPerson> people;
  TUnsettledPeople unknown;
  std::map<std::string, std::set<std::string>> told; // by whom it concerns: their archives alone name him
  const TRemovals removals(request.BlacklistsFolder + ListName::Abuses);
  for (const auto &[person, key, receivedAt, sender] : complaints) {
    const auto found = hidden.find(key);
    const std::string &address = found == hidden.end() ? person.Address : found->second;
    if (removals.IsFreedSince(address, receivedAt)) continue;
    const bool namesMessage = !address.empty() && !person.Message.empty(); // then its row does
    if (!namesMessage && IsEmail(sender)) told[PlaceOfCompany(sender)].insert(address.empty() ? key : address);
    if (!address.empty()) people.push_back({address, person.Message, person.Date});
    else // as a complaint does, it counts for all campaigns
      for (const std::string &list : ListsOfAddresses(request.BlacklistsFolder)) unknown.push_back({key, list});
  }
  for (const auto &[place, who] : told) KeepSaidNoTo(request.BlacklistsFolder, place, who);
  if (!unknown.empty())
    ChangeUnsettled(request.BlacklistsFolder, [&](TUnsettledPeople &unsettled) {
      for (const TUnsettledPerson &person : unknown)
        if (std::ranges::find(unsettled, person) == unsettled.end()) unsettled.push_back(person);
    });
  return people;
}

/// It quotes a message that went to whom it is about, or answers one that went to its writer: anybody can write in his name.
/// Complaints name him by the key of the quoted links (see NamePeople).
bool HasProof(const TReturnedMailResult &mail, const std::vector<std::string> &companyKeys) {
  const std::string &quoted = mail.Message.Recipient;
  const std::string person = mail.Complaint && !quoted.empty()
                                 ? quoted
                                 : lowercaseStringToMd5(mail.Address.empty() ? mail.Writer : mail.Address);
  return mail.IsMadeHere ||
         std::ranges::any_of(mail.MessageIds, [&](const std::string &id) { return IsProven(id, companyKeys, person); });
}

/// A bounce or a complaint that anybody may have written.
struct TUnproven {
  int Mail = 0; // its number
  TMailFinding Finding;
  bool IsComplaint = false, IsByProgram = false;
};

/// Who has sent the message with this host. Most hosts name only the company: then it is the mailbox of it that got the answer.
std::string SenderOf(const std::string &host, const std::string &to) {
  std::string sender = SenderBehind(host);
  return !sender.empty() && CompanyOf(sender) == CompanyOf(LowerText(to)) ? LowerText(to) : sender;
}

/// What the mails of one store told. Some are read while the next ones are fetched, which takes about as long.
class TExamination {
public:
  TExamination(const TMailStore &store, const std::string &blacklistsFolder, std::stop_token stop)
      : store_(store), companyKeys_(CompanyKeys(blacklistsFolder)), removals_(blacklistsFolder + ListName::Bounces),
        stop_(std::move(stop)) {}
  std::vector<TMailedPerson> Bounces;
  std::vector<TUnproven> Unproven;
  TMailFindings Complaints;
  std::map<std::string, TLeaving> Leaving; // by the address that they wrote to
  std::vector<int> Done;                   // numbers of mails that nobody needs any more
  std::string Subject;                     // of the last one
  int Count = 0;
  int Fetched = 0; // the number of the last one

  void Add(int number, std::string mail) {
    fetched_.emplace_back(number, std::move(mail));
    constexpr size_t together = 16; // a thread for each would cost more than the reading
    if (fetched_.size() >= together) Begin();
  }
  void Finish() {
    Begin();
    Take();
    if (stop_.stop_requested()) Fetched = judged_; // the others come again
  }

private:
  using TMails = std::vector<std::pair<int, std::string>>;
  using TFindings = std::vector<std::pair<int, TReturnedMailResult>>;

  void Begin() {
    Take();
    reading_ = std::async(std::launch::async, [this, mails = std::exchange(fetched_, {})] {
      TFindings findings;
      for (const auto &[number, mail] : mails) {
        if (stop_.stop_requested()) break; // one may take long
        TReturnedMailResult result = store_.Judge(mail);
        const auto others = std::exchange(result.Others, {});
        findings.emplace_back(number, result);
        for (const auto &[address, cause] : others) {
          result.Address = address;
          result.Cause = cause;
          findings.emplace_back(number, result);
        }
      }
      return findings;
    });
  }
  void Take() {
    if (!reading_.valid()) return;
    for (const auto &[number, mail] : reading_.get()) {
      Count += number != judged_; // it may tell of several people
      judged_ = number;
      Subject = DecodeText(mail.Subject, WindowsCodePage);
      const bool isBounce = mail.Bounce && IsEmail(mail.Address);
      const bool isComplaint = mail.Complaint && (IsEmail(mail.Address) || !mail.Message.Recipient.empty());
      // A telephone number may look like the code of a mail server.
      const bool isReport = (isBounce || isComplaint) && !WentTo(NamedByUnsubscribeMail(mail.Words), mail);
      const bool hasProof = HasProof(mail, companyKeys_);
      const bool counts = isReport && !(isBounce && removals_.IsFreedSince(mail.Address, mail.ReceivedAt));
      if (counts && !hasProof) Unproven.push_back({number, FindingOf(mail), isComplaint, mail.ByProgram});
      else if (counts && isBounce) Bounces.push_back(FindingOf(mail).Person);
      else if (counts) Complaints.push_back(FindingOf(mail));
      if (!isReport) TakeWish(mail, hasProof);
      const bool isAutomatic = mail.AutoReply && mail.ByProgram;
      // What a person may have written is left for somebody to read.
      if (mail.ByProgram && (isAutomatic || (isReport && hasProof))) Done.push_back(number);
    }
  }

  bool WentTo(const std::string &address, const TReturnedMailResult &mail) const {
    const std::vector<std::string> ids = QuotedMessageIds(mail.Words); // one: who has collected many has guessed
    return !address.empty() && ids.size() == 1 && IsProven(ids.front(), companyKeys_, lowercaseStringToMd5(address));
  }

  /// An address of the company that has written to him: customers of an agency may share the mailbox that gets the answers.
  std::string WhomItAnswers(const TReturnedMailResult &mail, const std::string &named) const {
    std::vector<std::pair<std::string, std::string>> ids; // with the hosts behind them
    for (const std::string &text : {mail.Words, DecodeText(mail.Subject, WindowsCodePage)})
      for (const std::string &id : QuotedMessageIds(text)) ids.emplace_back(id, HostBehind(id, text));
    for (size_t i = 0; i < std::min(mail.MessageIds.size(), mail.MessageHosts.size()); ++i)
      ids.emplace_back(mail.MessageIds[i], mail.MessageHosts[i]);
    for (const auto &[id, host] : ids) {
      const std::string sender = SenderOf(host, mail.To);
      const auto isTo = [&, &id = id](const std::string &person) {
        return !person.empty() && IsProven(id, companyKeys_, lowercaseStringToMd5(person));
      };
      if (!sender.empty() && (isTo(named) || isTo(mail.Writer))) return sender;
    }
    return LowerText(mail.To);
  }

  /// The button of his mail program writes such a subject, and whatever it likes below.
  bool HasPressedUnsubscribe(const TReturnedMailResult &mail) const {
    const std::string subject = DecodeText(mail.Subject, WindowsCodePage);
    const std::vector<std::string> ids = QuotedMessageIds(subject);
    return subject.find(':') == subject.npos && ids.size() == 1 &&
           IsProven(ids.front(), companyKeys_, lowercaseStringToMd5(mail.Writer));
  }

  /// A customer has written to somebody else in the company, who passes it on.
  void TakeForwardedWish(const TReturnedMailResult &mail) {
    const auto &[who, words] = mail.Forwarded;
    constexpr size_t few = 600; // letters: the mails below his have words of their own
    if (!IsEmail(who) || CompanyOf(who) == CompanyOf(mail.To) || EqualNoCase(who, mail.Writer) ||
        !AnswersNo(words.substr(0, few)))
      return;
    TReturnedMailResult his;
    his.Words = words;
    Leaving[LowerText(mail.To)].Doubtful.push_back(
        {{who, "", TClaim::Perhaps, who + " " + std::to_string(mail.ReceivedAt), WordsToJudge(his)}, mail.ReceivedAt});
  }

  bool IsKnown(const std::string &writer) const { return !store_.IsRecipient || store_.IsRecipient(writer); }

  void TakeWish(const TReturnedMailResult &mail, bool hasProof) {
    const std::string reader = lowercaseStringToMd5(mail.To);
    if (std::ranges::any_of(mail.OwnIds, [&](const std::string &id) { return IsProven(id, companyKeys_, reader); }))
      return;                                      // no answer, but the message itself: he is on his own list
    if (EqualNoCase(mail.Writer, mail.To)) return; // the same from another computer
    if (HasPressedUnsubscribe(mail))
      return Leaving[WhomItAnswers(mail, "")].Certain.push_back({{mail.Writer, ""}, mail.ReceivedAt});
    TakeForwardedWish(mail);
    Wish wish = WantsNoMore(mail);
    // Who answers a newsletter is worth a glance, however long his company's footer is. Ticket systems call all their mails
    // automatic, also what a person types there.
    if (hasProof && (!mail.IsByMachine || AnswersNo(mail.Words))) wish = std::max(wish, Wish::Perhaps);
    const std::string named = NamedByUnsubscribeMail(mail.Words), to = WhomItAnswers(mail, named);
    if (WentTo(named, mail)) // whatever address he writes from, and whatever his program puts below
      return Leaving[to].Certain.push_back({{named, ""}, mail.ReceivedAt});
    const bool needsReader = wish == Wish::None; // he may answer from another address than the one that got it
    const bool hasGuessed = mail.MessageIds.size() > mail.MessageHosts.size();
    const std::vector<std::string> quoted = hasGuessed ? std::vector<std::string>() : mail.MessageIds;
    const bool isOrder = IsOrder(mail);
    // Letters and orders of people who never got a message are for nobody else who shares the lists.
    const bool isForAll = !isOrder && !IsLetter(mail);
    const bool isToBeRead = !needsReader || (IsToBeRead(mail) && (isForAll || IsKnown(mail.Writer)));
    if (!isToBeRead && (hasProof || mail.IsByMachine || mail.Words.empty() || quoted.empty())) return;
    TLeaving &people = Leaving[to];
    const std::string message = mail.Writer + " " + std::to_string(mail.ReceivedAt), words = WordsToJudge(mail);
    const TUnsettledPerson unproven{.Who = mail.Writer,
                                    .Claim = TClaim::Perhaps,
                                    .Message = message,
                                    .Words = words,
                                    .To = LowerText(mail.To),
                                    .IsOrder = isOrder};
    if (!hasProof)
      people.Doubtful.push_back({.Person = unproven,
                                 .ReceivedAt = mail.ReceivedAt,
                                 .Quoted = quoted,
                                 .Hosts = mail.MessageHosts,
                                 .NeedsReader = !isToBeRead,
                                 .Mail = judged_});
    else if (wish == Wish::Certain) people.Certain.push_back({{mail.Writer, ""}, mail.ReceivedAt});
    else {
      people.Doubtful.push_back({unproven, mail.ReceivedAt});
      people.Doubtful.back().Person.Claim = TClaim::Answered;
    }
    if (!isToBeRead) return;
    // That may be the same person's, whose mail is forwarded, or a colleague's who has left, and may be anybody's.
    constexpr int most = 5;
    std::vector<std::string> others =
        GetEmails(TBlock(mail.Words.data(), static_cast<int32_t>(mail.Words.size())), most);
    if (!named.empty()) others.push_back(named);
    std::set<std::string> known{LowerText(mail.Writer), LowerText(mail.To)};
    for (const std::string &other : others) {
      if (!IsEmail(other) || !known.insert(LowerText(other)).second || (needsReader && !IsKnown(other))) continue;
      people.Doubtful.push_back({unproven, mail.ReceivedAt});
      people.Doubtful.back().Person.Who = other;
    }
  }

  const TMailStore &store_;
  const std::vector<std::string> companyKeys_;
  const TRemovals removals_; // of bounces
  const std::stop_token stop_;
  int judged_ = 0; // the number of the last one
  TMails fetched_;
  std::future<TFindings> reading_;
};

void Examine(TProgress &progress, TMailStore &store, TExamination &mails) {
  const int count = store.Open(progress);
  for (int number = 1; number <= count; ++number) {
    if (std::string mail = store.Read(number); !mail.empty()) mails.Add(number, std::move(mail));
    mails.Fetched = number;
    progress.Say(mails.Subject);
    if (!progress.Step(number, count)) throw EAbort();
  }
}

/// A report without a proof changes nothing for somebody who is among the bounces already, and nobody is asked: else anybody could
/// turn a full mailbox into one that is gone. Gives these people as they stand there, for a collection that replaces the list.
std::vector<TMailedPerson> TakeListed(TExamination &mails, const std::string &folder) {
  std::vector<TMailedPerson> found;
  if (mails.Unproven.empty()) return found;
  TDataList list;
  LoadList(list, folder + ListName::Bounces);
  const TBounceColumns columns(list);
  std::map<std::string, std::vector<TMailedPerson>> listed;
  for (const TRow row : list.Rows()) {
    const std::string address = Trim(row.GetField(columns.Email));
    std::vector<TMailedPerson> &rows = listed[LowerText(address)];
    const TSourceOfRow source(row.GetField(columns.Source));
    if (!IsRoutingRow(row, columns)) // these stay
      rows.push_back(
          {address, std::string(source.Message), std::string(row.GetField(columns.Date)), std::string(source.Cause)});
  }
  std::vector<int> settled;
  std::erase_if(mails.Unproven, [&](const TUnproven &unproven) {
    const auto rows = listed.find(LowerText(unproven.Finding.Person.Address));
    if (unproven.IsComplaint || rows == listed.end()) return false;
    found.insert(found.end(), rows->second.begin(), rows->second.end());
    if (unproven.IsByProgram) settled.push_back(unproven.Mail);
    return true;
  });
  for (const int mail : settled)
    if (std::ranges::find(mails.Unproven, mail, &TUnproven::Mail) == mails.Unproven.end()) mails.Done.push_back(mail);
  return found;
}

// Of which unproven mails the person has said that they change nothing: each is asked about once, though it stays where it is.

constexpr const char *DeclinedFile = "DeclinedMails.txt"; // of the application data, the latest first

std::string LineOfDeclined(const TUnproven &mail) {
  const auto &[person, key, receivedAt, sender] = mail.Finding;
  const char *kind = mail.IsComplaint ? " complaint " : " bounce ";
  return lowercaseStringToMd5(person.Address + kind + key + " " + std::to_string(receivedAt)) + "\n";
}

void LeaveOutDeclined(std::vector<TUnproven> &mails, const std::string &applicationData) {
  if (mails.empty() || applicationData.empty()) return;
  const std::string declined = ReadFileIfExists(applicationData + DeclinedFile).value_or("");
  std::erase_if(mails, [&](const TUnproven &mail) { return declined.find(LineOfDeclined(mail)) != declined.npos; });
}

void KeepDeclined(const std::vector<TUnproven> &mails, const std::string &applicationData) {
  if (mails.empty() || applicationData.empty()) return;
  constexpr size_t most = 1 << 20; // anybody can send thousands
  std::string lines;
  for (const TUnproven &mail : mails) lines += LineOfDeclined(mail);
  lines += ReadFileIfExists(applicationData + DeclinedFile).value_or("");
  WriteFile(applicationData + DeclinedFile, lines.substr(0, most));
}

using TAskPerson = std::function<TAct(const TActQuestion &)>;

TMailFindings AskAboutUnproven(const TAskPerson &ask, const TExamination &mails, bool areComplaints) {
  constexpr size_t shown = 10;
  TMailFindings people;
  std::string names;
  std::set<std::string> named;
  for (const auto &[mail, finding, isComplaint, isByProgram] : mails.Unproven) {
    if (isComplaint != areComplaints) continue;
    people.push_back(finding);
    const std::string &address = finding.Person.Address;
    if (const auto [name, isNew] = named.insert(address.empty() ? finding.Key : address);
        isNew && named.size() <= shown)
      names += (named.size() == 1 ? "" : ", ") + *name;
  }
  if (people.empty()) return {};
  if (named.size() > shown) names += ", ... (" + std::to_string(named.size()) + ")";
  const TAct act = ask({.text = LocFormat(areComplaints ? "qsComplaintUnproven" : "qsBounceUnproven", names),
                        .acts = {areComplaints ? "qsComplaintAddUnproven" : "qsBounceAddUnproven"},
                        .leave = "qsBounceLeaveUnproven",
                        .enterLeaves = true});
  return act ? people : TMailFindings();
}

/// Whose mails quote the fewest ids come first, as far as it takes seconds: anybody can send thousands, and each id is compared with
/// all addresses.
std::vector<TLeaving::TPerson *> WhoseReaderIsSought(std::map<std::string, TLeaving> &leaving) {
  std::vector<TLeaving::TPerson *> people;
  for (auto &each : leaving)
    for (TLeaving::TPerson &person : each.second.Doubtful)
      if (!person.Quoted.empty()) people.push_back(&person);
  std::ranges::stable_sort(people, {}, [](const TLeaving::TPerson *person) {
    return std::pair(person->NeedsReader, person->Quoted.size());
  });
  return people;
}

/// False when it was stopped.
bool FindReaders(std::span<TLeaving::TPerson *const> people, const std::vector<std::string> &addresses,
                 const std::vector<std::string> &companyKeys, const std::stop_token &stop) {
  std::unordered_multimap<std::string, TLeaving::TPerson *> writers; // by keys
  for (TLeaving::TPerson *person : people) writers.emplace(lowercaseStringToMd5(person->Person.Who), person);
  std::mutex found;
  EachPart(addresses.size(), [&](size_t, size_t first, size_t end) {
    for (size_t at = first; at < end && !stop.stop_requested(); ++at) {
      const std::string key = lowercaseStringToMd5(addresses[at]);
      const auto [own, ownEnd] = writers.equal_range(key);
      if (own != ownEnd) {
        const std::lock_guard lock(found);
        for (auto writer = own; writer != ownEnd; ++writer) writer->second->IsKnown = true;
      }
      for (TLeaving::TPerson *person : people) {
        const auto id = std::ranges::find_if(person->Quoted,
                                             [&](const std::string &each) { return IsProven(each, companyKeys, key); });
        if (id == person->Quoted.end() || EqualNoCase(person->Person.Who, addresses[at])) continue;
        const std::lock_guard lock(found);
        person->Person.Reader = addresses[at];
        person->Answers = SenderOf(person->Hosts[static_cast<size_t>(id - person->Quoted.begin())], person->Person.To);
      }
    }
  });
  return !stop.stop_requested();
}

/// Many read their mail at one address and answer from another: the message tells whom it went to. His own address may get it, too.
/// But whoever gets messages can also write in the name of others. Gives the mails to look at again, as there was no time.
std::vector<int> NameReaders(std::map<std::string, TLeaving> &leaving, const TBouncesRequest &request,
                             const std::stop_token &stop) {
  std::vector<int> again;
  std::vector<TLeaving::TPerson *> people = WhoseReaderIsSought(leaving);
  if (!people.empty() && !request.ApplicationData.empty()) {
    const std::vector<std::string> companyKeys = CompanyKeys(request.BlacklistsFolder);
    std::vector<std::string> addresses;
    AddressesOfWorkstation(request.ApplicationData)(
        [&](std::string_view address) { addresses.emplace_back(TrimView(address)); });
    constexpr size_t mostDigests = 30'000'000, leastIds = 20; // one mail at least
    constexpr size_t mostAgain = 100;                         // else the next time would take as long
    size_t ids = std::max(mostDigests / std::max<size_t>(addresses.size() * companyKeys.size(), 1), leastIds);
    size_t sought = 0;
    for (; sought < people.size() && people[sought]->Quoted.size() <= ids; ++sought)
      ids -= people[sought]->Quoted.size();
    const bool isDone = FindReaders(std::span(people).first(sought), addresses, companyKeys, stop);
    for (size_t i = isDone ? sought : 0; i < people.size() && again.size() < mostAgain; ++i)
      if (people[i]->Person.Reader.empty()) again.push_back(people[i]->Mail);
  }
  for (auto &each : leaving) {
    std::vector<TLeaving::TPerson> named;
    for (TLeaving::TPerson &person : each.second.Doubtful) {
      const std::string reader = std::exchange(person.Person.Reader, "");
      if (reader.empty() && person.NeedsReader) continue;
      if (reader.empty() || person.IsKnown) named.push_back(person);
      if (reader.empty()) continue;
      if (person.IsKnown) named.back().Person.Reader = reader;
      named.push_back(person);
      named.back().Person.Who = reader;
    }
    each.second.Doubtful = std::move(named);
  }
  return again;
}

/// The customers of an agency may share the mailbox to which he wrote. All whom his mail is about go with him.
void AnswerTheirSenders(std::map<std::string, TLeaving> &leaving) {
  std::map<std::string, std::string> senders; // by the mail
  for (const auto &[to, people] : leaving)
    for (const TLeaving::TPerson &person : people.Doubtful)
      if (!person.Answers.empty()) senders.emplace(person.Person.Message, person.Answers);
  std::vector<std::pair<std::string, TLeaving::TPerson>> moving;
  for (auto &each : leaving)
    std::erase_if(each.second.Doubtful, [&](const TLeaving::TPerson &person) {
      const auto sender = senders.find(person.Person.Message);
      if (sender == senders.end() || sender->second == each.first) return false;
      moving.emplace_back(sender->second, person);
      return true;
    });
  for (const auto &[sender, person] : moving) leaving[sender].Doubtful.push_back(person);
}

/// `collected` gets what was found, for the callers of several stores.
void CollectMails(TProgress &progress, const TAskPerson &ask, TMailStore &store, const TBouncesRequest &request,
                  std::string_view source, bool deleteMails, std::vector<TMailedPerson> &collected,
                  TBouncesResults &results) {
  TExamination mails(store, request.BlacklistsFolder, progress.Stop());
  try {
    Examine(progress, store, mails);
  } catch (const EAbort &) {
    results.Error = Loc("qsBounceUserAbort");
  } catch (const std::exception &error) {
    results.Error = error.what();
  }
  mails.Finish();
  results.Examined += mails.Count;
  // What was found until then counts.
  const std::string &folder = request.BlacklistsFolder;
  const std::vector<TMailedPerson> listed = TakeListed(mails, folder);
  LeaveOutDeclined(mails.Unproven, request.ApplicationData);
  const std::vector<TMailedPerson> complaining = NamePeople(mails.Complaints, request);
  if (!mails.Bounces.empty()) results.Found += AddMailedBounces(folder, mails.Bounces, source);
  if (!complaining.empty()) results.Complaints += AddMailedAbuses(folder, complaining, source);
  const std::vector<int> again = NameReaders(mails.Leaving, request, progress.Stop());
  AnswerTheirSenders(mails.Leaving);
  BlockLeaving(mails.Leaving, request, results);
  collected.insert(collected.end(), mails.Bounces.begin(), mails.Bounces.end());
  collected.insert(collected.end(), listed.begin(), listed.end());
  std::vector<int> unproven;
  for (const TUnproven &found : mails.Unproven) unproven.push_back(found.Mail);
  const std::vector<int> leaving = deleteMails ? mails.Done : std::vector<int>();
  std::vector<int> unsettled = leaving;
  unsettled.insert(unsettled.end(), again.begin(), again.end());
  store.Remember(mails.Fetched, unproven, unsettled);
  if (!results.Error.empty()) return;
  store.Delete(leaving);
  if (mails.Unproven.empty()) return;
  // No server waits for the answer. Their mails stay, and go when they are read again.
  if (request.Silent) return void(results.Unproven += static_cast<int>(mails.Unproven.size()));
  const TMailFindings bounced = AskAboutUnproven(ask, mails, false), complaints = AskAboutUnproven(ask, mails, true);
  results.Unproven += static_cast<int>(mails.Unproven.size() - bounced.size() - complaints.size());
  std::erase_if(mails.Unproven,
                [&](const TUnproven &mail) { return !(mail.IsComplaint ? complaints : bounced).empty(); });
  if (!progress.Stop().stop_requested()) KeepDeclined(mails.Unproven, request.ApplicationData);
  std::vector<TMailedPerson> people;
  for (const TMailFinding &found : bounced) people.push_back(found.Person);
  if (!people.empty()) results.Found += AddMailedBounces(folder, people, source);
  if (!complaints.empty()) results.Complaints += AddMailedAbuses(folder, NamePeople(complaints, request), source);
  collected.insert(collected.end(), people.begin(), people.end());
}

void CollectAccounts(TProgress &progress, const TAskPerson &ask, const TBouncesRequest &request,
                     std::vector<TMailedPerson> &collected, TBouncesResults &results) {
  for (const TBounceMailbox &account : request.Accounts) {
    const std::string server = account.Setup.Host + ":" + std::to_string(account.Setup.Port);
    if (request.Silent && !(results.Error = request.Silent->Why(server)).empty()) return;
    TPopSetup setup = account.Setup;
    setup.MayBeUnencrypted = [&] {
      if (MayBeUnencrypted(request.ApplicationData, server)) return true;
      if (!ask(UnencryptedQuestion(setup.Host))) return false;
      AllowUnencrypted(request.ApplicationData, server);
      return true;
    };
    TPopStore mailbox(setup, progress.Stop());
    mailbox.IsRecipient = request.IsRecipient;
    TReadMails before(request.ApplicationData, account);
    if (request.Silent) {
      mailbox.OnSilence = [&](const std::string &why) { request.Silent->Note(server, why); };
      mailbox.ReadOnlyNew(before, request.MostNew);
    }
    CollectMails(progress, ask, mailbox, request, ListSource::Pop, account.DeleteIfNPAI, collected, results);
    results.Unproven += mailbox.Waiting();
    results.Unread += mailbox.Unread();
    if (!request.Silent) before.ForgetWaiting();
    if (!results.Error.empty()) return;
  }
}

std::vector<std::string> AskRoutingServers(TJob &job, const TBouncesRequest &request, TBouncesResults &results) {
  std::vector<std::string> lines;
  for (const std::string &server : request.Routing.Servers) {
    job.Say(Loc("qsBounceRoutingInit"));
    TRequestHttpParams params;
    ConnectToJob(params, job);
    AddressRoutingServer(params, server + "/getallbounces?times=1&ids=" + Replace(request.Routing.Ids, ";", "+"),
                         request.Secret);
    params.Timeout = request.TimeOut;
    params.Proxy = request.Proxy;
    const int status = RequestHttp(params, request.Silent.get());
    CheckFiltered(params, job);
    if (job.Stop().stop_requested()) throw EAbort();
    if (status != 200) {
      results.Error = FailureText(status, params);
      break;
    }
    for (std::string &line : ParseTokens(params.Content, "\r\n")) lines.push_back(std::move(line));
  }
  return lines;
}

/// Tells the account how many more people the campaign couldn't reach. Nobody waits for an answer.
void UpdateCountUnicsNPAI(TJob &job, const TBouncesRequest &request, int added) {
  const TUrlParts service = TServiceInfos::Load().Statistics;
  if (service.Host.empty()) return;
  const TIni preferences = TIni::FromFile(request.Routing.CampaignFolder + CampaignFile::Preferences);
  TRequestHttpParams params;
  params.SetAddress(service);
  params.Path += "?CampaignID=" + EncodeURLBase64(preferences.ReadString("Tracking", "IDCMP"), true) +
                 "&Hits=0&Dest=0&Clics=0&Ouvert=0&Desins=0&npai=" + std::to_string(added) +
                 "&statid=" + UrlStr(preferences.ReadString("Others", "StatID"));
  params.Timeout = request.TimeOut;
  params.Proxy = request.Proxy;
  params.ServiceSecret = request.Secret;
  params.Stop = job.Stop();
  params.Attempts = 1; // the service adds the numbers up
  RequestHttp(params, request.Silent.get());
}

/// Whom another collection has listed by now stays so until his bounce passes. The platform goes on naming the others, who are as
/// if somebody had taken them off the list.
void TakeOutUndelivered(const TBouncesRequest &request, std::vector<std::string> &lines, TBouncesResults &results) {
  const std::string path = request.BlacklistsFolder + ListName::Bounces;
  std::map<std::string, std::string, std::less<>> listed; // the latest day of each
  ForEachRowSoFar(path, [&](const TEarlierRow &row) {
    if (row.Source != request.Routing.CampaignId) return;
    std::string &latest = listed[LowerText(TrimView(row.Address))];
    latest = std::max(latest, std::string(row.Date));
  });
  std::map<std::string, int64_t> freed;
  std::erase_if(lines, [&](const std::string &line) {
    const std::string address = Trim(FieldOfLine(line, 0));
    const auto known = listed.find(LowerText(address));
    const bool isBounce = SaysNobodyIsThere(TrimView(FieldOfLine(line, 1))) ||
                          (known != listed.end() && known->second >= DayOfBounce(line));
    (isBounce ? results.Missing : results.Undelivered).push_back(address);
    if (isBounce) return false;
    int64_t &until = freed[LowerText(address)];
    until = std::max<int64_t>(until, converttoint(FieldOfLine(line, 2), 0));
    return true;
  });
  KeepRemoved(path, freed);
}

void CollectRouting(TJob &job, const TBouncesRequest &request, TBouncesResults &results) {
  std::vector<std::string> lines = AskRoutingServers(job, request, results);
  results.Examined = static_cast<int>(lines.size());
  if (request.Routing.OnlyMissing) {
    if (!results.Error.empty()) return; // it is asked again
    TakeOutUndelivered(request, lines, results);
  }
  const bool replaces = !request.Keep && results.Error.empty();
  if (lines.empty() && !replaces) return;
  results.Found = AddBounceToList(request.BlacklistsFolder, lines, request.Routing.CampaignId,
                                  replaces ? ReplacedBounces::Routing : ReplacedBounces::None);
  if (!lines.empty()) UpdateCountUnicsNPAI(job, request, results.Found);
}

void Collect(TJob &job, const TBouncesRequest &request, TBouncesResults &results) {
  if (!request.Routing.Servers.empty()) return CollectRouting(job, request, results);
  const TAskPerson ask = [&job](const TActQuestion &question) { return AskAct(job, question); };
  std::vector<TMailedPerson> collected;
  std::string_view source = ListSource::Pop;
  if (request.Outlook.Open) {
    source = ListSource::Outlook;
    TOutlookStore outlook(request.Outlook.Open, request.Outlook.Folders);
    outlook.IsRecipient = request.IsRecipient;
    CollectMails(job, ask, outlook, request, source, false, collected, results);
  } else if (request.MessageFolder.empty()) {
    CollectAccounts(job, ask, request, collected, results);
  } else {
    source = ListSource::MessageFiles;
    TMessageFolder folder(request.MessageFolder);
    folder.IsRecipient = request.IsRecipient;
    CollectMails(job, ask, folder, request, source, request.DeleteFiles, collected, results);
  }
  if (!request.Keep && results.Error.empty())
    AddMailedBounces(request.BlacklistsFolder, collected, source, ReplacedBounces::Collected);
}

} // namespace

TJobHandle DownloadBounces(TJobs &jobs, TBouncesRequest request, TJobCallbacks<TBouncesResults> callbacks) {
  return jobs.Start<TBouncesResults>(
      [request = std::move(request)](TJob &job, TBouncesResults &results) {
        try {
          Collect(job, request, results);
        } catch (const EAbort &) {
          results.Error = Loc("qsBounceUserAbort");
        } catch (const ETovarelle &error) {
          if (job.StepNumber < 0) throw; // a message for the person
          // A list that can't be saved, a mail that can't be deleted.
          results.Error = error.what();
        }
      },
      std::move(callbacks));
}

TBouncesResults ReadNewMails(const TBouncesRequest &request, TProgress &progress) {
  TBouncesResults results;
  std::vector<TMailedPerson> collected;
  try {
    CollectAccounts(
        progress, [](const TActQuestion &) { return TAct(); }, request, collected, results);
  } catch (const ETovarelle &error) {
    results.Error = error.what();
  }
  return results;
}
