/*
 * Joins the engine's editor with the text that it edits, the command bars and the clipboard.
 * Content goes to the page by ShowContent and comes back by Take, either from the editor's own
 * signal after a pause or from Commit, which waits for the page. Both sides compare with shown_,
 * so that a text which the page has already is neither loaded nor stored again. Commands and boxes
 * act on the editor directly and read their state from what the page reported last. Pastes and
 * drops meet in PasteData.
 */
#include "editor/windows/DesignView.h"
#include "campaign/ForeignFiles.h"
#include "campaign/PageImport.h"
#include "editor/FontSizes.h"
#include "editor/RulesOfTexts.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/EditorPaste.h"
#include "editor/windows/EditorPrint.h"
#include "editor/windows/FontBox.h"
#include "message/HtmlTokens.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "ui/ClipboardOwner.h"
#include "ui/FileDialogs.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QClipboard>
#include <QJsonValue>
#include <QMimeData>
#include <QScopedValueRollback>
#include <QVBoxLayout>
#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

namespace {

constexpr int TooDeep = 500; // real messages have ten or twenty

// Counts the deepest nesting of tables by one pass over the tags, without building a tree.
int DepthOfTables(std::string_view html) {
  int depth = 0, most = 0;
  for (const THtmlToken &token : HtmlTokens(html)) {
    if (token.Name != "table") continue;
    // A closing tag without an opening one stays at 0, so it can't hide the depth of what follows:
    // "</table><table><table>" counts 0, 1, 2 and gives 2.
    depth = std::max(depth + (token.Kind == HtmlTokenKind::OpeningTag ? 1 : -1), 0);
    most = std::max(most, depth);
  }
  return most;
}

} // namespace

// Without a text of its own the view edits the HTML of the open campaign.
TDesignView::TDesignView(TWorkspace &workspace, TEditorCommands &commands, std::unique_ptr<TEditedText> text)
    : workspace_(workspace), text_(text ? std::move(text) : std::make_unique<TMessageHtml>(workspace)),
      editor_(new ::Editor), fonts_(new TFontBox), sizes_(new QComboBox) {
  sizes_->setObjectName("ComboBoxFontSize");
  for (const int points : FontPoints) sizes_->addItem(QString::number(points));
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(editor_);
  setFocusProxy(editor_);
  ReadOptions();

  editor_->ObjectFile = [&workspace](const std::string &address) {
    return workspace.Campaign.Content.CacheFile(address);
  };
  connect(editor_, &Editor::SourceChanged, this, &TDesignView::Take);
  // Comes after the editor has dealt with a breakdown of the page. Out of sight nobody is told.
  connect(editor_, &Editor::Restarted, this, [this] {
    if (!isVisible()) return;
    PostOnce(this, "restarted", [this] {
      // The depth is looked at first, as the likeliest thing to name: 501 nested tables give that
      // message whether or not pictures are still shown, 500 don't.
      workspace_.Ask.Tell(Loc(DepthOfTables(text_->Get()) > TooDeep ? "qsEditorTooDeep"
                              : editor_->ShowsPictures()            ? "qsEditorRestarted"
                                                                    : "qsEditorWithoutPictures"));
    });
  });
  // The page reports these by name, with the fields concerned as its value, which LocFormat puts
  // into the text. Only the first entry names its type: the list takes that for the others.
  for (const auto &[kind, text] : {std::pair("rowsForSome", "qsRowsForSome"),
                                   {"lettersForSome", "qsLettersForSome"},
                                   {"wordsForSome", "qsWordsForSome"}})
    editor_->OnTold(kind, [this, kind, text](const QJsonValue &value) {
      PostOnce(this, kind,
               [this, text, fields = value.toString().toStdString()] { workspace_.Ask.Tell(LocFormat(text, fields)); });
    });
  // Comes at the first edit after a source was taken, well before Take gets the new one: the
  // campaign counts as changed from the first letter on.
  connect(editor_, &Editor::ModifiedChanged, this, [this] { text_->Touched(); });
  connect(editor_, &Editor::DisplayChanged, this, &TDesignView::EditorDisplayChanged);
  connect(editor_, &Editor::PasteWanted, this,
          [this](Pasted what) { what == Pasted::ClipboardText ? PasteTextOnly() : Paste(what); });
  // The editor tells only of drags that began outside it, so what is dropped is never its own.
  connect(editor_, &Editor::Dropped, this, [this](const std::shared_ptr<QMimeData> &data) { PasteData(*data, false); });
  // Qt sends "activated" for a person's choice only. EditorDisplayChanged can therefore set both
  // boxes without changing the text at the caret.
  connect(fonts_, &QComboBox::activated, this, [this] {
    editor_->SetFontName(fonts_->currentText().toStdString());
    editor_->setFocus();
  });
  connect(sizes_, &QComboBox::activated, this, [this](int entry) {
    // Entries count from 0 and HTML sizes from 1: the third entry, 2, sets size 3.
    editor_->SetFontHTMLSize(entry + 1);
    editor_->setFocus();
  });
  ConnectCommands(commands);
  ConnectTables(commands);
}

