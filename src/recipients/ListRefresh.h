// The list of a campaign with what its databases say now. Each row of an answer finds the row that it filled the last time,
// and what the person has added there stays. Rows that nobody names any more go, unless they were there before.
#pragma once
#include "campaign/ReachedPeople.h"
#include "data/DataList.h"
#include "data/ImportedList.h"
#include "recipients/FilledColumns.h"
#include <span>
#include <string>
#include <vector>

/// Who leaves the list because the databases don't name him any more.
struct TUnnamedPeople {
  std::vector<std::string> Addresses = {};
  size_t Before = 0; // people of the databases in the list until now, these among them
  // Addresses of newcomers who may be people that were deleted here: by their names, or since a table tells neither names nor
  // numbers while some of these have gone from it.
  std::vector<std::string> Alike = {}, Nameless = {};
  std::vector<TMovedPerson> Renumbered = {}; // who may be the one that had his number, under the former key
  std::vector<TMovedPerson> Unreached = {};  // the message at the former key was for others who had that address
  int Staying = 0;                           // rows at the end of the list whose people no table names, and who stay
};

/// `renewed` is the text of TRenewedPeople, before and then afterwards; `moved` gets those who have another address now,
/// `gone` those who leave. Columns behind those of the list have the names that it doesn't take from the tables. Throws
/// ETovarelle for a table that is empty now, or that fills no addresses.
TDataList RefreshedList(const TDataList &old, std::span<const TFetchedTable> tables, std::string &renewed,
                        TReachedPeople &reached, std::vector<TMovedPerson> &moved, TUnnamedPeople &gone);

/// In a campaign that has reached nobody yet, who has moved since another one reached him is known by his present address
/// alone: `renewed` is its text.
void ForgetFormerKeys(TDataList &list, std::string &renewed);

/// The same text when the rows from `first` on have come from the table of this number.
std::string RenewedWith(const std::string &renewed, const TDataList &list, int first, const TAutoUpdateListInfos &infos,
                        size_t table);
