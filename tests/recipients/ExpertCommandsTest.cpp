#include "recipients/ExpertCommands.h"
#include "base/Files.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"

class ExpertCommands : public testing::Test {
protected:
  ExpertCommands() {
    campaign.Folder = disk.Path();
    recipients.ImportText("Email\tCode\na@x.example\t1\nb@x.example\t2\nc@x.example\t3\na@x.example\t\nd@x.example\t\n"
                          "e@x.example\t\nf@x.example\t\n");
    // Clears the marks, so that the tests don't depend on what the import marks.
    recipients.View.MarkAll(false);
  }
  std::string Marked() {
    std::string marks;
    for (const TRow row : campaign.Recipients.Rows()) marks += recipients.View.IsMarked(row) ? '+' : '-';
    return marks;
  }
  std::string Sent() {
    std::string sent;
    const int field = campaign.Recipients.GetFieldByContent(ContentKind::Sent);
    for (const TRow row : campaign.Recipients.Rows()) sent += IsSent(row, field) ? '+' : '-';
    return sent;
  }
  // Members are built in this order: campaign and ask must exist before recipients and commands
  // take them.
  const TTemporaryFolder disk;
  TScriptedAsk ask;
  TCampaign campaign;
  TRecipients recipients{campaign, ask};
  TExpertCommands commands{campaign, recipients, ask};
};

TEST_F(ExpertCommands, MarkWhatLiesBetweenTwoAddresses) {
  const struct {
    const char *first, *last, *marked;
  } cases[] = {{"A@x.example", "b@x.example", "++-++++"},
               {"a@x.example", "a@x.example", "+--+---"},
               {"none", "b@x.example", "-------"},
               {"d@x.example", "none", "----+++"}};
  for (const auto &[first, last, marked] : cases) {
    ask.Answer(Modal::Yes);
    ask.AnswerText(first);
    ask.AnswerText(last);
    commands.MarkBetweenTwoEmails();
    EXPECT_EQ(Marked(), marked) << first << " " << last;
  }
  // A No leaves the marks of the last case as they were.
  ask.Answer(Modal::No);
  commands.MarkBetweenTwoEmails();
  EXPECT_EQ(Marked(), "----+++");
}

TEST_F(ExpertCommands, LockAndUnlockPeople) {
  for (const int row : {0, 1, 3}) recipients.View.Mark(campaign.Recipients.Get(row), true);
  // Row 1 counts as reached already, and locking leaves its Sent column alone.
  campaign.Reached.SetState(campaign.Recipients.Get(1), SentState::Sent);
  campaign.Recipients.Get(0).SetField(campaign.Recipients.GetFieldByContent(ContentKind::Sent),
                                      "0"); // as others write it
  ask.Answer(Modal::Yes);
  commands.LockMarkedRows();
  EXPECT_EQ(Sent(), "+--+---");
  WriteFile(disk / "list.txt", "Email\r\nA@x.example\r\nc@x.example\r\n");
  ask.Answer(Modal::Yes);
  ask.AnswerFile(disk / "list.txt");
  commands.UnlockEmailsOfFile();
  EXPECT_EQ(Sent(), "---+---") << "one row for a line";
}

TEST_F(ExpertCommands, RepeatTheValuesAbove) {
  const int code = campaign.Recipients.Fields().FindByCaption("Code");
  commands.FillByRepetition(code);
  std::string values;
  for (const TRow row : campaign.Recipients.Rows()) values += row.GetField(code);
  EXPECT_EQ(values, "1231231");
  campaign.Recipients.Get(0).SetField(code, "");
  campaign.Recipients.Get(1).SetField(code, "");
  commands.FillByRepetition(code);
  EXPECT_EQ(campaign.Recipients.Get(1).GetField(code), "") << "with the first one empty nothing changes";
}

TEST_F(ExpertCommands, TestPeopleAreMadeOfTwoLists) {
  // The chooser that returns 0 makes the result predictable. The address loses the accent that the
  // name keeps.
  EXPECT_EQ(TExpertCommands::TestEmails({"durand"}, {"élodie"}, "example.com", 1, [](size_t) { return size_t{0}; }),
            "Durand\tÉlodie\tDurand Élodie\telodie.durand@example.com\r\n");
}
