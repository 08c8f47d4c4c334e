#include "sending/TriedPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"

TTriedPeople::TTriedPeople(const std::string &campaignFolder) : path_(campaignFolder + CampaignFile::Tried) {
  try {
    for (const std::string &line : StringToList(ReadFileIfExists(path_).value_or(""), '\n'))
      if (std::string address = Trim(line); !address.empty()) now_.insert(std::move(address));
  } catch (const EFileError &) {
    // Then everybody comes in the order of the list.
  }
  before_ = std::make_shared<TAddresses>(now_);
}

void TTriedPeople::Failed(std::string_view address) { now_.insert(LowerText(address)); }

void TTriedPeople::Reached(std::string_view address) {
  if (!now_.empty()) now_.erase(LowerText(address));
}

void TTriedPeople::Save() const {
  if (now_ == *before_) return;
  std::string text;
  for (const std::string &address : now_) text += address + "\r\n";
  try {
    text.empty() ? DeleteFile(path_) : WriteFile(path_, text);
  } catch (const EFileError &) {
  }
}
