/*
 * Edits one text in several views: its design, its source and, for a signature, its text version.
 * The views share one TTexts, which each reads and writes through a THeldText of its own. What was
 * typed reaches it when a view commits, on a change of tab or through Html(), so the commands that
 * read or replace the texts call Html() first. Commands work on View(), the one on the active tab.
 * A content differs from a signature by a frame around rows and points, and by characters that it
 * can't hold.
 */
#include "contents/windows/ContentTabs.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "contents/ConditionalContents.h"
#include "contents/TextFiles.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditCommands.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/EditorPaste.h"
#include "editor/windows/EditorSeekBar.h"
#include "editor/windows/EditorToolBar.h"
#include "editor/windows/FontBox.h"
#include "editor/windows/SourceView.h"
#include "editor/windows/TextView.h"
#include "message/PlacesOfTexts.h"
#include "message/TextOfHtml.h"
#include "message/WrittenAddresses.h"
#include "recipients/Recipients.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "spelling/windows/SpellCommands.h"
#include "ui/ClipboardOwner.h"
#include "ui/DrawTab.h"
#include "ui/FormTexts.h"
#include "ui/RichText.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QMenu>
#include <QMimeData>
#include <QRegularExpression>
#include <QVBoxLayout>
#include <utility>

// Shared with the views, which are child widgets: Qt deletes them after the members of
// TContentTabs are gone, and they still hold this then.
struct TContentTabs::TTexts {
  std::string html, text;
  std::pair<std::string, std::string> tags = {}; // around new words in the place of a row or a point
};

/// What the views edit. Contents can't hold the characters that part texts in their files.
class TContentTabs::THeldText : public TEditedText {
public:
  // The pointer to a member says which of the two texts is meant, so that one class serves all
  // views. A campaign is given for contents only, and its presence turns on their special
  // handling.
  THeldText(std::shared_ptr<TTexts> texts, std::string TTexts::*text, std::string folder, const TCampaign *ofCampaign)
      : texts_(std::move(texts)), text_(text), folder_(std::move(folder)), campaign_(ofCampaign) {}
  // For a content the view gets more than is stored, a frame and visible ends; Set() takes them
  // off again.
  std::string Get() const override {
    return campaign_ ? WithFrame(WithShownEnds((*texts_).*text_), TextAround::Words) : (*texts_).*text_;
  }
  void Set(const std::string &text) override {
    // Asked of the stored text before it is replaced: a row or point was shown in a frame, which
    // has to come off what the view returns.
    const bool isFramed = IsRow((*texts_).*text_) || IsPoint((*texts_).*text_);
    // Three cases: a content loses its frame and shown ends, the HTML of a signature is cut down
    // to the part of the page, and a text version stays as it is.
    std::string part = campaign_ ? WithPlainEnds(isFramed ? WithoutFrame(PartOfPage(text)) : PartOfPage(text))
                       : text_ == &TTexts::html ? PartOfPage(text)
                                                : text;
    // Words written over a row or point get its tags back, as they have to fit the same place.
    // With the tags "<li>" and "</li>", "Hello" is stored as "<li>Hello</li>"; what is a row or
    // point itself, or empty, is left alone.
    const bool isPart = IsRow(part) || IsPoint(part) || TrimView(part).empty();
    if (campaign_ && !isPart) part = texts_->tags.first + part + texts_->tags.second;
    (*texts_).*text_ = campaign_ ? Replace(Replace(part, "¤", ""), "\x1F", "") : part;
    // The beep tells that characters were dropped.
    if ((*texts_).*text_ != part) QApplication::beep();
  }
  std::string Folder() const override { return folder_; }
  std::string SecondFolder() const override {
    return campaign_ ? campaign_->Folder + CampaignFolder::TextsForSome : "";
  }

private:
  std::shared_ptr<TTexts> texts_;
  std::string TTexts::*text_;
  std::string folder_;
  const TCampaign *campaign_; // for a content, of which it may have words of its own
};

