/*
 * Builds, joins and reads a text of blocked people, who stand in it only as digests of their
 * addresses. Lines with "for" or "not" say for which sender the block holds; "not" with an address
 * and a key speaks of one person. WhomTheyBlock goes by the first line that fits, so order
 * matters: WithSender puts a new line on top, and JoinBlocked splits up a text that contradicts
 * the other one. WithBlockedElsewhere and AddBlockedElsewhere bring a campaign's file in among the
 * blacklists.
 */
#include "deliverability/lists/BlockedElsewhere.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <set>

namespace {

// Writing and looking up both go through here: with another trimming or digest, nobody would be
// found in files already written.
std::string KeyOf(std::string_view address) { return lowercaseStringToMd5(TrimView(address)); }

std::set<std::string, std::less<>> KeysIn(std::string_view text) {
  std::set<std::string, std::less<>> keys;
  for (std::string &line : ParseTokens(text, "\r\n"))
    if (IsKeyOfPerson(line)) keys.insert(std::move(line));
  return keys;
}

constexpr std::string_view OwnMark = "+\r\n", ForMark = "for ", NotMark = "not ";

bool NamesSender(std::string_view line) { return line.starts_with(ForMark) || line.starts_with(NotMark); }
/// Of what a person has decided.
bool IsForOne(std::string_view line) {
  return line.starts_with(NotMark) && IsKeyOfPerson(line.substr(line.rfind(' ') + 1));
}

} // namespace

std::string WithOwnBlockedElsewhere(const std::string &text, std::string_view own) {
  return own.empty() ? text : text + std::string(OwnMark) + std::string(own);
}

std::string OwnBlockedElsewhere(std::string_view text) {
  // The first mark counts, and what follows is handed back unchanged. Without a mark there is
  // nothing of one's own, which is why WithOwnBlockedElsewhere writes none for an empty `own`.
  const size_t mark = text.find(OwnMark);
  return mark == text.npos ? "" : std::string(text.substr(mark + OwnMark.size()));
}

std::string BlockedElsewhereText(std::span<const std::string> addresses) {
  std::set<std::string> keys; // their order tells nothing of the list's
  for (const std::string &address : addresses) keys.insert(KeyOf(address));
  std::string text;
  for (const std::string &key : keys) text += key + "\r\n";
  return text;
}

std::set<std::string> KeysOfBlocked(std::string_view text) {
  auto keys = KeysIn(text);
  return {std::make_move_iterator(keys.begin()), std::make_move_iterator(keys.end())};
}

std::vector<std::string> BlockedElsewhere(std::span<const std::string> addresses, std::string_view text) {
  auto keys = KeysIn(text);
  std::vector<std::string> people;
  for (const std::string &address : addresses) {
    if (keys.empty()) break;
    // A key that is found is taken out, so an address listed twice comes back once, and the loop
    // can stop when no keys are left.
    if (keys.erase(KeyOf(address))) people.push_back(address);
  }
  return people;
}

BlockedFor WhomTheyBlock(std::string_view text, std::string_view sender) {
  BlockedFor found = BlockedFor::Sender; // an older file doesn't say
  for (const std::string &line : ParseTokens(text, "\r\n")) {
    const bool isNot = line.starts_with(NotMark);
    if (!NamesSender(line) || IsForOne(line)) continue;
    // NamesSender has made sure that there is a space; without one, substr would throw.
    if (CompanyOf(line.substr(line.find(' '))) == CompanyOf(sender))
      return isNot ? BlockedFor::Others : BlockedFor::Sender;
    // Somebody else is named, but a later line may still name this company and decide.
    found = BlockedFor::Perhaps;
  }
  return found;
}

