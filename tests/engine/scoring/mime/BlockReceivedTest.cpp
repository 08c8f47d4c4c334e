/*
 * Checks how TBlockReceived splits a Received header into its clauses and reduces it to a
 * signature. The constructor does the splitting; BuildAdn must be called before Adn is read. In
 * the signature, changing values such as addresses, numbers and dates give way to fixed marks, so
 * that lines of the same make look alike. The last test limits the time for long runs of brackets
 * and separators.
 */
#include "engine/scoring/mime/BlockReceived.h"
#include <ctime>
#include <gmock/gmock.h>

TEST(BlockReceived, Signature) {
  // Private and loopback addresses become LIP, others IP. The value after id is dropped, and so
  // are words that aren't known. "today" is no date, so nothing follows its semicolon. In the
  // Lotus row the extra b prevents the match and leaves empty brackets. A bracket behind a
  // backslash doesn't close the comment, and one left open is closed in the signature.
  const struct {
    const char *value, *signature;
  } cases[] = {
      {"from mail.shop.example [192.0.2.7] (port=1234 helo=[192.168.0.5]) by 192.0.2.8 with ESMTP id A1b2C3 for "
       "anna@example.com; Mon, 1 Jan 2007 10:00:00 +0100",
       "from host [IP] (port=NUM helo=[LIP]) by IP with esmtp id for @;DATE"},
      {"(qmail 1234 invoked by uid 89); 1 Jan 2007 10:00:00 -0000", "(qmail NUM by NUM);DATE"},
      {"from localhost.localdomain (localhost.lan [127.0.0.1]) by a.example (8.12.1/8.12.1) for <a@b.example>; today",
       "from lh.ld (lh.dom [LIP]) by dom ($sm) for <@>;"},
      {"from unknown (HELO \"a b\" yes) by x (Microsoft SMTPSVC(5.0.2195.6713)) through http://a/b",
       "from unknown (helo \"\"yes) by ($exc) th UR"},
      {"(Lotus Domino Release 5.0.8) (Netscape Messaging Server 4.15) (Lotus Domino Release 5.0.8 b)",
       "($lot) ($nst) ()"},
      {"[IPv6:2001:db8::1:2] (a \\) 7", "[IP] (NUM)"},
      {"", ""},
  };
  for (const auto &c : cases) {
    TBlockReceived received(c.value);
    received.BuildAdn();
    EXPECT_EQ(received.Adn, c.signature) << c.value;
  }
  // Three labels make a host, while two, as in a.example above, give dom.
  EXPECT_EQ(GetReceivedAdn("a.b.example", true), "host");
}

TEST(BlockReceived, Clauses) {
  // The semicolon inside the brackets must not start the date; the one behind the for clause does.
  TBlockReceived received("from a.example (b.example [192.0.2.7]) by c.example (x; y) via d with SMTP id <1@2> "
                          "for <anna@example.com>; Mon, 1 Jan 2007 10:00:00 +0100");
  EXPECT_EQ(received.From.View(), "a.example (b.example [192.0.2.7])");
  EXPECT_EQ(received.FromIp.View(), "192.0.2.7");
  EXPECT_EQ(received.By.View(), "c.example (x; y)");
  EXPECT_EQ(received.Via.View(), "d");
  EXPECT_EQ(received.With.View(), "SMTP");
  EXPECT_EQ(received.Id.View(), "<1@2>");
  EXPECT_EQ(received.For.View(), "anna@example.com");
  EXPECT_EQ(received.Date.View(), "Mon, 1 Jan 2007 10:00:00 +0100");
  EXPECT_FALSE(received.LeadingText);

  // The port behind the square brackets is not part of the address.
  EXPECT_EQ(TBlockReceived("from a ([192.0.2.7]:4711 helo=a) by b").FromIp.View(), "192.0.2.7");

  // Text before the first keyword sets LeadingText. A quoted "by" is a value and no keyword, and
  // the second from doesn't replace the first. Without a semicolon the date is still found by its
  // own form.
  TBlockReceived noSemicolon("comment from \"by\" through x from y Mon, 01 Jan 2007 10:00:00");
  EXPECT_TRUE(noSemicolon.LeadingText);
  EXPECT_EQ(noSemicolon.From.View(), "\"by\"");
  EXPECT_EQ(noSemicolon.Via.View(), "x");
  EXPECT_EQ(noSemicolon.Date.View(), "Mon, 01 Jan 2007 10:00:00");
}

TEST(BlockReceived, SmtpComments) {
  EXPECT_TRUE(TBlockReceived("(qmail 12 invoked from network); 1 Jan 2007 10:00:00 -0000").isSmtpComment());
  EXPECT_TRUE(TBlockReceived("From not found").isSmtpComment());
  // A comment at the start isn't enough: a by clause behind it makes this an ordinary line.
  EXPECT_FALSE(TBlockReceived("(x) by a; 1 Jan 2007 10:00:00 -0000").isSmtpComment());
  EXPECT_FALSE(TBlockReceived("x; 1 Jan 2007 10:00:00 -0000").isSmtpComment());
}

TEST(BlockReceived, HostileLinesEndSoon) {
  auto repeated = [](int count, std::string_view text) {
    std::string all;
    for (int i = 0; i < count; ++i) all += text;
    return all;
  };
  // Up to 400000 characters, with brackets up to 100000 deep; a reader that called itself for each
  // level could run out of stack.
  const std::string lines[] = {repeated(100000, "("),     repeated(100000, "(") + repeated(100000, ")"),
                               repeated(100000, "()"),    repeated(100000, "(/1."),
                               repeated(200000, ";"),     repeated(100000, "[<"),
                               repeated(50000, "1 Jan;"), repeated(50000, "a.b@")};
  for (const std::string &line : lines) {
    const std::clock_t start = std::clock(); // processor time: other programs don't count
    TBlockReceived(line).BuildAdn();
    const double time = 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    EXPECT_LT(time, 500) << line.substr(0, 20);
  }
}
