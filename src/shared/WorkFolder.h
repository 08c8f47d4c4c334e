// A folder for the files of one piece of work. Only this person can read it: they hold people's addresses. It goes with its
// object, or with the next start of a program when this one dies. While it is used it is locked, so that no other program
// takes it for left behind.
//
//   const TWorkFolder work;
//   WriteFile(work / "Recipients.txt", list);
#pragma once
#include <memory>
#include <string>

class TLockFile;

class TWorkFolder {
public:
  /// Beside what it is made for, when its files move there; else in the system's temporary folder.
  explicit TWorkFolder(const std::string &parent = "");
  ~TWorkFolder();
  TWorkFolder(const TWorkFolder &) = delete;
  TWorkFolder &operator=(const TWorkFolder &) = delete;

  const std::string &Path() const { return path_; }
  std::string operator/(const std::string &name) const { return path_ + name; }

  /// Deletes what programs that are gone left in `parent`: their work folders, and files that they were replacing.
  static void DropLeft(const std::string &parent = "");

private:
  std::string path_;
  std::unique_ptr<TLockFile> lock_;
};
