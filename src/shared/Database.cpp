#include "shared/Database.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/SharedRights.h"
#include <cerrno>
#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

namespace {
void Check(int result, sqlite3 *database) {
  if (result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE) return;
  const char *const path = sqlite3_db_filename(database, "main");
  const int cause = (result & 0xFF) == SQLITE_FULL ? ENOSPC : sqlite3_system_errno(database);
  if ((result & 0xFF) == SQLITE_FULL || ((result & 0xFF) == SQLITE_IOERR && cause != 0))
    throw EFileError(path ? path : "", cause);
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

TDatabase::TDatabase(const std::string &path, int patienceInMilliseconds) {
  // Made here, so that it gets the rights of its folder; the files that come beside it get its own. One that exists is
  // never opened here: closing it would take the locks from all that this process has open of it, and the next program
  // that closes the database would delete the log into which this one still writes.
  if (path.starts_with('/') && !FileExists(path))
    if (const int handle = OpenOrMake(path, O_RDWR); handle >= 0) close(handle);
  sqlite3 *database = nullptr;
  const int result = sqlite3_open(path.c_str(), &database);
  database_.reset(database);
  Check(result, database);
  sqlite3_busy_timeout(database, patienceInMilliseconds);
}

// Statements may outlive their database by a moment.
void TDatabase::TClose::operator()(sqlite3 *database) const { sqlite3_close_v2(database); }

void TDatabase::Execute(const char *sql) {
  Check(sqlite3_exec(database_.get(), sql, nullptr, nullptr, nullptr), database_.get());
}

bool TDatabase::InTransaction() const { return !sqlite3_get_autocommit(database_.get()); }

void TDatabase::SetFunction(const char *name, TTest test) {
  const auto call = [](sqlite3_context *context, int, sqlite3_value **values) {
    const auto text = [&](int index) {
      const auto *bytes = reinterpret_cast<const char *>(sqlite3_value_text(values[index]));
      return std::string_view(bytes ? bytes : "", static_cast<size_t>(sqlite3_value_bytes(values[index])));
    };
    const std::string_view first = text(0), second = text(1);
    sqlite3_result_int(context, (*static_cast<TTest *>(sqlite3_user_data(context)))(first, second));
  };
  const auto forget = [](void *kept) { delete static_cast<TTest *>(kept); };
  Check(sqlite3_create_function_v2(database_.get(), name, 2, SQLITE_UTF8 | SQLITE_DETERMINISTIC,
                                   new TTest(std::move(test)), call, nullptr, nullptr, forget),
        database_.get());
}

TTransaction::TTransaction(TDatabase &database) : database_(database), isInner_(database.InTransaction()) {
  database_.Execute(isInner_ ? "SAVEPOINT Inner" : "BEGIN IMMEDIATE");
}

TTransaction::~TTransaction() {
  if (committed_) return;
  try {
    database_.Execute(isInner_ ? "ROLLBACK TO Inner; RELEASE Inner" : "ROLLBACK");
  } catch (const ETovarelle &) { // some errors have taken it back already
  }
}

void TTransaction::Commit() {
  database_.Execute(isInner_ ? "RELEASE Inner" : "COMMIT");
  committed_ = true;
}
