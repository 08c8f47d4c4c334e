#include "editor/windows/Editor.h"
#include "base/Files.h"
#include "editor/windows/EditorPage.h"
#include "editor/windows/EditorPaste.h"
#include "shared/Strings.h"
#include "ui/web/PageServer.h"
#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QDrag>
#include <QDropEvent>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QKeyEvent>
#include <QMimeData>
#include <QMimeDatabase>
#include <QPointer>
#include <QScopedValueRollback>
#include <QThread>
#include <QTimer>
#include <QWebEngineScript>
#include <atomic>
#include <csignal>
#include <unistd.h>

namespace {

constexpr int LongestWait = 3000;                // milliseconds without a word to the person, for the page to answer
constexpr int LongestKeys = 1000;                // for keys to arrive at a page that isn't at work
constexpr int EditPause = 700;                   // after the last key, before the source is taken
constexpr int LongestTyping = 5000;              // without such a pause: what a page that breaks down takes along
constexpr int QuietTime = 180'000;               // after which a breakdown has nothing to do with the last one
constexpr int ScriptPause = 1000;                // in which the scripts of a page that is there have begun
constexpr int64_t MostMemory = int64_t{2} << 30; // bytes; a few lines of a drawing may unfold to more
constexpr int MemoryPause = 2000;                // between two looks at how much the page takes
constexpr int MovePause = 15;                    // a key moves the caret several times
constexpr int HearingPause = 30;                 // between two questions to a page that doesn't hear keys yet

/// The colour that the copied words stood on, and their page's rules for small screens. They may be pasted into another page,
/// so it belongs to the clipboard.
constexpr const char *CopiedLooks = "CopiedLooks";

QString AsScript(const QJsonArray &values) {
  return QString::fromUtf8(QJsonDocument(values).toJson(QJsonDocument::Compact));
}

/// A text as a literal, however long.
QString Literal(const std::string &text) { return AsScript({QString::fromStdString(text)}) + "[0]"; }

TEditorElement ReadElement(const QJsonValue &value) {
  TEditorElement element{value["id"].toInt(), value["name"].toString().toStdString(), {}};
  const QJsonObject attributes = value["attributes"].toObject();
  for (auto i = attributes.begin(); i != attributes.end(); ++i)
    element.Attributes[i.key().toStdString()] = i->toString().toStdString();
  return element;
}

/// The drag ends with its event; what it held is used later.
std::shared_ptr<QMimeData> Copy(const QMimeData &data) {
  auto copy = std::make_shared<QMimeData>();
  for (const QString &format : data.formats()) copy->setData(format, data.data(format));
  if (data.hasImage()) copy->setImageData(data.imageData());
  return copy;
}

int64_t MemoryOf(int64_t process) {
  const std::vector<std::string> pages =
      StringToList(ReadFileIfExists("/proc/" + std::to_string(process) + "/statm").value_or(""), ' ');
  return pages.size() > 1 ? std::stoll(pages[1]) * sysconf(_SC_PAGESIZE) : 0;
}

/// As a page names it. What it writes is told beside it.
QString NameOf(const QKeyEvent &key) {
  static const std::map<int, const char *> names{
      {Qt::Key_Return, "Enter"},   {Qt::Key_Enter, "Enter"},      {Qt::Key_Backspace, "Backspace"},
      {Qt::Key_Delete, "Delete"},  {Qt::Key_Tab, "Tab"},          {Qt::Key_Backtab, "Tab"},
      {Qt::Key_Left, "ArrowLeft"}, {Qt::Key_Right, "ArrowRight"}, {Qt::Key_Up, "ArrowUp"},
      {Qt::Key_Down, "ArrowDown"}, {Qt::Key_Home, "Home"},        {Qt::Key_End, "End"}};
  const auto name = names.find(key.key());
  if (name != names.end()) return name->second;
  return key.modifiers().testFlag(Qt::ControlModifier) ? QKeySequence(key.key()).toString().toLower() : QString();
}

QString Written(const QKeyEvent &key) {
  const QString text = key.modifiers().testFlag(Qt::ControlModifier) ? QString() : key.text();
  return !text.isEmpty() && (text[0].isPrint() || text[0].isSurrogate()) ? text : QString();
}

/// Edits of texts and attributes can't change what the tags around them mean.
bool NeedsCheck(const std::vector<TSourceDifference> &differences) {
  for (const auto &difference : differences)
    if (difference.Parts.size() != 1 || (!difference.Parts[0].Old && difference.Parts[0].Attributes.empty()))
      return true;
  return false;
}

QJsonObject JsonOf(const TAttributeChanges::mapped_type &attributes) {
  QJsonObject values;
  for (const auto &[name, value] : attributes)
    values[QString::fromStdString(name)] = value ? QJsonValue(QString::fromStdString(*value)) : QJsonValue();
  return values;
}

QJsonObject JsonOf(const TAttributeChanges &changes) {
  QJsonObject all;
  for (const auto &[id, attributes] : changes) all[QString::number(id)] = JsonOf(attributes);
  return all;
}

bool IsClick(const QEvent &event) {
  return event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick;
}

} // namespace

