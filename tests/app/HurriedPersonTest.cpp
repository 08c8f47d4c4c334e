// Somebody in a hurry presses keys, clicks, chooses commands and gives up again, by chance, in a home with campaigns, people
// and lists. The program never breaks down, never stands still without a window that says so, and rests when it is left
// alone; afterwards every campaign opens.
//
// Run by hand, where nothing can leave; CHANCE_SEED makes it another day and CHANCE_SHOW tells each step:
//
//   CHANCE_STEPS=20000 unshare -n tests/support/in-own-home build/tests/hurried_person_test
#include "RunningProgram.h"
#include "campaign/Campaign.h"
#include "deliverability/Blacklists.h"
#include "recipients/Recipients.h"
#include "support/OpenedFiles.h"
#include "support/ProcessorTime.h"
#include "workspace/CampaignList.h"
#include "workspace/Campaigns.h"
#include "workspace/KnownCampaigns.h"
#include <QAbstractButton>
#include <QDialog>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QMenu>
#include <QTest>
#include <cstdlib>
#include <random>

namespace {

// Measured from the end of one step to the beginning of the next, which is due within about 3 ms
// when the event loop is free.
constexpr int LongestStandstill = 5000; // milliseconds

int FromEnvironment(const char *name, int otherwise) {
  const char *value = std::getenv(name);
  return value ? std::atoi(value) : otherwise;
}

/// Somebody's window: the open menu, the dialog in front, or the program's own.
QWidget *Front(QWidget &main) {
  // The order matters: a menu can be open above a dialog, and then it is the one that gets the
  // keys.
  if (QWidget *popup = QApplication::activePopupWidget()) return popup;
  if (QWidget *dialog = QApplication::activeModalWidget()) return dialog;
  return &main;
}

} // namespace

class HurriedPerson : public TProgramTest {
protected:
  // Both ends of the distribution are included, so Draw(20) gives 0 to 19. The count must be at
  // least 1, and Any() needs a list that isn't empty; callers with a list that may be empty test
  // that first.
  int Draw(int count) { return std::uniform_int_distribution(0, count - 1)(random); }
  template <class TItems> auto Any(const TItems &items) { return items[size_t(Draw(int(std::size(items))))]; }

  void FillHome() {
    TWorkspace &workspace = program->Workspace;
    workspace.Blacklists.Load();
    for (int i = 0; i < 200; ++i)
      workspace.Blacklists.Blacklist.Edited.Paste({}, "no" + std::to_string(i) + "@x.example");
    workspace.Blacklists.DirtyWorkAll(TBlacklists::Question::None);
    const std::string sample = workspace.Campaign.Folder;
    for (int i = 0; i < 4; ++i) {
      // The sample's folder is copied before people are added, so there are four more campaigns to
      // open and the 2000 recipients go to the open one alone.
      const std::string copy = workspace.Folders.Campaigns + "Campaign " + std::to_string(i);
      std::filesystem::copy(sample, copy, std::filesystem::copy_options::recursive);
    }
    TDataList &list = workspace.Campaign.Recipients;
    const int email = list.GetFieldByContent(ContentKind::Email);
    list.BeginUpdate();
    for (int i = 0; i < 2000; ++i)
      list.InsertLine(list.GetCount(), "").SetField(email, "p" + std::to_string(i) + "@x.example");
    list.EndUpdate();
  }

