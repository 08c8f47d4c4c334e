/*
 * Edits the contents of one reference in a dialog, with the names in a list and the chosen text in
 * tabs beside it. content_ and loadedText_ hold what is being edited and its last stored state,
 * and comparing the views with loadedText_ tells whether there is something to save. Whatever
 * would replace the text in the views goes through PrepareSaveContentText first, and a false
 * result stops it. Choose then fills the list and LoadPropertySelectedContent takes over what the
 * list has selected.
 */
#include "contents/windows/EditRefTextSUB.h"
#include "contents/ConditionalContents.h"
#include "contents/windows/ContentList.h"
#include "contents/windows/ContentTabs.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "workspace/Campaigns.h"
#include "workspace/UnsavedWork.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QDialogButtonBox>
#include <QPushButton>
#include <QSplitter>
#include <QToolButton>
#include <QVBoxLayout>

TFEditRefTextSUB::TFEditRefTextSUB(TWorkspace &workspace, const std::string &reference, const std::string &content)
    : TTradForm("FEditRefTextSUB"), workspace_(workspace), reference_(reference), list_(new TContentList("LBContent")),
      tabs_(new TContentTabs(workspace, TContentTabs::Kind::Content)) {
  add_ = AddCommand("AcAddContent", "plus", Qt::Key_Insert, &TFEditRefTextSUB::Add);
  rename_ = AddCommand("AcEditContent", "pencil-simple", Qt::Key_F2, &TFEditRefTextSUB::Rename);
  delete_ = AddCommand("AcDeleteContent", "trash", Qt::Key_Delete, &TFEditRefTextSUB::Delete);
  deleteAll_ = AddCommand("AcDeleteAllContent", "trash-simple", {}, &TFEditRefTextSUB::DeleteAll);
  // The context menu consists of the list's own actions. AcDeleteAllContent has no button below,
  // so this menu is where it is found.
  list_->setContextMenuPolicy(Qt::ActionsContextMenu);

  const auto bar = new TToolRow;
  for (QAction *action : {add_, rename_, delete_}) {
    const auto button = new QToolButton;
    button->setDefaultAction(action);
    bar->Add(button);
  }
  bar->AddStretch();
  const auto left = new QWidget;
  const auto leftColumn = new QVBoxLayout(left);
  leftColumn->setContentsMargins(0, 0, 0, 0);
  leftColumn->setSpacing(0);
  leftColumn->addWidget(bar);
  leftColumn->addWidget(list_, 1);
  const auto both = new QSplitter;
  both->addWidget(left);
  both->addWidget(tabs_);
  both->setStretchFactor(1, 1);
  both->setSizes({260, 640});
  both->setChildrenCollapsible(false);

  const auto buttons = new QDialogButtonBox;
  // ActionRole doesn't emit accepted, so saving leaves the dialog open, unlike the AcceptRole
  // button.
  const auto save = buttons->addButton("", QDialogButtonBox::ActionRole);
  save->setObjectName("BSaveContent");
  const auto reload = buttons->addButton("", QDialogButtonBox::ResetRole);
  reload->setObjectName("AcReloadSub");
  buttons->addButton("", QDialogButtonBox::AcceptRole)->setObjectName("BOK");
  const auto column = new QVBoxLayout(this);
  column->addWidget(both, 1);
  column->addWidget(buttons);
  resize(940, 600);
  TradControls();
  LanguageChanged();

  connect(buttons, &QDialogButtonBox::accepted, this, &TFEditRefTextSUB::accept);
  connect(save, &QPushButton::clicked, this, [this] { PrepareSaveContentText(false); });
  connect(reload, &QPushButton::clicked, this, [this] {
    // Goes back to the text as last loaded or saved, without reading the campaign again. Equal
    // text isn't shown anew.
    if (!content_.empty() && tabs_->Html() != loadedText_) tabs_->Show(loadedText_);
  });
  connect(list_, &TContentList::itemSelectionChanged, this, [this] {
    // Posted, since Html() may wait for the page and the question opens a dialog. The choice is
    // read before saving, because saving fills the list again. If the person stays, the old name
    // is selected again; the run which that posts finds it equal to content_ and ends.
    PostOnce(this, "content", [this] {
      const std::string chosen = list_->Selected();
      if (chosen == content_) return;
      if (PrepareSaveContentText(true)) Choose(chosen);
      else list_->Select(content_);
    });
  });
  connect(list_, &TContentList::itemDoubleClicked, rename_, &QAction::trigger);
  // There is no question here: a changed text is saved at once when the work ends.
  connect(&workspace.Campaigns.Unsaved(), &TUnsavedWork::Ending, this, [this] { PrepareSaveContentText(false); });
  Choose(content);
  if (!content_.empty()) tabs_->setFocus(); // people come to write
}

// The shortcuts work just while the list has the focus. With a wider context, Delete or Insert
// pressed in the text could act on the contents.
QAction *TFEditRefTextSUB::AddCommand(const char *name, const char *icon, QKeySequence key,
                                      void (TFEditRefTextSUB::*run)()) {
  const auto action = new QAction(Icon(icon), "", this);
  action->setObjectName(name);
  action->setShortcut(key);
  action->setShortcutContext(Qt::WidgetShortcut);
  list_->addAction(action);
  connect(action, &QAction::triggered, this,
          [this, run, name] { PostOnce(this, name, [this, run] { (this->*run)(); }); });
  return action;
}