const TEditorElement *TEditorState::Around(std::string_view name) const {
  for (const TEditorElement &element : Path)
    if (element.Name == name) return &element;
  return nullptr;
}

const TEditorElement *TEditorState::Cell() const {
  for (const TEditorElement &element : Path)
    if (element.Name == "td" || element.Name == "th") return &element;
  return nullptr;
}

Editor::Editor(QWidget *parent)
    : QWebEngineView(parent), page_(new TEditorPage(this)), waitingRoom_(new QWidget(this)) {
  setObjectName("Editor");
  setPage(page_);
  waitingRoom_->setAttribute(Qt::WA_InputMethodEnabled);
  waitingRoom_->resize(1, 1);
  if (!focusProxy()) setFocusProxy(waitingRoom_); // until the first page brings its widget
  setAcceptDrops(true);
  connect(page_, &TEditorPage::Told, this, &Editor::Hear);
  for (QTimer *timer : {&pause_, &moved_, &hearing_}) timer->setSingleShot(true);
  hearing_.setInterval(HearingPause);
  connect(&hearing_, &QTimer::timeout, this, &Editor::AskWhetherItHears);
  pause_.setInterval(EditPause);
  moved_.setInterval(MovePause);
  connect(&moved_, &QTimer::timeout, this, &Editor::AskState);
  connect(&pause_, &QTimer::timeout, this, [this] {
    if (modified_) GetSource([this](const std::string &html) { emit SourceChanged(html); });
  });
  // After a breakdown the engine may show the page without its scripts.
  connect(page_, &QWebEnginePage::loadFinished, this, [this] {
    QTimer::singleShot(ScriptPause, this, [this, document = document_] {
      if (ready_ || document != document_ || ++breakdowns_ > MostBreakdowns) return;
      isLoading_ = false;
      Load();
    });
  });
  connect(page_, &QWebEnginePage::renderProcessTerminated, this, &Editor::BringBack, Qt::QueuedConnection);
  const auto memory = new QTimer(this);
  connect(memory, &QTimer::timeout, this, [this] {
    if (MemoryOf(page_->renderProcessPid()) > MostMemory) Restart();
  });
  memory->start(MemoryPause);
  connect(QApplication::clipboard(), &QClipboard::dataChanged, this, &Editor::CleanClipboard, Qt::QueuedConnection);
}

// The page lives a little longer than this object; its last signals must not arrive here.
Editor::~Editor() { page_->disconnect(this); }

void Editor::SetSource(std::string html) {
  before_.clear();
  after_.clear();
  ShowSource(std::move(html));
}

void Editor::ShowSource(std::string html) {
  map_ = std::make_shared<TSourceMap>(std::move(html));
  taken_ = map_->Source();
  breakdowns_ = 0;
  Load();
}

void Editor::ChangeSource(std::string html) {
  // The kind of the page can't change while it is shown.
  const auto beginning = [](const TSourceMap &map) {
    const std::string &source = map.Source();
    return std::string_view(source).substr(0,
                                           std::min(source.find('<', source.starts_with("<!") ? 1 : 0), source.size()));
  };
  const auto map = std::make_shared<TSourceMap>(html);
  if (!ready_ || !map_) return SetSource(std::move(html));
  KeepUndone();
  if (beginning(*map) != beginning(*map_)) {
    before_.push_back(taken_);
    return ShowSource(std::move(html));
  }
  const QString old = std::exchange(isMapped_, true) ? "" : "editor.lateMap = " + MapScript() + ";";
  map_ = map;
  taken_ = std::move(html);
  source_ = int(sources_.size());
  sources_.push_back(map);
  ++edits_;
  pause_.stop();
  modified_ = isTouched_ = false;
  page_->runJavaScript(old + "editor.showSource(" + Literal(map->Shown(origin_)) + "," + QString::number(source_) +
                           "," + MapScript() + "); 0",
                       QWebEngineScript::ApplicationWorld);
  hears_ = false; // keys that overtake the script would go with the old text
  AskWhetherItHears();
}

