/*
 * Marks Message-IDs with a keyed proof for their recipient and recognizes them when an answer
 * quotes them. WithProof puts the proof before the "@"; QuotedMessageIds later finds such ids in a
 * text, and IsProven computes the proof again to compare. HostOfSender and SenderBehind translate
 * between a sender's address and the host of an id, which HostBehind reads from the text.
 */
#include "shared/MessageProofs.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include <algorithm>

namespace {

// GetFullMessageID writes the stamp. With another proof length, ids that were sent before would no
// longer be proven.
constexpr size_t proofLength = 12, stampLength = 14; // date and time
// Lower case only, so texts are lowered before they are compared with it. The mark stands for the
// "@" of an address within a host.
constexpr std::string_view hostLetters = "abcdefghijklmnopqrstuvwxyz0123456789.-_+", atMark = ".at.";

bool IsOfPerson(std::string_view address) { return CompanyOf(address).find('@') != std::string::npos; }

} // namespace

std::string ProofOfMessage(std::string_view id, std::string_view companyKey, std::string_view recipient) {
  // The digest covers the recipient as spelled, so WithProof and IsProven need the same spelling.
  return KeyedDigest(companyKey, std::string(id) + " " + std::string(recipient)).substr(0, proofLength);
}

std::string WithProof(std::string id, std::string_view companyKey, std::string_view recipient) {
  const size_t at = id.find('@');
  if (companyKey.empty() || recipient.empty() || at == id.npos) return id;
  return id.insert(at, ProofOfMessage(std::string_view(id).substr(1, at - 1), companyKey, recipient)); // behind the "<"
}

std::vector<std::string> QuotedMessageIds(std::string_view text) {
  constexpr std::string_view digits = "0123456789";
  constexpr std::string_view letters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_.";
  constexpr size_t longest = 64, most = 20;
  std::vector<std::string> ids;
  for (size_t at = text.find('@'); at != text.npos && ids.size() < most; at = text.find('@', at + 1)) {
    // Looks back at most 64 characters from the "@" and keeps the unbroken run of id letters at
    // the end, which drops a "<" before it.
    const std::string_view before = text.substr(at - std::min(at, longest), std::min(at, longest));
    const std::string_view id = before.substr(before.find_last_not_of(letters) + 1); // npos + 1 is 0
    // Exactly 14 digits must come first, and something must remain besides stamp and proof, so
    // ordinary addresses fall out.
    if (id.size() <= stampLength + proofLength || id.find_first_not_of(digits) != stampLength) continue;
    if (std::ranges::find(ids, id) == ids.end()) ids.emplace_back(id);
  }
  return ids;
}

std::string HostBehind(std::string_view quotedId, std::string_view text) {
  const std::string begin = std::string(quotedId) + "@";
  const size_t at = text.find(begin);
  if (at == text.npos) return "";
  const std::string host = LowerText(text.substr(at + begin.size(), 255));
  // Ends at the first character that no host has, such as the ">" of the id.
  return host.substr(0, host.find_first_not_of(hostLetters));
}

std::string HostOfSender(std::string_view address) {
  const std::string domain = EmailDomain(address);
  std::string name = LowerText(address.substr(0, address.rfind('@')));
  return IsOfPerson(address) && name.find_first_not_of(hostLetters) == name.npos ? name.append(atMark) + domain
                                                                                 : domain;
}

std::string SenderBehind(std::string_view host) {
  // The last mark counts, since the name before it may contain ".at." too. If the address so
  // rebuilt isn't a person's, the whole is taken for a plain host and gets "answers@" before it.
  const size_t at = host.rfind(atMark);
  if (at != host.npos)
    if (std::string address = std::string(host.substr(0, at)) + "@" + std::string(host.substr(at + atMark.size()));
        IsOfPerson(address))
      return address;
  const std::string any = "answers@" + std::string(host);
  return IsEmail(any) && !IsOfPerson(any) ? any : "";
}

bool IsProven(std::string_view quotedId, const std::vector<std::string> &companyKeys, std::string_view recipient) {
  if (recipient.empty() || quotedId.size() <= proofLength) return false;
  const std::string_view id = quotedId.substr(0, quotedId.size() - proofLength);
  // One matching key is enough. Empty keys are skipped, as WithProof adds no proof with them.
  return std::ranges::any_of(companyKeys, [&](const std::string &key) {
    return !key.empty() && quotedId.substr(id.size()) == ProofOfMessage(id, key, recipient);
  });
}
