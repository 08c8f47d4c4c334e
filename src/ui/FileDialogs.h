// Choosing files, folders and colours.
//
// Kinds of files are names such as "txt,csv,all"; what each is called and which files belong to it are the
// language texts "qs<kind>Files" and "qs<kind>Ext".
#pragma once
#include <QColor>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class QWidget;

/// `start` is a folder or a file; it need not exist any more.
std::optional<std::string> OpenFileSelect(QWidget *owner, std::string_view kinds, const std::string &start,
                                          const std::string &caption = "");
std::vector<std::string> OpenFileMultiSelect(QWidget *owner, std::string_view kinds, const std::string &start);
/// A name without an extension gets that of the chosen kind.
std::optional<std::string> SaveFileSelect(QWidget *owner, std::string_view kinds, const std::string &start,
                                          const std::string &caption = "");
/// For filters that have no kind: labels and masks in turn, "Rules (*.rul)|*.rul|All files|*".
struct TFileDialog {
  std::string filter = {};
  bool save = false;
  std::string start = {}, caption = {};
  std::string defaultExtension = {}; // without the dot
  int filterIndex = 1;               // from 1; the chosen one afterwards
  bool asksToReplace = true;         // when a file to save exists; otherwise the caller knows what becomes of it
};
std::optional<std::string> OpenSaveFileDialog(QWidget *owner, TFileDialog &dialog);
/// "txt,all" to "Text files (*.txt)|*.txt|All files (*)|*".
std::string FilterOfKinds(std::string_view kinds);
/// Ends with "/".
std::optional<std::string> SelectFolder(QWidget *owner, const std::string &caption, const std::string &start);
/// Changes the colour only when one was chosen.
bool ColorDialogExecute(QWidget *owner, QColor &color);
