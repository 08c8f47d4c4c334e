/*
 * Stands between Qt and the receivers of its events. Each event may first set how long a tip
 * stays, is then offered to the F1 check, and only after that goes the usual way. Exceptions that
 * escape a handler end here. Until Serve has given a workspace, tips keep their own duration and
 * errors are shown without being reported.
 */
#include "app/Application.h"
#include "base/Errors.h"
#include "shared/Logs.h"
#include "ui/Messages.h"
#include "workspace/Workspace.h"
#include "workspace/windows/Help.h"
#include <QKeyEvent>
#include <QTimer>
#include <QWidget>

bool TApplication::ShowHelpOfDialog(QObject *receiver, QEvent *event) const {
  if (event->type() != QEvent::KeyPress) return false;
  const auto key = static_cast<QKeyEvent *>(event);
  const auto widget = qobject_cast<QWidget *>(receiver);
  // Qt gives a key to the window's QWindow before the widget; the cast lets only the widget's turn
  // count.
  if (key->key() != Qt::Key_F1 || key->modifiers() || !widget || !widget->window()->isModal()) return false;
  const auto topic = widget->window()->objectName().toStdString();
  // Without a section the key goes on to the dialog.
  if (HelpSection(topic).empty()) return false;
  ShowHelp(topic);
  return true;
}

bool TApplication::notify(QObject *receiver, QEvent *event) {
  if (event->type() == QEvent::ToolTip && workspace_)
    if (const auto widget = qobject_cast<QWidget *>(receiver); widget && widget->toolTipDuration() < 0)
      widget->setToolTipDuration(workspace_->Options.HintHidePause * 100);
  try {
    if (ShowHelpOfDialog(receiver, event)) return true;
    return QApplication::notify(receiver, event);
  } catch (const EAbort &) {
    return true; // the person gave up
  } catch (const std::exception &error) {
    if (workspace_) DebugHandleException(error, workspace_->Folders.ApplicationData());
    // Not in here: the event may have come from a place that must return at once.
    QTimer::singleShot(0, this, [text = std::string(error.what())] { ErrorMessage(text); });
    return true;
  }
}