TContentTabs::TContentTabs(TWorkspace &workspace, Kind kind)
    : workspace_(workspace), kind_(kind), texts_(std::make_shared<TTexts>()),
      folder_(kind == Kind::Content ? workspace.Contents.PicturesFolder()
                                    : TSignatures::PicturesFolder(workspace.Folders.ApplicationData())),
      commands_(new TEditorCommands(*this)), pages_(new TDrawTab),
      fields_(commands_->Menu("TBXChamp", "brackets-curly", {})) {
  setObjectName("ContentTabs");
  const bool isContent = kind == Kind::Content;
  if (!isContent) ForcePath(folder_); // nobody else makes it
  // Design and source get the same member, so what one commits the other shows.
  const auto held = [&](std::string TTexts::*text) {
    return std::make_unique<THeldText>(texts_, text, folder_, isContent ? &workspace.Campaign : nullptr);
  };
  design_ = new TDesignView(workspace, *commands_, held(&TTexts::html));
  design_->LightenPicture = workspace.LightenPicture;
  if (isContent) design_->Editor().AddScript(":/surface/framed.js");
  source_ = new TSourceView(workspace, held(&TTexts::html));
  // A content has no text version, so `text_` is tested before it is used.
  if (!isContent) text_ = new TTextView(workspace, held(&TTexts::text));
  spelling_ = ConnectSpelling({.Commands = *commands_, .Design = design_->Editor(), .Text = text_}, workspace);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(pages_);
  // Comes after the views and the spelling menu, because the tool bars and pages take them in.
  MakeTabs();
  ConnectCommands();
  // Keys go to widgets deep inside the views, so they are caught at the application; eventFilter()
  // sorts out those that matter here.
  qApp->installEventFilter(this);
  (new TFormTexts(this, "MessagePage"))->Fill();

  // Nothing is updated while the tabs are hidden; Show() and ShowShownView() update the commands
  // themselves.
  const auto update = [this] {
    if (isVisible()) commands_->Update();
  };
  connect(&design_->Editor(), &Editor::DisplayChanged, this, update);
  connect(source_, &TSourceView::StateChanged, this, update);
  if (text_) connect(text_, &TTextView::StateChanged, this, update);
  connect(pages_, &TDrawTab::PageChanged, this, &TContentTabs::ShowShownView);
}

TContentTabs::~TContentTabs() = default;

void TContentTabs::AddView(const char *tab, QWidget *content, TEditView &view,
                           const std::vector<TEditorToolBar *> &bars, const char *seekField) {
  const auto frame = new QWidget;
  const auto column = new QVBoxLayout(frame);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  for (TEditorToolBar *bar : bars) column->addWidget(bar);
  // The key is the name of the page, by which View() and the seek commands find the entry again
  // through ActivePage().
  tabs_[tab] = {&view, new TEditorSeekBar(view, seekField)};
  column->addWidget(tabs_[tab].seek);
  column->addWidget(content, 1);
  // Whoever gives the page the focus gives it to the view inside.
  frame->setFocusProxy(content);
  pages_->AddPage(frame, tab);
}

void TContentTabs::MakeTabs() {
  // Each bar has the same beginning and end, with its own buttons in between. The fields are
  // offered for contents only.
  const auto bar = [this](const char *name, std::vector<std::string> own) {
    const auto made = new TEditorToolBar(*commands_, name);
    made->Add({"TBXUndo", "TBXRedo", "-", "TBXCut", "TBXCopy", "TBXPaste", "-"});
    made->Add(own);
    if (kind_ == Kind::Content) made->AddMenu("TBXChamp2", fields_);
    made->AddStretch();
    // Compared as a string_view, since == on two char pointers would compare addresses. The source
    // has no spelling menu.
    if (std::string_view(name) != "TBXToolbarMsgSource") made->AddMenu("TBXCorrecteur2", spelling_);
    made->Add({"TBXImport", "TBXItem9", "TBXNew", "-", "aShowSeek"});
    return made;
  };
  const auto format = new TEditorToolBar(*commands_, "TBXToolbarFormat");
  format->AddWidget(design_->FontBox());
  format->AddWidget(design_->SizeBox());
  format->Add({"-", "TBXBold", "TBXItalic", "TBXUnderline", "TBXFontColor", "-", "TBXalLeft", "TBXAlCenter",
               "TBXAlRight", "-", "TBXListPuces", "TBXListNum"});
  format->AddStretch();
  AddView("tsWysiwyg", design_, *design_, {bar("TBXToolbarMsgHtml", {"TBXLink", "TBXImage", "TBXLine", "-"}), format},
          "NewEditSeekTextText");
  AddView("tsSource", source_, *source_, {bar("TBXToolbarMsgSource", {})}, "NewEditSeekTextSource");
  if (text_) AddView("tsText", text_, *text_, {bar("TBXToolbarMsgText", {})}, "NewEditSeekTextText");
}

