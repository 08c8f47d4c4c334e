/*
 * Runs requests against MySQL, Oracle and SQL Server through ODBC and gives the answers as text.
 * The settings tell the kind of server from the driver's name and build the connection string; the
 * connection logs in as it is constructed, or throws. Read, Rows and Columns send a request
 * through TStatement, which binds, executes, describes the columns and then hands out row by row,
 * field by field. RunForEach writes many rows in batches, each a transaction, and halves a refused
 * one. Cancel works on them through isCancelled_ and running_, the latter guarded by cancelling_.
 */
#include "exchange/sql/SqlConnection.h"
#include "exchange/sheets/CellFormat.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/OwnNetwork.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <chrono>
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

namespace {

constexpr int Utf16 = 1200;

/// UTF-16 with a zero at its end.
std::vector<SQLWCHAR> Wide(std::string_view text) {
  // "ab" becomes 4 bytes, so 3 units, the last of which stays zero. The copy counts on a SQLWCHAR
  // of two bytes.
  const std::string bytes = EncodeText(text, Utf16);
  std::vector<SQLWCHAR> wide(bytes.size() / 2 + 1);
  std::copy(bytes.begin(), bytes.end(), reinterpret_cast<char *>(wide.data()));
  return wide;
}

std::string Narrow(const SQLWCHAR *text, size_t length) {
  std::string result(length, '\0');
  for (size_t i = 0; i < length; ++i) {
    // Plain ASCII is copied unit by unit. The first other character drops that work and decodes
    // the whole text from its start, so nothing is joined from two halves.
    if (text[i] >= 0x80) return DecodeText({reinterpret_cast<const char *>(text), length * 2}, Utf16);
    result[i] = static_cast<char>(text[i]);
  }
  return result;
}

/// What the driver says of the latest failure.
std::string Diagnosis(SQLSMALLINT kind, SQLHANDLE handle, bool *isLost = nullptr) {
  std::string message;
  SQLWCHAR state[6], text[1024];
  SQLINTEGER native = 0;
  SQLSMALLINT length = 0;
  for (SQLSMALLINT i = 1;
       SQL_SUCCEEDED(SQLGetDiagRecW(kind, handle, i, state, &native, text, std::size(text), &length)); ++i) {
    // The driver reports the full length of a message even if it was cut to fit, so the length is
    // limited to what the buffer holds before its zero.
    const std::string line = Narrow(text, std::min<size_t>(static_cast<size_t>(length), std::size(text) - 1));
    if (message.find(line) == std::string::npos) message += (message.empty() ? "" : "\r\n") + line; // FreeTDS repeats
    // ODBC states of class 08, such as 08S01, concern the connection. One such record is enough;
    // later ones don't clear the flag.
    if (isLost) *isLost |= state[0] == '0' && state[1] == '8';                                      // of the connection
  }
  return message.empty() ? Loc("qsSQLNoAnswer") : message;
}

[[noreturn]] void Fail(SQLSMALLINT kind, SQLHANDLE handle) { throw ETovarelle(Diagnosis(kind, handle)); }

[[noreturn]] void FailLogin(SQLHANDLE connection) {
  // Only the state is wanted here. A message that doesn't fit still counts as success with
  // information, so one unit of room will do.
  SQLWCHAR state[6], text[1];
  SQLINTEGER native = 0;
  SQLSMALLINT length = 0;
  for (SQLSMALLINT i = 1;
       SQL_SUCCEEDED(SQLGetDiagRecW(SQL_HANDLE_DBC, connection, i, state, &native, text, std::size(text), &length));
       ++i)
    if (Narrow(state, 5) == "28000") throw ELoginRefused(Diagnosis(SQL_HANDLE_DBC, connection));
  Fail(SQL_HANDLE_DBC, connection);
}

/// It takes and gives texts in UTF-8 much faster than in UTF-16.
bool IsMariaDb(std::string_view driver) { return PosFromNoCase("MariaDB", driver) != std::string_view::npos; }
bool IsFreeTds(std::string_view driver) { return PosFromNoCase("FreeTDS", driver) != std::string_view::npos; }

/// Braces keep ";" in a value. MariaDB's driver wants "}" doubled in them, FreeTDS doesn't know that.
std::string Value(const std::string &driver, const std::string &value) {
  // With a driver other than FreeTDS, "a;b}c" becomes "{a;b}}c};".
  return "{" + (IsFreeTds(driver) ? value : Replace(value, "}", "}}")) + "};";
}

} // namespace

