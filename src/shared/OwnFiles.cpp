#include "shared/OwnFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include <cerrno>
#include <filesystem>

std::string FileInside(const std::string &folder, const std::string &path) {
  std::error_code error;
  const std::string root = AddEndSlash(std::filesystem::canonical(folder, error).string());
  const std::string file = error ? "" : std::filesystem::canonical(path, error).string();
  const bool isOwn = !error && file.starts_with(root) && file.find("/.", root.size() - 1) == file.npos &&
                     std::filesystem::is_regular_file(file, error);
  return isOwn ? file : "";
}

std::vector<std::string> ForeignEntries(const std::string &folder) {
  std::vector<std::string> names;
  std::error_code error, ignored;
  for (std::filesystem::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    // The folder itself tells what they are: no look at each file, of which there may be thousands on a slow drive.
    const bool isPlain =
        !entry->is_symlink(ignored) && (entry->is_regular_file(ignored) || entry->is_directory(ignored));
    if (!isPlain && FileInside(folder, entry->path().string()).empty())
      names.push_back(entry->path().lexically_relative(folder).string());
  }
  if (error.value() == ENOENT && DirectoryExists(folder))
    return ForeignEntries(folder); // another program deletes in it
  if (error && error.value() != ENOENT) throw EFileError(folder, error.value());
  return names;
}
