// The application object. An error that nobody caught is reported and told, and the program goes on. F1 in a dialog
// that has a section of the help opens it.
#pragma once
#include <QApplication>
#include <clocale>

class TWorkspace;

class TApplication : public QApplication {
  Q_OBJECT
public:
  /// Numbers in files, SQL and mail have a decimal point, whatever the desktop's language.
  TApplication(int &count, char **arguments) : QApplication(count, arguments) { std::setlocale(LC_NUMERIC, "C"); }
  /// From now on reports have a place to be written to, and tips stay as long as the options say.
  void Serve(const TWorkspace &workspace) { workspace_ = &workspace; }
  bool notify(QObject *receiver, QEvent *event) override;

private:
  bool ShowHelpOfDialog(QObject *receiver, QEvent *event) const;
  const TWorkspace *workspace_ = nullptr;
};
