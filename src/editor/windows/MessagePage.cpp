/*
 * Puts the views of one message on tabs and keeps them in step with the campaign's content.
 * Commands don't know the tabs: they ask View() or Seek() for whatever is in sight at that moment,
 * and both give null while the page is hidden. Edits go from the views to the content through
 * Commit, which code here calls before it reads or replaces the message. Changes come back through
 * ContentChanged to the shown view, and Entered catches up on what was missed while the page was
 * hidden. Menus must exist before the tabs, whose tool bars use them.
 */
#include "editor/windows/MessagePage.h"
#include "base/Errors.h"
#include "campaign/AnotherMessage.h"
#include "contents/ConditionalContents.h"
#include "editor/MissingObjects.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditCommands.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/EditorSeekBar.h"
#include "editor/windows/EditorToolBar.h"
#include "editor/windows/FontBox.h"
#include "editor/windows/HeaderView.h"
#include "editor/windows/ObjectsGrid.h"
#include "editor/windows/SourceView.h"
#include "editor/windows/TextView.h"
#include "editor/windows/TrackingMenu.h"
#include "message/TextOfHtml.h"
#include "online/InternetContext.h"
#include "recipients/Recipients.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/ToolRow.h"
#include "workspace/CampaignDialogs.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QKeyEvent>
#include <QMenu>
#include <QVBoxLayout>

// Members are initialised in the order of their declaration, so commands_ has to stay declared
// before design_, which is given *commands_.
TMessagePage::TMessagePage(TWorkspace &workspace)
    : TMainPage("MessagePage", workspace), commands_(new TEditorCommands(*this)), header_(new THeaderView(workspace)),
      design_(new TDesignView(workspace, *commands_)), source_(new TSourceView(workspace)),
      text_(new TTextView(workspace)), missing_(new TMissingObjects(workspace, workspace.Internet)) {
  // It was made without a parent; from here on the page deletes it.
  missing_->setParent(this);
  design_->Editor().AddScript(":/surface/firstletter.js");
  design_->Editor().AddScript(":/surface/smallscreens.js");
  MakeMenus();
  MakeTabs();
  ConnectCommands();
  ConnectSeek();
  ShowKeys();
  TradControls();

  // Skipped while the page is hidden, since Entered updates the commands when it comes back.
  const auto update = [this] {
    if (isVisible()) commands_->Update();
  };
  connect(header_, &THeaderView::StateChanged, this, update);
  connect(header_, &THeaderView::PageWanted, this, &TMainPage::PageWanted);
  connect(&design_->Editor(), &Editor::DisplayChanged, this, update);
  connect(source_, &TSourceView::StateChanged, this, update);
  connect(text_, &TTextView::StateChanged, this, update);
  connect(QApplication::clipboard(), &QClipboard::dataChanged, this, update);
  connect(QApplication::clipboard(), &QClipboard::dataChanged, this, &TMessagePage::RememberCopied);
  connect(&design_->Editor(), &Editor::ContextMenuWanted, this, [this](const QPoint &at) { popup_->popup(at); });
  connect(missing_, &TMissingObjects::Fetched, &design_->Editor(), &Editor::ShowFetched);
  connect(&workspace.Campaign, &TCampaign::FlushEdits, this, &TMessagePage::Commit);
  connect(&workspace.Campaign, &TCampaign::ContentChanged, this, &TMessagePage::ContentChanged);
  // Goes through the views of every tab, not just the shown one, unlike ContentChanged.
  connect(&workspace.Campaign, &TCampaign::Opened, this, [this] {
    for (const auto &[name, tab] : tabs_) tab.view->ShowContent(); // nothing of the former one may stay in any
  });
}

