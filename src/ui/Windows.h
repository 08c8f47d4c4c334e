// Small services around windows and their controls.
#pragma once
#include <QCursor>
#include <QString>
#include <initializer_list>

class QVBoxLayout;
class QWidget;

/// The waiting cursor over all windows while it exists.
class TWaitCursor {
public:
  TWaitCursor();
  ~TWaitCursor();
  TWaitCursor(const TWaitCursor &) = delete;
  TWaitCursor &operator=(const TWaitCursor &) = delete;
};
/// They fill the page from the top down without any room between; the last one takes what is left.
QVBoxLayout *FillColumn(QWidget &page, std::initializer_list<QWidget *> widgets);
/// Every control inside, at any depth; the container itself stays as it is, and so do controls that have reasons of
/// their own to be off.
void EnableChildControls(QWidget &container, bool enabled);
