// Databases of former versions are taken over with all they hold.
#include "service/Migrations.h"
#include "base/Errors.h"
#include "service/Store.h"
#include "support/TemporaryFolder.h"
#include <array>
#include <gtest/gtest.h>

namespace {

// Gives -1 when the query has no row, which differs from a count of 0.
int64_t NumberFrom(TDatabase &database, std::string_view query) {
  TStatement statement = database.Prepare(query);
  return statement.Run() ? statement.Number(0) : -1;
}

} // namespace

TEST(Migrations, TakeOverAFileOlderThanTheNumbers) {
  const TTemporaryFolder folder;
  {
    // Only the first step is executed, and without Migrate, so the file carries no version number
    // yet. The block closes it before TStore opens and migrates it.
    TDatabase old(folder / "Service.db");
    old.Execute(Migrations()[0]);
    old.Execute("INSERT INTO campaigns VALUES(7, '1-old', 0);"
                "INSERT INTO hits VALUES(7, 41, 0, -1, 'abcdefghijklmnopqrstuv')");
  }
  TStore store(folder / "");
  EXPECT_TRUE(store.HasCampaign("1-old"));
  const TPreparedResults results = store.PrepareDelivery("1-old");
  EXPECT_EQ(results.Count, 1);
  int64_t position = 0;
  // Time 0 becomes 197001010000, the link stays -1, and the number 41 comes back as #41.
  EXPECT_EQ(store.ReadDelivery(results.Name, position), "197001010000\tabcdefghijklmnopqrstuv\t-1\t#41\r\n");
}

TEST(Migrations, GoOnWhereTheFileIsAndAllOrNothing) {
  const TTemporaryFolder folder;
  TDatabase database(folder / "a.db");
  const std::array steps = {"CREATE TABLE a(x)", "INSERT INTO a VALUES(1)", "INSERT INTO a VALUES(2)"};
  // The second call has just the third step left to do and the third call none, which makes two
  // rows. A step that ran again would add a row or fail at the table.
  Migrate(database, std::span(steps).first(2));
  Migrate(database, steps);
  Migrate(database, steps);
  EXPECT_EQ(NumberFrom(database, "SELECT count(*) FROM a"), 2);

  // The fourth step works and the fifth fails. The row with 3 has to vanish with it, so the count
  // stays 2 and the version 3.
  const std::array broken = {steps[0], steps[1], steps[2], "INSERT INTO a VALUES(3)", "nonsense"};
  EXPECT_THROW(Migrate(database, broken), ETovarelle);
  EXPECT_EQ(NumberFrom(database, "SELECT count(*) FROM a"), 2);
  EXPECT_EQ(NumberFrom(database, "PRAGMA user_version"), 3);
  EXPECT_THROW(Migrate(database, std::span(steps).first(2)), ETovarelle) << "made by a newer version";
}
