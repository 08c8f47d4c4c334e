/*
 * Asks for files, folders and colours with Qt's dialogs, adapted to the program. The file
 * functions put their wishes into a TFileDialog and end in RunFileDialog, which sets up the
 * dialog, waits for it and writes the chosen filter back. Filters travel as one text of labels and
 * masks in turn, separated by "|": FilterOfKinds builds it, NameFilters and FirstExtension take it
 * apart. FitFileList reshapes the widgets of Qt's own dialog, which it finds by their object
 * names. A cancelled dialog gives no value or an empty list.
 */
#include "ui/FileDialogs.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/NoDialogs.h"
#include "ui/TradForm.h"
#include <QAction>
#include <QColorDialog>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QHeaderView>
#include <QLineEdit>
#include <QListView>
#include <QPushButton>
#include <QScreen>
#include <QShortcut>
#include <QStandardPaths>
#include <QStyledItemDelegate>
#include <QTimer>
#include <QTreeView>
#include <algorithm>
#include <ranges>

namespace {

std::vector<std::string> SplitText(std::string_view text, char separator) {
  std::vector<std::string> parts;
  for (const auto part : std::views::split(text, separator)) parts.emplace_back(part.begin(), part.end());
  return parts;
}

/// The dialog takes "Text files (*.txt *.csv)" and shows it as it stands.
QStringList NameFilters(const std::string &filter) {
  QStringList filters;
  const auto parts = SplitText(filter, '|');
  // Parts come in pairs, and one left over at the end is passed over. "Text files
  // (*.txt;*.csv)|*.txt;*.csv" becomes "Text files (*.txt *.csv)": the label is cut at its bracket
  // and gets the masks again, separated by spaces.
  for (size_t i = 0; i + 1 < parts.size(); i += 2) {
    const auto label = parts[i].substr(0, parts[i].find(" ("));
    auto masks = QString::fromStdString(parts[i + 1]);
    filters.append(QString::fromStdString(label) + " (" + masks.replace(';', ' ') + ")");
  }
  return filters;
}

/// "*.htm;*.html" to "htm"; none for "*".
QString FirstExtension(const std::string &filter, int index) {
  const auto parts = SplitText(filter, '|');
  // `index` counts pairs from 0, so the masks of filter 1 are part 3. It is -1 when the selected
  // filter isn't in the list, which gives no extension.
  if (index < 0 || size_t(index * 2 + 1) >= parts.size()) return {};
  const auto mask = SplitText(parts[size_t(index * 2 + 1)], ';').front();
  return mask.starts_with("*.") && mask != "*.*" ? QString::fromStdString(mask.substr(2)) : QString();
}

void SetStart(QFileDialog &dialog, const std::string &start, bool save) {
  const QFileInfo info(QString::fromStdString(start));
  // The checks go from the least usable start to the best: no full path, a folder, then a file
  // whose folder may be gone.
  if (!info.isAbsolute()) // nothing, or the name of what isn't a file: "Contact manager"
    return dialog.setDirectory(QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation));
  if (info.isDir()) return dialog.setDirectory(info.filePath());
  if (info.dir().exists()) dialog.setDirectory(info.dir());
  // For saving, the name is a proposal and needn't exist; for opening, a file that is gone isn't
  // offered.
  if (save || info.exists()) dialog.selectFile(info.fileName());
}

/// The folder itself or, when it is gone, the first above it that is there.
std::string NearestFolder(std::string folder) {
  while (folder.size() > 1 && !DirectoryExists(folder)) folder = FolderAbove(folder);
  // The search also stops at a text of one character, such as "/", without testing it; an empty
  // text comes back as it was.
  return folder;
}

/// Dates as everywhere in the program; the toolkit writes them as the system does.
class TFileDates : public QStyledItemDelegate {
public:
  using QStyledItemDelegate::QStyledItemDelegate;

protected:
  void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override {
    QStyledItemDelegate::initStyleOption(option, index);
    // Any other model keeps the text that the toolkit wrote.
    if (const auto files = qobject_cast<const QFileSystemModel *>(index.model()))
      option->text = QString::fromStdString(
          InterfaceDateTime(UTCToLocal(TDateTime::FromUnixTime(files->lastModified(index).toMSecsSinceEpoch()))));
  }
};

/// The toolkit's translations lack its units.
class TFileSizes : public QStyledItemDelegate {
public:
  using QStyledItemDelegate::QStyledItemDelegate;

protected:
  void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override {
    QStyledItemDelegate::initStyleOption(option, index);
    const auto files = qobject_cast<const QFileSystemModel *>(index.model());
    // Folders keep the toolkit's text, as they have no size of their own to show.
    if (files && !files->isDir(index)) option->text = QString::fromStdString(GetStrSize(files->size(index)));
  }
};

