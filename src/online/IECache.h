// Copies of web answers on this machine. Requests that allow it leave their answers here; the program's
// galleries and editors load them from here without asking a server again.
//
// Two files an address: its data, with the extension that the address has, and "<key>.head":
//   the address, the data's file name and the time it was fetched (seconds since 1970), a line each, then the
//   headers of the answer
#pragma once
#include "shared/Dates.h"
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct TCacheEntry {
  std::string SourceUrlName, LocalFileName, HeaderInfo, FileExtension;
  TDateTime LastModifiedTime, ExpireTime, LastAccessTime, LastSyncTime; // local; the last: when it was fetched
  bool Fresh = false;                                                   // needs no new request yet
};

/// The cache of web answers.
class TIECache {
public:
  /// Normally in the user's folder for caches; tests give one of their own.
  explicit TIECache(const std::string &folder = DefaultFolder());
  static std::string DefaultFolder();

  std::optional<TCacheEntry> GetEntryInfo(std::string_view url) const;
  /// False when there was none.
  bool DeleteEntry(std::string_view url) const;
  /// Keeps the answer when its headers allow it; the oldest entries make room. A failure keeps nothing.
  void Store(std::string_view url, std::string_view headers, std::string_view content) const;
  void StoreFile(std::string_view url, std::string_view headers, const std::string &file) const;
  /// The server said that the copy is still good.
  void Renew(const TCacheEntry &entry) const;

private:
  std::string HeadFile(std::string_view url) const;
  std::string DataFile(std::string_view url) const;
  void WriteHead(std::string_view url, const std::string &dataFile, std::string_view headers) const;
  void MakeRoom() const;
  std::string folder_;
};
