// All that a service needs to go on elsewhere, in one archive that only its owner can read: its folder of data, but for
// what it makes anew.
//
// A backup is older than the service that was lost. Who got a message since then isn't in it, so sessions that may have
// left meanwhile wait for an answer (see SessionStore.h), and nobody is written to twice unasked.
#pragma once
#include "service/SessionStore.h"
#include <optional>
#include <string>
#include <vector>

/// While the service runs. Replaces the file when the new one is whole. Throws ETovarelle.
void BackUp(const std::string &data, const std::string &file);
/// Why the latest one failed; none when it didn't. Empty: the disk had no room for a reason. Nobody reads what a command says at
/// night, so programs are told.
std::optional<std::string> BackupProblem(const std::string &data, std::string_view language = "us");

struct TRestoredService {
  std::vector<TSessionRow> Asking, Planned;
  std::string SetAside;   // the folder that holds what was there before; empty: nothing was
  bool KnowsLater = true; // hits and "no"s in what was there came along
  bool KnowsNoes = false; // these were the service's last data: nobody's "no" is missing
  bool KnowsKey = false;  // the key is the service's last one, not that of the backup
  bool HasKey = true;     // else the service makes another one
};
/// While no service runs there. Throws ETovarelle; the data are then as they were.
TRestoredService Restore(const std::string &data, const std::string &file);
/// Before a service starts: the data are as they were when a restore was killed on its way.
void UndoHalfRestore(const std::string &data);
