// All that is asked and checked between the button and the first word to the online service. It ends with the order of
// what leaves, or without one when something is wrong or the person gives up; then they have been told.
//
//   questions    whether the text version, a second scheduled session, the web copy are meant so
//   waiting      for the platform's word on earlier uploads, for the online service, and for the day's rules on addresses
//   checks       the campaign, the lists, every recipient, the checklist; the campaign is saved
#pragma once
#include "data/ImportedList.h"
#include "online/TrackingActions.h"
#include "recipients/RecipientRules.h"
#include "recipients/Recipients.h"
#include "routing/RoutingSessions.h"
#include "sending/BothAddresses.h"
#include "sending/CampaignChecks.h"
#include "sending/RecipientPass.h"
#include "sending/SendOrder.h"
#include "session/Session.h"
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

class TSendChecks {
public:
  TSendChecks(TSession &session, TTrackingActions &tracking, TRecipients &recipients, TRoutingSessions &routing,
              TSendRooms &rooms)
      : session_(session), tracking_(tracking), recipients_(recipients), routing_(routing), rooms_(rooms) {}

  using TOnEnd = std::function<void(std::optional<TSendOrder> order)>;
  /// Answers once, at once or later.
  void Start(bool isTest, TDateTime scheduled, TSendDialogs &dialogs, TOnEnd onEnd);
  /// While it waits for servers.
  void Cancel();
  /// The list may have changed since they have ended: whoever came into it is checked too, and nobody is asked. An old list may
  /// have come back, too: then nothing but the order tells who is gone.
  struct TLeftOut {
    std::vector<std::string> Unusable; // their values would spoil their message
    std::vector<std::string> Gone;     // blocked or deleted since
    std::vector<std::string> Refusing; // a column of the list says since then that they want no newsletter
    std::vector<std::string> Alike;    // they seem to have the message already, at another address
    std::vector<std::string> Freed;    // they counted as reached then, and go on waiting
  };
  TLeftOut TakePeople(TSendOrder &order, std::vector<TDataList> rowsOfDatabase);
  /// The send doesn't begin: perhaps the people whom they have deleted from the list shall come back.
  void OfferToPutBack();
  /// It has begun.
  void ForgetDeleted() {
    beforeCleaning_.reset();
    agreed_.clear();
  }
  /// Of those who were left to other campaigns. False when that couldn't be written down.
  bool FreeWhoHasNone();
  /// Whom they have left out, or found reached already.
  const TRowFaults &Faults() const { return faults_; }

private:
  bool TextVersionQuestion();
  bool WebCopyQuestion();
  bool ScheduledQuestion();
  bool RoutingAdvice();
  void AskService();
  void DownloadRules();
  void CheckAll();
  void End(bool isReady);
  bool Check();
  bool CheckLists();
  bool MayLeaveFields();
  bool MayLeaveReaders();
  bool MayLeaveSampleLinks();
  bool MayLeaveMailsUnread();
  bool MaySend(const char *doubt, const std::vector<std::string> &names);
  bool CheckTestAddresses();
  /// False when nobody is left.
  bool NameBlockedTests();
  bool HasValuesOfPeople() const;
  /// Everybody was included again, and the message is still the one that they have.
  bool SaveIncludedAgain();
  bool MayRepeatWords();
  bool MayRepeat();
  void RepeatFor(const std::vector<std::string> &others, const std::vector<TMovedPerson> &moved, std::string known);
  void LeaveToOthers(const std::vector<std::string> &people);
  std::vector<std::string> KeysOfAll(const std::vector<std::string> &addresses) const;
  bool WritesToOthersThan(const TDataList &list, const std::vector<std::string> &people) const;
  bool MayTestWithoutValues(const std::vector<std::string> &strangers, const std::string &results);
  /// At the former address and at the new one.
  std::vector<TAtBothAddresses> BothAddresses() const;
  bool MayWriteToBoth();
  /// Who has it at another address, as far as his details tell, wherever he came into the list from.
  bool MayWriteToAlike();
  bool CheckRows();
  TRecipientPassResult LookAtRows(bool canStop);
  /// Of a long list behind a window, on another thread: `work` gets copies of what windows show.
  void RunLong(bool canStop, const std::function<void(TProgress *)> &work) const;
  bool JudgeRows(const TRecipientPassResult &result);
  void Mark(const std::vector<TRowId> &rows);
  bool AskToMark(const std::vector<TRowId> &rows, const std::string &question, const char *indexQuestion);
  bool CountPeople();
  bool MayPublishWebCopy();
  bool SaveCampaign();
  /// Tells why the send doesn't begin. Always false.
  bool Refuse(const TSendRefusal &refusal);
  bool Refuse(const std::string &text, SendPlace place) { return Refuse({.Text = text, .Place = place}); }
  bool IsTest() const { return order_.IsTest(); }
  bool IsRouted() const { return session_.Campaign.Preferences.Routing.Use; }
  bool NeedsRules() const { return session_.Campaign.Content.TrackingActive || IsRouted(); }

  TSession &session_;
  TTrackingActions &tracking_;
  TRecipients &recipients_;
  TRoutingSessions &routing_;
  TSendRooms &rooms_;
  TSendDialogs *dialogs_ = nullptr;
  TOnEnd onEnd_;
  TSendOrder order_;
  TRowFaults faults_;
  std::optional<TQualificationRules> rules_;
  std::vector<TAlikePerson> alike_;           // who of the list seems to have another address
  TPresentAddresses former_;                  // of rows at whose own address nobody gets it
  std::optional<TDataList> beforeCleaning_;   // when rows were deleted
  std::set<std::vector<std::string>> agreed_; // what shall leave as it is: whoever tries again isn't asked again
  std::vector<TRowId> toMend_;                // that the person has had marked
  bool showsToMend_ = false;                  // and nobody else
  TDeletedPeople deleted_;                    // until the history names them
  THistoryNode deletedNode_;                  // then
  bool isTextVersionCorrect_ = true;
  std::shared_ptr<void> waiting_; // for servers, until the checks begin
  TJobHandle request_;
};
