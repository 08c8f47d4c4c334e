// The header of a message: fields, the servers it passed, dates, people, identifiers.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/message/ParsedMsg.h"
#include <ctime>

namespace {

// A time of zero or less counts as no date at all, so even a date that parsed to the very start of
// 1970 is refused.
bool IsUsable(const TBlockDate &date) { return date.UtcTime > 0 && !date.Error; }

// Tries the dates from left to right. The last one is returned unchecked, so the result may be
// unusable when none of them is good.
template <class... TDates> const TBlockDate &FirstUsable(const TBlockDate &date, const TDates &...others) {
  if constexpr (sizeof...(others) == 0) return date;
  else return IsUsable(date) ? date : FirstUsable(others...);
}

/// The host behind "by" in a Received line; empty when the word isn't there.
TBlock ServerOf(TBlock received) {
  constexpr uint32_t hostBytes = cbLower | cbUpper | cbDigit | cbDot | cbDash;
  const int32_t at = BlockStrPos(received, "by ");
  // The word must start the line or follow a space, "]" or ")", or the end of "standby " would be
  // taken for it. Position 0 is tested first because no byte stands before it.
  if (at < 0 || (at > 0 && std::string_view(" ])").find(received.Ptr[at - 1]) == std::string_view::npos)) return {};
  OffsetBlock(received, at + 3);
  TBlock host;
  // The host ends at the first byte that can't be part of a name: "by mx.example.org with SMTP"
  // gives "mx.example.org".
  BlockBeforeBitClear(received, hostBytes, host);
  return host;
}

} // namespace

void TParsedMsg::ParseHeader() {
  // The steps below run once for a message, and their order counts. Received lines come before the
  // hops, the dates before the identifiers whose clocks are compared with them, and the
  // identifiers before the header signature, which needs IdFromMta.
  if (HeaderParsed) return;
  HeaderParsed = true;
  Mime.Parse(MsgStream);
  HeaderHits = 0;
  ReadDecodedFields();
  ReadPlainFields();
  ReadReceivedLines();
  GetHeaderFieldParam("Content-type", "Boundary", Boundary);
  // Shape 43 doesn't look at MsgDate, so it can be taken before ParseDates.
  GetAdnFromBlock(43, Boundary, BoundAdn);
  ParseReceivedFields();
  ParseDates();
  ReadMailBoxes();
  ReadIdentifiers();
  BuildHeaderAdn();
  TabAdn = GetTabAdn();
  BuildRecipAdn();
  GetAdnFromBlock(14, FromBlock, FromAdn);
  if (!Recipients.empty()) RecipientBox = Recipients.front();
  StrBase64(RecipientBox.Address, false, Base64Chars, ' ', RecipientBase64);
  RecipientBase64 = TBlock(RecipientBase64).Str();
  // For a text of blanks alone find_last_not_of gives npos, and npos + 1 is 0, so the whole text
  // goes.
  RecipientBase64.erase(RecipientBase64.find_last_not_of(' ') + 1);
  // Profile rules may ask for values of the header, so they wait until these are read.
  SetProfiles();
  ForgetRuleValues();
}

void TParsedMsg::ReadDecodedFields() {
  ReadMimeFieldWithCharset("from", FromBlock, FromCharset, FromText);
  ReadMimeField("to", ToBlock, ToText);
  ReadMimeField("cc", CcBlock, CcText);
  ReadMimeField("bcc", BccBlock, BccText);
  ReadSubjectField(Subject, SubjectText);
  ReadMimeField("reply-to", ReplyToBlock, ReplyToText);
  ReadMimeField("return-path", ReturnPathBlock, ReturnPathText);
  ReadMimeField("x-mailer", MailerBlock, MailerText);
  ReadMimeField("sender", SenderBlock, SenderText);
  if (IsEmptyBlock(SenderBlock)) ReadMimeField("x-sender", SenderBlock, SenderText);
}

void TParsedMsg::ReadPlainFields() {
  ReadLastHeaderField("date", DateBlock);
  ReadHeaderField("precedence", PrecedenceBlock);
  ReadLastHeaderField("message-id", MessageIdBlock);
  ReadHeaderField("content-type", ContentTypeBlock);
  ReadHeaderField("X-SPAM-STATE", SpamStateField);
  ReadHeaderField("X-SPAM-SCORE", SpamScoreField);
  ReadHeaderField("X-SPAM-AGENT", SpamAgentField);
  ReadHeaderField("X-SPAM-CAUSE", SpamCauseField);
  ReadHeaderField("X-SPAM-SUBJECT", SpamSubjectField);
  if (!ReadHeaderField("X-SPAM-TYPE", SpamTypeField)) ReadHeaderField("X-LSSPAM-TYPE", SpamTypeField);
  ReadHeaderField("Thread-Index", ThreadIndexBlock);
  GetAdnFromBlock(50, ThreadIndexBlock, ThreadAdn);
  ReadHeaderField("User-Agent", UserAgentBlock);
}

