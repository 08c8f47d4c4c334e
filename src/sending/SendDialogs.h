// What a send asks people with windows of its own, and what other rooms do for it. The program answers with its dialogs
// and pages, a test with a script. Until a room exists, its calls answer "not there".
#pragma once
#include <string>
#include <vector>

/// Where a person mends what stops a send.
enum class SendPlace { None, Header, Html, Text, Links, Recipients, SendProperties, TestOrSend };

struct TRowFaults {
  int Filtered = 0, Duplicates = 0, Invalid = 0, Bounces = 0, Abuses = 0;
  int Checked = 0; // rows
  int All() const { return Filtered + Duplicates + Invalid + Bounces + Abuses; }
};

/// Pages of the online service before a send, by its numbers.
enum class ServicePage : int {
  Information = 2,
  CantTrack = 3,
  TrackingInformation = 4,
  CantRoute = 7,
  RoutingInformation = 8,
  NoAnalytics = 12
};

class TSendDialogs {
public:
  virtual ~TSendDialogs() = default;
  virtual void ShowPlace(SendPlace place) = 0;
  /// The recipients page with its index on the marks.
  virtual void ShowMarkedRecipients() = 0;
  /// 1 to 3: the button. Leaving the page is the last one.
  virtual int ShowTrackingForm(ServicePage page, const std::string &address) = 0;
  /// The checklist: false when the person gave up, or went to mend something.
  virtual bool CheckFormDoCheck(bool html, const TRowFaults &faults) = 0;

  /// Stores the campaign; the example is stored under a name of its own. False when the person gave up.
  virtual bool SaveCampaign() = 0;

  /// Renews recipients that come from a database. False when that failed.
  virtual bool UpdateRecipientsBeforeSend() { return true; }
  /// Takes the results of these addresses out of the campaign's.
  virtual void DeleteResultsOf(const std::vector<std::string> &addresses) { (void)addresses; }
};
