// Collects the people who couldn't be reached into the list of bounces: from mailboxes, from folders of message files,
// and from the routing platform, which knows them by campaign. Mails also tell who has complained, or wants no more.
//
// Whatever happens on the way, no bounce is lost: the list is saved before a mail that told of it is deleted, and the
// rows that a collection replaces go in the same moment in which the new ones come, at the end of a good run.
//
// Anybody can write that somebody couldn't be reached, and in anybody's name that he wants nothing more. So a mail that quotes
// or answers nothing of what went to whom it is about blocks nobody without a question.
#pragma once
#include "deliverability/MailStore.h"
#include "deliverability/OutlookSession.h"
#include "deliverability/lists/CollectedRows.h"
#include "jobs/Jobs.h"
#include "online/SilentServers.h"
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

struct TBouncesResults {
  int Examined = 0, Found = 0;               // messages; bounces that are new
  std::set<std::string> Unsubscribed = {};   // who asked by mail; people see who it is
  std::set<std::string> UnsubscribedIn = {}; // the names of the blacklists that hold them now
  int Doubtful = 0;                          // new mails of recipients that may ask for it
  int Complaints = 0;                        // new ones that mails told of
  int Unproven = 0; // bounces that quote nothing of this person's, and wait for a collection that can ask
  int Unread = 0;   // older mails for which a start of the program had no time
  std::vector<std::string> Missing = {},
                           Undelivered = {}; // of Routing.OnlyMissing: who is among the bounces, and the others
  std::string Error = {};                    // empty when all went well
};

struct TBounceMailbox {
  TPopSetup Setup;
  bool DeleteIfNPAI = false;
};

struct TBouncesRequest {
  std::string BlacklistsFolder;
  std::string ApplicationData = {}; // knows to whom this workstation has written
  std::string CampaignsFolder = {}; // tells which blacklists belong to whom a mail was written to
  bool Keep = true;                 // else the rows of the same kind are replaced

  // One of these is filled
  std::vector<TBounceMailbox> Accounts = {}; // one after the other, up to the first that fails
  std::string MessageFolder = {};
  bool DeleteFiles = false; // of MessageFolder, those that were bounces or automatic answers
  struct {
    TOpenOutlook Open = {};
    std::vector<std::string> Folders = {}; // their entry identifiers
  } Outlook = {};
  struct {
    std::vector<std::string> Servers = {}; // "host:port"
    std::string CampaignId = {}, Ids = {}; // the campaign and its routing ids, separated by ";"
    std::string CampaignFolder = {};
    /// A session isn't over for the campaign: the others may have its message another time, and become no bounces.
    bool OnlyMissing = false;
  } Routing = {};

  TIsRecipient IsRecipient = {}; // asked on workers
  int TimeOut = 15000;           // of the routing servers, in milliseconds
  TCredentials Proxy = {};
  std::string Secret = {}; // of the online service
  /// For those whom many collections may hold up: asks nothing, and reads of a mailbox only what is new.
  std::shared_ptr<TSilentServers> Silent = {};
  int MostNew = 500; // then: seconds, even from far away. The newest come first
};

[[nodiscard]] TJobHandle DownloadBounces(TJobs &jobs, TBouncesRequest request,
                                         TJobCallbacks<TBouncesResults> callbacks);
/// The same for who waits for it, on any thread: of accounts, and with Silent.
TBouncesResults ReadNewMails(const TBouncesRequest &request, TProgress &progress);
