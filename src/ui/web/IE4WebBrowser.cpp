/*
 * Shows a page and tells the rest of the program when it can be used. A load goes through Begin to
 * End or, when the page was only refused a way elsewhere, to Stay; state_ holds the outcome.
 * Changes and functions given during a load are kept in changes_ and waiting_ and handed on when
 * it ends. Scripts with a result go through RunScript, which gives it back later from the event
 * loop. Pictures, typed keys and edit menus build upon that; AwaitKeys alone holds its caller, in
 * an event loop of its own.
 */
#include "ui/web/IE4WebBrowser.h"
#include "shared/Loc.h"
#include "ui/ClipboardOwner.h"
#include "ui/HintZones.h"
#include "ui/HtmlLabel.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/NoDialogs.h"
#include <QAuthenticator>
#include <QContextMenuEvent>
#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDesktopServices>
#include <QDialog>
#include <QDragEnterEvent>
#include <QEventLoop>
#include <QJsonArray>
#include <QJsonDocument>
#include <QKeyEvent>
#include <QMenu>
#include <QMimeData>
#include <QPointer>
#include <QTimer>
#include <QWebEngineContextMenuRequest>
#include <QWebEngineScript>
#include <QWebEngineSettings>
#include <QtMath>

namespace {
// Compact JSON is also a valid script literal, so values from the program arrive quoted and can't
// break the script around them.
QString AsScript(const QJsonArray &list) {
  return QString::fromUtf8(QJsonDocument(list).toJson(QJsonDocument::Compact));
}
// Together at most 40 * 150 ms = 6 seconds of waiting for a picture.
constexpr int PaintTime = 150, MostPaintTimes = 40; // milliseconds, and how often they are waited for
constexpr int LongestWait = 3000;                   // milliseconds for a page to tell what was typed
constexpr int HighestPicture = 30000;

/// A line below the page's end, which is cut off again: a picture that shows it was painted at the page's whole height.
constexpr int EndLine = 4;
// The height is read before the line joins the page, so the line doesn't count in it. Being fixed
// to the window's bottom, it moves with the view's height and shows in a picture's last rows only
// once the page is painted at that height.
constexpr const char *AddEndLine =
    "(() => { const page = document.documentElement, height = page.scrollHeight, line = document.createElement('div');"
    "line.id = 'tovarelle-end';"
    "line.style.cssText = 'all: initial; position: fixed; left: 0; bottom: 0; width: 100%; height: 4px; "
    "background: #f0f; z-index: 2147483647'; page.append(line); return height; })()";
constexpr const char *RemoveEndLine = "document.getElementById('tovarelle-end').remove()";

// The line's height in the picture's own pixels, rounded up: 4 at a ratio of 1, 6 at 1.5.
int EndLineOf(const QImage &picture) { return qCeil(EndLine * picture.devicePixelRatio()); }

bool ShowsEndLine(const QImage &picture) {
  if (picture.height() <= EndLineOf(picture)) return false;
  // The middle of the line, away from its blurred edges: in a picture 1000 high at a ratio of 1
  // this is row 998, of the line's rows 996 to 999.
  const QColor color = picture.pixelColor(picture.width() / 2, picture.height() - EndLineOf(picture) / 2);
  return color.red() > 200 && color.green() < 60 && color.blue() > 200; // screens have profiles of their own
}

} // namespace

