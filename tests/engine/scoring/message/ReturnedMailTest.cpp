// The message class as the reader of returned mail uses it: without a dictionary.
#include "engine/scoring/message/ParsedMsg.h"
#include <gmock/gmock.h>

namespace {

constexpr std::string_view Bounce =
    "Return-Path: <>\r\n"
    "Received: from mx.shop.example [192.0.2.7] by mail.shop.example with ESMTP id A1 for <news@shop.example>;\r\n"
    "\tMon, 1 Jan 2007 10:00:05 +0100\r\n"
    "Received: from relay.example [198.51.100.9] by mx.shop.example with SMTP id B2; Mon, 1 Jan 2007 10:00:00 +0100\r\n"
    "From: =?iso-8859-1?Q?Syst=E8me?= <MAILER-DAEMON@relay.example>\r\n"
    "To: News <news@shop.example>\r\n"
    "Cc: list@shop.example\r\n"
    "Subject: =?utf-8?B?w4ljaGVj?=\r\n"
    "Date: Mon, 1 Jan 2007 10:00:00 +0100\r\n"
    "X-Failed-Recipients: ann@gone.example\r\n"
    "Content-Type: multipart/report; boundary=\"b1\"\r\n"
    "\r\n"
    "--b1\r\n"
    "Content-Type: text/plain; charset=utf-8\r\n"
    "\r\n"
    "No mailbox here by that name: ann@gone.example\r\n"
    "\r\n"
    "--b1\r\n"
    "Content-Type: message/delivery-status\r\n"
    "\r\n"
    "Reporting-MTA: dns; relay.example\r\n"
    "\r\n"
    "Final-Recipient: rfc822; ann@gone.example\r\n"
    "Action: failed\r\n"
    "Status: 5.1.1\r\n"
    "\r\n"
    "--b1--\r\n";

// The null dictionary must not keep any of these fields from being read. Expected text is in
// single bytes whatever the charset of the field: =E8 stays E8, and the UTF-8 pair C3 89 at the
// start of the Subject becomes C9.
TEST(ReturnedMail, GivesFieldsTextPartsAndReportWithoutDictionary) {
  TParsedMsg message(nullptr, ReturnedMail);
  message.LoadFromBlock(Bounce, true);
  EXPECT_EQ(message.FromBlock.View(), "Syst\xE8me <MAILER-DAEMON@relay.example>");
  EXPECT_EQ(message.ToBlock.View(), "News <news@shop.example>");
  EXPECT_EQ(message.CcBlock.View(), "list@shop.example");
  // The literal is split because the c that follows is a hex digit too and would be taken into the
  // \x escape.
  EXPECT_EQ(message.Subject.View(), "\xC9"
                                    "chec");
  EXPECT_EQ(message.DeliveredTo.View(), "news@shop.example");
  EXPECT_EQ(message.BodyText.View(), "No mailbox here by that name: ann@gone.example");
  EXPECT_EQ(message.PlainTextBlock.View(), message.BodyText.View());
  EXPECT_EQ(message.Mime.GetPartCount(), 2);
  EXPECT_EQ(message.Mime.Dsn.Recipient.View(), "ann@gone.example");
  // The digits of Status 5.1.1 run together as one number, 5 * 100 + 1 * 10 + 1 = 511.
  EXPECT_EQ(message.Mime.Dsn.StatusCode, 511);
  TBlock field;
  // Asked in lower case although the message writes X-Failed-Recipients, so the lookup has to
  // ignore case.
  EXPECT_TRUE(message.ReadHeaderField("x-failed-recipients", field));
  EXPECT_EQ(field.View(), "ann@gone.example");
}

// Loading has to drop what the message before left behind. The second text has no From, Received
// or report, so the values of the bounce would still show in those fields if they weren't emptied.
TEST(ReturnedMail, OneObjectReadsOneMessageAfterTheOther) {
  TParsedMsg message(nullptr, ReturnedMail);
  message.LoadFromBlock(Bounce, true);
  // Bare \n line ends and no Content-Type: the body still has to be taken for HTML and lose its
  // tags.
  message.LoadFromBlock("Subject: Hello\n\n<html><body>See <b>you</b></body></html>", true);
  EXPECT_EQ(message.Subject.View(), "Hello");
  EXPECT_EQ(message.BodyText.View(), "See you");
  EXPECT_EQ(message.DeliveredTo.View(), "");
  EXPECT_EQ(message.FromBlock.View(), "");
  EXPECT_EQ(message.Mime.Dsn.StatusCode, 0);
}

} // namespace
