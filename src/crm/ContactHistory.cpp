#include "crm/ContactHistory.h"
#include "base/Errors.h"
#include "crm/CRM.h"
#include "shared/Loc.h"
#include <algorithm>
#include <iterator>

namespace {

using TColumns = std::vector<std::string>;

struct TTable {
  const char *Name;
  TColumns Key;              // a row without numbers is found by its place
  const char *IsUnused = ""; // what others have begun to use isn't taken away
};
const TTable Tables[] = {{"CONTACT",
                          {"IDCo"},
                          " AND NOT EXISTS(SELECT 1 FROM CAMPAGNEASS WHERE IDCo = CONTACT.IDCo)"
                          " AND NOT EXISTS(SELECT 1 FROM CONGROU WHERE IDCo = CONTACT.IDCo)"},
                         {"GROUPE",
                          {"IDGr"},
                          " AND NOT EXISTS(SELECT 1 FROM CONTACT WHERE IDGr = GROUPE.IDGr)"
                          " AND NOT EXISTS(SELECT 1 FROM CONGROU WHERE IDGr = GROUPE.IDGr)"},
                         {"CONGROU", {"IDCo", "IDGr"}},
                         {"CAMPAGNE", {"IDCa"}},
                         {"CAMPAGNEASS", {"IDCo", "IDCa"}},
                         {"LIEN", {"IDCa", "IDLi"}},
                         {"SAVOIR", {"IDCo", "Champ"}},
                         {"ANCIENNE", {"rowid"}},
                         {"FUSEAU", {"IDCa"}},
                         {"ACTIVITE", {"rowid"}}};

/// What the store remembers beside: nobody sees it.
bool IsMemory(std::string_view table) { return table == "SAVOIR" || table == "ANCIENNE" || table == "FUSEAU"; }

/// "(NEW.IDCo, NEW.IDGr)" without its brackets.
std::string List(const TColumns &columns, const std::string &row = "") {
  std::string list;
  for (const std::string &column : columns) list += (list.empty() ? "" : ", ") + row + column;
  return list;
}
std::string Places(const TColumns &columns) { return List(TColumns(columns.size(), "%Q")); }

/// The triggers of a table. Each notes the statement that takes a change back, a format with its values.
class TTriggers {
public:
  TTriggers(TDatabase &database, const TTable &table) : database_(database), table_(table), name_(table.Name) {
    TStatement find = database.Prepare("SELECT name FROM pragma_table_info(?)");
    for (bool more = find.Run(name_); more; more = find.Next()) columns_.emplace_back(find.Text(0));
  }
  void Create() const {
    const std::string all = List(columns_), places = Places(columns_), key = List(table_.Key, "NEW."),
                      found = " WHERE (" + List(table_.Key) + ") = (" + Places(table_.Key) + ")";
    Create("INSERT", "NEW", "DELETE FROM " + name_ + found + " AND (" + all + ") IS (" + places + ")" + table_.IsUnused,
           key + ", " + List(columns_, "NEW."));
    for (const std::string &column : columns_)
      Create("UPDATE OF " + column, "NEW",
             "UPDATE OR IGNORE " + name_ + " SET " + column + " = %Q" + found + " AND " + column + " IS %Q",
             "OLD." + column + ", " + key + ", NEW." + column, "OLD." + column + " IS NOT NEW." + column + " AND ");
    if (table_.Key.front() != "rowid")
      return Create("DELETE", "OLD", "INSERT OR IGNORE INTO " + name_ + "(" + all + ") VALUES(" + places + ")",
                    List(columns_, "OLD."));
    // To its place, unless another row has taken that.
    const std::string place = "(SELECT %d EXCEPT SELECT rowid FROM " + name_ + " WHERE rowid = %d)";
    Create("DELETE", "OLD", "INSERT INTO " + name_ + "(rowid, " + all + ") VALUES(" + place + ", " + places + ")",
           "OLD.rowid, OLD.rowid, " + List(columns_, "OLD."));
  }

private:
  void Create(const std::string &change, const std::string &row, const std::string &statement,
              const std::string &values, const std::string &condition = "") const {
    const bool hasContact = std::ranges::find(columns_, "IDCo") != columns_.end();
    database_.Execute("CREATE TEMP TRIGGER \"" + name_ + " " + change + "\" AFTER " + change + " ON main." + name_ +
                      " WHEN " + condition + "(SELECT MAX(rowid) FROM Noted) IS NOT " +
                      std::to_string(TContactHistory::MostChanges) + " BEGIN INSERT INTO Noted VALUES('" + name_ +
                      "', " + (hasContact ? row + ".IDCo" : "-1") + ", printf('" + statement + "', " + values +
                      ")); END");
  }
  TDatabase &database_;
  const TTable &table_;
  const std::string name_;
  TColumns columns_;
};

TColumns TriggersOf(TDatabase &database) {
  TColumns names;
  TStatement find = database.Prepare("SELECT name FROM sqlite_temp_master WHERE type = 'trigger'");
  for (bool more = find.Run(); more; more = find.Next()) names.emplace_back(find.Text(0));
  return names;
}

void CreateTriggers(TDatabase &database) {
  for (const TTable &table : Tables) TTriggers(database, table).Create();
}

} // namespace

