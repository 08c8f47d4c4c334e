// Where the links, pictures and phone numbers of a message lead.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/LsMsg.h"
#include "engine/scoring/words/FilterUtil.h"
#include <algorithm>
#include <cstring>

namespace {

/// Marks of a template or of a sloppy generator inside an address.
bool HoldsLooseBracket(TBlock url) {
  // A dot beside an angle bracket, with no blank or one between them.
  constexpr std::string_view marks[] = {"<.", "< .", ">.", ".>", ". >", ".<", ". <", "> ."};
  return std::any_of(std::begin(marks), std::end(marks),
                     [&](std::string_view mark) { return BlockContainStr(url, mark); });
}

/// A line "left=right" of words. Is the label made of them, with one of the left ones?
bool IsMadeOf(TBlock label, TBlock line) {
  TBlock left;
  BlockBeforeChar(line, left, '=');
  TBlockList needed, words;
  BlockToBlockList(left, needed, ',', true);
  BlockToBlockList(line, words, ',', true);
  // The left words may also serve as building blocks, but only a label that contains one of them
  // is tried at all.
  words.AddBlockList(needed, false, true);
  for (TBlock must : needed) {
    if (!BlockContain(label, must)) continue;
    TBlock rest = label;
    int32_t count = 0;
    // Takes words off the end of the label. A match gives its try back, while a miss costs one and
    // drops a letter, so one stray letter is forgiven and the second miss ends the search. With
    // "cheap=pills", "cheapxpills" loses "pills", then 'x', then "cheap".
    for (int budget = 2; budget > 0 && IsNotEmptyBlock(rest);) {
      --budget;
      const auto word = std::find_if(words.begin(), words.end(), [&](TBlock end) { return BlockEndBy(rest, end); });
      if (word != words.end()) {
        rest.Len -= word->Len;
        ++budget;
        ++count;
      } else if (budget > 0) {
        --rest.Len;
      }
    }
    // Nothing may be left over, and a single listed word isn't enough, as it may be an honest
    // name.
    if (rest.Len == 0 && count >= 2) return true;
  }
  return false;
}

/// "cheap-pills4you.example" is made of listed words.
const TLsLine *MatchDomainWords(const TLsDico &dico, std::string_view section, TBlock domain) {
  TBlock label;
  BlockBeforeChar(domain, label, '.');
  std::string text = label.Str();
  // Hyphens go first so that they don't cut the words apart, then the label ends at the first
  // character that isn't a letter: "cheap-pills4you" becomes "cheappills4you" and then
  // "cheappills".
  std::erase(text, '-');
  label = text;
  TBlock letters;
  BlockBeforeBitClear(label, cbLower | cbUpper, letters);
  for (const TLsLine &line : dico.Lines(section))
    if (IsMadeOf(letters, dico.LineStringBlock(&line))) return &line;
  return nullptr;
}

} // namespace

void TlsMsg::CheckBlackLinks() {
  // Reset before the early return, so that a message without links doesn't keep an old count.
  LinkKind5Count = 0;
  if (!Links) return;
  constexpr int32_t mostWords = 512, fewLinks = 6;
  TBlockList words;
  int32_t suspicions = 0, ipLinks = 0, randomHosts = 0;
  bool userInLink = false;
  for (int32_t i = Links->Count() - 1; i >= 0; --i) {
    const TBlockUrl &url = Links->GetLink(i)->Url;
    if ((url.IsWeb() || url.Protocol == upFtp) && IsNotEmptyBlock(url.User) && IsEmptyBlock(url.Password))
      userInLink = true;
    if (url.Protocol == upMailto) {
      ++LinkKind5Count;
      // Mail addresses are only counted; none of the tests for hosts and paths below applies to
      // them.
      continue;
    }
    if (IsBlockIpNumber(url.Host)) {
      ++ipLinks;
      if (IsEmptyBlock(url.Port) && IsEmptyBlock(url.Path)) ++suspicions;
    }
    for (TBlock text : {url.Path, url.Query})
      if (words.Count() < mostWords) GetBlockWordList(text, words, cbBlank | cbDash | cbNbsp | cbPunct);
    if (PlainHttpLinkCount < fewLinks && IsRandomHostUrl(url.Protocol == upHttp, url.Host, url.Tld, url.Domain))
      ++randomHosts;
    if (url.IsWeb() && HoldsLooseBracket(url.Url)) suspicions += 2;
  }
  AddScoreIf(userInLink, 60, "user in link");
  // With two or more numeric hosts that are nearly all bare, this score is withheld: three of them
  // with three suspicions give none. Four with one suspicion differ by 3 and score 50.
  if (ipLinks < 2 || std::abs(ipLinks - suspicions) > 1) SpamState.AddScore(50 * suspicions, "$Suspicious URL");
  // Every link has to be numeric, and mail addresses count as links here, so a single one of them
  // prevents the score.
  AddScoreIf(ipLinks == Links->Count() && (ipLinks == 2 || ipLinks == 3), 50, "$IP url");
  AddScoreIf(randomHosts > 0 && !Holds("No-EarlySpring"), 70, "$Early spring");
  if (Dico && Dico->MatchSectionByName("HrefWords", words, RecipientBox.Address) > 0) {
    Dico->ClearApproxCount("HrefWords");
    ScoreSectionLines("HrefWords", 0, "=#%s");
  }
  AddScoreIf(HasForgedLinks(), 100, "$Forged links");
  if (const int32_t kind = FindRecipientTracking()) SpamState.AddScore(50, "$Tracking " + std::to_string(kind));
}

