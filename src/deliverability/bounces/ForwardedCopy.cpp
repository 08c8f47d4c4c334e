/*
 * Finds whom a report of failed delivery is about by reading the mail quoted in it.
 * CheckForwardedBounce looks for the copy among the attached parts, then behind a separator line
 * in the text, then around the preamble of a multipart mail. CheckForwardedBlockBounce parses the
 * copy, and ChooseAddress weighs its fields against what the report says. The two checks call each
 * other when a copy is a report itself or gives no usable address. The search is passed by
 * reference through this recursion, so its count of copies holds for the whole of it.
 */
#include "deliverability/bounces/ForwardedCopy.h"
#include "deliverability/bounces/MailAddresses.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/regex/RegExpr.h"
#include <algorithm>
#include <memory>

namespace {

/// Lines after which mail servers quote the failed mail, in Windows-1252.
constexpr std::string_view TForwardInfos[] = {
    "--- Below this line is a copy of the message.",
    "-- Original message follows --",
    "-- Original mail message --",
    "Copie de la source du courrier \xE9l\xE9"
    "ctronique incrimin\xE9.",
    "Message contents follow:",
    "------ This is a copy of the message's headers. ------",
    "The headers of the message sent from your address are shown below:",
    "--- The header of the original message is following. ---",
    "----- Original message -----",
    "lines of your original message follow:",
    "---------- A copy of the message begins below this line ----------",
    "--- Ci dessous, la copie du message.",
    "-----  Below this line is the subject and the header of the message.  -----",
    "------ This is a copy of the message, including all the headers. ------",
    "-- The header and top 20 lines of the message follows --",
};

// One sign is enough, as servers label the copy differently. The header alone will do, since the
// recipient is read from its fields.
bool HoldsCopy(const TParsedMsg &msg, const TBlockPart &part) {
  return &part == msg.Mime.ReturnedPart || BlockCompareStr(part.MimeType, "message/rfc822") ||
         BlockCompareStr(part.Extension, "eml") || BlockCompareStr(part.MimeType, "text/rfc822-headers");
}

/// The text that a server may have put the copy into.
TBlock TextWithCopy(TParsedMsg &msg) {
  if (msg.Mime.GetPartCount() == 1) return msg.Mime.GetPart(0)->DecodeContent();
  TBlock text;
  // A later text/plain part replaces an earlier one, so the last is searched.
  for (TBlockPart *part : msg.Mime.Parts)
    if (part->ContentTypeValue.View().find("text/plain") != std::string_view::npos) text = part->DecodeContent();
  return text;
}

TBlock AfterSeparator(TBlock text) {
  for (const std::string_view separator : TForwardInfos) {
    const size_t pos = text.View().find(separator);
    // A separator at the very end has no copy behind it, so the next one of the table gets its
    // turn. The table's order decides, not which separator stands first in the text.
    if (pos == std::string_view::npos || pos + separator.size() >= text.View().size()) continue;
    OffsetBlock(text, static_cast<int32_t>(pos + separator.size()));
    TrimLineStart(text);
    return text;
  }
  return {};
}

/// A multipart message in the middle of a text: its preamble shows where, its header stands in the lines above.
TBlock EmbeddedMultipart(TBlock text) {
  static const TRegExpr preambles[] = {
      TRegExpr("\\r?\\n\\r?\\nThis is a multi-part message in MIME format\\.\\r?\\n"),
      TRegExpr("\\r?\\n\\r?\\nIl s'agit d'un message \xE0 parties multiples au format MIME\\.\\r?\\n")};
  for (const TRegExpr &preamble : preambles) {
    TRegExpr expression(preamble.Program());
    if (!expression.ExecInPlace(text)) continue;
    // MatchPos counts from 1. The match begins with the line breaks before the preamble, so
    // `above` ends with the last line of the header.
    std::string_view above = text.View().substr(0, static_cast<size_t>(expression.MatchPos(0) - 1));
    above = above.substr(0, above.find_last_not_of(" \t\r\n") + 1);
    // Climbs line by line to the top of the header: it begins below an empty line or below one
    // with dashes, such as a boundary, which is then skipped.
    while (!above.empty()) {
      const size_t lineBreak = above.rfind('\n');
      const size_t start = lineBreak == std::string_view::npos ? 0 : lineBreak + 1;
      const std::string_view line = above.substr(start);
      if (line.empty() || line == "\r" || line.starts_with("--")) {
        OffsetBlock(text, static_cast<int32_t>(start));
        BlockLeftTrimChars(text, "\t\n\r ");
        TBlock skipped;
        if (text.View().starts_with("--")) MyBlockNextLine(text, skipped);
        return text;
      }
      above = above.substr(0, start ? start - 1 : 0);
    }
    // The climb reached the top of the text without a stop: no copy, and the other preamble isn't
    // tried.
    return {};
  }
  return {};
}

/// Removes the quote signs that a mail program put before each line.
std::string Unquoted(TBlock text) {
  std::string result;
  size_t prefix = 0;
  while (IsNotEmptyBlock(text)) {
    TBlock line;
    MyBlockNextLine(text, line);
    std::string_view shown = line.View();
    if (shown.starts_with('>')) {
      // The first quoted line sets how much is cut from all: "> From: a" gives 2, so ">   by host"
      // keeps two of its blanks and still continues the field above it. A line shorter than that
      // becomes empty.
      if (!prefix) prefix = std::min(shown.find_first_not_of("> "), shown.size());
      shown.remove_prefix(std::min(prefix, shown.size()));
    }
    result.append(shown).append("\r\n");
  }
  return result;
}

// AddressOfField gives only the first address of a field, so `to` and `cc` may hide further
// people; copy.Recipients is searched for those.
std::string ChooseAddress(const TParsedMsg &copy, const TForwardedSearch &search) {
  const std::string &dsnRecipient = search.DsnRecipient;
  const std::string to = AddressOfField(copy.ToBlock), cc = AddressOfField(copy.CcBlock);
  const std::string delivered = AddressOfField(copy.DeliveredTo);
  // With both fields filled, "To" alone would be a guess: Delivered-To settles it if it is one of
  // the two, then the report's own fields.
  if (!to.empty() && !cc.empty()) {
    if (!delivered.empty() && (to == delivered || cc == delivered)) return delivered;
    if (!dsnRecipient.empty() && (to == dsnRecipient || cc == dsnRecipient)) return dsnRecipient;
  }
  // Of several people in one field only the report knows who wasn't reached.
  for (const std::string &reported : {dsnRecipient, search.Reported})
    for (const TMailBox &box : copy.Recipients)
      if (!reported.empty() && BlockCompareStr(box.Address, reported)) return reported;
  for (const std::string &found : {to, cc, delivered})
    if (!found.empty()) return found;
  return dsnRecipient;
}

} // namespace