/// `text` with a line for each of its people when it says that a sender writes to them for whom `other` blocks some.
static std::string ForEachAgreed(const std::string &text, std::string_view other) {
  for (const std::string &line : ParseTokens(other, "\r\n")) {
    const std::string sender = line.starts_with(ForMark) ? line.substr(ForMark.size()) : "";
    if (sender.empty() || WhomTheyBlock(text, sender) != BlockedFor::Others) continue;
    std::string agreed;
    for (const std::string &key : AgreedPeople(text, sender))
      agreed += std::string(NotMark) + sender + " " + key + "\r\n";
    return agreed;
  }
  return text;
}

std::string JoinBlocked(const std::string &text, const std::string &added) {
  std::string joined = ForEachAgreed(text, added);
  const std::vector<std::string> lines = ParseTokens(joined, "\r\n");
  std::set<std::string> known(lines.begin(), lines.end());
  // Compared with `text` as it came, not with `joined`, whose sender lines may be gone by now.
  for (const std::string &line : ParseTokens(ForEachAgreed(added, text), "\r\n"))
    if (known.insert(line).second) joined += line + "\r\n";
  return joined;
}

std::set<std::string> AgreedPeople(std::string_view text, std::string_view sender) {
  std::set<std::string> people;
  if (WhomTheyBlock(text, sender) == BlockedFor::Others) people = KeysOfBlocked(text);
  // In a bare key there is no space, so `key` is 0; IsForOne then fails before the subtraction
  // could wrap around.
  for (const std::string &line : ParseTokens(text, "\r\n"))
    if (const size_t key = line.rfind(' ') + 1;
        IsForOne(line) && CompanyOf(line.substr(NotMark.size(), key - NotMark.size())) == CompanyOf(sender))
      people.insert(line.substr(key));
  return people;
}

std::string WhoWasToldNo(std::string_view text) {
  std::string first;
  for (const std::string &line : ParseTokens(text, "\r\n"))
    if (line.starts_with(ForMark)) first = line.substr(ForMark.size()); // later ones are written above it
  return first;
}

std::string WithoutFormerSenders(const std::string &text, std::string_view sender,
                                 const std::function<bool(const std::string &key)> &isOfCampaign) {
  std::vector<std::string> lines = ParseTokens(text, "\r\n");
  const size_t before = lines.size();
  std::erase_if(lines, [&](const std::string &line) {
    return IsForOne(line) || (NamesSender(line) && CompanyOf(line.substr(line.find(' '))) != CompanyOf(sender));
  });
  // Nobody else was named, so the keys stay without asking isOfCampaign about them.
  if (lines.size() == before) return text;
  std::string left;
  for (const std::string &line : lines)
    if (!IsKeyOfPerson(line) || isOfCampaign(line)) left += line + "\r\n";
  // Sender lines without a key block nobody, so nothing is kept of such a text.
  return KeysIn(left).empty() ? "" : left;
}

std::string WithSender(std::string_view text, std::string_view sender, bool isBlocked) {
  const std::string line = std::string(isBlocked ? ForMark : NotMark) + Trim(sender) + "\r\n";
  return (IsEmail(Trim(sender)) && text.find(line) == text.npos ? line : "") + std::string(text);
}

std::vector<std::string> WithBlockedElsewhere(std::vector<std::string> blacklists, const std::string &campaignFolder,
                                              std::string_view sender) {
  std::string path = campaignFolder + std::string(BlockedElsewhereFile);
  if (campaignFolder.empty() || !FileExists(path)) return blacklists;
  try {
    // Perhaps still counts as blocked: only a "not" for this company keeps the file out.
    if (WhomTheyBlock(ReadFile(path), sender) == BlockedFor::Others) return blacklists;
  } catch (const EFileError &) { // whoever reads the lists tells it
  }
  blacklists.push_back(std::move(path));
  return blacklists;
}

bool IsBlockedElsewhereFile(std::string_view path) { return path.ends_with(BlockedElsewhereFile); }

void AddBlockedElsewhere(TRowlists &lists, const std::string &path) {
  // The addresses themselves aren't known here, so the digests go in as keys; a missing file adds
  // none.
  for (const std::string &key : KeysIn(ReadFileIfExists(path).value_or(""))) lists.AddKey(key);
}