/// Texts for some have other rules in the campaign into which they may be pasted.
void TMessagePage::RememberCopied() {
  // Runs at each change of the clipboard. Only text that this program put there and that holds
  // "{ref_", in any case, is remembered with its campaign's folder and references. A copy from
  // elsewhere resets Copied to an empty value, so old references can't be applied to new text.
  const QClipboard &clipboard = *QApplication::clipboard();
  const bool isOwn = clipboard.ownsClipboard() && clipboard.text().contains("{ref_", Qt::CaseInsensitive);
  Workspace().Copied =
      isOwn ? TCopiedText{Workspace().Campaign.Folder, Workspace().Campaign.References} : TCopiedText();
  // Has to follow the assignment above, which replaces the whole of Copied and would wipe the
  // owners. They are kept for any copy of our own, with or without "{ref_".
  if (clipboard.ownsClipboard()) Workspace().Copied.Owners = OwnersOfMessage(Workspace().Campaign);
}

// Building the page

void TMessagePage::MakeMenus() {
  // Fields and references come first because the later menus take them in as submenus. They start
  // empty and are filled by FillFieldMenus whenever the commands are about to update.
  TEditorCommands &commands = *commands_;
  fields_ = commands.Menu("TBXChamp", "brackets-curly", {});
  references_ = commands.Menu("TBXReference", "user-switch", {});
  connect(&commands, &TEditorCommands::AboutToUpdate, this, &TMessagePage::FillFieldMenus);

  message_ = commands.Menu("TBXMessage", "",
                           {"TBXNew",
                            "TBXImport",
                            "TBXExport",
                            "TBXItem9",
                            "-",
                            "TBXConvertToText",
                            "TBXItem5",
                            "TBXVerifLinks",
                            "-",
                            "TBXPrint",
                            "TBXPrintPreview",
                            "TBXIEPreview",
                            "TBXOEPreview",
                            "Afficherlesource1",
                            "aLSTest",
                            "-",
                            "SpellOnDemand",
                            "SpellCountWord",
                            "-",
                            "TBXDetails"});
  previews_ = commands.Menu("TBXSubmenuItem10", "eye",
                            {"TBXIEPreview", "TBXOEPreview", "TBXPrintPreview", "Afficherlesource1"});
  const auto tracking = new TTrackingMenu(Workspace(), this);
  connect(tracking, &TTrackingMenu::PropertiesWanted, this, [this] { Workspace().Dialogs.ShowSendProperties(); });
  message_->addSeparator();
  message_->addMenu(tracking);
  const auto insert =
      commands.Menu("Insrer1", "plus", {"TBXLine", "Sautdeligne1", "Paragraphe1", "Division1", "Espacenonscable1"});
  const auto table =
      commands.Menu("Tableau1", "table",
                    {"TBXTableau", "-", "Ligne1", "Colonne1", "Cellule1", "-", "Ligne2", "Colonne2", "Cellules1", "-",
                     "Fusionnerlescellules1", "Fractionnerlescellules1", "-", "TBXTableBorders"});
  // Menus take the actions from the commands by name, so an entry that stands in several menus is
  // connected and enabled in one place.
  const auto add = [&](QMenu *menu, const std::vector<const char *> &names) {
    for (const char *name : names) menu->addAction(commands.Action(name));
  };
  // The menu bar offers what the pop-up does, but for the clipboard, which has a menu of its own.
  const auto addInsertions = [&](QMenu *menu, const char *link) {
    add(menu, {"InsreruneImage1", "Remplacerlimage1", link});
    menu->addMenu(table);
    menu->addMenu(insert);
    menu->addSeparator();
    menu->addMenu(fields_);
    menu->addMenu(references_);
    add(menu, {"Insreruntexte1", "Remplacerletexte1"});
    menu->addSeparator();
  };
  const std::vector<const char *> properties{"Propritsdulien1", "Propritdelimage1", "Propritsdelacellule1",
                                             "Propritsdutableau1", "Propritsdelapage1"};
  html_ = commands.Menu("TBXEditionHTML", "", {});
  addInsertions(html_, "TBXLink"); // asks for the text when none is selected, as the tool bar does
  add(html_, {"TBXBgSound", "Ajouterunfondsonore1"});
  html_->addSeparator();
  add(html_, properties);
  html_->setToolTipsVisible(true);
  popup_ = commands.Menu(
      "TBXNewHtmlPopup", "",
      {"TBX_Undo", "-", "TBX_Cut", "TBX_Copy", "TBX_Paste", "TBX_PasteTextOnly", "TBX_Delete", "TBX_SelectAll", "-"});
  addInsertions(popup_, "InsrerunLien1");
  add(popup_, properties);
  for (const QMenu *menu : {html_, popup_})
    connect(menu, &QMenu::aboutToShow, this, [&commands] {
      // These entries vanish when they can't be used, where others are merely greyed. Qt disables
      // an action that is hidden, so each is shown first, then asked whether it is enabled, then
      // hidden again if not. Without the first step an entry hidden once would never return.
      // "Propritsdelapage1" isn't in the list and stays in sight.
      for (const char *name : {"Propritsdulien1", "Propritdelimage1", "Propritsdelacellule1", "Propritsdutableau1",
                               "Ajouterunfondsonore1"}) {
        QAction *action = commands.Action(name);
        action->setVisible(true); // a hidden one is never enabled
        action->setVisible(action->isEnabled());
      }
    });
  textPopup_ = commands.Menu("TBXEditPopup", "",
                             {"TBxEditAnnuler", "-", "TBxEditCouper", "TBxEditCopier", "TBxEditColler",
                              "TBxEditSupprimer", "TBxEditSelectAll", "-"});
  textPopup_->addMenu(fields_);
  textPopup_->addMenu(references_);
}

