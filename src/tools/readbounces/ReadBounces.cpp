// Reads every mail in some folders as returned mail and prints a line for each, with a TAB between the fields:
// "bounce" or "-", the address that failed, the cause, the path.
//   ReadBounces FOLDER...
#include "base/Files.h"
#include "deliverability/bounces/BounceReader.h"
#include <algorithm>
#include <filesystem>
#include <iostream>
#include <vector>

namespace {

std::vector<std::string> MailsIn(const std::string &folder) {
  if (!std::filesystem::is_directory(folder)) return {folder};
  std::vector<std::string> paths;
  for (const auto &entry : std::filesystem::recursive_directory_iterator(folder))
    if (entry.is_regular_file()) paths.push_back(entry.path());
  std::sort(paths.begin(), paths.end());
  return paths;
}

/// What mails say may hold any character.
std::string OneField(std::string text) {
  std::replace_if(
      text.begin(), text.end(), [](char c) { return static_cast<uint8_t>(c) < ' '; }, ' ');
  return text;
}

} // namespace

int main(int count, char **arguments) try {
  if (count < 2) {
    std::cerr << "ReadBounces FOLDER...\n";
    return 2;
  }
  for (int i = 1; i < count; ++i)
    for (const std::string &path : MailsIn(arguments[i])) {
      const TReturnedMailResult mail = ReadReturnedMail(ReadFile(path));
      std::cout << (mail.Bounce ? "bounce" : "-") << '\t' << OneField(mail.Address) << '\t' << OneField(mail.Cause)
                << '\t' << path << '\n';
    }
  return 0;
} catch (const std::exception &error) {
  std::cerr << error.what() << '\n';
  return 1;
}
