/*
 * Walks through a text and stops at the bytes where an address can show itself: a "<", a small "h"
 * or "w", and a dot. Next tries the matching reader there; one that succeeds sets the find and
 * moves next_ behind it, one that fails leaves next_ alone. A name is read backwards from its dot,
 * and start_, the place where the current call began, keeps it from reaching into the find before.
 * Finds made at a dot need the dictionary's suffixes and are moved together in the text itself, so
 * the text must be writable and outlast the finds.
 */
#include "engine/scoring/reading/DomainFinder.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"
#include <algorithm>

namespace {

// Accented letters count while a name is looked for, but Clean keeps only HostBytes of it, so they
// vanish from the find.
constexpr uint32_t writtenHostBytes = HostBytes | AllLetters;
constexpr std::string_view trailingMarks = ".,:;";

constexpr int longestSuffix = 4;
constexpr std::ptrdiff_t longestName = 255, longestJoinedName = 64, longestAuthority = 512;

/// Whether the host bytes from here on, whatever stands between them, begin with "http" or "www.".
bool BeginsLikeUrl(const char *from, const char *end) {
  // Fewer than four host bytes leave zeros here, which match neither beginning.
  char begin[4] = {};
  for (size_t count = 0; from < end && count < sizeof begin; ++from)
    if (HasClass(*from, writtenHostBytes)) begin[count++] = *from;
  const TBlock text(begin, sizeof begin);
  return BlockCompareStr(text, "http") || BlockCompareStr(text, "www.");
}

// "example.co.uk" gives the label "uk" and leaves "example.co"; without a dot the whole name is
// the label and nothing is left.
void CutLastLabel(std::string_view &name, std::string_view &label) {
  const size_t dot = name.rfind('.');
  label = name.substr(dot + 1); // npos + 1 is the start
  name = dot == std::string_view::npos ? std::string_view() : name.substr(0, dot);
}

} // namespace

/// What stands before the dot of a suffix.
struct TDomainFinder::TName {
  const char *Start = nullptr; // null: it can't be a domain
  bool HasLabels = false;      // more than one
  bool IsJoined = false;       // put together from pieces that begin like an address
};

TDomainFinder::TDomainFinder(TBlock text, const TLsDico *dico)
    : start_(text.Ptr), next_(text.Ptr), end_(text.Ptr + std::max(text.Len, 0)), dico_(dico) {}

bool TDomainFinder::Next(TBlock &domain) {
  domain = TBlock();
  start_ = next_;
  for (; next_ < end_; ++next_) {
    const char c = *next_;
    if (c == '<' && FindInBrackets(domain)) return true;
    if ((c == 'h' || c == 'w') && FindUrl(domain)) return true;
    if (c == '.' && FindDomain(domain)) return true;
  }
  return false;
}

/// "<http...>": everything up to the bracket.
bool TDomainFinder::FindInBrackets(TBlock &domain) {
  if (!BlockBeginByStr(Rest(), "<http")) return false;
  const char *greater = greater_.FindChar(next_, end_, '>');
  if (!greater) return false;
  domain = TBlock(next_ + 1, static_cast<int32_t>(greater - next_ - 1));
  next_ = greater + 1;
  return true;
}

bool TDomainFinder::FindUrl(TBlock &domain) {
  if (!BlockBeginByStr(Rest(), "http") && !BlockBeginByStr(Rest(), "www")) return false;
  const char *runEnd = EndOfRun(next_);
  TBlock authority(next_, static_cast<int32_t>(runEnd - next_));
  // The protocol's own slashes have to be passed first, or the search below would take them for
  // the start of the path.
  ParseBlockUrlProtocol(authority);
  const char *pathStart = hostEnd_.Find(authority.Ptr, [this](const char *from) {
    return std::find_if(from, end_, [](char c) { return c == '/' || c == '?'; });
  });
  // Without a domain there would be an address at the next letter again.
  if (std::min(pathStart, runEnd) - authority.Ptr > longestAuthority) return false;
  TBlockUrl url;
  BlockUrlParse(TBlock(next_, static_cast<int32_t>(std::min(pathStart, runEnd) - next_)), dico_, url);
  if (IsEmptyBlock(url.Domain)) return false;
  domain = TBlock(next_, static_cast<int32_t>(runEnd - next_));
  // Marks at the end belong to the sentence. next_ stops before them, so they are read again as
  // plain text.
  BlockRightTrimChars(domain, trailingMarks);
  next_ = domain.Ptr + domain.Len;
  return true;
}

/// "name.suffix", here at its dot.
bool TDomainFinder::FindDomain(TBlock &domain) {
  const char *suffixEnd = FindSuffix(next_);
  if (!suffixEnd) return false;
  const TName name = FindName(next_);
  if (!name.Start) return false;

  const char *run = std::find_if(suffixEnd, end_, [](char c) { return HasClass(c, UrlBytes); });
  const char *runEnd = EndOfRun(run);
  const char *domainEnd = suffixEnd;
  if (run < end_ && (*run == '/' || *run == '?')) {
    // The loop ends at the latest at the "/" or "?" that the run begins with, as neither is a
    // trailing mark.
    for (domainEnd = runEnd; trailingMarks.find(domainEnd[-1]) != std::string_view::npos;) --domainEnd;
  } else {
    // A "@" in a run that directly adjoins the suffix means that the name is the user part of a
    // mail address, not a domain.
    const char *at = run == suffixEnd ? at_.FindChar(run, end_, '@') : nullptr;
    if (at && at < runEnd) return false;
    if (!name.HasLabels && !name.IsJoined && !StandsAlone(next_ + 1, suffixEnd)) return false;
  }
  domain = Clean(name.Start, suffixEnd, domainEnd);
  next_ = domainEnd;
  return true;
}