SqlKind TSqlSettings::Kind() const {
  // What is neither MySQL nor Oracle counts as SQL Server.
  return IsMySQLDriver(Driver) ? SqlKind::MySql : IsOracleDriver(Driver) ? SqlKind::Oracle : SqlKind::SqlServer;
}

TDatabasePlace TSqlSettings::Place() const {
  const SqlKind kind = Kind();
  // Gives only what ConnectionString uses: no database for Oracle, no user for a Windows login.
  return {.Server = Server,
          .Database = kind == SqlKind::Oracle ? "" : Database,
          .User = kind == SqlKind::SqlServer && WindowsLogin ? "" : User};
}

/// A port may stand behind its last ":".
static size_t EndOfHost(const std::string &server) {
  // "shop:3307" gives 4, the length of the host. "shop" and "shop:x" give npos, with which
  // substr(0, npos) takes the whole text.
  const size_t colon = server.rfind(':');
  const bool hasPort = colon != std::string::npos && IsInCharSet(server.substr(colon + 1), "0123456789");
  return hasPort ? colon : std::string::npos;
}

std::string TSqlSettings::ConnectionString() const {
  const SqlKind kind = Kind();
  std::string text = "Driver={" + Driver + "};";
  if (kind == SqlKind::Oracle)
    return text + "Dbq=" + Value(Driver, Server) + "Uid=" + Value(Driver, User) + "Pwd=" + Value(Driver, Password);
  const size_t end = EndOfHost(Server);
  const bool hasPort = end != std::string::npos;
  const std::string host = Server.substr(0, end), port = hasPort ? Server.substr(end + 1) : "";
  // The port goes behind a comma for SQL Server's own drivers, as in "Server={shop,1433};", and
  // into a field of its own for the others, as in "Server={shop};Port=1433;".
  if (kind == SqlKind::SqlServer && hasPort && !IsFreeTds(Driver)) text += "Server=" + Value(Driver, host + "," + port);
  else text += "Server=" + Value(Driver, host) + (hasPort ? "Port=" + port + ";" : "");
  text += "Database=" + Value(Driver, Database);
  if (kind == SqlKind::SqlServer && WindowsLogin) return text + "Trusted_Connection=yes;";
  text += "Uid=" + Value(Driver, User) + "Pwd=" + Value(Driver, Password);
  // A silent server counts as gone after a while; large answers come piece by piece.
  if (kind == SqlKind::MySql)
    text += "Charset=utf8mb4;Option=1048579;CONN_TIMEOUT=15;READ_TIMEOUT=60;WRITE_TIMEOUT=60;";
  return text;
}

/// As long as it lives, Cancel ends the statement.
class TSqlConnection::TRunning {
public:
  TRunning(TSqlConnection &connection, SQLHSTMT statement) : connection_(connection) { Set(statement); }
  ~TRunning() { Set(nullptr); }
  TRunning(const TRunning &) = delete;
  TRunning &operator=(const TRunning &) = delete;

private:
  void Set(SQLHSTMT statement) {
    // Cancel holds the same lock while it calls SQLCancel, so once Set(nullptr) has returned
    // nobody uses the handle any more. A statement must therefore be freed only after its TRunning
    // has ended. There is one place per connection: a second TRunning takes it from the first, and
    // its end empties it.
    const std::lock_guard lock(connection_.cancelling_);
    connection_.running_ = statement;
  }
  TSqlConnection &connection_;
};

