// The contact store against the shell of SQLite, on the same machine in the same run: taking in a campaign of 100,000
// people with 500,000 hits against importing the same rows, and showing a million contacts against printing them.
//
// usage: crm_benchmark [PEOPLE] [CONTACTS]
#include "crm/ContactTable.h"
#include "crm/SentCampaign.h"
#include "support/Seconds.h"
#include <cstdio>
#include <random>

namespace {

void Run(const std::string &command) {
  if (std::system(command.c_str()) != 0) std::fprintf(stderr, "failed: %s\n", command.c_str());
}

void Tell(const char *what, double ours, double shell) {
  // A ratio above 1 means that the store took longer than the shell.
  std::printf("%-8s %6.2f s, the shell %6.2f s: %.2f times\n", what, ours, shell, ours / shell);
}

void CompareImport(const TTemporaryFolder &folder, int people) {
  // The fixed seed gives the same people and hits in each run, so that runs can be compared.
  std::mt19937 random(1);
  std::string rows;
  std::vector<TSentCampaign::THitOf> hits;
  for (int i = 0; i < people; ++i) {
    // The index keeps addresses apart even if a random number comes twice; otherwise the count of
    // added people would fall short.
    const std::string address = "person" + std::to_string(random()) + "." + std::to_string(i) + "@example.org";
    rows += address + "\tMüller " + std::to_string(i) + "\tMme\r\n";
    // Adding 0 to 59 to 1000 gives times from 10:00 to 10:59, so the minutes are valid.
    for (int hit = 0; hit < 5; ++hit) hits.push_back({address, "20260710" + std::to_string(1000 + random() % 60), -1});
  }
  TSentCampaign campaign(folder / "Campaign/", rows, hits);
  const std::string path = folder / "CRM.db", copy = folder / "Copy.db";
  // Opening and closing the store are part of the measured time.
  const double ours = Seconds([&] {
    TStore store(path);
    EXPECT_EQ(campaign.ImportInto(store.Crm).Added, people);
  });
  // Creates the empty tables and closes the database, so that the shell imports into the same
  // schema.
  TStore(copy).Crm.CloseDatabase();
  std::string importAll = "sqlite3 -csv " + copy;
  for (const char *table : {"CONTACT", "CAMPAGNEASS", "ACTIVITE"}) {
    // Exporting isn't timed; the commands for importing are only collected here and run later as
    // one process.
    Run("sqlite3 -csv " + path + " 'SELECT * FROM " + table + "' > " + folder / table);
    importAll += std::string(" '.import ") + folder / table + " " + table + "'";
  }
  Tell("import", ours, Seconds([&] { Run(importAll); }));
}

void CompareLoading(const TTemporaryFolder &folder, int contacts) {
  const std::string path = folder / "Many.db";
  TStore store(path);
  // One transaction for all rows spares a commit for each. It must be committed before the shell,
  // a separate process, can see them.
  TTransaction transaction(store.Crm.Database());
  TStatement add =
      store.Crm.Database().Prepare("INSERT INTO CONTACT VALUES(?1, ?1 || '@example.org', 'Name', 'Anne', 'Mme', "
                                   "'198502280000', '1 High Street', '', "
                                   "'67000', 'Strasbourg', 'France', '0388', '', '06', 'Company', 7777777, '')");
  for (int64_t id = 0; id < contacts; ++id) add.Run(id);
  transaction.Commit();
  const double shell = Seconds([&] { Run("sqlite3 " + path + " 'SELECT * FROM CONTACT' > /dev/null"); });
  TDataList table;
  Tell("loading", Seconds([&] { LoadContactIntoDataView(store.Crm, store.Groups, table); }), shell);
}

} // namespace

int main(int count, char **arguments) {
  const TTemporaryFolder folder;
  // Arguments go by position, so the number of contacts can be given only after that of people.
  CompareImport(folder, count > 1 ? std::atoi(arguments[1]) : 100000);
  CompareLoading(folder, count > 2 ? std::atoi(arguments[2]) : 1000000);
}
