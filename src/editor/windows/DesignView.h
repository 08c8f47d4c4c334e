// The tab "Design": the message as it looks, with its tool bars.
#pragma once
#include "editor/IncludedPictures.h"
#include "editor/windows/EditView.h"
#include "editor/windows/EditedText.h"
#include "editor/windows/Editor.h"
#include <QWidget>
#include <memory>

class QComboBox;
class QMimeData;
class TEditorCommands;
class TFontBox;
class TWorkspace;

class TDesignView : public QWidget, public TEditView {
  Q_OBJECT
public:
  TDesignView(TWorkspace &workspace, TEditorCommands &commands, std::unique_ptr<TEditedText> text = nullptr);
  ::Editor &Editor() const { return *editor_; }
  /// Those of the text: of the message, the open campaign's.
  TIncludedPictures Pictures() const;
  /// Hears of each picture that was pasted or dropped, before the page shows it.
  std::function<void(const std::string &address)> OnPictureTaken;
  std::function<std::string(const std::string &folder, const std::string &file)> LightenPicture;

  void DoEditAction(EditItem item) override;
  bool CanDo(EditItem item) const override;
  void Redo() override { editor_->Redo(); }
  bool CanRedo() const override { return editor_->State().CanRedo; }
  void PasteTextOnly() override;
  void InsertField(const std::string &field) override { editor_->SetSelText(field); }
  bool CanFind() const override { return !editor_->Busy(); }
  void Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool)> then) override;
  void FocusView() override { editor_->setFocus(); }
  void ShowContent() override;
  /// The next time that it comes into sight, without the steps before: its pictures or fields are others now.
  void ShowAnew() { isStale_ = true; }
  void Commit() override;
  /// The options of the HTML source may have changed.
  void ReadOptions();

  /// The boxes for the second tool bar.
  TFontBox *FontBox() const { return fonts_; }
  QComboBox *SizeBox() const { return sizes_; }

private:
  void ConnectCommands(TEditorCommands &commands);
  void ConnectTables(TEditorCommands &commands);
  void ChooseColor(void (::Editor::*set)(const std::string &));
  void EditorDisplayChanged();
  void Paste(Pasted what);
  void PasteData(const QMimeData &data, bool isOwn);
  void Take(const std::string &html);
  void WaitForPage(const std::function<bool()> &isThere);

  TWorkspace &workspace_;
  std::unique_ptr<TEditedText> text_;
  ::Editor *editor_;
  TFontBox *fonts_;
  QComboBox *sizes_;
  bool isStale_ = false;
  std::string shown_; // the source that the editor began with, or gave last
};
