#include "deliverability/OpenQuestions.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "data/RowsWhere.h"
#include "deliverability/ListsOfSender.h"
#include "deliverability/bounces/Wishes.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListTexts.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "recipients/NameForms.h"
#include "recipients/Namesakes.h"
#include "recipients/NotedAddresses.h"
#include "recipients/SameValues.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/MessageProofs.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <map>
#include <utility>

namespace {

std::string WriterOf(const TUnsettledPerson &mail) { return mail.Message.substr(0, mail.Message.find(' ')); }

/// Of some senders a message tells the company alone, see SenderBehind.
bool IsSaidTo(const TUnsettledPerson &mail, const std::string &sender) {
  const std::string to = ToWhom(mail);
  return EqualNoCase(TrimView(sender), to) ||
         (CompanyOf(to) == CompanyOf(TrimView(sender)) && EqualNoCase(SenderBehind(EmailDomain(to)), to));
}

/// Who could have written the mail; nothing when it was himself.
std::string RemarkAbout(const TUnsettledPerson &person) {
  if (IsOfList(person)) return Loc("qsWishesOfList");
  if (person.Claim == TClaim::Answered) return "";
  const std::string writer = WriterOf(person);
  if (IsEmail(writer) && !EqualNoCase(writer, person.Who)) return LocFormat("qsWishesFrom", writer);
  return person.Reader.empty() ? Loc("qsWishesUnproven") : LocFormat("qsWishesReader", person.Reader);
}

/// Brands of one company have a "no" in common, but who reads it has to see to which of them it was said.
std::string RemarkAbout(const TUnsettledPerson &person, const TCampaignDocument &campaign) {
  const std::string to = ToWhom(person), remark = RemarkAbout(person);
  const THeaderInfos &header = campaign.Content.HeaderInfos;
  const auto isTo = [&](const std::string &address) { return IsSaidTo(person, address); };
  if (to.empty() || IsOfList(person) || isTo(header.FromMail) || isTo(header.ReplyToMail) ||
      isTo(UnsubscribeContact(campaign)))
    return remark;
  return LocFormat("qsWishesTo", to) + (remark.empty() ? "" : " " + remark);
}

/// `texts`: what stands beside each of them.
TTicksQuestion WhomToBlock(const char *text, const char *texts) {
  return {.text = Loc(text),
          .caption = Loc("qsDialogCaptionAttention"),
          .names = Loc("qsWishesWho"),
          .texts = Loc(texts),
          .act = "qsWishesBlock",
          .none = "qsWishesBlockNobody"};
}

/// Who is "Jörg" in the list signs as "Joerg".
std::vector<std::string> InPlainLetters(std::vector<std::string> words) {
  for (std::string &word : words) word = InOneWord({word});
  std::ranges::sort(words);
  return words;
}

/// By mail, the addresses of the people whose whole name stands in its words. A name that many have tells nobody.
std::map<std::string, std::set<std::string>> SignersIn(const TDataList &list,
                                                       const std::map<std::string, std::string> &mails) {
  std::map<std::string, std::vector<std::string>> said;
  std::vector<std::string> all;
  for (const auto &[id, text] : mails) {
    std::string words = text;
    for (char &sign : words)
      if (std::string_view(".,;:!?()\"").find(sign) != std::string_view::npos) sign = ' ';
    said[id] = InPlainLetters(NameWords({words}));
    std::ranges::copy(said[id], std::back_inserter(all));
  }
  std::ranges::sort(all);
  all.erase(std::ranges::unique(all).begin(), all.end());
  const auto stands = [](const TRow &row, const std::vector<std::string> &words) {
    const std::vector<std::string> names = InPlainLetters(NamesOfRow(row));
    return names.size() > 1 && std::ranges::includes(words, names);
  };
  const std::vector<TRow> perhaps = RowsWhere(list.Rows(), [&](const TRow &row) { return stands(row, all); });
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::map<std::string, std::set<std::string>> signers;
  for (const auto &[id, words] : said)
    for (const TRow &row : perhaps)
      if (const std::string address = Trim(row.GetField(email)); IsEmail(address) && stands(row, words))
        signers[id].insert(address);
  std::erase_if(signers, [](const auto &mail) { return mail.second.size() > 2; }); // "Anne Martin"
  return signers;
}

} // namespace

