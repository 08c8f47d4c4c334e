// How people are found again: a list of criteria, each joined with those before it. "A or B, and C" is (A or B) and C.
//
// Section [CRM] of "Options.Ini" keeps them: OptionFilterCount, and OptionFilter0 ... with six fields between "¤": kind,
// values with "©" between them, join, operator, text, "1" when active. Older files have a tab and a vertical tab instead.
#pragma once
#include "crm/CRM.h"
#include <optional>
#include <string>
#include <vector>

class TCustomDataList;
class TIni;

/// The numbers stand in files. Behind each: what its values are; kinds without a word here compare a text.
enum class FilterKind {
  Group,        // id of a group, or NoGroup; nobody is in one that was deleted
  Campaign,     // id of a campaign that the person was in, or AnyCampaign: in none
  CampaignDate, // "1": never sent; else "0" and the first and last date of sending
  Opening, // OpeningLink, campaign or EveryCampaign, least and most times; 0 and 0: never; nothing for the most: no limit
  Click,   // the same with a link's number, or AnyLink: no hit at all
  Company,
  Greeting, // a code
  LastName,
  FirstName,
  Address, // either of both
  Zip,
  City,
  Country,
  Phone,
  Fax,
  Mobile,
  Email,
  BirthMonth,
  BirthYear
};
constexpr int FilterKindCount = 19;
enum class FilterJoin { None, Or, And };
enum class FilterOperator { None = -1, Contains, Exact, Begins, Ends, Mask };

struct TFilterOption {
  static constexpr int64_t AnyCampaign = 7777, AnyLink = 7777, OpeningLink = 777777, EveryCampaign = -1;

  FilterKind Kind = FilterKind::Group;
  std::vector<std::string> Values;
  FilterJoin Join = FilterJoin::None;
  FilterOperator Operator = FilterOperator::None;
  std::string Text;
  bool Active = true;

  bool ComparesText() const;
  int64_t Number(size_t value) const;                                      // 0 for what is none
  bool HasMost() const { return Values.size() > 3 && !Values[3].empty(); } // of openings and clicks
  std::string ToLine() const;
  static std::optional<TFilterOption> FromLine(std::string_view line);
  bool operator==(const TFilterOption &) const = default;
};

std::vector<TFilterOption> ReadFilters(const TIni &options);
void WriteFilters(TIni &options, const std::vector<TFilterOption> &filters);

class TCrmFilters {
public:
  explicit TCrmFilters(TCRM &crm) : crm_(crm) {}

  std::vector<TFilterOption> Items;
  /// The first one is joined with nothing.
  void AddFilterOptionToList(TFilterOption option);
  void RemoveFilterOptionByIndex(size_t index);
  void ChangeJointureFilterOptionByIndex(size_t index); // "or" becomes "and", and back
  int GetActiveFilterOptionCount() const;

  /// The ids of the contacts that pass the active criteria, ascending.
  bool Find(std::vector<int64_t> &contacts);
  /// Marks these alone among rows whose first column is the id. Without an active criterion the marks stay.
  bool MarkFilteredContactIntoDataView(TCustomDataList &rows);

private:
  TCRM &crm_;
};

/// Marks the rows of these contacts, which are ascending, and unmarks the others.
void MarkContacts(TCustomDataList &rows, const std::vector<int64_t> &contacts);

std::string GetTextOptionJointureByIndex(FilterJoin join);
