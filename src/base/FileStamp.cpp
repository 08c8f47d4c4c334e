/*
 * Takes modification time in nanoseconds, size and inode number from one stat call.
 */
#include "base/FileStamp.h"
#include <sys/stat.h>

TFileStamp TFileStamp::Of(const std::string &path) {
  struct stat info;
  if (stat(path.c_str(), &info) != 0) return {};
  return {int64_t{info.st_mtim.tv_sec} * 1'000'000'000 + info.st_mtim.tv_nsec, info.st_size, info.st_ino};
}
