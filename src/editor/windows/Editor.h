// The editing surface of the message: an HTML page that people write in, a part of the window like any other.
//
//   editor.SetSource(html);
//   editor.ToggleBold();                                       // acts on the selection; each command is one step of undo
//   if (const auto *link = editor.State().Around("a"))         // what the caret stands in, known at once
//     editor.SetAttributes({{link->Id, {{"href", "https://example.org/"}}}});
//   connect(&editor, &Editor::SourceChanged, ...);             // a moment after the person stopped typing
//
// The page's own scripts never run; it reaches neither the web nor the disk but for the pictures that `ObjectFile`
// and `Folders` give it, and nothing in it can call the program. Signals come from the event loop, so that their slots may
// open dialogs.
//
// The source stays the master: what nobody edited keeps every byte (see editor/SourceMap.h).
#pragma once
#include "editor/SourceMap.h"
#include <QElapsedTimer>
#include <QJsonArray>
#include <QTimer>
#include <QWebEngineView>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class QMimeData;
class TEditorPage;

/// What a person wants to paste: the clipboard, its plain text (Ctrl+Shift+V), or what is marked somewhere (middle button).
enum class Pasted { Clipboard, ClipboardText, Marked };

/// An element of the page. Its number holds until another source is shown.
struct TEditorElement {
  int Id = 0;
  std::string Name; // "img"
  std::map<std::string, std::string> Attributes;
  std::string operator[](const std::string &attribute) const {
    const auto found = Attributes.find(attribute);
    return found == Attributes.end() ? "" : found->second;
  }
};

/// What the caret stands in, as of the last move.
struct TEditorState {
  bool Bold = false, Italic = false, Underline = false, Numbering = false, Bullets = false;
  int Justify = 1; // 1 left, 2 centre, 3 right, 4 justified
  std::string FontName;
  int FontHTMLSize = 0; // 1 to 7; 0: a size of a style
  double FontSizePx = 0;
  bool CanUndo = false, CanRedo = false;
  bool HasSelection = false;
  std::string SelText;                 // its beginning
  bool IsImageSelected = false;        // then it is Path[0]
  int TableRows = 0, TableColumns = 0; // of the table around; 0 without one
  int SelectedCells = 0;               // 1 for a caret in one
  std::vector<TEditorElement> Path;    // from the innermost element to the body

  /// The nearest element of that name ("a", "table"), the innermost one included.
  const TEditorElement *Around(std::string_view name) const;
  const TEditorElement *Cell() const;
};

using TAttributeChanges = std::map<int, std::map<std::string, std::optional<std::string>>>; // by element; none removes

class Editor : public QWebEngineView {
  Q_OBJECT
public:
  explicit Editor(QWidget *parent = nullptr);
  ~Editor() override;

  // The document

  /// Shows another source. What was done before is forgotten.
  void SetSource(std::string html);
  /// Shows the source after it was changed elsewhere, which the person can take back here like any other step.
  void ChangeSource(std::string html);
  /// What the page shows, merged into its source; that source itself when nobody edited it. `then` is called from the
  /// event loop, and never with an older text than the last one.
  void GetSource(std::function<void(const std::string &html)> then);
  /// The same, waiting for the page. Only from posted code: never from a call of a web page. When it takes long, `wait`
  /// is called: it returns when `isThere`, which any thread may ask, or to give up. None then: the page still has
  /// what nobody else knows.
  using TWait = std::function<void(const std::function<bool()> &isThere)>;
  std::optional<std::string> GetSource(const TWait &wait = {});
  /// Ends a page that doesn't answer. It comes back with the last source that was taken.
  void Restart();
  /// There are edits that GetSource has not given yet.
  bool Modified() const { return modified_ || isTouched_; }
  bool Busy() const { return !ready_; }
  /// The page breaks down again and again; another source may be better.
  bool IsDown() const { return breakdowns_ > MostBreakdowns; }
  /// Not after the second breakdown: a small file can be a picture that takes all memory.
  bool ShowsPictures() const { return breakdowns_ < 2; }
  TSourceOptions SourceOptions;

  /// The file behind an object of the web ("https://..."); empty when there is none yet.
  std::function<std::string(const std::string &address)> ObjectFile;
  /// Whose files the page may show.
  std::vector<std::string> Folders;
  /// Pictures that were missing may have been fetched.
  void ShowFetched() { Run("ShowFetched"); }

  // Caret and selection

