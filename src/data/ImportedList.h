// A list that came in from outside, on its way to the recipients, to a blacklist or to the contacts. Whoever takes it
// sees to the columns that it needs itself.
#pragma once
#include "data/AutoUpdateListInfos.h"
#include "data/DataList.h"
#include <string>
#include <vector>

/// Who has another address now.
struct TMovedPerson {
  std::string Former; // the key alone when nobody knows more
  std::string Address;
};

/// Who may have another address now: somebody else can have his name or number.
struct TNamesake {
  std::string Key;    // by which the campaign knows the former one
  std::string Former; // empty when nobody knows more than the key
  std::string Address;
  bool IsSure = false; // his number or his birthday says so, too
};

struct TImportedList {
  TDataList List;
  /// What people are told about where it came from: a file, or the name of another source (see TImportFileName).
  std::string Source;
  /// How it can be fetched again; who takes the list names its file and completes the mapping.
  TAutoUpdateListInfos Refresh;
  std::vector<TMovedPerson> Moved;      // by the keys of their former addresses
  std::vector<TNamesake> Namesakes;     // none of those
  std::vector<TMovedPerson> Successors; // to the addresses of others
  std::vector<std::string> LeftOut;     // addresses of people who were deleted before, and don't come in
  std::vector<TMovedPerson> Again;      // who gets a message at his new address, too, as the person has said
  std::vector<TMovedPerson> Beside;     // by the keys of the other addresses in their cells
  std::vector<std::string> Several;     // the cells that have these, and the address that is used
  int OtherAddresses = -1;              // the column that has the others then
  int UnevenRows = 0;                   // with more fields than the first line
  std::string FirstUneven;              // its line in the file, and whose it is
  int LineBreaks = 0;                   // within cells, which are blanks now
  int HiddenRows = 0;                   // that a spreadsheet doesn't show, and that were left out
  int StruckRows = 0;                   // that are struck out there, likewise
  bool NeedsAddress = false;            // nobody comes in without one
  bool ComesWithMessage = false;        // so its sent flags say who has this one
  std::string SaidNo;                   // of a campaign: who wants no more of its messages (lists/BlockedElsewhere.h)
  std::string Owners;                   // of a campaign: the companies that write to them, with blanks between
};
