/*
 * Works the controls and helpers of the window kit with real widgets and simulated keys, mouse and
 * timestamps, then reads back what a user would notice: the active tab, clicks, texts, pictures,
 * printed areas. Where the focus matters, the window is first shown and made active, as Qt gives
 * keys to the active window. The hint zones, the network window and the colour scheme are shared
 * by the whole process, so a test that changes them also affects those after it.
 */
#include "support/Person.h"
#include "ui/DrawHintZone.h"
#include "ui/DrawTab.h"
#include "ui/EditText.h"
#include "ui/HintZones.h"
#include "ui/HtmlLabel.h"
#include "ui/Icons.h"
#include "ui/ImagePrintJob.h"
#include "ui/NetProgress.h"
#include "ui/TextEdit.h"
#include "ui/WindowKitTest.h"
#include "ui/Windows.h"
#include <QAbstractItemView>
#include <QAction>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDir>
#include <QFileInfo>
#include <QLineEdit>
#include <QMainWindow>
#include <QMenuBar>
#include <QMimeData>
#include <QPainter>
#include <QPlainTextEdit>
#include <QTabBar>
#include <QTest>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

class TControlsTest : public TWindowKitTest {};

TEST_F(TControlsTest, TabsComeAndGoAndKeepAnActivePage) {
  TDrawTab tabs;
  for (const auto name : {"tsHtml", "tsText", "tsPreview"}) tabs.AddPage(new QWidget, name, "code");
  std::string hidden = "tsText", shown;
  QObject::connect(&tabs, &TDrawTab::PageChanged, [&](const QString &name) { shown = name.toStdString(); });
  // Refers to the variable, so a new value of hidden counts from the next ReCreateTabs().
  tabs.OnIsTabVisible = [&](const std::string &name) { return name != hidden; };
  tabs.ReCreateTabs();
  tabs.SetActivePage("tsText");
  EXPECT_TRUE(tabs.ActivePageIs("tsHtml")) << "a hidden page can't become active";
  tabs.SetActivePage("tsPreview");
  EXPECT_EQ(shown, "tsPreview");
  // Now the active page itself gets hidden, and another must take its place; which one is left
  // open.
  hidden = "tsPreview";
  tabs.ReCreateTabs();
  EXPECT_FALSE(tabs.ActivePageIs("tsPreview"));
  EXPECT_NE(tabs.ActivePage(), "");
}

TEST_F(TControlsTest, TabsHaveRoomForTextsThatCameWhileTheyWereHidden) {
  TDrawTab tabs;
  for (const auto name : {"one", "two"}) tabs.AddPage(new QWidget, name);
  tabs.OnIsTabVisible = [](const std::string &) { return true; };
  tabs.show();
  const int narrow = tabs.tabBar()->tabRect(0).width();
  tabs.hide();
  // Set while hidden, when nothing is laid out; the width measured before must not be kept.
  tabs.setTabText(0, "A much longer text in another language");
  tabs.ReCreateTabs();
  tabs.show();
  EXPECT_GT(tabs.tabBar()->tabRect(0).width(), narrow + 50);
}

TEST_F(TControlsTest, AnOpenListShowsItsWordsWhole) {
  QComboBox box;
  // Eleven are one more than a QComboBox shows by default, so a scroll bar can take some of the
  // width. The viewport is measured without it.
  for (int i = 0; i < 11; ++i) box.addItem(QString("Middle of the line %1").arg(i));
  box.setFixedWidth(60);
  box.show();
  box.showPopup();
  EXPECT_GE(box.view()->viewport()->width(), box.view()->sizeHintForColumn(0));
  box.hidePopup();
}

