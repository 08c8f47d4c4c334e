// One program a person: a second start hands its parameters to the first one, whose window comes to the front, and
// ends. One that is just ending answers nobody: the later start waits until it is gone and takes its place. Two program
// files of different names don't know each other.
//
// The first instance holds a lock in the person's runtime folder, which the system takes back when it dies, and
// listens on a socket beside it. Each side makes sure that the other belongs to the same person.
#pragma once
#include <QObject>
#include <memory>
#include <string>
#include <vector>

class QLocalServer;
class QLocalSocket;

/// "APPLICATION-" and the name in capitals, "/" and "\" as "_".
std::string GetUniqueAppString(std::string_view name);

class TSingleInstance : public QObject {
  Q_OBJECT
public:
  /// `folder` must belong to the person alone: normally RuntimeFolder(). Where there is none, each start is a first one.
  TSingleInstance(const std::string &folder, const std::string &programName);
  ~TSingleInstance() override;
  /// Empty when the system has none that is safe.
  static std::string RuntimeFolder();

  enum class Start { First, HandedOver, Unanswered };
  /// Becomes the first instance, which later ones find from now on, or gives these parameters to the one that runs. A
  /// single one that is no whole path only raises its window.
  Start BeginOrHandOver(const std::vector<std::string> &parameters);

signals:
  /// A later instance was started. Comes from the event loop, with no call of others on the stack.
  void HandedOver(const std::vector<std::string> &parameters);

private:
  bool BeginFirstInstance();
  void TakeConnection();
  void Read(QLocalSocket &client);
  std::string lockFile_, socketFile_;
  int lock_ = -1;
  std::unique_ptr<QLocalServer> server_;
};