// Stacks the tool bars, the seek bar if there is one, and the content, which takes all the
// remaining height. The entry in tabs_ is what makes a tab known to View, Seek and Commit; its key
// must be the name given to AddTab, because ActiveTab() is looked up there.
void TMessagePage::AddView(const char *tab, QWidget *content, TEditView &view,
                           const std::vector<TEditorToolBar *> &bars, const char *seekField) {
  const auto frame = new QWidget;
  const auto column = new QVBoxLayout(frame);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  for (TEditorToolBar *bar : bars) column->addWidget(bar);
  tabs_[tab].view = &view;
  // Without a seekField the pointer stays null, which turns the seek commands off for that tab.
  if (seekField) column->addWidget(tabs_[tab].seek = new TEditorSeekBar(view, seekField));
  column->addWidget(content, 1);
  // Focus given to the tab's frame lands in the content and not on an empty widget.
  frame->setFocusProxy(content);
  AddTab(frame, tab);
}

void TMessagePage::MakeTabs() {
  const auto bar = [this](const char *name) { return new TEditorToolBar(*commands_, name); };
  // The header passes null for the references, so its tool bar offers fields only.
  const auto addFields = [this](TEditorToolBar *to, const char *fields, const char *references) {
    to->AddMenu(fields, fields_);
    if (references) to->AddMenu(references, references_);
  };

  const auto headerBar = bar("TBXToolbarHeader");
  headerBar->Add({"TBXUndoHeader", "-", "TBXCutHeader", "TBXCopyHeader", "TBXPasteHeader", "-"});
  addFields(headerBar, "TBXChamp2", nullptr);
  headerBar->AddStretch();
  headerBar->Add({"TBXimportHeadersFromArchives", "TBXClearHeader"});
  AddView("tsHeader", header_, *header_, {headerBar});

  const auto first = bar("TBXToolbarMsgHtml"), second = bar("TBXToolbarFormat");
  first->Add({"TBXUndo", "TBXRedo", "-", "TBXCut", "TBXCopy", "TBXPaste", "-", "TBXLink", "TBXImage", "TBXTableau",
              "TBXLine", "-"});
  addFields(first, "TBXChampHtml", "TBXReferenceHtml");
  first->AddStretch();
  first->Add({"TBXPrint"});
  first->AddMenu("TBXSubmenuItem10", previews_);
  first->Add({"TbxLSTestWysiwyg", "-", "aShowSeek"});
  second->AddWidget(design_->FontBox());
  second->AddWidget(design_->SizeBox());
  second->Add({"-", "TBXBold", "TBXItalic", "TBXUnderline", "TBXFontColor", "TBXBkColor", "-", "TBXalLeft",
               "TBXAlCenter", "TBXAlRight", "TBXalJustify", "-", "TBXListPuces", "TBXListNum", "TBXDecIndent",
               "TBXIncIndent"});
  second->AddStretch();
  second->Add({"TBXDetails", "TBXImport"});
  AddView("tsWysiwyg", design_, *design_, {first, second}, "NewEditSeekTextWysiwyg");

  const auto sourceBar = bar("TBXToolbarMsgSource");
  sourceBar->Add({"TBXUndoSrc", "TBXRedoSrc", "-", "TBXCutSrc", "TBXCopySrc", "TBXPasteSrc", "-"});
  addFields(sourceBar, "TBXChampSource", "TBXReferenceSource");
  sourceBar->AddStretch();
  sourceBar->Add({"TBXNewSrc", "TBXImportSrc", "TBXItem26", "TBXConvertToTextSrc", "-"});
  sourceBar->AddMenu("TBXSubmenuItem13", previews_);
  sourceBar->Add({"TbxLSTestSource", "-", "aShowSeek"});
  AddView("tsSource", source_, *source_, {sourceBar}, "NewEditSeekTextSource");

  const auto textBar = bar("TBXToolbarMsgText");
  textBar->Add({"TBXUndo1", "TBXRedo1", "-", "TBXCut1", "TBXCopy1", "TBXPaste1", "-"});
  addFields(textBar, "TBXChampText", "TBXReferenceText");
  textBar->AddStretch();
  textBar->Add({"TBXItem1", "TBXImportText", "TBXExportText", "TBXConvertToText", "-"});
  textBar->AddMenu("TBXSubmenuItem14", previews_);
  textBar->Add({"tbxLSTestText", "-", "aShowSeek"});
  AddView("tsText", text_, *text_, {textBar}, "NewEditSeekTextText");

  // This tab is added with AddTab and not AddView: it has no entry in tabs_, so View() and Seek()
  // are null on it, and Commit passes it by.
  const auto objectsBar =
      MakeCommandRow(*commands_, "TBXToolbarObjects", {"TBXItem3", "TBXItem4", "TBXRefreshCache", "tbxEditImage"});
  const auto objects = new TObjectsGrid(Workspace(), Workspace().Internet);
  const auto frame = new QWidget;
  const auto column = new QVBoxLayout(frame);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addWidget(objectsBar);
  column->addWidget(objects, 1);
  AddTab(frame, "tsObjects");
  // The commands of the objects work only while their grid is in sight.
  const auto isShown = [objects] { return objects->isVisible(); };
  commands_->Connect(
      "TBXItem3", [objects] { objects->EmbedAll(true); }, isShown);
  commands_->Connect(
      "TBXItem4", [objects] { objects->EmbedAll(false); }, isShown);
  // Needs the grid in sight and at least one object in the content.
  commands_->Connect(
      "TBXRefreshCache", [this] { missing_->FetchAnew(); },
      [this, isShown] { return isShown() && !Workspace().Campaign.Content.ObjList().empty(); });
  // An object fetched in the background reaches two places: the grid here, and the editor through
  // ShowFetched, connected in the constructor.
  connect(missing_, &TMissingObjects::Fetched, objects, &TObjectsGrid::Refresh);
  connect(missing_, &TMissingObjects::Renewed, design_, &TDesignView::ShowAnew);

  // For the source it is the focus proxy that gets the right click, not the view around it, so the
  // policy is set there. Both share one menu.
  for (QWidget *view : std::initializer_list<QWidget *>{source_->focusProxy(), text_}) {
    view->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(view, &QWidget::customContextMenuRequested, this, [this] { textPopup_->popup(QCursor::pos()); });
  }
}

