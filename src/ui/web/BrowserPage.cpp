/*
 * Decides by the kind of a page what it may load, where it may go and whether its script may call
 * the program. Requests pass through TRequestFilter, and navigations of the main frame through
 * MayGo, which refuses what leads away and hands clicked links to the program as LinkClicked.
 * Script calls come as prompts or through the page server, and both end in CallAsJson. The free
 * functions send keys to the page's widget, with the announcement that Qt would otherwise make.
 */
#include "ui/web/BrowserPage.h"
#include "base/Paths.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/NoDialogs.h"
#include "ui/web/PageServer.h"
#include <QApplication>
#include <QFile>
#include <QJsonDocument>
#include <QKeyEvent>
#include <QPointer>
#include <QSslCertificate>
#include <QSslError>
#include <QTimer>
#include <QWebEngineCertificateError>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWidget>
#include <algorithm>

namespace {

bool IsNetwork(const QUrl &url) {
  const auto scheme = url.scheme();
  return scheme == "http" || scheme == "https" || scheme == "ws" || scheme == "wss";
}

bool IsSameOrigin(const QUrl &a, const QUrl &b) {
  // A missing port counts as 443 for https and as 80 otherwise, so an https address with :443 and
  // the same one without it have one origin.
  const auto port = [](const QUrl &url) { return url.port(url.scheme() == "https" ? 443 : 80); };
  return IsNetwork(a) && a.scheme() == b.scheme() && a.host() == b.host() && port(a) == port(b);
}

/// Handed from createWindow to the program: the engine tells the address of a new window only by loading it.
class TNewWindowPage : public QWebEnginePage {
public:
  TNewWindowPage(QWebEngineProfile *profile, std::function<void(const QUrl &)> found, QObject *parent)
      : QWebEnginePage(profile, parent), found_(std::move(found)) {}

protected:
  bool acceptNavigationRequest(const QUrl &url, NavigationType, bool) override {
    // Waits until the engine has returned from this call. The function is copied because this page
    // is deleted by then, and with the parent as context nothing is called once the opening page
    // is gone.
    QTimer::singleShot(0, parent(), [found = found_, url] { found(url); });
    deleteLater();
    return false;
  }

private:
  std::function<void(const QUrl &)> found_;
};

/// The engine believes in public authorities alone. Every other request of the program believes in those of this machine
/// too, and a company may have added its own.
bool IsKnownHere(const QWebEngineCertificateError &error) {
  // Only an unknown authority is looked at again. The whole chain is then checked with the host
  // name, and an empty list of errors accepts it; an expired certificate or one for another host
  // stays refused.
  return error.type() == QWebEngineCertificateError::CertificateAuthorityInvalid && error.isOverridable() &&
         QSslCertificate::verify(error.certificateChain(), error.url().host()).isEmpty();
}

QByteArray CallAsJson(const TIEExternalAutoObject &external, const QByteArray &call, bool asking) {
  // Text that isn't a JSON object becomes an empty object, so Run is called even then.
  return QJsonDocument(external.Run(QJsonDocument::fromJson(call).object(), asking)).toJson(QJsonDocument::Compact);
}

} // namespace

bool TRequestFilter::IsAllowed(const QUrl &url) const {
  if (url.scheme() == "data" || url.scheme() == "blob" || url.scheme() == "about") return true;
  switch (kind_) {
  case PageKind::Program: return url.scheme() == "app" || (Network && IsNetwork(url));
  case PageKind::Service:
  case PageKind::Web: return IsNetwork(url);
  case PageKind::Content: break;
  }
  // Files are settled here, whatever Network says: one outside Folders is refused, and with no
  // folders all are.
  if (url.isLocalFile())
    return std::ranges::any_of(Folders, [&](const auto &f) { return IsInside(url.toLocalFile().toStdString(), f); });
  return url.scheme() == "content" || (Network && IsNetwork(url));
}

void TRequestFilter::interceptRequest(QWebEngineUrlRequestInfo &info) {
  if (!IsAllowed(info.requestUrl())) info.block(true);
}

