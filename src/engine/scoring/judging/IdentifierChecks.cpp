// Mail programs write identifiers and dates in forms of their own. Whoever only imitates such a program seldom gets all
// of them right: the clock in an identifier, the address of the computer, the order of the numbers.
#include "engine/blocks/BlockDecode.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/judging/LsMsg.h"
#include <algorithm>
#include <cstdlib>

namespace {

constexpr int32_t Forged = 300;
// Times here are in seconds. The Hour in ContentIdCheck.cpp counts steps of 100 nanoseconds, so
// the two must not be mixed.
constexpr TTime Minute = 60, Hour = 3600, Day = 86400;

bool CaseEndBy(TBlock text, std::string_view end) { return text.View().ends_with(end); }

TBlock BeforeAt(TBlock text) {
  TBlock before;
  BlockBeforeChar(text, before, '@');
  return before;
}

// Returns the whole text if `end` isn't in it. CheckIdHoldsRecipient needs this for identifiers
// without '$'.
TBlock Before(TBlock text, std::string_view end) {
  const int32_t place = BlockStrPos(text, end);
  if (place >= 0) text.Len = place;
  return text;
}

/// Milliseconds of a count of 100 nanoseconds.
uint64_t Milliseconds(uint64_t fileTime) { return fileTime / 10'000; }

} // namespace

void TlsMsg::CheckMessageId() {
  if (IsEmptyBlock(MessageIdBlock)) return;
  const TBlock from = FromBox.Address, recipient = RecipientBox.Address;
  if (IsNotEmptyBlock(from) && BlockCompare(from, recipient) && BlockEndBy(MsgIdBlock, from)) {
    const TBlock before(MsgIdBlock.Ptr, MsgIdBlock.Len - from.Len);
    AddScoreIf(IsNotEmptyBlock(before) && BlockTestAllBitSet(before, cbLower | cbUpper | cbDigit), Forged, "$SMI");
  }
  // The two hosts must differ, or an identifier with the recipient's host could just as well be
  // the sender's own.
  if (IsNotEmptyBlock(FromBlock) && IsNotEmptyBlock(ToBlock) && IsNotEmptyBlock(RecipientBox.Host) &&
      IsNotEmptyBlock(FromBox.Host) && !BlockCompare(RecipientBox.Host, FromBox.Host) &&
      BlockBeginByStr(MailerBlock, "Apple Mail")) {
    TRegExpr id =
        NewRegex("^<?[0-9A-F]{8}\\-[0-9A-F]{4}\\-[0-9A-F]{4}\\-[0-9A-F]{4}\\-[0-9A-F]{12}@([a-zA-Z0-9\\-\\.]+)>?$");
    // The identifier has the form of this program, but the host behind its '@' is the recipient's.
    AddScoreIf(id.ExecInPlace(MessageIdBlock) && BlockCompareStr(RecipientBox.Host, id.Match(1)), Forged, "$Fgd AMI");
  }
  if (IsNotEmptyBlock(FromBox.Name)) CheckOwnNameIds();
  CheckOleIds();
  CheckIdClock();
  CheckSquirrelId();
  CheckIdHoldsRecipient();
}

/// Identifiers made of the sender's own name.
void TlsMsg::CheckOwnNameIds() {
  const std::string_view from = FromBox.Address.View(), name = FromBox.Name.View();
  constexpr std::string_view bareHops[] = {"from IP (helo host) by dom with esmtp ([] []) id for @;DATE",
                                           "from IP (helo host) by dom with esmtp () id for @;DATE",
                                           "from IP (helo dom) by dom with esmtp () id for @;DATE",
                                           "from IP (helo dom) by dom with esmtp ([] []) id for @;DATE"};
  const auto sentBy = [&](std::string_view user) {
    return from.starts_with(user) && from.substr(user.size()).starts_with('@');
  };
  // The first hop has to equal one of the patterns in full. A message without a first hop skips
  // this check only.
  if (FirstHop && std::find(std::begin(bareHops), std::end(bareHops), FirstHop->Adn) != std::end(bareHops)) {
    TRegExpr id = NewRegex("^<?[0-9a-f]{12,13}\\$[0-9a-f]{8}\\$[0-9a-f]{8}@([A-Z][a-z]+([A-Z][a-z]+)?)>?$");
    // The capitalised word behind '@' stands where a host belongs. It must begin the sender's name
    // and be the user of his address, and his Reply-To must differ from his From.
    AddScoreIf(id.ExecInPlace(MessageIdBlock) && name.starts_with(id.Match(1)) && sentBy(id.Match(1)) &&
                   !BlockCompare(FromBlock, ReplyToBlock),
               Forged, "$SMI2");
  }
  TRegExpr named = NewRegex("^<?[a-z]+\\.([A-Z][a-z]+ ?|\\$)@([a-z]+\\.com)>?$");
  AddScoreIf(named.ExecInPlace(MessageIdBlock) && sentBy(named.Match(1)), Forged, "$SMI4");

  const size_t w = FromAdn.find('w');
  // Ends the method if a digit follows the first 'w' of FromAdn. Later ones aren't looked at, and
  // the two checks above have already run.
  if (w != std::string::npos && w + 1 < FromAdn.size() && FromAdn[w + 1] >= '0' && FromAdn[w + 1] <= '9') return;
  if (IsNotEmptyBlock(InReplyToInfo.IdBlock) || !Dico || !Dico->SectionByName("EmailNames")) return;
  TRegExpr id = NewRegex("^<?([0-9a-f]{8,13}\\$[0-9a-f]{8}\\$[0-9a-f]{8}|[0-9A-F]{32})@([a-z0-9\\.\\-]+)>?$");
  TRegExpr sender = NewRegex("^( )*\"?(Dr\\. )?([A-Z][a-z]+)( [A-Z][a-z]+)?\"? ?<([a-z0-9\\.\\-]+)@");
  // Behind the '@' of the identifier stands the user of the sender's address instead of a host.
  // The first name must also be listed.
  if (!id.ExecInPlace(MessageIdBlock) || !sender.ExecInPlace(FromBlock) || !sentBy(id.Match(2)) ||
      !Dico->HashFind("EmailNames", sender.Match(3)))
    return;
  // The group takes in the blank before the last name, which would spoil the lookup. It is empty
  // if the sender gives one name only, and then the proof is weak and scores 50 instead of 300.
  TBlock lastName = sender.Match(4);
  BlockTrim(lastName);
  if (IsEmptyBlock(lastName)) SpamState.AddScore(50, "$LowSMI3");
  else AddScoreIf(Dico->HashFind("EmailNames", lastName), Forged, "$SMI3");
}

/// Identifiers that hold a time and the address of a computer.
void TlsMsg::CheckOleIds() {
  const uint32_t answered = InReplyToInfo.Flags;
  const bool answeredBadly = answered != 0 && answered != 2 && answered != 4 && answered != 16 && answered != 19;
  // A ThreadInfo that is present and not bad outweighs odd flags in either identifier.
  const bool suspect = (!ThreadInfo.Present || ThreadInfo.Bad) && (MsgIdInfo.Flags != 0 || answeredBadly);
  if (suspect) {
    AddScoreIf(!BlockContainStr(Mime.Header, "X-OriginalArrivalTime"), 500, "$bNatch2");
  } else if (SpamState.Cause.find("@!") == std::string::npos) {
    AddScoreIf(MsgIdInfo.Ip.Unassigned, 50, "Natch2 low");
  }

  const bool express = BlockBeginByStr(MailerBlock, "Microsoft Outlook Express");
  if (express && MsgIdInfo.IsOle && BoundInfo.IsOle && IsEmptyBlock(ReplyToBlock)) {
    constexpr uint64_t halfHour = 30 * 60 * 1000;
    // Equal remainders mean that the two clocks differ by whole half hours, as if one had been
    // moved by a time zone: 10:07:12.345 and 15:37:12.345 agree. Equal times match as well.
    AddScoreIf(Milliseconds(MsgIdInfo.FileTime) % halfHour == Milliseconds(BoundInfo.FileTime) % halfHour, Forged,
               "$Jfk");
    const bool firstOfBoth = MsgIdInfo.Counter == 0 && BoundInfo.Counter == 1;
    AddScoreIf(firstOfBoth && BlockCompareStr(Mime.MimeType, "multipart/alternative"), Forged, "$Jfk2");
    AddScoreIf(firstOfBoth && HeaderDate.Zone == -500, Forged, "$Mlk");
  }
  // What follows needs the time, counter and address that only an identifier of this form gives.
  if (!MsgIdInfo.IsOle) return;
  // The clock in the identifier should run in UTC. At 10:00 in zone -500 it should say 15:00, and
  // 10:00 shows that the local time was put in. Where both times are the same this proves nothing,
  // so a counter above 4095 is asked for too.
  AddScoreIf(MsgIdInfo.UnixTime == HeaderDate.LocalTime &&
                 (HeaderDate.UtcTime != HeaderDate.LocalTime || (express && MsgIdInfo.Counter > 4095)),
             Forged, "$Natch4");
  constexpr uint32_t homeNetwork = 192U << 8 | 168U;
  // The upper 16 bits hold the first two numbers of the address, here 192.168.
  if (MsgIdInfo.Counter == 0 && MsgIdInfo.Ip.GetValue() >> 16 == homeNetwork) {
    TBlock host;
    if (ExecRegex(MsgIdBlock, "@([a-z]{3}[0-9]{1,3})$", host, 0))
      AddScoreIf(!FirstHop || !BlockBeginByStr(FirstHop->Value, "from " + host.Str()), Forged, "$Natch5");
  }
  const TTime away = std::abs(MsgIdInfo.UnixTime - HeaderDate.UtcTime), overHour = away % Hour;
  // Finds clocks that are wrong by whole hours, give or take a second: 7201 seconds leave 1 and
  // 7199 leave 3599, so both count. The minute keeps out clocks that simply agree.
  AddScoreIf(away > Minute && (overHour <= 1 || overHour == Hour - 1), Forged, "$Natch6");
}

/// Identifiers that begin with the seconds of their time.
void TlsMsg::CheckIdClock() {
  if (!ExecRegex(MsgIdAdn, "^.{8}\\.") || Tags.find('M') != std::string::npos) return;
  // The first eight characters are read as hexadecimal seconds, to be compared with the date in
  // the header.
  const TTime time = BlockToHexa(TBlock(MsgIdBlock.Ptr, std::min(MsgIdBlock.Len, 8)));
  const bool wrong = std::abs(time - HeaderDate.UtcTime) > Day;
  // How much proof is needed depends on who claims to have written the message. The mailer field
  // alone will do; with the user agent the date must be known and the message must not be an
  // answer; for other programs the whole identifier must have the form.
  if (BlockBeginByStr(MailerBlock, "Mozilla")) {
    AddScoreIf(wrong, Forged, "$Lucie");
  } else if (BlockBeginByStr(UserAgentBlock, "Mozilla") || BlockBeginByStr(UserAgentBlock, "Thunderbird")) {
    AddScoreIf(wrong && HeaderDate.UtcTime != 0 && IsEmptyBlock(InReplyToInfo.IdBlock), Forged, "$Lucie");
  } else {
    AddScoreIf(wrong && ExecRegex(MsgIdAdn, "^[hd]{8}\\.[hd]{7}@$"), Forged, "$Lucie");
  }
}

void TlsMsg::CheckSquirrelId() {
  constexpr std::string_view mark = ".squirrel@";
  if (!BlockContainStr(MsgIdBlock, mark) || HeaderDate.UtcTime <= 0) return;
  TBlock number;
  // The time stands between the last dot and the mark: "7.1100000000.squirrel@" gives 1100000000.
  BlockAfterLastChar(Before(MsgIdBlock, mark), '.', false, number);
  if (Holds("No-FdgSquirrelId")) return;
  AddScoreIf(std::abs(BlockToInt(number, 0) - HeaderDate.UtcTime) > Day, 200, "$Forged Squirrel Id");
}

/// Identifiers that hold the recipient's address, moved by a key or encoded twice.
void TlsMsg::CheckIdHoldsRecipient() {
  const TBlock address = RecipientBox.Address, user = BeforeAt(MsgIdBlock);
  if (address.Len <= 4) return;
  TBlock digits = Before(user, "$");
  // Needs two digits for the key and two for each character of the address, so 20 characters ask
  // for 42 digits. Longer ones pass, and the rest is ignored.
  if (isBlockTrueHexa(digits) && BlockTestAllBitSet(digits, cbUpper | cbDigit) && digits.Len >= 2 * (address.Len + 1)) {
    const auto byteAt = [&](int32_t index) { return BlockToHexa(TBlock(digits.Ptr + 2 * index, 2)); };
    const uint32_t key = byteAt(0);
    std::string text;
    // The first byte is the key that was added to each character: with key 05, 'a' (61) is stored
    // as 66. The cast keeps the lowest byte, so sums that ran over 255 come back right too.
    for (int32_t i = 1; i <= address.Len; ++i) text += static_cast<char>(byteAt(i) - key);
    AddScoreIf(BlockCompareStr(address, text), Forged, "$Gabin");
  }
  // Base64 turns each 3 characters or part of them into 4. An address of 20 gives 28, and encoding
  // that again gives 40. A shorter user can't hold the address, so the decoding is spared.
  const int32_t once = (address.Len + 2) / 3 * 4, twice = (once + 2) / 3 * 4;
  if (user.Len < twice) return;
  std::string outer, inner;
  BlockUnBase64Str(user, outer);
  StrUnBase64(outer, inner);
  // The address only has to come first, since more may follow it within the encoded text.
  AddScoreIf(BlockBeginByStr(inner, address.View()), Forged, "$Gabin2");
}

void TlsMsg::CheckForgedMailer() {
  // The first pattern finds identifiers whose third group begins with 1. The second lets those
  // through that have the stricter form, in capitals and with fixed digits at the start of the
  // last three groups.
  AddScoreIf(IsNotEmptyBlock(MsgIdBlock) &&
                 ExecRegex(MsgIdBlock,
                           "^[A-Za-z0-9]{8}\\-[A-Za-z0-9]{4}\\-1[A-Za-z0-9]{3}\\-[A-Za-z0-9]{4}\\-[A-Za-z0-9]{10,}@") &&
                 !ExecRegex(MsgIdBlock, "[0-9A-F]{8}-[0-9A-F]{4}-11[0-9A-F]{2}-[89AB][0-9A-F]{3}-00[0-9A-F]{8}"),
             Forged, "$Fgd POM");
  const TBlock date = Before(MsgIdBlock, ".");
  // The 14 characters are the length of the date pattern below. Other lengths aren't judged at
  // all.
  if (!BlockBeginByStr(MailerBlock, "Sylpheed ") || date.Len != 14) return;
  TTime time = 0;
  const bool valid = DecodeDateBlock("yyyymmddhhnnss", date, time);
  // A date that can't be read counts as forged as well. The comparison is with the local time, and
  // ten days leave room for clocks that are wrong.
  AddScoreIf(!valid || std::abs(time - HeaderDate.LocalTime) > 10 * Day, Forged, "$Fgd Sylpheed");
}

void TlsMsg::CheckDates() {
  constexpr int32_t wrongDate = 21;
  AddScoreIf(IsEmptyBlock(DateBlock), 49, "No date field");
  AddScoreIf(HeaderDate.UtcTime > ttToday() + 10 * Day, wrongDate, "Date in future");
  const TTime newest = NewestRcvdDate.UtcTime, second = SecondHopDate.UtcTime, written = HeaderDate.UtcTime;
  TBlock resent;
  // All three times must be known. The two hops have to agree within a day, so that a single
  // server with a wrong clock can't make a message look old. A message sent on later with
  // "Resent-date" may well be older than 180 days.
  AddScoreIf(written > 0 && newest > 0 && second > 0 && std::abs(newest - second) < Day &&
                 !ReadHeaderField("Resent-date", resent) && newest - written > 180 * Day,
             wrongDate, "Date in past");
  AddScoreIf(HeaderDate.Error, wrongDate, "Date anomaly");
  AddScoreIf(FirstHopDate.Error, wrongDate, "Rcvd Date anomaly");
}

void TlsMsg::CheckBoundary() {
  if (Boundary.View().starts_with("=_")) {
    const TBlock id = BeforeAt(MsgIdBlock), rest(Boundary.Ptr + 2, Boundary.Len - 2);
    AddScoreIf(IsNotEmptyBlock(id) && BlockCompare(id, rest), 150, "$BdId");
  }
  AddScoreIf(IsNotEmptyBlock(MimeOleBlock) && BoundInfo.Bad, 50, "$Forged Boundary");

  constexpr std::string_view mailers[] = {"Microsoft Outlook", "Microsoft Office Outlook", "Microsoft-Outlook"};
  const bool outlook = std::any_of(std::begin(mailers), std::end(mailers),
                                   [&](std::string_view mailer) { return BlockBeginByStr(MailerBlock, mailer); });
  if (BoundInfo.IsOle && outlook && (IsNotEmptyBlock(MimeOleBlock) || IsNotEmptyBlock(PriorityBlock))) {
    // Whole days, so the hour doesn't matter. The low score needs a boundary more than 30 days
    // older than the header's date.
    const TTime day = BoundInfo.UnixTime / Day;
    // Two versions of the program always write the same day.
    if (BoundInfo.Bad) SpamState.AddScore(Forged, "$Natch3 high");
    else
      AddScoreIf(MsgIdInfo.IsOle && day != 12486 && day != 11925 && day < HeaderDate.LocalTime / Day - 30, 100,
                 "$Natch3 low");
  }
  // Finds a zone added to the local time: at 10:00 local with ZoneSeconds 3600, a boundary of
  // 11:00 counts. With a zone of zero the test would match every boundary that holds the local
  // time.
  AddScoreIf(BoundInfo.IsOle && HeaderDate.ZoneSeconds != 0 &&
                 BoundInfo.UnixTime == HeaderDate.LocalTime + HeaderDate.ZoneSeconds,
             Forged, "$bNatch7");

  if (!BoundInfo.IsOle || BoundInfo.Bad || !BlockContainStr(MailerBlock, "Outlook") || BoundInfo.FileTime % 10'000 == 0)
    return;
  TBlock arrival, high;
  if (ReadHeaderField("X-OriginalArrivalTime", arrival)) {
    // The last eight digits of the field are the upper half of its time, which moves on only about
    // every seven minutes. So the boundary's upper half has to be the same. A message without the
    // field scores as much as one with the wrong half.
    BlockAfterLastChar(arrival, ':', false, high);
    high.Len = std::min(high.Len, 8);
    AddScoreIf(BlockToHexa(high) != BoundInfo.FileTime >> 32, Forged, "$bNatch9");
  } else {
    SpamState.AddScore(Forged, "$bNatch9");
  }
}

void TlsMsg::CheckThreadIndex() {
  // Any one of these conditions spares the message, among them an answer to an identifier whose
  // Flags are 0. What is left scores only 20.
  if (BlockBeginByStr(UserAgentBlock, "Microsoft-Entourage") || IsEmptyBlock(MimeOleBlock) ||
      CaseEndBy(MimeOleBlock, "16545") || IsEmptyBlock(FirstLine) ||
      BlockCompareStr(FirstLine, "-----Original Message-----") ||
      (IsNotEmptyBlock(InReplyToInfo.IdBlock) && InReplyToInfo.Flags == 0))
    return;
  AddScoreIf(ThreadInfo.Bad, 20, "$Forged thid");
}
