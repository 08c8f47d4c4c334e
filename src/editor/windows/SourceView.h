// The tab "HTML": the source of the message, for those who read it.
#pragma once
#include "editor/windows/EditView.h"
#include "editor/windows/EditedText.h"
#include <QTimer>
#include <QWidget>
#include <memory>

class QsciScintilla;
class TWorkspace;

class TSourceView : public QWidget, public TEditView {
  Q_OBJECT
public:
  explicit TSourceView(TWorkspace &workspace, std::unique_ptr<TEditedText> text = nullptr);

  void DoEditAction(EditItem item) override;
  bool CanDo(EditItem item) const override;
  void Redo() override;
  bool CanRedo() const override;
  void InsertField(const std::string &field) override;
  std::string ChosenHtml() const override;
  void Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool)> then) override;
  void FocusView() override;
  void ShowContent() override;
  void Commit() override;
  void ReadOptions();

signals:
  // Emitted for edits and for changes of the selection, on which the answers of CanDo depend.
  void StateChanged();

protected:
  void changeEvent(QEvent *event) override;

private:
  void Paint();
  void TextChanged();
  TWorkspace &workspace_;
  // Where the source is read from and stored to; never null, as the constructor puts a default in
  // place of a null argument.
  std::unique_ptr<TEditedText> text_;
  // Owned by this widget through its layout.
  QsciScintilla *memo_;
  QTimer pause_;
  // True only while ShowContent fills the memo, so that TextChanged doesn't take this for typing.
  bool isShowing_ = false;
};
