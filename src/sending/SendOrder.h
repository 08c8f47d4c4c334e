// What the checks before a send have agreed to, and all that leaves: the run takes its message, its people and its lists
// from here, so that nothing comes in between that nobody has looked at.
#pragma once
#include "data/DataList.h"
#include "message/MessageSnapshot.h"
#include "sending/RecipientWalk.h"
#include "sending/SameMessage.h"
#include "shared/Dates.h"
#include <cstdint>
#include <memory>
#include <string>

/// What the checks have counted.
struct TSendNumbers {
  bool IsTest = false;
  int TotalDest = 0; // people who get the message now
  int TotalCampaign = 0, Generics = 0, Traps = 0, Uniques = 0, UniqueGenerics = 0;
  int64_t MessageSize = 0;
  std::string QualityReport;
  TDateTime ScheduledSendDate;
};

struct TSendOrder {
  TMessageSnapshot Message;  // the registration puts in what the online service tells
  std::string WebCopyFolder; // where the message's link leads to; empty without a copy
  TDataList People;
  TTestAddresses Tests;
  std::shared_ptr<const TRowlists> Lists;    // whom nobody may write to
  std::shared_ptr<TSameMessage> SameMessage; // none for a test
  TSendNumbers Numbers;
  TDateTime Start; // local: now, or the time that was chosen
  bool IsTest() const { return Numbers.IsTest; }
};
