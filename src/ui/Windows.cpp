#include "ui/Windows.h"
#include "ui/TradForm.h"
#include <QAction>
#include <QApplication>
#include <QKeyEvent>
#include <QScreen>
#include <QToolBar>

void CenterWindow(QWidget &window, const QWidget *over) {
  if (!over) over = TTradForm::WindowInUse();
  if (over == &window) over = nullptr;
  const auto around = over ? over->window()->frameGeometry() : window.screen()->availableGeometry();
  const auto screen = (over ? over->screen() : window.screen())->availableGeometry();
  auto frame = QRect(QPoint(), window.frameSize());
  frame.moveCenter(around.center());
  // Wholly on the screen, its title before all.
  frame.moveLeft(std::max(screen.left(), std::min(frame.left(), screen.right() - frame.width())));
  frame.moveTop(std::max(screen.top(), std::min(frame.top(), screen.bottom() - frame.height())));
  window.move(frame.topLeft());
}

TWaitCursor::TWaitCursor() { QApplication::setOverrideCursor(Qt::WaitCursor); }
TWaitCursor::~TWaitCursor() { QApplication::restoreOverrideCursor(); }

void EnableChildControls(QWidget &container, bool enabled) {
  for (const auto child : container.findChildren<QWidget *>())
    if (!child->isWindow()) child->setEnabled(enabled);
}

QAction *GetBarItem(const QToolBar &bar, const QString &name) {
  for (const auto action : bar.actions())
    if (action->objectName().compare(name, Qt::CaseInsensitive) == 0) return action;
  return nullptr;
}

void NameClone(QWidget &panel, const QString &name) {
  panel.setObjectName(name);
  for (const auto child : panel.findChildren<QWidget *>())
    if (!child->objectName().isEmpty() && !child->objectName().startsWith("qt_"))
      child->setObjectName(name + child->objectName());
}

bool SeekKeyDown(const QKeyEvent &key, bool barVisible, QAction &show, QAction &previous, QAction &next) {
  const auto modifiers = key.modifiers() & ~Qt::KeypadModifier;
  if (key.key() == Qt::Key_F && modifiers == Qt::ControlModifier) {
    show.trigger();
    return true;
  }
  if (key.key() != Qt::Key_F3 || !barVisible) return false;
  (modifiers & Qt::ShiftModifier ? previous : next).trigger();
  return true;
}

bool SeekActionUpdateByName(const QString &action, const QString &searched, bool canSearch) {
  if (action == "aShowSeek" || action == "aCloseSeek") return true;
  const bool searches = action == "aLaunchSeek" || action == "aSeekNext" || action == "aSeekPrev";
  return searches && canSearch && !searched.trimmed().isEmpty();
}