/// The desktop's own window has one size everywhere: on a low screen its buttons lie below the edge.
void ChooseKind(QFileDialog &dialog) {
  constexpr int heightOfDesktops = 850;
  // Both callers do this before FitFileList, because it settles whether there are widgets of Qt
  // for that function to find.
  if (dialog.screen()->availableSize().height() < heightOfDesktops) dialog.setOption(QFileDialog::DontUseNativeDialog);
}

/// Where the desktop has no dialog of its own, Qt's is small and cuts its columns off.
void FitFileList(QFileDialog &dialog) {
  // The order is that of QFileSystemModel's columns.
  enum TFileColumn { NameColumn, SizeColumn, KindColumn, DateColumn };
  const auto list = dialog.findChild<QTreeView *>("treeView");
  // A dialog drawn by the desktop has no such tree, and nothing below applies to it.
  if (!list) return;
  // It would put its own folder in the place of a whole path that somebody has typed.
  if (const auto name = dialog.findChild<QLineEdit *>("fileNameEdit")) {
    name->setCompleter(nullptr);
    // It also marks the folders on the way there, and would go to them.
    QObject::connect(name, &QLineEdit::textEdited, list, [list](const QString &text) {
      if (text.contains('/')) list->selectionModel()->clearSelection();
    });
  }
  // A slip of the mouse would move a folder into its neighbour, and two keys delete all campaigns for good.
  for (const char *name : {"qt_delete_action", "qt_rename_action"})
    if (const auto action = dialog.findChild<QAction *>(name)) action->setVisible(false);
  // Goes through every item view, as the dialog has a list and a tree for the same files and a
  // sidebar as well.
  for (const auto view : dialog.findChildren<QAbstractItemView *>()) {
    view->setDragDropMode(QAbstractItemView::NoDragDrop);
    view->setEditTriggers(QAbstractItemView::NoEditTriggers);
    for (const auto shortcut : view->findChildren<QShortcut *>())
      if (shortcut->key() == QKeySequence(QKeySequence::Delete)) shortcut->setEnabled(false);
  }
  constexpr int titleBar = 40;
  // The size of a window leaves out its title bar, so room for that is taken off the screen: with
  // 1024 by 580 available the dialog gets 820 by 540.
  dialog.resize(QSize(820, 560).boundedTo(dialog.screen()->availableGeometry().size() - QSize(0, titleBar)));
  list->setColumnHidden(KindColumn, true);
  // The view doesn't own its delegates; with the list as parent they are deleted along with it.
  list->setItemDelegateForColumn(DateColumn, new TFileDates(list));
  list->setItemDelegateForColumn(SizeColumn, new TFileSizes(list));
  // The mode has to be set before this function is called, or a folder dialog would keep the size
  // column and the file types.
  if (dialog.fileMode() == QFileDialog::Directory) {
    list->setColumnHidden(SizeColumn, true);
    for (const auto part : {"fileTypeLabel", "fileTypeCombo"}) dialog.findChild<QWidget *>(part)->hide();
  }
  // The widest entry, the frame on both sides and the height of a line to spare, so that longer
  // words of other languages aren't cut.
  if (const auto places = dialog.findChild<QListView *>("sidebar")) // "Ordinateur"
    places->setMinimumWidth(places->sizeHintForColumn(0) + 2 * places->frameWidth() + places->fontMetrics().height());
  const auto header = list->header();
  // The name takes the width that is left and the other two fit their contents; a stretched last
  // column would take room from it.
  header->setStretchLastSection(false);
  header->setSectionResizeMode(NameColumn, QHeaderView::Stretch);
  for (const int column : {SizeColumn, DateColumn}) header->setSectionResizeMode(column, QHeaderView::ResizeToContents);
}

/// The person has what the button was for: Return goes on from here instead of asking for a file again.
void LeaveButton(QWidget *window) {
  // Waits for the event loop, so that the focus is back in the window after the dialog. With the
  // window as context nothing runs if it is deleted before that.
  QTimer::singleShot(0, window, [window] {
    const auto pressed = qobject_cast<QPushButton *>(window->focusWidget());
    if (!pressed || !qobject_cast<QDialog *>(window)) return;
    // A push button with the focus can take the role of default button for itself, so the search
    // below has to come after this.
    pressed->clearFocus(); // the dialog has its own default button again
    const QList<QPushButton *> buttons = window->findChildren<QPushButton *>();
    const auto next = std::ranges::find_if(buttons, &QPushButton::isDefault);
    (next == buttons.end() ? pressed : *next)->setFocus();
  });
}

