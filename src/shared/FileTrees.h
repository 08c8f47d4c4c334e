// Folders with all they hold, lists of files, and temporary names. Links are never followed out of a folder: deleting
// removes the link, and copying copies only files that belong to the folder (OwnFiles.h).
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

/// Deletes the folder with everything in it. A missing one is no error. Refuses "/" and the home folder.
void DelTree(const std::string &folder);
/// A folder that holds nothing but folders goes: synchronizing tools leave such, and nobody sees them as campaigns. Any file in
/// it keeps it.
void DropEmptyTree(const std::string &folder);
/// Copies the file, with its time, over any other that stands there.
void CopyFile(const std::string &source, const std::string &target);
/// Copies the files of a folder, not its sub-folders. False, and nothing done, when there is no such folder.
bool CopyPath(const std::string &destinationFolder, const std::string &sourceFolder);
/// Copies a folder with all its sub-folders: inside `destination` when that is a folder already, else as
/// `destination`, which appears only when it is whole.
void CopyTree(const std::string &sourceFolder, const std::string &destination);
/// The same in the place of an empty folder, which holds the name until the copy is whole.
void CopyAsEmpty(const std::string &sourceFolder, const std::string &empty);
/// What was made in a private folder on the way gets the rights of the folder that it lies in now.
void ShareTree(const std::string &path, bool isFolder);
/// Moves a file or a folder, also to another disk. `target` must not be an existing folder.
void MovePath(const std::string &source, const std::string &target);

/// True for names that the mask describes: "*" any characters, "?" one; "*.*" is every name. Case doesn't count.
bool IsFileMatch(std::string_view name, std::string_view mask);
/// The matching files in the order of their names. What an interrupted save left behind is no file.
std::vector<std::string> GetFiles(const std::string &folder, std::string_view mask, bool withSubfolders = false);

struct TSubFolder {
  std::string name;
  int64_t changed = 0; // only with `datesFromFiles`: nanoseconds since 1970, as FileTime gives them
};
/// The folders directly in `folder` that people see: no hidden ones, and not `excluded`. With `datesFromFiles` the date is
/// that of the newest file in them other than "preferences.ini", which reading alone can change; 0 without any.
std::vector<TSubFolder> GetFolders(const std::string &folder, std::string_view excluded = "",
                                   bool datesFromFiles = false);
/// Bytes of all files below the folder.
int64_t FolderSize(const std::string &folder);

/// What a folder can be called on every system; empty when nothing of the typed name can.
std::string AsFolderName(std::string_view typed);
void CreateEmptyFile(const std::string &path);
/// A new empty file in the system's temporary folder, readable by its owner alone. Its name begins with the prefix.
std::string GetPrefixTempFileName(std::string_view prefix);
/// A free name in the folder; in the temporary one when it is empty.
std::string MakeTempFileName(const std::string &folder);
/// True when files can be written into the folder, read back and deleted. On a full disk too: what lies there can
/// still be opened, and deleted to make room.
bool DirectoryAccessCorrect(const std::string &folder);