/// While it is open, its box shows what the keys reach.
TEST_F(TControlsTest, AListTellsWhatWasChosenWhenItCloses) {
  QComboBox box;
  box.addItems({"page", "mail", "none"});
  box.show();
  int changes = 0;
  QObject::connect(&box, &QComboBox::currentIndexChanged, [&] { ++changes; });
  // Two steps down reach entry 2 both times. Escape drops that and stays at 0, Return keeps it, so
  // there is one change in all.
  for (const auto &[key, chosen] : {std::pair(Qt::Key_Escape, 0), {Qt::Key_Return, 2}}) {
    box.showPopup();
    for (int i = 0; i < 2; ++i) QTest::keyClick(box.view(), Qt::Key_Down);
    // Moving through the open list must not be reported yet.
    EXPECT_EQ(changes, 0);
    QTest::keyClick(box.view(), key);
    EXPECT_EQ(box.currentIndex(), chosen);
  }
  EXPECT_EQ(changes, 1);
}

/// Counts how often its text is dragged.
class TDraggedText : public QPlainTextEdit {
public:
  // Mutable, because Qt asks for the dragged data through a const method.
  mutable int Drags = 0;

private:
  QMimeData *createMimeDataFromSelection() const override {
    ++Drags;
    return QPlainTextEdit::createMimeDataFromSelection();
  }
};

TEST_F(TControlsTest, ATextThatWasDraggedOutOfItsFieldIsDraggedOnce) {
  QWidget window;
  const auto text = new TDraggedText;
  text->setPlainText("Strasbourg");
  const auto column = new QVBoxLayout(&window);
  column->addWidget(text);
  column->addSpacing(200);
  window.resize(300, 300);
  window.show();
  ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
  text->selectAll();
  // After selectAll() the cursor stands behind the text, so 20 pixels to its left is marked text,
  // where a press begins a drag and not a new selection. The end lies in the empty space below the
  // field.
  const QPoint start = text->viewport()->mapTo(&window, text->cursorRect().center() - QPoint(20, 0)), end(100, 280);
  QTimer letGo;
  QObject::connect(&letGo, &QTimer::timeout,
                   [&] { QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, end); });
  // A drag runs its own event loop, so the mouse move may not return before the button is
  // released. The timer releases it from within that loop.
  letGo.start(50);
  QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, start);
  QTest::mouseMove(window.windowHandle(), end);
  // Leaves time for a second drag to begin.
  QTest::qWait(500);
  EXPECT_EQ(text->Drags, 1);
}

/// As an editor does.
class TKeepsKeys : public QWidget {
  // An accepted key doesn't go on to the parent, so the tabs must catch it before the page gets
  // it.
  void keyPressEvent(QKeyEvent *event) override { event->accept(); }
};

TEST_F(TControlsTest, KeysChangeTheTabBeforeAnEditorGetsThem) {
  TDrawTab tabs;
  for (const auto name : {"one", "hidden", "two"}) tabs.AddPage(new TKeepsKeys, name);
  tabs.OnIsTabVisible = [](const std::string &name) { return name != "hidden"; };
  tabs.ReCreateTabs();
  tabs.show();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&tabs));
  // From "one" forward to "two", past the hidden page; forward again round the end to "one";
  // backward round the start to "two". "| Qt::NoModifier" changes no value but makes the type a
  // set of flags, the same in all three entries.
  for (const auto &[modifiers, active] : {std::pair(Qt::ControlModifier | Qt::NoModifier, "two"),
                                          {Qt::ControlModifier | Qt::NoModifier, "one"},
                                          {Qt::ControlModifier | Qt::ShiftModifier, "two"}}) {
    tabs.currentWidget()->setFocusPolicy(Qt::StrongFocus);
    tabs.currentWidget()->setFocus();
    QTest::keyClick(tabs.currentWidget(), Qt::Key_Tab, modifiers);
    EXPECT_EQ(tabs.ActivePage(), active);
  }
}

TEST_F(TControlsTest, AKeyThatAWebPageHandsOnChangesNoTab) {
  TDrawTab tabs;
  for (const auto name : {"one", "two"}) tabs.AddPage(new QWidget, name);
  QKeyEvent key(QEvent::KeyPress, Qt::Key_Tab, Qt::ControlModifier);
  // Sent to the tabs themselves, as when a page has left the key to its parent. QTabWidget on its
  // own would change the tab here.
  QApplication::sendEvent(&tabs, &key);
  EXPECT_EQ(tabs.ActivePage(), "one");
}

