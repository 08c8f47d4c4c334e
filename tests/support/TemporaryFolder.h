// Folders of a test.
#pragma once
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <stdexcept>
#include <string>
#include <unistd.h>

/// A parent in memory where there is one: a test that saves often would wait for the disk each time.
inline std::filesystem::path MemoryDisk() {
  return access("/dev/shm", W_OK) == 0 ? std::filesystem::path("/dev/shm") : std::filesystem::temp_directory_path();
}

/// A new empty folder that is deleted with all it holds when the test ends.
class TTemporaryFolder {
public:
  explicit TTemporaryFolder(const std::filesystem::path &parent = std::filesystem::temp_directory_path()) {
    std::string name = (parent / "test-XXXXXX").string();
    if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
    path_ = name + "/";
  }
  ~TTemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TTemporaryFolder(const TTemporaryFolder &) = delete;
  TTemporaryFolder &operator=(const TTemporaryFolder &) = delete;

  const std::string &Path() const { return path_; }
  std::string operator/(const std::string &name) const { return path_ + name; }

private:
  std::string path_;
};

/// Contents by name relative to the folder.
using TFiles = std::map<std::string, std::string>;

inline TFiles FilesBelow(const std::string &folder) {
  TFiles files;
  if (!std::filesystem::exists(folder)) return files;
  for (const auto &entry : std::filesystem::recursive_directory_iterator(folder)) {
    const auto name = entry.path().filename();
    if (entry.is_directory() || name == ".locked" || name == ".opened")
      continue; // of programs that run, or were killed
    std::ifstream content(entry.path(), std::ios::binary);
    files[entry.path().lexically_relative(folder).string()] = {std::istreambuf_iterator<char>(content), {}};
  }
  return files;
}
