// A field of several lines. Qt's own ends the program when somebody pastes while the clipboard is empty, as it is once the program
// that was copied from has ended.
#pragma once
#include <QMimeData>
#include <QPlainTextEdit>

class TTextEdit : public QPlainTextEdit {
public:
  using QPlainTextEdit::QPlainTextEdit;

protected:
  void insertFromMimeData(const QMimeData *data) override {
    if (!data->formats().isEmpty()) QPlainTextEdit::insertFromMimeData(data);
  }
};
