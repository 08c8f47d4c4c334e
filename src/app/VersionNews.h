// The news of a version, as the online service tells them. The mouse wheel turns their pages.
#pragma once
#include "jobs/Jobs.h"
#include "sending/windows/ShowTracking.h"
#include <functional>

class TWorkspace;

/// Tells whether the company has written any.
TJobHandle AskForVersionNews(TWorkspace &workspace, std::function<void()> onPublished);

class TVersionNewsForm : public TfShowTracking {
  Q_OBJECT
public:
  TVersionNewsForm();
  ~TVersionNewsForm() override;

protected:
  bool eventFilter(QObject *object, QEvent *event) override;
};
