// Stands for the desktop: what the program opens in other programs is noted here.
#pragma once
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include <QtGlobal>
#include <filesystem>
#include <gtest/gtest.h>

// Puts a folder with its own xdg-open first in PATH; that script leaves its first argument in a
// file, which the test waits for and takes away.
class TOpenedFiles {
public:
  TOpenedFiles() {
    const std::string part = disk_ / "part", opened = disk_ / "opened";
    // The mv lets the note appear only when it is whole. A second call before Next() replaces the
    // first.
    WriteFile(disk_ / "xdg-open", "#!/bin/sh\nprintf %s \"$1\" > '" + part + "'\nmv '" + part + "' '" + opened + "'\n");
    std::filesystem::permissions(disk_ / "xdg-open", std::filesystem::perms::owner_all);
    qputenv("PATH", QByteArray::fromStdString(disk_.Path()) + ":" + path_);
  }
  ~TOpenedFiles() { qputenv("PATH", path_); }

  bool HasOne() const { return FileExists(disk_ / "opened"); }
  /// Waits for the next one.
  std::string Next() {
    EXPECT_TRUE(WaitUntil([&] { return FileExists(disk_ / "opened"); }));
    const std::string file = ReadFileIfExists(disk_ / "opened").value_or("");
    // Otherwise the following Next() would return this note again at once.
    DeleteFile(disk_ / "opened");
    return file;
  }

private:
  TTemporaryFolder disk_;
  // Initialized before the constructor's body changes PATH, so this is the old value.
  const QByteArray path_ = qgetenv("PATH");
};
