#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// A campaign that was sent, as its computer told afterwards.
struct TReportedSend {
  std::string Record; // its id
  int64_t Size = 0;   // of the record
  int People = 0;     // whom it had reached
  int64_t Time = 0;   // seconds since 1970
};

/// What the account service told, under the names of its keys. Without an accepted answer all is empty.
struct TAccountAnswer {
  std::string Failure;                               // but this: why the service gave none, for people
  std::string Server;                                // "https://host:port", where the service was asked
  int AccountType = 0;                               // 0: unknown
  int AccountNumber = -1;                            // for the check of the sender's domain; -1: not told
  std::string ComUrl, ComUrlTracking, ComUrlRouting; // pages that the service wants people to see
  std::string Exp;                                   // "dd/MM/yyyy", the end of the tracking service
  bool CanTrack = false;
  std::string CampaignID;
  std::string HitUrl, UsbUrl, wwwRoot, RealHitUrl, RealUsbUrl, GetUrl, DnlUrl, ListUrl;
  bool ForceNoTrk = false;
  bool CanRout = false;
  std::string RoutID;
  int RoutPerMonth = 0, RoutMonth = 0, RoutYear = 0, RoutAsked = 0, RoutDone = 0, RoutNPAI = 0, RoutCost = 0;
  std::string ValRoutMonth, ValRoutYear, RoutBeginning, RoutEnd;
  int RoutState = 5, RoutPriority = 1;         // 5 and 1: unknown
  std::string RoutHost, RoutPort, RoutServers; // the servers, one a line with CR LF
  std::string LockUrl, UnlockUrl;
  std::optional<bool> IsAtLinks;          // whether the service answers where recipients look for it; none: not tried
  std::string LinksID;                    // names the campaign in links, where that isn't CampaignID
  std::string PersonKey;                  // of these links, see shared/TrackedAddress.h
  int RecordSize = 0, RecordPeople = 0;   // after the campaign's latest send, as its computer told
  int RecordTime = 0;                     // seconds since 1970
  std::vector<TReportedSend> SameMessage; // sent with the present message of the campaign, perhaps this one among them
  std::string Service;                    // names it, whatever life it has
  std::string Life;                       // mark of the service's present life, see online/ServiceMemory.h
};
