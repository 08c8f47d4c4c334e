/*
 * Reads both keys from the assets at the first call of Secrets() and keeps them until the program
 * ends.
 */
#include "shared/Secrets.h"
#include "base/Errors.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/Loc.h"

const TSecrets &Secrets() {
  // A throw leaves the static unset, so the next call reads the file again.
  static const TSecrets secrets = [] {
    const std::string path = AssetsFolder() + "Secrets.ini";
    const TIni file = TIni::FromFile(path);
    const TSecrets read{file.ReadString("Secrets", "StoredPasswords"), file.ReadString("Secrets", "MailingLists")};
    if (read.StoredPasswords.empty() || read.MailingLists.empty())
      throw ETovarelle(LocFormat("qsDamagedProgramFile", path));
    return read;
  }();
  return secrets;
}
