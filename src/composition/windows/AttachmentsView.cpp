/*
 * Lists the attachments of the campaign's message in a grid and lets a person add, drop, remove
 * and open them. The rows are indices into attachments_, a copy that Refresh takes from the
 * content; it runs when a campaign opens, when its attachments change and through the language
 * observer. The dialog and dropped files both end in Take, which changes the content and has the
 * message built, as Remove does.
 */
#include "composition/windows/AttachmentsView.h"
#include "base/Paths.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/EditorToolBar.h"
#include "editor/windows/MessagePage.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include "ui/DroppedFiles.h"
#include "ui/FileDialogs.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/PostCommand.h"
#include "ui/ToolRow.h"
#include "ui/Windows.h"
#include "ui/grids/CustomGrille.h"
#include "workspace/Workspace.h"
#include <QDragEnterEvent>
#include <QEvent>
#include <QKeyEvent>
#include <QMimeData>

namespace {

// Takes a null pointer, so the result of Chosen() can be passed on directly. Bytes is tested for
// being there, not for its value: a file of 0 bytes counts.
bool HasProgram(const TAttachment *attachment) {
  return attachment && attachment->Bytes && IsFileTypeRegistered(attachment->File);
}

} // namespace

TAttachmentsView::TAttachmentsView(TMessagePage &page, TWorkspace &workspace)
    : workspace_(workspace), grid_(Named<TCustomGrille>("DVPiecesJointes")) {
  const auto bar =
      MakeCommandRow(page.Commands(), "TBXToolbarIncluded", {"TBXItem5", "TBXItem6", "TbxPreviewIncluded"});
  FillColumn(*this, {bar, grid_});
  setFocusProxy(grid_);
  setAcceptDrops(true);

  grid_->SetOptions(goColSize);
  // The tag carries the TColumn value, by which the handlers below tell the columns apart.
  for (int i = Name; i <= Bytes; ++i) grid_->AddCol().Tag = i;
  grid_->OnGetStringCell = [this](const TCol &col, int row) {
    return Text(attachments_[static_cast<size_t>(row)], col.Tag);
  };
  grid_->OnKeyDown = [this](QKeyEvent &event) {
    if (event.key() == Qt::Key_Insert) return Add(), true;
    if (event.key() == Qt::Key_Delete && Chosen()) return Remove(), true;
    return false;
  };
  connect(grid_, &TCustomGrille::CellClicked, this, [this](TCol *col, int, Qt::KeyboardModifiers, bool isDouble) {
    // The clicked row is not used: what opens is the selected one.
    if (isDouble && col && col->Tag == Name && HasProgram(Chosen())) Open();
  });
  connect(grid_, &TCustomGrille::MouseOverCell, this, [this](TCol *col, int row) {
    // The row under the mouse counts here, not the chosen one, and it may lie outside the list.
    const bool isOffered = col && col->Tag == Name && row >= 0 && row < static_cast<int>(attachments_.size()) &&
                           HasProgram(&attachments_[static_cast<size_t>(row)]);
    // Both are set each time, so that tip and hand disappear when the mouse leaves a name that can
    // be opened.
    grid_->viewport()->setToolTip(isOffered ? QString::fromStdString(Loc("qsDblclkToPreview")) : QString());
    grid_->viewport()->setCursor(isOffered ? Qt::PointingHandCursor : Qt::ArrowCursor);
  });
  grid_->viewport()->installEventFilter(this);
  ConnectCommands(page);

  connect(&workspace.Campaign, &TCampaign::Opened, this, &TAttachmentsView::Refresh);
  connect(&workspace.Campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    // `changes` is a set of bits; other changes to the content leave the grid alone.
    if (changes & TMessageContent::AttachmentsChanged) Refresh();
  });
  Refresh();
}

void TAttachmentsView::ConnectCommands(TMessagePage &page) {
  TEditorCommands &commands = page.Commands();
  commands.Connect(
      "TBXItem5",
      [this, &page] {
        // The command can come while another tab is in front, so this one is shown first.
        page.Show("tsAttachements");
        Add();
      },
      [this] { return workspace_.Campaign.IsOpen(); });
  // Removing and opening act on the chosen row, so they also ask that the tab is visible: nobody
  // should remove a file they cannot see.
  commands.Connect(
      "TBXItem6", [this] { Remove(); }, [this] { return isVisible() && Chosen(); });
  commands.Connect(
      "TbxPreviewIncluded", [this] { Open(); }, [this] { return isVisible() && HasProgram(Chosen()); });
  connect(grid_, &TCustomGrille::Selected, &commands, &TEditorCommands::Update);
}