/// Two links to "abc.example.com" and "xyz.example.com".
bool TlsMsg::HasForgedLinks() const {
  // Uses Links without a test of its own; CheckBlackLinks calls it after it has made sure of them.
  if (TextContext.Links.Count() != 2 || Links->Count() < 2) return false;
  const TBlockUrl &first = Links->GetLink(0)->Url, &second = Links->GetLink(1)->Url;
  if (first.Protocol != upHttp || second.Protocol != upHttp || !BlockCompare(first.Domain, second.Domain) ||
      BlockCompare(first.Host, second.Host))
    return false;
  const auto isShort = [](const TBlockUrl &url) {
    TBlock label;
    BlockUrlParentHost(url, label);
    // "www" has three letters too but is the usual label, so it is no sign of a made-up host.
    return label.Len == 3 && !BlockCompareStr(label, "www");
  };
  return isShort(first) && isShort(second);
}

void TlsMsg::CheckSummer() {
  if (!Dico) return;
  const bool checkWords = !Holds("No-DomainWords");
  for (int32_t i = LinkDomains.First(); i >= 0; LinkDomains.Next(i)) {
    TBlock domain;
    LinkDomains.getBlock(i, domain);
    if (checkWords) AddLine(MatchDomainWords(*Dico, "DomainWords", domain), "DomainWords");
    // The first black domain is proof enough and ends the loop. The hosts are still checked
    // afterwards. IsBlackDomain and CheckBlackHosts use Dico without a test and rely on the one
    // above.
    if (IsBlackDomain(domain, LinkDomains.GetRecord(i))) break;
  }
  CheckBlackHosts();
}

bool TlsMsg::IsBlackDomain(TBlock domain, const char *record) {
  const TLsLine *line = Dico->MatchRegex("DomainsRegex", domain);
  // A line with a score of 0 settles nothing, and the domain still goes to the digest search.
  if (line && line->Score != 0) {
    AddLine(line, "SummerRegex");
    return true;
  }
  TMD5Digest digest;
  // The record must begin with the 16 bytes of the domain's MD5 digest; nothing here tests its
  // length.
  std::memcpy(digest.data(), record, digest.size());
  return AddScoreIf(Dico->DigestSearch("BlackDomains", digest), 507, "Summer");
}

void TlsMsg::CheckBlackHosts() {
  if (!Links) return;
  for (int32_t i = Links->Count() - 1; i >= 0; --i)
    AddLine(Dico->HashFind("BlackHost", Links->GetLink(i)->Url.Host), "BlackHost");
}

void TlsMsg::CheckPhone() {
  if (!Dico) return;
  for (int32_t i = 0; i < Phones.Count(); ++i) {
    TBlock digits;
    Phones.getPhone(i, digits);
    AddLine(Dico->HashFind("BlackPhones", digits), "AGB");
  }
}

void TlsMsg::CheckTld() {
  if (!Dico || !Links) return;
  TBlockList endings;
  int32_t count = 0;
  Links->GetUrls(endings);
  int32_t sum = SumTldScores(endings, count);
  getImgList().GetUrls(endings);
  sum += SumTldScores(endings, count);
  // The average of links and pictures together, so many links don't weigh more than a few. The
  // division drops the fraction towards zero: -5 over 2 gives -2, and -1 over 2 gives 0, which is
  // no longer white.
  if (count > 0) sum /= count;
  // Set for this one score if it speaks for the message, and taken back at once so that later
  // scores aren't counted as white.
  SpamState.WhitePhase = sum < 0;
  SpamState.AddScore(sum, "Url TLD");
  SpamState.WhitePhase = false;
}

int32_t TlsMsg::SumTldScores(const TBlockList &endings, int32_t &count) {
  const TLsLine *unknown = Dico->HashFind("TLD", "unknown");
  int32_t sum = 0;
  for (TBlock ending : endings) {
    BlockAfterLastChar(ending, '.', false, ending);
    if (IsEmptyBlock(ending)) continue;
    ++count;
    const TLsLine *line = Dico->HashFind("TLD", ending);
    // Endings that aren't listed take the score of "unknown". If that line is missing too, they
    // add nothing but are still counted, which pulls the average towards zero.
    if (!line) line = unknown;
    if (line) sum += line->Score;
  }
  return sum;
}

int32_t TlsMsg::CountWhiteHrefs() {
  if (!Dico || !Links) return 0;
  Dico->ClearMatchCount("WhiteHrefUrl");
  Dico->ClearMatchCount("WhiteHrefDomain");
  for (int32_t i = Links->Count() - 1; i >= 0; --i) {
    const TBlockUrl &url = Links->GetLink(i)->Url;
    // An address in another one: the first only leads on.
    if (BlockStrCount(url.Url, "http:") >= 2) continue;
    Dico->CompareStringAll("WhiteHrefDomain", url.Host, false);
    Dico->CompareStringAll("WhiteHrefUrl", url.Url, false);
  }
  ScoreSectionLines("WhiteHrefDomain", 0, "=#%s");
  // Both sections are scored, but the caller gets only the result for the full addresses.
  return ScoreSectionLines("WhiteHrefUrl", 0, "=#%s");
}

void TlsMsg::CountWhiteImgs() {
  const TImgList &images = getImgList();
  if (!Dico || images.Count() == 0) return;
  Dico->ClearMatchCount("WhiteImgUrl");
  for (int32_t i = 0; i < images.Count(); ++i)
    if (const TLsLine *line = Dico->MatchFirstNamedRegex("WhiteImgUrl", images.GetImg(i)->Url.Url))
      Dico->AddMatches(*line, 1);
  ScoreSectionLines("WhiteImgUrl", 0, "=?%s");
}
