// The look at every recipient before a send: addresses are mended, who can't or mustn't be written to is found, and so is
// every row that would spoil its message. It works on a copy of the list, so that people may stop it, and what it found
// is put into the campaign's own list afterwards.
#pragma once
#include "campaign/Campaign.h"
#include "engine/hashing/HashFile.h"
#include "recipients/RecipientRules.h"
#include "sending/HeaderChecks.h"
#include "sending/QualificationRules.h"
#include "sending/RecipientWalk.h"
#include "sending/SendDialogs.h"
#include "shared/Ask.h"
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

struct TRecipientPassRequest {
  TDataList List; // a copy
  TMessageSnapshot Message;
  TTestAddresses Tests;
  bool IsTest = false;
  std::shared_ptr<const TRowlists> Lists;
  TPresentAddresses Former = {};            // of rows at whose own address nobody gets it (see BothAddresses.h)
  std::optional<TQualificationRules> Rules; // none when nobody asks for qualities
  std::string ApplicationData;              // for the addresses that this workstation has ever written to
  TReachedPeople Reached = {};              // a copy
  std::string Renewed = {};                 // of the campaign
  bool HasNeverSent = false;                // the campaign, to anybody
  bool DeleteDuplicates = true;
  int LongestValue = 256; // characters of a value in the message; no limit for -1
};

/// With all their values: two people may share an address, and each has notes of his own.
struct TDeletedPeople {
  std::vector<std::string> Blocked, Duplicates;
};

struct TRecipientPassResult {
  TRowFaults Faults;
  struct TAddress {
    TRowId Row;
    std::string Address; // mended
  };
  std::vector<TAddress> Addresses;
  struct TState {
    TRowId Row;
    SentState State;
  };
  std::vector<TState> States; // who bounced or complained counts as sent to; who doesn't stand there any more doesn't
  std::vector<TRowId> ToDelete;
  TPresentAddresses Former; // of some of these
  TDeletedPeople Deleted;   // who they are, without the blank rows

  std::vector<TRowId> HeaderFaults, TooManySeparators, TooLongData;
  std::set<int> TooLongColumns; // of TooLongData
  bool HasTooLongHeader = false, HasBadAddress = false;

  int UniqueCount = 0, UniqueGenerics = 0; // of this workstation

  /// The copies with these corrections and states; the rows are the same.
  TDataList List;
  TReachedPeople Reached;
  bool HasOtherKeys = false; // some rows there
};

/// Throws EAbort when the person stops it: then nothing has changed.
TRecipientPassResult CheckRecipients(const TRecipientPassRequest &request, TProgress &progress);

/// Puts corrections and states into the campaign's list, which nobody has changed since it was copied; with `clean` also
/// deletes whom the pass has found.
void ApplyRecipientPass(TCampaign &campaign, const TRecipientPassResult &result, bool clean);