/// One request and its answer.
class TSqlConnection::TStatement {
public:
  TStatement(TSqlConnection &connection, const std::string &request, const std::vector<std::string> &parameters)
      : connection_(connection) {
    connection.CheckCancelled();
    if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_STMT, connection.connection_, &handle_)))
      Fail(SQL_HANDLE_DBC, connection.connection_);
    running_.emplace(connection, handle_);
    // All parameters are stored before the first is bound. The driver keeps the addresses until it
    // executes, and a growing lengths_ would move what was bound already.
    for (const std::string &parameter : parameters) {
      parameters_.push_back(Wide(parameter));
      lengths_.push_back(SQL_NTS);
    }
    // An empty text has only its zero, so its declared length would be 0, which drivers may
    // refuse; it is raised to 1.
    for (size_t i = 0; i < parameters_.size(); ++i)
      Check(SQLBindParameter(handle_, static_cast<SQLUSMALLINT>(i + 1), SQL_PARAM_INPUT, SQL_C_WCHAR, SQL_WVARCHAR,
                             std::max<SQLULEN>(parameters_[i].size() - 1, 1), 0, parameters_[i].data(), 0,
                             &lengths_[i]));
    std::vector<SQLWCHAR> text = Wide(request);
    const SQLRETURN result = SQLExecDirectW(handle_, text.data(), SQL_NTS);
    // ODBC answers SQL_NO_DATA when an UPDATE or DELETE met no row, which is no failure.
    if (result != SQL_NO_DATA) Check(result);
    Describe();
  }
  ~TStatement() {
    // Cancel must lose sight of the handle before it is freed.
    running_.reset();
    SQLFreeHandle(SQL_HANDLE_STMT, handle_);
  }
  TStatement(const TStatement &) = delete;
  TStatement &operator=(const TStatement &) = delete;

  const std::vector<std::string> &Names() const { return names_; }
  SQLSMALLINT TypeOf(size_t column) const { return columns_[column].SqlType; }
  int DecimalsOf(size_t column) const { return columns_[column].Decimals; }
  bool TakesNull(size_t column) const { return columns_[column].TakesNull; }
  /// False behind the last row.
  bool Next() {
    if (columns_.empty()) return false; // it was a command
    // next_ is the number of the present row within the block, counted from 1, and fetched_ is
    // written by the driver. With 3 rows fetched, next_ runs through 1, 2 and 3, and the fourth
    // call fetches the next block.
    if (next_ < fetched_) return ++next_, true;
    next_ = fetched_ = 0;
    const SQLRETURN result = SQLFetch(handle_);
    if (result == SQL_NO_DATA) return false;
    Check(result);
    next_ = 1;
    // With a block of one row, a successful fetch means one row, whatever the driver has put into
    // fetched_.
    if (rowsOfBlock_ == 1) fetched_ = 1;
    return fetched_ > 0;
  }
  /// Each is asked for once, from left to right, and lives until the next one.
  std::string_view Field(size_t index) {
    TColumn &column = columns_[index];
    const size_t row = next_ - 1;
    if (column.Room.empty()) return LongText(static_cast<SQLUSMALLINT>(index + 1));
    // The length is that of the whole value and may exceed the room, so it is cut below to leave
    // out the closing zero. A negative SQL_NO_TOTAL becomes huge as a size_t and is cut likewise.
    // NULL comes out as an empty text.
    const SQLLEN length = column.Lengths[row];
    if (length == SQL_NULL_DATA) return {};
    char *const value = column.Room.data() + row * column.Width;
    if (column.Type == SQL_C_TYPE_TIMESTAMP)
      return text_ = Date(*reinterpret_cast<const SQL_TIMESTAMP_STRUCT *>(value));
    if (column.Type == SQL_C_CHAR) return Shown(column, {value, std::min<size_t>(length, column.Width - 1)});
    text_ = Narrow(reinterpret_cast<const SQLWCHAR *>(value), std::min<size_t>(length, column.Width - 2) / 2);
    return Shown(column, text_);
  }