  std::string PressKey(QWidget &window) {
    static const std::pair<Qt::Key, Qt::KeyboardModifiers> keys[] = {{Qt::Key_Return, {}},
                                                                     {Qt::Key_Tab, {}},
                                                                     {Qt::Key_Down, {}},
                                                                     {Qt::Key_Up, {}},
                                                                     {Qt::Key_Delete, {}},
                                                                     {Qt::Key_Insert, {}},
                                                                     {Qt::Key_Space, {}},
                                                                     {Qt::Key_Backspace, {}},
                                                                     {Qt::Key_F2, {}},
                                                                     {Qt::Key_F3, {}},
                                                                     {Qt::Key_A, Qt::ControlModifier},
                                                                     {Qt::Key_C, Qt::ControlModifier},
                                                                     {Qt::Key_V, Qt::ControlModifier},
                                                                     {Qt::Key_X, Qt::ControlModifier},
                                                                     {Qt::Key_Z, Qt::ControlModifier},
                                                                     {Qt::Key_F, Qt::ControlModifier},
                                                                     {Qt::Key_S, Qt::ControlModifier},
                                                                     {Qt::Key_O, Qt::ControlModifier},
                                                                     {Qt::Key_N, Qt::ControlModifier},
                                                                     {Qt::Key_D, Qt::ControlModifier},
                                                                     {Qt::Key_Tab, Qt::ControlModifier},
                                                                     {Qt::Key_1, Qt::ControlModifier},
                                                                     {Qt::Key_2, Qt::ControlModifier},
                                                                     {Qt::Key_3, Qt::ControlModifier},
                                                                     {Qt::Key_4, Qt::ControlModifier},
                                                                     {Qt::Key_5, Qt::ControlModifier}};
    const auto [key, modifiers] = Any(keys);
    QWidget *focus = window.focusWidget();
    QTest::keyClick(focus ? focus : &window, key, modifiers);
    return "key " + QKeySequence(QKeyCombination(modifiers, key)).toString().toStdString();
  }
  std::string Write(QWidget &window) {
    static const char *const words[] = {"Bonn", "a@x.example", "12", "{Name}"};
    const std::string word = Any(words);
    if (QWidget *focus = window.focusWidget()) QTest::keyClicks(focus, QString::fromStdString(word));
    return "text " + word;
  }
  std::string ClickSomewhere(QWidget &window, Qt::MouseButton button) {
    std::vector<QWidget *> places;
    // Dialogs that belong to the window are among its children too, so only places whose own
    // window is this one are kept.
    for (QWidget *place : window.findChildren<QWidget *>())
      if (place->isVisible() && place->isEnabled() && place->window() == &window) places.push_back(place);
    if (places.empty()) return "nothing to click";
    QWidget *place = Any(places);
    // The name is taken before the click, which may delete the widget. A width or height of 0 is
    // raised to 1, as Draw(0) would have no valid range.
    const std::string name = place->objectName().toStdString() + " " + place->metaObject()->className();
    QTest::mouseClick(place, button, {}, QPoint(Draw(std::max(place->width(), 1)), Draw(std::max(place->height(), 1))));
    return "click " + name;
  }
  std::string Choose() {
    std::vector<QAction *> items;
    for (const QAction *menu : program->Window.menuBar()->actions())
      if (menu->isEnabled() && menu->menu()) {
        // Menus may fill themselves or switch items on and off when they are about to show, so the
        // items are collected after that.
        emit menu->menu()->aboutToShow();
        for (QAction *item : menu->menu()->findChildren<QAction *>())
          if (item->isEnabled() && item->isVisible() && !item->menu() && item->objectName() != "Quitter1")
            items.push_back(item);
      }
    if (items.empty()) return "no command";
    QAction *item = Any(items);
    const std::string name = item->objectName().toStdString();
    item->trigger();
    return "command " + name;
  }
  std::string Step() {
    QWidget *window = Front(program->Window);
    if (std::getenv("CHANCE_SHOW") && window != &program->Window)
      std::printf("in %s %s: ", window->metaObject()->className(), window->objectName().toUtf8().data());
    // A file dialog gets nothing but Escape, so chance never picks or names a file there.
    if (qobject_cast<QFileDialog *>(window)) return QTest::keyClick(window, Qt::Key_Escape), "gives up a file";
    // Of 20 numbers 7 press a key, 2 write, 5 click left, 1 clicks right, 2 choose a command and 3
    // press Escape. In a dialog or menu no command is chosen, and those 2 press Escape as well,
    // which makes 5.
    const int chance = Draw(20);
    if (chance < 7) return PressKey(*window);
    if (chance < 9) return Write(*window);
    if (chance < 14) return ClickSomewhere(*window, Qt::LeftButton);
    if (chance < 15) return ClickSomewhere(*window, Qt::RightButton);
    if (chance < 17 && window == &program->Window) return Choose();
    QTest::keyClick(window, Qt::Key_Escape);
    return "escape";
  }
  /// Nothing is left open; what can't be given up is confirmed.
  void LeaveFront() {
    QWidget *window = Front(program->Window);
    // Tries 1 and 2 press Escape and the third Return, over and over, so a window that ignores
    // Escape gets confirmed.
    if (window != &program->Window) QTest::keyClick(window, ++tries % 3 ? Qt::Key_Escape : Qt::Key_Return);
  }
  bool GiveUpAll() {
    // The next shot is set before the front window gets its key, since that key may open a window
    // with an event loop of its own and not return for long. The chain goes on after this method
    // has returned, until giveUp is replaced.
    giveUp = [this] {
      QTimer::singleShot(20, &leaver, giveUp);
      LeaveFront();
    };
    giveUp();
    return WaitUntil(
        [&] { return Front(program->Window) == &program->Window && program->Workspace.Flags.ArePagesEnabled(); });
  }
  /// What was chosen last may open its window late: somebody goes on giving up meanwhile.
  bool Rests() const {
    constexpr int time = 500, most = 50; // milliseconds
    // One stretch of 500 ms with less than 50 ms of processor time is enough; after twenty busy
    // ones, about ten seconds, the program counts as restless.
    for (int i = 0; i < 20; ++i)
      if (ProcessorTimeIn(time) < most) return true;
    return false;
  }

