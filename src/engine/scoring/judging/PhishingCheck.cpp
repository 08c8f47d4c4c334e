// Does the message pass for somebody else, to lead its reader to another place? Whom it may imitate stands in the
// dictionary: as a sender, or as something that it says.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/judging/LsMsg.h"
#include "engine/scoring/judging/PhishingLinks.h"
#include "engine/scoring/message/UrlShape.h"
#include <algorithm>

namespace {

// 400 makes spam by itself, as the threshold is 100. A single forged link with 90 needs some other
// point against the message.
constexpr int32_t PhishingScore = 400, ForgedLinkScore = 90;

// Parties that stand in links of honest messages.
constexpr std::string_view AdvertisingDomains[] = {"doubleclick.net", "atdmt.com"};
constexpr std::string_view MediaHost = "media.";

/// What follows the text in the host, from its first place on.
TBlock Behind(TBlock host, TBlock text) {
  // "bank.com.example.net" behind "bank.com" gives ".example.net". If the text is empty or not
  // found, or nothing follows it, the result is empty, so callers must test it before they read
  // Ptr.
  const int32_t place = IsEmptyBlock(text) ? -1 : BlockPos(host, text);
  if (place < 0) return {};
  OffsetBlock(host, place + text.Len);
  return host;
}

/// "paypa1" for "paypal" differs in its last letter, "gaypal" in its first; only the first one is left to this.
bool DiffersInFirstLetter(TBlock label, TBlock name) {
  // Only names of six letters or more are compared. The lengths are tested first, so both blocks
  // have a first letter to read.
  return name.Len > 5 && label.Len == name.Len && !SameFolded(*label.Ptr, *name.Ptr) &&
         BlockCompare(TBlock(label.Ptr + 1, label.Len - 1), TBlock(name.Ptr + 1, name.Len - 1));
}

} // namespace

// The path counts without its leading slashes. With a shortestPath of 16, "/account/login.html"
// has 18 characters left and is suspicious, "/login.html" has 10 and isn't.
bool IsSuspiciousIpLink(const TBlockUrl &url, size_t shortestPath, int32_t links) {
  // Web mails, search engines and estate agents use such addresses.
  constexpr std::string_view harmless[] = {"servlets/mms", "search?q=cache", "exchweb/bin/redir.asp",
                                           "cgi-bin/mark.cgi", "IDXv4/searchForms/ARMLS.asp"};
  constexpr int32_t manyLinks = 50;
  if (!IsBlockIpNumber(url.Host) || links >= manyLinks) return false;
  TBlock path = url.Path;
  // The harmless beginnings are written without a slash, so it must go before they are compared.
  BlockLeftTrimChars(path, "/");
  return static_cast<size_t>(path.Len) >= shortestPath &&
         std::none_of(std::begin(harmless), std::end(harmless),
                      [&](std::string_view begin) { return BlockBeginByStr(path, begin); });
}

// The auction check is always made, and a family found by CheckDeepPhishing ends the rest. With a
// target, a suspicious link or a phishing phrase must confirm it; without one, only links that
// show a false address count.
void TlsMsg::CheckPhishing() {
  if (!Dico || !Links) return;
  CheckAuctionPhishing();
  if (CheckDeepPhishing()) return;
  TBlock target;
  if (!SelectPhishingTarget(target)) {
    CheckForgedLinks();
    return;
  }
  if (HasSuspiciousLink(target) || Dico->MatchSectionByName("PhishingWords", BodyWords, RecipientBox.Address) > 0) {
    TBlock name;
    // For the target "bank.com" the name becomes "Phishing.bank".
    BlockBeforeChar(target, name, '.');
    AddPhishing(PhishingScore, "$Phishing", "Phishing." + name.Str());
  }
}

// While the state is still clean, the points gathered so far are dropped, so that the phishing
// cause stands first. The finding goes to VirusState too.
void TlsMsg::AddPhishing(int32_t score, std::string_view cause, const std::string &name) {
  if (SpamState.State == lsClean) SpamState.Clear();
  SpamState.AddScore(score, cause);
  VirusState.VirusName = name;
  VirusState.Infected = true;
}

