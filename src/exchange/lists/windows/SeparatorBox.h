// A separator chosen from the list, or typed.
#pragma once
#include "exchange/lists/Separators.h"
#include <QWidget>

class QComboBox;
class QLineEdit;

class TSeparatorBox : public QWidget {
  Q_OBJECT
public:
  /// `name` is that of the list; its field is called "<name>Other".
  TSeparatorBox(const char *name, bool canBeNone);
  TSeparator Value() const;
  void SetValue(const TSeparator &value);

signals:
  /// By a person; typing counts when it has ended.
  void Changed();

private:
  void Update();
  QComboBox *list_;
  QLineEdit *other_;
};