void TContentTabs::ConnectCommands() {
  ConnectEditCommands(*commands_, [this] { return View(); });
  // Pasting gets a handler of its own, so that the clipboard is cleaned before the view reads it.
  commands_->Connect(
      "TBXPaste",
      [this] {
        if (CleanClipboard()) View()->DoEditAction(EditItem::Paste);
      },
      [this] { return View() && View()->CanDo(EditItem::Paste); });
  // Links and pictures need the design view, and one that isn't busy. Both conditions are asked
  // anew at each call, so they follow the tab.
  const auto isDesign = [this] { return View() == design_ && !design_->Editor().Busy(); };
  const auto isShown = [this] { return View() != nullptr; };
  commands_->Connect(
      "TBXLink", [this] { InsertLink(); }, isDesign);
  commands_->Connect(
      "TBXImage", [this] { InsertPicture(); }, isDesign);
  commands_->Connect(
      "TBXNew", [this] { Clear(); }, isShown);
  commands_->Connect(
      "TBXImport", [this] { Import(); }, isShown);
  commands_->Connect(
      "TBXItem9", [this] { Export(); }, isShown);
  commands_->Connect("aShowSeek", [this] { tabs_[pages_->ActivePage()].seek->Open(); });
  commands_->Connect("aSeekNext", [this] { tabs_[pages_->ActivePage()].seek->Next(); });
  commands_->Connect("aSeekPrev", [this] { tabs_[pages_->ActivePage()].seek->Previous(); });
  // A shortcut works only when its action belongs to a widget, hence addAction().
  for (const auto &[name, keys] : {std::pair("aShowSeek", QKeySequence(Qt::CTRL | Qt::Key_F)),
                                   {"aSeekNext", QKeySequence(Qt::Key_F3)},
                                   {"aSeekPrev", QKeySequence(Qt::SHIFT | Qt::Key_F3)}}) {
    commands_->Action(name)->setShortcut(keys);
    addAction(commands_->Action(name));
  }
  // The menu is filled anew before each update, as the recipients may have other fields by then.
  // The view is looked up when a field is chosen, not when the menu is made.
  connect(commands_, &TEditorCommands::AboutToUpdate, this, [this] {
    UpdateFieldMenu(*fields_, workspace_.Recipients, [this](const std::string &field) {
      if (View()) View()->InsertField(field);
    });
  });
}

// Null while the tabs are disabled or the active page is unknown, so callers test it or run only
// when a command's condition has done so.
TEditView *TContentTabs::View() const {
  const auto found = isEnabled() ? tabs_.find(pages_->ActivePage()) : tabs_.end();
  return found == tabs_.end() ? nullptr : found->second.view;
}

// Sees the events of the whole application and passes on all but key presses inside the tabs of a
// content. True swallows the key: for the sign that can't be stored, and for pasting when the
// clipboard gives nothing.
bool TContentTabs::eventFilter(QObject *object, QEvent *event) {
  const auto widget = event->type() == QEvent::KeyPress ? qobject_cast<QWidget *>(object) : nullptr;
  if (kind_ != Kind::Content || !widget || !isAncestorOf(widget)) return QWidget::eventFilter(object, event);
  const auto key = static_cast<QKeyEvent *>(event);
  const bool isRefused = key->text().contains(QChar(0xA4));
  if (isRefused) QApplication::beep();
  else if ((key->key() == Qt::Key_V && key->modifiers() & Qt::ControlModifier) || key->matches(QKeySequence::Paste))
    return !CleanClipboard();
  return isRefused;
}

/// What can't be stored isn't pasted either. False when nothing is.
bool TContentTabs::CleanClipboard() {
  if (kind_ != Kind::Content) return true;
  const QMimeData *data = ClipboardAnswers() ? QApplication::clipboard()->mimeData() : nullptr;
  if (!data) return false;
  // HTML may write the sign as an entity too, by its name, as 164 or as the same number A4 in
  // hexadecimal.
  const QRegularExpression marks("\u00A4|\u001F|&curren;|&#164;|&#xA4;", QRegularExpression::CaseInsensitiveOption);
  // Without a mark the clipboard stays untouched, with its other formats.
  if (!data->text().contains(marks) && !data->html().contains(marks)) return true;
  // Only text and HTML are carried over. "5 ¤ each" becomes "5  each", with both spaces left.
  const auto cleaned = new QMimeData;
  cleaned->setText(data->text().remove(marks));
  if (data->hasHtml()) cleaned->setHtml(data->html().remove(marks));
  QApplication::beep();
  // The clipboard takes over `cleaned` and drops the former data, so `data` mustn't be used after
  // this.
  QApplication::clipboard()->setMimeData(cleaned);
  return true;
}

// The texts

void TContentTabs::Show(const std::string &html, const std::string &text) {
  *texts_ = {html, text, TagsOfPart(html)};
  design_->ShowAnew(); // an undo would bring back another text's words
  for (const auto &[name, tab] : tabs_) tab.view->ShowContent();
  commands_->Update();
}

/// Only one view is edited at a time, and another takes over what it left.
void TContentTabs::ShowShownView() {
  // First the views that were left write their words into the texts, then the shown one reads
  // them; the other way round it would show the older words. View() is the new page already.
  for (const auto &[name, tab] : tabs_)
    if (tab.view != View()) tab.view->Commit();
  if (!View()) return;
  View()->ShowContent();
  View()->FocusView();
  commands_->Update();
}

void TContentTabs::focusInEvent(QFocusEvent *) {
  if (View()) View()->FocusView();
}

