// Each command of the menu bar and of the pop-up menus, chosen on each page: it does something that the person sees, on
// what is shown, or it is disabled. Who gives up the window of a command has changed nothing that is stored. Keys change
// nothing that is hidden either.
#include "RunningProgram.h"
#include "app/Pages.h"
#include "base/Files.h"
#include "campaign/Campaign.h"
#include "deliverability/Blacklists.h"
#include "editor/windows/Editor.h"
#include "recipients/Recipients.h"
#include "shared/Loc.h"
#include "support/OpenedFiles.h"
#include "ui/NetProgress.h"
#include "ui/WaitForm.h"
#include <QAbstractScrollArea>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QDialog>
#include <QLabel>
#include <QMenu>
#include <QShortcut>
#include <QTest>
#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <sstream>

namespace {

/// Gives up each window that opens, so that every command ends.
class TRefusal {
public:
  TRefusal() {
    QObject::connect(&look_, &QTimer::timeout, [this] {
      if (Waits) return;
      QWidget *window = QApplication::activeModalWidget();
      if (!window)
        for (QWidget *other : QApplication::topLevelWidgets())
          if (other->isVisible() && !other->inherits("QMainWindow") && other->windowType() != Qt::ToolTip)
            window = other;
      if (!window || !window->isVisible()) return;
      if (OnlyTellsOfWork(*window)) return void(SeesWork = true);
      if (IsLateAnswer(*window)) return static_cast<QDialog *>(window)->reject();
      if (window != last_) {
        ++Windows;
        last_ = window;
        Name = window->metaObject()->className() + (" " + window->windowTitle().toStdString());
      } else if (const auto dialog = qobject_cast<QDialog *>(window)) return dialog->reject();
      QTest::keyClick(window, Qt::Key_Escape);
      if (last_ && last_->isVisible()) last_->close();
    });
    look_.start(5);
  }
  int Windows = 0;
  bool SeesWork = false; // a window has told of some
  std::string Name;      // of the latest
  bool Waits = false;

private:
  /// On a busy machine, perhaps of the command before. It goes when the work is done.
  static bool OnlyTellsOfWork(QWidget &window) {
    return qobject_cast<TWaitForm *>(&window) || qobject_cast<TFormNetProgress *>(&window);
  }
  /// To a command of before: on a busy machine it takes seconds to find no service.
  static bool IsLateAnswer(QWidget &window) {
    const QString unreachable = QString::fromStdString(Loc("qsUpdateUnreachable"));
    return qobject_cast<QDialog *>(&window) &&
           std::ranges::any_of(window.findChildren<QLabel *>(),
                               [&](const QLabel *label) { return label->text().contains(unreachable); });
  }
  QTimer look_;
  QPointer<QWidget> last_;
};

void Collect(QMenu &menu, std::vector<QPointer<QAction>> &items) {
  emit menu.aboutToShow();
  for (QAction *item : menu.actions())
    if (item->menu()) {
      if (item->isEnabled() && item->isVisible()) Collect(*item->menu(), items);
    } else if (item->isVisible() && !item->isSeparator()) items.emplace_back(item);
}

void AddMarks(const QMenu &menu, std::string &marks) {
  for (const QAction *item : menu.actions())
    if (item->menu()) AddMarks(*item->menu(), marks);
    else marks += item->isChecked() ? '1' : '0';
}

/// Those that may find everything as they want it already, or nothing to do: a row of choices, a search without a match, and in
/// a page's field the undoing of what it has refused.
bool MayChangeNothing(const QAction &item) {
  if (item.objectName().isEmpty() && item.text().startsWith(QString::fromStdString(Loc("qsUndo")))) return true;
  static const std::set<std::string> names{
      "PasDeTri",        "TriCroissant",     "TBXNoneIdx",
      "TBXMarkBounces",  "TBXMarkAbuses",    "DedupBtn",
      "TBXMarkInvalids", "TBXMarkFiltered",  "TBXMarkAllRules",
      "TBXMarkNone",     "CheckListAllitem", "CheckListNoneitem",
      "aListAddAll",     "aListRemoveAll",   "aListRefresh",
      "TriDecroissant",  "TriValeur",        "Espacenonscable1",
      "TBXDelete",       "TBXShowSeek1",     "TBXShowSeekResultats", // an open search stays open
      "aEditSelectAll"};                                             // the only row is chosen
  return names.contains(item.objectName().toStdString());
}

/// What changes without being asked for: logs, caches, places of windows.
bool IsOwnMemory(const std::string &path) {
  for (const char *part : {"/Cache", "/cache", ".log", "QtWebEngine", ".conf", "/.pen", "/Settings.ini", "/Blocked/"})
    if (path.find(part) != path.npos) return true;
  return false;
}

/// These open a store of their own, group the list whatever comes of the question, or say afterwards that they have found
/// nobody to mark. An address is added at once: a window that comes then is one of an earlier command, on a busy machine.
bool ActsAllTheSame(const std::string &name) {
  static const std::set<std::string> names{"TBXModuleCRM",    "TBXPolitenessIdx", "DedupBtn",      "TBXMarkInvalids",
                                           "TBXMarkFiltered", "TBXMarkBounces",   "TBXMarkAbuses", "TBXMarkAllRules",
                                           "aCheckEncoding",  "aLineInsert"};
  return names.contains(name);
}

} // namespace