private:
  struct TColumn {
    SQLSMALLINT Type = SQL_C_WCHAR, SqlType = SQL_VARCHAR, Decimals = 0;
    // 0 marks a column that isn't bound: its Room stays empty, by which Field knows that it must
    // ask LongText.
    size_t Width = 0; // bytes of a value
    bool TakesNull = true;
    std::vector<char> Room = {};
    std::vector<SQLLEN> Lengths = {};
  };

  void Check(SQLRETURN result) const {
    // Counted before the check, so a refusal is an answer too.
    ++connection_.answers_;
    if (!SQL_SUCCEEDED(result)) Fail(SQL_HANDLE_STMT, handle_);
  }

  void Describe() {
    constexpr size_t blockBytes = 1 << 20, mostRows = 500, longest = 4000;
    SQLSMALLINT count = 0;
    Check(SQLNumResultCols(handle_, &count));
    size_t rowBytes = 0;
    bool hasLong = false;
    for (SQLSMALLINT i = 0; i < count; ++i) {
      SQLWCHAR name[256];
      SQLSMALLINT length = 0, type = 0, decimals = 0, nullable = 0;
      SQLULEN size = 0;
      Check(SQLDescribeColW(handle_, static_cast<SQLUSMALLINT>(i + 1), name, std::size(name), &length, &type, &size,
                            &decimals, &nullable));
      names_.push_back(Narrow(name, std::min<size_t>(static_cast<size_t>(length), std::size(name) - 1)));
      TColumn &column = columns_.emplace_back();
      column.SqlType = type;
      column.Decimals = decimals;
      column.TakesNull = nullable != SQL_NO_NULLS;
      const bool isDate = type == SQL_TYPE_DATE || type == SQL_TYPE_TIMESTAMP || type == SQL_DATETIME;
      if (isDate) column.Type = SQL_C_TYPE_TIMESTAMP, column.Width = sizeof(SQL_TIMESTAMP_STRUCT);
      else if (size == 0 || size > longest) hasLong = true;
      else column.Width = (std::max<size_t>(size, 40) + 2) * 2 * sizeof(SQLWCHAR); // a character may take two
      // The width reckoned above is enough for this as well: it has four bytes for each character,
      // the most that UTF-8 takes.
      if (connection_.speaksUtf8_ && column.Type == SQL_C_WCHAR) column.Type = SQL_C_CHAR;
      rowBytes += column.Width;
    }
    if (count == 0) return;
    // Ten columns of 50 characters take (50 + 2) * 4 = 208 bytes each, 2080 a row; 1 MiB would
    // hold 504 rows, so the limit of 500 applies. A hundred such columns give blocks of 50. With a
    // long column rows come singly, since drivers needn't allow SQLGetData within a larger block.
    rowsOfBlock_ = hasLong ? 1 : std::clamp<size_t>(blockBytes / std::max<size_t>(rowBytes, 1), 1, mostRows);
    SQLSetStmtAttr(handle_, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(rowsOfBlock_), 0);
    // The driver writes to this address at each fetch, so the object must stay where it is;
    // copying is forbidden above.
    SQLSetStmtAttr(handle_, SQL_ATTR_ROWS_FETCHED_PTR, &fetched_, 0);
    for (size_t i = 0; i < columns_.size(); ++i) {
      TColumn &column = columns_[i];
      // Values that are asked for one by one must come behind the bound ones.
      const bool isBehindLong =
          hasLong && std::any_of(columns_.begin(), columns_.begin() + static_cast<std::ptrdiff_t>(i + 1),
                                 [](const TColumn &c) { return c.Width == 0; });
      if (isBehindLong && column.Type != SQL_C_TYPE_TIMESTAMP) column.Width = 0;
      if (column.Width == 0) continue;
      // Bound by column: the value of row r begins at r * Width and its length stands in
      // Lengths[r]. Neither may be resized while rows are fetched, as the driver keeps both
      // addresses.
      column.Room.resize(column.Width * rowsOfBlock_);
      column.Lengths.resize(rowsOfBlock_);
      Check(SQLBindCol(handle_, static_cast<SQLUSMALLINT>(i + 1), column.Type, column.Room.data(),
                       static_cast<SQLLEN>(column.Width), column.Lengths.data()));
    }
  }

  std::string_view LongText(SQLUSMALLINT column) {
    std::vector<SQLWCHAR> text;
    SQLWCHAR room[8192];
    for (SQLLEN length = 0;;) {
      const SQLRETURN result = SQLGetData(handle_, column, SQL_C_WCHAR, room, sizeof room, &length);
      if (result == SQL_NO_DATA) break;
      Check(result);
      if (length == SQL_NULL_DATA) return {};
      const bool isWhole = result == SQL_SUCCESS;
      // Anything but plain success means that more follows, and then the room is full except for
      // its zero. A text of 20000 units comes as 8191, 8191 and 3618.
      const size_t count = isWhole ? static_cast<size_t>(length) / 2 : std::size(room) - 1;
      text.insert(text.end(), room, room + count);
      if (isWhole) break;
    }
    text_ = Narrow(text.data(), text.size());
    return Shown(columns_[column - 1u], text_);
  }

  std::string Date(const SQL_TIMESTAMP_STRUCT &d) const {
    const TDateTime date(d.year, d.month, d.day, d.hour, d.minute, d.second);
    const std::string day = ShortDate(date, connection_.language_);
    // Midnight counts as no time at all, so a timestamp of 00:00:00 reads like a mere date.
    // Seconds appear only when they aren't zero: 14:30:00 gives "14:30".
    if (!d.hour && !d.minute && !d.second) return day;
    return day + FormatDateTime(d.second ? " hh:nn:ss" : " hh:nn", date);
  }

  std::string_view Shown(const TColumn &column, std::span<char> value) const {
    const std::string_view text(value.data(), value.size());
    switch (column.SqlType) {
    case SQL_BIT: // a digit, or from MariaDB's driver the byte itself
      return text.empty() || text[0] == '0' || text[0] == '\0' ? FalseWord : TrueWord;
    case SQL_DECIMAL:
    case SQL_NUMERIC:
    case SQL_REAL:
    case SQL_FLOAT:
    case SQL_DOUBLE:
      // Changes the value where it lies, in the bound room or in text_, which is why the span is
      // writable: 12.5 becomes 12,5 without a copy.
      if (hasDecimalComma_) std::ranges::replace(value, '.', ',');
      return text;
    case SQL_CHAR:
    // For blanks alone find_last_not_of gives npos, and npos + 1 is 0, so the text becomes empty.
    case SQL_WCHAR: return text.substr(0, text.find_last_not_of(' ') + 1); // filled with blanks
    case SQL_BINARY:
    case SQL_VARBINARY:
    case SQL_LONGVARBINARY: return {};
    default: return text;
    }
  }

  TSqlConnection &connection_;
  SQLHSTMT handle_ = nullptr;
  std::optional<TRunning> running_;
  std::vector<std::vector<SQLWCHAR>> parameters_;
  std::vector<SQLLEN> lengths_;
  std::vector<std::string> names_;
  std::vector<TColumn> columns_;
  size_t rowsOfBlock_ = 1, next_ = 0;
  SQLULEN fetched_ = 0;
  std::string text_; // of the present field, where the driver gives it in another form
  const bool hasDecimalComma_ = HasDecimalComma(connection_.language_);
};