/// Rules name their target: "paypal.com:(Alias=PayPal)".
bool TlsMsg::SelectPhishingTarget(TBlock &target) {
  // The sender is asked before the rules. The target is then the domain of the sender's address,
  // not a name out of the dictionary.
  if (IsNotEmptyBlock(FromBox.Address) && Dico->MatchFirstNamedRegex("PhishingSenders", FromBox.Address)) {
    TBlock host, ending;
    BlockAfterChar(FromBox.Address, '@', false, host);
    HostToDomain(host, target, ending, Dico);
    return true;
  }
  return FirstMatchingRule("PhishingSelect", &target);
}

/// Links that show another address than the one they lead to.
void TlsMsg::CheckForgedLinks() {
  for (int32_t i = 0; i < Links->Count(); ++i) {
    const TLink &link = *Links->GetLink(i);
    for (TBlock text : link.Texts) {
      if (!isBlockUrl(text)) continue;
      TBlockUrl shown;
      BlockUrlParse(text, Dico, shown);
      // The tests are joined by "or" and followed by break, so a link adds 90 at most once, under
      // the first cause that fits. A link that shows https and leads to http is "$Forged HTTPS",
      // whatever its host. Different hosts alone are common, so the last test also asks for the
      // shown host in "ForgedDomains".
      if (AddScoreIf(shown.Protocol == upHttps && link.Url.Protocol != upHttps, ForgedLinkScore, "$Forged HTTPS") ||
          AddScoreIf(IsBlockIpNumber(link.Url.Host) && !IsBlockIpNumber(shown.Host), ForgedLinkScore,
                     "$Forged ip Link") ||
          AddScoreIf(!BlockCompare(shown.Host, link.Url.Host) &&
                         Dico->MatchFirstNamedRegex("ForgedDomains", shown.Host),
                     ForgedLinkScore, "$Forged Link"))
        break;
    }
  }
}

bool TlsMsg::HasSuspiciousLink(TBlock target) {
  if (CheckRuleSection("PhishingRules", false) > 0) return true;
  // BlockBeforeChar cuts what it reads from, so it works on a copy; the links are compared with
  // the whole target.
  TBlock rest = target, name;
  BlockBeforeChar(rest, name, '.');
  for (int32_t i = 0; i < Links->Count(); ++i) {
    const TLink &link = *Links->GetLink(i);
    if (link.Url.Protocol != upMailto && IsSuspiciousLink(link, target, name)) return true;
  }
  return false;
}

// The tests run from the address itself to mere likeness with the target, and the first that fits
// decides. The order matters around ShowsOtherAddress: a pair it knows ends the tests below, but
// not the two for numbers above.
bool TlsMsg::IsSuspiciousLink(const TLink &link, TBlock target, TBlock name) {
  const TBlockUrl &url = link.Url;
  constexpr size_t longPath = 16;
  if (IsSuspiciousIpLink(url, longPath, Links->Count())) return true;
  // A host that spells out a number, as "10-20-30-40.example.net".
  if (ExecRegex(url.Host, "^([12]?[0-9]{1,2}[-\\.]){4}")) return true;
  bool known = false;
  if (ShowsOtherAddress(link, known)) return true;
  if (known) return false;
  const auto isOneOf = [&](std::string_view domain) { return BlockCompareStr(url.Domain, domain); };
  // A second "//" means that another address stands within this one. The target's own domain and
  // the advertising parties may do that.
  if (BlockStrCount(url.Url, "//") >= 2 && !BlockCompare(url.Domain, target) && !BlockContainStr(url.Host, "..") &&
      std::none_of(std::begin(AdvertisingDomains), std::end(AdvertisingDomains), isOneOf))
    return true;
  if (ExecRegex(url.Url, "/ +/") || IsNotEmptyBlock(url.Port)) return true;
  const TBlock afterTarget = Behind(url.Host, target), afterName = Behind(url.Host, name);
  if (IsNotEmptyBlock(afterTarget) && (*afterTarget.Ptr == '-' || *afterTarget.Ptr == '.')) return true;
  TBlock afterDash;
  // "bank-login.example.net" has a dash right behind the name and is suspicious;
  // "bank-media.example.net" is let through because "media." follows its first dash.
  BlockAfterChar(url.Host, '-', false, afterDash);
  if (IsNotEmptyBlock(afterName) && *afterName.Ptr == '-' && !BlockBeginByStr(afterDash, MediaHost)) return true;
  TBlock ownPart, label, rest = url.Domain;
  // "bank.com" gives "bank". A plain http link with that in its path is suspicious, whatever its
  // host.
  BlockBeforeLastChar(target, '.', false, ownPart);
  if (url.Protocol == upHttp && IsNotEmptyBlock(ownPart) && BlockContain(url.Path, ownPart)) return true;
  BlockBeforeChar(rest, label, '.');
  return IsNotEmptyBlock(label) && DiffersInFirstLetter(label, name);
}

