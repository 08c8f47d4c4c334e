#include "app/EndOfSession.h"
#include <QApplication>
#include <QSessionManager>
#include <QSocketNotifier>
#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <unistd.h>

namespace {

constexpr int EndingSignals[] = {SIGTERM, SIGINT, SIGHUP};
std::atomic<int> mouth = -1; // a handler may do next to nothing: it writes a byte here

void Hear(int) {
  const char byte = 0;
  if (write(mouth, &byte, 1) < 0) return; // full: the program knows already
}

void Listen(void (*handler)(int)) {
  struct sigaction action = {};
  action.sa_handler = handler;
  action.sa_flags = SA_RESTART;
  for (const int number : EndingSignals) sigaction(number, &action, nullptr);
}

} // namespace

TEndOfSession::TEndOfSession(QObject *parent) : QObject(parent) {
  connect(qApp, &QGuiApplication::commitDataRequest, this, &TEndOfSession::CommitData, Qt::DirectConnection);
  if (pipe2(ears_, O_CLOEXEC | O_NONBLOCK) != 0) return;
  notifier_ = new QSocketNotifier(ears_[0], QSocketNotifier::Read, this);
  connect(notifier_, &QSocketNotifier::activated, this, &TEndOfSession::SignalCame);
  mouth = ears_[1];
  Listen(Hear);
}

TEndOfSession::~TEndOfSession() {
  if (ears_[0] < 0) return;
  Listen(SIG_DFL);
  delete notifier_;
  mouth = -1;
  for (const int ear : ears_) close(ear);
}

void TEndOfSession::SignalCame() {
  notifier_->setEnabled(false);
  Listen(SIG_DFL); // the second one means at once
  emit Ending();
  if (!Close || Close()) return QCoreApplication::exit();
  char heard[16];
  while (read(ears_[0], heard, sizeof heard) > 0) {
  }
  Listen(Hear);
  notifier_->setEnabled(true);
}

/// The desktop waits for the answer, and then ends the program.
void TEndOfSession::CommitData(QSessionManager &manager) {
  manager.setRestartHint(QSessionManager::RestartNever);
  if (AskPerson && manager.allowsInteraction()) {
    if (!AskPerson()) return manager.cancel();
    manager.release(); // not before: GNOME would take it for a yes
  }
  emit Ending();
}