/// Finds the parts of the source in the page, when somebody asks for it.
QString Editor::MapScript() const {
  return "() => editor.map(" + Literal(map_->Numbered(origin_)) + "," + QString::number(map_->Count()) + ")";
}

void Editor::BringBack() {
  isLoading_ = isReplaced_ = ready_ = false;
  if (!map_) return;
  if (broken_.isValid() && broken_.elapsed() > QuietTime) breakdowns_ = 0;
  broken_.start();
  if (++breakdowns_ <= MostBreakdowns) {
    map_ = std::make_shared<TSourceMap>(taken_);
    Load();
  }
  emit Restarted();
}

void Editor::Restart() {
  if (const auto process = page_->renderProcessPid(); process > 0) kill(pid_t(process), SIGKILL);
}

void Editor::Load() {
  ready_ = modified_ = isTouched_ = isMapped_ = isLeaving_ = false;
  sources_ = {map_};
  source_ = 0;
  pause_.stop();
  hears_ = false;
  stateText_.clear();
  TakeKeys();
  emit LinkHovered(""); // the mouse was over one of the former page
  if (std::exchange(isLoading_, true)) {
    isReplaced_ = true;
    constexpr int longest =
        5'000; // ms for which a page without end, that nobody wants any more, keeps the next one waiting
    QTimer::singleShot(longest, this, [this, document = document_] {
      if (isLoading_ && document == document_) Restart();
    });
    return;
  }
  page_->Filter()->Folders = ShowsPictures() ? Folders : std::vector<std::string>();
  page_->UseScripts(scripts_, ++document_, showBorders_, showDetails_);
  content_ = std::make_unique<QObject>();
  const QUrl url = ContentServer()->Add(content_.get(), [this](const std::string &path) -> std::optional<TContentFile> {
    if (path.empty()) return TContentFile{"text/html; charset=utf-8", map_->Shown(origin_)};
    const std::string address = AddressFromEditor(path);
    const std::string file = address.empty() || !ObjectFile || !ShowsPictures() ? "" : ObjectFile(address);
    if (file.empty() || !FileExists(file)) return {};
    return TContentFile{QMimeDatabase().mimeTypeForFile(QString::fromStdString(file)).name().toStdString(),
                        ReadFile(file)};
  });
  origin_ = url.toString(QUrl::StripTrailingSlash | QUrl::RemovePath).toStdString();
  // Its own forms and "refresh" would bring the page back as it was before people wrote there.
  page_->MayNavigate = [isAsked = std::make_shared<bool>(false)](const QUrl &) {
    return !std::exchange(*isAsked, true);
  };
  load(url);
}

void Editor::Run(const char *name, const QJsonArray &arguments) {
  isTouched_ = true;
  const QString script = QString("editor.commands['%1'](...%2); 0").arg(name, AsScript(arguments));
  if (ready_) page_->runJavaScript(script, QWebEngineScript::ApplicationWorld);
  else
    waiting_.push_back([this, script, folders = Folders] { // another campaign's may be there by then
      if (folders == Folders) page_->runJavaScript(script, QWebEngineScript::ApplicationWorld);
    });
}

/// When the page has no more steps, the one before it comes back.
void Editor::Step(const char *command, TSources &from, TSources &to) {
  if (isLeaving_) return; // a key that is held: what the page has is being kept
  if (from.empty()) return Run(command);
  isTouched_ = true;
  Ask(QString("editor.commands.%1()").arg(command), [this, &from, &to, document = document_](const QVariant &isDone) {
    if (isDone.toBool() || std::exchange(isLeaving_, true)) return;
    GetSource([this, &from, &to, document](const std::string &html) {
      // The page goes, with all that could be done again there: its last state comes back behind its first one.
      Ask("editor.leave()", [this, &from, &to, document, html](const QVariant &) {
        GetSource([this, &from, &to, document, html](const std::string &last) {
          isLeaving_ = false;
          if (document != document_ || from.empty()) return Ask("editor.stay()", [](const QVariant &) {});
          if (last != html) to.push_back(last);
          to.push_back(html);
          ShowSource(std::move(from.back()));
          from.pop_back();
          emit SourceChanged(taken_);
        });
      });
    });
  });
}