TSqlConnection::TSqlConnection(const TSqlSettings &settings)
    : together_(50), kind_(settings.Kind()), speaksUtf8_(IsMariaDb(settings.Driver)), language_(LanguageOfValues()) {
  SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment_);
  // The version must be set before a connection can be allocated from the environment.
  SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment_, &connection_);
  constexpr intptr_t seconds = 15;
  SQLSetConnectAttrW(connection_, SQL_ATTR_LOGIN_TIMEOUT, reinterpret_cast<SQLPOINTER>(seconds), 0);
  // The destructor doesn't run when a constructor throws, so the handles are freed here.
  try {
    LogIn(settings);
  } catch (...) {
    SQLFreeHandle(SQL_HANDLE_DBC, connection_);
    SQLFreeHandle(SQL_HANDLE_ENV, environment_);
    throw;
  }
}

// Gives false instead of throwing. The reason stays with the connection handle until the next call
// on it, so LogIn must read it at once.
bool TSqlConnection::Connect(const TSqlSettings &settings, const char *more) {
  std::vector<SQLWCHAR> text = Wide(settings.ConnectionString() + more);
  return SQL_SUCCEEDED(
      SQLDriverConnectW(connection_, nullptr, text.data(), SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT));
}

/// MariaDB's driver tells the password to a server that asks for it in clear, those for SQL Server to one that offers no
/// encryption. The others never send it so.
void TSqlConnection::LogIn(const TSqlSettings &settings) {
  const bool isMariaDb = IsMariaDb(settings.Driver), isSqlServer = kind_ == SqlKind::SqlServer;
  std::string host = settings.Server.substr(0, EndOfHost(settings.Server));
  if (isSqlServer) host = host.substr(0, host.find('\\')); // the name of an instance
  // Only these logins could give a password away in clear, and only on a way that leaves the own
  // network. A Windows login sends none in the connection string.
  if ((isMariaDb || (isSqlServer && !settings.WindowsLogin)) && !WillBeInOwnNetwork(host)) {
    isChecked_ = !settings.MayBeUnencrypted;
    // When the person has agreed, it still encrypts where it can.
    if (isMariaDb && Connect(settings, isChecked_ ? "SSLVERIFY=1;" : "FORCETLS=1;")) return;
    constexpr SQLINTEGER noEncryption = 2026; // or a certificate that isn't the server's own
    SQLINTEGER error = noEncryption;          // FreeTDS can't be told to check one
    // For SQL Server nothing was tried yet and the error keeps its first value: without the
    // person's consent it ends in EUnencrypted before anything is sent, with it the ordinary login
    // below follows.
    if (isMariaDb) SQLGetDiagFieldW(SQL_HANDLE_DBC, connection_, 1, SQL_DIAG_NATIVE, &error, 0, nullptr);
    // Another failure, such as a refused password, wouldn't be cured by a login without
    // encryption.
    if (error != noEncryption) FailLogin(connection_);
    if (isChecked_) throw EUnencrypted(LocFormat("qsLoginNotEncrypted", settings.Server));
  }
  if (!Connect(settings)) FailLogin(connection_);
}

