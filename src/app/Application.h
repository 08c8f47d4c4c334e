// The application object. An error that nobody caught is reported and told, and the program goes on. F1 in a dialog
// that has a section of the help opens it.
#pragma once
#include <QApplication>

class TWorkspace;

class TApplication : public QApplication {
  Q_OBJECT
public:
  using QApplication::QApplication;
  /// From now on reports have a place to be written to, and tips stay as long as the options say.
  void Serve(const TWorkspace &workspace) { workspace_ = &workspace; }
  bool notify(QObject *receiver, QEvent *event) override;

private:
  bool ShowHelpOfDialog(QObject *receiver, QEvent *event) const;
  const TWorkspace *workspace_ = nullptr;
};
