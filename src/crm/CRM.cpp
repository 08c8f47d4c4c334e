#include "crm/CRM.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "campaign/FirstSending.h"
#include "crm/ContactMemory.h"
#include "crm/CrmTexts.h"
#include "shared/Ask.h"
#include "shared/DateReader.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Waiting.h"

namespace {

constexpr int Patience = 2000; // milliseconds that a call waits for another program
// The addresses of a million contacts, to which an import adds others in any order, stay in memory. Kilobytes.
constexpr int MostCached = 200'000;

struct TTable {
  const char *name, *columns;
};
constexpr TTable ActivityTable = {
    "ACTIVITE", "(IDCo INTEGER not null, IDCa INTEGER not null, Date VARCHAR(15) not null, IDLi INTEGER not null)"};
constexpr TTable Tables[] = {
    {"CONTACT",
     "(IDCo INTEGER not null, Email VARCHAR(255) not null, Nom VARCHAR(255), Prenom VARCHAR(255), Civilite "
     "VARCHAR(10), "
     "DateNaissance VARCHAR(15), Adresse VARCHAR(255), Adresse2 VARCHAR(255), CP VARCHAR(10), Ville VARCHAR(255), "
     "Pays VARCHAR(255), Telephone VARCHAR(20), Fax VARCHAR(20), Mobile VARCHAR(20), Societe VARCHAR(255), "
     "IDGr INTEGER not null, Commentaire VARCHAR(255), PRIMARY KEY(Email))"},
    {"CAMPAGNE",
     "(IDCa INTEGER not null, CampagneID VARCHAR(15) not null, Nom VARCHAR(255), Date VARCHAR(15), IDLiUSB INTEGER, "
     "DateEnvoi VARCHAR(15), USBType INTEGER, PRIMARY KEY(IDCa))"},
    ActivityTable,
    {"GROUPE", "(IDGr INTEGER not null, ParentID INTEGER not null, Nom VARCHAR(255), PRIMARY KEY(IDGr))"},
    {"CAMPAGNEASS", "(IDCo INTEGER not null, IDCa INTEGER not null, PRIMARY KEY(IDCo, IDCa))"},
    {"LIEN", "(IDCa INTEGER not null, IDLi INTEGER not null, Nom VARCHAR(255), PRIMARY KEY(IDCa, IDLi))"},
    {"CONGROU", "(IDCo INTEGER not null, IDGr INTEGER not null, PRIMARY KEY(IDCo, IDGr))"},
    {"SAVOIR", "(IDCo INTEGER not null, Champ INTEGER not null, Depuis INTEGER not null, PRIMARY KEY(IDCo, Champ)) "
               "WITHOUT ROWID"},
    {"ANCIENNE", "(Cle VARCHAR(22) not null, IDCo INTEGER not null, Depuis INTEGER not null, Fin INTEGER not null)"},
    {"FUSEAU", "(IDCa INTEGER not null, Zone VARCHAR(5) not null, PRIMARY KEY(IDCa))"},
    {"RELEVE", "(IDCa INTEGER not null, Taille INTEGER not null, Doutes VARCHAR(50) not null, PRIMARY KEY(IDCa))"},
    {"NUMERO", "(Nom VARCHAR(20) not null, Dernier INTEGER not null, PRIMARY KEY(Nom))"},
};

/// Whoever deletes a row, its number is remembered.
std::string KeepNumbersOf(const std::string &table, const std::string &column) {
  return "INSERT OR IGNORE INTO NUMERO VALUES('" + table + "', -1); CREATE TRIGGER IF NOT EXISTS KEEP_" + column +
         " AFTER DELETE ON " + table + " BEGIN UPDATE NUMERO SET Dernier = OLD." + column + " WHERE Nom = '" + table +
         "' AND Dernier < OLD." + column + "; END;";
}

} // namespace

bool TCRM::OpenDatabase(const std::string &path) {
  CloseDatabase();
  const bool isOpen = Succeeds([&] {
    if (path.empty()) throw ETovarelle(Loc("qsCRMOpenBaseError"));
    auto database = std::make_unique<TDatabase>(path, Patience);
    database->Execute("PRAGMA SYNCHRONOUS=NORMAL; PRAGMA temp_store = MEMORY; PRAGMA cache_size = -" +
                      std::to_string(MostCached) + ";");
    database->SetFunction("like", TCrmLike());
    database->SetFunction(
        "issentwithin", [](std::string_view sent, std::string_view days) { // with its zone; two stamps
          const auto cut = [](std::string_view text) { return std::min(text.size(), TCRM::NeverSent.size()); };
          const std::string here = StampHere(sent.substr(0, cut(sent)), sent.substr(cut(sent)));
          return here >= days.substr(0, cut(days)) && here <= days.substr(cut(days));
        });
    database_ = std::move(database);
    UseClockOf(FolderOf(path));
    CreateMissingTables();
  });
  if (isOpen && (!IndexPresentsOnACTIVITE() || ShowWait(ask_, [this] { return DeleteIndexOnACTIVITE(); }))) return true;
  CloseDatabase();
  return false;
}