TSqlConnection::~TSqlConnection() {
  // ODBC refuses to disconnect while a transaction is open, as it may be after ReadOnly.
  SQLEndTran(SQL_HANDLE_DBC, connection_, SQL_ROLLBACK);
  SQLDisconnect(connection_);
  SQLFreeHandle(SQL_HANDLE_DBC, connection_);
  SQLFreeHandle(SQL_HANDLE_ENV, environment_);
}

void TSqlConnection::ReadOnly() {
  if (kind_ == SqlKind::MySql) { // of a single transaction "DROP TABLE" would get out
    try {
      TStatement(*this, "SET SESSION TRANSACTION READ ONLY", {});
    } catch (const ETovarelle &) { // a server of before 2013; a lost connection shows at once
    }
    return;
  }
  // What SQL Server does nevertheless is undone at the end.
  SQLSetConnectAttrW(connection_, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(SQL_AUTOCOMMIT_OFF), 0);
  // It holds for one transaction and must be the first statement in it, so autocommit has to be
  // off before.
  if (kind_ == SqlKind::Oracle) TStatement(*this, "SET TRANSACTION READ ONLY", {});
}

void TSqlConnection::Cancel() {
  // Set even when nothing runs: the next statement then ends in CheckCancelled. On a checked
  // connection this flag is all that Cancel does, so a running request goes on to its answer.
  isCancelled_ = true;
  const std::lock_guard lock(cancelling_);
  // MariaDB's driver would log in once more for it, without encryption.
  if (running_ && !isChecked_) SQLCancel(running_);
}

void TSqlConnection::CheckCancelled() const {
  if (isCancelled_) throw EAbort();
}

void TSqlConnection::Read(const std::string &request, TSheetRows &rows, int limit,
                          const std::vector<std::string> &parameters) {
  // Oracle refuses the sign that others let stand at the end.
  const std::string text = kind_ == SqlKind::Oracle ? TrimRightChars(request, "; \t\r\n") : request;
  // The request runs as typed, and the server still doesn't make a million rows for a look at ten.
  if (limit >= 0 && kind_ == SqlKind::MySql)
    TStatement(*this, "SET SESSION sql_select_limit=" + std::to_string(limit), {});
  // Runs its deleter at the end of the function, also after an exception. It is declared before
  // `statement` and so ends after it, when the answer is closed and the connection is free for
  // another request.
  const std::shared_ptr<void> unlimited(nullptr, [&](void *) {
    if (limit < 0 || kind_ != SqlKind::MySql) return;
    try {
      TStatement(*this, "SET SESSION sql_select_limit=DEFAULT", {});
    } catch (const ETovarelle &) { // the connection is lost, which was told
    }
  });
  TStatement statement(*this, text, parameters);
  rows.SetNames(statement.Names());
  // A negative limit is never reached and reads everything; 0 gives the names of the columns and
  // no row. EndRow can stop it earlier.
  for (int count = 0; count != limit && statement.Next(); ++count) {
    for (size_t i = 0; i < statement.Names().size(); ++i) rows.Cell(static_cast<int>(i), statement.Field(i));
    if (!rows.EndRow(count)) return;
  }
}

std::vector<std::vector<std::string>> TSqlConnection::Rows(const std::string &request,
                                                           const std::vector<std::string> &parameters) {
  std::vector<std::vector<std::string>> rows;
  for (TStatement statement(*this, request, parameters); statement.Next();) {
    std::vector<std::string> &row = rows.emplace_back();
    // Copied at once, since the view that Field returns lasts only until the next field.
    for (size_t i = 0; i < statement.Names().size(); ++i) row.emplace_back(statement.Field(i));
  }
  return rows;
}

