// Reading and replacing whole files. A file is never half-written: the new content goes into a file
// beside the target, is flushed to the disk and takes the target's place in one step, so that a full
// disk or a crash leaves the old content.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The whole file. Throws EFileError.
std::string ReadFile(const std::string &path);
/// None when there is no such file; throws EFileError when there is one that can't be read.
std::optional<std::string> ReadFileIfExists(const std::string &path);
/// Replaces (or creates) the file, keeping its permissions. Throws EFileError; the old file is then whole.
void WriteFile(const std::string &path, std::string_view content);

/// A file written piece by piece that takes its target's place with Commit. Without Commit it leaves no trace.
class TSafeFile {
public:
  explicit TSafeFile(const std::string &path);
  ~TSafeFile();
  TSafeFile(const TSafeFile &) = delete;
  TSafeFile &operator=(const TSafeFile &) = delete;

  void Write(std::string_view bytes);
  void Commit();

private:
  void Flush();
  std::string path_, besidePath_, buffer_;
  int handle_ = -1;
};

/// Several files of one folder that are replaced together or not at all, even when the program is
/// killed between two of them. Commit writes all of them beside their targets, then a list of them,
/// then renames, then deletes the list; Recover, called before the folder is read, finishes a listed
/// replacement and drops leftovers without a list.
class TFileSet {
public:
  explicit TFileSet(const std::string &folder);
  ~TFileSet();
  /// `name` is relative to the folder and may lie in a folder below it, which is made.
  void Put(const std::string &name, std::string_view content);
  /// Takes a finished file, written by the caller beside its target (see NewFileBeside).
  void PutFile(const std::string &name, const std::string &writtenPath);
  /// A free path in the same folder as the target for a caller that streams its content.
  std::string NewFileBeside(const std::string &name) const;
  void Remove(const std::string &name);
  void Commit();
  static void Recover(const std::string &folder);

private:
  struct TEntry {
    std::string name, beside; // no `beside`: the file is to be removed
  };
  std::string folder_;
  std::vector<TEntry> entries_;
  bool committed_ = false;
};

bool FileExists(const std::string &path);
bool DirectoryExists(const std::string &path);
/// Size in bytes, 0 when missing.
int64_t FileSize(const std::string &path);
/// Last change in nanoseconds since 1970; 0 when missing.
int64_t FileTime(const std::string &path);