class MenuCommands : public TProgramTest {
protected:
  /// What the pages hold apart from each other, whether they are shown or not.
  std::map<std::string, std::string> Contents() const {
    TWorkspace &workspace = program->Workspace;
    const auto marks = [](const TRowView &view) {
      return std::to_string(view.MarkedCount()) + " " + std::to_string(view.GetKeyField());
    };
    std::string lists;
    for (TBlacklists::TList *list : {&workspace.Blacklists.Blacklist, &workspace.Blacklists.Bounces})
      lists += std::to_string(list->Edited.Rows.GetCount()) + " ";
    return {{"nbpDestinataires", marks(workspace.Recipients.View)},
            {"nbpResultats", marks(workspace.Recipients.ResultsView)},
            {"nbpFiltres", lists},
            {"nbpMessage", workspace.Campaign.Content.GetSource() + workspace.Campaign.Content.GetText()}};
  }
  /// All that is stored: campaigns, lists, contacts, templates and options. What the program remembers by itself isn't.
  std::map<std::string, std::string> Files() const {
    std::map<std::string, std::string> files;
    for (std::filesystem::recursive_directory_iterator entry(Home.Path()), end; entry != end; ++entry) {
      const std::string path = entry->path();
      if (path.ends_with("/Unsaved")) entry.disable_recursion_pending(); // comes and goes while nobody does anything
      else if (path.ends_with("/.locked")) continue;                     // a job at work
      else if (entry->is_regular_file() && !IsOwnMemory(path)) files[path] = ReadFile(path);
    }
    return files;
  }
  std::string Seen() const {
    const QImage picture = program->Window.grab().toImage();
    std::string seen(reinterpret_cast<const char *>(picture.constBits()), size_t(picture.sizeInBytes()));
    for (const QAction *menu : program->Window.menuBar()->actions()) AddMarks(*menu->menu(), seen);
    return seen + QApplication::clipboard()->text().toStdString();
  }
  using TItems = std::vector<QPointer<QAction>>;
  TItems OfTheMenuBar() const {
    TItems items;
    for (QAction *menu : program->Window.menuBar()->actions())
      if (menu->isEnabled() && menu->isVisible()) Collect(*menu->menu(), items);
    return items;
  }
  /// What the right mouse button offers in each place that is seen.
  TItems OfPopups() const {
    TItems items;
    for (QWidget *place : program->Window.centralWidget()->findChildren<QWidget *>()) {
      if (!place->isVisible() || !place->isEnabled()) continue;
      if (place->contextMenuPolicy() == Qt::ActionsContextMenu)
        for (QAction *item : place->actions())
          if (!item->isSeparator()) items.emplace_back(item);
      const QPoint at(100, 10);
      if (const auto design = qobject_cast<Editor *>(place)) emit design->ContextMenuWanted(design->mapToGlobal(at));
      if (place->contextMenuPolicy() == Qt::CustomContextMenu) {
        const auto area = qobject_cast<QAbstractScrollArea *>(place);
        QWidget *clicked = area ? area->viewport() : place;
        QTest::mouseClick(clicked, Qt::LeftButton, {}, at); // what is there is chosen
        QContextMenuEvent click(QContextMenuEvent::Mouse, at, clicked->mapToGlobal(at));
        QApplication::sendEvent(clicked, &click);
      }
      while (const auto menu = qobject_cast<QMenu *>(QApplication::activePopupWidget())) {
        Collect(*menu, items);
        menu->hide();
      }
    }
    return items;
  }
  /// Of all that is offered now, what wasn't chosen before on this page.
  static QAction *NextOf(const TItems &items, std::set<std::string> &done) {
    for (const auto &item : items)
      if (item && item->isEnabled() && item->objectName() != "Quitter1" &&
          done.insert((item->objectName() + item->text()).toStdString()).second)
        return item;
    return nullptr;
  }
  void Start(bool withCampaign) {
    TPerson person;
    person.Then([&](QWidget &welcome) { Press(welcome, withCampaign ? Qt::Key_Return : Qt::Key_Escape); });
    program = std::make_unique<TRunningProgram>();
  }
  void ChooseAllOn(const std::string &page, const std::function<TItems()> &offered, const std::string &tab = "");
  void ExpectHiddenUnchanged(const std::string &page, const std::map<std::string, std::string> &before) const {
    for (const auto &[other, content] : Contents())
      EXPECT_TRUE(other == page || content == before.at(other)) << "changed the hidden page " << other;
  }
  std::unique_ptr<TRunningProgram> program;
};

