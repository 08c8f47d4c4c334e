// The tab "Text": what people read whose mail program shows no HTML.
#pragma once
#include "editor/windows/EditView.h"
#include "editor/windows/EditedText.h"
#include "ui/TextEdit.h"
#include <QTimer>
#include <memory>

class TWorkspace;

class TTextView : public TTextEdit, public TEditView {
  Q_OBJECT
public:
  explicit TTextView(TWorkspace &workspace, std::unique_ptr<TEditedText> text = nullptr);

  void DoEditAction(EditItem item) override;
  bool CanDo(EditItem item) const override;
  void Redo() override { redo(); }
  bool CanRedo() const override { return document()->isRedoAvailable(); }
  // Replaces the selection, if there is one.
  void InsertField(const std::string &field) override { insertPlainText(QString::fromStdString(field)); }
  std::string ChosenHtml() const override;
  void Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool)> then) override;
  void FocusView() override { setFocus(); }
  void ShowContent() override;
  void Commit() override;

signals:
  void StateChanged();

protected:
  // Qt calls this for pasting and for dropping, so both go through the same filter.
  void insertFromMimeData(const QMimeData *data) override;
  void mouseDoubleClickEvent(QMouseEvent *event) override;

private:
  TWorkspace &workspace_;
  // Never null: the constructor puts a TMessageText in place of a null argument.
  std::unique_ptr<TEditedText> text_;
  // Started anew by each edit; Commit and ShowContent stop it.
  QTimer pause_;
  // True only while ShowContent fills the document, whose change signal would otherwise start a
  // commit.
  bool isShowing_ = false;
};
