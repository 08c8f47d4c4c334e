/*
 * Listens for key combinations in the window and for clicks with Ctrl on its left side, and posts
 * the expert commands they stand for. A command that is posted checks its conditions when it runs,
 * not when the key is pressed. The object is a child of the window and so ends with it, which
 * keeps the reference to the window valid.
 */
#include "app/HiddenCommands.h"
#include "base/Files.h"
#include "recipients/ExpertCommands.h"
#include "recipients/windows/RecipientsGrid.h"
#include "sending/windows/ShowTracking.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/PostCommand.h"
#include "ui/Windows.h"
#include "workspace/Workspace.h"
#include <QMouseEvent>
#include <QShortcut>

namespace {
constexpr int testPeople = 314;
constexpr const char *testDomain = "example.com"; // nobody gets what is sent there
} // namespace

// Linux names the process that traces this one in its status file, and 0 when there is none. A
// line "TracerPid:", a tab and "1234" is trimmed to "1234" and gives true. If the file can't be
// read, the text is empty, the label isn't found and the answer is false.
bool IsBeingDebugged() {
  constexpr std::string_view tracer = "TracerPid:";
  const std::string status = ReadFileIfExists("/proc/self/status").value_or("");
  const size_t at = status.find(tracer);
  return at != status.npos &&
         TrimView(status.substr(at + tracer.size(), status.find('\n', at) - at - tracer.size())) != "0";
}

THiddenCommands::THiddenCommands(TWorkspace &workspace, QWidget &window, QWidget &leftSide)
    : QObject(&window), workspace_(workspace), window_(window) {
  leftSide.installEventFilter(this);
  // Ties Ctrl+Shift+Alt and a key to a method of TExpertCommands. A null method stands for
  // FillColumn, which belongs to this class and has another type.
  const auto add = [&](Qt::Key key, void (TExpertCommands::*run)()) {
    const auto shortcut = new QShortcut(QKeySequence(Qt::CTRL | Qt::SHIFT | Qt::ALT | key), &window);
    connect(shortcut, &QShortcut::activated, this, [this, run] {
      PostCommand(this, "expert", [this, run] {
        if (!workspace_.Flags.ArePagesEnabled() || !workspace_.Campaign.IsOpen()) return;
        TExpertCommands commands(workspace_.Campaign, workspace_.Recipients, workspace_.Ask);
        if (run) (commands.*run)();
        else FillColumn();
      });
    });
  };
  add(Qt::Key_F8, nullptr);
  add(Qt::Key_F10, &TExpertCommands::UnlockEmailsOfFile);
  add(Qt::Key_F11, &TExpertCommands::MarkBetweenTwoEmails);
  add(Qt::Key_F12, &TExpertCommands::LockMarkedRows);
}

/// In the column where the person is.
void THiddenCommands::FillColumn() {
  // Goes through all grids of the window but acts only on visible ones with a selected column, so
  // a grid on a hidden tab stays untouched.
  for (TRecipientsGrid *grid : window_.findChildren<TRecipientsGrid *>())
    if (const TCol *column = grid->isVisible() ? grid->GetSelectedCol() : nullptr)
      TExpertCommands(workspace_.Campaign, workspace_.Recipients, workspace_.Ask).FillByRepetition(column->Field);
}

void THiddenCommands::ShowPageOfAddress() {
  const TTextAnswer answer =
      workspace_.Ask.AskText({.text = Loc("qsExpertAddress"), .caption = Loc("qsDialogCaptionAttention")});
  // A cancelled question or an answer of nothing but spaces opens no window.
  if (answer.confirmed && !TrimView(answer.value).empty()) ShowTrackingForm(workspace_, 0, Trim(answer.value));
}

bool THiddenCommands::eventFilter(QObject *, QEvent *event) {
  if (event->type() != QEvent::MouseButtonRelease) return false;
  const auto click = static_cast<QMouseEvent *>(event);
  const bool isCtrl = click->modifiers() & Qt::ControlModifier;
  // Tested first, so Ctrl+Shift with the left button asks for an address even under a debugger.
  // The status file is read only for the other clicks with Ctrl.
  if (isCtrl && click->modifiers() & Qt::ShiftModifier && click->button() == Qt::LeftButton)
    PostCommand(this, "expert", [this] { ShowPageOfAddress(); });
  else if (isCtrl && IsBeingDebugged())
    PostCommand(this, "expert", [this] {
      TExpertCommands(workspace_.Campaign, workspace_.Recipients, workspace_.Ask).GenTestEmails(testDomain, testPeople);
    });
  // The click is only observed: false lets it go on to the widget as usual.
  return false;
}