void TContactHistory::Watch(TDatabase &database) {
  TStatement file = database.Prepare("SELECT file FROM pragma_database_list WHERE name = 'main'");
  file.Run();
  if (std::exchange(path_, file.Text(0)) != file.Text(0)) {
    undo_.clear();
    redo_.clear();
  }
  // What a statement replaces is noted, too.
  database.Execute("PRAGMA recursive_triggers = ON; CREATE TEMP TABLE Noted(Name, IDCo, Statement)");
  CreateTriggers(database);
}

/// When the change fails, they are back.
void TContactHistory::EndWith(TDatabase &database) {
  for (const std::string &name : TriggersOf(database)) database.Execute("DROP TRIGGER temp.\"" + name + "\"");
}

TContactHistory::TStep TContactHistory::ReadStep(TDatabase &database) {
  TStep step;
  TStatement noted = database.Prepare("SELECT Name, IDCo, Statement FROM temp.Noted ORDER BY rowid DESC");
  for (bool more = noted.Run(); more; more = noted.Next()) {
    step.Statements.emplace_back(noted.Text(2));
    if (IsMemory(noted.Text(0))) continue;
    step.Touched.Tables.emplace(noted.Text(0));
    if (noted.Number(1) >= 0) step.Touched.Contacts.insert(noted.Number(1));
  }
  return step;
}

void TContactHistory::Keep(TDatabase &database) {
  TStep step = ReadStep(database);
  database.Execute("DELETE FROM temp.Noted");
  const bool isWatched = !TriggersOf(database).empty();
  if (!isWatched) CreateTriggers(database);
  if (step.Statements.empty() && isWatched) return;
  if (returning_) return returning_->push_back(std::move(step));
  redo_.clear();
  if (!isWatched || step.Statements.size() >= MostChanges) {
    undo_.clear();
    hasJustEnded_ = true;
  } else if (!step.Touched.Tables.empty()) undo_.push_back(std::move(step));
  else if (!undo_.empty()) { // nobody saw it: it goes with the step before
    std::ranges::move(undo_.back().Statements, std::back_inserter(step.Statements));
    undo_.back().Statements = std::move(step.Statements);
  }
  DropOldest();
}

void TContactHistory::DropOldest() {
  size_t changes = 0, kept = 0;
  for (auto step = undo_.rbegin(); step != undo_.rend(); ++step, ++kept)
    if ((changes += step->Statements.size()) > MostChanges) break;
  undo_.erase(undo_.begin(), undo_.end() - static_cast<ptrdiff_t>(kept));
}

std::optional<TContactHistory::TTouched> TContactHistory::Move(TCRM &crm, TSteps &from, TSteps &to) {
  if (from.empty()) return {};
  const TStep &step = from.back();
  bool isOthers = false;
  const bool hasHits = step.Touched.Tables.contains("ACTIVITE");
  const auto readResultsAgain = [&] { // more of them may have come meanwhile
    if (hasHits)
      crm.Database().Execute("DELETE FROM RELEVE WHERE IDCa IN (SELECT IDCa FROM CAMPAGNEASS WHERE IDCo IN (SELECT Id "
                             "FROM temp.Chosen))");
  };
  const auto takeBack = [&] {
    crm.Choose(std::vector(step.Touched.Contacts.begin(), step.Touched.Contacts.end()));
    readResultsAgain(); // of people who go now
    TStatement changed = crm.Database().Prepare("SELECT changes()");
    for (const std::string &statement : step.Statements) {
      crm.Database().Execute(statement);
      changed.Run();
      isOthers = changed.Number(0) != 1;
      changed.Reset();
      if (isOthers) throw ETovarelle(Loc("qsCRMChangedSince"));
    }
    if (hasHits) crm.DropHitsByContact();
    readResultsAgain(); // and of those who come back
  };
  returning_ = &to;
  const bool isDone = crm.Work(std::ssize(step.Statements), [&] { return crm.Change(takeBack); });
  returning_ = nullptr;
  std::optional<TTouched> touched;
  if (isDone) touched = step.Touched;
  if (isDone || isOthers) from.pop_back();
  return touched;
}
