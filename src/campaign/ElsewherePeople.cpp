/*
 * Reads and writes a text in which lines of people stand below the line of their message, and
 * turns their addresses into keys of a list. Only an "@" tells the two kinds of line apart: a
 * message must have none, and a person's line must have one.
 */
#include "campaign/ElsewherePeople.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ReachedPeople.h"
#include "shared/Strings.h"

TElsewherePeople ReadElsewherePeople(const std::string &campaignFolder) {
  TElsewherePeople people;
  std::string message;
  for (const std::string &line :
       ParseTokens(ReadFileIfExists(campaignFolder + CampaignFile::Elsewhere).value_or(""), "\n"))
    if (line.find('@') == line.npos) message = line;
    else people[message].push_back(line);
  return people;
}

void WriteElsewherePeople(const std::string &campaignFolder, const TElsewherePeople &people) {
  const std::string path = campaignFolder + CampaignFile::Elsewhere;
  std::string text;
  // Messages without people are left out. When nothing remains, the file is deleted instead of
  // being written empty.
  for (const auto &[message, lines] : people)
    if (!lines.empty()) {
      text += (text.empty() ? "" : "\n") + message;
      for (const std::string &line : lines) text += '\n' + line;
    }
  text.empty() ? DeleteFile(path) : WriteFile(path, text);
}

// Without a tab, find gives npos and substr returns the whole line.
std::string AddressOfElsewhere(const std::string &line) { return line.substr(0, line.find('\t')); }

std::unordered_set<std::string> KeysOfElsewherePeople(const std::string &campaignFolder, const TDataList &list) {
  std::unordered_set<std::string> keys;
  for (const auto &[message, lines] : ReadElsewherePeople(campaignFolder))
    for (const std::string &line : lines) keys.insert(KeyOfAddress(AddressOfElsewhere(line), list));
  return keys;
}