TIE4WebBrowser::TIE4WebBrowser(PageKind kind, QWidget *parent, QWebEngineProfile *profile)
    : QWebEngineView(parent), page_(new TBrowserPage(kind, this, profile)), failure_(new THtmlLabel(this)),
      watch_(new QTimer(this)) {
  setPage(page_);
  failure_->setObjectName("LoadFailure");
  failure_->setAutoFillBackground(true);
  failure_->setAlignment(Qt::AlignCenter);
  failure_->hide();
  connect(failure_, &QLabel::linkActivated, this, &QWebEngineView::reload);
  watch_->setSingleShot(true);
  // A load that outlasts timeout_ is ended here as failed, so those who wait in waiting_ get their
  // answer in any case.
  connect(watch_, &QTimer::timeout, this, [this] {
    stop();
    End(false);
  });
  connect(page_, &QWebEnginePage::loadStarted, this, &TIE4WebBrowser::Begin);
  connect(page_, &QWebEnginePage::loadFinished, this, [this](bool loaded) {
    // loads_ is copied when the signal comes and compared when the queued call runs. If Navigate2
    // or ShowHtml has begun another load in between, say 4 became 5, this end belongs to the old
    // page and must not end the new one.
    const auto end = [this, loaded, load = loads_] {
      if (load != loads_) return; // the program wants another page by now
      !loaded && page_->TakeRefusal() ? Stay() : End(loaded);
    };
    QMetaObject::invokeMethod(this, end, Qt::QueuedConnection);
  });
  // A page that was loaded long ago can fail this way too, which is why End accepts a failure in
  // any state.
  connect(
      page_, &QWebEnginePage::renderProcessTerminated, this, [this] { End(false); }, Qt::QueuedConnection);
  connect(
      page_, &QWebEnginePage::urlChanged, this, [this](const QUrl &url) { emit OnNavigateComplete2(url.toString()); },
      Qt::QueuedConnection);
  connect(page_, &TBrowserPage::LinkClicked, this, [this](const QUrl &url) { emit LinkClicked(url.toString()); });
  connect(&THintZones::Instance(), &THintZones::Changed, this, &TIE4WebBrowser::ShowHintZones);
  // Without an answer it would try again and again without a name, until the site shuts the person out.
  connect(page_, &QWebEnginePage::authenticationRequired, this,
          [](const QUrl &, QAuthenticator *authenticator) { *authenticator = {}; });
  connect(page_, &QWebEnginePage::proxyAuthenticationRequired, this,
          [this](const QUrl &, QAuthenticator *authenticator, const QString &) {
            const auto known = OnProxyCredentials ? OnProxyCredentials() : std::nullopt;
            // An empty authenticator gives the request up, as with the sites above.
            if (!known) return void(*authenticator = {});
            authenticator->setUser(QString::fromStdString(known->first));
            authenticator->setPassword(QString::fromStdString(known->second));
          });
}

// The page lives a little longer than this object; its last signals must not arrive here.
TIE4WebBrowser::~TIE4WebBrowser() { page_->disconnect(this); }

// Begin is called here and not left to loadStarted, so that Busy and WhenReady count the page as
// loading as soon as this returns. loads_ must be raised before the load starts, for the ends
// still queued to be told apart.
void TIE4WebBrowser::Navigate2(const std::string &address) {
  isSent_ = true;
  ++loads_;
  Begin();
  const auto url = QString::fromStdString(address);
  // "send.html" has no colon and is looked up under ProgramOrigin; an address with a scheme is
  // taken as it is.
  load(url.contains(':') ? QUrl(url) : QUrl(QString(ProgramOrigin) + "/" + url));
}

void TIE4WebBrowser::ShowHtml(const std::string &html, const std::vector<std::string> &folders, const TContent &files) {
  // The owner under which the content is added. Each call makes a new one and deletes that of the
  // content shown before.
  shownContent_ = std::make_unique<QObject>();
  page_->Filter()->Folders = folders;
  isSent_ = true;
  ++loads_;
  Begin();
  // The server keeps copies of `html` and `files`, as it asks long after this has returned. The
  // empty path is the page itself; any other is left to `files`, and without that there is nothing
  // to give.
  load(ContentServer()->Add(shownContent_.get(), [html, files](const std::string &path) -> std::optional<TContentFile> {
    if (path.empty()) return TContentFile{"text/html; charset=utf-8", html};
    return files ? files(path) : std::nullopt;
  }));
}

