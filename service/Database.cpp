#include "service/Database.h"
#include "base/Errors.h"
#include <sqlite3.h>

namespace {
void Check(int result, sqlite3 *database) {
  if (result != SQLITE_OK && result != SQLITE_ROW && result != SQLITE_DONE)
    throw ETovarelle(std::string("Database: ") + sqlite3_errmsg(database));
}
} // namespace

TStatement::TStatement(sqlite3 *database, std::string_view sql) {
  sqlite3_stmt *statement = nullptr;
  Check(sqlite3_prepare_v3(database, sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT, &statement,
                           nullptr),
        database);
  statement_.reset(statement);
}

void TStatement::TFinalize::operator()(sqlite3_stmt *statement) const { sqlite3_finalize(statement); }

void TStatement::Reset() { sqlite3_reset(statement_.get()); }

void TStatement::Bind(int place, std::string_view text) {
  sqlite3_bind_text(statement_.get(), place, text.data() ? text.data() : "", static_cast<int>(text.size()),
                    SQLITE_TRANSIENT);
}

void TStatement::Bind(int place, int64_t number) { sqlite3_bind_int64(statement_.get(), place, number); }

bool TStatement::Next() {
  const int result = sqlite3_step(statement_.get());
  Check(result, sqlite3_db_handle(statement_.get()));
  if (result == SQLITE_DONE) Reset(); // a statement that stays open would hold up checkpoints
  return result == SQLITE_ROW;
}

std::string_view TStatement::Text(int column) const {
  const auto *text = reinterpret_cast<const char *>(sqlite3_column_text(statement_.get(), column));
  return text ? std::string_view(text, static_cast<size_t>(sqlite3_column_bytes(statement_.get(), column)))
              : std::string_view();
}

int64_t TStatement::Number(int column) const { return sqlite3_column_int64(statement_.get(), column); }

TDatabase::TDatabase(const std::string &path) {
  sqlite3 *database = nullptr;
  const int result = sqlite3_open(path.c_str(), &database);
  database_.reset(database);
  Check(result, database);
  sqlite3_busy_timeout(database, 10000);
}

void TDatabase::TClose::operator()(sqlite3 *database) const { sqlite3_close(database); }

void TDatabase::Execute(const char *sql) {
  Check(sqlite3_exec(database_.get(), sql, nullptr, nullptr, nullptr), database_.get());
}

TTransaction::~TTransaction() {
  if (committed_) return;
  try {
    database_.Execute("ROLLBACK");
  } catch (const ETovarelle &) { // some errors have taken it back already
  }
}

void TTransaction::Commit() {
  database_.Execute("COMMIT");
  committed_ = true;
}