// Made anew for each use, with the callbacks as they are at that moment: those that the owner sets
// after the constructor count from the next paste on.
TIncludedPictures TDesignView::Pictures() const {
  TIncludedPictures pictures(text_->Folder());
  pictures.OnTaken = OnPictureTaken;
  pictures.Lighten = LightenPicture;
  pictures.Draw = PixelsOfDrawing;
  pictures.MayTake = [this](const std::vector<std::string> &files) { return MayTakeFiles(files, workspace_.Ask); };
  return pictures;
}

void TDesignView::ReadOptions() {
  const TOptions &options = workspace_.Options;
  // Given by position: the order must stay that of the fields in the editor's structure, since
  // swapped switches would still compile. The editor reads them when it merges or rewrites a
  // source, so a change needs no reload.
  editor_->SourceOptions = {options.HtmlSourceOptions,
                            options.HtmlSourceOptions_LowNames,
                            options.HtmlSourceOptions_LowAttribute,
                            options.HtmlSourceOptions_QuoteAtributes,
                            options.HtmlSourceOptions_LowStyle,
                            options.HtmlSourceOptions_Indent,
                            options.HtmlSourceOptions_AddNbsp};
}

// Commands

void TDesignView::ConnectCommands(TEditorCommands &commands) {
  // Several views may connect the same command names; this condition keeps the command from a view
  // out of sight or a page that is busy.
  const auto isShown = [this] { return isVisible() && !editor_->Busy(); };
  // Takes the editor's method and, for a button that can be pressed in, the field of the state
  // that shows it. Without such a field the command gets no such function at all.
  const auto connect = [&](const char *name, void (::Editor::*run)(), bool TEditorState::*isOn = nullptr) {
    commands.Connect(
        name, [this, run] { (editor_->*run)(); }, isShown,
        isOn ? std::function<bool()>([this, isOn] { return editor_->State().*isOn; }) : nullptr);
  };
  connect("TBXBold", &Editor::ToggleBold, &TEditorState::Bold);
  connect("TBXItalic", &Editor::ToggleItalic, &TEditorState::Italic);
  connect("TBXUnderline", &Editor::ToggleUnderline, &TEditorState::Underline);
  connect("TBXListNum", &Editor::ToggleNumbering, &TEditorState::Numbering);
  connect("TBXListPuces", &Editor::ToggleBullets, &TEditorState::Bullets);
  connect("TBXIncIndent", &Editor::IncreaseIndentation);
  connect("TBXDecIndent", &Editor::DecreaseIndentation);
  connect("TBXLine", &Editor::InsertHorizontalLine);
  connect("Sautdeligne1", &Editor::InsertLineBreak);
  connect("Paragraphe1", &Editor::InsertParagraph);
  connect("Division1", &Editor::InsertDivision);
  connect("Espacenonscable1", &Editor::InsertNoBreakSpace);
  // These numbers go to the page and come back in its state as "justify", so both directions must
  // use the same ones.
  for (const auto &[name, justify] :
       {std::pair("TBXalLeft", 1), {"TBXAlCenter", 2}, {"TBXAlRight", 3}, {"TBXalJustify", 4}})
    commands.Connect(
        name, [this, justify = justify] { editor_->SetJustify(justify); }, isShown,
        [this, justify = justify] { return editor_->State().Justify == justify; });
  commands.Connect(
      "TBXFontColor", [this] { ChooseColor(&Editor::SetForeColor); }, isShown);
  commands.Connect(
      "TBXBkColor", [this] { ChooseColor(&Editor::SetBackColor); }, isShown);
  commands.Connect(
      "TBXPrint", [this] { PrintWithHeaderAndFooter(*editor_); }, isShown);
  commands.Connect(
      "TBXPrintPreview", [this] { PrintPreviewDialog(*editor_); }, isShown);
  commands.Connect(
      "TBXDetails", [this] { editor_->SetShowDetails(!editor_->ShowDetails()); }, isShown,
      [this] { return editor_->ShowDetails(); });
}

