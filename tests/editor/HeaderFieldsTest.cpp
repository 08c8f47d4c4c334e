/*
 * Works the editor's header fields by their ids and compares what they report with what the
 * message of a test session then holds. The fixture loads the language first and gives each test
 * its own session with the fields built on it, so nothing chosen in one test reaches the next.
 * Within a test the steps build on each other: a box stays checked and a charset stays chosen
 * until a later line changes it.
 */
#include "editor/HeaderFields.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "support/TestSession.h"
#include <gmock/gmock.h>

namespace {

class HeaderFields : public testing::Test {
protected:
  void SetUp() override {
    SetLanguage("us");
    ASSERT_TRUE(LoadLanguage());
  }
  TMessageContent &Content() { return session.Campaign.Content; }
  TTestSession session;
  // Built from the session, so it has to be declared after it.
  THeaderFields fields{session};
};

TEST_F(HeaderFields, EachHasItsPlaceInTheMessage) {
  for (const std::string &id : THeaderFields::Texts()) fields.EditChanged(id, id + " {City} 🎈\r\nBcc: x");
  // The line break is gone while placeholder and emoji stay. If it remained, "Bcc: x" would begin
  // a header line of its own in the mail.
  for (const std::string &id : THeaderFields::Texts()) EXPECT_EQ(fields.Text(id), id + " {City} 🎈Bcc: x");
  EXPECT_EQ(Content().HeaderInfos.Subject, "EditObject {City} 🎈Bcc: x");
  for (const std::string &id : THeaderFields::Boxes()) {
    // The boxes before this one are still checked, so this also shows that checking one leaves the
    // later ones alone.
    EXPECT_FALSE(fields.IsChecked(id)) << id;
    fields.Check(id, true);
    EXPECT_TRUE(fields.IsChecked(id)) << id;
  }
}

TEST_F(HeaderFields, BoxesEnableTheirFields) {
  const std::pair<const char *, const char *> pairs[] = {{"CheckUseTo", "EditDestinataireMail"},
                                                         {"CheckUseCC", "EditCCName"},
                                                         {"CheckUseXmailer", "ComboMailer"},
                                                         {"CheckUsePriority", "ComboXPriority"},
                                                         {"CheckReadConfirmation", "EditConfirmationMail"}};
  for (const auto &[box, field] : pairs) {
    EXPECT_FALSE(fields.IsEnabled(field)) << field;
    fields.Check(box, true);
    EXPECT_TRUE(fields.IsEnabled(field)) << field;
  }
  // Routing overrules the box that was checked above: the mailer's field and its box are both
  // disabled, and deleting a mailer is refused.
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Routing.Use = true; });
  EXPECT_FALSE(fields.IsEnabled("ComboMailer"));
  EXPECT_FALSE(fields.IsEnabled("CheckUseXmailer"));
  EXPECT_FALSE(fields.DeleteMailer("x"));
}

TEST_F(HeaderFields, APriorityThatNobodyChoseIsTheNormalOne) {
  fields.Check("CheckUsePriority", true);
  EXPECT_EQ(fields.Priority(), "3");
  EXPECT_EQ(Content().HeaderInfos.Priority, "3") << "the mail names it too";
}

TEST_F(HeaderFields, MailersStayForAllCampaigns) {
  fields.AddMailer("Pigeon 1");
  fields.AddMailer("PIGEON 1");
  // Names are compared without regard to case: the second one adds no entry, and the first
  // spelling stays.
  EXPECT_EQ(fields.Mailers(), (THeaderFields::TEntries{{"Pigeon 1", "Pigeon 1"}}));
  EXPECT_EQ(Content().HeaderInfos.Mailer, "Pigeon 1");
  // "-2" is what Mailer() gives once the chosen mailer is deleted, as seen below; it is no entry
  // that could be deleted.
  EXPECT_FALSE(fields.DeleteMailer("-2"));
  EXPECT_TRUE(fields.DeleteMailer("pigeon 1"));
  EXPECT_EQ(fields.Mailer(), "-2");
}

TEST_F(HeaderFields, ACharsetThatLacksLettersAsks) {
  Content().SetText("5 € – 漢字");
  // The answer has to be ready before the call that asks. With No the charset stays as it was.
  session.Person.Answer(Modal::No);
  EXPECT_FALSE(fields.SelectCharset("iso-8859-1"));
  EXPECT_EQ(Content().GetProjectCharset(), "UTF-8");
  Content().SetText("café 5 €");
  Content().SetSource("<p>5 €</p>");
  // The euro sign is missing from ISO-8859-1 too, but this change goes through: the source gets an
  // entity for it, and the plain text is sent with the byte 80.
  EXPECT_TRUE(fields.SelectCharset("iso-8859-1"));
  EXPECT_EQ(Content().GetSource(), "<p>5 &euro;</p>");
  const std::string sent = session.Snapshot(BuildPurpose::Send).Text;
  EXPECT_EQ(EncodeText(sent, 28591), "caf\xE9 5 \x80"); // where Windows has it
  EXPECT_TRUE(fields.SelectCharset("UTF-8"));
  // The stored text was not touched by the narrower charset, so going back brings the euro sign
  // along.
  EXPECT_EQ(Content().GetText(), "café 5 €");
  // Plain letters fit into the Thai charset chosen next, so nothing is left to ask about.
  Content().SetText("coffee");
  Content().SetSource("");
  EXPECT_FALSE(fields.AddCharset("no such charset"));
  EXPECT_TRUE(fields.AddCharset("windows-874"));
  fields.SelectCharset("windows-874");
  EXPECT_EQ(fields.Charsets().front().first, "windows-874");
  EXPECT_FALSE(fields.DeleteCharset("UTF-8"));
}

} // namespace
