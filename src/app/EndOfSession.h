// The end of the program that nobody chose in a menu: the person logs out, the machine shuts down, somebody sends SIGTERM
// or closes the terminal. All of them are heard here, and whoever has something to lose then hears it from here:
//
//   log-out   AskPerson, who may stay; then Ending
//   signal    Ending, and the program leaves its event loop
#pragma once
#include <QObject>
#include <functional>

class QSessionManager;
class QSocketNotifier;

class TEndOfSession : public QObject {
  Q_OBJECT
public:
  /// One for each program, after its application object.
  explicit TEndOfSession(QObject *parent = nullptr);
  ~TEndOfSession() override;

  /// Asks about what would be lost. False when the person would rather stay. Nobody is asked after a signal: then there
  /// may be no person.
  std::function<bool()> AskPerson;

signals:
  /// It ends for certain. What runs is brought to its end, what is unsaved into safety, before the slot returns.
  void Ending();

private:
  void SignalCame();
  void CommitData(QSessionManager &manager);
  int ears_[2] = {-1, -1}; // what the signal handler writes, and where it is read
  QSocketNotifier *notifier_ = nullptr;
};
