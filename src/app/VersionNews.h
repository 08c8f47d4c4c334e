// The news of a version, as the online service tells them. The mouse wheel turns their pages.
#pragma once
#include "sending/windows/ShowTracking.h"

class TVersionNewsForm : public TfShowTracking {
  Q_OBJECT
public:
  TVersionNewsForm();
  ~TVersionNewsForm() override;

protected:
  bool eventFilter(QObject *object, QEvent *event) override;
};