void TMessagePage::FillFieldMenus() {
  // The view is looked up when an entry is chosen, not when the menu is filled, because the same
  // menu serves all the tabs. If no view is in sight by then, nothing is inserted.
  const auto insert = [this](const std::string &field) {
    if (TEditView *view = View()) view->InsertField(field);
  };
  UpdateFieldMenu(*fields_, Workspace().Recipients, insert);
  // Not the menu itself: one that is disabled while it is open answers neither keys nor clicks, and the window with it.
  fields_->menuAction()->setEnabled(!fields_->isEmpty() && View() && View()->CanDo(EditItem::SelectAll));
  UpdateReferenceMenu(*references_, Workspace().Contents.Listed(), insert);
}

// Commands

void TMessagePage::ConnectCommands() {
  // Hands over a function and not a pointer: the view changes with the tab, and a stored one would
  // send commands to a tab out of sight.
  ConnectEditCommands(*commands_, [this] { return View(); });
  // The action follows View() unchecked and relies on its condition, which holds only when the
  // design is the view. The same goes for the seek commands below: a disabled QAction isn't
  // triggered, so whoever triggers one from code must update the commands first.
  commands_->Connect(
      "TBX_PasteTextOnly", [this] { View()->PasteTextOnly(); },
      [this] { return View() == design_ && design_->CanDo(EditItem::Paste); });
  commands_->Connect(
      "TBXClearHeader",
      [this] {
        const TActQuestion question{
            .text = Loc("qsClearHeader"), .caption = Loc("qsClearMsgCaption"), .acts = {"qsdestroy"}, .destroys = true};
        if (AskAct(Workspace().Ask, question)) header_->TBXClearHeaderClick();
      },
      [this] { return View() == header_; });
  commands_->Connect(
      "TBXConvertToText", [this] { ConvertToText(); }, [this] { return Workspace().Campaign.Content.HasHtml(); });
  // Allowed from other pages too, because Clear then brings the message into view first. On this
  // page it needs the design, the source or the text tab; on the header or the objects it is off.
  commands_->Connect(
      "TBXNew", [this] { Clear(); },
      [this] { return Workspace().Campaign.IsOpen() && (!isVisible() || IsHtmlShown() || View() == text_); });
}