/// One of these sources may hold all that was written: a letter that is typed now must not take it away for good.
void Editor::KeepUndone() {
  before_.insert(before_.end(), after_.rbegin(), after_.rend());
  after_.clear();
}

void Editor::Ask(const QString &script, std::function<void(const QVariant &)> then) {
  if (!ready_) return waiting_.push_back([this, script, then = std::move(then)] { Ask(script, then); });
  page_->runJavaScript(script, QWebEngineScript::ApplicationWorld,
                       [view = QPointer(this), then](const QVariant &answer) {
                         if (view) QTimer::singleShot(0, view, [then, answer] { then(answer); });
                       });
}

// What the page tells

void Editor::OnTold(const std::string &kind, std::function<void(const QJsonValue &)> told) {
  told_[kind] = std::move(told);
}

void Editor::Hear(const std::string &kind, const QJsonValue &value) {
  if (kind == "ready") {
    isLoading_ = false;
    if (std::exchange(isReplaced_, false)) return Load();
    ready_ = true;
    // Who waits for it goes on writing there; whoever has gone elsewhere stays there.
    if (window()->focusWidget() == waitingRoom_) setFocus();
    AskWhetherItHears();
    for (const auto &work : std::exchange(waiting_, {})) work();
    emit Ready();
  } else if (kind == "clicked") {
    if (click_ && isClickSent_) NextTurn();
  } else if (kind == "copied") {
    copiedLinks_.clear();
    QApplication::clipboard()->setProperty(CopiedLooks, value["looks"].toObject());
    const QJsonObject links = value["links"].toObject();
    for (auto link = links.begin(); link != links.end(); ++link)
      if (const QString written = link.value().toString(); link.key() != written)
        copiedLinks_[link.key().toHtmlEscaped()] = written.toHtmlEscaped();
    CleanClipboard();
  } else if (kind == "moved") {
    moved_.start();
  } else if (kind == "edited") {
    ++edits_;
    KeepUndone();
    if (!pause_.isActive()) typing_.start();
    if (!pause_.isActive() || typing_.elapsed() < LongestTyping) pause_.start();
    if (!std::exchange(modified_, true)) emit ModifiedChanged();
  } else if (kind == "resized") {
    emit ImageResized(value["id"].toInt(), value["width"].toInt(), value["height"].toInt());
  } else if (kind == "mark") {
    if (value.toBool()) Hears();
    else if (afterKeys_) std::exchange(afterKeys_, {})();
  } else if (kind == "return") {
    value.toBool() ? Undo() : Redo();
  } else if (kind == "hover") {
    emit LinkHovered(value.toString());
  } else if (kind == "dblclick") {
    emit DoubleClicked(ReadElement(value));
  } else if (kind == "paste") {
    emit PasteWanted(value == "Marked"          ? Pasted::Marked
                     : value == "ClipboardText" ? Pasted::ClipboardText
                                                : Pasted::Clipboard);
  } else if (const auto told = told_.find(kind); told != told_.end()) {
    told->second(value);
  }
}

// Keys that come too early. Each page has a widget of its own, which is there a moment after the page was asked for, and
// drops keys until it has painted something.

/// The focus waits where it stays when the old page goes.
void Editor::TakeKeys() {
  if (focusProxy() && window()->focusWidget() == focusProxy()) waitingRoom_->setFocus(); // perhaps behind a dialog
}

/// In sight again it is deaf for a moment, too.
void Editor::hideEvent(QHideEvent *event) {
  hears_ = false;
  QWebEngineView::hideEvent(event);
}

void Editor::AskWhetherItHears() {
  if (hears_ || !ready_ || !focusProxy()->hasFocus()) return;       // the next focus asks again
  QKeyEvent mark(QEvent::KeyPress, Qt::Key_F24, Qt::ShiftModifier); // the shift tells it from PressMark's
  QApplication::sendEvent(focusProxy(), &mark);
  hearing_.start();
}

/// The next keys may go there by themselves when all those before have arrived.
void Editor::Hears() {
  Ask("0", [this, document = document_, keys = earlyKeys_](const QVariant &) {
    if (document != document_ || hears_) return;
    if (keys != earlyKeys_) return Hears();
    hears_ = true;
  });
}

