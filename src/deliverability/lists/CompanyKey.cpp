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

std::string CompanyKey(const std::string &blacklistsFolder) {
  const std::string path = blacklistsFolder + BesideLists::CompanyKey;
  try {
    ForcePath(blacklistsFolder);
    const TFolderLock lock(blacklistsFolder); // each program would make one of its own
    std::string key = Trim(ReadFileIfExists(path).value_or(""));
    if (!key.empty()) return key;
    key = NewSecretName();
    WriteFile(path, key);
    KeepFromOthers(path);
    return key;
  } catch (const ETovarelle &) {
    return "";
  }
}

std::string ListenerLine(const std::string &blacklistsFolder) {
  const std::string key = CompanyKey(blacklistsFolder);
  return key.empty() ? "" : "lists\t" + KeyedDigest(key, "lists") + "\t" + TrimCtrlChars(GetPersonHere()) + "\r\n";
}
