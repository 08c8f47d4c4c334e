/*
 * Turns the scoring library's list of findings into a few sentences for the writer of the message.
 * SpamReasons cuts the list up with NextFinding, looks each finding up in Known by the beginning
 * of its name, and adds its points to the reason with the same text. For findings that carry a
 * line of a dictionary, AsWritten searches the message for what it really says; without a hit the
 * finding is dropped. In the end the reasons are sorted by points, and the heaviest become
 * localized sentences.
 */
#include "deliverability/SpamReasons.h"
#include "engine/blocks/CharTables.h"
#include "engine/scoring/message/ParsedMsg.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include <algorithm>
#include <charconv>

namespace {

// Compared with the sum of all findings that share a text, so two findings of 5 points each just
// reach it.
constexpr int FewestPoints = 10; // what weighs less isn't worth a change
constexpr size_t MostReasons = 5, MostWords = 4;

// The order of the rows matters wherever one Begin starts another: "=" also fits whatever begins
// with "=&" or "=!", so it must stand below them.
struct TKnownCause {
  std::string_view Begin; // of the finding's name
  const char *Text;
};

/// The first that fits counts. Findings that nobody can change by writing otherwise aren't here.
constexpr TKnownCause Known[] = {
    {"=:httptxtdiff", "qsLSTestForgedLink"},
    {"=&", "qsLSTestSubjectWords"},
    {"=@", "qsLSTestNameWords"},
    {"=!", "qsLSTestDisguised"},
    {"=#", "qsLSTestLinkAddress"},
    {"=", "qsLSTestWords"},
    {"$Guilty", "qsLSTestDisguised"},
    {"Forged phrase", "qsLSTestDisguised"},
    {"Forged words", "qsLSTestDisguised"},
    {"Sad words", "qsLSTestDisguised"},
    {"$Hard word", "qsLSTestDisguised"},
    {"$Hot subject", "qsLSTestDisguised"},
    {"suspect subject", "qsLSTestSubjectSigns"},
    {"^SubjectTail", "qsLSTestSubjectSigns"},
    {"Empty subject", "qsLSTestNoSubject"},
    {"^Shouting ", "qsLSTestCapitals"},
    {"^PictureOnly", "qsLSTestPictures"},
    {"image only", "qsLSTestPictures"},
    {"Embed image", "qsLSTestPictures"},
    {"Clickable image", "qsLSTestPictures"},
    {"Heading clickable", "qsLSTestPictures"},
    {"$Invisible", "qsLSTestHiddenText"},
    {"$INVISIBLE", "qsLSTestHiddenText"},
    {"$Forged HTTPS", "qsLSTestForgedLink"},
    {"$Forged ip", "qsLSTestForgedLink"},
    {"$Forged Link", "qsLSTestForgedLink"},
    {"^OtherShop", "qsLSTestForgedLink"},
    {"$Phishing", "qsLSTestForgedLink"},
    {"$Hid", "qsLSTestForgedLink"},
    {"^ShortenedLink", "qsLSTestShortLink"},
    {"^FreeHost", "qsLSTestShortLink"},
    {"$IP url", "qsLSTestLinkAddress"},
    {"$Suspicious URL", "qsLSTestLinkAddress"},
    {"^IpHost", "qsLSTestLinkAddress"},
    {"user in link", "qsLSTestLinkAddress"},
    {"DomainWords", "qsLSTestLinkAddress"},
    {"SummerRegex", "qsLSTestLinkAddress"},
    {"$Early spring", "qsLSTestLinkAddress"},
    {"Url TLD", "qsLSTestCheapDomain"},
    {"^CheapDomain", "qsLSTestCheapDomain"},
    {"incorrect <", "qsLSTestBrokenPage"},
    {"Many bad tags", "qsLSTestBrokenPage"},
    {"$Style", "qsLSTestBrokenPage"},
    {"$Encoded", "qsLSTestBrokenPage"},
    {"Antibayes Comment", "qsLSTestBrokenPage"},
    {"$Subst", "qsLSTestEmptyField"},
    {"Empty body", "qsLSTestEmptyBody"},
    {"^HighPriority", "qsLSTestPriority"},
    {"^NoName", "qsLSTestNoName"},
    {"^AddressAsName", "qsLSTestNoName"},
    {"^ShoutingName", "qsLSTestLoudName"},
    {"^DecoratedName", "qsLSTestLoudName"},
    {"^OtherReply", "qsLSTestOtherReply"},
    {"^Undisclosed", "qsLSTestNoReader"},
    {"mising TO", "qsLSTestNoReader"},
    {"OfferMarks", "qsLSTestOfferMarks"},
    {"^BigMoney", "qsLSTestBigMoney"},
    {"^FontColours", "qsLSTestRedText"},
    {"^TellsTheLaw", "qsLSTestExcuses"},
    {"^Adv", "qsLSTestExcuses"},
    {"*", "qsLSTestWholeText"},
};

struct TFinding {
  std::string_view Name;
  int Points = 0;
};

/// Cuts the next one off. Names may hold brackets and semicolons, points only follow the last bracket.
bool NextFinding(std::string_view &cause, TFinding &finding) {
  // A bracket that fails one of the tests is taken as part of the name, and the search goes on to
  // the next one: "a (b);c (5)" gives the name "a (b);c" with 5 points.
  for (size_t end = cause.find(')'); end != std::string_view::npos; end = cause.find(')', end + 1)) {
    if (end + 1 < cause.size() && cause[end + 1] != ';') continue;
    const size_t open = cause.rfind(" (", end);
    if (open == std::string_view::npos) continue;
    const char *const last = cause.data() + end;
    const auto [rest, error] = std::from_chars(cause.data() + open + 2, last, finding.Points);
    if (error != std::errc() || rest != last) continue;
    finding.Name = cause.substr(0, open);
    // A count before the name is dropped: "2x$Subst vars" has one digit and then "x", so "$Subst
    // vars" stays, which the table knows. A name without leading digits stays whole.
    const size_t digits = finding.Name.find_first_not_of("0123456789");
    if (digits > 0 && digits < finding.Name.size() && finding.Name[digits] == 'x')
      finding.Name.remove_prefix(digits + 1);
    // Takes the bracket and the semicolon; the last finding may have none, hence the limit.
    cause.remove_prefix(std::min(end + 2, cause.size()));
    return true;
  }
  return false;
}

char Folded(char c) { return static_cast<char>(LowerNoAccentTable[c]); }
bool IsLetter(char c) { return CharClassTable.Has(c, cbLower | cbUpper | cbDigit) || Folded(c) != c; }

size_t BehindBlanks(std::string_view text, size_t at) {
  while (at < text.size() && !IsLetter(text[at])) ++at;
  return at;
}

/// Where the words end that begin here, 0 when they don't. They may have anything but letters between them.
size_t EndOfWords(std::string_view text, size_t at, std::string_view words) {
  // The words must be in folded form already, as only the text is folded here. A blank in them
  // needs at least one character between the words of the text, and the last word is followed to
  // its end: "click here" in "click - hereby!" ends at 14, behind "hereby".
  for (const char c : words) {
    const size_t next = c == ' ' ? BehindBlanks(text, at) : at + 1;
    if (c == ' ' ? next == at : at >= text.size() || Folded(text[at]) != c) return 0;
    at = next;
  }
  while (at < text.size() && IsLetter(text[at])) ++at;
  return at;
}

/// The same for a line of the dictionary, "order|buy+now".
size_t EndOfLine(std::string_view text, size_t at, std::string_view line) {
  const size_t plus = std::min(line.find('+'), line.size());
  std::string_view choices = line.substr(0, plus);
  while (!choices.empty()) {
    // The choices before the plus are tried in turn, and one counts only if what stands behind the
    // plus fits the next word of the text. For "order|buy+now" and "buy, now", "order" fails,
    // "buy" ends at 3, the next word begins at 5 and "now" ends at 8.
    const size_t bar = std::min(choices.find('|'), choices.size());
    size_t end = EndOfWords(text, at, choices.substr(0, bar));
    if (end > 0 && plus < line.size()) end = EndOfLine(text, BehindBlanks(text, end), line.substr(plus + 1));
    if (end > 0) return end;
    choices.remove_prefix(std::min(bar + 1, choices.size()));
  }
  return 0;
}

/// What the text writes for such a line; empty when it isn't there.
std::string AsWritten(std::string_view line, std::string_view text) {
  if (line.ends_with("...")) line.remove_suffix(3);
  line = line.substr(0, line.find_first_of(">,"));
  for (size_t at = 0; at < text.size(); ++at) {
    // Begins only at the start of a word, so that "order" isn't found within "border".
    if (at > 0 && IsLetter(text[at - 1])) continue;
    if (const size_t end = EndOfLine(text, at, line)) return DecodeText(text.substr(at, end - at), WindowsCodePage);
  }
  return "";
}

struct TReason {
  const char *Text;
  int Points = 0;
  std::vector<std::string> Words;
};

std::string Sentence(const TReason &reason) {
  std::string words;
  for (size_t i = 0; i < std::min(reason.Words.size(), MostWords); ++i)
    words += (i > 0 ? ", " : "") + LocFormat("qsLSTestQuoted", reason.Words[i]);
  return reason.Words.empty() ? Loc(reason.Text) : LocFormat(reason.Text, words);
}

} // namespace

