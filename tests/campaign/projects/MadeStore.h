// Writes stores as the program of that time did, which ours never does.
#pragma once
#include "campaign/projects/QDBCoding.h"
#include <string>
#include <vector>

struct TMadeEntry {
  std::string Key, Bytes;
  bool IsAdmin = false, IsCompressed = false;
};

inline std::string Number(size_t number) {
  std::string bytes;
  for (int i = 0; i < 4; ++i) bytes += static_cast<char>(number >> (i * 8));
  return bytes;
}

/// The item as blocks of data that are stored as they are.
inline std::string StoredBlocks(const std::string &item) {
  std::string blocks;
  for (size_t at = 0; at < item.size(); at += 30'000) {
    const std::string part = item.substr(at, 30'000);
    const size_t length = part.size() + 1;
    blocks += {static_cast<char>(length & 255), static_cast<char>(length >> 8), '\x80'};
    blocks += part;
  }
  return blocks;
}

inline std::string MadeStore(const std::vector<TMadeEntry> &entries, const std::string &password = "") {
  std::string data, index = Number(entries.size());
  for (const TMadeEntry &entry : entries) {
    const std::string bytes = entry.IsCompressed ? StoredBlocks(entry.Bytes) : entry.Bytes;
    index += entry.Key + '\0' + Number(data.size()) + Number(bytes.size()) +
             Number((entry.IsAdmin ? 1u : 0u) | (entry.IsCompressed ? 2u : 0u));
    data += bytes;
  }
  std::string file("QDB\0", 4);
  if (!password.empty()) {
    const TQDBDigest key = Hash(password);
    const TQDBDigest check = Hash({reinterpret_cast<const char *>(key.data()), key.size()});
    file += std::string("QPW\0", 4) + std::string(check.begin(), check.end());
    Shroud(data, key);
    Shroud(index, key);
  }
  return file + Number(data.size()) + data + std::string("QIX\0", 4) + Number(index.size()) + index;
}
