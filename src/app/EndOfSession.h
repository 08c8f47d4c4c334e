// Hears that the program has to end though nobody closed it: the desktop logs out, or the system ends its programs
// (SIGTERM, SIGHUP). Both come from the event loop, so that dialogs may open.
//
//   TEndOfSession end;
//   end.EndWork = [&] { ... };                       // what runs for long ends in order
//   end.MayEnd = [&] { return window.MayEnd(); };    // offers to save
//   end.Close = [&] { return window.close(); };
#pragma once
#include <QObject>
#include <functional>

class QSessionManager;

class TEndOfSession : public QObject {
  Q_OBJECT
public:
  explicit TEndOfSession(QObject *parent = nullptr);
  ~TEndOfSession() override;

  /// Called first. Returns when all that must not break off in its middle, such as a send, has come to an end.
  std::function<void()> EndWork;
  /// The desktop asks before it ends its programs; false keeps everybody logged in.
  std::function<bool()> MayEnd;
  /// The program closes as by its window's cross; false when the person wants to go on.
  std::function<bool()> Close;

private:
  void CommitData(QSessionManager &manager);
  void Terminate();
  bool isEnding_ = false; // further signals say nothing new
};