// Commits each view before it reads. Other methods call it for that alone and ignore the result.
std::string TContentTabs::Html() {
  for (const auto &[name, tab] : tabs_) tab.view->Commit();
  return texts_->html;
}

// The comma runs Html() for its commits and drops its result; the text is read after it.
std::string TContentTabs::Text() { return Html(), texts_->text; }

// Commands

void TContentTabs::Clear() {
  // The kind is asked first: a content has a single text, a signature two, and the question has to
  // say which one goes.
  const char *question = kind_ == Kind::Content ? "qsSUBClearTextMsg"
                         : View() == text_      ? "qsSignatureDeleteTextContent"
                                                : "qsSignatureDeleteHtmlSource";
  if (!ConfirmAct(workspace_.Ask, Loc(question), "qsdestroy", true)) return;
  // Commits first, so that no view still holds words that it could write back over the emptied
  // text.
  Html();
  (View() == text_ ? texts_->text : texts_->html).clear();
  View()->ShowContent();
}

namespace {

// A content may also come from a plain text, the HTML of a signature can't. The folder for
// pictures is left to the callers.
TTextFileKind FileKind(TContentTabs::Kind kind, bool isText) {
  if (isText) return {"txt,all", DefaultFolder::Text, false};
  return {kind == TContentTabs::Kind::Content ? "txt,htm,all" : "htm,all", DefaultFolder::Html, true};
}

} // namespace

void TContentTabs::Import() {
  // Remembered before the dialog, so that the text goes into the view for which it was asked.
  TEditView *view = View();
  const bool isText = view == text_;
  TTextFileKind kind = FileKind(kind_, isText);
  kind.PicturesFolder = folder_;
  const auto text = ImportText(workspace_, kind, Loc("qsSUBOpenContentTextFile"));
  if (!text) return;
  // Unsaved words are committed before the new text replaces them, not after it.
  Html();
  // Goes through Set() of a passing THeldText, so that an imported text is cut and cleaned like a
  // typed one. The folder can be empty, as Set() doesn't use it.
  THeldText(texts_, isText ? &TTexts::text : &TTexts::html, "", kind_ == Kind::Content ? &workspace_.Campaign : nullptr)
      .Set(*text);
  view->ShowContent();
}

void TContentTabs::Export() {
  const bool isText = View() == text_;
  // The file has to hold the words typed last. It gets the text as stored, without the frame that
  // a view shows.
  Html();
  TTextFileKind kind = FileKind(kind_, isText);
  kind.PicturesFolder = folder_;
  ExportText(workspace_, kind, Loc("qsSUBSaveContentTextFile"), isText ? texts_->text : texts_->html);
}

void TContentTabs::InsertLink() {
  Editor &editor = design_->Editor();
  const TEditorElement *former = editor.State().Around("a");
  // The number outlasts the dialog, the pointer into the editor's state needn't. Zero stands for
  // no link around the cursor.
  const int id = former ? former->Id : 0;
  const TTextAnswer answer = workspace_.Ask.AskText({.text = Loc("qsSUBLinkAddress"),
                                                     .value = former ? (*former)["href"] : "https://",
                                                     .caption = Loc("qsSUBLinkCaption")});
  // Browsers copy addresses without it, and no mail program finds them then.
  const std::string typed = Trim(answer.value), address = (LacksProtocol(typed) ? "https://" : "") + typed;
  // Done before the checks, so that the editor has the focus again after giving up too.
  editor.setFocus();
  // An emptied field and the untouched proposal both end here, whether or not the protocol was
  // added.
  if (!answer.confirmed || address.empty() || address == "https://") return;
  // A link around the cursor keeps its words and gets the new address, and a selection becomes a
  // link. With neither, what was typed is inserted as the words of a new one, without the added
  // protocol.
  if (id) editor.SetAttributes({{id, {{"href", address}}}});
  else if (editor.State().HasSelection) editor.CreateHyperlink(address);
  else editor.InsertHTML("<a href=\"" + EscapeHtml(address) + "\">" + EscapeHtml(typed) + "</a>");
}

void TContentTabs::InsertPicture() {
  // A reference into the program's settings: assigning to it below makes the next dialog begin
  // with this file.
  std::string &last = workspace_.Program.Folders[static_cast<size_t>(DefaultFolder::Images)];
  const auto file = workspace_.Ask.AskFile({.kinds = "img,all", .start = last});
  if (!file) return;
  last = *file;
  const std::string picture = design_->Pictures().Take(FileUrl(*file));
  // An empty name means that the picture couldn't be taken over, and nothing is inserted.
  if (picture.empty()) return workspace_.Ask.Tell(LocFormat("qsNoPictureFile", *file), Picture::Error);
  design_->Editor().InsertHTML(PictureTag(picture));
  design_->Editor().setFocus();
}