std::vector<TSqlConnection::TColumn> TSqlConnection::Columns(const std::string &request) {
  // The request is really executed, though no row is fetched: a command given here takes effect.
  const TStatement statement(*this, request, {});
  std::vector<TColumn> columns;
  for (size_t i = 0; i < statement.Names().size(); ++i) {
    TColumn &column = columns.emplace_back(TColumn{.Name = statement.Names()[i], .TakesNull = statement.TakesNull(i)});
    switch (statement.TypeOf(i)) {
    case SQL_BIT: column.Kind = Value::Bool; break;
    case SQL_TINYINT:
    case SQL_SMALLINT:
    case SQL_INTEGER:
    case SQL_BIGINT:
      column.Kind = Value::Number;
      column.IsWhole = true;
      break;
    case SQL_DECIMAL:
    case SQL_NUMERIC:
      column.Kind = Value::Number;
      // DECIMAL(10,0) holds whole numbers, DECIMAL(10,2) doesn't.
      column.IsWhole = statement.DecimalsOf(i) == 0;
      break;
    case SQL_REAL:
    case SQL_FLOAT:
    case SQL_DOUBLE: column.Kind = Value::Number; break;
    case SQL_DATETIME:
    case SQL_TYPE_DATE:
    case SQL_TYPE_TIMESTAMP: column.Kind = Value::Date; break;
    default: break;
    }
  }
  return columns;
}

/// All of them or none. The values of a column stand one behind the other, each in a place as long as the longest.
std::string TSqlConnection::RunTogether(const std::string &command, std::span<const TValues> rows) {
  // Needs at least one row, and all rows as long as the first. Returns an empty text when the rows
  // are committed, otherwise the reason why none was; a lost connection and a failed commit throw.
  const size_t count = rows.size(), columns = rows[0].size();
  std::vector<std::string> values(columns);
  // Every value starts as NULL and gets a length only if there is one, so an empty text stays
  // different from a missing one.
  std::vector<std::vector<SQLLEN>> lengths(columns, std::vector<SQLLEN>(count, SQL_NULL_DATA));
  SQLHSTMT statement = nullptr;
  SQLAllocHandle(SQL_HANDLE_STMT, connection_, &statement);
  const std::shared_ptr<void> release(nullptr, [&](void *) { SQLFreeHandle(SQL_HANDLE_STMT, statement); });
  const TRunning running(*this, statement); // which ends before the statement
  // Asked after the statement is registered: an earlier Cancel is seen here, a later one finds the
  // statement.
  CheckCancelled();
  SQLSetStmtAttr(statement, SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(count), 0);
  for (size_t column = 0; column < columns; ++column) {
    std::vector<std::string> texts(count);
    size_t longest = 2;
    for (size_t row = 0; row < count; ++row)
      if (const auto &value = rows[row][column]) {
        texts[row] = speaksUtf8_ ? *value : EncodeText(*value, Utf16);
        longest = std::max(longest, texts[row].size());
        lengths[column][row] = static_cast<SQLLEN>(texts[row].size());
      }
    // With "Ann" and "Robert" in UTF-16 the longest has 12 bytes, so each place has 14 and the
    // second value begins at byte 14. The driver finds row r at r * place, the buffer length given
    // below.
    const size_t place = longest + sizeof(SQLWCHAR); // with a zero at the end
    values[column].resize(place * count);
    for (size_t row = 0; row < count; ++row)
      std::copy(texts[row].begin(), texts[row].end(), values[column].data() + row * place);
    constexpr size_t longestOfWide = 4000 * sizeof(SQLWCHAR); // beyond it SQL Server and Oracle know another type
    SQLBindParameter(statement, static_cast<SQLUSMALLINT>(column + 1), SQL_PARAM_INPUT,
                     speaksUtf8_ ? SQL_C_CHAR : SQL_C_WCHAR,
                     speaksUtf8_               ? SQL_VARCHAR
                     : longest > longestOfWide ? SQL_WLONGVARCHAR
                                               : SQL_WVARCHAR,
                     speaksUtf8_ ? longest : longest / sizeof(SQLWCHAR), 0, values[column].data(),
                     static_cast<SQLLEN>(place), lengths[column].data());
  }
  std::vector<SQLWCHAR> text = Wide(command);
  const SQLRETURN result = SQLExecDirectW(statement, text.data(), SQL_NTS);
  bool isLost = false;
  std::string refusal;
  // For several rows "?" merely says that something was refused: RunPart halves them and asks
  // again, until a single row gets its real reason.
  if (!SQL_SUCCEEDED(result) && result != SQL_NO_DATA) refusal = Diagnosis(SQL_HANDLE_STMT, statement, &isLost);
  else if (IsRowMissing(statement, count)) refusal = count > 1 ? "?" : WhyMissing();
  if (isLost) throw ETovarelle(refusal);                  // no other row will do better
  const bool wentWell = refusal.empty() && !isCancelled_; // nobody waits for it any more
  // Needs autocommit to be off, as RunForEach sets it. The transaction is ended before
  // CheckCancelled may throw, so a cancelled batch is rolled back and not left open.
  const SQLRETURN ended = SQLEndTran(SQL_HANDLE_DBC, connection_, wentWell ? SQL_COMMIT : SQL_ROLLBACK);
  ++answers_;
  CheckCancelled();
  // Thrown and not returned, or RunPart would send the same rows again in halves.
  if (wentWell && !SQL_SUCCEEDED(ended)) throw ETovarelle(Diagnosis(SQL_HANDLE_DBC, connection_));
  return refusal;
}