TEST_F(TControlsTest, EnterPressesTheToolButtonThatHasTheFocus) {
  QWidget window;
  const auto button = new QToolButton(&window), other = new QToolButton(&window);
  int pressed = 0;
  QObject::connect(button, &QToolButton::clicked, [&] { ++pressed; });
  window.show();
  QApplication::setActiveWindow(&window);
  button->setFocus();
  Press(*button, Qt::Key_Return);
  EXPECT_EQ(pressed, 1);
  button->setEnabled(false);
  // Clicks of this button aren't counted, so the count shows that Enter doesn't go to the button
  // that had the focus before.
  other->setFocus();
  Press(*other, Qt::Key_Return);
  EXPECT_EQ(pressed, 1);
}

TEST_F(TControlsTest, AnAnswerThatIsHeldTooLongReachesNoOtherWindow) {
  QWidget first, next;
  int pressed = 0;
  for (const auto window : {&first, &next}) {
    const auto button = new QToolButton(window);
    QObject::connect(button, &QToolButton::clicked, [&] { ++pressed; });
    // Works before the window is shown: Qt notes it as the window's focusWidget(), to which send()
    // gives its events.
    button->setFocus();
  }
  // Sets the time of an event by hand, as the rule under test depends on the gaps between events
  // and not on how fast the test runs.
  const auto send = [](QWidget &window, QEvent::Type type, quint64 time, bool isRepeated = false) {
    window.show();
    QApplication::setActiveWindow(&window);
    QKeyEvent event(type, Qt::Key_Return, {}, {}, isRepeated);
    event.setTimestamp(time);
    QApplication::sendEvent(window.focusWidget(), &event);
  };
  send(first, QEvent::KeyPress, 1000);
  EXPECT_EQ(std::exchange(pressed, 0), 1);
  // The key went down in the first window and is still held, so its repeats mean nothing to the
  // next one.
  send(next, QEvent::KeyPress, 1500, true);
  send(next, QEvent::KeyRelease, 1530); // as it comes when the window was busy: not marked as repeated
  // Released and pressed at the same 1530: no finger does that, so it still counts as held.
  send(next, QEvent::KeyPress, 1530);
  EXPECT_EQ(pressed, 0);
  // The window in which the key went down may have its repeats.
  send(first, QEvent::KeyPress, 1560, true);
  EXPECT_EQ(std::exchange(pressed, 0), 1);
  send(next, QEvent::KeyRelease, 1570);
  // 130 after the release, thus a new press, and it counts.
  send(next, QEvent::KeyPress, 1700);
  EXPECT_EQ(pressed, 1);
}

TEST_F(TControlsTest, ClosingOneHelpZoneClosesAllAndIsRemembered) {
  const auto file = QDir::tempPath().toStdString() + "/settings";
  TSettings settings(file);
  auto &zones = THintZones::Instance();
  // Must come before the click, so that the zones know where to store the choice.
  zones.Remember(settings);
  QWidget window;
  TDrawHintZone first(&window), second(&window);
  window.show();
  EXPECT_TRUE(second.isVisible());
  Click(first, "CloseHintZone");
  EXPECT_FALSE(second.isVisible());
  EXPECT_FALSE(TDrawHintZone(&window).isVisibleTo(&window)) << "a later one begins hidden";
  // Read by a second TSettings with 1 as default, so the 0 can only come from the file.
  EXPECT_EQ(TSettings(file).ReadInteger("\\Options", "ShowHintZones", 1), 0);
  zones.ShowAllHintZones(true);
  EXPECT_TRUE(second.isVisible());
}