bool TDomainFinder::IsSuffix(TBlock text) const { return dico_ && dico_->HashFind("Tld", text); }

/// Is "name.suffix" a domain in itself? Others might as well end a sentence.
bool TDomainFinder::StandsAlone(const char *suffix, const char *end) const {
  std::string text;
  std::copy_if(suffix, end, std::back_inserter(text), [](char c) { return HasClass(c, AsciiLetters | cbDigit); });
  return dico_ && dico_->HashFind("Tld2", text);
}

/// The end of the longest suffix behind the dot, null without one. Its letters may stand apart: ". c o m".
const char *TDomainFinder::FindSuffix(const char *dot) const {
  char text[longestSuffix];
  int length = 0;
  const char *found = nullptr;
  for (const char *p = dot + 1; p < end_ && HasClass(*p, AsciiLetters | cbDigit);) {
    for (; p < end_ && HasClass(*p, AsciiLetters | cbDigit); ++p) {
      // One byte too many ends the search with what was found by then. ".community" yields
      // nothing, because its first piece is never looked up.
      if (length == longestSuffix) return found;
      text[length++] = *p;
    }
    // Each piece is looked up together with those before it: ".c o m" is tried as "c", "co" and
    // "com", and the last hit counts.
    if (IsSuffix(TBlock(text, length))) found = p;
    if (p == end_ || *p == '/' || *p == '?') break;
    while (p < end_ && *p != '.' && !HasClass(*p, AsciiLetters | cbDigit)) ++p;
  }
  return found;
}

TDomainFinder::TName TDomainFinder::FindName(const char *dot) const {
  TName name;
  const char *end = dot;
  while (end > start_ && end[-1] == '.') --end;
  // Gaps and joined pieces are searched only this far back, which bounds the work done at each
  // dot.
  const char *farthest = end - std::min(end - start_, longestJoinedName);
  while (end > farthest && !HasClass(end[-1], writtenHostBytes)) --end;
  const char *start = end;
  while (start > start_ && end - start < longestName && HasClass(start[-1], writtenHostBytes)) --start;

  for (const char *p = start; p > farthest && !name.IsJoined;) {
    while (p > farthest && !HasClass(p[-1], writtenHostBytes)) --p;
    while (p > farthest && HasClass(p[-1], writtenHostBytes)) --p;
    name.IsJoined = BeginsLikeUrl(p, end);
    if (name.IsJoined) start = p;
  }
  while (start < end && *start == '.') ++start;

  std::string text;
  std::copy_if(start, end, std::back_inserter(text), [](char c) { return HasClass(c, writtenHostBytes); });
  name.HasLabels = text.find('.') != std::string::npos;
  std::string_view before = text, label;
  // Peels suffix labels off to reach the name's own label: "example.co" before ".uk" leaves
  // "example" where "co" is listed. A name made of suffixes alone ends with an empty label and
  // fails below.
  do CutLastLabel(before, label);
  while (!label.empty() && IsSuffix(label));
  // The own label needs two bytes and no dash at its ends, and labels before it at least one
  // letter, so "1.2.example" fails. A "@" directly in front marks a mail address.
  const bool isHost = label.size() >= 2 && label.front() != '-' && label.back() != '-' &&
                      (before.empty() || !BlockTestAllBitClear(before, AllLetters)) &&
                      (start == start_ || start[-1] != '@');
  if (isHost) name.Start = start;
  return name;
}

const char *TDomainFinder::EndOfRun(const char *from) {
  return runEnd_.Find(
      from, [this](const char *p) { return std::find_if(p, end_, [](char c) { return !HasClass(c, UrlBytes); }); });
}

/// Moves the bytes of the address together; spaces fill what that frees.
TBlock TDomainFinder::Clean(const char *start, const char *suffixEnd, const char *end) {
  TBlock host(start, static_cast<int32_t>(end - start));
  ParseBlockUrlProtocol(host);
  char *out = host.Writable();
  for (const char *p = host.Ptr; p < end; ++p)
    if (HasClass(*p, p < suffixEnd ? HostBytes : UrlBytes)) *out++ = *p;
  std::fill(out, const_cast<char *>(end), ' ');
  return TBlock(start, static_cast<int32_t>(out - start));
}

void BlockHostDomain(TBlock &text, const TLsDico *dico, TBlock &domain) {
  // A finder made anew keeps nothing from the call before; the position is carried on by the text
  // alone.
  TDomainFinder finder(text, dico);
  finder.Next(domain);
  text = finder.Rest();
}