/// The views know these keys themselves; the menu tells them.
void TMessagePage::ShowKeys() {
  for (const auto &[name, keys] : {std::pair("EditMenuUndoItem", QKeySequence::Undo),
                                   {"TBXRedo", QKeySequence::Redo},
                                   {"EditMenuCutItem", QKeySequence::Cut},
                                   {"EditMenuCopyItem", QKeySequence::Copy},
                                   {"EditMenuPasteItem", QKeySequence::Paste},
                                   {"EditMenuSelectAllItem", QKeySequence::SelectAll}}) {
    // A shortcut of the widget context fires only when a widget that owns the action has the
    // focus. The menu thus shows the key, and the key press still goes to the view.
    commands_->Action(name)->setShortcut(QKeySequence(keys));
    commands_->Action(name)->setShortcutContext(Qt::WidgetShortcut);
  }
}

void TMessagePage::ConnectSeek() {
  // Three conditions, each stricter than the one before: the tab has a seek bar, the bar can
  // search, and the bar is open as well. So F3 does nothing after the bar is closed, though the
  // search can still be launched.
  const auto canSeek = [this] { return Seek() != nullptr; };
  const auto canSearch = [this] { return Seek() && Seek()->CanSearch(); };
  const auto isOpen = [canSearch, this] { return canSearch() && Seek()->isVisible(); };
  commands_->Connect(
      "aShowSeek", [this] { Seek()->Open(); }, canSeek);
  commands_->Connect(
      "aCloseSeek", [this] { Seek()->Close(); }, canSeek);
  commands_->Connect(
      "aLaunchSeek", [this] { Seek()->Launch(); }, canSearch);
  commands_->Connect(
      "aSeekNext", [this] { Seek()->Next(); }, isOpen);
  commands_->Connect(
      "aSeekPrev", [this] { Seek()->Previous(); }, isOpen);
  for (const auto &[name, keys] : {std::pair("aShowSeek", QKeySequence(Qt::CTRL | Qt::Key_F)),
                                   {"aSeekNext", QKeySequence(Qt::Key_F3)},
                                   {"aSeekPrev", QKeySequence(Qt::SHIFT | Qt::Key_F3)},
                                   {"TBXLink", QKeySequence(Qt::CTRL | Qt::Key_K)}}) {
    // Kept to the widget context, as in ShowKeys: the menu shows the keys, and eventFilter
    // compares with these very shortcuts. A key changed here is changed there too.
    commands_->Action(name)->setShortcut(keys);
    commands_->Action(name)->setShortcutContext(Qt::WidgetShortcut);
  }
  // On the application the filter sees the events of every widget, so eventFilter has to sort out
  // strangers early.
  qApp->installEventFilter(this);
}

