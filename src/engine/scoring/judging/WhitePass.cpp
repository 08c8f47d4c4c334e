// What speaks for a message that would count as spam: known senders and fields, a real mailing list, a conversation
// that goes on, words that only people write.
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/LsMsg.h"
#include <cstring>

namespace {

/// Does the list's identifier, "Friends <friends.lists.example>", name the address "friends-bounces@lists.example"?
bool ListIdNamesAddress(TBlock address, TBlock listId) {
  // BlockBeforeChar leaves the domain in address. In the example local is "friends-bounces", user
  // becomes "friends", and the identifier must contain that and end with "lists.example>". Without
  // "-bounces" there is no user and the answer is no.
  TBlock local, user;
  BlockBeforeChar(address, local, '@');
  BlockBeforeStr(local, "-bounces", false, user);
  return IsNotEmptyBlock(user) && IsNotEmptyBlock(address) && BlockContain(listId, user) &&
         BlockEndByStr(listId, address.Str() + ">");
}

} // namespace

// WhitePhase has to be set before the first check and taken back after the last. CheckWordGroups
// keeps it when it clears the state on the way.
void TlsMsg::CheckWhite() {
  SpamState.WhitePhase = true;
  ScoreHeaderSection("HamHeaderField");
  // A conversation: each answer quotes those before, and the weight counts them.
  if (HasHtml && AnswerWeight > 1) SpamState.AddScore(-50 * AnswerWeight, "Answer");
  CheckAttachments();
  CheckAddressSections("white");
  CountWhiteHrefs();
  CountWhiteImgs();
  MatchContextFields("WhiteHtmlMeta", false);
  MatchContextFields("WhiteHtmlMetaSilent", true);
  CheckRuleSection("=WhiteRegex", false);
  CheckWhiteWords();
  AddScoreIf(IsMailingList(), -100, "MailingList");
  CheckWhiteDomains();
  CheckResit();
  SpamState.WhitePhase = false;
}

void TlsMsg::CheckWhiteWords() {
  constexpr int32_t subjectWeight = -20;
  constexpr std::string_view inSubject = "=%s in subject";
  ScanSectionAll("WhiteSubject", Subject, "<%s> in subject");
  MatchSectionScore("WhiteSubjectWords", SubjectWords, 0, false, inSubject);
  // The "NoAntibayesWhitewords" lists are left out where the subject, or below the text, is
  // flagged as antibayes; the other lists count regardless.
  if (!subjectAntiBayes_) MatchSectionScore("NoAntibayesWhitewords", SubjectWords, subjectWeight, false, inSubject);
  ScanSectionFirst("WhiteContent", BodyText, "%s");
  MatchSectionScore("Whitewords", SubjectWords, subjectWeight, false, inSubject);
  MatchSectionScore("Whitewords", BodyWords, 0, false, "=%s");
  if (!textAntiBayes_) MatchSectionScore("NoAntibayesWhitewords", BodyWords, 0, false, "=%s");
}

bool TlsMsg::IsMailingList() {
  TBlock listId, loop, beenThere, value;
  const auto has = [&](std::string_view name) { return ReadHeaderField(name, value); };
  const bool hasId = ReadHeaderField("List-id", listId), hasLoop = ReadHeaderField("X-loop", loop);
  const bool hasBeenThere = ReadHeaderField("X-BeenThere", beenThere), hasPrecedence = has("Precedence");
  // List-id and Precedence are required on both ways. The short way needs X-loop and X-Sequence;
  // the other needs List-Unsubscribe and a sender, reply address or X-BeenThere that fits the
  // identifier.
  if (!hasId || !hasPrecedence) return false;
  if (hasLoop && has("X-Sequence") && ListIdNamesAddress(loop, listId)) return true;
  if (!has("List-Unsubscribe")) return false;
  if (IsEmptyBlock(SenderBox.Address) && IsEmptyBlock(ReplyToBox.Address) && !hasBeenThere) return false;
  return ListIdNamesAddress(SenderBox.Address, listId) || ListIdNamesAddress(ReplyToBox.Address, listId) ||
         ListIdNamesAddress(beenThere, listId);
}

// The sender's domain and the first linked domain that is listed may both add a line; further
// links are not looked up. The result is true when either was found.
bool TlsMsg::CheckWhiteDomains() {
  if (!Dico) return false;
  const TLsLine *from = Dico->HashFind("WhiteFromDomains", FromBox.Domain);
  AddLine(from, "From Winter");
  for (int32_t i = LinkDomains.First(); i >= 0; LinkDomains.Next(i)) {
    TMD5Digest digest;
    // A record begins with the MD5 digest of the domain, which is what the dictionary is searched
    // for.
    std::memcpy(digest.data(), LinkDomains.GetRecord(i), digest.size());
    if (const TLsLine *line = Dico->HashFindDigest("WhiteLinkDomains", digest)) {
      AddLine(line, "Winter");
      return true;
    }
  }
  return from != nullptr;
}

void TlsMsg::CheckResit() {
  // The groups come first: one that fires on a clean state clears it, and would take the word
  // scores below with it.
  CheckWordGroups("ResitWordGroups");
  MatchSectionScore("ResitWords", SubjectWords, 0, false, "=%s in subject");
  MatchSectionScore("ResitWords", BodyWords, 0, false, "=%s");
}
