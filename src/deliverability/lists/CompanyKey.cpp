/*
 * Keeps the keys of a blacklists folder in one file, the key that CompanyKey gives first.
 * CompanyKeys makes one when there is none, TakeCompanyKeys appends those of another folder, and
 * ListenerLine derives an id from the first. Both writers read and write under one folder lock, so
 * neither loses keys that the other has just added.
 */
#include "deliverability/lists/CompanyKey.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/SharedRights.h"
#include "deliverability/lists/ListFiles.h"
#include "shared/Ciphers.h"
#include "shared/Machine.h"
#include "shared/ServiceSecret.h"
#include "shared/Strings.h"
#include <algorithm>

static std::vector<std::string> KeysIn(const std::string &blacklistsFolder) {
  return ParseTokens(ReadFileIfExists(blacklistsFolder + BesideLists::CompanyKey).value_or(""), " \r\n");
}

static void WriteKeys(const std::string &blacklistsFolder, const std::vector<std::string> &keys) {
  std::string text;
  for (const std::string &key : keys) text += (text.empty() ? "" : "\n") + key;
  WriteFile(blacklistsFolder + BesideLists::CompanyKey, text);
  KeepFromOthers(blacklistsFolder + BesideLists::CompanyKey);
}

std::vector<std::string> CompanyKeys(const std::string &blacklistsFolder) {
  try {
    MakeListsFolder(blacklistsFolder);
    const TFolderLock lock(blacklistsFolder); // each program would make one of its own
    std::vector<std::string> keys = KeysIn(blacklistsFolder);
    if (keys.empty()) WriteKeys(blacklistsFolder, keys = {NewSecretName()});
    return keys;
  } catch (const ETovarelle &) {
    return {};
  }
}

std::string CompanyKey(const std::string &blacklistsFolder) {
  const std::vector<std::string> keys = CompanyKeys(blacklistsFolder);
  return keys.empty() ? "" : keys.front();
}

void TakeCompanyKeys(const std::string &from, const std::string &to) {
  try {
    const std::vector<std::string> others = KeysIn(from);
    const TFolderLock lock(to);
    std::vector<std::string> keys = KeysIn(to);
    const size_t known = keys.size();
    // New keys go to the end, so the front one, which CompanyKey and ListenerLine use, stays the
    // same: A, B here and B, C there give A, B, C. A folder without a key takes the other's first
    // one as its own.
    for (const std::string &key : others)
      if (std::ranges::find(keys, key) == keys.end()) keys.push_back(key);
    if (keys.size() > known) WriteKeys(to, keys);
  } catch (const ETovarelle &) { // some may only read there
  }
}

std::string ListenerLine(const std::string &blacklistsFolder) {
  const std::string key = CompanyKey(blacklistsFolder);
  // A digest goes into the line instead of the key, and it is the same for all who use this folder
  // while its first key stays.
  return key.empty() ? "" : "lists\t" + KeyedDigest(key, "lists") + "\t" + TrimCtrlChars(GetPersonHere()) + "\r\n";
}