/// True for one that is kept for the page.
bool Editor::KeepEarly(const QEvent &event) {
  if (event.type() == QEvent::InputMethod) {
    const QString text = static_cast<const QInputMethodEvent &>(event).commitString();
    if (!text.isEmpty()) Run("Key", {"", false, false, text});
  } else {
    const auto &key = static_cast<const QKeyEvent &>(event);
    const QString name = NameOf(key), text = Written(key);
    const bool isCommand = key.modifiers().testFlag(Qt::ControlModifier);
    if (key.matches(QKeySequence::Paste)) emit PasteWanted(Pasted::Clipboard);
    else if (key.matches(QKeySequence::SelectAll)) SelectAll();
    else if (isCommand || !name.isEmpty() || !text.isEmpty())
      Run("Key", {name, key.modifiers().testFlag(Qt::ShiftModifier), isCommand, text});
  }
  ++earlyKeys_;
  return true;
}

// Scripts and clicks overtake each other. While the page gets keys by scripts a click waits for the keys before it, and
// the keys behind it wait for the click.

bool Editor::WaitsForTurn(QEvent &event) {
  const bool isKey = event.type() == QEvent::KeyPress || event.type() == QEvent::KeyRelease;
  const bool isInput =
      isKey || IsClick(event) || event.type() == QEvent::MouseButtonRelease || event.type() == QEvent::InputMethod;
  if (event.type() == QEvent::ShortcutOverride && ((click_ && !isSending_) || (!hears_ && map_))) {
    HoldShortcut(event);
    return true;
  }
  if (isSending_ || !isInput || (isKey && static_cast<const QKeyEvent &>(event).key() == Qt::Key_F24)) return false;
  if (!click_ && (hears_ || !map_ || !IsClick(event))) return false;
  turns_.emplace_back(event.clone());
  isTouched_ = true;
  if (!click_) NextTurn();
  return true;
}

void Editor::NextTurn() {
  const auto send = [this](QEvent &event) {
    const QScopedValueRollback sending(isSending_, true);
    SendInput(focusProxy(), event);
  };
  click_.reset();
  while (!click_ && !turns_.empty()) {
    const std::shared_ptr<QEvent> event = turns_.front();
    turns_.pop_front();
    if (hears_ || !IsClick(*event)) {
      send(*event);
      continue;
    }
    click_ = event;
    isClickSent_ = false;
    Ask("0", [this, event, send](const QVariant &) { // the keys before it are there
      if (click_ != event) return;
      isClickSent_ = true;
      send(*event);
      QTimer::singleShot(LongestKeys, this, [this, event] {
        if (click_ == event) NextTurn();
      });
    });
  }
}

/// Somebody reads the page now.
void Editor::EndTurns() {
  QElapsedTimer time;
  time.start();
  while (isVisible() && click_ && time.elapsed() < LongestKeys)
    QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
  // Out of sight no click arrives any more.
  if (click_) turns_.push_front(std::exchange(click_, nullptr));
  for (const std::shared_ptr<QEvent> &event : std::exchange(turns_, {}))
    if (IsClick(*event)) CaretToPoint(static_cast<const QMouseEvent &>(*event).position().toPoint());
    else if (event->type() == QEvent::KeyPress || event->type() == QEvent::InputMethod) KeepEarly(*event);
}

void Editor::AskState() {
  Ask("editor.state()", [this](const QVariant &answer) {
    if (answer.toString().isEmpty() || answer.toString() == stateText_) return;
    stateText_ = answer.toString();
    ReadState(QJsonDocument::fromJson(stateText_.toUtf8()).object());
    emit DisplayChanged();
  });
}

void Editor::WithState(std::function<void()> then) {
  AskState();
  Ask("0", [then = std::move(then)](const QVariant &) { then(); });
}

void Editor::ReadState(const QJsonObject &state) {
  state_ = {};
  state_.Bold = state["bold"].toBool();
  state_.Italic = state["italic"].toBool();
  state_.Underline = state["underline"].toBool();
  state_.Numbering = state["numbering"].toBool();
  state_.Bullets = state["bullets"].toBool();
  state_.Justify = state["justify"].toInt();
  state_.FontName = state["font"].toString().toStdString();
  state_.FontHTMLSize = state["size"].toInt();
  state_.FontSizePx = state["px"].toDouble();
  state_.CanUndo = state["undo"].toBool() || !before_.empty();
  state_.CanRedo = state["redo"].toBool() || !after_.empty();
  state_.HasSelection = state["selected"].toBool();
  state_.SelText = state["text"].toString().toStdString();
  state_.IsImageSelected = state["picture"].toBool();
  state_.TableRows = state["table"]["rows"].toInt();
  state_.TableColumns = state["table"]["columns"].toInt();
  state_.SelectedCells = state["cells"].toInt();
  for (const QJsonValue element : state["path"].toArray()) state_.Path.push_back(ReadElement(element));
}