std::vector<std::string> SpamReasons(std::string_view cause, std::string_view message) {
  TParsedMsg parsed;
  parsed.LoadFromBlock(message, true);
  const std::string subject = parsed.Subject.Str(), name = parsed.FromBox.Name.Str(), body = parsed.BodyText.Str();

  std::vector<TReason> reasons;
  for (TFinding finding; NextFinding(cause, finding);) {
    // The blank added to the name lets a Begin that ends in one fit a whole word only: "^Shouting
    // " takes "^Shouting" but not "^ShoutingName", which has its own row.
    const auto known = std::find_if(std::begin(Known), std::end(Known), [&](const TKnownCause &one) {
      return (std::string(finding.Name) + " ").starts_with(one.Begin);
    });
    if (known == std::end(Known) || finding.Points <= 0) continue;
    const std::string_view text = known->Text;
    std::string word;
    if (text == "qsLSTestWords" || text == "qsLSTestSubjectWords" || text == "qsLSTestNameWords") {
      // What follows Begin is the line of the dictionary. Begin can't be longer than the name here
      // because the rows with these texts don't end in a blank; one that did could make substr
      // throw.
      std::string_view line = finding.Name.substr(known->Begin.size());
      if (line.starts_with(':')) line.remove_prefix(1); // in a link or beside a picture
      word = AsWritten(line, text == "qsLSTestWords" ? body : text == "qsLSTestSubjectWords" ? subject : name);
      if (word.empty()) continue;
    }
    auto reason = std::find_if(reasons.begin(), reasons.end(), [&](const TReason &one) { return text == one.Text; });
    if (reason == reasons.end()) reason = reasons.insert(reason, {known->Text, 0, {}});
    reason->Points += finding.Points;
    if (!word.empty() && std::find(reason->Words.begin(), reason->Words.end(), word) == reason->Words.end())
      reason->Words.push_back(std::move(word));
  }
  // Stable, so that reasons with equal points keep the order in which the library named them.
  std::stable_sort(reasons.begin(), reasons.end(),
                   [](const TReason &a, const TReason &b) { return a.Points > b.Points; });

  std::vector<std::string> sentences;
  for (const TReason &reason : reasons)
    if (reason.Points >= FewestPoints && sentences.size() < MostReasons) sentences.push_back(Sentence(reason));
  return sentences;
}