/// What has gone from a file. Among the options windows keep how they were last arranged, which adds lines.
static std::string Gone(const std::string &name, const std::string &before, const std::string &now) {
  constexpr size_t few = 40;
  if (!name.ends_with("/Options.Ini")) return before == now ? "" : before.size() < few ? before + "-> " + now : "text";
  std::istringstream lines(before);
  for (std::string line; std::getline(lines, line);)
    if (now.find(line) == now.npos) return line;
  return "";
}

/// A window that was given up has changed nothing.
static void ExpectSame(const std::map<std::string, std::string> &before,
                       const std::map<std::string, std::string> &now) {
  for (const auto &[name, content] : now)
    if (!before.contains(name)) ADD_FAILURE() << "made " << name;
    else if (const std::string gone = Gone(name, before.at(name), content); !gone.empty())
      ADD_FAILURE() << "changed " << name << ": " << gone;
  for (const auto &[name, content] : before)
    if (!now.contains(name)) ADD_FAILURE() << "took away " << name;
}

void MenuCommands::ChooseAllOn(const std::string &page, const std::function<TItems()> &offered,
                               const std::string &tab) {
  TOpenedFiles desktop;
  TRefusal refusal;
  TMainForm &window = program->Window;
  std::set<std::string> done;
  for (;;) {
    program->Workspace.Blacklists.DirtyWorkAll(TBlacklists::Question::None);
    ASSERT_TRUE(WaitUntil([&] { return window.ShowPage(page, tab); })) << page; // a job may still run
    TRunningProgram::Settle();
    QApplication::clipboard()->setText("new@shop.example");
    refusal.Waits = true; // a pop-up menu is no window to give up
    const QPointer<QAction> item = NextOf(offered(), done);
    refusal.Waits = false;
    if (!item) break;
    const std::string name = item->objectName().toStdString();
    SCOPED_TRACE(page + ": " + name + " " + item->text().toStdString());
    TRunningProgram::Settle();
    emit program->Workspace.Campaign.FlushEdits(); // what the one before has done
    const auto before = Contents();
    const auto files = Files();
    const std::string seen = Seen();
    const int windows = refusal.Windows;
    const bool mayChangeNothing = MayChangeNothing(*item);
    refusal.SeesWork = false;
    item->trigger();
    const auto acted = [&] {
      return refusal.Windows != windows || refusal.SeesWork || window.ActivePage() != page || desktop.HasOne() ||
             Seen() != seen;
    };
    EXPECT_TRUE(mayChangeNothing || WaitUntil(acted, 15'000)) << "nothing happened";
    TRunningProgram::Settle();
    WaitUntil([&] { return !QApplication::activeModalWidget(); });
    if (desktop.HasOne()) desktop.Next();
    SCOPED_TRACE("given up: " + refusal.Name);
    if (refusal.Windows != windows && !ActsAllTheSame(name)) ExpectSame(files, Files()), ExpectSame(before, Contents());
    if (window.ActivePage() != page) continue; // it led to what it changes
    ExpectHiddenUnchanged(page, before);
  }
  EXPECT_GT(done.size(), 5U);
}

TEST_F(MenuCommands, ActOnWhatIsShownOrAreDisabled) {
  Start(true);
  for (const auto &page : Pages()) ChooseAllOn(page.name, [this] { return OfTheMenuBar(); });
}

TEST_F(MenuCommands, PopUpMenusActOnWhatIsShown) {
  Start(true);
  for (const auto &[page, tab] : std::vector<std::pair<const char *, const char *>>{{"nbpDestinataires", ""},
                                                                                    {"nbpMessage", "tsWysiwyg"},
                                                                                    {"nbpMessage", "tsSource"},
                                                                                    {"nbpMessage", "tsText"},
                                                                                    {"nbpFiltres", ""},
                                                                                    {"nbpResultats", "tsResults"}}) {
    // The commands of the design have replaced the message, and with it the sample's text.
    if (tab == std::string("tsText")) program->Workspace.Campaign.Content.SetText("Our news");
    ChooseAllOn(
        page, [this] { return OfPopups(); }, tab);
  }
}

TEST_F(MenuCommands, KeysChangeNothingThatIsHidden) {
  Start(true);
  std::set<QKeySequence> keys;
  for (const QAction *item : program->Window.findChildren<QAction *>())
    for (const QKeySequence &key : item->shortcuts())
      if (item->objectName() != "Quitter1") keys.insert(key);
  for (const QShortcut *shortcut : program->Window.findChildren<QShortcut *>()) keys.insert(shortcut->key());
  EXPECT_TRUE(keys.contains(QKeySequence(Qt::Key_Delete)));
  TOpenedFiles desktop;
  TRefusal refusal;
  for (const auto &page : Pages())
    for (const QKeySequence &key : keys) {
      program->Workspace.Blacklists.DirtyWorkAll(TBlacklists::Question::None);
      ASSERT_TRUE(WaitUntil([&] { return program->Window.ShowPage(page.name); })) << page.name;
      TRunningProgram::Settle();
      SCOPED_TRACE(std::string(page.name) + ": " + key.toString().toStdString());
      const auto before = Contents();
      QWidget *focus = QApplication::focusWidget();
      QTest::keySequence(focus ? focus : &program->Window, key);
      TRunningProgram::Settle();
      WaitUntil([&] { return !QApplication::activeModalWidget(); });
      if (desktop.HasOne()) desktop.Next();
      if (program->Window.ActivePage() == page.name) ExpectHiddenUnchanged(page.name, before);
    }
}

TEST_F(MenuCommands, WithoutACampaignDoSomethingOrAreDisabled) {
  Start(false);
  ChooseAllOn("nbpDestinataires", [this] { return OfTheMenuBar(); });
}
