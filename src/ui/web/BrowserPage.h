// The page inside a TIE4WebBrowser: decides what it may load and where it may go, and takes the calls of its script.
#pragma once
#include "ui/web/ExternalAutoObject.h"
#include <QWebEnginePage>
#include <QWebEngineUrlRequestInterceptor>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

enum class PageKind {
  Program, // a page of the program: scripts, window.external, no network
  Service, // a page of the online service: scripts, network, and the methods that its view gives it
  Content, // HTML that belongs to a person: no scripts, no window.external, no network unless allowed
  Web      // a web site: scripts and network, nothing else
};

class TRequestFilter : public QWebEngineUrlRequestInterceptor {
  Q_OBJECT
public:
  TRequestFilter(PageKind kind, QObject *parent) : QWebEngineUrlRequestInterceptor(parent), kind_(kind) {}
  void interceptRequest(QWebEngineUrlRequestInfo &info) override;
  bool Network = false;
  std::vector<std::string> Folders; // whose files the content may show

private:
  bool IsAllowed(const QUrl &url) const;
  PageKind kind_;
};

class TBrowserPage : public QWebEnginePage {
  Q_OBJECT
public:
  /// Without a profile it has that of its kind.
  TBrowserPage(PageKind kind, QObject *parent, QWebEngineProfile *profile = nullptr);
  void SetExternal(std::shared_ptr<TIEExternalAutoObject> external);
  TRequestFilter *Filter() const { return filter_; }
  /// Asked before the page goes elsewhere; answers at once, without a dialog.
  std::function<bool(const QUrl &)> MayNavigate;
  std::function<void(const QUrl &)> OnNewWindow;
  /// Whether the page was kept from going elsewhere since this was asked last. The engine tells that as a failure to load.
  bool TakeRefusal() { return std::exchange(hasRefused_, false); }
  /// True while the page's script waits for a person's answer.
  bool IsAsking() const { return asking_ > 0; }

signals:
  /// A link was clicked that leads out of what this page shows.
  void LinkClicked(const QUrl &url);

protected:
  bool acceptNavigationRequest(const QUrl &url, NavigationType type, bool mainFrame) override;
  QWebEnginePage *createWindow(WebWindowType type) override;
  bool javaScriptPrompt(const QUrl &origin, const QString &message, const QString &text, QString *result) override;
  void javaScriptAlert(const QUrl &origin, const QString &message) override;
  bool javaScriptConfirm(const QUrl &origin, const QString &message) override;
  void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString &message, int line,
                                const QString &source) override;

private:
  bool MayGo(const QUrl &url, NavigationType type);
  bool StaysHere(const QUrl &url) const;
  bool MayCall(const QUrl &origin) const;
  PageKind kind_;
  QUrl service_; // where the first page of a service came from: no other place may call the program
  TRequestFilter *filter_;
  std::shared_ptr<TIEExternalAutoObject> external_;
  int asking_ = 0;
  bool hasRefused_ = false;
};

// Keys that wait before they go to their page. Each is announced by a ShortcutOverride, from which the page takes what the
// key does ("select all") and does it at the next key that comes, whichever that is: so both wait and go together.

/// For the announcement of a key that will wait: edit keys are still no shortcuts of the window.
void HoldShortcut(QEvent &announcement);
void SendInput(QWidget *page, QEvent &event);

/// Scripts overtake keys on their way to a page. This one, "F24", means nothing and arrives behind all that was typed; false
/// when the page hasn't got the keyboard.
bool PressMark(QWidget *page);
/// For this one and for "F23", by which a page tells that it hears keys at all.
bool IsMark(const QEvent &press);