void TDesignView::ConnectTables(TEditorCommands &commands) {
  // `cells` is how many cells must be selected at least. The caret must stand in a td or th
  // besides, so none of these commands runs outside a table.
  const auto connect = [&](const char *name, void (::Editor::*run)(), int cells = 1) {
    commands.Connect(
        name, [this, run] { (editor_->*run)(); },
        [this, cells] { return isVisible() && editor_->State().Cell() && editor_->State().SelectedCells >= cells; });
  };
  connect("Colonne1", &Editor::TableInsertColumn);
  connect("Ligne1", &Editor::TableInsertRow);
  connect("Cellule1", &Editor::TableInsertCell);
  connect("Colonne2", &Editor::TableDeleteColumn);
  connect("Ligne2", &Editor::TableDeleteRow);
  connect("Cellules1", &Editor::TableDeleteCell);
  // One cell alone has nothing to be merged with.
  connect("Fusionnerlescellules1", &Editor::TableMergeCells, 2);
  connect("Fractionnerlescellules1", &Editor::TableSplitCell);
  // Concerns the display of the whole page, so it needs no cell at the caret.
  commands.Connect(
      "TBXTableBorders", [this] { editor_->SetShowBorders(!editor_->ShowBorders()); }, [this] { return isVisible(); },
      [this] { return editor_->ShowBorders(); });
}

void TDesignView::ChooseColor(void (::Editor::*set)(const std::string &)) {
  QColor color = Qt::black;
  // A cancelled dialog leaves the text as it is. The name has the form "#rrggbb", without
  // transparency.
  if (ColorDialogExecute(this, color)) (editor_->*set)(color.name().toStdString());
  // Also after a cancel, so that the next key goes into the message again.
  editor_->setFocus();
}

// Runs when the page has reported a state that differs from the last one, such as after a move of
// the caret.
void TDesignView::EditorDisplayChanged() {
  const TEditorState &state = editor_->State();
  fonts_->ShowFont(state.FontName);
  sizes_->setCurrentIndex(FontSizeEntry(state.FontHTMLSize, state.FontSizePx));
}

void TDesignView::DoEditAction(EditItem item) {
  switch (item) {
  case EditItem::Undo: return editor_->Undo();
  case EditItem::Cut: return editor_->CutToClipboard();
  case EditItem::Copy: return editor_->CopyToClipboard();
  case EditItem::Paste: return Paste(Pasted::Clipboard);
  case EditItem::Delete: return editor_->ClearSelection();
  case EditItem::SelectAll: return editor_->SelectAll();
  }
}

// Answers from the last reported state without asking the page, so it is quick enough to be called
// often.
bool TDesignView::CanDo(EditItem item) const {
  const TEditorState &state = editor_->State();
  switch (item) {
  case EditItem::Undo: return state.CanUndo;
  case EditItem::Cut:
  case EditItem::Copy:
  case EditItem::Delete: return state.HasSelection;
  case EditItem::Paste: // another program may be slow to tell what it has copied: only a paste asks it
  case EditItem::SelectAll: return !editor_->Busy();
  }
  return false;
}

// Marked text is the selection that X11 pastes with the middle button; it has an owner of its own,
// apart from the clipboard's.
void TDesignView::Paste(Pasted what) {
  const QClipboard &clipboard = *QApplication::clipboard();
  const bool isMarked = what == Pasted::Marked;
  const QClipboard::Mode mode = isMarked ? QClipboard::Selection : QClipboard::Clipboard;
  // The question comes before mimeData, which may have to wait for the program that holds the
  // data. Without an answer nothing is pasted.
  const QMimeData *data = ClipboardAnswers(mode) ? clipboard.mimeData(mode) : nullptr;
  if (const auto pasted = data ? DataToPaste(*data, workspace_) : nullptr)
    PasteData(*pasted, isMarked ? clipboard.ownsSelection() : clipboard.ownsClipboard());
}