// The source

void Editor::GetSource(std::function<void(const std::string &)> then) {
  if (!map_) return then("");
  if (!ready_) return waiting_.push_back([this, then = std::move(then)] { GetSource(then); });
  if (!modified_) // the page may know more by now, but a large source isn't sent there for nothing
    return Ask(QString("editor.isEdited(%1)").arg(source_),
               [this, then = std::move(then), map = map_](const QVariant &edited) {
                 if (map == map_ && edited.toBool()) {
                   modified_ = true;
                   return GetSource(then);
                 }
                 isTouched_ = false;
                 then(taken_);
               });
  QString script;
  if (!std::exchange(isMapped_, true)) script += "editor.lateMap = " + MapScript() + ";";
  script += "JSON.stringify(editor.take(" + QString(SourceOptions.Preserve ? "false" : "true") + "))";
  Ask(script, [this, then = std::move(then), map = map_, edits = edits_, number = ++asked_](const QVariant &answer) {
    if (map != map_) return then(taken_); // another document is shown by now
    const int source = QJsonDocument::fromJson(answer.toString().toUtf8())[2].toInt();
    Merge(answer, [this, then, map, edits, number, source](const std::optional<std::string> &html) {
      if (html && map == map_ && number > answered_) {
        answered_ = number;
        source_ = source;
        taken_ = *html;
        if (edits == edits_) modified_ = isTouched_ = false;
      }
      then(taken_);
    });
  });
}

/// `answer`: [differences, or null for a page to be written anew; the page written anew, where it may be needed].
void Editor::Merge(const QVariant &answer, std::function<void(const std::optional<std::string> &)> then) {
  const QJsonArray taken = QJsonDocument::fromJson(answer.toString().toUtf8()).array();
  if (taken.isEmpty()) return then({}); // the page went away
  const auto differences = ReadDifferences(taken.at(0));
  const std::string written = taken.at(1).toString().toStdString();
  const auto map = sources_.at(size_t(taken.at(2).toInt()));
  const auto rewritten = [this, map, written] { return map->Rewritten(written, SourceOptions); };
  const auto merged = differences ? map->Merge(*differences, nullptr) : std::nullopt;
  if (!merged) return then(rewritten());
  const std::string result = *map->Merge(*differences, &SourceOptions);
  if (!NeedsCheck(*differences)) return then(result);
  Ask("editor.check(" + Literal(TSourceMap(*merged).Shown()) + ")",
      [then = std::move(then), rewritten, result](const QVariant &same) {
        then(same.toBool() ? result : rewritten());
      });
}

std::optional<std::string> Editor::GetSource(const TWait &wait) {
  EndTurns();
  const auto isThere = std::make_shared<std::atomic<bool>>(false);
  QEventLoop loop;
  const auto end = [isThere, loop = QPointer(&loop)] {
    *isThere = true;
    if (loop) loop->quit();
  };
  connect(this, &Editor::Restarted, &loop, end); // its answer won't come
  const auto ask = [this, end, isAsked = std::make_shared<bool>(false)] {
    if (!std::exchange(*isAsked, true)) GetSource([end](const std::string &) { end(); });
  };
  if (hears_ && isTouched_ && PressMark(focusProxy())) {
    afterKeys_ = ask;
    QTimer::singleShot(LongestKeys, &loop, ask); // another page may have come meanwhile
  } else ask();
  QTimer::singleShot(LongestWait, &loop, &QEventLoop::quit);
  if (!*isThere) loop.exec(QEventLoop::ExcludeUserInputEvents);
  if (!*isThere && wait)
    wait([isThere, own = thread()] {
      if (QThread::currentThread() == own) QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
      return bool(*isThere);
    });
  return *isThere ? std::optional(taken_) : std::nullopt;
}

// Commands

void Editor::CaretToPoint(const QPoint &place) {
  Run("CaretToPoint", {place.x() / zoomFactor(), place.y() / zoomFactor()});
}
void Editor::CutToClipboard() { page_->triggerAction(QWebEnginePage::Cut); }
void Editor::CopyToClipboard() { page_->triggerAction(QWebEnginePage::Copy); }

void Editor::Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool)> then) {
  const QJsonArray arguments{QString::fromStdString(text), fromStart, backward};
  Ask("editor.find(..." + AsScript(arguments) + ")",
      [then = std::move(then)](const QVariant &found) { then(found.toBool()); });
}

