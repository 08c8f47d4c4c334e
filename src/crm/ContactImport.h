// People of a list, or of a sent campaign with its links, openings and clicks, come into the contact store. One import is
// one transaction: it fails whole. Stopped, it keeps the rows done, and people of a campaign that came in earlier and
// weren't reached again keep their hits.
//
// A campaign knows what was true when it got its people: what was corrected later stays, also an address, and who was
// deleted later stays away (ContactMemory.h).
#pragma once
#include "crm/FieldMapping.h"
#include "crm/Groups.h"
#include "crm/SamePeople.h"
#include "data/DataList.h"
#include "deliverability/lists/MovedPeople.h"
#include "reports/ProgramClicks.h"
#include "shared/DateReader.h"

class TCampaignDocument;
class TProgress;

struct TImportChoice {
  TFieldMapping Mapping;
  TMembership Groups;               // that the people are put in
  GroupMode Mode = GroupMode::Keep; // for those who are in the store already
};

struct TImportCounts {
  int Added = 0, Updated = 0, Errors = 0;
  int Skipped = 0;                            // without a valid address
  std::vector<std::string> SkippedNames = {}; // by which people find them, as far as a window shows them
  int Others = 0; // at the address of somebody else in the same list: a contact is one person
  std::vector<std::string> OthersNames = {};
  int NewOwners = 0; // of addresses: what was noted about the former ones is gone
  std::vector<std::string> NewOwnersNames = {};
  int Deleted = 0; // here, after the campaign had got them
  int GreetingsNotRead = 0;
  std::string FirstGreetingNotRead = {};
  int DatesNotRead = 0;
  std::string FirstDateNotRead = {};
  TDateReader::Order DateOrder = TDateReader::Order::Language;
  std::string OpenDate = {}; // the first whose day and month only the others tell apart, or the language
  bool Stopped = false;
  TNamedContacts People = {}; // what the rows have become
};

/// ImportRecipientAndTrackingIntoBase without a campaign.
bool ImportList(TCRM &crm, const TDataList &list, const TImportChoice &choice, TProgress &progress,
                TImportCounts &counts);
/// ImportFullCampaignIntoBase. `campaign` may be a copy of the open one. `moved`: who got it at another address than the list
/// has now.
bool ImportFullCampaignIntoBase(TCRM &crm, const TCampaignDocument &campaign, const TImportChoice &choice,
                                TProgress &progress, TImportCounts &counts, const TUnsubscribeJudge &judge = {},
                                const TMovedPeople &moved = {});
/// The same for what people did alone: contacts stay as they are, and nobody is added.
bool ImportHits(TCRM &crm, const TCampaignDocument &campaign, const TUnsubscribeJudge &judge,
                const TMovedPeople &moved);

/// One "@" with something on either side.
bool EmailValide(std::string_view address);
/// A date as people write it, as a stamp; empty for what is none.
std::string VerifyBirthDate(std::string_view text, const TDateReader &dates = TDateReader(TDateReader::Years::Past));
