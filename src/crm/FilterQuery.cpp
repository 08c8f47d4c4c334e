#include "crm/FilterQuery.h"
#include "base/Errors.h"
#include "crm/CRM.h"
#include "crm/CrmTexts.h"
#include "shared/Loc.h"
#include <algorithm>

namespace {

const char *ColumnOf(FilterKind kind) {
  switch (kind) {
  case FilterKind::Company: return "Societe";
  case FilterKind::LastName: return "Nom";
  case FilterKind::FirstName: return "Prenom";
  case FilterKind::Address: return "Adresse";
  case FilterKind::Zip: return "CP";
  case FilterKind::City: return "Ville";
  case FilterKind::Country: return "Pays";
  case FilterKind::Phone: return "Telephone";
  case FilterKind::Fax: return "Fax";
  case FilterKind::Mobile: return "Mobile";
  default: return "Email";
  }
}

} // namespace

TFilterQuery::TFilterQuery(const std::vector<TFilterOption> &filters) {
  for (const TFilterOption &filter : filters) {
    if (!filter.Active) continue;
    // In brackets each, since compounds are joined from left to right.
    if (!sql_.empty()) sql_ += filter.Join == FilterJoin::And ? " INTERSECT " : " UNION ";
    sql_ += "SELECT IDCo FROM (" + Of(filter) + ")";
  }
}

std::string TFilterQuery::Bind(TValue value) {
  values_.push_back(std::move(value));
  return "?" + std::to_string(values_.size());
}

std::vector<int64_t> TFilterQuery::Run(TDatabase &database) const {
  std::vector<int64_t> ids;
  if (sql_.empty()) return ids;
  TStatement statement = database.Prepare(sql_);
  for (size_t i = 0; i < values_.size(); ++i)
    std::visit([&](const auto &value) { statement.Bind(static_cast<int>(i) + 1, value); }, values_[i]);
  while (statement.Next()) ids.push_back(statement.Number(0));
  std::ranges::sort(ids);
  ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
  return ids;
}

std::string TFilterQuery::Of(const TFilterOption &filter) {
  const std::string value = filter.Values.empty() ? "" : filter.Values[0];
  const auto contactsWhere = [](const std::string &condition) { return "SELECT IDCo FROM CONTACT WHERE " + condition; };
  switch (filter.Kind) {
  case FilterKind::Group: return OfGroup(filter.Number(0));
  case FilterKind::Campaign: return OfCampaign(filter);
  case FilterKind::CampaignDate: return OfDate(filter);
  case FilterKind::Opening:
  case FilterKind::Click: return OfHits(filter);
  case FilterKind::Greeting: return contactsWhere("COALESCE(Civilite, '') = " + Bind(ToCrm(value)));
  case FilterKind::BirthMonth:
    return contactsWhere("substr(DateNaissance, 5, 2) = " + Bind(value.size() < 2 ? "0" + value : value));
  case FilterKind::BirthYear: return contactsWhere("substr(DateNaissance, 1, 4) = " + Bind(FullYear(value)));
  default: return contactsWhere(OfText(filter));
  }
}

std::string TFilterQuery::OfGroup(int64_t group) {
  if (group < 0) throw ETovarelle(Loc("qsCRMMsgErrorFilterContact"));
  const std::string id = Bind(group);
  if (group == TCRM::NoGroup) return "SELECT IDCo FROM CONTACT WHERE IDGr = " + id;
  const std::string groups = "(WITH RECURSIVE Below(Id) AS (SELECT " + id +
                             " UNION SELECT IDGr FROM GROUPE JOIN Below ON ParentID = Id) SELECT Id FROM Below)";
  return "SELECT IDCo FROM CONTACT WHERE IDGr IN " + groups + " UNION SELECT IDCo FROM CONGROU WHERE IDGr IN " + groups;
}

