// A web view of the program: one of its own pages, a person's HTML or a web site (see PageKind).
//
// Nothing here waits. What needs the loaded page is handed to WhenReady; changes may be given at any time and
// arrive once it is loaded. A page that can't be loaded counts as ended, and the view says so.
#pragma once
#include "ui/web/BrowserPage.h"
#include "ui/web/PageServer.h"
#include <QImage>
#include <QWebEngineView>

class QMenu;
class QTimer;
class THtmlLabel;

/// The web view.
class TIE4WebBrowser : public QWebEngineView {
  Q_OBJECT
public:
  explicit TIE4WebBrowser(PageKind kind, QWidget *parent = nullptr, QWebEngineProfile *profile = nullptr);
  ~TIE4WebBrowser() override;

  /// A page of the program by its file name ("send.html"), or any address that the kind allows.
  void Navigate2(const std::string &address);
  /// Shows HTML with the files that it refers to. Relative addresses ask `files`; those of local files are
  /// shown when they lie in one of the `folders`.
  void ShowHtml(const std::string &html, const std::vector<std::string> &folders = {}, const TContent &files = {});
  bool Busy() const { return state_ == Loading; }
  bool HasFailed() const { return state_ == Failed; }

  void SetExternal(std::shared_ptr<TIEExternalAutoObject> external) { page_->SetExternal(std::move(external)); }
  void Change(const TPageChanges &changes);
  /// Runs at once when no page is loading, else when that has ended; told whether there is a page.
  void WhenReady(std::function<void(bool loaded)> then);
  /// Runs a script; `then` gets its result, empty when it failed or the page went away.
  void RunScript(const std::string &script, std::function<void(const TPageValue &)> then = {});
  /// Calls the function that the page has stored in a property of window.external.
  void CallEvent(const std::string &property, const std::vector<TPageValue> &arguments = {},
                 std::function<void(bool done, const TPageValue &result)> then = {});
  /// Waits until the page has told what was typed in it: keys are on their way for a moment.
  void AwaitKeys();
  /// The whole page as a picture, `width` pixels wide, also of a view that nobody sees. Empty when it failed.
  void TakePicture(int width, std::function<void(const QImage &)> then);

  /// A page that takes longer counts as failed.
  void SetTimeout(int milliseconds) { timeout_ = milliseconds; }

  /// False keeps the page where it is. Answers at once; what needs a dialog is posted.
  void OnBeforeNavigate2(std::function<bool(const std::string &address)> may);
  void OnNewWindow2(std::function<void(const std::string &address)> open);
  /// The menu to show at a place of the page; none shows no menu. Without it fields and selections have one.
  std::function<QMenu *(const QPoint &)> OnContextMenu;
  /// What the menu of a text box begins with. `insert` puts a text where the caret is.
  using TInsertText = std::function<void(const std::string &text)>;
  std::function<void(QMenu &menu, const std::string &box, const TInsertText &insert)> OnBoxMenu;
  /// Undo, cut, copy and the others, for the text box with the caret; null is a separator. They stay the view's.
  std::vector<QAction *> EditActions();
  /// User name and password of the proxy; none refuses.
  std::function<std::optional<std::pair<std::string, std::string>>()> OnProxyCredentials;

signals:
  void OnDocumentComplete(bool loaded);
  void OnNavigateComplete2(const QString &address);
  void LinkClicked(const QString &address);

protected:
  void contextMenuEvent(QContextMenuEvent *event) override;
  bool eventFilter(QObject *object, QEvent *event) override;
  void changeEvent(QEvent *event) override;
  void resizeEvent(QResizeEvent *event) override;
  void dragEnterEvent(QDragEnterEvent *event) override;

private:
  void TakePainted(const QImage &before, int tries, std::function<void(const QImage &)> then);
  enum TState { Empty, Loading, Loaded, Failed };
  void Begin();
  void End(bool loaded);
  void Stay();
  void TellFailure();
  void ShowHintZones(bool shown);
  QMenu *EditMenu(const std::string &box);
  void PopUp(QMenu *menu, const QPoint &at);
  QAction *MakeEditAction(const char *key, const char *icon, QWebEnginePage::WebAction action, const QString &shortcut);
  TBrowserPage *page_;
  THtmlLabel *failure_; // over a page that could not be loaded
  QTimer *watch_;
  TState state_ = Empty, before_ = Empty; // now, and before the page wanted to go elsewhere
  bool isSent_ = false;                   // the program had something loaded
  bool isTouched_ = false;                // keys may be on their way
  int loads_ = 0;                         // that the program has begun
  int marks_ = 0;                         // behind keys, since the page was loaded
  int timeout_ = 60000;
  TPageChanges changes_;
  std::vector<std::function<void(bool)>> waiting_;
  std::unique_ptr<QObject> shownContent_;
  std::vector<std::pair<QAction *, const char *>> editActions_; // with the keys of their texts
};
