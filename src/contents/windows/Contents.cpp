/*
 * Ties a campaign's conditional texts to the message page: a tab that lists them, a menu entry
 * that makes one from the chosen part of the message, and the insertion of placeholders. A new
 * text is written in a modal form and stored in the campaign, and the name that comes back goes
 * into the {ref_...} placeholder. The lambdas hold page and workspace by reference, so both must
 * outlive the connections. Signatures need just one callback.
 */
#include "contents/windows/Contents.h"
#include "contents/ConditionalContents.h"
#include "contents/windows/ContentEdit.h"
#include "contents/windows/FrameSubstitution.h"
#include "contents/windows/TextForSomeForm.h"
#include "editor/IncludedPictures.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "sending/windows/SendPage.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/PostOnce.h"
#include "workspace/CampaignDialogs.h"
#include "workspace/Campaigns.h"
#include "workspace/UnsavedWork.h"
#include "workspace/Workspace.h"
#include <QAction>
#include <QMenu>
#include <utility>

namespace {

/// Empty when the person gives up. Who logs out meanwhile is asked about the campaign, and finds the text in it.
std::string AddForSome(TWorkspace &workspace, TTextForSomeForm &form) {
  std::string kept;
  const auto forget = [&] {
    if (!kept.empty()) workspace.Contents.ForgetForSome(std::exchange(kept, ""));
  };
  // Ending can come while the form is still open. The text is then stored provisionally and its
  // name kept; a second Ending first forgets the earlier copy, so that at most one remains.
  QObject::connect(&workspace.Campaigns.Unsaved(), &TUnsavedWork::Ending, &form, [&] {
    forget();
    if (form.IsReady()) kept = workspace.Contents.AddForSome(form.Text());
  });
  if (form.ShowModal() != Modal::Ok) return ""; // perhaps because the program ends: then it stays
  // The person went on after all: without this the provisional copy would stay beside the final
  // one.
  forget();
  return workspace.Contents.AddForSome(form.Text());
}

/// Its placeholder takes the place of what was chosen in the message.
void InsertTextForSome(TMessagePage &page, TWorkspace &workspace, const std::string &selected, bool isMore = false) {
  const TIncludedPictures pictures(workspace.Contents.PicturesFolder());
  // Those of the campaign come along, not what a stranger's message names beside them.
  const std::string others = Replace(selected, FileUrl(workspace.Campaign.Folder), "");
  TTextForSomeForm form(workspace.Contents, pictures.TakeObjects(selected, others), isMore);
  const std::string name = AddForSome(workspace, form);
  if (name.empty()) return;
  // The view is fetched after the form has closed and may be null; the text is then stored, but
  // the message gets no placeholder.
  if (TEditView *view = page.View()) {
    view->InsertField("{ref_" + name + "}");
    view->FocusView();
  }
}

void TextForSome(TMessagePage &page, TWorkspace &workspace) {
  if (!page.Design().isVisible())
    return InsertTextForSome(page, workspace, page.View() ? page.View()->ChosenHtml() : "");
  // The design view hands over its selection through a callback. The form is posted from there, so
  // that its modal loop doesn't run inside that callback.
  page.Design().Editor().SelectedHtml([&](const std::string &html, bool isMore) {
    PostOnce(&page, "TextForSome", [&, html, isMore] { InsertTextForSome(page, workspace, html, isMore); });
  });
}

/// In a message that nobody has clicked into yet only the person knows the place.
void InsertPlaceholder(TMessagePage &page, TWorkspace &workspace, const std::string &placeholder) {
  const TMessageContent &content = workspace.Campaign.Content;
  // The text tab is taken just for a message that has text and no HTML; an empty message opens the
  // design view.
  page.ShowTab(content.HasHtml() || content.GetText().empty() ? "tsWysiwyg" : "tsText");
  const Editor &editor = page.Design().Editor();
  // A hidden editor doesn't hold up the insertion. A visible one must be idle and report a path of
  // at least two entries; with one entry and an HTML message the placeholder goes to the clipboard
  // instead.
  const bool hasCaret = !editor.isVisible() || (!editor.Busy() && editor.State().Path.size() > 1);
  if (hasCaret || !content.HasHtml()) {
    if (TEditView *view = page.View()) view->InsertField(placeholder);
    return;
  }
  workspace.Dialogs.CopyToClipboard(placeholder);
  workspace.Ask.Tell(Loc("qsSUBClickWhere"));
}

} // namespace

void ConnectContents(TMessagePage &page, TWorkspace &workspace) {
  const auto frame = new TFrameSubstitution(workspace);
  page.AddTab(frame, "tsSubstitutions");
  page.FillTexts();
  // A text begun from the tab starts empty and is then chosen in the list; the message itself
  // stays as it is.
  QObject::connect(frame, &TFrameSubstitution::TextForSomeWanted, frame, [&, frame] {
    TTextForSomeForm form(workspace.Contents, "");
    if (const std::string name = AddForSome(workspace, form); !name.empty()) frame->Select(name);
  });
  QObject::connect(frame, &TFrameSubstitution::InsertWanted, frame,
                   [&](const std::string &placeholder) { InsertPlaceholder(page, workspace, placeholder); });

  const auto add = new QAction(Icon("user-plus"), "", &page);
  QObject::connect(add, &QAction::triggered, &page,
                   [&] { PostOnce(&page, "AskTextForSome", [&] { TextForSome(page, workspace); }); });
  QObject::connect(&page.Commands(), &TEditorCommands::AboutToUpdate, &page, [&page, add] {
    QMenu &menu = page.References();
    const bool canInsert = page.View() && page.View()->CanDo(EditItem::SelectAll);
    add->setText(QString::fromStdString(Loc("FrameSubstitution.AcTextForSome.Caption")));
    // The separator goes in first and the entry before it, which gives entry, separator, older
    // entries. An empty menu gets the entry alone.
    if (!menu.isEmpty()) menu.insertSeparator(menu.actions().front());
    menu.insertAction(menu.isEmpty() ? nullptr : menu.actions().front(), add);
    menu.setEnabled(canInsert);
    menu.menuAction()->setEnabled(canInsert);
  });
}

void ConnectSignatures(TSendPage &page, TWorkspace &workspace) {
  page.EditContent([&workspace](TSignature &signature) { return EditContent(workspace, signature); });
}
