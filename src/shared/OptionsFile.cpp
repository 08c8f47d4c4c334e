/*
 * Reads the options afresh for each request and writes them back whole.
 */
#include "shared/OptionsFile.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include <mutex>

TOptionsFile::TOptionsFile(const std::string &applicationData) : path_(AddEndSlash(applicationData) + "Options.Ini") {}

TIni TOptionsFile::ReadIfPossible() const {
  try {
    return Read();
  } catch (const EFileError &) {
    return TIni("");
  }
}

void TOptionsFile::Change(const std::function<void(TIni &options)> &edit) const {
  // Static, so that every object shares it, whatever its path. `edit` must not call Change itself:
  // the mutex isn't recursive.
  static std::mutex oneAtATime;
  const std::lock_guard lock(oneAtATime);
  TIni options = Read();
  const std::string before = options.Text();
  edit(options);
  if (options.Text() != before) WritePrivateFile(path_, options.Text()); // there are passwords in it
}