void TParsedMsg::ReadReceivedLines() {
  for (const TBlock line : Mime.Fields) {
    // BlockHeader gets a copy, so line still has its field name when it is kept as ReceivedLine
    // and shown to the mailing list rules.
    TBlock value = line;
    if (BlockHeader("received", value)) {
      ReceivedLines.AddBlock(value, true, false);
      ++MsgContext.ReceivedCount;
      // Ends as the last Received line with "from " in it, or as the first Received line when none
      // has it.
      if (IsEmptyBlock(ReceivedLine) || BlockContainStr(value, "from ")) ReceivedLine = line;
    }
    const TLsLine *list = Dico ? Dico->MatchRegex("HdrMailingList", line) : nullptr;
    // The scores of all matching lines add up; SetTags sets the mailing list tag from 10 on.
    if (list) MailingListWeight += list->Score;
  }
}

// ---- the way of the message ----

void TParsedMsg::ParseReceivedFields() {
  for (const TBlock value : ReceivedLines) {
    // The list owns the hops. FirstHop, SecondHop and NewestReceived are plain pointers to them
    // and must not outlive it.
    ReceivedList.push_back(std::make_unique<TBlockReceived>(value));
    ReceivedList.back()->BuildAdn();
  }
  // Servers put their line on top, so going from the last to the first follows the message. With
  // lines C, B, A from the top, A becomes FirstHop, B SecondHop and C NewestReceived. A single
  // line is both FirstHop and NewestReceived, and SecondHop stays as it was.
  for (size_t i = ReceivedList.size(); i-- > 0;) {
    TBlockReceived *hop = ReceivedList[i].get();
    if (hop->isSmtpComment()) continue;
    // The address may come from a later hop than FirstHop, when the oldest line names none.
    if (IsEmptyBlock(FirstHopIpBlock) && IsNotEmptyBlock(hop->FromIp)) {
      FirstHopIpBlock = hop->FromIp;
      FirstHopIp.SetBlock(FirstHopIpBlock);
    }
    if (!FirstHop) FirstHop = hop;
    else if (!SecondHop) SecondHop = hop;
    NewestReceived = hop;
  }
  ReadDeliveredTo();
}

/// The oldest server that names an address knows best for whom the message was sent.
void TParsedMsg::ReadDeliveredTo() {
  // There is no break, because the loop starts at the newest line and the last match, the oldest
  // server, has to win.
  for (const auto &hop : ReceivedList)
    if (IsBlockEmail(hop->For)) DeliveredTo = hop->For;
  if (IsEmptyBlock(DeliveredTo)) ReadHeaderField("delivered-to", DeliveredTo);
}

void TParsedMsg::ParseDates() {
  // Reading a date changes its text, which rules want to see as it is.
  const auto parse = [this](TBlock text, TBlockDate &date) {
    if (IsNotEmptyBlock(text)) ParseBlockDate(Keep(text.Str()), date);
  };
  if (NewestReceived) parse(NewestReceived->Date, NewestRcvdDate);
  if (FirstHop) parse(FirstHop->Date, FirstHopDate);
  // Takes the bottom line even if the loop over the hops skipped it as a comment, so this date can
  // differ from FirstHopDate.
  if (!ReceivedList.empty()) parse(ReceivedList.back()->Date, LastRcvdDate);
  if (SecondHop) parse(SecondHop->Date, SecondHopDate);
  parse(DateBlock, HeaderDate);
  // The sender's own date comes first, then the oldest servers; RcvdDate asks the newest server
  // first. If Date can't be used but the first hop's date can, both the order and the result here
  // turn to the first hop.
  MsgDate = FirstUsable(HeaderDate, FirstHopDate, SecondHopDate, NewestRcvdDate);
  RcvdDate = FirstUsable(NewestRcvdDate, FirstHopDate, HeaderDate);
  // These tell how the servers write, and may compare what they find with the date.
  if (!FirstHop) return;
  // Shape 52 is told MsgDate, so MsgDate has to be set before this.
  GetAdnFromBlock(52, FirstHop->Id, ByIdAdn);
  GetAdnFromBlock(86, FirstHop->From, RcvdFromAdn);
  GetAdnFromBlock(88, FirstHop->By, RcvdByAdn);
  GetAdnFromBlock(90, FirstHop->With, RcvdWithAdn);
}

