/*
 * Decides which base address links to the service start with: the one in the settings when they
 * fix it, else the one a program has set, else whatever settings_.RecipientsUrl holds at that
 * moment. The choice is read from its file once, on construction. Set writes the file before it
 * changes the copy in memory, under the mutex that Get takes too, so a failed write that throws
 * leaves the old choice.
 */
#include "service/PublicAddress.h"
#include "base/Files.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cctype>

namespace {

constexpr size_t longestAddress = 200;

/// Programs get it between "|" and put it into links: nothing but what an address is made of.
bool IsAddress(std::string_view url) {
  const bool isWeb = BeginsNoCase(url, "http://") || BeginsNoCase(url, "https://");
  const auto isPlain = [](unsigned char c) {
    return std::isalnum(c) || std::string_view("-._~:/%[]").find(c) != std::string_view::npos;
  };
  return isWeb && url.size() <= longestAddress && !ParseURL(url).Host.empty() &&
         std::all_of(url.begin(), url.end(), isPlain);
}

} // namespace

TPublicAddress::TPublicAddress(const TServiceSettings &settings)
    : settings_(settings), file_(settings.Data + "recipients-url"),
      chosen_(Trim(ReadFileIfExists(file_).value_or(""))) {}

std::string TPublicAddress::Get() const {
  const std::scoped_lock lock(mutex_);
  return settings_.HasRecipientsUrl || chosen_.empty() ? settings_.RecipientsUrl : chosen_;
}

TPublicAddress::Answer TPublicAddress::Set(std::string_view url) {
  if (settings_.HasRecipientsUrl) return Answer::Fixed;
  // Slashes at the end go before the check, so a lone "/" becomes empty, skips IsAddress and
  // clears the choice.
  const std::string address = TrimRightChars(TrimView(url), "/");
  if (!address.empty() && !IsAddress(address)) return Answer::Wrong;
  const std::scoped_lock lock(mutex_);
  WriteFile(file_, address + "\n");
  chosen_ = address;
  return Answer::Kept;
}
