// A connection to a database server through its ODBC driver. Every failure is an ETovarelle with the driver's own words.
//
// Drivers take and give texts in UTF-16, as some spoil letters in narrow ones; MariaDB's is told to use UTF-8.
#pragma once
#include "base/Errors.h"
#include "data/AutoUpdateListInfos.h"
#include "exchange/sheets/SheetRows.h"
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// The servers differ in their statements and in the forms of their names.
enum class SqlKind { SqlServer, MySql, Oracle };

/// What people fill in, under a name of theirs.
struct TSqlSettings {
  std::string Name, Driver; // a driver as "odbcinst.ini" calls it
  std::string Server;       // with its port behind ":"; for Oracle the name of its service
  std::string Database, User, Password;
  bool WindowsLogin = false;     // of SQL Server
  bool MayBeUnencrypted = false; // the person has agreed to it for this server (online/Unencrypted.h)
  SqlKind Kind() const;
  TDatabasePlace Place() const;
  /// Without what is required nothing is tried.
  bool IsComplete() const {
    return !Driver.empty() && !Server.empty() && (Kind() == SqlKind::Oracle || !Database.empty());
  }
  /// For the driver.
  std::string ConnectionString() const;
};

/// The server has heard nothing of the password, as no encryption that can be trusted would have protected it.
class EUnencrypted : public ETovarelle {
public:
  using ETovarelle::ETovarelle;
};

/// It knows no such user with this password.
class ELoginRefused : public ETovarelle {
public:
  using ETovarelle::ETovarelle;
};

class TSqlConnection {
public:
  explicit TSqlConnection(const TSqlSettings &settings);
  ~TSqlConnection();
  TSqlConnection(const TSqlConnection &) = delete;
  TSqlConnection &operator=(const TSqlConnection &) = delete;
  SqlKind Kind() const { return kind_; }

  /// Dates and numbers are shown as this language writes them; else as that of the program.
  void ShowValuesIn(const std::string &language) { language_ = language; }
  /// Hands out the rows of a request, at most `limit` of them. Values as people see them; those of a column have one
  /// form. `parameters` fill the places "?".
  void Read(const std::string &request, TSheetRows &rows, int limit = -1,
            const std::vector<std::string> &parameters = {});
  /// For short answers: the texts of the first columns.
  std::vector<std::vector<std::string>> Rows(const std::string &request,
                                             const std::vector<std::string> &parameters = {});
  /// Runs a command for each row of values, none for NULL, many rows in one exchange. Tells of each row as soon as it is
  /// settled why it was refused, nothing when it went well: a refused one leaves the others alone. Throws EAbort when
  /// cancelled.
  using TValues = std::vector<std::optional<std::string>>;
  using TSettled = std::function<void(size_t row, const std::string &refusal)>;
  void RunForEach(const std::string &command, const std::vector<TValues> &rows, const TSettled &settled);
  /// The columns of a request, without its rows.
  enum class Value { Text, Number, Date, Bool };
  struct TColumn {
    std::string Name;
    Value Kind = Value::Text;
    bool IsWhole = false; // a number without parts
    bool IsKey = false, TakesNull = true;
    bool IsNumbered = false; // by the server, for new rows
  };
  std::vector<TColumn> Columns(const std::string &request);
  /// What follows changes nothing there.
  void ReadOnly();
  /// From another thread: ends a request that the server is working on, and all that would follow.
  void Cancel();
  /// Grows with every answer of the server, for whoever wonders whether it is still there.
  int64_t Answers() const { return answers_; }

private:
  class TStatement;
  class TRunning;
  /// Also with more for the driver than the settings say.
  bool Connect(const TSqlSettings &settings, const char *more = "");
  void LogIn(const TSqlSettings &settings);
  /// Empty when all went well, else what the driver says.
  std::string RunTogether(const std::string &command, std::span<const TValues> rows);
  void RunPart(const std::string &command, std::span<const TValues> rows, size_t first, const TSettled &settled);
  bool IsRowMissing(void *statement, size_t rows) const;
  std::string WhyMissing();
  /// Throws EAbort when somebody has cancelled.
  void CheckCancelled() const;
  void *environment_ = nullptr, *connection_ = nullptr;
  std::mutex cancelling_;
  void *running_ = nullptr; // the statement, for Cancel
  std::atomic<bool> isCancelled_ = false;
  std::atomic<int64_t> answers_ = 0;
  size_t together_; // rows that an exchange takes; fewer on a slow line
  const SqlKind kind_;
  const bool speaksUtf8_;
  bool isChecked_ = false; // the server has proved who it is
  std::string language_;
};
