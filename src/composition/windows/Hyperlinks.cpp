/*
 * Connects three link commands of the message page to one editing routine and keeps the status
 * bar's hint about the hovered link up to date. Editing commits the page, finds the link around
 * the caret, asks for the address and then changes, creates, inserts or removes the link in the
 * editor. After that the page is committed again, and what was said about tracking and
 * unsubscribing is stored in the campaign's content. The commands share the routine and differ
 * only in when they are enabled.
 */
#include "composition/windows/Hyperlinks.h"
#include "composition/windows/HyperlinkForm.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "session/TrackingSettings.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/RichText.h"
#include "workspace/Workspace.h"
#include <memory>

namespace {

/// The link around the caret or the selected picture; a mere anchor is none.
const TEditorElement *LinkAround(const TEditorState &state) {
  // The pointer returned leads into state.Path and is good only as long as that state lives.
  for (const TEditorElement &element : state.Path)
    if (element.Name == "a" && element.Attributes.contains("href")) return &element;
  return nullptr;
}

/// None when the person gave up.
std::optional<THyperlink> AskLink(TWorkspace &workspace, const std::string &address) {
  const TMessageContent &content = workspace.Campaign.Content;
  const TTrackingSettings tracking(workspace);
  THyperlinkEdit edit(content, tracking.HasServicePage(), address);
  THyperlinkForm form(edit, KnownAddresses(content), TTrackingSettings::Kinds()[static_cast<size_t>(tracking.Kind())],
                      workspace.Ask);
  // Giving up differs from clearing the address: an OK with no address returns a link whose
  // Address is empty, which EditLink takes as a wish to remove it.
  if (form.ShowModal() != Modal::Ok) return {};
  return edit.Result();
}

void EditLink(TMessagePage &page, TWorkspace &workspace) {
  Editor &editor = page.Design().Editor();
  page.Commit(); // the list of links fits what is shown
  // Held for the whole function, because `former` points into it.
  const TEditorState state = editor.State();
  const TEditorElement *former = LinkAround(state);
  std::string text;
  // With no link, selection or picture there is nothing to carry the link, so its text is asked
  // for first. Blanks alone count as no text and end the command.
  if (!former && !state.HasSelection && !state.IsImageSelected) {
    const TTextAnswer answer = workspace.Ask.AskText({.text = Loc("qsInsertLinkAsksTextMessage"),
                                                      .value = Loc("qsInsertLinkAsksTextDefaultText"),
                                                      .caption = Loc("qsInsertLinkAsksTextCaption")});
    text = Trim(answer.value);
    if (!answer.confirmed || text.empty()) return;
  }
  const auto link = AskLink(workspace, former ? (*former)["href"] : "");
  // Comes before the check, so the editor has the focus again after a cancel too.
  editor.setFocus();
  if (!link) return;
  // With no address there is nothing to store or track, so this path ends before both.
  if (link->Address.empty()) {
    if (former) editor.RemoveHyperlink();
    return;
  }
  if (former) { // what it said about the former address goes
    TAttributeChanges::mapped_type changes{{"href", link->Address}};
    // An empty optional removes the attribute. A title stays if the address is the same, for
    // instance when only tracking was changed.
    if (link->Address != (*former)["href"] && former->Attributes.contains("title")) changes["title"] = std::nullopt;
    // The element is addressed by its Id, so the link keeps its content and other attributes.
    editor.SetAttributes({{former->Id, changes}});
  } else if (text.empty()) editor.CreateHyperlink(link->Address);
  else editor.InsertHTML("<a href=\"" + EscapeHtml(link->Address) + "\">" + EscapeHtml(text) + "</a>");
  // Again the page is committed before the campaign's links are touched, so that the new address
  // is in the content when its settings are stored.
  page.Commit();
  StoreHyperlink(workspace.Campaign.Content, *link);
  if (link->Tracked) TTrackingSettings(workspace).SetTrackingState(true); // as the box promised
}

/// The status bar names the link under the mouse, and shows whether it is followed or unsubscribes.
void ShowHint(TMessagePage &page, TWorkspace &workspace, const QString &address) {
  const TTrackingSettings tracking(workspace);
  const std::string servicePage =
      tracking.HasServicePage() ? TTrackingSettings::Kinds()[static_cast<size_t>(tracking.Kind())] : "";
  // An empty service page tells HintOfLink that there is none. For the icon, unsubscribing goes
  // before tracking.
  const TLinkHint hint = HintOfLink(workspace.Campaign.Content, address.toStdString(), servicePage);
  emit page.MarkedStatusChanged(QString::fromStdString(hint.Text), hint.Unsubscribes ? "user-minus"
                                                                   : hint.Tracked    ? "cursor-click"
                                                                                     : "");
}

} // namespace

void ConnectHyperlinks(TMessagePage &page, TWorkspace &workspace) {
  const auto run = [&] { EditLink(page, workspace); };
  // Copied into the handlers below, as this variable ends with the function; page and workspace
  // are held by reference and must live on.
  const auto isShown = [&page] { return page.Design().isVisible() && !page.Design().Editor().Busy(); };
  // Shared by both handlers, the first writing the address and the second reading it, and kept
  // alive by them after this function returns.
  const auto hovered = std::make_shared<QString>();
  QObject::connect(&page.Design().Editor(), &Editor::LinkHovered, &page, [&, hovered](const QString &address) {
    *hovered = address;
    ShowHint(page, workspace, address);
  });
  // Only now the campaign knows whether a new address is followed.
  QObject::connect(&workspace.Campaign, &TCampaign::ContentChanged, &page, [&, hovered] {
    if (page.Design().isVisible() && !hovered->isEmpty()) ShowHint(page, workspace, *hovered);
  });
  page.Commands().Connect("TBXLink", run, isShown);
  // For a selection or picture that is not yet a link, so the text is never asked for here;
  // TBXLink also works with a bare caret.
  page.Commands().Connect("InsrerunLien1", run, [&page, isShown] {
    const TEditorState &state = page.Design().Editor().State();
    return isShown() && (state.HasSelection || state.IsImageSelected) && !LinkAround(state);
  });
  // Only for a link that exists already.
  page.Commands().Connect("Propritsdulien1", run,
                          [&page, isShown] { return isShown() && LinkAround(page.Design().Editor().State()); });
}