void Editor::InsertFragment(const std::string &html, const std::string &styles, bool isOwn) {
  Run("InsertFragment", {QString::fromStdString(html), QString::fromStdString(styles), isOwn,
                         QApplication::clipboard()->property(CopiedLooks).toJsonObject()});
}

void Editor::SetAttributes(const TAttributeChanges &changes) { Run("SetAttributes", {JsonOf(changes)}); }

void Editor::AddAttributes(int id, const TAttributeChanges::mapped_type &attributes) {
  Run("AddAttributes", {id, JsonOf(attributes)});
}

void Editor::FindElements(const std::string &selector, std::function<void(const std::vector<TEditorElement> &)> then) {
  AskElements("document.querySelectorAll(" + Literal(selector) + ")", std::move(then));
}

void Editor::FindSelectedCells(std::function<void(const std::vector<TEditorElement> &)> then) {
  AskElements("editor.selectedCells()", std::move(then));
}

void Editor::AskElements(const QString &list, std::function<void(const std::vector<TEditorElement> &)> then) {
  Ask("JSON.stringify([..." + list + "].map(editor.describe))", [then = std::move(then)](const QVariant &answer) {
    std::vector<TEditorElement> found;
    for (const QJsonValue element : QJsonDocument::fromJson(answer.toString().toUtf8()).array())
      found.push_back(ReadElement(element));
    then(found);
  });
}

void Editor::AskRoomAtCaret(int most, std::function<void(int width)> then) {
  Ask(QString("editor.roomAtCaret(%1)").arg(most),
      [then = std::move(then)](const QVariant &width) { then(width.toInt()); });
}

void Editor::InsertTable(int rows, int columns, const std::string &tableAttributes, const std::string &cellAttributes) {
  Run("InsertTable", {rows, columns, QString::fromStdString(tableAttributes), QString::fromStdString(cellAttributes)});
}

void Editor::AlterTable(int rows, int columns, const TAttributeChanges &changes) {
  Run("AlterTable", {rows, columns, JsonOf(changes)});
}

void Editor::SetShowBorders(bool shown) {
  showBorders_ = shown;
  Run("ShowBorders", {shown});
}

void Editor::SetShowDetails(bool shown) {
  showDetails_ = shown;
  Run("ShowDetails", {shown});
}

/// Copied pictures name the places where the editor gets them; other programs need their real addresses. Links get back theirs as
/// they are written. Those that a save may delete come along.
void Editor::CleanClipboard() {
  QClipboard *clipboard = QApplication::clipboard();
  const QMimeData *data = clipboard->ownsClipboard() ? clipboard->mimeData() : nullptr;
  if (!data || !data->hasHtml()) return;
  const QString html = WithOwnAddresses(data->html());
  const TCopiedPictures known = CopiedPictures(*data);
  TCopiedPictures pictures = known;
  ReadCopiedPictures(pictures, html, Folders);
  if (html == data->html() && pictures.size() == known.size()) return;
  const auto cleaned = new QMimeData;
  cleaned->setHtml(html);
  cleaned->setText(data->text());
  if (!pictures.isEmpty()) SetCopiedPictures(*cleaned, pictures);
  clipboard->setMimeData(cleaned);
}

/// Objects of the web have other addresses in the page.
QString Editor::WithOwnAddresses(const QString &copied) const {
  const QString link = "href=\"";
  QString html;
  qsizetype done = 0;
  for (qsizetype at = copied.indexOf(link); !copiedLinks_.empty() && at >= 0; at = copied.indexOf(link, done)) {
    at += link.size();
    const qsizetype end = copied.indexOf('"', at);
    if (end < 0) break;
    const auto known = copiedLinks_.find(copied.mid(at, end - at));
    html += QStringView(copied).mid(done, at - done);
    html += known == copiedLinks_.end() ? copied.mid(at, end - at) : known->second;
    done = end;
  }
  html += QStringView(copied).mid(done);
  const QString begin = QString::fromStdString(origin_) + "/web/";
  if (origin_.empty()) return html;
  for (qsizetype at = html.indexOf(begin); at >= 0; at = html.indexOf(begin, at + 1)) {
    qsizetype end = at + begin.size();
    while (end < html.size() && (html[end].isLetterOrNumber() || QString("%-._").contains(html[end]))) ++end;
    const QString address = html.mid(at + begin.size(), end - at - begin.size());
    html.replace(at, end - at, QString::fromUtf8(QByteArray::fromPercentEncoding(address.toUtf8())).toHtmlEscaped());
  }
  return html;
}