void HoldShortcut(QEvent &announcement) {
  const auto &key = static_cast<const QKeyEvent &>(announcement);
  const auto editKeys = {QKeySequence::Undo,  QKeySequence::Redo,   QKeySequence::Cut,      QKeySequence::Copy,
                         QKeySequence::Paste, QKeySequence::Delete, QKeySequence::SelectAll};
  // Qt delivers a key as a plain press when its ShortcutOverride is accepted. So Ctrl+C is kept
  // for the page, while Ctrl+S, which isn't among these, may still be a shortcut of the window.
  announcement.setAccepted(std::ranges::any_of(editKeys, [&](const auto edit) { return key.matches(edit); }));
}

void SendInput(QWidget *page, QEvent &event) {
  if (!page) return;
  if (event.type() == QEvent::KeyPress) {
    const auto &key = static_cast<const QKeyEvent &>(event);
    // Qt makes this announcement only for keys that come from the window system, so a key sent by
    // hand needs its own.
    QKeyEvent announcement(QEvent::ShortcutOverride, key.key(), key.modifiers(), key.text(), key.isAutoRepeat());
    QApplication::sendEvent(page, &announcement);
  }
  QApplication::sendEvent(page, &event);
}

bool PressMark(QWidget *page) {
  // After false no mark is on its way, so there is nothing to wait for.
  if (!page || !page->isVisible()) return false;
  for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
    QKeyEvent key(type, Qt::Key_F24, Qt::NoModifier);
    QApplication::sendEvent(page, &key);
  }
  return true;
}

bool IsMark(const QEvent &press) {
  const int key = static_cast<const QKeyEvent &>(press).key();
  return key == Qt::Key_F23 || key == Qt::Key_F24;
}

/// Some fonts make a times sign of the letter in "10x15".
static void PaintAsWritten(QWebEngineScriptCollection &scripts) {
  QWebEngineScript script;
  script.setInjectionPoint(QWebEngineScript::DocumentCreation);
  // These pages have JavascriptEnabled off, which stops scripts of the main world but not those of
  // this one.
  script.setWorldId(QWebEngineScript::ApplicationWorld);
  script.setSourceCode(
      "{ const sheet = new CSSStyleSheet(); sheet.replaceSync(':root { font-feature-settings: \"calt\" 0 "
      "}'); document.adoptedStyleSheets = [sheet]; }");
  scripts.insert(script);
}

TBrowserPage::TBrowserPage(PageKind kind, QObject *parent, QWebEngineProfile *profile)
    : QWebEnginePage(profile                     ? profile
                     : kind == PageKind::Program ? ProgramProfile()
                                                 : ForeignProfile(),
                     parent),
      kind_(kind), filter_(new TRequestFilter(kind, this)) {
  setUrlRequestInterceptor(filter_);
  settings()->setAttribute(QWebEngineSettings::JavascriptEnabled, kind != PageKind::Content);
  settings()->setAttribute(QWebEngineSettings::ErrorPageEnabled, false);
  // Loading a page doesn't take the keyboard from where the person is typing.
  settings()->setAttribute(QWebEngineSettings::FocusOnNavigationEnabled, false);
  if (kind == PageKind::Program) setBackgroundColor(Colors().window);
  if (kind == PageKind::Content) PaintAsWritten(scripts());
  connect(this, &QWebEnginePage::certificateError, this, [](QWebEngineCertificateError error) {
    IsKnownHere(error) ? error.acceptCertificate() : error.rejectCertificate();
  });
}

void TBrowserPage::SetExternal(std::shared_ptr<TIEExternalAutoObject> external) {
  external_ = std::move(external);
  scripts().clear();
  // Other kinds keep external_ but get no script for it, and MayCall refuses them too.
  if (!external_ || (kind_ != PageKind::Program && kind_ != PageKind::Service)) return;
  const auto number = PageServer()->AddCaller(this, [this](const QByteArray &call) {
    // Run may let events through while a person answers, and the page can be deleted meanwhile. So
    // after it nothing of this object may be touched before alive is tested.
    const QPointer<TBrowserPage> alive(this);
    const auto external = external_; // outlives a page that closes during the question
    // Counted rather than flagged, since a second call may come while the first still waits.
    ++asking_;
    const auto answer = CallAsJson(*external, call, true);
    if (alive) --asking_;
    return answer;
  });
  auto host = external_->Names();
  host["page"] = number;
  QFile shim(":/web/external.js");
  if (!shim.open(QIODevice::ReadOnly)) return;
  QWebEngineScript script;
  // Runs before the page's own scripts, and in their world, so that they find the object already
  // there.
  script.setInjectionPoint(QWebEngineScript::DocumentCreation);
  script.setWorldId(QWebEngineScript::MainWorld);
  script.setRunsOnSubFrames(false);
  // The file is called as a function with the JSON as its argument, so it must hold a single
  // function expression without a semicolon at its end.
  script.setSourceCode(shim.readAll().trimmed() + "(" + QJsonDocument(host).toJson(QJsonDocument::Compact) + ");");
  scripts().insert(script);
}

