// Judges every mail in some folders and prints a line for each: score, state, cause, path, with a TAB between them.
//   JudgeMail [--all-causes] [--keywords FILE.kwo] FOLDER...
// --all-causes runs every check, also when the verdict is clear. judge-table makes a table of the lines.
#include "base/Files.h"
#include "engine/scoring/judging/LsMsg.h"
#include "engine/scoring/keywords/KeywordData.h"
#include <algorithm>
#include <ctime>
#include <filesystem>
#include <iostream>

namespace {

std::vector<std::string> MailsIn(const std::string &folder) {
  std::vector<std::string> paths;
  // A path that doesn't exist is returned like a file, so it shows only when it is read.
  if (!std::filesystem::is_directory(folder)) return {folder};
  for (const auto &entry : std::filesystem::recursive_directory_iterator(folder))
    if (entry.is_regular_file()) paths.push_back(entry.path());
  // The order of a directory iterator is unspecified; sorted paths make the output of two runs
  // comparable.
  std::sort(paths.begin(), paths.end());
  return paths;
}

std::string OneField(std::string text) {
  std::replace_if(
      text.begin(), text.end(), [](char c) { return static_cast<uint8_t>(c) < ' '; }, ' ');
  return text;
}

} // namespace

// Returns 0 when all mails were judged, 1 after an exception and 2 when no mail was named. Judging
// begins after all arguments are read, so options count for folders before them too.
int main(int count, char **arguments) try {
  TLsDico dico;
  TLsInfos request{};
  request.Size = sizeof request;
  std::vector<std::string> mails;
  for (int i = 1; i < count; ++i) {
    const std::string argument = arguments[i];
    if (argument == "--all-causes") {
      request.Flags = lfNoLimits;
    } else if (argument == "--keywords" && i + 1 < count) {
      dico.LoadFromFile(arguments[++i]);
    } else {
      for (std::string &path : MailsIn(argument)) mails.push_back(std::move(path));
    }
  }
  if (mails.empty()) {
    std::cerr << "JudgeMail [--all-causes] [--keywords FILE.kwo] FOLDER...\n";
    return 2;
  }
  // The built-in keywords serve only when no file was loaded.
  if (!dico.IsLoaded()) {
    TBlock keywords;
    GetKeywordData(keywords);
    dico.LoadFromBlock(keywords);
  }
  std::clock_t time = 0;
  TlsMsg message(&dico);
  for (const std::string &path : mails) {
    const std::string bytes = ReadFile(path);
    // The clock starts after the file is read, so the speed is that of parsing and judging.
    const std::clock_t start = std::clock();
    message.LoadFromBlock(bytes, false);
    const int32_t score = message.Filter(&request);
    time += std::clock() - start;
    std::cout << score << '\t' << message.SpamState.State << '\t' << OneField(message.SpamState.Cause) << '\t' << path
              << '\n';
  }
  // Goes to the error stream to keep the table clean. At least one tick is counted, which avoids a
  // division by zero; 200 mails in half a second give 400.
  std::cerr << mails.size() << " mails, "
            << static_cast<int>(static_cast<double>(mails.size()) * CLOCKS_PER_SEC /
                                static_cast<double>(std::max(time, std::clock_t{1})))
            << " a second\n";
  return 0;
} catch (const std::exception &error) {
  std::cerr << error.what() << '\n';
  return 1;
}