TOpenQuestions::TOpenQuestions(TSession &session, const TBlacklistPool &pool,
                               const std::vector<TRecipients::TMoved> &moved, TMovedPeople met)
    : session_(session), pool_(pool), folder_(pool.Folder()), recipients_(AddressesOf(session.Campaign.Recipients)),
      moved_(moved), met_(std::move(met)) {}

const TOpenQuestions::TPeople &TOpenQuestions::People() {
  if (!people_) {
    people_.emplace();
    recipients_([&](std::string_view address) { people_->Here.Add(address); });
    for (const TRecipients::TMoved &person : moved_) people_->Here.Add(person.Address);
    TMovedPeople moved = MovedPerhaps(folder_);
    moved.insert(met_.begin(), met_.end());
    for (const auto &[former, address] : moved)
      if (people_->Here.Has(address)) people_->Moved.insert(former);
  }
  return *people_;
}

/// He stands in the list of this campaign, perhaps with another address. Who is known by a key has no name that people could read.
bool TOpenQuestions::IsRecipient(const std::string &who) {
  return People().Here.Has(who) || (!IsKeyOfPerson(who) && People().Moved.contains(KeyOfPerson(who)));
}

/// Who stands in other campaigns only is asked about when he is to be written to.
TUnsettledPeople TOpenQuestions::AskedNow(TClaim claim) {
  TUnsettledPeople people = LoadUnsettled(folder_);
  std::erase_if(people, [&](const TUnsettledPerson &person) {
    return person.Claim != claim || !IsMinded(person) || (claim == TClaim::Moved && !People().Here.Has(person.Who)) ||
           (claim == TClaim::Told && !IsRecipient(person.Who));
  });
  if (claim == TClaim::Told && !people.empty()) DropSettled(people);
  return people;
}

/// Who is blocked at another address said no to the senders that mind that list, and who an archive says has said no, to its
/// company. The answer holds for them alone.
bool TOpenQuestions::IsMinded(const TUnsettledPerson &person) const {
  if (person.Claim == TClaim::Told)
    return CompanyOf(person.Message) == CompanyOf(session_.Campaign.Content.HeaderInfos.FromMail);
  return person.Claim != TClaim::Moved || std::ranges::any_of(pool_.Selection(), [&](const std::string &path) {
           return EqualNoCase(FileNameOf(path), person.List);
         });
}

/// Who stands in a blacklist by now, or was left out of this campaign when it came, isn't asked about.
void TOpenQuestions::DropSettled(TUnsettledPeople &told) const {
  TEntrySet settled;
  for (const std::string &address : BlockedAddresses(folder_, pool_.Selection())) settled.Add(address);
  const std::string leftOut =
      ReadFileIfExists(session_.Campaign.Folder + std::string(BlockedElsewhereFile)).value_or("");
  if (WhomTheyBlock(leftOut, session_.Campaign.Content.HeaderInfos.FromMail) != BlockedFor::Others) {
    std::vector<std::string> people;
    for (const TUnsettledPerson &person : told) people.push_back(person.Who);
    for (const std::string &address : BlockedElsewhere(people, leftOut)) settled.Add(address);
  }
  std::erase_if(told, [&](const TUnsettledPerson &person) { return settled.Has(person.Who); });
}

