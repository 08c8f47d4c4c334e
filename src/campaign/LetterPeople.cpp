/*
 * Writes the people whom a letter has reached into a text file of the campaign, grouped by minute,
 * and reads them back. Both sides share the form of a line: the minute, then the keys, with a
 * blank before each. The reader passes over what doesn't fit that form, so a damaged file gives
 * fewer people but no error.
 */
#include "campaign/LetterPeople.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ReachedPeople.h"
#include "shared/Strings.h"
#include <algorithm>
#include <ctime>
#include <map>

void WriteLetterPeople(const std::string &campaignFolder, const TRecord &record) {
  std::map<int32_t, std::string> lines;
  record.EachOfLetter(
      [&](std::string_view key) { lines[record.LetterSince(key).value_or(0)].append(" ").append(key); });
  std::string text;
  for (const auto &[minute, keys] : lines) text += std::to_string(minute) + keys + "\n";
  // Without people a file that is there already stays as it is.
  if (text.empty()) return;
  ForcePath(campaignFolder + CampaignFolder::Tracking);
  WriteFile(campaignFolder + CampaignFile::LetterPeople, text);
}

std::vector<TLetterPerson> ReadLetterPeople(const std::string &campaignFolder) {
  const std::string text = ReadFileIfExists(campaignFolder + CampaignFile::LetterPeople).value_or("");
  const int64_t now = std::time(nullptr) / 60;
  std::vector<TLetterPerson> people;
  // What stands behind the last line end is ignored.
  for (size_t from = 0, end; (end = text.find('\n', from)) != text.npos; from = end + 1) {
    std::string_view line = std::string_view(text).substr(from, end - from);
    // A time that lies ahead is drawn back to now, a negative one to 0.
    const auto minute = static_cast<int32_t>(std::clamp<int64_t>(converttoint(line.substr(0, line.find(' '))), 0, now));
    while (!line.empty()) {
      // Drops the minute first, then the key just read. In "28 K1 K2" the last turn finds no
      // blank, takes the whole rest, and the loop ends.
      line.remove_prefix(std::min(line.find(' '), line.size() - 1) + 1);
      const std::string_view key = line.substr(0, line.find(' '));
      if (!IsKeyOfAddress(key)) continue;
      std::ranges::copy(key, people.emplace_back(TLetterPerson{.Minute = minute}).Key.begin());
    }
  }
  return people;
}