  const TEditorState &State() const { return state_; }
  /// Goes on when State tells what the page shows now, after a click or a command.
  void WithState(std::function<void()> then);
  void SelectAll() { Run("SelectAll"); }
  void SelectElement(int id) { Run("SelectElement", {id}); }
  void CaretToPoint(const QPoint &place);
  void ClearSelection() { Run("ClearSelection"); }
  /// Plain text in the place of the selection.
  void SetSelText(const std::string &text) { Run("SetSelText", {QString::fromStdString(text)}); }
  /// HTML in the place of the selection. What comes from outside has to be cleaned first (editor/PastedHtml.h).
  void InsertHTML(const std::string &html) { Run("InsertHTML", {QString::fromStdString(html)}); }
  /// The same in front of all that the page shows, wherever the caret is.
  void InsertAtStart(const std::string &html) { Run("InsertAtStart", {QString::fromStdString(html)}); }
  /// The same for what was copied elsewhere, with the rules of its page; `isOwn` for a part of a message of ours.
  void InsertFragment(const std::string &html, const std::string &styles, bool isOwn);
  /// What is selected, for another text; empty without a selection. `isMore`: with what had to go along, such as a whole row.
  void SelectedHtml(std::function<void(const std::string &html, bool isMore)> then);
  void CutToClipboard();
  void CopyToClipboard();
  void Undo() { Step("Undo", before_, after_); }
  void Redo() { Step("Redo", after_, before_); }
  /// From the selection on, or from the start; `then` gets whether there was one.
  void Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool found)> then);

  // Styles

  void ToggleBold() { Run("ToggleBold"); }
  void ToggleItalic() { Run("ToggleItalic"); }
  void ToggleUnderline() { Run("ToggleUnderline"); }
  void ToggleNumbering() { Run("ToggleNumbering"); }
  void ToggleBullets() { Run("ToggleBullets"); }
  void IncreaseIndentation() { Run("IncreaseIndentation"); }
  void DecreaseIndentation() { Run("DecreaseIndentation"); }
  void SetJustify(int justify) { Run("SetJustify", {justify}); }
  void SetFontName(const std::string &name) { Run("SetFontName", {QString::fromStdString(name)}); }
  void SetFontHTMLSize(int size) { Run("SetFontHTMLSize", {size}); }
  void SetForeColor(const std::string &color) { Run("SetForeColor", {QString::fromStdString(color)}); }
  void SetBackColor(const std::string &color) { Run("SetBackColor", {QString::fromStdString(color)}); }

  // Elements

  void SetAttributes(const TAttributeChanges &changes);
  /// Of an element whose last change made it necessary: both are taken back together.
  void AddAttributes(int id, const TAttributeChanges::mapped_type &attributes);
  /// An element by other HTML; with "" it goes.
  void ReplaceElement(int id, const std::string &html) { Run("ReplaceElement", {id, QString::fromStdString(html)}); }
  void CreateHyperlink(const std::string &url) { Run("CreateHyperlink", {QString::fromStdString(url)}); }
  void RemoveHyperlink() { Run("RemoveHyperlink"); }
  /// How wide a picture may be at the caret, up to `most`, before it pushes the page apart.
  void AskRoomAtCaret(int most, std::function<void(int width)> then);
  void InsertHorizontalLine() { Run("InsertHorizontalLine"); }
  void InsertLineBreak() { Run("InsertLineBreak"); }
  void InsertParagraph() { Run("InsertParagraph"); }
  void InsertDivision() { Run("InsertDivision"); }
  void InsertNoBreakSpace() { Run("InsertNoBreakSpace"); }
  /// All elements that a selector finds, such as "a[href]", "img" or "bgsound".
  void FindElements(const std::string &selector, std::function<void(const std::vector<TEditorElement> &)> then);
  void FindSelectedCells(std::function<void(const std::vector<TEditorElement> &)> then);

  // Tables: each acts on the cell of the caret

  /// The attributes are written as they stand in a tag: " border=\"0\"".
  void InsertTable(int rows, int columns, const std::string &tableAttributes = "",
                   const std::string &cellAttributes = "");
  /// The table's size and attributes in one step.
  void AlterTable(int rows, int columns, const TAttributeChanges &changes);
  void TableInsertRow() { Run("TableInsertRow"); }
  void TableInsertColumn() { Run("TableInsertColumn"); }
  void TableInsertCell() { Run("TableInsertCell"); }
  void TableDeleteRow() { Run("TableDeleteRow"); }
  void TableDeleteColumn() { Run("TableDeleteColumn"); }
  void TableDeleteCell() { Run("TableDeleteCell"); }
  void TableMergeCells() { Run("TableMergeCells"); }
  void TableSplitCell() { Run("TableSplitCell"); }
  /// Tables without lines show where their cells are.
  void SetShowBorders(bool shown);
  bool ShowBorders() const { return showBorders_; }
  /// Elements show their tags.
  void SetShowDetails(bool shown);
  bool ShowDetails() const { return showDetails_; }

  // For rooms that need more of the page: their script runs beside those of surface/ and finds the page's side of
  // all this in the object `editor` (step, element, commands, tell).

  /// A script from the resources. `told` hears what it hands to editor.tell(kind, value).
  void AddScript(const QString &resource) { scripts_.push_back(resource); }
  void OnTold(const std::string &kind, std::function<void(const QJsonValue &value)> told);
  /// Calls editor.commands[name].
  void Run(const char *name, const QJsonArray &arguments = {});
  /// The value of an expression.
  void Ask(const QString &script, std::function<void(const QVariant &)> then);