/// The answer holds for those whom the question was about, and for nobody who has come since.
bool TOpenQuestions::AskAboutDoubts(TClaim claim, const std::set<std::string> &people, const std::string &text) {
  if (claim == TClaim::Moved && people.size() > 1) return AskAboutEachMoved(people);
  const TAct act = AskAct(session_.Ask, {.text = text,
                                         .caption = Loc("qsDialogCaptionAttention"),
                                         .acts = {"qsUnsubscribeDoubtsBlock", "qsUnsubscribeDoubtsFree"},
                                         .enterLeaves = claim == TClaim::Told}); // somebody has to read it
  if (!act) return false;
  const bool isBlocked = act == "qsUnsubscribeDoubtsBlock";
  if (isBlocked && claim != TClaim::Doubtful) BlockFor(session_.Campaign.Content.HeaderInfos.FromMail, people);
  std::map<std::string, std::set<std::string>> clicks; // by the messages that people perhaps clicked in
  ::SettleDoubts(folder_, [&](const TUnsettledPerson &person) {
    const bool isAsked = person.Claim == claim && people.contains(person.Who) && IsMinded(person);
    if (isAsked && claim == TClaim::Doubtful) clicks[person.Message].insert(person.Who);
    return isAsked ? std::optional(isBlocked) : std::nullopt;
  });
  if (!isBlocked) return true;
  for (const auto &[message, readers] : clicks)
    if (!message.empty()) KeepSaidNoTo(folder_, message, readers);
  return true;
}

/// One of them has asked to be written to again, and another one is a namesake.
bool TOpenQuestions::AskAboutEachMoved(const std::set<std::string> &people) {
  std::map<std::string, std::string> others; // blocked addresses, by the present ones
  for (const TUnsettledPerson &person : LoadUnsettled(folder_))
    if (person.Claim == TClaim::Moved && people.contains(person.Who))
      if (std::string &other = others[person.Who]; other.empty() && !IsKeyOfPerson(person.Message))
        other = person.Message;
  TTicksQuestion question = WhomToBlock("qsMovedEach", "qsMovedOther");
  for (const auto &[who, other] : others) question.rows.push_back({.name = who, .text = other, .ticked = true});
  const std::optional<std::vector<bool>> ticks = session_.Ask.AskTicks(question);
  if (!ticks) return false;
  std::set<std::string> blocked;
  for (size_t row = 0; row < ticks->size(); ++row)
    if (ticks->at(row)) blocked.insert(question.rows[row].name);
  if (!blocked.empty()) BlockFor(session_.Campaign.Content.HeaderInfos.FromMail, blocked);
  ::SettleDoubts(folder_, [&](const TUnsettledPerson &person) {
    const bool isAsked = person.Claim == TClaim::Moved && people.contains(person.Who) && IsMinded(person);
    return isAsked ? std::optional(blocked.contains(person.Who)) : std::nullopt;
  });
  return true;
}

/// Who says no from an address that no list has, and signs with his name, is looked for by that.
void TOpenQuestions::NameSigners() {
  const auto isOfAnother = TSenders(session_).IsOfAnother(session_.Campaign.Content.HeaderInfos.FromMail);
  std::map<std::string, TUnsettledPeople> mails; // by their ids
  std::set<std::string> known;
  for (const TUnsettledPerson &person : LoadUnsettled(folder_))
    if (IsRecipient(person.Who)) known.insert(person.Message); // the answer is known, or asked for
    else if (IsByMail(person.Claim) && !IsOfList(person) && !isOfAnother(person.To) && AnswersNo(person.Words))
      mails[person.Message].push_back(person);
  std::erase_if(mails, [&](const auto &mail) { return known.contains(mail.first); });
  if (mails.empty()) return;
  std::map<std::string, std::string> words;
  for (const auto &[id, people] : mails) words[id] = people.front().Words;
  TEntrySet blocked;
  for (const std::string &address : BlockedAddresses(folder_, pool_.Selection())) blocked.Add(address);
  auto signers = SignersIn(session_.Campaign.Recipients, words);
  for (auto &[id, addresses] : signers)
    std::erase_if(addresses, [&](const std::string &address) { return blocked.Has(address); });
  if (std::ranges::all_of(signers, [](const auto &mail) { return mail.second.empty(); })) return;
  ChangeUnsettled(folder_, [&](TUnsettledPeople &unsettled) {
    for (const auto &[id, addresses] : signers)
      for (TUnsettledPerson person : mails.at(id))
        for (const std::string &address : addresses) {
          person.Who = address;
          person.Claim = TClaim::Perhaps;
          unsettled.push_back(person);
        }
  });
}