std::string TFilterQuery::OfCampaign(const TFilterOption &filter) {
  if (filter.Number(0) == TFilterOption::AnyCampaign)
    return "SELECT IDCo FROM CONTACT WHERE IDCo NOT IN (SELECT IDCo FROM CAMPAGNEASS)";
  return "SELECT IDCo FROM CAMPAGNEASS WHERE IDCa = " + Bind(filter.Number(0));
}

std::string TFilterQuery::OfDate(const TFilterOption &filter) {
  const bool neverSent = filter.Number(0) == 1;
  if (!neverSent && filter.Values.size() < 3) throw ETovarelle(Loc("qsCRMMsgErrorFilterContact"));
  const std::string never(TCRM::NeverSent), days = neverSent ? never + never : filter.Values[1] + filter.Values[2];
  return "SELECT IDCo FROM CAMPAGNEASS WHERE IDCa IN (SELECT IDCa FROM CAMPAGNE LEFT JOIN FUSEAU USING(IDCa) WHERE "
         "issentwithin(DateEnvoi || IFNULL(Zone, ''), " +
         Bind(days) + "))";
}

std::string TFilterQuery::OfHits(const TFilterOption &filter) {
  const bool isEvery = filter.Kind == FilterKind::Opening && filter.Number(1) == TFilterOption::EveryCampaign;
  const std::string campaign = isEvery ? "IDCa" : Bind(filter.Number(1)); // equals itself
  if (filter.Number(0) == TFilterOption::AnyLink)
    return "SELECT IDCo FROM CONTACT WHERE IDCo NOT IN (SELECT IDCo FROM ACTIVITE WHERE IDCa = " + campaign + ")";
  const int64_t least = filter.Number(2), most = filter.HasMost() ? filter.Number(3) : INT64_MAX;
  const int64_t link = filter.Number(0) == TFilterOption::OpeningLink ? -1 : filter.Number(0);
  const std::string hits = " FROM ACTIVITE WHERE IDCo <> " + std::to_string(TCRM::Nobody) + " AND IDCa = " + campaign +
                           " AND IDLi = " + Bind(link);
  const std::string never =
      "SELECT IDCo FROM CAMPAGNEASS WHERE IDCa = " + campaign + " AND IDCo NOT IN (SELECT IDCo" + hits + ")";
  if (least == 0 && most == 0) return never;
  const std::string from = Bind(least), to = Bind(most);
  const std::string counted = "SELECT IDCo" + hits + " GROUP BY IDCo HAVING COUNT(*) BETWEEN " + from + " AND " + to;
  return least == 0 ? never + " UNION " + counted : counted;
}

std::string TFilterQuery::OfText(const TFilterOption &filter) {
  std::string pattern = filter.Text;
  const char *compare = " LIKE ";
  switch (filter.Operator) {
  case FilterOperator::Contains: pattern = "%" + pattern + "%"; break;
  case FilterOperator::Begins: pattern += "%"; break;
  case FilterOperator::Ends: pattern = "%" + pattern; break;
  case FilterOperator::Mask: break;
  case FilterOperator::Exact:
    if (filter.Kind == FilterKind::Email && pattern.empty()) pattern = std::string(TCRM::PlaceholderBegin) + "%";
    else compare = " = ";
    break;
  default: throw ETovarelle(Loc("qsCRMMsgErrorFilterContact"));
  }
  const std::string place = Bind(ToCrm(pattern));
  // LIKE goes to a function whose first argument is the pattern.
  const auto test = [&](const std::string &column) { return "COALESCE(" + column + ", '')" + compare + place; };
  const std::string condition = test(ColumnOf(filter.Kind));
  return filter.Kind == FilterKind::Address ? condition + " OR " + test("Adresse2") : condition;
}

bool TCrmFilters::Find(std::vector<int64_t> &contacts) {
  return crm_.Succeeds([&] { contacts = TFilterQuery(Items).Run(crm_.Database()); });
}