TEST_F(TControlsTest, ADialogBelongsToTheWindowThatLiesOpenOverAModalOne) {
  QWidget main, other;
  // A chain of parents: the tool window belongs to the modal one, so it stays usable while that is
  // open.
  QDialog modal(&main), tool(&modal);
  main.show();
  other.show();
  modal.setModal(true);
  modal.show();
  tool.show();
  QApplication::setActiveWindow(&tool);
  EXPECT_EQ(TTradForm::WindowInUse(), &tool) << "a question would push it behind the modal one";
  // Even if this window is the active one, the modal dialog blocks it, so the modal dialog is the
  // answer.
  QApplication::setActiveWindow(&other);
  EXPECT_EQ(TTradForm::WindowInUse(), &modal);
}

TEST_F(TControlsTest, TheNetworkWindowStaysOverCallsThatFollowOneAnother) {
  ShowNetProgress();
  ASSERT_TRUE(IsNetProgressShown());
  QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape);
  EXPECT_TRUE(IsNetProgressShown()) << "it ends with the work, not with a key";
  QApplication::setActiveWindow(QApplication::activeModalWidget());
  EXPECT_EQ(TTradForm::WindowInUse(), nullptr) << "a dialog would go with it";
  // With false the window doesn't go at once: if it is shown again in the meantime, the closing is
  // dropped, which the 600 ms check.
  CloseNetProgress(false);
  ShowNetProgress();
  QTest::qWait(600);
  EXPECT_TRUE(IsNetProgressShown());
  CloseNetProgress(false);
  // Now no call follows, and the window goes by itself after a while.
  EXPECT_TRUE(QTest::qWaitFor([] { return !IsNetProgressShown(); }));
  bool isStopped = false;
  // With something to call, Escape is allowed: it calls it and closes the window at once.
  ShowNetProgress("Asking", [&] { isStopped = true; });
  QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape);
  EXPECT_TRUE(isStopped && !IsNetProgressShown());
  ShowNetProgress();
  {
    // Hides the network window as long as it lives; the end of the block brings it back.
    const TBehindQuestion question;
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr) << "it would hide the question";
  }
  EXPECT_NE(QApplication::activeModalWidget(), nullptr);
  CloseNetProgress(true);
  // Asked when the window is to be shown. The empty function at the end takes it back, as the
  // setting outlives this test.
  SetNetProgressAllowed([] { return false; });
  ShowNetProgress();
  EXPECT_FALSE(IsNetProgressShown());
  SetNetProgressAllowed({});
}

TEST_F(TControlsTest, PagesArePrintedWithTheirFootersInsideTheMargins) {
  TImagePrintJob job;
  const auto pdf = QDir::tempPath() + "/pages.pdf";
  job.SetOutputFile(pdf.toStdString());
  job.SetMargins({10, 10, 10, 10}, TImagePrintJob::Millimeters);
  job.SetPageCount(3);
  // The footer takes its 15 mm from the body, not from the margin below.
  job.SetFooter(job.MmToPix(15));
  std::vector<std::pair<int, int>> drawn;
  QRect body, footer;
  job.OnDraw = [&](QPainter &painter, int page, TImagePrintJob::TArea area, const QRect &rect) {
    drawn.emplace_back(page, area);
    (area == TImagePrintJob::Body ? body : footer) = rect;
    TImagePrintJob::StretchBitmap(painter, rect, Qt::AlignHCenter, QImage(10, 10, QImage::Format_RGB32));
  };
  int ended = 0;
  job.OnEndPrint = [&] { ++ended; };
  EXPECT_TRUE(job.Print(nullptr));
  // Pairs of page and area: pages count from 1, and each is drawn in two parts, the footer after
  // its body.
  EXPECT_EQ(drawn, (std::vector<std::pair<int, int>>{{1, 1}, {1, 2}, {2, 1}, {2, 2}, {3, 1}, {3, 2}}));
  // On A4: 210 mm less two margins of 10 is 190, and below 297 less 10 is 287. Three pixels are
  // allowed for rounding.
  EXPECT_NEAR(body.width(), job.MmToPix(190), 3);
  // bottom() of a QRect is its last row, so one more means that the areas touch without
  // overlapping.
  EXPECT_EQ(footer.top(), body.bottom() + 1);
  EXPECT_NEAR(footer.bottom(), job.MmToPix(287), 3);
  EXPECT_GT(QFileInfo(pdf).size(), 1000);
  job.SetOutputFile("/nowhere/at/all.pdf");
  EXPECT_FALSE(job.Print(nullptr));
  // The end is also reported for the print that failed.
  EXPECT_EQ(ended, 2);
}