void TAttachmentsView::Refresh() {
  // Read before the number of rows changes, to choose the same place again below.
  const int chosen = grid_->GetSelectedRow();
  attachments_ = Attachments(workspace_.Campaign.Content);
  const int count = static_cast<int>(attachments_.size());
  // In the order of TColumn, whose values are the indices.
  const char *captions[] = {"qsObjectName", "qsObjectPlace", "qsObjectSize"};
  for (int column = Name; column <= Bytes; ++column) grid_->GetCol(column)->Caption = Loc(captions[column]);
  grid_->UpdateCols();
  grid_->SetEmptyText(Loc("qsNoAttachments"));
  grid_->SetRowCount(count);
  // If row 4 of 5 was chosen and one file is gone, row 3 is chosen. Without a choice the first row
  // gets it. An empty list must not reach std::clamp, whose upper limit would be -1.
  grid_->SetSelectedRow(count ? std::clamp(chosen, 0, count - 1) : -1);
  grid_->Invalidate();
  FitColumns();
}

std::string TAttachmentsView::Text(const TAttachment &attachment, int column) const {
  if (column == Name) return ShownName(attachment.Name);
  if (column == Place) return attachment.Place.empty() ? Loc("qsAttachedFolder") : ShownName(attachment.Place);
  return attachment.Bytes ? GetStrSize(*attachment.Bytes) : Loc("qsNotAvailableCaption");
}

const TAttachment *TAttachmentsView::Chosen() const {
  const int row = grid_->GetSelectedRow();
  // The pointer goes into attachments_ and holds only until the next Refresh.
  return row >= 0 && row < static_cast<int>(attachments_.size()) ? &attachments_[static_cast<size_t>(row)] : nullptr;
}

void TAttachmentsView::Add() {
  // A reference, so that the assignment below stores the folder for the next dialog. Cancelling
  // leaves it as it is.
  std::string &folder = workspace_.Program.Folders[static_cast<size_t>(DefaultFolder::Files)];
  const std::vector<std::string> files = OpenFileMultiSelect(this, "all", folder);
  if (files.empty()) return;
  folder = FolderOf(files[0]);
  Take(files);
}

void TAttachmentsView::Take(const std::vector<std::string> &files) {
  const std::vector<std::string> errors = Attach(workspace_.Campaign.Content, files);
  workspace_.MessageBuilds.BuildMessage(true);
  // attachments_ is not filled here but by Refresh, which the campaign's signal calls. The last
  // row is chosen, and errors are told after that.
  if (!attachments_.empty()) grid_->SetSelectedRow(static_cast<int>(attachments_.size()) - 1);
  for (const std::string &error : errors) workspace_.Ask.Tell(error, Picture::Error);
}

void TAttachmentsView::dragEnterEvent(QDragEnterEvent *event) {
  // Qt sends no drop to a widget that has not accepted the drag, so this is also the check for
  // dropEvent.
  if (workspace_.Campaign.IsOpen() && !FilesOf(*event->mimeData()).empty()) event->acceptProposedAction();
}

void TAttachmentsView::dropEvent(QDropEvent *event) {
  event->setDropAction(Qt::CopyAction); // a file manager would delete what was moved
  event->accept();
  // The paths are copied into the lambda, because the event's data do not outlast this handler.
  PostCommand(this, "attach", [this, files = FilesOf(*event->mimeData())] { Take(files); });
}

void TAttachmentsView::Remove() {
  // Needs a chosen row: -1 would become a huge index. The Delete key asks Chosen() before it
  // calls.
  Detach(workspace_.Campaign.Content, static_cast<size_t>(grid_->GetSelectedRow()));
  workspace_.MessageBuilds.BuildMessage(true);
}

void TAttachmentsView::Open() {
  // Chosen() must not be null here; HasProgram makes sure of it for the double click.
  if (!BrowseUrl(Chosen()->File)) workspace_.Ask.Tell(LocFormat("qsNoProgramForFile", Chosen()->Name), Picture::Error);
}

void TAttachmentsView::FitColumns() {
  const int bytes =
      grid_->fontMetrics().horizontalAdvance(QString::fromStdString(Loc("qsNotAvailableCaption"))) + 2 * Space::Row;
  const int name = 320;
  grid_->GetCol(Name)->SetWidth(name);
  grid_->GetCol(Bytes)->SetWidth(bytes);
  // The place gets what the others leave: a viewport of 700 with 90 for the size gives 700 - 320 -
  // 90 - 1 = 289. Below 100 it does not shrink.
  grid_->GetCol(Place)->SetWidth(std::max(100, grid_->viewport()->width() - name - bytes - 1));
}

bool TAttachmentsView::eventFilter(QObject *object, QEvent *event) {
  // Only the viewport has this filter. The event is passed on, so the grid still handles its own
  // resizing.
  if (event->type() == QEvent::Resize) FitColumns();
  return QWidget::eventFilter(object, event);
}

void ConnectAttachments(TMessagePage &page, TWorkspace &workspace) {
  // The name must be the one that the add command passes to Show.
  page.AddTab(new TAttachmentsView(page, workspace), "tsAttachements");
  page.FillTexts();
}