// `wanted` goes both ways: filterIndex holds the chosen filter after a confirmed dialog and stays
// as it was after a cancel. `several` matters for opening, not for saving.
std::vector<std::string> RunFileDialog(QWidget *owner, TFileDialog &wanted, bool several = false) {
  TNoDialogs::Check();
  const std::string caption =
      !wanted.caption.empty() ? wanted.caption : Loc(wanted.save ? "qsSaveFileTitle" : "qsOpenFileTitle");
  QFileDialog dialog(owner ? owner : TTradForm::WindowInUse(), QString::fromStdString(caption));
  ChooseKind(dialog);
  const auto filters = NameFilters(wanted.filter);
  dialog.setAcceptMode(wanted.save ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  dialog.setFileMode(wanted.save ? QFileDialog::AnyFile
                     : several   ? QFileDialog::ExistingFiles
                                 : QFileDialog::ExistingFile);
  dialog.setOption(QFileDialog::DontConfirmOverwrite, !wanted.asksToReplace);
  dialog.setNameFilters(filters);
  // filterIndex counts from 1, so 2 selects filters[1]. For 1 nothing is done, as the dialog
  // starts with the first filter, and a number beyond the list is ignored.
  if (wanted.filterIndex > 1 && wanted.filterIndex <= filters.size())
    dialog.selectNameFilter(filters[wanted.filterIndex - 1]);
  // The extension added to a name typed without one follows the filter: "*.htm;*.html" gives
  // "htm". A filter for all files falls back on defaultExtension.
  const auto useExtension = [&] {
    const auto own = FirstExtension(wanted.filter, int(filters.indexOf(dialog.selectedNameFilter())));
    dialog.setDefaultSuffix(own.isEmpty() ? QString::fromStdString(wanted.defaultExtension) : own);
  };
  // Called once by hand after the filter is selected, since the signal reports later changes.
  useExtension();
  QObject::connect(&dialog, &QFileDialog::filterSelected, useExtension);
  SetStart(dialog, wanted.start, wanted.save);
  FitFileList(dialog);
  if (dialog.exec() != QDialog::Accepted) return {};
  if (const QWidget *parent = dialog.parentWidget()) LeaveButton(parent->window());
  // Back to counting from 1; a filter that isn't in the list gives 0.
  wanted.filterIndex = int(filters.indexOf(dialog.selectedNameFilter())) + 1;
  std::vector<std::string> chosen;
  for (const auto &file : dialog.selectedFiles()) chosen.push_back(file.toStdString());
  return chosen;
}

} // namespace

// Each kind names two language rows: "Text" reads qsTextFiles for the label and qsTextExt for the
// masks. The masks are written twice, in brackets for people and after the "|" for the code.
// Without kinds the filter is empty.
std::string FilterOfKinds(std::string_view kinds) {
  std::string filter;
  for (const auto &kind : SplitText(kinds, ',')) {
    const auto masks = Loc("qs" + kind + "Ext");
    filter += (filter.empty() ? "" : "|") + Loc("qs" + kind + "Files") + " (" + masks + ")|" + masks;
  }
  return filter;
}

std::optional<std::string> OpenSaveFileDialog(QWidget *owner, TFileDialog &dialog) {
  const auto chosen = RunFileDialog(owner, dialog);
  return chosen.empty() ? std::nullopt : std::optional(chosen.front());
}

std::optional<std::string> OpenFileSelect(QWidget *owner, std::string_view kinds, const std::string &start,
                                          const std::string &caption) {
  // The request lives for this one call, so the filter a person chose isn't remembered; callers
  // who want that use OpenSaveFileDialog with their own.
  TFileDialog dialog{.filter = FilterOfKinds(kinds), .start = start, .caption = caption};
  return OpenSaveFileDialog(owner, dialog);
}

std::vector<std::string> OpenFileMultiSelect(QWidget *owner, std::string_view kinds, const std::string &start) {
  TFileDialog dialog{.filter = FilterOfKinds(kinds), .start = start};
  // An empty list means that the dialog was cancelled.
  return RunFileDialog(owner, dialog, true);
}

std::optional<std::string> SaveFileSelect(QWidget *owner, std::string_view kinds, const std::string &start,
                                          const std::string &caption) {
  TFileDialog dialog{.filter = FilterOfKinds(kinds), .save = true, .start = start, .caption = caption};
  return OpenSaveFileDialog(owner, dialog);
}

std::optional<std::string> SelectFolder(QWidget *owner, const std::string &caption, const std::string &start) {
  TNoDialogs::Check();
  // Starts at the nearest folder that still exists, so a deleted one opens its parent instead of
  // some unrelated place.
  const auto nearest = QString::fromStdString(NearestFolder(start));
  QFileDialog dialog(owner ? owner : TTradForm::WindowInUse(), QString::fromStdString(caption), nearest);
  ChooseKind(dialog);
  dialog.setFileMode(QFileDialog::Directory);
  dialog.setOption(QFileDialog::ShowDirsOnly);
  FitFileList(dialog);
  if (dialog.exec() != QDialog::Accepted) return std::nullopt;
  // The end slash is put on here, so callers can append a file name directly.
  return AddEndSlash(dialog.selectedFiles().value(0).toStdString());
}

bool ColorDialogExecute(QWidget *owner, QColor &color) {
  TNoDialogs::Check();
  const auto chosen = QColorDialog::getColor(color, owner ? owner : TTradForm::WindowInUse());
  // A cancelled dialog returns an invalid colour; `color` then keeps its value and the result is
  // false.
  if (chosen.isValid()) color = chosen;
  return chosen.isValid();
}