/// `known`: the two belong together, and nothing else about the link counts.
bool TlsMsg::ShowsOtherAddress(const TLink &link, bool &known) {
  constexpr int32_t longQuery = 64;
  const TBlockUrl &url = link.Url;
  // Only the first text of the link is looked at, and it must be an address itself.
  if (link.Texts.Count() == 0 || !isBlockUrl(link.Texts[0])) return false;
  TBlockUrl shown;
  BlockUrlParse(link.Texts[0], Dico, shown);
  const bool otherDomain = !BlockCompare(shown.Domain, url.Domain);
  // A link that shows https but doesn't use it passes here only if both domains are the same and
  // also the sender's.
  if (shown.Protocol == upHttps && url.Protocol != upHttps &&
      (otherDomain || !BlockCompare(url.Domain, FromBox.Domain)))
    return true;
  TBlock linkEnding, shownEnding;
  ExtractUrlTld(url.Url, Dico, linkEnding);
  ExtractUrlTld(shown.Url, Dico, shownEnding);
  // Domains can be compared only if both addresses have an ending that the dictionary knows.
  if (IsEmptyBlock(linkEnding) || IsEmptyBlock(shownEnding)) return false;
  // The pair may stand in the dictionary in either order.
  known = Dico->HashFind("NoPhishing4", url.Domain.Str() + ":" + shown.Domain.Str()) ||
          Dico->HashFind("NoPhishing4", shown.Domain.Str() + ":" + url.Domain.Str());
  // A link with a query of 64 characters or more isn't counted, even if the domains differ.
  return !known && otherDomain && shown.Protocol != upJavascript && url.Query.Len < longQuery;
}

/// Families of forged messages that their rules know by more than links.
bool TlsMsg::CheckDeepPhishing() {
  bool found = false;
  // Each line names a section with the rules of one family. Their sum only decides whether the
  // family is found; the points added are those of this line.
  for (const TLsLine &line : Dico->Lines("DeepPhishing")) {
    const std::string family = Dico->LineStringBlock(&line).Str();
    if (DeepPhishingScore(family) <= 0) continue;
    AddPhishing(line.Score, family, "DeepPhishing");
    found = true;
  }
  return found;
}

int32_t TlsMsg::DeepPhishingScore(const std::string &family) {
  constexpr int32_t mostText = 4096, mostWords = 200;
  int32_t sum = 0;
  const std::string words = family + "-Hash";
  // The words are looked up only if the first 4096 characters of the text hold something like "
  // ab-12-345-", and then only the first 200 of them.
  if (Dico->SectionByName(words) && ExecRegex(TBlock(HtmlText.data(), std::min(TBlock(HtmlText).Len, mostText)),
                                              "(?i)[ :][a-z]{2}\\-\\d{2,4}\\-\\d{2,4}\\-")) {
    if (const TLsLine *line = Dico->HashFindList(words, BodyWords, std::min(BodyWords.Count(), mostWords), false))
      sum += line->Score;
  }
  TBlock name;
  for (const TLsLine &line : Dico->Lines(family))
    if (line.Score > 0 && EvalRuleLine(line, name) > 0) sum += line.Score;
  // Exceptions come in a second pass, after all that speaks for the family is summed, because the
  // loop ends once the sum is used up. 30 and 20 make 50, an exception of -60 leaves -10, and the
  // family isn't found.
  for (const TLsLine &line : Dico->Lines(family)) {
    if (sum <= 0) break;
    if (line.Score <= 0 && EvalRuleLine(line, name) > 0) sum += line.Score;
  }
  return sum;
}
