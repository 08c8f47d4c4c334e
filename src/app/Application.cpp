#include "app/Application.h"
#include "shared/Errors.h"
#include "shared/Logs.h"
#include "ui/Messages.h"
#include "workspace/Workspace.h"
#include <QTimer>
#include <QWidget>

bool TApplication::notify(QObject *receiver, QEvent *event) {
  if (event->type() == QEvent::ToolTip && workspace_)
    if (const auto widget = qobject_cast<QWidget *>(receiver); widget && widget->toolTipDuration() < 0)
      widget->setToolTipDuration(workspace_->Options.HintHidePause * 100);
  try {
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