signals:
  void Ready();
  /// The page had broken down and is there again, with the last source that was taken. What was typed after it is lost.
  void Restarted();
  /// The caret moved, or what it stands in changed.
  void DisplayChanged();
  /// The first edit since the source was taken.
  void ModifiedChanged();
  /// After an edit and a pause, with what the page shows now.
  void SourceChanged(const std::string &html);
  /// The person resized a picture with its handles.
  void ImageResized(int id, int width, int height);
  /// The address of the link under the mouse; empty when there is none.
  void LinkHovered(const QString &address);
  void DoubleClicked(const TEditorElement &element);
  /// By a key, a menu of the desktop or the middle button of the mouse.
  void PasteWanted(Pasted what);
  /// Something from outside was dropped; the caret stands there.
  void Dropped(const std::shared_ptr<QMimeData> &data);
  void ContextMenuWanted(const QPoint &place);
  void Entered();
  void Left();

protected:
  void hideEvent(QHideEvent *event) override;
  void contextMenuEvent(QContextMenuEvent *event) override;
  void dragEnterEvent(QDragEnterEvent *event) override;
  void dragMoveEvent(QDragMoveEvent *event) override;
  void dropEvent(QDropEvent *event) override;
  void childEvent(QChildEvent *event) override;
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  void Hear(const std::string &kind, const QJsonValue &value);
  void AskState();
  void ReadState(const QJsonObject &state);
  void Load();
  void TakeKeys();
  void AskWhetherItHears();
  void Hears();
  bool KeepEarly(const QEvent &event);
  bool WaitsForTurn(QEvent &event);
  void NextTurn();
  void EndTurns();
  void BringBack();
  void AskElements(const QString &list, std::function<void(const std::vector<TEditorElement> &)> then);
  void Merge(const QVariant &answer, std::function<void(const std::optional<std::string> &)> then);
  void CleanClipboard();
  QString WithOwnAddresses(const QString &copied) const;

  TEditorPage *page_;
  QString MapScript() const;

  std::shared_ptr<TSourceMap> map_;                  // of the source that was shown last
  std::vector<std::shared_ptr<TSourceMap>> sources_; // and of all that the page can go back to
  int source_ = 0;                                   // the one that taken_ belongs to
  // Sources of another kind than the page, which need one of their own: as they were when it took their place.
  using TSources = std::vector<std::string>;
  TSources before_, after_;
  void Step(const char *command, TSources &from, TSources &to);
  void KeepUndone();
  void ShowSource(std::string html);
  std::string taken_;            // the last source, which nothing older may replace
  int asked_ = 0, answered_ = 0; // for sources, by number: the answers may overtake each other
  std::string origin_;
  std::map<QString, QString>
      copiedLinks_; // as the engine has read their addresses, and as they are written: both as HTML
  std::unique_ptr<QObject> content_;
  TEditorState state_;
  std::vector<QString> scripts_;
  std::map<std::string, std::function<void(const QJsonValue &)>> told_;
  std::vector<std::function<void()>> waiting_; // for the page
  std::function<void()> afterKeys_;
  bool isLeaving_ = false; // the page, for the one before it or behind it
  bool isTouched_ = false; // keys or commands are on their way to the page
  bool ready_ = false, modified_ = false, isMapped_ = false, showBorders_ = true, showDetails_ = false,
       isForeignDrag_ = false;
  // The engine may drop a load that comes while another begins: the next one waits until the page is there.
  bool isLoading_ = false, isReplaced_ = false;
  QWidget *waitingRoom_ = nullptr; // has the focus while the page is on its way
  bool hears_ = false;             // keys reach the page; else it gets them by script
  int earlyKeys_ = 0;
  std::deque<std::shared_ptr<QEvent>> turns_; // keys and clicks behind a click that hasn't arrived yet
  std::shared_ptr<QEvent> click_;             // that one
  bool isSending_ = false, isClickSent_ = false;
  static constexpr int MostBreakdowns = 8;
  int document_ = 0, edits_ = 0, breakdowns_ = 0;
  QString stateText_;
  QTimer pause_, moved_, hearing_;
  QElapsedTimer typing_, broken_; // since the first edit that wasn't taken; since the last breakdown
};