  QObject leaver;
  std::function<void()> giveUp;
  int tries = 0;
  std::mt19937 random{unsigned(FromEnvironment("CHANCE_SEED", 78))};
  std::unique_ptr<TRunningProgram> program;
};

TEST_F(HurriedPerson, FindsAProgramThatHoldsOut) {
  {
    // The person who answers the first question ends with this block; from then on the steps alone
    // deal with what comes up.
    TPerson person;
    person.Then([](QWidget &question) { Press(question, Qt::Key_Return); }); // the sample campaign
    program = std::make_unique<TRunningProgram>();
  }
  TOpenedFiles desktop;
  // A blinking cursor would use processor time while nobody does anything, which Rests() measures.
  QApplication::setCursorFlashTime(0);
  FillHome();
  const int steps = FromEnvironment("CHANCE_STEPS", 300);
  // The steps come in rounds: 300 make one, and 2500 are halted at 1000, 2000 and 2500.
  int rest = std::min(steps, 1000); // then the person does nothing for a while
  std::vector<std::string> done;
  // The steps come from a timer, as keys and clicks do: those in a dialog run inside the command that has opened it.
  QObject hand;
  QElapsedTimer since;
  bool isBusy = false;
  std::function<void()> next;
  // A new timer each time: one that is at work doesn't come again in a menu or dialog that its step has opened.
  const auto begin = [&] { isBusy = true, QTimer::singleShot(3, &hand, next); };
  next = [&] {
    if (!isBusy) return;
    // Set before the step, because a step that opens a dialog may come back only when it closes,
    // and the steps that close it must come from here.
    QTimer::singleShot(3, &hand, next);
    if (int(done.size()) >= rest) return LeaveFront(); // what the last step has opened holds everything up
    const auto still = since.isValid() ? since.elapsed() : 0;
    EXPECT_LT(still, LongestStandstill) << "after " << done.back();
    // The place is taken before the step, as steps inside a dialog add their own. If step 5 opens
    // one and 6 to 9 run in it, 5 still gets its text afterwards, by its number; the last entry
    // would then be 9.
    done.push_back("?");
    const size_t number = done.size() - 1;
    if (std::getenv("CHANCE_SHOW")) std::printf("%zu ", number), std::fflush(stdout);
    const std::string what = Step();
    done[number] = what;
    if (std::getenv("CHANCE_SHOW")) std::printf("%s\n", what.c_str());
    since.start();
  };
  begin();
  for (; int(done.size()) < steps; rest = std::min(rest + 1000, steps)) {
    ASSERT_TRUE(WaitUntil([&] { return int(done.size()) >= rest; }, 600'000)) << done.back();
    // The steps must end first, or they would open new windows while the old ones are given up.
    isBusy = false;
    ASSERT_TRUE(GiveUpAll()) << Front(program->Window)->objectName().toStdString();
    EXPECT_TRUE(Rests()) << "no rest after step " << done.size();
    // The shot still waiting holds the old function. It runs once more, sets the empty one as its
    // successor, and the chain ends.
    giveUp = [] {};
    // Without a starting time the next step isn't measured; otherwise the pause would count as a
    // standstill.
    since.invalidate();
    begin();
  }
  isBusy = false;
  ASSERT_TRUE(GiveUpAll());
  // Otherwise loading another campaign could ask whether the changes are to be kept.
  program->Workspace.Campaign.SetDirty(false);
  // Return instead of Escape, so that loading goes on. Nothing calls this function here: the shot
  // left over from GiveUpAll() comes within about 20 ms and sets it as the next, for which the
  // wait of 50 ms leaves time.
  giveUp = [this] { // copies of a folder ask
    QTimer::singleShot(20, &leaver, giveUp);
    if (QWidget *window = Front(program->Window); window != &program->Window) QTest::keyClick(window, Qt::Key_Return);
  };
  WaitUntil([] { return false; }, 50);
  for (const auto &[name, date] : GetCampaigns(program->Workspace.Folders.Campaigns)) {
    const std::string folder = program->Workspace.Folders.Campaigns + name + "/";
    KnowCampaign(folder, program->Workspace.Folders.ApplicationData());
    EXPECT_TRUE(program->Workspace.Campaigns.LoadCampaign(folder)) << name;
  }
}
