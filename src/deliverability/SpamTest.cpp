/*
 * Loads the scoring library with dlopen, tells it the message and the recipient through one
 * exported function and has the mail judged through another. What the judging needs goes in one
 * structure that points to the message, the setups and a buffer for the cause, which all outlive
 * the call. A step that fails gives the default opinion, Unknown without a cause.
 */
#include "deliverability/SpamTest.h"
#include "engine/scoring/judging/LsInfos.h"
#include "shared/Folders.h"
#include <cstring>
#include <dlfcn.h>

std::string TSpamTest::DefaultLibrary() { return ProgramFolder() + "antispam.so"; }

TSpamOpinion TSpamTest::Judge(const std::string &message, const std::string &recipient) const {
  constexpr int32_t spamAbove = 100;
  constexpr size_t longestCause = 8192;
  constexpr uint32_t anyAlphabet = loSpam | loEasternCharsets | loAsianCharsets;
  // It stays loaded: the system counts, and never gets it back.
  void *const library = dlopen(library_.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) return {};
  const auto notes = reinterpret_cast<TLumasieveNotes *>(dlsym(library, "LumasieveNotes"));
  const auto filter = reinterpret_cast<TLsSpamFilter *>(dlsym(library, "LsSpamFilter"));
  if (!notes || !filter) return {};

  const auto length = static_cast<int32_t>(message.size());
  notes(message.data(), length, recipient.c_str(), "", "");
  const TLsUserSetup user{.MinTimeZone = 0, .MaxTimeZone = 0, .ScoreTimeZone = 0, .Options = anyAlphabet};
  const TLsFilterSetup setup{.Options = anyAlphabet};
  TLsInfos infos{};
  infos.Size = sizeof infos;
  infos.Flags = lfCauseLine;
  infos.Data = message.data();
  infos.DataLen = length;
  infos.InfoText1 = recipient.c_str();
  infos.UserSetup = &user;
  infos.FilterSetup = &setup;
  std::string cause(longestCause, '\0');
  infos.CauseBuf = cause.data();
  infos.CauseSize = static_cast<int32_t>(cause.size());
  if (filter(&infos) < 0) return {};
  // The buffer has a fixed size; what follows the first zero is cut off.
  cause.resize(std::strlen(cause.c_str()));
  // The limit itself still passes: a score of 100 is NotSpam, 101 is Spam.
  return {infos.Score > spamAbove ? SpamVerdict::Spam : SpamVerdict::NotSpam, std::move(cause)};
}