/// Of the statement that ran last.
std::string TSqlConnection::WhyMissing() {
  try {
    for (const std::vector<std::string> &warning : Rows("SHOW WARNINGS")) return warning.at(2); // level, number, text
  } catch (const ETovarelle &) {
  }
  return Loc("qsSQLRowNotWritten");
}

/// MariaDB's driver reports success also when the server has refused one of many rows.
bool TSqlConnection::IsRowMissing(void *statement, size_t rows) const {
  SQLLEN written = 0;
  // The number covers the whole batch: 49 of 50 tells that one is missing, not which. A negative
  // number means unknown and counts as none missing.
  return speaksUtf8_ && SQL_SUCCEEDED(SQLRowCount(statement, &written)) && written >= 0 &&
         static_cast<size_t>(written) < rows;
}

/// A refused row is found by halves.
void TSqlConnection::RunPart(const std::string &command, std::span<const TValues> rows, size_t first,
                             const TSettled &settled) {
  // A refused batch has been rolled back, so its halves write nothing twice. If the row at 5 of 8
  // is bad, 0 to 3 go through, 4 to 7 fail, then 4 and 5 fail together, 4 succeeds, 5 is refused
  // alone, and 6 and 7 succeed. `settled` hears of the rows in their order, with an empty text for
  // a written one.
  const std::string refusal = RunTogether(command, rows);
  if (refusal.empty() || rows.size() == 1) {
    for (size_t i = 0; i < rows.size(); ++i) settled(first + i, refusal);
    return;
  }
  const size_t half = rows.size() / 2;
  RunPart(command, rows.first(half), first, settled);
  RunPart(command, rows.subspan(half), first + half, settled);
}

void TSqlConnection::RunForEach(const std::string &command, const std::vector<TValues> &rows, const TSettled &settled) {
  using TClock = std::chrono::steady_clock;
  constexpr size_t fewest = 10, most = 1000;
  constexpr auto soon = std::chrono::seconds(1), late = std::chrono::seconds(4); // so that answers come again and again
  SQLSetConnectAttrW(connection_, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(SQL_AUTOCOMMIT_OFF), 0);
  // Without rows the loop isn't entered, so no empty batch reaches RunTogether.
  for (size_t first = 0, count = 0; first < rows.size(); first += count) {
    count = std::min(together_, rows.size() - first);
    const auto begin = TClock::now();
    RunPart(command, std::span(rows).subspan(first, count), first, settled);
    const auto time = TClock::now() - begin;
    // Quick batches grow from 50 through 100, 200, 400 and 800 to 1000; slow ones shrink from 1000
    // to 250, 62, 15 and 10. Between one and four seconds the size stays. It is kept in together_,
    // so the next call starts with what this one found.
    if (time < soon) together_ = std::min(together_ * 2, most);
    else if (time > late) together_ = std::max(together_ / 4, fewest);
  }
  SQLSetConnectAttrW(connection_, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(SQL_AUTOCOMMIT_ON), 0);
}
