// Asks about people of whom nobody knows yet whether they say no (lists/UnsettledPeople.h): their mail server may have clicked the
// unsubscribe link, their mails may mean it, an archive tells it of them, or they are blocked at another address.
#pragma once
#include "deliverability/BlacklistPool.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "recipients/Recipients.h"
#include <optional>
#include <set>
#include <string>
#include <vector>

class TOpenQuestions {
public:
  /// Who has moved is asked about when he stands in the list of this campaign, or in `moved`. `met`: who seems to have moved, of
  /// that list.
  TOpenQuestions(TSession &session, const TBlacklistPool &pool, const std::vector<TRecipients::TMoved> &moved,
                 TMovedPeople met);
  /// False when the person doesn't say.
  bool Settle();

private:
  struct TPeople {
    TEntrySet Here;
    std::set<std::string> Moved; // keys of their former addresses
  };
  const TPeople &People();
  bool IsRecipient(const std::string &who);
  bool SettleMails();
  void BlockFor(const std::string &company, const std::set<std::string> &people) const;
  void NameSigners();
  void LeaveOutStrangers(TUnsettledPeople &mails);
  TUnsettledPeople WritersToRead();
  bool IsMinded(const TUnsettledPerson &person) const;
  bool AskAboutEachMoved(const std::set<std::string> &people);
  bool AskAboutDoubts(TClaim claim, const std::set<std::string> &people, const std::string &text);
  TUnsettledPeople AskedNow(TClaim claim);
  void DropSettled(TUnsettledPeople &told) const;

  TSession &session_;
  const TBlacklistPool &pool_;
  const std::string folder_;
  const TEachAddress recipients_; // of the open campaign
  const std::vector<TRecipients::TMoved> &moved_;
  const TMovedPeople met_;
  std::optional<TPeople> people_; // once somebody asks
};
