/*
 * Plays a person at the modal boxes and checks what the calls hand back. A test first queues with
 * person_.Then() what the person does, then makes the call that opens the box, as that call
 * returns only after the box has ended. Actions are used up in the order in which they were
 * queued, one for each window. The last tests cover work that is posted with PostOnce() or runs
 * behind a progress window, where the order of events and threads matters.
 */
#include "ui/Messages.h"
#include "base/Errors.h"
#include "shared/Acts.h"
#include "support/Person.h"
#include "ui/BoxAsk.h"
#include "ui/MsgForm.h"
#include "ui/PostOnce.h"
#include "ui/WindowKitTest.h"
#include <QAbstractItemView>
#include <QCheckBox>
#include <QComboBox>
#include <QDateTime>
#include <QGuiApplication>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QTableWidget>
#include <atomic>
#include <thread>

namespace {

class TMessagesTest : public TWindowKitTest {
protected:
  TPerson person_;
};

// The button Cancel, Escape and the cross all answer Modal::Cancel. Only the field closed tells
// whether the person chose the button or just left the box.
TEST_F(TMessagesTest, AnswersAreThoseOfTheButtonAndClosingIsToldApart) {
  struct {
    const char *what;
    std::function<void(QWidget &)> act;
    int answer;
    bool closed;
  } cases[] = {
      {"yes", [](QWidget &box) { Click(box, "YesBut"); }, Modal::Yes, false},
      {"no", [](QWidget &box) { Click(box, "NoBut"); }, Modal::No, false},
      {"cancel", [](QWidget &box) { Click(box, "CancelBut"); }, Modal::Cancel, false},
      {"enter", [](QWidget &box) { Press(box, Qt::Key_Return); }, Modal::Yes, false},
      {"cancel by keyboard",
       [](QWidget &box) {
         // Space presses the button that has the focus, so the focus has to be moved first. Enter
         // in the row before goes to Yes without that.
         Find(box, "CancelBut")->setFocus();
         Press(box, Qt::Key_Space);
       },
       Modal::Cancel, false},
      {"escape", [](QWidget &box) { Press(box, Qt::Key_Escape); }, Modal::Cancel, true},
      {"cross", [](QWidget &box) { box.close(); }, Modal::Cancel, true},
  };
  for (const auto &c : cases) {
    person_.Then(c.act);
    const TAnswer answer = TBoxAsk().Ask({.text = "Save?", .buttons = Buttons::YesNoCancel});
    EXPECT_EQ(answer.button, c.answer) << c.what;
    EXPECT_EQ(answer.closed, c.closed) << c.what;
  }
}

TEST_F(TMessagesTest, CaptionLinesNameButtonsAndAddMissingOnes) {
  person_.Then([](QWidget &box) {
    EXPECT_EQ(box.findChild<QPushButton *>("YesBut")->text(), "Replace");
    EXPECT_EQ(box.findChild<QPushButton *>("CancelBut")->text(), "Close");
    EXPECT_EQ(box.findChild<QPushButton *>("NoBut"), nullptr);
    Click(box, "CancelBut");
  });
  // Each line gives a button's name and the key of its text, and the name's case doesn't matter.
  // Buttons::Yes holds no Cancel: its line alone adds that button, and No, which has neither, is
  // missing from the box.
  const TQuestion question{.buttons = Buttons::Yes, .buttonCaptions = "yesbut=qsReplace\r\nCancelBut=qsClose"};
  EXPECT_EQ(TBoxAsk().Ask(question).button, Modal::Cancel);
}

TEST_F(TMessagesTest, EnterNeverConfirmsWhatDestroys) {
  person_.Then([](QWidget &box) { Press(box, Qt::Key_Return); });
  // Without destroys, Enter would answer Yes, as the first test shows. With it, Enter goes to No.
  EXPECT_EQ(TBoxAsk().Ask({.text = "Delete?", .buttons = Buttons::YesNo, .destroys = true}).button, Modal::No);
}

// An empty act means that nothing begins, whichever way the person left. The acts lie on YesBut,
// NoBut and AbortBut in their order. With a single act, NoBut is free and leaves the box.
TEST_F(TMessagesTest, OnlyTheButtonOfAnActBeginsIt) {
  const TActQuestion save{.text = "Save?", .acts = {"qsSave", "qsDontSave"}};
  // Enter gives qsComplete here although the question destroys, for it is the first act that is
  // offered beside the replacing one. The next question has only the destroying act, so there
  // Enter begins nothing.
  const TActQuestion loses{.text = "Replace?", .acts = {"qsComplete", "qsReplace"}, .destroys = true};
  const TActQuestion destroys{.text = "Delete?", .acts = {"qsdestroy"}, .destroys = true};
  // The same acts as in save, but enterLeaves makes Enter begin nothing instead of qsSave.
  const TActQuestion sends{.text = "Send?", .acts = {"qsSave", "qsDontSave"}, .enterLeaves = true};
  const TActQuestion three{.text = "Whose?", .acts = {"qsSave", "qsReplace", "qsdestroy"}};
  const auto click = [](const char *button) { return [button](QWidget &box) { Click(box, button); }; };
  const auto enter = [](QWidget &box) { Press(box, Qt::Key_Return); };
  const struct {
    // The cases refer to the questions above instead of copying them, so those have to live as
    // long as the loop.
    const TActQuestion &question;
    std::function<void(QWidget &)> does;
    TAct act;
  } cases[] = {{save, click("YesBut"), "qsSave"},
               {save, click("NoBut"), "qsDontSave"},
               {save, click("CancelBut"), {}},
               {save, [](QWidget &box) { Press(box, Qt::Key_Escape); }, {}},
               {save, [](QWidget &box) { box.close(); }, {}},
               {save, enter, "qsSave"},
               {loses, enter, "qsComplete"},
               {sends, enter, {}},
               {three, click("NoBut"), "qsReplace"},
               {three, click("AbortBut"), "qsdestroy"},
               {three, click("CancelBut"), {}},
               {three, [](QWidget &box) { Press(box, Qt::Key_Escape); }, {}},
               {destroys, enter, {}},
               {destroys, click("NoBut"), {}},
               {destroys, [](QWidget &box) { Press(box, Qt::Key_Escape); }, {}},
               {destroys, click("YesBut"), "qsdestroy"}};
  for (const auto &c : cases) {
    person_.Then(c.does);
    // Many cases share a text, so the message adds the index of the case: the first one that
    // presses Escape is told as "Save? 3".
    EXPECT_EQ(AskAct(TBoxAsk(), c.question), c.act) << c.question.text << " " << &c - cases;
  }
}

TEST_F(TMessagesTest, PlainTextIsShownAsItStandsAndLinksOfHtmlAreTold) {
  person_.Then([](QWidget &box) {
    const auto label = box.findChild<QLabel *>("MessageText");
    // Without html, the tags are escaped and shown as characters, while the bar still becomes a
    // line break.
    EXPECT_THAT(label->text().toStdString(), testing::HasSubstr("&lt;b&gt;a&lt;/b&gt;<br>b"));
    Press(box, Qt::Key_Escape);
  });
  ModalMessage("<b>a</b>|b", "");

  person_.Then([](QWidget &box) {
    emit box.findChild<QLabel *>("MessageText")->linkActivated("help");
    Press(box, Qt::Key_Escape);
  });
  std::string link;
  // Built directly instead of through TBoxAsk, because the signal has to be connected before Run()
  // blocks.
  TMsgForm box({.text = "see <link>help</link>", .html = true});
  QObject::connect(&box, &TBoxForm::LinkClicked, [&](const QString &anchor) { link = anchor.toStdString(); });
  box.Run();
  EXPECT_EQ(link, "help");
}

TEST_F(TMessagesTest, TheQuestionStandsBelowNamesThatScroll) {
  std::string names;
  // Two hundred lines are meant to be more than a box can show, so the names have to scroll while
  // the question stays in view.
  for (int i = 0; i < 200; ++i) names += "|\tsomebody" + std::to_string(i) + "@x.example";
  person_.Then([](QWidget &box) {
    const auto question = box.findChild<QLabel *>("MessageQuestion");
    ASSERT_NE(question, nullptr);
    EXPECT_THAT(question->text().toStdString(), testing::HasSubstr("Write again?"));
    // The label's corner is translated into the coordinates of the box, since the label may lie in
    // a nested widget. The whole rectangle has to be inside.
    EXPECT_TRUE(box.rect().contains(QRect(question->mapTo(&box, QPoint()), question->size())));
    EXPECT_FALSE(box.findChild<QLabel *>("MessageText")->text().contains("again"));
    Press(box, Qt::Key_Escape);
  });
  ModalMessage("These have it:" + names + "||Write again?", "");
  person_.Then([](QWidget &box) {
    EXPECT_EQ(box.findChild<QLabel *>("MessageQuestion"), nullptr);
    Press(box, Qt::Key_Escape);
  });
  // Here the long list is the last paragraph. It must not be taken for a question, so no separate
  // label appears.
  ModalMessage("Done.||These have it:" + names, "");
}

TEST_F(TMessagesTest, AReportHasTheRoomThatItsTextNeeds) {
  const int screen = QGuiApplication::primaryScreen()->availableSize().height();
  for (const bool fits : {true, false}) {
    std::string lines;
    // On a screen 1080 high this gives 27 lines, which fit, or 108 lines, which don't fit as soon
    // as a line is higher than 10.
    for (int i = 0; i < screen / (fits ? 40 : 10); ++i) lines += "|somebody@x.example";
    person_.Then([&](QWidget &box) {
      const auto scroll = box.findChild<QScrollArea *>();
      EXPECT_EQ(scroll == nullptr, fits);
      // Without a scroll area, the screen's height stands in and the check holds by itself. With
      // one, the area has to take at least half of the screen, so that a long report isn't
      // squeezed into a slit.
      EXPECT_GE(scroll ? scroll->height() : screen, screen / 2);
      EXPECT_LE(box.height(), screen);
      Press(box, Qt::Key_Escape);
    });
    ModalMessage("Imported: 3||Corrected:" + lines, "");
  }
}

TEST_F(TMessagesTest, TheBoxThatStopsAQuestionIsHandedBackWhateverTheAnswer) {
  person_.Then([](QWidget &box) {
    // The tick is set before Escape, and has to come back although the question itself is only
    // cancelled.
    QTest::keyClick(Find(box, "NoMoreCb"), Qt::Key_Space);
    Press(box, Qt::Key_Escape);
  });
  const TAnswer answer = TBoxAsk().Ask({.text = "?", .buttons = Buttons::YesNo, .noMoreText = "Don't ask again"});
  EXPECT_EQ(answer.button, Modal::Cancel);
  EXPECT_TRUE(answer.noMore);
}

/// Each row is answered by itself, and Enter answers for nobody whom the person hasn't looked at.
TEST_F(TMessagesTest, RowsAreTickedByKeyboard) {
  // The last value of the second row ticks it from the start, so the button counts one person
  // before any key is pressed.
  const TTicksQuestion question{.text = "Who?",
                                .act = "qsWishesBlock",
                                .none = "qsWishesBlockNobody",
                                .rows = {{"a"}, {"b", "", "", true}, {"c"}}};
  const auto act = [](QWidget &box) { return box.findChild<QPushButton *>("OkBut")->text().toStdString(); };
  person_.Then([&](QWidget &box) {
    EXPECT_EQ(act(box), "Block 1 person");
    // Space ticks the current row, a, which makes two. Down and Space then untick b, which leaves
    // one.
    Press(box, Qt::Key_Space);
    EXPECT_EQ(act(box), "Block 2 people");
    Press(box, Qt::Key_Down);
    Press(box, Qt::Key_Space);
    // The first Enter neither ticks a row nor ends the box; it takes the second one to confirm.
    Press(box, Qt::Key_Return);
    EXPECT_EQ(act(box), "Block 1 person") << "nobody is ticked by it";
    Press(box, Qt::Key_Return);
  });
  EXPECT_EQ(TBoxAsk().AskTicks(question), std::vector<bool>({true, false, false}));
  person_.Then([&](QWidget &box) {
    // Space acts on all selected rows together. With only b ticked they all become ticked, which
    // makes three, and the next Space clears them all.
    Press(box, Qt::Key_A, Qt::ControlModifier);
    Press(box, Qt::Key_Space);
    EXPECT_EQ(act(box), "Block 3 people");
    Press(box, Qt::Key_Space);
    EXPECT_EQ(act(box), "Block nobody");
    Press(box, Qt::Key_Escape);
  });
  // Leaving gives no value at all, which differs from a confirmed answer in which nobody is
  // ticked.
  EXPECT_EQ(TBoxAsk().AskTicks(question), std::nullopt);
}

/// Anybody can send thousands of mails: their texts are laid out when they come into view.
TEST_F(TMessagesTest, ThousandsOfRowsAppearAtOnce) {
  TTicksQuestion question{.text = "Who?", .act = "qsWishesBlock", .none = "qsWishesBlockNobody"};
  question.rows.assign(30'000, {"a", "b", std::string(200, 'x') + "\n" + std::string(200, 'y')});
  person_.Then([](QWidget &box) {
    auto &table = dynamic_cast<QTableWidget &>(*Find(box, "Rows"));
    // The first row is in view, so its height is that of a row that has been laid out. The last
    // one is lower until scrolling brings it into view.
    const int last = table.rowCount() - 1, whole = table.rowHeight(0);
    EXPECT_LT(table.rowHeight(last), whole);
    table.scrollToBottom();
    EXPECT_EQ(table.rowHeight(last), whole) << "nothing is cut off";
    Press(box, Qt::Key_Escape);
  });
  EXPECT_EQ(TBoxAsk().AskTicks(question), std::nullopt);
}

/// Else somebody who only wants to go on would pass over people who have said no.
TEST_F(TMessagesTest, EnterAloneLeavesRowsThatSomebodyHasToRead) {
  const TTicksQuestion question{
      .text = "Who?", .act = "qsWishesBlock", .none = "qsWishesBlockNobody", .rows = {{"a"}}, .enterLeaves = true};
  person_.Then([](QWidget &box) {
    Press(box, Qt::Key_Return);
    Press(box, Qt::Key_Return);
  });
  EXPECT_EQ(TBoxAsk().AskTicks(question), std::nullopt);
  // The same two Enters as before, but the person has ticked a row first, so now they confirm.
  person_.Then([](QWidget &box) {
    Press(box, Qt::Key_Space);
    Press(box, Qt::Key_Return);
    Press(box, Qt::Key_Return);
  });
  EXPECT_EQ(TBoxAsk().AskTicks(question), std::vector<bool>({true}));
}

// ModalEdit() writes to its argument only on Ok. AskText() hands back what was typed in any case,
// so its callers have to look at confirmed before they use the value.
TEST_F(TMessagesTest, PromptsGiveTheTextBackOnlyWhenConfirmed) {
  std::string text = "old";
  person_.Then([](QWidget &box) {
    TypeInto(box, "Edit", "new");
    Press(box, Qt::Key_Escape);
  });
  EXPECT_EQ(ModalEdit("Name", text, ""), Modal::Cancel);
  EXPECT_EQ(text, "old");

  person_.Then([](QWidget &box) {
    TypeInto(box, "Edit", "new");
    Press(box, Qt::Key_Return);
  });
  EXPECT_EQ(ModalEdit("Name", text, ""), Modal::Ok);
  EXPECT_EQ(text, "new");

  person_.Then([](QWidget &form) {
    EXPECT_EQ(form.findChild<QLineEdit *>("Edit")->echoMode(), QLineEdit::Password);
    TypeInto(form, "Edit", "secret");
    Click(form, "CancelBut");
  });
  const TTextAnswer answer = TBoxAsk().AskText({.text = "Password", .masked = true, .noMoreText = "Remember"});
  EXPECT_FALSE(answer.confirmed);
  EXPECT_EQ(answer.value, "secret");
}

TEST_F(TMessagesTest, ChoicesAnswerTheirIndex) {
  const std::vector<std::string> choices{"first", "second"}, items{"a", "b", "c"};
  person_.Then([](QWidget &box) {
    // The first choice is current when the box opens, so one step down gives index 1.
    Press(box, Qt::Key_Down);
    Press(box, Qt::Key_Return);
  });
  EXPECT_EQ(TBoxAsk().AskChoice({.text = "?", .choices = choices}), 1);
  person_.Then([](QWidget &box) { Press(box, Qt::Key_Escape); });
  EXPECT_EQ(TBoxAsk().AskChoice({.text = "?", .choices = choices}), std::nullopt);
  person_.Then([](QWidget &box) {
    // End goes to the last of the three items. Items answer with negative numbers, which keeps
    // them apart from the indexes 0 and 1 of the choices.
    QTest::keyClick(Find(box, "Items"), Qt::Key_End);
    Click(box, "OkBut");
  });
  EXPECT_EQ(ModalRadioCombo("", "?", choices, items), -1002);
  person_.Then([](QWidget &box) {
    Click(box, "Choice1");
    Click(box, "OkBut");
  });
  EXPECT_EQ(ModalRadioCombo("", "?", choices, items), 1);
  person_.Then([](QWidget &box) { Press(box, Qt::Key_Return); });
  // The last argument selects the second choice beforehand, so Enter alone answers 1.
  EXPECT_EQ(ModalRadioCombo("", "?", choices, items, Picture::None, 1), 1);
}

TEST_F(TMessagesTest, DateAndCredentialsAreHandedBackAlsoWhenCancelled) {
  // Starts without a valid date, for which the box begins with today. One step to the right gives
  // tomorrow, and that is written back although the call returns false.
  QDateTime when;
  person_.Then([](QWidget &box) {
    Press(box, Qt::Key_Right);
    Click(box, "CancelBut");
  });
  EXPECT_FALSE(AskUserForDateTime(when, true, 30, "When?"));
  EXPECT_EQ(when.date(), QDate::currentDate().addDays(1));
  person_.Then([](QWidget &box) { // who types the time at once
    QTest::keyClicks(box.focusWidget(), "03:35");
    EXPECT_TRUE(Find(box, "Calendar")->findChildren<QLabel *>().isEmpty()) << "a field for dates opened";
    Click(box, "CancelBut");
  });
  AskUserForDateTime(when, true, 30, "When?");
  // A time between two entries of the list. Counted in half hours from midnight, 03:30 is row 7,
  // and the list has to open there.
  when.setTime(QTime(3, 35));
  person_.Then([](QWidget &box) {
    const auto time = box.findChild<QComboBox *>("Time");
    const QString text = time->currentText();
    time->showPopup();
    EXPECT_EQ(time->view()->currentIndex().row(), 7) << "the list opens at half past three";
    time->hidePopup();
    // Looking into the list without choosing must not round 03:35 to the entry that it opened at.
    EXPECT_EQ(time->currentText(), text);
    Click(box, "CancelBut");
  });
  AskUserForDateTime(when, true, 30, "When?");
  // One day is all there is: neither arrow leads out of it.
  person_.Then([](QWidget &box) {
    Press(box, Qt::Key_Left);
    Press(box, Qt::Key_Right);
    Click(box, "OkBut");
  });
  EXPECT_TRUE(AskUserForDateTime(when, true, 1, "When?"));
  EXPECT_EQ(when.date(), QDate::currentDate());

  TCredentials login;
  person_.Then([](QWidget &box) {
    EXPECT_EQ(box.findChild<QLineEdit *>("UserName")->text(), "");
    TypeInto(box, "UserName", "marie");
    TypeInto(box, "Password", "x y");
    Press(box, Qt::Key_Escape);
  });
  // Unlike ModalEdit(), the call fills in its argument on Escape too, so only the returned value
  // tells whether the person agreed.
  EXPECT_FALSE(TBoxAsk().AskCredentials(login));
  EXPECT_EQ(login.userName + "/" + login.password, "marie/x y");
}

TEST_F(TMessagesTest, ASecondClickStartsNothingTwice) {
  QObject owner;
  int runs = 0;
  const auto work = [&] {
    ++runs;
    ModalMessage("?", "");
  };
  person_.Then([&](QWidget &box) {
    // Posted while the first run still waits in its box. Handling the events here has to start
    // nothing, or runs would be 2 in the check below.
    PostOnce(&owner, "send", work);
    QApplication::processEvents();
    Press(box, Qt::Key_Return);
  });
  // Both posts have the same owner and name and come before any event is handled, so they make one
  // run.
  PostOnce(&owner, "send", work);
  PostOnce(&owner, "send", work);
  QApplication::processEvents();
  EXPECT_EQ(runs, 1);
  person_.Then([](QWidget &box) { Press(box, Qt::Key_Return); });
  PostOnce(&owner, "send", work);
  QApplication::processEvents();
  EXPECT_EQ(runs, 2) << "ended work can be started again";
}

// While a progress window is open, only work that belongs to the window itself runs. Work of other
// owners waits until the window is gone, and then runs in the order in which it was posted.
TEST_F(TMessagesTest, PostedWorkChangesNothingUnderWhoWaits) {
  QObject owner;
  std::string order;
  // Set by the window's work and read by the worker in another thread, so it has to be atomic. The
  // worker can't end before that work has run.
  std::atomic<bool> seen = false;
  person_.Then([&](QWidget &window) {
    PostOnce(&owner, "later", [&] { order += " later"; });
    PostOnce(&window, "own", [&] {
      order += "own";
      seen = true;
    });
  });
  // Posted before the window opens but not handled yet, so it is already waiting when the window's
  // loop begins.
  PostOnce(&owner, "first", [&] { order += " first"; });
  TBoxAsk().RunWithProgress("", false, [&](TProgress &) {
    while (!seen) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  });
  EXPECT_EQ(order, "own");
  QApplication::processEvents();
  EXPECT_EQ(order, "own first later");
}

TEST_F(TMessagesTest, WorkRunsBehindItsWindowUntilItEndsOrIsStopped) {
  TBoxAsk ask;
  std::atomic<bool> seen = false;
  // Keeps the worker busy until the person has seen the window. Nobody stops it, so each step has
  // to return true.
  const auto awaitPerson = [&](TProgress &progress) {
    for (int step = 0; !seen; ++step) {
      EXPECT_TRUE(progress.Step(step, 1000));
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  };
  person_.Then([&](QWidget &) { seen = true; });
  ask.RunWithProgress("Counting", false, awaitPerson);

  // Escape makes Step() return false, which is the only way out of the worker's loop; if it had no
  // effect, this test would never end.
  person_.Then([](QWidget &window) { Press(window, Qt::Key_Escape); });
  ask.RunWithProgress("Counting", true, [&](TProgress &progress) {
    while (progress.Step(1, 0)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  });

  // A worker may ask, too; what it throws arrives here.
  seen = false;
  // The first action is for the progress window, the second for the box that the worker opens.
  person_.Then([&](QWidget &) { seen = true; });
  person_.Then([](QWidget &box) { Click(box, "YesBut"); });
  EXPECT_THROW(ask.RunWithProgress("Counting", false,
                                   [&](TProgress &progress) {
                                     // Waits until the first action is used up by the progress
                                     // window. Otherwise the worker's box might open first and
                                     // take it, and nobody would click Yes.
                                     awaitPerson(progress);
                                     if (ConfirmAct(ask, "Fail?", "qsContinue")) throw EAbort();
                                   }),
               EAbort);
}

} // namespace