/// People who stand in no list here wait until they do: suppliers write to the same mailbox, and anybody can send it thousands of
/// mails in invented names. Whom this workstation has written to is asked about at once when he says nothing but that he wants no
/// more, and so is one whom a recipient names in his mail.
void TOpenQuestions::LeaveOutStrangers(TUnsettledPeople &mails) {
  const std::string here = " " + session_.Campaign.Folder;
  if (std::ranges::any_of(mails, [&](const TUnsettledPerson &person) { return person.Message == here; })) {
    const TNotedAddresses noted(
        session_.Campaign.Recipients); // nobody can be written to there as long as the words stand
    std::erase_if(mails,
                  [&](const TUnsettledPerson &person) { return person.Message == here && noted.Has(person.Who); });
  }
  std::erase_if(mails, [&](const TUnsettledPerson &person) {
    return (IsOfList(person) || !IsWishAlone(person.Words)) && !IsRecipient(person.Who);
  });
  TEntrySet others, written;
  for (const TUnsettledPerson &person : mails)
    if (person.Claim != TClaim::Answered && !IsRecipient(person.Who)) others.Add(person.Who);
  if (others.Count() == 0) return;
  AddressesOfWorkstation(session_.Folders.ApplicationData())([&](std::string_view address) {
    if (others.Has(address)) written.Add(address);
  });
  std::map<std::string, std::string> named; // by whom: one each
  std::erase_if(mails, [&](const TUnsettledPerson &person) {
    if (person.Claim == TClaim::Answered || !others.Has(person.Who) || written.Has(person.Who)) return false;
    const std::string writer = WriterOf(person);
    return !IsRecipient(writer) || named.try_emplace(LowerText(writer), person.Who).first->second != person.Who;
  });
}

static bool SurelyRefuses(const TUnsettledPerson &person) {
  return person.Claim == TClaim::Answered && RefusesMessages(person.Words);
}

/// An agency is asked about those who have answered a customer when it sends for that one. First come those whose words leave
/// least doubt, then all who have answered a message: nobody else can do so in their names. Of both, who sounds like it stands
/// above the others.
TUnsettledPeople TOpenQuestions::WritersToRead() {
  const auto isOfAnother = TSenders(session_).IsOfAnother(session_.Campaign.Content.HeaderInfos.FromMail);
  TUnsettledPeople mails = LoadUnsettled(folder_);
  std::erase_if(mails, [&](const TUnsettledPerson &person) {
    return !IsByMail(person.Claim) || isOfAnother(person.To); // who waits for an answer there waits here neither
  });
  LeaveOutStrangers(mails);
  const auto doubtAbout = [](const TUnsettledPerson &person) {
    const bool isProven = person.Claim == TClaim::Answered;
    if (IsWishAlone(person.Words) || SurelyRefuses(person)) return 0;
    return (isProven ? 1 : 3) + !AnswersNo(person.Words);
  };
  std::multimap<int, TUnsettledPerson> byDoubt; // each is judged once: there may be thousands
  for (TUnsettledPerson &person : mails) byDoubt.emplace(doubtAbout(person), std::move(person));
  mails.clear();
  TUnsettledPeople others;                  // of those who may have sent many
  std::map<std::string, std::string> first; // the plainest mail of each
  for (auto &[doubt, person] : byDoubt) {
    const bool isFirst = person.Claim == TClaim::Answered ||
                         first.try_emplace(person.Who, person.Message).first->second == person.Message;
    (isFirst ? mails : others).push_back(std::move(person));
  }
  std::ranges::move(others, std::back_inserter(mails));
  return mails;
}

/// Their lists are those that the company had when their mails were read. It may have others by now, and more later.
/// `company`: an address of it.
void TOpenQuestions::BlockFor(const std::string &company, const std::set<std::string> &people) const {
  std::vector<std::string> addresses(people.begin(), people.end());
  std::erase_if(addresses, [](const std::string &who) { return !IsEmail(who); });
  for (const std::string &list : ListsOfSender(company, folder_, session_.Folders.Campaigns))
    if (!addresses.empty()) AddToBlacklist(folder_ + list, addresses);
  KeepSaidNoTo(folder_, PlaceOfCompany(company), people);
}

