/*
 * Decides by a file lock which process is the first, and carries the parameters of later ones to
 * it over a local socket. BeginOrHandOver tries the lock and, when it is taken, connects as a
 * client. In the first instance a connection runs through TakeConnection and Read to the
 * HandedOver signal, which needs a running event loop. The lock guards the socket file: only its
 * holder removes or creates it.
 */
#include "app/SingleInstance.h"
#include "base/Paths.h"
#include <QElapsedTimer>
#include <QFile>
#include <QLocalServer>
#include <QLocalSocket>
#include <QStandardPaths>
#include <QThread>
#include <QTimer>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int AnswerTime = 3000;   // milliseconds
constexpr int LongestWait = 15000; // for an instance that is busy, or ending; the disk may still take in its memory
constexpr int LongestHandOver = 1 << 20;
// A message is the parameters, each ended by a zero byte, and one more zero byte. The answer is one byte.
constexpr char Received = 1;

// The kernel itself supplies the user of the other end, so nothing the peer sends counts here.
bool BelongsToUs(const QLocalSocket &socket) {
  ucred peer{};
  socklen_t length = sizeof peer;
  return getsockopt(int(socket.socketDescriptor()), SOL_SOCKET, SO_PEERCRED, &peer, &length) == 0 &&
         peer.uid == geteuid();
}

// "/a" and "/b" become "/a", 0, "/b", 0, 0. Empty parameters are left out, since their zero byte
// would look like the end. A single relative parameter yields just the one closing zero byte.
QByteArray HandOverMessage(const std::vector<std::string> &parameters) {
  QByteArray message;
  if (parameters.size() >= 2 || (parameters.size() == 1 && parameters[0].starts_with('/'))) // from a file manager
    for (const auto &parameter : parameters)
      if (!parameter.empty()) message.append(parameter.c_str(), qsizetype(parameter.size()) + 1);
  return message.append('\0');
}

// A message may arrive in pieces. A lone zero byte is one without parameters; otherwise two zero
// bytes at the end complete it.
bool IsWholeHandOver(const QByteArray &message) {
  return message == QByteArray(1, '\0') || message.endsWith(QByteArray(2, '\0'));
}

} // namespace

std::string GetUniqueAppString(std::string_view name) {
  auto unique = "APPLICATION-" + std::string(name);
  for (char &c : unique) c = c == '/' || c == '\\' ? '_' : char(std::toupper(static_cast<unsigned char>(c)));
  return unique;
}

std::string TSingleInstance::RuntimeFolder() {
  const auto folder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation).toStdString();
  return folder.empty() ? "" : AddEndSlash(folder);
}

// Without a folder both paths stay empty, opening the lock fails, and BeginFirstInstance counts
// this start as a first one.
TSingleInstance::TSingleInstance(const std::string &folder, const std::string &programName) {
  if (folder.empty()) return;
  lockFile_ = folder + GetUniqueAppString(programName) + ".lock";
  socketFile_ = folder + GetUniqueAppString(programName) + ".socket";
}

TSingleInstance::~TSingleInstance() {
  // The server goes before the lock, as closing it removes the socket file. The other way round,
  // that could hit the socket of a successor who already has the lock.
  server_.reset();
  if (lock_ >= 0) ::close(lock_);
}

bool TSingleInstance::BeginFirstInstance() {
  // O_CLOEXEC keeps programs started from here from inheriting the lock and holding it after this
  // one has ended.
  lock_ = ::open(lockFile_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
  if (lock_ < 0) return true; // no runtime folder: better two windows than none
  if (::flock(lock_, LOCK_EX | LOCK_NB) != 0) {
    ::close(lock_);
    lock_ = -1;
    return false;
  }
  const auto socket = QFile::decodeName(socketFile_.c_str());
  QLocalServer::removeServer(socket); // left by an instance that was killed
  server_ = std::make_unique<QLocalServer>();
  server_->setSocketOptions(QLocalServer::UserAccessOption);
  connect(server_.get(), &QLocalServer::newConnection, this, &TSingleInstance::TakeConnection);
  server_->listen(socket);
  return true;
}

void TSingleInstance::TakeConnection() {
  while (const auto client = server_->nextPendingConnection()) {
    if (!BelongsToUs(*client)) {
      client->abort();
      client->deleteLater();
      continue;
    }
    connect(client, &QLocalSocket::disconnected, client, &QObject::deleteLater);
    connect(client, &QLocalSocket::readyRead, this, [this, client] { Read(*client); });
    QTimer::singleShot(AnswerTime, client, [client] { client->abort(); });
    // Bytes may have come before readyRead was connected. If the message isn't whole yet, Read
    // just returns and a later signal calls it again.
    Read(*client);
  }
}

void TSingleInstance::Read(QLocalSocket &client) {
  // Peeking leaves the bytes in place, so each call sees the message from its start. The one byte
  // beyond the limit shows that it is too long.
  const auto message = client.peek(LongestHandOver + 1);
  if (message.size() > LongestHandOver) return client.abort();
  if (!IsWholeHandOver(message)) return;
  // Emptied, so that a further readyRead can't hand over the same message twice.
  client.readAll();
  client.write(&Received, 1);
  client.disconnectFromServer();
  std::vector<std::string> parameters;
  for (const auto &part : message.split('\0'))
    if (!part.isEmpty()) parameters.push_back(part.toStdString());
  QTimer::singleShot(0, this, [this, parameters] { emit HandedOver(parameters); });
}

TSingleInstance::Start TSingleInstance::BeginOrHandOver(const std::vector<std::string> &parameters) {
  const auto message = HandOverMessage(parameters);
  QElapsedTimer time;
  // The limit is checked only between rounds; one that has begun may wait longer for its
  // connection and answer.
  for (time.start(); !time.hasExpired(LongestWait); QThread::msleep(50)) {
    if (BeginFirstInstance()) return Start::First;
    QLocalSocket first;
    first.connectToServer(QFile::decodeName(socketFile_.c_str()));
    if (!first.waitForConnected(AnswerTime)) continue; // it is starting too and doesn't listen yet, or is gone
    if (!BelongsToUs(first)) return Start::Unanswered;
    first.write(message);
    // No answer but still connected means busy, and ends the attempt. A connection lost without an
    // answer means that the first one is going, so the next round tries the lock again.
    if (first.waitForReadyRead(LongestWait))
      return first.read(1) == QByteArray(1, Received) ? Start::HandedOver : Start::Unanswered;
    // Said once only: a busy instance reads it later.
    if (first.state() == QLocalSocket::ConnectedState) return Start::Unanswered;
  }
  return Start::Unanswered;
}