// ---- people and identifiers ----

void TParsedMsg::ReadMailBoxes() {
  const auto read = [this](TBlock text, TMailBox &box) {
    ParseMailBox(text, Dico, box);
    EmailList.AddBlock(box.Address, false, false);
  };
  read(FromBlock, FromBox);
  read(ReplyToBlock, ReplyToBox);
  read(ReturnPathBlock, ReturnPathBox);
  read(SenderBlock, SenderBox);
}

void TParsedMsg::ReadIdentifiers() {
  if (!ReadHeaderField("x-message-id", MsgIdBlock)) MsgIdBlock = MessageIdBlock;
  BlockUnWrap(MsgIdBlock, '<', '>');
  MsgIdInfo.Parse(MsgIdBlock, HeaderDate);
  // Must stand between its neighbours: it needs MsgIdInfo.IsOle, and it may cut a remark off
  // MsgIdBlock that the signature must not see.
  IdFromMta = CheckIdFromMta();
  GetAdnFromBlock(41, MsgIdBlock, MsgIdAdn);
  ReadHeaderField("X-Original-Message-ID", OrigMsgIdBlock);
  BlockUnWrap(OrigMsgIdBlock, '<', '>');
  ReadHeaderField("x-mimeole", MimeOleBlock);
  ReadHeaderField("x-msmail-priority", PriorityBlock);
  BoundInfo.Parse(Boundary, HeaderDate, HeaderDate.ZoneSeconds);
  TBlock answered;
  if (ReadHeaderField("in-Reply-To", answered)) InReplyToInfo.Parse(answered, HeaderDate);
  ThreadInfo.Parse(ThreadIndexBlock, HeaderDate);
}

bool TParsedMsg::CheckIdFromMta() {
  // A missing identifier counts as one of a server, so BuildHeaderAdn writes '0' for it.
  if (IsEmptyBlock(MsgIdBlock)) return true;
  if (MsgIdInfo.IsOle) return false;
  if (const int32_t remark = BlockStrPos(MsgIdBlock, "(added by "); remark >= 0) {
    MsgIdBlock.Len = remark;
    BlockUnWrap(MsgIdBlock, '<', '>');
    return true;
  }
  return IsIdOfServer();
}

bool TParsedMsg::IsIdOfServer() const {
  constexpr int32_t longestId = 998; // of one line
  const TBlock id(MsgIdBlock.Ptr, std::min(MsgIdBlock.Len, longestId));
  for (const auto &hop : ReceivedList)
    if (IsNotEmptyBlock(hop->Id) && BlockContain(id, hop->Id)) return true;
  TBlock domain;
  BlockAfterChar(id, '@', false, domain);
  if (BlockChrPos(domain, '.') < 0) return false;
  // A domain that is also the sender's can come from his own mail program, so it doesn't point to
  // a server.
  for (const TMailBox *box : {&FromBox, &ReplyToBox})
    if (IsNotEmptyBlock(box->Host) && BlockCompare(domain, box->Host)) return false;
  for (const TBlock received : ReceivedLines) {
    const TBlock host = ServerOf(received);
    // Either name may be the longer one: the domain "mx.example" and the host "mx.example.org"
    // match.
    if (IsNotEmptyBlock(host) && (BlockBegin(host, domain) || BlockBegin(domain, host))) return true;
  }
  return false;
}

/// Where the reader lives, and what else rules tell about him.
void TParsedMsg::SetProfiles() {
  constexpr long hour = 3'600;
  tzset();
  // timezone holds the seconds west of UTC without summer time, so 18000 is five hours west and
  // falls inside the range.
  if (timezone >= 4 * hour && timezone <= 8 * hour) CountryText = "US";
  Profiles.AddBlock(CountryText, false, false);
  if (!Dico) return;
  TBlock name;
  for (const TLsLine &line : Dico->Lines("Profils")) {
    if (EvalRuleLine(line, name) == 0) continue;
    Profiles.AddBlock(name, false, false);
    ForgetRuleValues(); // later rules may ask for this one
  }
}