/// One wants no more and the next one fewer candles: each is read, and answered by himself.
bool TOpenQuestions::SettleMails() {
  using TMail = std::pair<std::string, std::string>; // about whom, and its id
  TTicksQuestion question = WhomToBlock("qsWishes", "qsWishesWords");
  std::map<TMail, size_t> rows;
  std::map<TMail, std::string> companies;
  const std::string sender = session_.Campaign.Content.HeaderInfos.FromMail;
  NameSigners();
  const auto isThanks = [](const TUnsettledPerson &person) {
    return IsByMail(person.Claim) && IsThanksAlone(person.Words, WriterOf(person));
  };
  if (std::ranges::any_of(LoadUnsettled(folder_), isThanks))
    ::SettleDoubts(folder_, [&](const TUnsettledPerson &person) {
      return isThanks(person) ? std::optional(false) : std::nullopt;
    });
  for (const TUnsettledPerson &person : WritersToRead()) {
    const bool isSure = SurelyRefuses(person);
    // A "no" to a colleague, whose company key is another one, proves nothing here, and a stranger could write the same. Nobody
    // knows all words for it.
    question.enterLeaves = question.enterLeaves || !(isSure || person.IsOrder);
    const std::string to = ToWhom(person);
    companies[{person.Who, person.Message}] = to.empty() ? sender : to;
    if (rows.try_emplace({person.Who, person.Message}, rows.size()).second)
      question.rows.push_back({.name = person.Who,
                               .remark = RemarkAbout(person, session_.Campaign),
                               .text = person.Words,
                               .ticked = isSure || IsOfList(person)}); // he was left unticked where the words stood
  }
  if (rows.empty()) return true;
  if (std::ranges::all_of(rows, [](const auto &row) { return row.first.second.starts_with(' '); }))
    question.text = Loc("qsRowRemarks"), question.texts = Loc("qsWordsColumn"); // nobody has written a mail
  const std::optional<std::vector<bool>> ticks = session_.Ask.AskTicks(question);
  if (!ticks) return false;
  std::map<std::string, std::set<std::string>> leaving; // by companies
  for (const auto &[mail, row] : rows)
    if (ticks->at(row)) leaving[companies[mail]].insert(mail.first);
  for (const auto &[company, people] : leaving)
    BlockFor(company, people); // first: if it fails, they are asked about again
  const auto answerAbout = [&](const TUnsettledPerson &person) {
    const auto row = IsByMail(person.Claim) ? rows.find({person.Who, person.Message}) : rows.end();
    return row == rows.end() ? std::nullopt : std::optional<bool>(ticks->at(row->second));
  };
  // Who has written to another brand of the company goes on getting messages from this one alone.
  const auto isForOther = [&](const TUnsettledPerson &person) {
    return !person.To.empty() && !IsSaidTo(person, sender);
  };
  ChangeUnsettled(folder_, [&](TUnsettledPeople &people) {
    for (TUnsettledPerson &person : people)
      if (answerAbout(person) == false && isForOther(person)) NoteReadFor(person, sender);
  });
  ::SettleDoubts(folder_, [&](const TUnsettledPerson &person) {
    return WasReadFor(person.To, sender) ? std::nullopt : answerAbout(person);
  });
  return true;
}

bool TOpenQuestions::Settle() {
  if (!SettleMails()) return false;
  FindBlockedBefore(folder_, pool_.Selection(), met_); // also because of the answers just now
  NameUnsettled(folder_, recipients_);
  for (const auto &[claim, text] : {std::pair(TClaim::Doubtful, "qsUnsubscribeDoubts"),
                                    {TClaim::Told, "qsUnsubscribeTold"},
                                    {TClaim::Moved, "qsUnsubscribeMoved"}}) {
    const TUnsettledPeople asked = AskedNow(claim);
    std::set<std::string> people;
    for (const TUnsettledPerson &person : asked) people.insert(person.Who);
    const std::vector<std::string> names = DoubtfulPeople(asked, claim);
    if (!names.empty() &&
        !AskAboutDoubts(claim, people, LocFormat(text, static_cast<int>(names.size()), FirstOf(names))))
      return false;
  }
  return true;
}
