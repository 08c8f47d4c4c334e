// A MariaDB server on this machine with a shop's customers, which ends with the test.
#pragma once
#include "exchange/sql/SqlConnection.h"
#include "peers/ChildProcess.h"
#include "support/TemporaryFolder.h"
#include <cstdlib>
#include <optional>

class TDatabaseServer {
public:
  static constexpr const char *Password = "a'b\"c`d]e}f;g éΩ";

  TDatabaseServer() {
    const std::string data = disk_ / "data";
    std::system(
        ("mariadb-install-db --no-defaults --auth-root-authentication-method=normal --skip-test-db --datadir='" + data +
         "' >/dev/null 2>&1")
            .c_str());
    server_.emplace(std::vector<std::string>{"/usr/sbin/mariadbd", "--no-defaults", "--user=root",
                                             "--bind-address=127.0.0.1", "--port=" + std::to_string(Port),
                                             "--datadir=" + data, "--socket=" + (disk_ / "socket"),
                                             "--skip-name-resolve"},
                    disk_ / "log");
    WaitForPort(Port, *server_, disk_ / "log");
    // For connections that don't say so. The driver asks once in a process.
    setenv("MYSQL_TCP_PORT", std::to_string(Port).c_str(), 1);
    setenv("MYSQL_UNIX_PORT", (disk_ / "socket").c_str(), 1);
    Run("CREATE DATABASE shop CHARACTER SET utf8mb4");
    Run("CREATE USER 'owner'@'%' IDENTIFIED BY 'a\\'b\"c`d]e}f;g éΩ'");
    Run("GRANT ALL ON shop.* TO 'owner'@'%'");
  }

  TSqlSettings Settings() const {
    return {.Name = "Shop",
            .Driver = "MariaDB Unicode",
            .Server = "127.0.0.1:" + std::to_string(Port),
            .Database = "shop",
            .User = "owner",
            .Password = Password};
  }
  /// As the server's own user.
  void Run(const std::string &statement) const {
    TSqlSettings root = Settings();
    root.User = "root", root.Password.clear();
    if (statement.find("DATABASE") != std::string::npos) root.Database = "mysql";
    TSqlConnection(root).Rows(statement);
  }
  void Stop() { server_->Kill(); }

  const int Port = FreePort();

private:
  TTemporaryFolder disk_;
  std::optional<TChildProcess> server_;
};