// Runs twice for a load of the program: from Navigate2 or ShowHtml, then from loadStarted. The
// second time state_ is Loading already and before_ must keep the older state, or Stay would
// return to Loading. The watch starts afresh each time.
void TIE4WebBrowser::Begin() {
  if (state_ != Loading) before_ = state_;
  state_ = Loading;
  failure_->hide();
  watch_->start(timeout_);
}

// The order matters: state_ is set first, so that Change sends the gathered changes and doesn't
// gather them again, and they are sent before the waiting functions run their own scripts. After a
// failure Change drops them.
void TIE4WebBrowser::End(bool loaded) {
  // A success that comes after the watch has given up is too late; the failure has been told.
  if (state_ != Loading && loaded) return;
  watch_->stop();
  isSent_ = false;
  state_ = loaded ? Loaded : Failed;
  marks_ = 0;
  if (!loaded) TellFailure();
  // Keys go to the focus proxy, not to this view, and the engine may have put another one in place
  // with the new page. Installing the filter twice on the same object does no harm: Qt keeps it
  // once.
  if (focusProxy()) focusProxy()->installEventFilter(this);
  ShowHintZones(THintZones::Instance().AreShown());
  Change(std::exchange(changes_, {}));
  // The list is emptied before the first call, so a function that begins a new load and waits for
  // it lands in the next list and not in the one being walked.
  for (const auto &then : std::exchange(waiting_, {})) then(loaded);
  emit OnDocumentComplete(loaded);
}

/// The page wanted to go elsewhere and didn't: what was there is there still.
void TIE4WebBrowser::Stay() {
  // While a load of the program is under way, the refusal of some other one must not end it; its
  // own end or the watch will.
  if (isSent_ || state_ != Loading) return;
  watch_->stop();
  state_ = before_;
  // If nothing was ever loaded, state_ is Empty again and Change puts these back into changes_ for
  // the first page.
  Change(std::exchange(changes_, {}));
  for (const auto &then : std::exchange(waiting_, {})) then(state_ == Loaded);
}

void TIE4WebBrowser::TellFailure() {
  // RemoveQuery keeps what follows the "?" of an address out of the log.
  qWarning("page not loaded: %s", qPrintable(page_->requestedUrl().toString(QUrl::RemoveQuery)));
  failure_->SetCaption(QString::fromStdString(Loc("qsPageNotShown")));
  failure_->raise();
  failure_->show();
}

/// Files have no sense in these pages, and the engine breaks down over a list without any.
void TIE4WebBrowser::dragEnterEvent(QDragEnterEvent *event) {
  event->mimeData()->hasUrls() ? event->ignore() : QWebEngineView::dragEnterEvent(event);
}

void TIE4WebBrowser::resizeEvent(QResizeEvent *event) {
  QWebEngineView::resizeEvent(event);
  // The label is in no layout, so it has to follow the view's size by hand.
  failure_->setGeometry(rect());
}

// End calls this for each page, as a new document begins without the class. The second argument of
// toggle sets the class outright, so repeated calls don't flip it.
void TIE4WebBrowser::ShowHintZones(bool shown) {
  if (state_ == Loaded && page_->url().scheme() == "app")
    page_->runJavaScript(
        QString("document.documentElement.classList.toggle('no-hints', %1)").arg(shown ? "false" : "true"));
}

void TIE4WebBrowser::Change(const TPageChanges &changes) {
  // Gathered in order until End or Stay hands them on; after a failure there is no page to take
  // them.
  if (state_ == Loading || state_ == Empty) return changes_.Append(changes);
  if (state_ == Failed || changes.IsEmpty()) return;
  page_->runJavaScript("__program.change(" + AsScript(changes.Json()) + ")");
}

void TIE4WebBrowser::WhenReady(std::function<void(bool)> then) {
  if (state_ == Loading) waiting_.push_back(std::move(then));
  else then(state_ == Loaded);
}

