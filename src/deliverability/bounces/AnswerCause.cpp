/*
 * Picks the code that tells best why a server refused a message. CauseOfAnswer keeps a code that
 * is specific; otherwise CodeOfWords looks through the words, and the code it finds replaces the
 * given one. Words that say that nobody is there can't replace a code that begins with 4 or one
 * that says so already.
 */
#include "deliverability/bounces/AnswerCause.h"
#include "engine/regex/RegExpr.h"
#include <algorithm>
#include <iterator>

namespace {

/// None when the words fit no cause.
const char *CodeOfWords(TBlock text) {
  static const struct {
    TRegExpr Words;
    const char *Code;
  } causes[] = {
      // Of the company's own address or server, which may fail for an hour.
      {TRegExpr("(?i)(^|[^o][ \\-])sender|verif(y|ication) failed|mail from|[^a-z](helo|ehlo)|ip address|"
                "client host|your (ip|server|host|domain|mail server)|invalid dns|resource record"),
       "5.7.1"},
      {TRegExpr("(?i)(quota|storage|mailbox|inbox)[a-z ,']*(exceed|full|over ?(quota|limit))|over ?quota|"
                "(insufficient|not enough) (disk |storage )?space"),
       "5.2.2"},
      {TRegExpr("(?i)(message|size|mail)[a-z ]*(too (large|big)|exceeds|limit exceeded)"), "5.3.4"},
      {TRegExpr("(?i)spam|block(ed|ing|list)|black ?list|junk|policy|reputation|content (rejected|filter)|virus|"
                "access denied|not authori[sz]ed|[^a-z](spf|dkim|dmarc|ptr)[^a-z]|reverse|authenticat|"
                "relay([^ ]| [^r]|$)|(not |un)verif|too many|rate limit|violation|prohibit|"
                "sending[^.\n]{0,60}(reject|mismatch)"),
       "5.7.1"},
      {TRegExpr("(?i)temporar|try again later"), "4.4.1"},
      {TRegExpr("(?i)(user|recipient|address|mailbox|account|alias)[^.\n]{0,60}(unknown|not found|n[o']t exist|"
                "not exist|disabled|inactive|invalid|not known)|(unknown|invalid|no such|no) "
                "(local |virtual )?(user|recipient|address|mailbox|account)|user doesn't have a"),
       "5.1.1"},
      {TRegExpr("(?i)(host|domain)( name)?[^.\n]{0,60}(unknown|not found|not exist|n't exist|n't receive)|"
                "name service error|no relevant answers|null mx"),
       "5.1.2"},
      {TRegExpr("(?i)timed out|timeout exceeded|not reachable|no route to|unable to connect|giving up"), "4.4.1"}};
  // The first row that matches wins, so the rows for missing people stand behind those for full
  // mailboxes, size and policy: "mailbox unknown, blocked by policy" gives 5.7.1 and not 5.1.1.
  for (const auto &[words, code] : causes)
    if (words.Matches(text)) return code;
  return nullptr;
}

/// "5.2.2" and the like say one thing.
bool IsForAnything(std::string_view code) {
  constexpr std::string_view codes[] = {"", "5.0.0", "4.0.0", "4.3.0", "5.1.0", "5.2.0", "5.3.0", "5.5.0"};
  // Codes without a dot, such as "550", and codes for a missing person count as vague too, so that
  // the words may overrule them.
  return code.find('.') == code.npos || SaysNobodyIsThere(code) || std::ranges::find(codes, code) != std::end(codes);
}

} // namespace

bool SaysNobodyIsThere(std::string_view code) {
  // Compared as a whole, so a plain "550" doesn't say it.
  constexpr std::string_view codes[] = {"511",   "512",   "513",   "516",    "5.1.1",
                                        "5.1.2", "5.1.3", "5.1.6", "5.1.10", "5.2.1"};
  return std::ranges::find(codes, code) != std::end(codes);
}

std::string CauseOfAnswer(const std::string &code, std::string_view words) {
  // "550" with "Mailbox quota exceeded" becomes 5.2.2, and "5.1.1" with "rejected as spam" becomes
  // 5.7.1, but "450" with "user unknown" stays 450.
  const char *const said = IsForAnything(code) ? CodeOfWords(TBlock(words)) : nullptr;
  if (!said) return code;
  // Who can't be reached just now isn't gone.
  return SaysNobodyIsThere(said) && (code.starts_with('4') || SaysNobodyIsThere(code)) ? code : said;
}