/// The list of recipients has the same keys, and its menu is there on every page: so these are taken before the window
/// looks for a command with them. In fields of text the key of links would delete the rest of the line.
bool TMessagePage::eventFilter(QObject *object, QEvent *event) {
  // Qt asks with ShortcutOverride before it looks for a shortcut. Accepting that makes it send the
  // key as an ordinary KeyPress, which comes through here again and is then carried out. Nothing
  // may be triggered at the first stage, or one press would act twice.
  const bool isAsked = event->type() == QEvent::ShortcutOverride, isPressed = event->type() == QEvent::KeyPress;
  const auto widget = isAsked || isPressed ? qobject_cast<QWidget *>(object) : nullptr;
  // isAncestorOf keeps to the page's own window, so keys typed in a dialog or in another page pass
  // on untouched.
  if (!widget || !isVisible() || !isAncestorOf(widget)) return TMainPage::eventFilter(object, event);
  const QKeyCombination keys = static_cast<QKeyEvent *>(event)->keyCombination();
  for (const char *name : {"aShowSeek", "aSeekNext", "aSeekPrev", "TBXLink"}) {
    QAction *action = commands_->Action(name);
    if (action->shortcut() != QKeySequence(keys)) continue;
    event->accept();
    // On the header or the objects, F3 and Ctrl+K are swallowed without effect; letting Ctrl+K
    // through would reach the text field. The name is compared as a std::string, since two const
    // char pointers would compare addresses.
    if (isPressed && (Seek() || name == std::string("aShowSeek"))) {
      // trigger() ignores a disabled action, and the state may be older than the last move of the
      // caret.
      commands_->Update();
      action->trigger();
    }
    return true;
  }
  return TMainPage::eventFilter(object, event);
}

// The update comes first, so that the actions are handed out with their present state and the two
// submenus are filled. Null entries part the groups.
std::vector<QAction *> TMessagePage::EditActions() {
  commands_->Update();
  const auto action = [this](const char *name) { return commands_->Action(name); };
  return {action("EditMenuUndoItem"),
          action("TBXRedo"),
          nullptr,
          action("EditMenuCutItem"),
          action("EditMenuCopyItem"),
          action("EditMenuPasteItem"),
          action("TBX_PasteTextOnly1"),
          fields_->menuAction(),
          references_->menuAction(),
          nullptr,
          action("EditMenuDeleteItem"),
          action("EditMenuSelectAllItem"),
          nullptr,
          action("aShowSeek")};
}

// Null when the page is hidden, or when the active tab has no entry in tabs_, as with the objects
// or tabs added from outside. Callers must test it or depend on a condition that did.
TEditView *TMessagePage::View() const {
  const auto found = isVisible() ? tabs_.find(ActiveTab()) : tabs_.end();
  return found == tabs_.end() ? nullptr : found->second.view;
}

// Null in the same cases as View(), and on the header too, which was added without a seek field.
TEditorSeekBar *TMessagePage::Seek() const {
  const auto found = isVisible() ? tabs_.find(ActiveTab()) : tabs_.end();
  return found == tabs_.end() ? nullptr : found->second.seek;
}

bool TMessagePage::IsHtmlShown() const { return View() && (View() == design_ || View() == source_); }

