// What the command-line tools that read mails have in common: which files a folder holds, and lines of fields.
#pragma once
#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

/// All files below the folder, sorted; the path itself when it is a file.
inline std::vector<std::string> MailsIn(const std::string &folder) {
  std::vector<std::string> paths;
  if (!std::filesystem::is_directory(folder)) return {folder};
  for (const auto &entry : std::filesystem::recursive_directory_iterator(folder))
    if (entry.is_regular_file()) paths.push_back(entry.path());
  std::sort(paths.begin(), paths.end());
  return paths;
}

/// What mails say may hold any character.
inline std::string OneField(std::string text) {
  std::replace_if(
      text.begin(), text.end(), [](char c) { return static_cast<uint8_t>(c) < ' '; }, ' ');
  return text;
}
