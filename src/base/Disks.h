// Disks and shares go away and come back. Meanwhile an empty folder stands where one was, which looks like a place of its
// own: what is made in there lies hidden as soon as the disk is back. So the program remembers on which disks people keep
// their folders, and whatever makes a file or folder refuses to while that disk is away.
#pragma once
#include <string>

/// The disk or share that holds the folder: its mount point, ending with "/". Empty while that can't be told.
std::string DiskOf(const std::string &folder);
/// Other computers may use the folder, too.
bool IsOnShare(const std::string &folder);
/// From now on nothing is made there while it is away. That of the system is never away.
void RememberDisk(const std::string &disk);
/// The person says that the folder is the right one, though its disk isn't there: everything was copied, say.
void ForgetDiskOf(const std::string &path);
/// The path lies on a disk that is remembered and isn't there now.
bool IsDiskAway(const std::string &path);
enum class DiskState { There, Away, Silent };
/// Whoever asks anything of a share that hangs waits as long as it does; this waits for a moment, once.
DiskState StateOfDisk(const std::string &path);
/// Throws EFileError when the disk is away.
void RefuseWithoutDisk(const std::string &path);