bool CheckForwardedBounce(TParsedMsg &msg, std::string &address, const TForwardedSearch &search, int depth) {
  if (depth > MaxCopyDepth) return false;
  bool found = false, attached = false;
  for (TBlockPart *part : msg.Mime.Parts) {
    // The mail itself may be in its own list of parts and must not count as its copy.
    if (part == &msg.Mime || !HoldsCopy(msg, *part)) continue;
    attached = true;
    found = CheckForwardedBlockBounce(part->DecodeContent(), address, search, depth);
  }
  // Once a part is attached the text isn't searched, even when that part named nobody.
  if (attached) return found;
  TBlock copy = AfterSeparator(TextWithCopy(msg));
  if (IsEmptyBlock(copy)) copy = EmbeddedMultipart(msg.BodyText);
  return IsNotEmptyBlock(copy) && CheckForwardedBlockBounce(copy, address, search, depth);
}

bool CheckForwardedBlockBounce(TBlock text, std::string &address, const TForwardedSearch &search, int depth) {
  // `depth` limits how deep copies are nested, this how many are read side by side: with 100 to
  // begin with, the 101st is refused.
  if (--search.Copies < 0) return false;
  const auto copy = std::make_unique<TParsedMsg>(nullptr, ReturnedMail);
  if (text.View().starts_with('>')) copy->LoadFromBlock(Unquoted(text), true);
  else copy->LoadFromBlock(text, true);
  // A report that somebody forwarded: the mail that failed is inside it.
  const bool isReport = search.DsnRecipient.empty() && copy->Mime.Has(bpReport);
  // If the mail inside names nobody, the report's own recipient is still tried below.
  if (isReport && CheckForwardedBounce(*copy, address, search, depth + 1)) return true;
  const std::string candidate = ChooseAddress(*copy, search);
  // A copy written to the mailbox that got the report can't be the one that failed, so the search
  // goes on inside it. For a report that was done above already.
  if (candidate.empty() || BlockCompareStr(candidate, search.ToAddress))
    return !isReport && CheckForwardedBounce(*copy, address, search, depth + 1);
  address = candidate;
  return true;
}

// Here the earliest separator counts, unlike in AfterSeparator. One that isn't found gives npos,
// the largest value, and leaves `end` alone.
TBlock TextBeforeCopy(TBlock text) {
  size_t end = text.View().size();
  for (const std::string_view separator : TForwardInfos) end = std::min(end, text.View().find(separator));
  return TBlock(text.View().substr(0, end));
}
