// The report on what a header says.
#include "base/Files.h"
#include "engine/scoring/message/ParsedMsg.h"
#include <algorithm>

namespace {

/// A field may hold line breaks, which would forge further lines.
std::string OneLine(TBlock text) {
  std::string line = text.Str();
  // The cast matters where char is signed: a UTF-8 byte such as 0xC3 would be negative there, thus
  // less than ' ', and accented letters would turn into blanks.
  std::replace_if(
      line.begin(), line.end(), [](char c) { return static_cast<uint8_t>(c) < ' ' || c == 0x7F; }, ' ');
  return line;
}

} // namespace

// Gathers the whole text in memory and hands it over once at the end. The Message and Recipients
// lines stand in every report, the others only when they have a value.
void TParsedMsg::SaveInfoFile(const std::string &fileName) {
  std::string report = "[Antispam]\r\nMessage=" + OneLine(FileName) + "\r\n";
  const auto write = [&](std::string_view name, TBlock value) {
    if (IsNotEmptyBlock(value)) report.append(name).append("=").append(OneLine(value)).append("\r\n");
  };
  write("From", FromBlock);
  write("To", ToBlock);
  write("Cc", CcBlock);
  write("Bcc", BccBlock);
  write("Subject", Subject);
  write("Date", DateBlock);
  write("Reply-to", ReplyToBlock);
  write("Return-path", ReturnPathBlock);
  write("X-mailer", MailerBlock);
  write("Sender", SenderBlock);
  write("Precedence", PrecedenceBlock);
  write("Message-Id", MessageIdBlock);
  write("Content-Type", ContentTypeBlock);
  write("From-Ip", FirstHopIp.Text);
  write("From-addr", FromBox.Address);
  write("From-name", FromBox.Name);
  write("To-addr", RecipientBox.Address);
  write("To-name", RecipientBox.Name);
  // This need not be the time of the Date field above: MsgDate comes from a server's line when
  // Date can't be used.
  write("MsgDate", ttFormat(MsgDate.UtcTime));
  write("ReplyTo-Addr", ReplyToBox.Address);
  write("ReplyTo-Name", ReplyToBox.Name);
  write("ReturnPath-Addr", ReturnPathBox.Address);
  write("ReturnPath-Name", ReturnPathBox.Name);
  write("Sender-Addr", SenderBox.Address);
  write("Sender-Name", SenderBox.Name);
  write("X-SPAM-STATE", SpamStateField);
  write("X-SPAM-SCORE", SpamScoreField);
  write("X-SPAM-AGENT", SpamAgentField);
  write("X-SPAM-CAUSE", SpamCauseField);
  std::string recipients;
  for (const TMailBox &box : Recipients) recipients.append(recipients.empty() ? "" : ",").append(OneLine(box.Address));
  report += "Recipients=" + recipients + "\r\n";
  WriteFile(fileName, report);
}
