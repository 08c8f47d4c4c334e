// Asks about people of whom nobody knows yet whether they say no (lists/UnsettledPeople.h): their mail server may have clicked the
// unsubscribe link, their mails may mean it, an archive tells it of them, or they are blocked at another address.
#pragma once
#include "deliverability/BlacklistPool.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "recipients/Recipients.h"
#include <set>
#include <string>
#include <vector>

class TOpenQuestions {
public:
  /// Who has moved is asked about when he stands in the list of this campaign, or in `moved`.
  TOpenQuestions(TSession &session, const TBlacklistPool &pool, const std::vector<TRecipients::TMoved> &moved);
  /// False when the person doesn't say.
  bool Settle();

private:
  bool SettleMails();
  TUnsettledPeople WritersToRead() const;
  bool AskAboutDoubts(TClaim claim, const std::set<std::string> &people, const std::string &text);
  TOtherPeople Elsewhere(TClaim claim) const;
  void AddSettled(TOtherPeople &others) const;

  TSession &session_;
  const TBlacklistPool &pool_;
  const std::string folder_;
  const TEachAddress recipients_; // of the open campaign
  const std::vector<TRecipients::TMoved> &moved_;
};
