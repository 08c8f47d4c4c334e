// Reading and replacing whole files. A file is never half-written: the new content goes into a file
// beside the target, is flushed to the disk and takes the target's place in one step, so that a full
// disk or a crash leaves the old content.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

/// The whole file. Throws EFileError.
std::string ReadFile(const std::string &path);
/// None when there is no such file; throws EFileError when there is one that can't be read.
std::optional<std::string> ReadFileIfExists(const std::string &path);
/// By what it begins with a file tells what it is. Throws EFileError.
std::string ReadBeginning(const std::string &path, size_t most = 64 * 1024);
/// Replaces (or creates) the file, keeping its permissions. Throws EFileError; the old file is then whole.
/// A symbolic link stays: the file it leads to is replaced.
void WriteFile(const std::string &path, std::string_view content);
/// The same for a file that only its owner may read.
void WritePrivateFile(const std::string &path, std::string_view content);

/// A file written piece by piece that takes its target's place with Commit. Without Commit it leaves no trace.
class TSafeFile {
public:
  explicit TSafeFile(const std::string &path);
  ~TSafeFile();
  TSafeFile(const TSafeFile &) = delete;
  TSafeFile &operator=(const TSafeFile &) = delete;

  void Write(std::string_view bytes);
  /// The file that holds what was written so far, for a look, or a cut at its end, before Commit.
  const std::string &Written();
  /// Throws EFileError, as Write does, also when an earlier Write failed: the old file then stays.
  void Commit();

private:
  friend void WritePrivateFile(const std::string &path, std::string_view content);
  void Flush();
  std::string path_, besidePath_, buffer_;
  int handle_ = -1;
};

/// Several files of one folder that are replaced together or not at all, even when the program is
/// killed between two of them. Commit writes all of them beside their targets, then a list of them,
/// then renames, then deletes the list; Recover, called before the folder is read, finishes a listed
/// replacement and drops leftovers without a list.
///
/// Until the list is written every failure leaves the old files. A failure after it (which takes a broken
/// disk) throws too, and the next Commit or Recover brings the new files into place.
class TFileSet {
public:
  explicit TFileSet(const std::string &folder);
  ~TFileSet();
  TFileSet(const TFileSet &) = delete;
  TFileSet &operator=(const TFileSet &) = delete;

  /// `name` is relative to the folder and may lie in a folder below it, which is made.
  /// Of several calls for one name the last one holds.
  void Put(const std::string &name, std::string_view content);
  /// Takes a finished file, written by the caller beside its target (see NewFileBeside).
  void PutFile(const std::string &name, const std::string &writtenPath);
  /// A free path in the same folder as the target for a caller that streams its content.
  std::string NewFileBeside(const std::string &name) const;
  void Remove(const std::string &name);
  /// Files that would get the content that they have stay as they are.
  void LeaveSame();
  /// Where what the file will hold can be read before Commit: the file itself when nothing else was put there.
  std::string PlaceOf(const std::string &name) const;
  void Commit();
  static void Recover(const std::string &folder);

private:
  /// Names with that of the new content beside them; none: the file is to be removed.
  using TEntries = std::map<std::string, std::string>;
  std::string Target(const std::string &name) const;
  void SetEntry(const std::string &name, const std::string &beside);
  /// Brings written files into place. Doing it again changes nothing, so that Recover can finish what was begun.
  static void Apply(const std::string &folder, const TEntries &entries);
  static void FinishListed(const std::string &folder);

  std::string folder_;
  TEntries entries_;
  bool failed_ = false, committed_ = false;
};

/// A free path in the folder ("" or ending with "/") under which IsSaveLeftover knows the file when the program is killed.
std::string NewFileBeside(const std::string &folder);
/// True for what an interrupted save left behind, for what is being written and for locks: no part of any content.
bool IsSaveLeftover(std::string_view path);
/// Of these only what a killed program has left: nobody writes there any more. A program on another computer that shares
/// the folder can't be asked: it gets a day.
bool IsLeftBehind(const std::string &path);

bool FileExists(const std::string &path);
bool DirectoryExists(const std::string &path);
/// Throws EFileError when a pipe or a device lies there: whoever reads it may never come to its end.
void RefuseEndless(const std::string &path);
/// Size in bytes, 0 when missing.
int64_t FileSize(const std::string &path);
/// Last change in nanoseconds since 1970; 0 when missing.
int64_t FileTime(const std::string &path);
/// The present time there, by the clock that all computers have in common which use the folder; 0 when it can't be written to.
int64_t TimeIn(const std::string &folder);

/// Makes the folder with its missing parents.
void ForcePath(const std::string &folder);
/// Flushes the names in it: a new file is there after a power cut only when its folder was flushed too.
void SyncFolder(const std::string &folder);
/// A missing file is no error.
void DeleteFile(const std::string &path);
