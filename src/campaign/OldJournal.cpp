/*
 * Moves a campaign's old send journal into the record, appends its bounces and complaints to the
 * file of those, then deletes it, so that a second call finds nothing to count twice.
 */
#include "campaign/OldJournal.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ReachedPeople.h"
#include "campaign/Record.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <unistd.h>
#include <unordered_map>

std::string TakeOldJournal(const std::string &campaignFolder, const TDataList &list, TRecord &record) {
  const std::string path = campaignFolder + CampaignFile::Received,
                    announced = campaignFolder + CampaignFile::Announced;
  const std::optional<std::string> journal = ReadFileIfExists(path);
  if (!journal || access(path.c_str(), W_OK) != 0) return ""; // whoever may write there does it
  std::string states;
  std::unordered_map<std::string, int> messages;
  bool isRefused = false;
  // Text after the last line break is left out; without any break npos + 1 is 0, and nothing is
  // read.
  for (const std::string &line : StringToList(DecodeMixed(journal->substr(0, journal->rfind('\n') + 1)), '\n')) {
    const size_t tab = std::min(line.find('\t'), line.size());
    const std::string_view address = TrimView(std::string_view(line).substr(0, tab)),
                           state = TrimView(std::string_view(line).substr(tab));
    if (address.empty()) {
      // Holds for the addresses below until the next such line; a blank line changes nothing.
      if (!state.empty()) isRefused = state[0] == static_cast<char>(MessageFate::Refused);
    } else if (!isRefused) {
      const std::string key = KeyOfAddress(address, list);
      // Lines with no state, "0" and no state give 1 - 1 + 1 = 1: reached. The first two alone
      // give 0: not reached.
      messages[key] += state == "0" ? -1 : 1;
      if (ReadSentState(state) > SentState::Sent) states += key + "\t" + std::string(state) + "\r\n";
    }
  }
  std::vector<std::string> reached;
  for (const auto &[key, count] : messages)
    if (count > 0) reached.push_back(key);
  record.Add(reached, true);
  if (const std::string known = campaignFolder + CampaignFile::Reached; !states.empty())
    WriteFile(known, ReadFileIfExists(known).value_or("") + states);
  // Last, so that the journal is still there when a write above throws.
  DeleteFile(path);
  DeleteFile(announced);
  return states;
}