// `isOwn` tells whether the data were copied in this program; it goes along to the note and to the
// paste itself.
void TDesignView::PasteData(const QMimeData &data, bool isOwn) {
  if (data.hasHtml()) NotePasted(data.html().toStdString(), isOwn, workspace_);
  const std::vector<std::string> leftOut = PasteInto(*editor_, data, Pictures(), isOwn);
  PostOnce(this, "left out", [this, leftOut] { TellLeftOut(workspace_.Ask, leftOut, "qsPicturesNotPasted"); });
}

void TDesignView::PasteTextOnly() {
  const QMimeData *data = ClipboardAnswers() ? QApplication::clipboard()->mimeData() : nullptr;
  // Takes the same way through DataToPaste as Paste does, but uses the plain text alone, which
  // replaces the selection.
  if (const auto pasted = data ? DataToPaste(*data, workspace_) : nullptr)
    editor_->SetSelText(pasted->text().toStdString());
}

void TDesignView::Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool)> then) {
  editor_->Find(text, fromStart, backward, std::move(then));
}

// The campaign's content

void TDesignView::ShowContent() {
  const std::string source = text_->Get();
  // Pictures are looked for in "Html/" below the text's folder, and below the second one if there
  // is any. Both names are simply joined, so a folder must end with a slash.
  std::vector<std::string> folders{text_->Folder() + "Html/"};
  if (const std::string second = text_->SecondFolder(); !second.empty()) folders.push_back(second + "Html/");
  // The page can stay only if it may read the same folders, is still running and hasn't been
  // declared stale by ShowAnew.
  const bool isSamePage = editor_->Folders == folders && !editor_->IsDown() && !isStale_;
  // Coming back to an unchanged text keeps the caret and the steps to undo.
  if (source == shown_ && isSamePage) return;
  isStale_ = false;
  shown_ = source;
  // Must come before the source: while loading, the editor hands these folders to the page's
  // filter.
  editor_->Folders = folders;
  // ChangeSource keeps the former steps, so that the change can be undone; SetSource forgets them,
  // as they belong to another page.
  if (isSamePage) editor_->ChangeSource(source);
  else editor_->SetSource(source);
}

void TDesignView::Commit() {
  // Without an edit the campaign has the text already, and the page needn't be asked.
  if (!editor_->Modified()) return;
  std::optional<std::string> html;
  // Each round waits some seconds in silence, then with a progress window. If there is still no
  // answer, the person may wait for another round or give up. Giving up ends the page's process;
  // the restart then ends the next round with the source that was taken last, and what was written
  // since is lost.
  while (!(html = editor_->GetSource([this](const std::function<bool()> &isThere) { WaitForPage(isThere); })))
    if (AskAct(workspace_.Ask, {.text = Loc("qsEditorGiveUp"),
                                .acts = {"qsGiveUpChange"},
                                .leave = "qsPreviewTooQuickWaitBtn",
                                .destroys = true}))
      editor_->Restart();
  Take(*html);
}

/// The page is at work, perhaps on a long text that was pasted.
void TDesignView::WaitForPage(const std::function<bool()> &isThere) {
  // Asks every 50 ms until the answer has come or the progress says to stop. After a stop isThere
  // is still false, and Commit puts its question.
  workspace_.Ask.RunWithProgress(Loc("qsEditorAtWork"), true, [&isThere](TProgress &progress) {
    while (!isThere() && progress.Step(0, 0)) std::this_thread::sleep_for(std::chrono::milliseconds(50));
  });
}

void TDesignView::Take(const std::string &html) {
  // Also ends the way of a source that Commit and the editor's signal both deliver.
  if (html == shown_) return;
  // Set may tell others of the change at once. While it does, IsTaking lets them see that this
  // view shows the text already.
  const QScopedValueRollback taking(isTaking_, true);
  text_->Set(html);
  // Read back, since Set may store another form. With `html` itself the next ShowContent would
  // find a difference and load the page for nothing.
  shown_ = text_->Get();
}