// Without a page `then` is called directly, with an empty value, and may thus run before this
// returns; a real result comes later.
void TIE4WebBrowser::RunScript(const std::string &script, std::function<void(const TPageValue &)> then) {
  WhenReady([this, script, then = std::move(then)](bool loaded) {
    if (!loaded) return then ? then({}) : void();
    if (!then) return page_->runJavaScript(QString::fromStdString(script));
    // Where the page's own scripts are off, the program's need a world of their own.
    const auto world = page_->settings()->testAttribute(QWebEngineSettings::JavascriptEnabled)
                           ? QWebEngineScript::MainWorld
                           : QWebEngineScript::ApplicationWorld;
    // The answer may come when the view is gone, and `then` is dropped in that case. Otherwise it
    // is posted, so it runs from the event loop and not inside the engine's callback.
    page_->runJavaScript(QString::fromStdString(script), world, [view = QPointer(this), then](const QVariant &result) {
      if (view) QTimer::singleShot(0, view, [then, result] { then(QJsonValue::fromVariant(result)); });
    });
  });
}

/// Escape leaves a dialog, also while its page has the keyboard.
static bool LeavesDialog(QWidget &window, const QEvent &event) {
  return event.type() == QEvent::KeyPress && static_cast<const QKeyEvent &>(event).matches(QKeySequence::Cancel) &&
         qobject_cast<QDialog *>(&window);
}

bool TIE4WebBrowser::eventFilter(QObject *object, QEvent *event) {
  if (LeavesDialog(*window(), *event)) {
    // The clone belongs to the event queue, which deletes it. Returning true keeps the key from
    // the page, so it isn't handled twice.
    QCoreApplication::postEvent(window(), event->clone());
    return true;
  }
  // Marks are left out, or each AwaitKeys would give the next one a reason to wait.
  isTouched_ |= event->type() == QEvent::InputMethod || (event->type() == QEvent::KeyPress && !IsMark(*event));
  return QWebEngineView::eventFilter(object, event);
}

// A mark is sent behind the typed keys, and once the page has counted it, the keys before it have
// arrived too. With marks_ at 3 an answer of 2 asks again, and 3 ends the wait. Where dialogs are
// forbidden no event loop may run either, so it returns at once and isTouched_ stays set for a
// later call.
void TIE4WebBrowser::AwaitKeys() {
  if (TNoDialogs::AreForbidden() || state_ != Loaded || !std::exchange(isTouched_, false)) return;
  const bool isMarked = PressMark(focusProxy());
  isTouched_ = false;
  marks_ += isMarked;
  QEventLoop loop;
  const QDeadlineTimer longest(LongestWait);
  // The wait may be over long before the loop returns: a dialog that opened meanwhile holds it.
  const auto look = std::make_shared<std::function<void()>>();
  *look = [this, longest, loop = QPointer(&loop), again = std::weak_ptr(look)] {
    RunScript("__program.marks()", [=, this](const TPageValue &marks) {
      const auto next = again.lock();
      if (next && marks.Integer() < marks_ && state_ == Loaded && !longest.hasExpired()) return (*next)();
      marks_ = std::min(marks_, marks.Integer()); // one that got lost isn't waited for again
      if (loop) loop->quit();
    });
  };
  (*look)();
  QTimer::singleShot(LongestWait, &loop, &QEventLoop::quit); // a page that is held up itself never answers
  // RunScript posts its answer, so quit can't come before the loop runs. The person's input is
  // held back until it ends.
  loop.exec(QEventLoop::ExcludeUserInputEvents);
}

void TIE4WebBrowser::CallEvent(const std::string &property, const std::vector<TPageValue> &arguments,
                               std::function<void(bool, const TPageValue &)> then) {
  QJsonArray list;
  for (const auto &argument : arguments) list.append(argument.Json());
  // A list of the name and the list of arguments, which the script spreads:
  // fire(...["name",[1,2]]) is fire("name",[1,2]).
  const auto call = AsScript({TPageValue(property).Json(), list});
  RunScript("__program.fire(..." + call.toStdString() + ")", [then = std::move(then)](const TPageValue &result) {
    // Only an object counts as an answer, with the result under "r". A failed script gives an
    // empty value and so false.
    if (then) then(result.Json().isObject(), result.Json()["r"]);
  });
}