bool TBrowserPage::MayCall(const QUrl &origin) const {
  if (!external_) return false;
  if (kind_ == PageKind::Program) return origin.scheme() + "://" + origin.host() == ProgramOrigin;
  // Until the first page has set service_, it is empty and matches no origin.
  return kind_ == PageKind::Service && IsSameOrigin(origin, service_);
}

bool TBrowserPage::StaysHere(const QUrl &url) const {
  switch (kind_) {
  case PageKind::Service: return url.scheme() == "about" || IsSameOrigin(url, service_);
  // The slash ends the host name: without it, a host whose name merely begins like the program's
  // would pass.
  case PageKind::Program: return url.toString().startsWith(QString(ProgramOrigin) + "/");
  case PageKind::Content: return url.scheme() == "content" || url.scheme() == "about";
  default: return IsNetwork(url) || url.scheme() == "about";
  }
}

bool TBrowserPage::acceptNavigationRequest(const QUrl &url, NavigationType type, bool mainFrame) {
  const TNoDialogs guard;
  if (!mainFrame) return true; // what a frame loads is the filter's matter
  const bool may = MayGo(url, type);
  // Gathers refusals: a later navigation that is allowed doesn't wipe one out, only TakeRefusal
  // does.
  hasRefused_ |= !may;
  return may;
}

bool TBrowserPage::MayGo(const QUrl &url, NavigationType type) {
  if (MayNavigate && !MayNavigate(url)) return false;
  // Must stand before StaysHere, which would otherwise compare the first page with an empty
  // address and refuse it. An address that MayNavigate turned down never gets this far.
  if (kind_ == PageKind::Service && service_.isEmpty() && IsNetwork(url)) service_ = url;
  // A person's content shows one page; its links lead elsewhere, those to a place in the page excepted.
  const bool leaves = kind_ == PageKind::Content && type == NavigationTypeLinkClicked &&
                      !url.matches(this->url(), QUrl::RemoveFragment);
  // In a person's content, a link to "#end" of the same page stays, while a link to another
  // content address leaves although StaysHere allows its scheme.
  if (StaysHere(url) && !leaves) return true;
  // Sent after the engine has its answer, so a receiver may close or reload the page. Redirects
  // and moves by script are refused without a signal.
  if (type == NavigationTypeLinkClicked) QTimer::singleShot(0, this, [this, url] { emit LinkClicked(url); });
  return false;
}

QWebEnginePage *TBrowserPage::createWindow(WebWindowType) {
  // This page is never shown: it passes on the first address it is asked to load and deletes
  // itself.
  return new TNewWindowPage(
      profile(), [this](const QUrl &url) { OnNewWindow ? OnNewWindow(url) : emit LinkClicked(url); }, this);
}

// The calls of window.external; an ordinary prompt of a page is not answered.
bool TBrowserPage::javaScriptPrompt(const QUrl &origin, const QString &message, const QString &text, QString *result) {
  if (message != QLatin1String("\u0001external") || !MayCall(origin)) return false;
  const TNoDialogs guard;
  // Holds the object until the call is done, even if the page lets go of it meanwhile.
  const auto external = external_;
  *result = QString::fromUtf8(CallAsJson(*external, text.toUtf8(), false));
  return true;
}

void TBrowserPage::javaScriptAlert(const QUrl &, const QString &message) {
  if (kind_ != PageKind::Program) return;
  // Shown later, so the script goes on at once instead of waiting for the person; nothing is shown
  // if the page is gone by then.
  QTimer::singleShot(0, this, [text = message.toStdString()] { ModalMessage(text, "", Picture::Information); });
}

// Answers no without asking, so a script sees each question as declined.
bool TBrowserPage::javaScriptConfirm(const QUrl &, const QString &) { return false; }

void TBrowserPage::javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString &message, int line,
                                            const QString &source) {
  if (kind_ == PageKind::Program && level == ErrorMessageLevel)
    qWarning("%s:%d: %s", qPrintable(source), line, qPrintable(message));
}
