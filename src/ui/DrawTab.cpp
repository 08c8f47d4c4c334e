#include "ui/DrawTab.h"
#include "ui/Icons.h"

TDrawTab::TDrawTab(QWidget *parent) : QTabWidget(parent) {
  setDocumentMode(true);
  connect(this, &QTabWidget::currentChanged, this, [this] { emit PageChanged(QString::fromStdString(ActivePage())); });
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
  for (int i = 0; i < count(); ++i) setTabVisible(i, OnIsTabVisible(widget(i)->objectName().toStdString()));
}
