#include "engine/scoring/mime/Dsn.h"
#include <gmock/gmock.h>

namespace {

/// The views in it last as long as the text.
TDsn Report(std::string_view text) {
  TDsn dsn;
  dsn.SetContent(text);
  return dsn;
}

} // namespace

TEST(Dsn, StatusAndDiagnosticGiveTheState) {
  const struct {
    const char *fields;
    int code;
    const char *state;
  } cases[] = {
      {"Status: 5.1.1 (bad address)\r\n", 511, "User unknown"},
      {"status : \"5.2.2\"\n", 522, "Mailbox full"},
      {"Status: 5.1.10\n", 0, ""},
      {"Status: 4.4.7\n", 447, "Delayed"},
      {"Status: 5.7.1\n", 571, "Junk email"},
      {"Status: 5.7.1\nDiagnostic-Code: smtp; 550 VIRUS found\n", 571, "Virus detected"},
      {"Status: 5.0.0\nDiagnostic-Code: smtp; Mailbox Full\n", 500, "Mailbox full"},
      {"Status: 5.0.0\nDiagnostic-Code: User unknown, over quota\n", 500, "User unknown"},
      {"Status: 5.0.0\n", 500, ""},
      {"Status: a.b.c\n", 0, ""},
  };
  for (const auto &c : cases) {
    TDsn dsn = Report(c.fields);
    EXPECT_EQ(dsn.StatusCode, c.code) << c.fields;
    EXPECT_EQ(DsnStateNames[dsn.State], c.state) << c.fields;
  }
}

TEST(Dsn, ReadsTheFields) {
  TDsn dsn = Report("Reporting-MTA: dns; mx.example.org\nArrival-Date: today\n\n"
                    "Final-Recipient: RFC822; <anna@example.com>\nAction: FAILED\nStatus: 5.1.1\n");
  EXPECT_EQ(dsn.ReportingMta.View(), "dns; mx.example.org");
  EXPECT_EQ(dsn.ArrivalDate.View(), "today");
  EXPECT_EQ(dsn.Recipient.View(), "anna@example.com");
  EXPECT_EQ(dsn.Action, daFailed);
  EXPECT_TRUE(IsEmptyBlock(Report("Final-Recipient: x400; anna@example.com\n").Recipient));
}

TEST(Dsn, OfSeveralRecipientsTheFailedOneCounts) {
  const std::string anna = "Final-Recipient: rfc822; anna@example.com\nAction: failed\nStatus: 5.1.1\n";
  const std::string bert = "Final-Recipient: rfc822; bert@example.com\nAction: delivered\nStatus: 2.0.0\n";
  const std::string cleo = "Final-Recipient: rfc822; cleo@example.com\nAction: delayed\nDiagnostic-Code: later\n";
  const struct {
    std::string report;
    const char *recipient;
    int code;
  } cases[] = {
      {anna + "\n" + bert, "anna@example.com", 511},
      {bert + "\n" + anna + "\n" + cleo, "anna@example.com", 511},
      {anna + bert, "anna@example.com", 511}, // no empty line between them
      {bert + "\n" + cleo, "cleo@example.com", 0},
      {"Final-Recipient: rfc822; anna@example.com\n\nAction: failed\nStatus: 5.1.1\n", "anna@example.com", 511},
  };
  for (const auto &c : cases) {
    TDsn dsn = Report(c.report);
    EXPECT_EQ(dsn.Recipient.View(), c.recipient) << c.report;
    EXPECT_EQ(dsn.StatusCode, c.code) << c.report;
  }
}
