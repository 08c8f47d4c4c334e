// What a send asks people with windows of its own, and what other rooms do for it.
#pragma once
#include "data/DataList.h"
#include "deliverability/lists/Rowlists.h"
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

class TTestAddresses;
struct TSendNumbers;
struct TSendOrder;

/// Where a person mends what stops a send.
enum class SendPlace {
  None,
  Header,
  Html,
  Source,
  Text,
  Links,
  Objects,
  Attachments,
  TextsForSome,
  Recipients,
  Blocklists,
  Bounces,
  Complaints,
  SendProperties,
  TestOrSend,
  ServiceAddress, // where recipients reach the online service
  PlatformSessions
};

/// Whom the checks have left out, or found reached already.
struct TRowFaults {
  int Filtered = 0, Duplicates = 0, Invalid = 0, Bounces = 0, Abuses = 0;
  int Checked = 0;                               // rows
  std::vector<std::string> FirstDuplicates = {}; // enough of those who go to be named, other people first
  std::vector<std::string> FirstFormer = {};     // the same of former addresses, which count as duplicates
  /// People who get nothing. Who stands in the list twice gets it at his other row.
  int All() const { return Filtered + Invalid + Bounces + Abuses; }
};

/// Pages of the online service before a send, by its numbers.
enum class ServicePage : int {
  Information = 2,
  CantTrack = 3,
  TrackingInformation = 4,
  CantRoute = 7,
  RoutingInformation = 8,
  RoutingSwitchedOff = 11,
  NoAnalytics = 12
};

/// The program answers with its pages and dialogs. As it stands it is the answer of nobody: a send without windows goes
/// on where it may, and gives up where a person has to decide.
class TSendDialogs {
public:
  virtual ~TSendDialogs() = default;
  virtual void ShowPlace(SendPlace place) { (void)place; }
  /// The field of that place, by its id on the page.
  virtual void ShowField(const std::string &field) { (void)field; }
  /// The recipients page with its index on the marks.
  virtual void ShowMarkedRecipients() {}
  /// 1 to 3: the button, of which 1 goes on. Leaving the page is the last one.
  virtual int ShowTrackingForm(ServicePage page, const std::string &address) {
    (void)address;
    const bool isInformation = page == ServicePage::Information || page == ServicePage::TrackingInformation ||
                               page == ServicePage::RoutingInformation;
    return isInformation ? 1 : 3;
  }
  /// Lets a person choose another site for the campaign's web copy. False when it stays as it is.
  virtual bool EditWebCopy() { return false; }
  /// Lets a person enter the key of the online service.
  virtual void EnterServiceKey() {}
  /// The checklist: false when the person gave up, or went to mend something.
  virtual bool CheckFormDoCheck(const TSendNumbers &numbers, bool html, const TRowFaults &faults) {
    return (void)numbers, (void)html, (void)faults, true;
  }
};

class TSendRooms : public TRowlistSource {
public:
  /// Offers another charset for what the campaign's lacks, as saving does. False when the person keeps it.
  virtual bool FitCharset() = 0;
  /// Stores the campaign; the example is stored under a name of its own. False when the person gave up.
  virtual bool SaveCampaign() = 0;
  enum class Others {
    Settled,  // the campaign has what others have done to it
    Decided,  // by a person: another version, or another campaign, may be open now
    Undecided // nothing may be sent
  };
  /// Takes over what others have done to the campaign, and asks about what only a person can decide.
  virtual Others LookAtOthers() { return Others::Settled; }
  /// Whoever has renamed the campaign's folder asks nobody, and nobody may be there to answer: the campaign is open where it
  /// lies among the others now.
  virtual void FollowCampaign() {}
  /// Stores what the send has written into the campaign, and nothing else of it. What people have to know when its folder
  /// wasn't there any more; else empty.
  virtual std::string StoreSending(bool hasReachedPeople) { return (void)hasReachedPeople, ""; }
  /// Reads the files of the blacklists, bounces and complaints again, on any thread.
  virtual std::function<TRowlistsAnswer()> ListReader() { return {}; }
  /// Whose own row in such a list says that they want no newsletter, without those whom the person writes to all the same.
  virtual std::vector<std::string> WhoRefusesIn(const TDataList &list, const TRowlists &lists) {
    return (void)list, (void)lists, std::vector<std::string>();
  }
  /// Renews the blacklists that come from databases, on any thread.
  virtual std::function<void()> RenewalOfLists() { return {}; }
  /// The stored list of a campaign without those whom its databases don't name any more; nothing when they can't be asked.
  /// On any thread.
  virtual std::function<std::optional<TDataList>(const std::string &campaignFolder)> ReaderOfNamed() { return {}; }
  /// The names of the blacklists that the campaign minds.
  virtual std::vector<std::string> ListsInUse() { return {}; }
  /// What a planned send asks at its time, on any thread: people in the database, and who has unsubscribed.
  struct TLatest {
    std::vector<std::string> Failures = {}; // for the history: perhaps nobody is there to be told
    std::string Awaited = {};               // why the latest "no"s aren't known yet; else empty
    bool IsKeyRefused = false;              // they are once somebody has entered the service's key
    struct TTaken {
      std::vector<std::string> Waiting = {}; // who is new and has to wait for a person
      std::string LeftOut = {};              // who gets nothing, in words for people
      std::vector<TDataList> Rows = {};      // what a database says of them that the list couldn't take over
    };
    /// On the interface thread, when there are any. Throws ETovarelle.
    std::function<TTaken()> TakePeople = {};
  };
  virtual std::function<TLatest()> AskForLatest() { return {}; }
  /// Renews recipients that come from a database. False when that failed.
  virtual bool UpdateRecipientsBeforeSend() { return true; }
  /// Whether the copies of a message can be put on the person's site; called while somebody is there to answer. Empty when
  /// they can, else why not.
  virtual std::string TryWebCopy(const TSendOrder &order) { return (void)order, ""; }
  /// Puts those of the order's people there. Empty when they are there, else why not.
  virtual std::string PublishWebCopy(const TSendOrder &order) { return (void)order, ""; }
  /// The site and the folder where they are now, for people.
  virtual std::string PlaceOfWebCopy(const TSendOrder &order) { return (void)order, ""; }
  /// The campaign has a new session at the routing platform.
  virtual void KeepRoutingIds() {}
  /// Takes the results of these addresses out of the campaign's.
  virtual void DeleteDatasOf(const std::vector<std::string> &addresses) { (void)addresses; }
};