TEST_F(TControlsTest, PicturesFollowTheColoursAlsoInButtonsMadeBefore) {
  QToolButton button;
  // Set just once. As the button keeps this icon, the icon itself must give another picture after
  // SetScheme().
  button.setIcon(Icon("trash"));
  SetScheme(Scheme::Light);
  const auto light = button.icon().pixmap(32).toImage();
  SetScheme(Scheme::Dark);
  EXPECT_NE(button.icon().pixmap(32).toImage(), light);
  SetScheme(Scheme::Light);
  EXPECT_EQ(button.icon().pixmap(32).toImage(), light);
  EXPECT_TRUE(Icon("no such picture").isNull());
}

} // namespace

TEST(EditText, TheMenuBarsCommandsFindWhatIsMarked) {
  QMainWindow window;
  const auto field = new QLineEdit("Portland");
  window.setCentralWidget(field);
  window.menuBar()->addMenu("Edit");
  window.show();
  QApplication::setActiveWindow(&window);
  field->setFocus();
  ASSERT_TRUE(HasTextCursor());
  field->setSelection(0, 4);
  // The field has lost the focus by now, so EditText() must still know which field it was and that
  // "Port" was marked.
  window.menuBar()->setFocus(Qt::MenuBarFocusReason); // as with Alt
  EXPECT_TRUE(EditText(EditCommand::Cut));
  EXPECT_EQ(field->text(), "land");
}

TEST(TextEdit, PastesNothingFromAnEmptyClipboard) {
  TTextEdit edit("Hello");
  // Data without any format, which differs from an empty text. The clipboard takes ownership of
  // it.
  QApplication::clipboard()->setMimeData(new QMimeData);
  edit.paste();
  EXPECT_EQ(edit.toPlainText(), "Hello");
}

TEST(TextEdit, BothKeysRedo) {
  for (const QKeyCombination redoes : {Qt::CTRL | Qt::Key_Y, Qt::CTRL | Qt::SHIFT | Qt::Key_Z}) {
    TTextEdit edit;
    QTest::keyClicks(&edit, "Hello");
    // The five letters typed in a row are one step, so a single undo empties the field.
    QTest::keyClick(&edit, Qt::Key_Z, Qt::ControlModifier);
    ASSERT_EQ(edit.toPlainText(), "");
    QTest::keyClick(&edit, redoes.key(), redoes.keyboardModifiers());
    EXPECT_EQ(edit.toPlainText(), "Hello");
  }
}

TEST(HtmlLabel, OnlyALinkTakesTheKeyboardAndShowsIt) {
  QMainWindow window;
  window.setCentralWidget(new QWidget);
  const auto rows = new QVBoxLayout(window.centralWidget());
  const auto field = new QLineEdit;
  const auto plain = new THtmlLabel, linked = new THtmlLabel;
  plain->SetCaption("Type an address.");
  linked->SetCaption("Begin with a <link>template</link>.");
  for (QWidget *row : {static_cast<QWidget *>(field), static_cast<QWidget *>(plain), static_cast<QWidget *>(linked)})
    rows->addWidget(row);
  window.show();
  QApplication::setActiveWindow(&window);
  // Both directions end at the link: Tab passes over the plain label, and Backtab from the first
  // widget goes round to the last.
  for (const auto key : {Qt::Key_Tab, Qt::Key_Backtab}) {
    field->setFocus();
    QTest::keyClick(field, key, key == Qt::Key_Tab ? Qt::NoModifier : Qt::ShiftModifier);
    EXPECT_EQ(QApplication::focusWidget(), linked);
    EXPECT_EQ(linked->selectedText(), "template");
  }
}
