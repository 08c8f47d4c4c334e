// Could the oldest two servers of the trace have written their lines? Spam invents some to hide where it comes from.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/judging/LsMsg.h"
#include "engine/scoring/judging/QueueIds.h"
#include <algorithm>
#include <ctime>

namespace {

constexpr int32_t ForgedScore = 303;

/// How invented lines look. In the first one "IP" would be a name if a server had written it.
bool IsForgedRcvdLabo(const TBlockReceived *first, const TBlockReceived *second) {
  // Compared as a whole with the line's reduced form, where words such as "host", "IP" and "DATE"
  // stand for the real parts. A difference of one blank is enough to miss.
  constexpr std::string_view inventedLines[] = {
      "from [IP] by host;DATE",
      "from [IP] by host;NUM NUM",
      "from [IP] by dom;DATE",
      "from [IP] by dom;NUM NUM",
      "from (IP) by host with smtp for <@>;DATE",
      "from (IP) by dom with smtp for <@>;DATE",
      "from [IP] (port=NUM helo=IP) by host with esmtp id for @;DATE",
      "from [IP] (port=NUM helo=IP) by dom with esmtp id for @;DATE",
      "from [IP] (port=NUM helo=host) by host with esmtp id for @;DATE",
      "from [IP] (port=NUM helo=host) by dom with esmtp id for @;DATE",
      "from host (helo [IP]) by host () with id for <@>;DATE",
      "from host (helo [IP]) by dom () with id for <@>;DATE",
      "from [IP] by host with smtp;DATE",
      "from [IP] by dom with smtp;DATE",
      "from [IP] (port=helo=host) by host with esmtp id for @;DATE",
      "from [IP] (port=helo=host) by dom with esmtp id for @;DATE",
      "from [IP] (port=helo=IP) by host with esmtp id for @;DATE",
      "from [IP] (port=helo=IP) by dom with esmtp id for @;DATE",
      "from IP by host;DATE",
      "from IP by dom;DATE",
      "from IP by with smtp;DATE",
  };
  // Both hops are needed, since each rule below compares an address of one with the other. A first
  // hop from the local machine is left out.
  if (!first || !second || BlockCompareStr(first->FromIp, "127.0.0.1")) return false;
  if (BlockCompare(first->FromIp, second->FromIp) &&
      (std::find(std::begin(inventedLines), std::end(inventedLines), first->Adn) != std::end(inventedLines) ||
       (first->Adn == "from IP by host with http;DATE" && BlockBeginByStr(first->By, "www-us00"))))
    return true;
  // Here the addresses link up instead of repeating: the server of the first line is the sender
  // that the second one names.
  return BlockCompare(first->By, second->FromIp) && first->Adn == "from IP by IP;DATE";
}

bool IsLowSmtpSvc(const TBlockReceived &line) {
  return BlockContainStr(line.With, "Microsoft SMTPSVC") &&
         (IsNotEmptyBlock(line.For) || BlockBeginByStr(line.From, "unknown ("));
}

/// "20 Oct 2005 08:01:02.0345 (UTC) FILETIME=[low:high]": both say the same?
bool IsArrivalTime(TBlock value) {
  TRegExpr form =
      NewRegex("[0-9]+ (Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec) [0-9]{4} [0-9]{2}:[0-9]{2}:[0-9]{2}\\."
               "[0-9]{4} \\(UTC\\) FILETIME=\\[([0-9A-F]{8}):([0-9A-F]{8})\\]$");
  if (!form.ExecInPlace(value)) return false;
  // The text has the low half first, so group 3 goes into the upper 32 bits and group 2 into the
  // lower.
  const uint64_t fileTime = uint64_t{BlockToHexa(form.Match(3))} << 32 | BlockToHexa(form.Match(2));
  const TTime time = Ft2Tt(fileTime);
  // Day numbers counted from the end of 1899, where 25569 is 1 January 1970. The difference of
  // 7305 days makes the earliest accepted day 1 January 1990.
  constexpr TTime day = 86400, firstDay = (32874 - 25569) * day;
  if (time < firstDay || time > ttToday() + 1000 * day) return false;
  char milliseconds[8];
  // File times count steps of 100 nanoseconds, so 10,000 of them are a millisecond. A rest of 345
  // is written as ".0345", the four digits that the form asks for.
  std::snprintf(milliseconds, sizeof milliseconds, ".0%03d", static_cast<int>(fileTime / 10'000 % 1000));
  // Only the beginning is compared, because the zone and the file time follow in the value.
  return BlockBeginByStr(value, ttToStr("dd mmm yyyy hh:nn:ss", time) + milliseconds);
}

} // namespace

void TlsMsg::CheckReceived() {
  if (ReceivedLines.Count() == 0) return;
  AddScoreIf(IsForgedRcvdLabo(FirstHop, SecondHop) && !Holds("No-ForgedRcvdLabo"), ForgedScore, "$Forged rcvd/labo");
  std::string server;
  // Both hops are judged on their own, so a trace can earn this score twice, besides the one for
  // its form. ForgedQueueId clears the shared string at each call.
  if (ForgedQueueId(FirstHop, server)) SpamState.AddScore(ForgedScore, "$Forged rcvd " + server);
  if (ForgedQueueId(SecondHop, server)) SpamState.AddScore(ForgedScore, "$Forged labo " + server);
  CheckHotmail();
  AddScoreIf(FirstHop && IsLowSmtpSvc(*FirstHop), 60, "LoSMTPSVC");
}

bool TlsMsg::ForgedQueueId(const TBlockReceived *line, std::string &server) {
  server.clear();
  if (!line || IsEmptyBlock(line->Id)) return false;
  // The message's own date stands in when the line has none.
  TTime time = MsgDate.UtcTime;
  std::string text = line->Date.Str(); // parsing folds it
  if (!text.empty()) {
    TBlockDate date;
    ParseBlockDate(text, date);
    time = date.UtcTime;
  }
  // The switch doesn't end the check: Sendmail identifiers are still judged.
  server = ForgedQueueServer({line->Id, line->By, line->With, time}, Holds("No-ForgedExim"));
  return !server.empty();
}

// One missing mark is forgiven; the score needs two.
bool TlsMsg::CheckHotmail() { return AddScoreIf(HotmailForgery() >= 2, 200, "$Fgd Hotmail"); }

/// How many marks are missing that this web mail always leaves.
int32_t TlsMsg::HotmailForgery() {
  if (!FirstHop) return 0;
  const TBlock value = FirstHop->Value;
  const bool dav = BlockContainStr(value, "with DAV;");
  // Zero also means that the first hop doesn't look like this web mail at all, so nothing is
  // expected of it.
  if (!dav && !(BlockContainStr(value, "with HTTP") && ExecRegex(value, "by by[0-9]+"))) return 0;
  int32_t missing = 0;
  // Counts a missing mark and hands the condition back, so that a test which depends on it can be
  // skipped instead of counting the same gap again.
  const auto need = [&](bool there) {
    missing += !there;
    return there;
  };
  TBlock sender, email, address, arrival;
  need(ReadHeaderField("x-sender", sender));
  need(ReadHeaderField("x-originating-email", email));
  need(BlockCompareStr(email, "[" + sender.Str() + "]"));
  if (need(ReadHeaderField("x-originating-ip", address))) {
    BlockUnWrap(address, '[', ']');
    TIp ip;
    ip.SetBlock(address);
    need(!ip.Invalid);
  }
  if (need(ReadHeaderField("x-originalArrivalTime", arrival))) need(IsArrivalTime(arrival));
  need(SecondHop && BlockBeginByStr(SecondHop->Value, "from mail pickup service by"));
  TBlock from;
  BlockAfterStr(value, "from", true, from);
  BlockBeforeStr(from, "by", true, address);
  need(IsBlockIpNumber(address));

  if (dav) {
    need(BlockEndByStr(value, "+0000"));
    TBlock host;
    // The message identifier has to begin with the same host, but only if it begins with "BAY" at
    // all.
    if (need(ExecRegex(value, "(?i)by (BAY[0-9]+\\-DAV[0-9]+)", host, 0)) && BlockBeginByStr(MsgIdBlock, "BAY"))
      need(BlockBegin(MsgIdBlock, host));
    return missing;
  }
  need(BlockContainStr(value, "GMT"));
  TRegExpr hosts = NewRegex("by by([0-9]+)fd\\.bay([0-9]+)\\..* with HTTP");
  TBlock number;
  // Two separate results rather than one joined condition, so that both marks are counted even
  // when the first is missing.
  const bool named = need(hosts.ExecInPlace(value)),
             numbered = need(ExecRegex(MsgIdBlock, "^BAY([0-9]+)\\-F[0-9]+", number, 0));
  if (!named) return missing;
  const int32_t first = BlockToInt(hosts.Match(1), 0);
  // In "by by12fd.bay12.x with HTTP" both numbers must be 12, and "BAY12-F3" in the message
  // identifier must repeat it. With "BAY7-F3" just the last test fails, which adds one mark.
  need(first == BlockToInt(hosts.Match(2), 0));
  need((first >= 1 && first <= 29) || (first >= 100 && first <= 199));
  if (numbered) need(BlockToInt(number, 0) == first);
  return missing;
}
