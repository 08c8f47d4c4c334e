/*
 * Answers requests for app: and content: addresses from folders, embedded pictures and functions
 * registered at run time. Both schemes are registered before main, and ProgramProfile and
 * ForeignProfile get the handler of one each. A request for app: is tried as a call, an icon, a
 * made page and a page file, in that order, and ends in Reply or in a failure of the job; a call
 * is answered later, from the event loop. The entries in callers_ and contents_ go when the object
 * they were added for is destroyed. The servers and profiles take the application object as
 * parent, so it must exist at their first use.
 */
#include "ui/web/PageServer.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Folders.h"
#include "ui/Look.h"
#include "ui/NoDialogs.h"
#include "ui/web/PageTemplate.h"
#include <QBuffer>
#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>
#include <QFile>
#include <QMimeDatabase>
#include <QTimer>
#include <QUuid>
#include <QWebEngineProfile>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>
#include <unistd.h>

namespace {

// The engine takes new schemes only before the application object exists, and runs as root only without its sandbox.
const bool webPrepared = [] {
  if (geteuid() == 0) qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
  // Marks in a page that are no part of it; engines from Chromium 105 on have them anyway. Request filters see neither the
  // sockets of shared workers nor the packets of calls, by which a site would reach machines of the company.
  qputenv("QTWEBENGINE_CHROMIUM_FLAGS", qgetenv("QTWEBENGINE_CHROMIUM_FLAGS") +
                                            " --enable-blink-features=HighlightAPI --disable-shared-workers" +
                                            " --force-webrtc-ip-handling-policy=disable_non_proxied_udp");
  // With Host syntax an address has a host and no port, so a page's origin can be compared with
  // ProgramOrigin in AnswerCall.
  QWebEngineUrlScheme app("app");
  app.setSyntax(QWebEngineUrlScheme::Syntax::Host);
  app.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled);
  QWebEngineUrlScheme::registerScheme(app);
  QWebEngineUrlScheme content("content");
  content.setSyntax(QWebEngineUrlScheme::Syntax::Host);
  // Chromium lets a local scheme be loaded only from where local access is allowed. The second
  // flag gives that access to the content itself, which needs it for its own pictures.
  content.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::LocalScheme |
                   QWebEngineUrlScheme::LocalAccessAllowed);
  QWebEngineUrlScheme::registerScheme(content);
  return true;
}();

bool HasAssistiveProgram() {
  if (qEnvironmentVariableIntValue("QT_LINUX_ACCESSIBILITY_ALWAYS_ON") == 1) return true;
  const auto bus = QDBusConnection::sessionBus();
  if (!bus.isConnected()) return false;
  auto read =
      QDBusMessage::createMethodCall("org.a11y.Bus", "/org/a11y/bus", "org.freedesktop.DBus.Properties", "GetAll");
  read << QString("org.a11y.Status");
  // Holds up the start for 300 ms at most. After an error or a timeout value() is an empty map, in
  // which both keys read as false.
  const QDBusReply<QVariantMap> status = bus.call(read, QDBus::Block, 300);
  return status.value()["ScreenReaderEnabled"].toBool() || status.value()["IsEnabled"].toBool();
}

/// By itself the engine keeps its pages from screen readers. It reads its settings when the first page is made.
void OpenPagesToScreenReaders() {
  if (HasAssistiveProgram())
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", qgetenv("QTWEBENGINE_CHROMIUM_FLAGS") + " --force-renderer-accessibility");
}
// Runs while the application object is being constructed: after webPrepared, whose flags it
// extends, and before a page can be made.
Q_COREAPP_STARTUP_FUNCTION(OpenPagesToScreenReaders)

void Reply(QWebEngineUrlRequestJob *job, const QByteArray &type, const QByteArray &bytes) {
  // The engine reads the buffer after this function has returned, so it belongs to the job and
  // goes with it.
  const auto buffer = new QBuffer(job);
  buffer->setData(bytes);
  job->reply(type, buffer);
}

// Scripts are left out: "{{" and "}}" can be part of their code and must arrive unchanged.
bool IsTemplate(const std::string &extension) { return extension == "html" || extension == "css"; }

/// The pages are ours and in UTF-8; the engine must not guess.
QByteArray TypeOfPageFile(const std::string &path) {
  // MatchExtension looks at the name alone, so a name without its folder is enough. "a.css" gives
  // "text/css; charset=utf-8", while "a.png" stays "image/png".
  const auto type = QMimeDatabase().mimeTypeForFile(QString::fromStdString(path), QMimeDatabase::MatchExtension).name();
  return type.startsWith("text/") || type.endsWith("javascript") ? type.toUtf8() + "; charset=utf-8" : type.toUtf8();
}

/// For style sheets, whose pictures can't take the colour of the text around them.
QByteArray ColoredIcon(const std::string &file) {
  // An unknown name gives empty bytes, which requestStarted answers as not found.
  QFile drawing(":/icons/" + QString::fromStdString(file));
  return drawing.open(QIODevice::ReadOnly)
             ? drawing.readAll().replace("currentColor", Colors().mutedText.name().toLatin1())
             : QByteArray();
}

} // namespace

TPageServer::TPageServer(QObject *parent) : QWebEngineUrlSchemeHandler(parent), folders_{AssetsFolder() + "pages/"} {}

