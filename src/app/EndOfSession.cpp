#include "app/EndOfSession.h"
#include <QGuiApplication>
#include <QScopedValueRollback>
#include <QSessionManager>
#include <QSocketNotifier>
#include <csignal>
#include <fcntl.h>
#include <unistd.h>

namespace {

int signalPipe[2] = {-1, -1}; // a signal's handler may do no more than write here

void TellPipe(int) {
  const int before = errno;
  [[maybe_unused]] const auto written = write(signalPipe[1], "", 1);
  errno = before;
}

void Handle(void (*handler)(int)) {
  for (const int number : {SIGTERM, SIGHUP}) std::signal(number, handler);
}

} // namespace

TEndOfSession::TEndOfSession(QObject *parent) : QObject(parent) {
  connect(qGuiApp, &QGuiApplication::commitDataRequest, this, &TEndOfSession::CommitData, Qt::DirectConnection);
  if (pipe2(signalPipe, O_CLOEXEC | O_NONBLOCK) != 0) return;
  const auto notifier = new QSocketNotifier(signalPipe[0], QSocketNotifier::Read, this);
  connect(notifier, &QSocketNotifier::activated, this, [this] {
    char told[16];
    while (read(signalPipe[0], told, sizeof told) > 0) {
    }
    QMetaObject::invokeMethod(this, &TEndOfSession::Terminate, Qt::QueuedConnection);
  });
  Handle(TellPipe);
}

TEndOfSession::~TEndOfSession() {
  Handle(SIG_DFL);
  for (int &end : signalPipe) {
    if (end >= 0) close(end);
    end = -1;
  }
}

void TEndOfSession::CommitData(QSessionManager &manager) {
  if (isEnding_) return;
  const QScopedValueRollback ending(isEnding_, true);
  if (EndWork) EndWork();
  if (!MayEnd || !manager.allowsInteraction()) return;
  const bool mayEnd = MayEnd();
  manager.release();
  if (!mayEnd) manager.cancel();
}

void TEndOfSession::Terminate() {
  if (isEnding_) return;
  const QScopedValueRollback ending(isEnding_, true);
  if (EndWork) EndWork();
  if (!Close || Close()) QCoreApplication::exit(); // also where a dialog is still open
}
