/*
 * Checks that the size of a message decides its weight and that a label of the window follows it
 * by colour, text and visibility. The second test drives a whole running program: it changes the
 * campaign's content, waits until the message builds report another size, and only then looks at
 * the label's colour.
 */
#include "RunningProgram.h"
#include "base/Files.h"
#include "workspace/windows/MessageSizeLabel.h"
#include <gmock/gmock.h>

// Both limits belong to the heavier class: 81,920 is Heavy already and 307,200 is TooHeavy
// already.
TEST(MessageWeight, GrowsWithTheSize) {
  EXPECT_EQ(WeightOf(81'919), MessageWeight::Light);
  EXPECT_EQ(WeightOf(81'920), MessageWeight::Heavy);
  EXPECT_EQ(WeightOf(307'199), MessageWeight::Heavy);
  EXPECT_EQ(WeightOf(307'200), MessageWeight::TooHeavy);
}

TEST_F(TProgramTest, TheStatusBarFollowsTheMessagesSize) {
  TPerson person;
  person.Then([](QWidget &question) { Press(question, Qt::Key_Return); }); // the sample campaign
  TRunningProgram program;
  const auto label = program.Window.findChild<QLabel *>("MessageSize");
  const auto size = static_cast<TMessageSizeLabel *>(label);
  TMessageContent &content = program.Workspace.Campaign.Content;
  const auto colourFor = [&](size_t bytes) {
    content.SetText(std::string(bytes, 'x'));
    // Read right after SetText, as the wait ends only when the reported size departs from this
    // value. Two calls in a row therefore need texts of different length.
    const int64_t before = program.Workspace.MessageBuilds.MessageSize();
    EXPECT_TRUE(WaitUntil([&] { return program.Workspace.MessageBuilds.MessageSize() != before; }));
    return size->TextColor();
  };
  program.Window.ShowPage("nbpResultats");
  EXPECT_FALSE(label->isVisible()) << "nobody thinks of it there";
  program.Window.ShowPage("nbpMessage");
  EXPECT_TRUE(WaitUntil([&] { return label->isVisible(); }));
  content.SetSource("<p>x</p>");
  EXPECT_EQ(colourFor(100'000), Colors().mutedText);
  EXPECT_EQ(colourFor(310'000), Colors().danger);
  EXPECT_THAT(label->text().toStdString(),
              testing::EndsWith(": " + MessageSizeText(program.Workspace.MessageBuilds.MessageSize())));

  // A missing file is named there.
  content.Change([&](TMessageRecords &message) {
    message.Attachments = {program.Workspace.Campaign.Folder + "Attached/prices.pdf"};
  });
  EXPECT_TRUE(WaitUntil([&] { return label->text().contains("prices.pdf"); }));
  EXPECT_EQ(size->TextColor(), Colors().danger);
  EXPECT_LT(label->width(), program.Window.width());
  content.Change([](TMessageRecords &message) { message.Attachments.clear(); });
  program.Workspace.Campaign.SetDirty(false);
}