void TIE4WebBrowser::TakePicture(int width, std::function<void(const QImage &)> then) {
  WhenReady([this, width, then = std::move(then)](bool loaded) {
    if (!loaded) return then({});
    settings()->setAttribute(QWebEngineSettings::ShowScrollBars, false); // they would lie over the end
    if (!isVisible()) {
      // A hidden view isn't painted, so it is shown, but without a window on the screen.
      setAttribute(Qt::WA_DontShowOnScreen);
      show();
    }
    resize(width, height());
    // Laid out anew at this width before its height is asked for.
    QTimer::singleShot(50, this, [this, then] {
      RunScript(AddEndLine, [this, then](const TPageValue &height) {
        // A page 1200 high gets a view of 1204, leaving the line below the content. Longer pages
        // are cut at HighestPicture.
        resize(size().width(), std::clamp(height.Integer(), 1, HighestPicture) + EndLine);
        TakePainted({}, MostPaintTimes, then);
      });
    });
  });
}

/// The page is painted at its new height at some time, and some pictures in it still later: until nothing changes any more.
void TIE4WebBrowser::TakePainted(const QImage &before, int tries, std::function<void(const QImage &)> then) {
  const QImage picture = grab().toImage();
  if (tries == 0 || (picture == before && ShowsEndLine(picture))) {
    RunScript(RemoveEndLine);
    return then(picture.copy(0, 0, picture.width(), picture.height() - EndLineOf(picture)));
  }
  QTimer::singleShot(PaintTime, this,
                     [this, picture, tries, then = std::move(then)] { TakePainted(picture, tries - 1, then); });
}

void TIE4WebBrowser::OnBeforeNavigate2(std::function<bool(const std::string &)> may) {
  page_->MayNavigate = [may = std::move(may)](const QUrl &url) { return may(url.toString().toStdString()); };
}

void TIE4WebBrowser::OnNewWindow2(std::function<void(const std::string &)> open) {
  page_->OnNewWindow = [open = std::move(open)](const QUrl &url) { open(url.toString().toStdString()); };
}

QAction *TIE4WebBrowser::MakeEditAction(const char *key, const char *icon, QWebEnginePage::WebAction action,
                                        const QString &shortcut) {
  const auto item = new QAction(Icon(icon), "", this);
  // Kept as a property and not set as a shortcut of the action, which would take the key away from
  // the page.
  item->setProperty("shortcut", shortcut); // which the page hears itself
  const QAction *own = page_->action(action);
  item->setEnabled(own->isEnabled());
  // The page's own action knows whether it can be done now; this one follows it and passes the
  // click on.
  connect(own, &QAction::changed, item, [item, own] { item->setEnabled(own->isEnabled()); });
  connect(item, &QAction::triggered, this, [this, action] {
    if (action != QWebEnginePage::Paste || ClipboardAnswers()) page_->triggerAction(action);
  });
  editActions_.emplace_back(item, key);
  return item;
}

