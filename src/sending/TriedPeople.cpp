/*
 * Keeps the people tried in vain in a map and in a file. The constructor reads the file, Failed
 * and Reached change the map as a session goes on, and Save writes what is left. Callers order
 * people by before_, a copy that after the start only BeginRound renews, so the order stands still
 * while sending changes now_.
 */
#include "sending/TriedPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/SharedRights.h"
#include "campaign/CampaignFiles.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"

static constexpr std::string_view RefusedMark = " -";

static std::string LineOf(const TTriedPeople::TTurns::value_type &person) {
  return person.first + std::string(person.second == TTriedPeople::Refused ? RefusedMark : "") + "\r\n";
}

TTriedPeople::TTriedPeople(const std::string &campaignFolder) : path_(campaignFolder + CampaignFile::Tried) {
  try {
    for (const std::string &line : StringToList(ReadFileIfExists(path_).value_or(""), '\n'))
      if (const std::string address = Trim(line.substr(0, line.find(' '))); !address.empty())
        now_[address] = Trim(line).ends_with(RefusedMark) ? Refused : PutOff;
  } catch (const EFileError &) {
    // Then everybody comes in the order of the list.
  }
  before_ = std::make_shared<TTurns>(now_);
}

void TTriedPeople::BeginRound() {
  std::erase_if(now_, [](const auto &person) { return person.second == PutOff; });
  before_ = std::make_shared<TTurns>(now_);
}

void TTriedPeople::Failed(std::string_view address, bool isRefused) {
  const auto person = now_.insert_or_assign(LowerText(address), isRefused ? Refused : PutOff).first;
  AppendToFile(path_, LineOf(*person)); // the program may be killed before the end
}

void TTriedPeople::Reached(std::string_view address) {
  if (!now_.empty()) now_.erase(LowerText(address));
}

void TTriedPeople::Save() const {
  std::string text;
  for (const auto &person : now_) text += LineOf(person);
  try {
    // Writing anew also drops the lines of people whom Reached took out.
    text.empty() ? DeleteFile(path_) : WriteFile(path_, text);
  } catch (const EFileError &) {
  }
}
