#include "sending/TriedPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"

static constexpr std::string_view RefusedMark = " -";

TTriedPeople::TTriedPeople(const std::string &campaignFolder) : path_(campaignFolder + CampaignFile::Tried) {
  try {
    for (const std::string &line : StringToList(ReadFileIfExists(path_).value_or(""), '\n')) {
      const std::string address = Trim(line.substr(0, line.find(' ')));
      if (address.empty()) continue;
      now_.insert(address);
      if (Trim(line).ends_with(RefusedMark)) refused_.insert(address);
    }
  } catch (const EFileError &) {
    // Then everybody comes in the order of the list.
  }
  before_ = std::make_shared<TAddresses>(now_);
  refusedBefore_ = std::make_shared<TAddresses>(refused_);
}

void TTriedPeople::Failed(std::string_view address, bool isRefused) {
  now_.insert(LowerText(address));
  isRefused ? void(refused_.insert(LowerText(address))) : void(refused_.erase(LowerText(address)));
}

void TTriedPeople::Reached(std::string_view address) {
  if (!now_.empty()) now_.erase(LowerText(address));
}

void TTriedPeople::Save() const {
  if (now_ == *before_ && refused_ == *refusedBefore_) return;
  std::string text;
  for (const std::string &address : now_)
    text += address + std::string(refused_.contains(address) ? RefusedMark : "") + "\r\n";
  try {
    text.empty() ? DeleteFile(path_) : WriteFile(path_, text);
  } catch (const EFileError &) {
  }
}
