/*
 * Runs the database classes against real files in a temporary folder. Nested TTransaction objects
 * show what is kept and what is undone, a replaced SQL function shows how texts reach C++, and a
 * second process shows that the locks hold. Transactions end with their C++ scope, so the inner
 * braces are part of the tests.
 */
#include "shared/Database.h"
#include "base/Errors.h"
#include "support/TemporaryFolder.h"
#include <cstdlib>
#include <gtest/gtest.h>

namespace {

int64_t CountRows(TDatabase &database) {
  TStatement count = database.Prepare("SELECT COUNT(*) FROM T");
  count.Run();
  return count.Number(0);
}

TEST(Database, TakesBackAnInnerTransactionAlone) {
  const TTemporaryFolder folder;
  TDatabase database(folder / "a.db");
  database.Execute("CREATE TABLE T(A)");
  {
    TTransaction outer(database);
    database.Execute("INSERT INTO T VALUES(1)");
    {
      // Ends without Commit, which takes row 2 back but leaves row 1, written under the outer
      // transaction.
      TTransaction dropped(database);
      database.Execute("INSERT INTO T VALUES(2)");
    }
    {
      TTransaction kept(database);
      database.Execute("INSERT INTO T VALUES(3)");
      kept.Commit();
    }
    EXPECT_EQ(CountRows(database), 2);
    outer.Commit();
  }
  EXPECT_FALSE(database.InTransaction());
  {
    TTransaction outer(database);
    TTransaction inner(database);
    database.Execute("DELETE FROM T");
    inner.Commit(); // stands only with the outer one
  }
  EXPECT_EQ(CountRows(database), 2);
}

TEST(Database, TextsAreBytesAndFunctionsGetThem) {
  const TTemporaryFolder folder;
  TDatabase database(folder / "a.db");
  database.SetFunction("like", [](std::string_view pattern, std::string_view text) { return pattern == text; });
  // SQLite hands the right side of LIKE to the function first, as the pattern. With the built-in
  // LIKE, 'H%' would match; the replacement compares bytes, so the second column is 0.
  TStatement test = database.Prepare("SELECT ?1 LIKE ?2, ?1 LIKE 'H%', ?1");
  ASSERT_TRUE(test.Run("H\xE9'l\0ne", "H\xE9'l\0ne"));
  EXPECT_EQ(test.Number(0), 1);
  EXPECT_EQ(test.Number(1), 0);
  EXPECT_EQ(test.Text(2), "H\xE9'l");
  EXPECT_THROW(database.Execute("nonsense"), ETovarelle);
}

/// Another program, say a backup, would else take the log away when it closes the database.
TEST(Database, ASecondConnectionLeavesTheLocksOfTheFirst) {
  const TTemporaryFolder folder;
  TDatabase first(folder / "a.db");
  first.Execute("PRAGMA journal_mode = WAL; CREATE TABLE T(A)");
  TDatabase second(folder / "a.db");
  const std::string add = "python3 -c \"import sqlite3, sys; d = sqlite3.connect(sys.argv[1]); "
                          "d.execute('INSERT INTO T VALUES(1)'); d.commit(); d.close()\" '";
  // Each round adds one row from the other process and one from the second connection, so the
  // first must count 1, 3 and 5.
  for (int rows = 1; rows < 6; rows += 2) {
    ASSERT_EQ(std::system((add + (folder / "a.db") + "'").c_str()), 0);
    EXPECT_EQ(CountRows(first), rows);
    second.Execute("INSERT INTO T VALUES(2)");
  }
}

} // namespace