bool TCRM::KeepHistory(TContactHistory &history) {
  const bool isWatched = Succeeds([&] { history.Watch(Database()); });
  history_ = isWatched ? &history : nullptr;
  return isWatched;
}

void TCRM::TellError(const std::string &key) const { ask_.Tell(Loc(key) + "\n" + lastError_, Picture::Error); }

TDatabase &TCRM::Database() {
  if (!database_) throw ETovarelle(Loc("qsCRMOpenBaseError"));
  return *database_;
}

/// A file that has everything is only read, so that it opens while another program writes.
void TCRM::CreateMissingTables() {
  TStatement find = Database().Prepare("SELECT 1 FROM sqlite_master WHERE name = ? COLLATE NOCASE");
  std::string missing;
  for (const auto &[name, columns] : Tables)
    if (!find.Run(name)) missing += std::string("CREATE TABLE ") + name + columns + ";";
  if (!find.Run("IDX_CONTACT_IDCO")) missing += "CREATE INDEX IF NOT EXISTS IDX_CONTACT_IDCO ON CONTACT(IDCo);";
  for (const auto &[table, column] : {std::pair("CONTACT", "IDCo"), {"GROUPE", "IDGr"}, {"CAMPAGNE", "IDCa"}})
    if (!find.Run(std::string("KEEP_") + column)) missing += KeepNumbersOf(table, column);
  find.Reset();
  if (missing.empty()) return;
  TTransaction transaction(Database());
  Database().Execute(missing);
  transaction.Commit();
}

bool TCRM::IndexPresentsOnACTIVITE() {
  bool isThere = false;
  Succeeds([&] {
    isThere = Database()
                  .Prepare("SELECT 1 FROM sqlite_master WHERE type = 'index' AND tbl_name = 'ACTIVITE' COLLATE NOCASE")
                  .Run();
  });
  return isThere;
}

/// An index that a key of the table brings can't be dropped, so the table is made anew.
bool TCRM::DeleteIndexOnACTIVITE() {
  return Change([&] {
    Database().Execute(std::string("DROP TABLE IF EXISTS TABLE_TMP; CREATE TABLE TABLE_TMP") + ActivityTable.columns +
                       "; INSERT INTO TABLE_TMP SELECT IDCo, IDCa, Date, IDLi FROM ACTIVITE; DROP TABLE ACTIVITE; "
                       "ALTER TABLE TABLE_TMP RENAME TO ACTIVITE;");
  });
}

int64_t TCRM::GetContactCountInBase() {
  int64_t count = -1;
  Succeeds([&] {
    TStatement counted = Database().Prepare("SELECT COUNT(IDCo) FROM CONTACT");
    count = counted.Run() ? counted.Number(0) : 0;
  });
  return count;
}

bool TCRM::Work(int64_t contacts, const std::function<bool()> &work) {
  return contacts <= Few ? work() : ShowWait(ask_, work);
}

bool TCRM::HasHitsByContact() {
  return Database().Prepare("SELECT 1 FROM sqlite_temp_master WHERE name = 'HitsByContact'").Run();
}

int64_t TCRM::GetNextIncrementalNumber(const std::string &table, const std::string &column) {
  TStatement next = Database().Prepare("SELECT MAX(COALESCE((SELECT MAX(" + column + ") FROM " + table +
                                       "), -1), COALESCE((SELECT Dernier FROM NUMERO WHERE Nom = ?), -1)) + 1");
  next.Run(table);
  return next.Number(0);
}

void TCRM::Choose(std::span<const int64_t> ids) {
  Database().Execute("CREATE TEMP TABLE IF NOT EXISTS Chosen(Id INTEGER PRIMARY KEY); DELETE FROM temp.Chosen;");
  TStatement add = Database().Prepare("INSERT OR IGNORE INTO temp.Chosen VALUES(?)");
  for (const int64_t id : ids) add.Run(id);
}

std::string StampHere(std::string_view stamp, std::string_view zone) {
  return zone.empty() || stamp == TCRM::NeverSent ? std::string(stamp)
                                                  : FormatDateTime("yyyymmddhhnn", FirstSending(stamp, zone));
}

std::string GetDateCRMFormated(std::string_view stamp, bool withTime) {
  if (stamp.size() != 12) return "";
  const TDateTime date = ReadStamp(stamp);
  return withTime ? InterfaceDateTime(date) : date ? InterfaceDate(date) : "";
}

std::string FullYear(const std::string &year) {
  const TDateTime first = TDateReader(TDateReader::Years::Past).Read("1/1/" + year);
  return year.size() == 2 && first ? std::to_string(first.Fields().year) : year;
}
