/*
 * Counts how many Enters a yes/no box takes before it is answered, to check that a key pressed too
 * soon, or while somebody writes, does not answer it.
 */
#include "app/AtRest.h"
#include "support/Person.h"
#include "ui/MsgForm.h"

/// How many times somebody presses Enter until the question is answered.
static int KeysUntilAnswered(int pause, bool writes = false) {
  TMsgForm box({.text = "A colleague is changing this campaign", .buttons = Buttons::YesNo});
  int keys = 0;
  QTimer again;
  QObject::connect(&again, &QTimer::timeout, &box, [&] {
    ++keys;
    again.start(pause);
    if (writes && keys == 1) Press(box, Qt::Key_A);
    Press(box, Qt::Key_Return);
  });
  // The first Enter comes after 50 ms and the next one 1200 ms later in these tests, so a count of
  // 2 means that the first was ignored.
  again.start(50);
  box.Run();
  return keys;
}

TEST(AtRest, AQuestionThatComesByItselfIsNotAnsweredByKeysForTheWindowBelow) {
  const TAtRest atRest;
  EXPECT_TRUE(atRest());
  EXPECT_EQ(KeysUntilAnswered(1200), 2) << "the first was meant for the table";
  EXPECT_FALSE(atRest()) << "somebody types";
  EXPECT_EQ(KeysUntilAnswered(1200), 1) << "a key has opened this one";
  EXPECT_EQ(KeysUntilAnswered(1200, true), 2) << "who writes hasn't looked at it";
}
