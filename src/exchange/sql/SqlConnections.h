// The connections that people have named, in "Options.Ini" [SQLInfos]: a line for each, "name¤driver¤server¤database¤
// 0 or 1 for a Windows login¤user¤enciphered password". Letter case doesn't tell names apart.
#pragma once
#include "exchange/sql/SqlConnection.h"
#include "shared/Ask.h"
#include <functional>
#include <optional>

class TSqlConnections {
public:
  /// Throws EFileError, as Save does.
  explicit TSqlConnections(const std::string &applicationData);
  void Save() const;
  const std::vector<TSqlSettings> &Items() const { return items_; }
  const TSqlSettings *Find(std::string_view name) const;
  /// With what a list is fetched again: a login for the server that it came from, whatever else that has been used for since.
  /// Without one the connection of the same name, which leads elsewhere.
  std::optional<TSqlSettings> For(const TAutoUpdateListInfos &infos) const;
  /// Replaces the one of that name, else adds it.
  void Put(const TSqlSettings &settings);
  void Delete(std::string_view name);
  /// Whether the person has agreed to it for this server.
  bool MayBeUnencrypted(const std::string &server) const;
  /// Runs `talk`, which connects with these settings. When that would need the person's agreement, asks for it and talks again;
  /// without it throws EUnencrypted.
  void LogIn(TSqlSettings &settings, TAsk &ask, const std::function<void()> &talk) const;
  /// The person has typed this login, and the server has taken it. Throws EFileError.
  void KeepLogin(const TSqlSettings &settings);
  /// Free, not empty, and without the sign that stands between fields.
  bool IsFreeName(std::string_view name) const;
  std::string LastUsed;

private:
  const std::string applicationData_;
  std::vector<TSqlSettings> items_;
};
