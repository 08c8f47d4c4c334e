#include "deliverability/bounces/QuotedMessage.h"
#include "deliverability/bounces/ForwardedCopy.h"
#include "deliverability/bounces/MailAddresses.h"
#include "shared/MessageProofs.h"
#include "shared/Strings.h"
#include "shared/TrackedAddress.h"
#include <algorithm>
#include <functional>
#include <memory>
#include <utility>

namespace {

constexpr std::string_view LineBreaks[] = {"\r\n ", "\r\n\t", "\n ", "\n\t", "=\r\n", "=\n"};

/// What follows a "?" up to the end of the address, which mail programs break into lines of headers and bodies.
std::string QueryAt(std::string_view text) {
  constexpr size_t Longest = 2000;
  std::string query;
  while (!text.empty() && query.size() < Longest) {
    const auto broken = std::ranges::find_if(LineBreaks, [&](std::string_view mark) { return text.starts_with(mark); });
    if (broken != std::end(LineBreaks)) {
      text.remove_prefix(broken->size());
      continue;
    }
    const char c = text.front();
    if (static_cast<uint8_t>(c) <= ' ' || c == '<' || c == '>' || c == '"' || c == '\'') break;
    query += c;
    text.remove_prefix(1);
  }
  return query;
}

/// It comes from outside, and is stored in lists.
bool IsCampaignId(std::string_view id) {
  constexpr size_t Longest = 64;
  return !id.empty() && id.size() <= Longest && std::ranges::all_of(id, [](char c) { return c > ' ' && c < 0x7F; });
}

TQuotedMessage FindIn(std::string_view text) {
  // The two forms of such addresses, and how Base64 of them begins.
  constexpr std::string_view Beginnings[] = {"3&", "2&", "Mw", "Mg"};
  int tries = 200; // more than newsletters have links
  for (size_t at = text.find('?'); at != text.npos && tries; at = text.find('?', at + 1)) {
    const std::string_view rest = text.substr(at + 1);
    if (std::ranges::none_of(Beginnings, [&](std::string_view begin) { return rest.starts_with(begin); })) continue;
    --tries;
    const auto address = ReadTrackedAddress(QueryAt(rest));
    if (address && !address->Recipient.empty() && IsCampaignId(address->Campaign))
      return {address->Campaign, address->Recipient};
  }
  return {};
}

/// Goes through the decoded texts of a mail, and of the mails in it, until one has what is looked for.
bool AnyPart(TParsedMsg &msg, int copies, const std::function<bool(std::string_view text)> &has) {
  for (TBlockPart *part : msg.Mime.Parts) {
    if (part == &msg.Mime && msg.Mime.GetPartCount() > 1) continue;
    const TBlock content = part->DecodeContent();
    if (has(content.View())) return true;
    if (!copies || !BlockCompareStr(part->MimeType, "message/rfc822")) continue;
    const auto copy = std::make_unique<TParsedMsg>(nullptr, ReturnedMail);
    copy->LoadFromBlock(content, true);
    copies /= 2; // half of them for those within this one
    if (AnyPart(*copy, copies, has)) return true;
  }
  return false;
}

/// Of the lines "Name: value" that a report consists of.
std::string FieldOf(std::string_view report, std::string_view name) {
  while (!report.empty()) {
    const std::string_view line = report.substr(0, report.find('\n'));
    report.remove_prefix(std::min(line.size() + 1, report.size()));
    if (line.size() > name.size() && line[name.size()] == ':' && BeginsNoCase(line, name))
      return Trim(line.substr(name.size() + 1));
  }
  return "";
}

std::string SenderOfCopy(TParsedMsg &msg) {
  for (TBlockPart *part : msg.Mime.Parts) {
    if (!BlockCompareStr(part->MimeType, "message/rfc822") && !BlockCompareStr(part->MimeType, "text/rfc822-headers"))
      continue;
    const TBlock content = part->DecodeContent();
    const auto copy = std::make_unique<TParsedMsg>(nullptr, ReturnedMail);
    copy->LoadFromBlock(content, true);
    return copy->FromBox.Address.Str();
  }
  return "";
}

} // namespace

TQuotedMessage FindQuotedMessage(TParsedMsg &msg, std::string_view mail) {
  if (TQuotedMessage found = FindIn(mail); !found.Campaign.empty()) return found;
  TQuotedMessage found;
  AnyPart(msg, MostCopies, [&](std::string_view text) { // what was encoded on its way
    found = FindIn(text);
    return !found.Campaign.empty();
  });
  return found;
}

std::vector<std::string> FindMessageIds(TParsedMsg &msg, std::string_view mail) {
  constexpr size_t most = 400;
  std::vector<std::string> ids = QuotedMessageIds(mail); // the returned mail's own id may look like one
  AnyPart(msg, MostCopies, [&](std::string_view text) {
    for (std::string &id : QuotedMessageIds(text))
      if (std::ranges::find(ids, id) == ids.end()) ids.push_back(std::move(id));
    return ids.size() > most;
  });
  return ids;
}

TComplaint ReadComplaint(TParsedMsg &msg) {
  constexpr std::string_view Kinds[] = {"abuse", "fraud", "opt-out", "opt-out-list", "other"};
  for (TBlockPart *part : msg.Mime.Parts) {
    if (!BlockCompareStr(part->MimeType, "message/feedback-report")) continue;
    const TBlock content = part->DecodeContent();
    const std::string kind = FieldOf(content.View(), "Feedback-Type");
    if (std::ranges::none_of(Kinds, [&](std::string_view known) { return EqualNoCase(kind, known); })) return {};
    TComplaint complaint{.Found = true, .Address = AddressWithin(FieldOf(content.View(), "Original-Rcpt-To"))};
    if (complaint.Address.empty()) CheckForwardedBounce(msg, complaint.Address, {AddressOfField(msg.ToBlock), "", ""});
    complaint.Sender = SenderOfCopy(msg);
    return complaint;
  }
  return {};
}
