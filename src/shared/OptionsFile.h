// "Options.Ini" of the application-data folder: what people choose in the options dialog (session/Options.h names most
// of it), and small things that parts of the program remember in sections of their own. Nobody else opens the file.
//
//   TOptionsFile(folders.ApplicationData()).Change([&](TIni &options) { options.WriteString("DNL", "Tag", tag); });
//
// Any thread may read and change it: a change is read, made and written in one go, so that none undoes another.
#pragma once
#include "shared/Ini.h"
#include <functional>
#include <string>

class TOptionsFile {
public:
  explicit TOptionsFile(const std::string &applicationData);
  /// Empty for a missing file. Throws EFileError for one that can't be read.
  TIni Read() const { return TIni::FromFile(path_); }
  /// For what a window remembers of its look, which is no reason to bother anybody: empty then too.
  TIni ReadIfPossible() const;
  /// Writes only what differs. Throws EFileError.
  void Change(const std::function<void(TIni &options)> &edit) const;

private:
  std::string path_;
};
