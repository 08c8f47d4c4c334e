// A copy of all lists of people who aren't written to, once a day: a ZIP file beside them, named after the day as the
// language of the program writes it: "31-12-2026.zip", "12-31-2026.zip" in English. One that another language took for
// another day stays: then it is "10-11-2026 (2).zip".
#pragma once
#include "shared/Dates.h"
#include <functional>
#include <string>
#include <vector>

struct TListBackup {
  std::string Path;
  int64_t Changed = 0; // nanoseconds since 1970
};
/// The newest first. Other ZIP files of the folder are none.
std::vector<TListBackup> ListBackups(const std::string &blacklistsFolder);

/// Copies the lists, unless there is a copy of this day. `again`: even then. Gives its path, empty without lists. Throws
/// ETovarelle.
std::string BackUpLists(const std::string &blacklistsFolder, bool again = false, TDateTime now = TDateTime::Now());
/// Those of so many days stay, the latest ones.
void KeepBackups(const std::string &blacklistsFolder, int days);

/// How many addresses and domains would be written to again when the lists were as they are in the backup.
int CountFreed(const std::string &blacklistsFolder, const std::string &backup);
/// Replaces the lists, in one step. Those that the backup doesn't know stay, and so does who has unsubscribed and isn't
/// in a list yet. Throws ETovarelle, and the lists are then as they were.
void RestoreLists(const std::string &blacklistsFolder, const std::string &backup);
