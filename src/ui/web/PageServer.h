// Serves the web views of the program over its own schemes.
//
//   app://tovarelle/<file>         a page of the program, from assets/pages/, its places filled (PageTemplate.h)
//   app://tovarelle/<name>/<file>  a page that a room of the program has made, as it is (see AddMade)
//   app://tovarelle/icons/<name>   a picture of the program's family, in the colour of muted text
//   app://tovarelle/call?...       a call of such a page that waits for a person; nobody else gets an answer
//   content://<number>/<path>      what a view was given to show: a message, a template, a report
//
// Pages of the program and everything else live in profiles of their own, so that the one never reaches the
// addresses of the other.
#pragma once
#include <QPointer>
#include <QWebEngineUrlSchemeHandler>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

class QWebEngineProfile;

struct TContentFile {
  std::string type, bytes; // MIME type with its charset, content
};
/// The file at a path of the shown content ("" is the page itself); none when there is none.
using TContent = std::function<std::optional<TContentFile>(const std::string &path)>;

constexpr const char *ProgramOrigin = "app://tovarelle";

class TPageServer : public QWebEngineUrlSchemeHandler {
  Q_OBJECT
public:
  /// A call as JSON to its answer; it may open dialogs.
  using TAskingCall = std::function<QByteArray(const QByteArray &)>;
  explicit TPageServer(QObject *parent);
  /// The number that the page's asking calls carry.
  QString AddCaller(QObject *page, TAskingCall run);
  void requestStarted(QWebEngineUrlRequestJob *job) override;
  /// A further folder with pages, for tests; the program's own come first.
  void AddFolder(const std::string &folder) { folders_.push_back(folder); }
  /// Serves pages that the program makes, as long as `owner` lives. They have the rights of its own pages: whatever comes
  /// from outside is escaped in them. The name ends with "/".
  void AddMade(const std::string &name, QObject *owner, TContent content);

private:
  std::optional<std::string> FindPage(const std::string &name) const;
  void AnswerCall(QWebEngineUrlRequestJob *job);
  struct TCaller {
    QPointer<QObject> page;
    TAskingCall run;
  };
  std::map<QString, TCaller> callers_;
  std::vector<std::string> folders_;
  std::map<std::string, std::pair<QPointer<QObject>, TContent>> made_;
};

class TContentServer : public QWebEngineUrlSchemeHandler {
  Q_OBJECT
public:
  explicit TContentServer(QObject *parent) : QWebEngineUrlSchemeHandler(parent) {}
  /// Serves `content` under an address of its own as long as `owner` lives.
  QUrl Add(QObject *owner, TContent content);
  void requestStarted(QWebEngineUrlRequestJob *job) override;

private:
  std::map<QString, TContent> contents_;
  int last_ = 0;
};

/// For the program's own pages; for content and web sites. Neither keeps anything on the disk.
QWebEngineProfile *ProgramProfile();
QWebEngineProfile *ForeignProfile();
/// Another one, for sites that a filter keeps in bounds: what their shared workers fetch belongs to no page, and only a filter of the
/// profile sees it.
QWebEngineProfile *NewProfile();
TPageServer *PageServer();
TContentServer *ContentServer();
