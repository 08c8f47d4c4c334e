// The two buttons at the foot of most dialogs, by the names under which their texts stand.
#pragma once
#include <QDialogButtonBox>
#include <QPushButton>
#include <functional>

class QDialog;

/// "OK", which Enter answers, calls `accept`; "Cancel" closes the dialog.
struct TOkCancel {
  QDialogButtonBox *Box;
  QPushButton *Ok;
};
TOkCancel MakeOkCancel(QDialog &dialog, std::function<void()> accept);