void Editor::SelectedHtml(std::function<void(const std::string &, bool)> then) {
  // A triple click chooses up to the start of the next block, perhaps in another cell: that start isn't meant.
  Ask(R"((() => {
        const selection = document.getSelection(), part = document.createElement('div');
        if (selection.isCollapsed) return '';
        editor.chooseWholeFields();
        const parts = editor.partsForSome();
        if (parts) return parts;
        const range = selection.getRangeAt(0), all = document.createTreeWalker(document.body);
        let last = null;
        for (let n; n = all.nextNode();)
          if (range.intersectsNode(n) && (n.nodeName == 'IMG' || n.data?.trim() && (n != range.endContainer || range.endOffset)))
            last = n;
        if (last?.data && last != range.endContainer) range.setEnd(last, last.length);
        part.append(range.cloneContents());
        selection.setBaseAndExtent(range.startContainer, range.startOffset, range.endContainer, range.endOffset);
        return part.innerHTML;
      })())",
      [this, then = std::move(then)](const QVariant &chosen) {
        const QVariantMap parts = chosen.toMap();
        const QString html = parts.isEmpty() ? chosen.toString() : parts["html"].toString();
        then(WithBareFields(WithOwnAddresses(html).toStdString()), parts["isMore"].toBool());
      });
}

// Events

/// The click has moved the caret: the menu is for what stands there now.
void Editor::contextMenuEvent(QContextMenuEvent *event) {
  QTimer::singleShot(
      0, this, [this, place = event->globalPos()] { WithState([this, place] { emit ContextMenuWanted(place); }); });
}

void Editor::dragEnterEvent(QDragEnterEvent *event) {
  const auto source = qobject_cast<QWidget *>(event->source());
  isForeignDrag_ = !source || (source != this && !isAncestorOf(source));
  if (isForeignDrag_) event->acceptProposedAction();
  else QWebEngineView::dragEnterEvent(event);
}

void Editor::dragMoveEvent(QDragMoveEvent *event) {
  // A quick hand has let go before the engine begins: the next click would move the text.
  if (!isForeignDrag_ && event->buttons() == Qt::NoButton) return QDrag::cancel();
  if (!isForeignDrag_) return QWebEngineView::dragMoveEvent(event);
  event->acceptProposedAction();
  CaretToPoint(event->position().toPoint());
}

void Editor::dropEvent(QDropEvent *event) {
  if (!isForeignDrag_) return QWebEngineView::dropEvent(event);
  event->setDropAction(Qt::CopyAction);
  event->accept();
  CaretToPoint(event->position().toPoint());
  setFocus();
  QTimer::singleShot(0, this, [this, data = Copy(*event->mimeData())] { emit Dropped(data); });
}

void Editor::childEvent(QChildEvent *event) {
  if (event->added()) event->child()->installEventFilter(this); // the page's own widget is one of them
  QWebEngineView::childEvent(event);
}

/// A letter with Alt that no menu has: the engine would write it.
static bool IsForMenus(const QKeyEvent &key) {
  return key.modifiers().testFlag(Qt::AltModifier) && !key.modifiers().testFlag(Qt::ControlModifier) &&
         !key.text().isEmpty() && key.text()[0].isPrint();
}

bool Editor::eventFilter(QObject *object, QEvent *event) {
  if (object != focusProxy() && object != waitingRoom_) return QWebEngineView::eventFilter(object, event);
  if (event->type() == QEvent::KeyPress && IsForMenus(*static_cast<QKeyEvent *>(event))) return true;
  if (WaitsForTurn(*event)) return true;
  const bool isMark = event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_F24;
  const bool isKey = !isMark && (event->type() == QEvent::KeyPress || event->type() == QEvent::InputMethod);
  if (isKey && !hears_ && map_ && KeepEarly(*event)) return true;
  if (isKey) isTouched_ = true;
  // From a key the engine takes one half of an emoji, and drops it.
  if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->text().size() > 1) {
    QInputMethodEvent text;
    text.setCommitString(static_cast<QKeyEvent *>(event)->text());
    QApplication::sendEvent(object, &text);
    return true;
  }
  if (event->type() == QEvent::FocusIn) {
    if (!ready_) TakeKeys();
    else AskWhetherItHears();
    emit Entered();
  }
  if (event->type() == QEvent::FocusOut) emit Left();
  return QWebEngineView::eventFilter(object, event);
}
