// An SQLite file, a thin layer: prepared statements with their values bound, errors as exceptions. Texts are handed over
// byte for byte, in whatever charset the file's owner keeps them.
#pragma once
#include <cstdint>
#include <functional>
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
  // The same in steps, for values whose number is known when it runs: Reset, Bind from place 1 on, Next.
  void Bind(int place, std::string_view text);
  void Bind(int place, int64_t number);
  bool Next();
  std::string_view Text(int column) const; // until the next step
  int64_t Number(int column) const;
  /// Ends reading before the last row.
  void Reset();

private:
  struct TFinalize {
    void operator()(sqlite3_stmt *statement) const;
  };
  std::unique_ptr<sqlite3_stmt, TFinalize> statement_;
};

class TDatabase {
public:
  /// Opens or makes the file; throws ETovarelle. While another program holds the file, a call waits that long.
  explicit TDatabase(const std::string &path, int patienceInMilliseconds = 10000);
  void Execute(const char *sql);
  void Execute(const std::string &sql) { Execute(sql.c_str()); }
  TStatement Prepare(std::string_view sql) { return TStatement(database_.get(), sql); }
  bool InTransaction() const;
  /// A function of two texts that statements may call; "like" takes the place of the operator LIKE, pattern first.
  using TTest = std::function<bool(std::string_view first, std::string_view second)>;
  void SetFunction(const char *name, TTest test);

private:
  struct TClose {
    void operator()(sqlite3 *database) const;
  };
  std::unique_ptr<sqlite3, TClose> database_;
};

/// Taken back unless committed. Inside another one it is a savepoint: it can be taken back alone, and what it commits
/// stands once the outer one is committed.
class TTransaction {
public:
  explicit TTransaction(TDatabase &database);
  ~TTransaction();
  TTransaction(const TTransaction &) = delete;
  TTransaction &operator=(const TTransaction &) = delete;
  void Commit();

private:
  TDatabase &database_;
  const bool isInner_;
  bool committed_ = false;
};
