// Small services around windows and their controls.
#pragma once
#include <QCursor>
#include <QString>

class QWidget;

/// The waiting cursor over all windows while it exists.
class TWaitCursor {
public:
  TWaitCursor();
  ~TWaitCursor();
  TWaitCursor(const TWaitCursor &) = delete;
  TWaitCursor &operator=(const TWaitCursor &) = delete;
};
/// Every control inside, at any depth; the container itself stays as it is.
void EnableChildControls(QWidget &container, bool enabled);