void TFEditRefTextSUB::LanguageChanged() {
  setWindowTitle(QString::fromStdString(LocFormat("qsSUBEditContentof", reference_)));
}

void TFEditRefTextSUB::Update() {
  const bool isChosen = !content_.empty();
  tabs_->setEnabled(isChosen);
  rename_->setEnabled(isChosen);
  delete_->setEnabled(isChosen);
  deleteAll_->setEnabled(list_->count() > 0);
}

// TakeOthers comes before the list is filled and the text is read, so that both show the state
// after it.
void TFEditRefTextSUB::Choose(const std::string &content) {
  workspace_.Contents.TakeOthers();
  list_->Show(workspace_.Contents.References().GetReferenceWithName(reference_), workspace_.Campaign.RuleCaptions());
  list_->Select(content);
  LoadPropertySelectedContent();
}

void TFEditRefTextSUB::LoadPropertySelectedContent() {
  // The list decides, not the name that was asked for. Without a selection both strings end up
  // empty and Update disables the tabs.
  content_ = list_->Selected();
  const TContenu *content = workspace_.Contents.Content(reference_, content_);
  loadedText_ = content ? content->Text : "";
  Update();
  tabs_->Show(loadedText_);
}

/// False: the person goes on with this text.
bool TFEditRefTextSUB::PrepareSaveContentText(bool ask) {
  if (content_.empty()) return true;
  const std::string text = tabs_->Html();
  if (text == loadedText_) return true;
  const TActQuestion question{.text = LocFormat("qsSUBSaveContentTextMsg", content_),
                              .caption = Loc("qsSUBSaveContentTextTitle"),
                              .acts = {"qsSave", "qsDontSave"}};
  const TAct act = ask ? AskAct(workspace_.Ask, question) : "qsSave";
  // Without an answer the act has no value, and false keeps the person here. Choosing not to save
  // gives true but leaves the views and loadedText_ alone: the caller replaces the text or closes.
  if (act != "qsSave") return act.has_value();
  // loadedText_ goes along as the text this edit began from. When storing fails, it stays
  // unchanged, so the text still counts as unsaved.
  if (!workspace_.Contents.SaveContentText(reference_, content_, text, loadedText_)) return false;
  const TContenu *stored = workspace_.Contents.Content(reference_, content_);
  loadedText_ = text;
  // If what is stored differs from what was sent, the views and loadedText_ both take the stored
  // text; otherwise the next comparison would report a change that nobody typed.
  if (stored && stored->Text != text) tabs_->Show(loadedText_ = stored->Text); // somebody else's
  list_->Show(workspace_.Contents.References().GetReferenceWithName(reference_), workspace_.Campaign.RuleCaptions());
  return true;
}

void TFEditRefTextSUB::Add() {
  if (!PrepareSaveContentText(true)) return;
  if (const std::string name = workspace_.Contents.AddContent(reference_); !name.empty()) {
    Choose(name);
    tabs_->setFocus();
  }
}

void TFEditRefTextSUB::Rename() {
  const std::string name = workspace_.Contents.RenameContent(reference_, content_);
  if (name.empty()) return;
  // Must match the list's new selection, or the posted selection handler would take the new name
  // for another content and load it over the open text.
  content_ = name; // its text stays as it is being edited
  list_->Show(workspace_.Contents.References().GetReferenceWithName(reference_), workspace_.Campaign.RuleCaptions());
  list_->Select(name);
}

void TFEditRefTextSUB::Delete() {
  if (!PrepareSaveContentText(true)) return;
  const int row = list_->currentRow();
  if (!workspace_.Contents.DeleteContent(reference_, content_)) return;
  list_->Show(workspace_.Contents.References().GetReferenceWithName(reference_), workspace_.Campaign.RuleCaptions());
  const QSignalBlocker quiet(list_);
  // The next content takes the place of the deleted one, or the previous one at the end: after
  // deleting row 2 of three, min(2, 1) selects row 1. With an empty list the result is -1, so
  // nothing is selected. Loading is called directly because the signal is blocked.
  list_->setCurrentRow(std::min(row, list_->count() - 1));
  LoadPropertySelectedContent();
}

void TFEditRefTextSUB::DeleteAll() {
  if (!PrepareSaveContentText(true)) return;
  if (workspace_.Contents.DeleteAllContent(reference_)) Choose("");
}

// EndEditing waits until the text is settled; a failed save or a cancelled question leaves the
// dialog open. The base class's accept is named in full, since the override would call End again
// without end.
void TFEditRefTextSUB::End(bool ask) {
  if (!PrepareSaveContentText(ask)) return;
  workspace_.Contents.EndEditing(reference_);
  TTradForm::accept();
}

void TFEditRefTextSUB::accept() { End(false); }

/// The window's X and Escape: they don't say whether the last words hold.
void TFEditRefTextSUB::reject() { End(true); }
