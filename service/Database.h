// The service's SQLite file, a thin layer: prepared statements with their values bound, errors as exceptions.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct sqlite3;
struct sqlite3_stmt;

class TStatement {
public:
  TStatement(sqlite3 *database, std::string_view sql);
  /// Runs it anew with these values. True when there is a row to read.
  template <class... TValues> bool Run(const TValues &...values) {
    Reset();
    int place = 0;
    (Bind(++place, values), ...);
    return Next();
  }
  bool Next();
  std::string_view Text(int column) const; // until the next step
  int64_t Number(int column) const;
  /// Ends reading before the last row.
  void Reset();

private:
  void Bind(int place, std::string_view text);
  void Bind(int place, int64_t number);
  struct TFinalize {
    void operator()(sqlite3_stmt *statement) const;
  };
  std::unique_ptr<sqlite3_stmt, TFinalize> statement_;
};

class TDatabase {
public:
  /// Opens or makes the file; throws ETovarelle.
  explicit TDatabase(const std::string &path);
  void Execute(const char *sql);
  TStatement Prepare(std::string_view sql) { return TStatement(database_.get(), sql); }

private:
  struct TClose {
    void operator()(sqlite3 *database) const;
  };
  std::unique_ptr<sqlite3, TClose> database_;
};

/// Taken back unless committed.
class TTransaction {
public:
  explicit TTransaction(TDatabase &database) : database_(database) { database_.Execute("BEGIN IMMEDIATE"); }
  ~TTransaction();
  void Commit();

private:
  TDatabase &database_;
  bool committed_ = false;
};
