// A field of several lines. Qt's own ends the program when somebody pastes while the clipboard is empty, as it is once the program
// that was copied from has ended.
#pragma once
#include <QKeyEvent>
#include <QMimeData>
#include <QPlainTextEdit>

class TTextEdit : public QPlainTextEdit {
public:
  using QPlainTextEdit::QPlainTextEdit;

protected:
  void insertFromMimeData(const QMimeData *data) override {
    if (!data->formats().isEmpty()) QPlainTextEdit::insertFromMimeData(data);
  }
  /// People also know this key for Redo, and the editor of pages has it.
  void keyPressEvent(QKeyEvent *event) override {
    if (event->keyCombination() == (Qt::CTRL | Qt::Key_Y)) redo();
    else QPlainTextEdit::keyPressEvent(event);
  }
};