// The actions are made once, at the first call, but their texts are set at every call, so they
// follow the language that Loc answers in. What stands behind the tab is shown in the menu's
// column for shortcuts.
std::vector<QAction *> TIE4WebBrowser::EditActions() {
  if (editActions_.empty()) {
    const auto keys = [](QKeySequence::StandardKey key) {
      return QKeySequence(key).toString(QKeySequence::NativeText);
    };
    MakeEditAction("qsUndo", "arrow-u-up-left", QWebEnginePage::Undo, keys(QKeySequence::Undo));
    editActions_.emplace_back(nullptr, "");
    MakeEditAction("qsCut", "scissors", QWebEnginePage::Cut, keys(QKeySequence::Cut));
    MakeEditAction("qsCopy", "copy", QWebEnginePage::Copy, keys(QKeySequence::Copy));
    MakeEditAction("qsPaste", "clipboard-text", QWebEnginePage::Paste, keys(QKeySequence::Paste));
    const QAction *cut = page_->action(QWebEnginePage::Cut);
    const auto remove = new QAction(Icon("trash"), "", this);
    remove->setEnabled(cut->isEnabled());
    // Deleting is possible where cutting is, so it follows the state of Cut.
    connect(cut, &QAction::changed, remove, [remove, cut] { remove->setEnabled(cut->isEnabled()); });
    connect(remove, &QAction::triggered, this, [this] { RunScript("document.execCommand('delete')"); });
    editActions_.emplace_back(remove, "MainForm.TBXItem6.caption");
    editActions_.emplace_back(nullptr, "");
    MakeEditAction("qsSelectAll", "selection-all", QWebEnginePage::SelectAll, keys(QKeySequence::SelectAll));
  }
  std::vector<QAction *> actions;
  for (const auto &[action, key] : editActions_) {
    if (action) action->setText(QString::fromStdString(Loc(key)) + "\t" + action->property("shortcut").toString());
    actions.push_back(action);
  }
  return actions;
}

QMenu *TIE4WebBrowser::EditMenu(const std::string &box) {
  const auto request = lastContextMenuRequest();
  const bool editable = request && request->isContentEditable();
  // Neither a field nor a selection: no menu, which PopUp accepts as null.
  if (!editable && !page_->hasSelection()) return nullptr;
  const auto menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  if (editable && OnBoxMenu)
    OnBoxMenu(*menu, box, [this](const std::string &text) {
      // The text goes in as the only entry of a JSON list and is taken out with [0], which leaves
      // quotes and line breaks in it to the JSON writer.
      const QString script = "document.execCommand('insertText', false, %1[0])";
      RunScript(script.arg(QString(QJsonDocument(QJsonArray{QString::fromStdString(text)}).toJson())).toStdString());
    });
  if (!menu->isEmpty()) menu->addSeparator();
  // A field shows all actions, greyed where they can't be done; a mere selection shows only those
  // that can. QMenu folds separators that end up side by side.
  for (QAction *action : EditActions())
    if (!action) menu->addSeparator();
    else if (editable || action->isEnabled()) menu->addAction(action);
  return menu;
}

void TIE4WebBrowser::PopUp(QMenu *menu, const QPoint &at) {
  if (menu) menu->popup(mapToGlobal(at));
}

void TIE4WebBrowser::contextMenuEvent(QContextMenuEvent *event) {
  // The event is gone when this runs, so its place is copied. OnContextMenu replaces the whole
  // menu; the id of the box is asked from the page only when OnBoxMenu needs it.
  QTimer::singleShot(0, this, [this, at = event->pos()] {
    if (OnContextMenu) return PopUp(OnContextMenu(at), at);
    if (!OnBoxMenu) return PopUp(EditMenu(""), at);
    RunScript("document.activeElement ? document.activeElement.id : ''",
              [this, at](const TPageValue &box) { PopUp(EditMenu(box.Text()), at); });
  });
}

// Light and dark: the page takes its style sheet again, one that is still loading as soon as it is there.
void TIE4WebBrowser::changeEvent(QEvent *event) {
  QWebEngineView::changeEvent(event);
  if (event->type() != QEvent::PaletteChange) return;
  WhenReady([this](bool loaded) {
    if (!loaded || page_->url().scheme() != "app") return;
    page_->setBackgroundColor(Colors().window);
    // A changed query makes it a new address, so the sheet is fetched again. The old query is cut
    // off first, so "a.css?1" becomes "a.css?2" and doesn't grow.
    page_->runJavaScript("for (const l of document.querySelectorAll('link[rel=stylesheet]'))"
                         " l.href = l.href.split('?')[0] + '?' + Date.now()");
  });
}