void TMessagePage::ConvertToText() {
  TWorkspace &workspace = Workspace();
  // Takes in what was just typed in the source or the design; the conversion reads the campaign's
  // content, not the views.
  Commit();
  TMessageContent &content = workspace.Campaign.Content;
  const std::string text = EditorHtml2Text(content.GetSource(), workspace.Options.CorrectHTMLLinksSep);
  // HTML with nothing but pictures, for one, may give no words. Then the text version is left as
  // it was, and the person is told so with the text tab in front.
  if (TrimView(text).empty()) {
    Show("tsText");
    return workspace.Ask.Tell(Loc("qsNoWordsInHtml"));
  }
  // Asks only when something would be lost: a blank text is replaced at once, and so is one equal
  // to the result. With "Hello" in the text and "Hello" converted there is no question; with "Hi"
  // there is. A refusal leaves both text and tab alone.
  if (!TrimView(content.GetText()).empty() && content.GetText() != text &&
      !ConfirmAct(workspace.Ask, Loc("qsOverwriteText"), "qsReplace", true))
    return;
  content.SetText(text);
  Show("tsText");
}

// A hidden page can't bring itself forward, so it passes the tab's name on with the signal.
void TMessagePage::Show(const std::string &tab) {
  if (isVisible()) ShowTab(tab);
  else emit PageWanted("nbpMessage", tab);
}

void TMessagePage::Clear() {
  TWorkspace &workspace = Workspace();
  // Must come before isText is worked out: with the page hidden View() is null, and the question
  // would be about the HTML without anything in sight.
  if (!isVisible()) Show("tsWysiwyg"); // nobody deletes what they don't see
  const bool isText = View() == text_;
  const TActQuestion question{.text = Loc(isText ? "qsClearText" : "qsClearHtml"),
                              .caption = Loc("qsClearMsgCaption"),
                              .acts = {"qsdestroy"},
                              .destroys = true};
  if (!AskAct(workspace.Ask, question)) return;
  // Only after the consent, and before the content is replaced, so that no view still holds edits
  // of the old message.
  Commit();
  if (isText) return workspace.Campaign.Content.SetText("");
  // Only a new HTML message gets this far, as emptying the text version returned above. An empty
  // optional means the person gave up, and nothing is changed.
  const std::optional<OldResults> results = AskAboutResults(workspace.Campaign, workspace.Ask);
  if (!results) return;
  // A failure is told here, because an exception must not travel out through Qt's event loop.
  try {
    BeginAnotherMessage(workspace.Campaign, *results);
  } catch (const ETovarelle &error) {
    workspace.Ask.Tell(error.what(), Picture::Stopped);
  }
}

// The campaign's content

void TMessagePage::Commit() {
  // Every view, not just the shown one, so callers needn't know where the last edit was made.
  for (const auto &[name, tab] : tabs_) tab.view->Commit();
}

// The bits of changes tell which parts of the message are new. Views out of sight aren't filled
// here; they take the content when they are shown.
void TMessagePage::ContentChanged(unsigned changes) {
  // Done even if the design is out of sight.
  if (changes & TMessageContent::NoWayBack) design_->ShowAnew();
  // Where a person is writing, only a change of the same part may move the caret, or take letters that aren't kept yet.
  const unsigned shown = View() == header_   ? TMessageContent::HeaderChanged
                         : View() == source_ ? TMessageContent::HtmlChanged
                         : View() == text_   ? TMessageContent::TextChanged
                                             : ~0U;
  // A view that is taking content is left alone, so it isn't filled again in the midst of it. A
  // changed charset concerns whichever view is shown.
  if (View() && !View()->IsTaking() && changes & (shown | TMessageContent::CharsetChanged)) View()->ShowContent();
}

// Options may have been changed since the last visit, so they are read before the content is
// shown. The commands come last, as they depend on the view and were not updated while the page
// was hidden.
void TMessagePage::Entered() {
  design_->ReadOptions();
  source_->ReadOptions();
  if (View()) {
    View()->ShowContent();
    View()->FocusView();
  }
  commands_->Update();
}

bool TMessagePage::MayLeave() {
  // Leaving is never refused; the call serves to hand over the edits before the page goes out of
  // sight.
  Commit();
  return true;
}