QString TPageServer::AddCaller(QObject *page, TAskingCall run) {
  // A random number can't be guessed by counting. Id128 writes it as 32 hexadecimal digits, which
  // need no escaping in a query and hold no "&".
  const auto number = QUuid::createUuid().toString(QUuid::Id128);
  callers_[number] = {page, std::move(run)};
  connect(page, &QObject::destroyed, this, [this, number] { callers_.erase(number); });
  return number;
}

void TPageServer::requestStarted(QWebEngineUrlRequestJob *job) {
  // The guard ends with this function. A call that may open dialogs therefore runs from the timer
  // in AnswerCall, when the guard is gone.
  const TNoDialogs guard;
  const auto path = job->requestUrl().path().toStdString();
  if (path == "/call") return AnswerCall(job);
  const auto name = path.substr(std::min<size_t>(1, path.size()));
  if (name.starts_with("icons/")) {
    const auto drawing = ColoredIcon(name.substr(6));
    return drawing.isEmpty() ? job->fail(QWebEngineUrlRequestJob::UrlNotFound) : Reply(job, "image/svg+xml", drawing);
  }
  // Names in made_ keep their slash: "room/a.html" looks for "room/" and asks its content for
  // "a.html". Without a slash npos + 1 is 0, and the name looked for is empty. When the owner is
  // gone its pointer is null, and the request goes on to the page files.
  if (const auto made = made_.find(name.substr(0, name.find('/') + 1)); made != made_.end() && made->second.first) {
    const auto file = made->second.second(name.substr(made->first.size()));
    return file ? Reply(job, QByteArray::fromStdString(file->type), QByteArray::fromStdString(file->bytes))
                : job->fail(QWebEngineUrlRequestJob::UrlNotFound);
  }
  const auto bytes = FindPage(name);
  if (!bytes) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
  // Places are filled at each request, so a page that is loaded again takes the present language
  // and colours.
  Reply(job, TypeOfPageFile(name),
        QByteArray::fromStdString(IsTemplate(ExtensionOf(name)) ? FillPageTemplate(*bytes) : *bytes));
}

void TPageServer::AddMade(const std::string &name, QObject *owner, TContent content) {
  made_[name] = {owner, std::move(content)};
}

std::optional<std::string> TPageServer::FindPage(const std::string &name) const {
  // The first folder that has the file wins. A name can hold "..", hence the test with IsInside
  // before the disk is asked.
  for (const auto &folder : folders_)
    if (IsInside(folder + name, folder) && FileExists(folder + name)) return ReadFile(folder + name);
  return {};
}

// An address such as this one could stand in a foreign page too, as that of a picture.
void TPageServer::AnswerCall(QWebEngineUrlRequestJob *job) {
  // While the query is still encoded, an "&" inside the JSON is "%26" and can't be taken for the
  // separator. "12ab&%7B%7D" gives the caller "12ab" and the call "{}".
  const auto query = job->requestUrl().query(QUrl::FullyEncoded);
  const auto caller = callers_.find(query.section('&', 0, 0));
  if (job->initiator() != QUrl(ProgramOrigin) || caller == callers_.end())
    return job->fail(QWebEngineUrlRequestJob::RequestDenied);
  const auto call = QByteArray::fromPercentEncoding(query.section('&', 1).toUtf8());
  // With the page as context nothing runs once the page is gone. The function is copied because
  // its entry may be erased while it runs, and the job is watched because it may end before a
  // person has answered.
  QTimer::singleShot(0, caller->second.page, [job = QPointer(job), run = caller->second.run, call] {
    const auto answer = run(call);
    if (job) Reply(job, "application/json", answer);
  });
}

QUrl TContentServer::Add(QObject *owner, TContent content) {
  // Numbers are not used twice, so an old address never shows later content. The letter keeps the
  // host from being read as an IPv4 address, as bare digits can be.
  const auto host = QString("c%1").arg(++last_);
  contents_[host] = std::move(content);
  connect(owner, &QObject::destroyed, this, [this, host] { contents_.erase(host); });
  return QUrl("content://" + host + "/");
}

void TContentServer::requestStarted(QWebEngineUrlRequestJob *job) {
  const TNoDialogs guard;
  const auto url = job->requestUrl();
  const auto content = contents_.find(url.host());
  // The path "/" becomes "", the page itself. An unknown host ends like a missing file.
  const auto file = content == contents_.end() ? std::nullopt : content->second(url.path().mid(1).toStdString());
  if (!file) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
  Reply(job, QByteArray::fromStdString(file->type), QByteArray::fromStdString(file->bytes));
}

TPageServer *PageServer() {
  static const auto server = new TPageServer(QCoreApplication::instance());
  return server;
}

TContentServer *ContentServer() {
  static const auto server = new TContentServer(QCoreApplication::instance());
  return server;
}

QWebEngineProfile *NewProfile() {
  const auto profile = new QWebEngineProfile(QCoreApplication::instance()); // off the record
  profile->setHttpCacheType(QWebEngineProfile::MemoryHttpCache);
  return profile;
}

QWebEngineProfile *ProgramProfile() {
  static const auto profile = [] {
    const auto made = NewProfile();
    made->installUrlSchemeHandler("app", PageServer());
    return made;
  }();
  return profile;
}

QWebEngineProfile *ForeignProfile() {
  static const auto profile = [] {
    const auto made = NewProfile();
    made->installUrlSchemeHandler("content", ContentServer());
    return made;
  }();
  return profile;
}
