#include "sending/TriedPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <fstream>

static constexpr std::string_view RefusedMark = " -";

TTriedPeople::TTriedPeople(const std::string &campaignFolder) : path_(campaignFolder + CampaignFile::Tried) {
  try {
    for (const std::string &line : StringToList(ReadFileIfExists(path_).value_or(""), '\n')) {
      const std::string address = Trim(line.substr(0, line.find(' ')));
      if (address.empty()) continue;
      Note(address, Trim(line).ends_with(RefusedMark));
    }
  } catch (const EFileError &) {
    // Then everybody comes in the order of the list.
  }
  before_ = std::make_shared<TAddresses>(now_);
  refusedBefore_ = std::make_shared<TAddresses>(refused_);
}

void TTriedPeople::Note(const std::string &address, bool isRefused) {
  now_.insert(address);
  isRefused ? void(refused_.insert(address)) : void(refused_.erase(address));
}

std::string TTriedPeople::LineOf(const std::string &address) const {
  return address + std::string(refused_.contains(address) ? RefusedMark : "") + "\r\n";
}

void TTriedPeople::Failed(std::string_view address, bool isRefused) {
  const std::string plain = LowerText(address);
  Note(plain, isRefused);
  std::ofstream(path_, std::ios::app | std::ios::binary) << LineOf(plain); // the program may be killed before the end
}

void TTriedPeople::Reached(std::string_view address) {
  if (!now_.empty()) now_.erase(LowerText(address));
}

void TTriedPeople::Save() const {
  std::string text;
  for (const std::string &address : now_) text += LineOf(address);
  try {
    text.empty() ? DeleteFile(path_) : WriteFile(path_, text);
  } catch (const EFileError &) {
  }
}
