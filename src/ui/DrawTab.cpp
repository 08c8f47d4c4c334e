#include "ui/DrawTab.h"
#include "ui/Icons.h"
#include <QEvent>
#include <QShortcut>
#include <QTabBar>

TDrawTab::TDrawTab(QWidget *parent) : QTabWidget(parent) {
  setDocumentMode(true);
  tabBar()->installEventFilter(this);
  installEventFilter(this);
  connect(this, &QTabWidget::currentChanged, this, [this] { emit PageChanged(QString::fromStdString(ActivePage())); });
  // Tab controls know these keys themselves, but editors keep them from reaching one.
  for (const auto &[keys, step] : {std::pair(Qt::CTRL | Qt::Key_Tab, 1), {Qt::CTRL | Qt::SHIFT | Qt::Key_Tab, -1}})
    connect(new QShortcut(keys, this, nullptr, nullptr, Qt::WidgetWithChildrenShortcut), &QShortcut::activated, this,
            [this, step = step] { Step(step); });
}

void TDrawTab::Step(int step) {
  if (!count()) return;
  int next = currentIndex();
  do next = (next + step + count()) % count();
  while (next != currentIndex() && !(isTabVisible(next) && isTabEnabled(next)));
  setCurrentIndex(next);
}

/// The Tab key would stay with a bar that is hidden. And a web page hands on the keys that it has no use for from inside a
/// call of its own, where nobody may wait for a page: the shortcuts alone change tabs.
bool TDrawTab::eventFilter(QObject *watched, QEvent *event) {
  if (watched == this && event->type() == QEvent::KeyPress) return event->ignore(), true;
  if (watched == tabBar() && (event->type() == QEvent::HideToParent || event->type() == QEvent::ShowToParent))
    tabBar()->setFocusPolicy(event->type() == QEvent::HideToParent ? Qt::NoFocus : Qt::TabFocus);
  return QTabWidget::eventFilter(watched, event);
}

void TDrawTab::AddPage(QWidget *page, const std::string &name, const std::string &icon) {
  page->setObjectName(QString::fromStdString(name));
  addTab(page, Icon(icon), page->windowTitle());
}

std::string TDrawTab::ActivePage() const { return currentWidget() ? currentWidget()->objectName().toStdString() : ""; }

void TDrawTab::SetActivePage(const std::string &name) {
  for (int i = 0; i < count(); ++i)
    if (isTabVisible(i) && widget(i)->objectName().toStdString() == name) return setCurrentIndex(i);
}

void TDrawTab::ReCreateTabs() {
  if (!OnIsTabVisible) return;
  for (int i = 0; i < count(); ++i) {
    const bool isVisible = OnIsTabVisible(widget(i)->objectName().toStdString());
    // A hidden bar that is told what it knows forgets that its texts have changed.
    if (isVisible != isTabVisible(i)) setTabVisible(i, isVisible);
    setTabEnabled(i, isVisible); // else the wheel chooses it
  }
}
