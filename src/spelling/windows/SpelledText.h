// A plain text whose words are checked. Its underlines are drawn over it and move with it.
#pragma once
#include "spelling/windows/SpelledView.h"
#include <QTextCursor>

class QPlainTextEdit;

class TSpelledText : public TSpelledView {
  Q_OBJECT
public:
  TSpelledText(TSpelling &spelling, QPlainTextEdit &edit, const char *version = "qsTextVersion");

  void Read(std::function<void(const std::vector<std::string> &texts)> then) override;
  void Select(size_t text, size_t begin, size_t end) override;
  void Replace(size_t text, size_t begin, size_t end, const std::string &by) override;
  void ReplaceChosen(const std::string &by) override;
  void Together(const std::function<void()> &change) override;

protected:
  void Mark() override;
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  struct TMark {
    QTextCursor place;
    TSpellMistake mistake;
  };
  QTextCursor Place(size_t begin, size_t end) const;
  void Edited(int at, int removed, int added);
  void CorrectBefore(int at);
  void Show();
  void Choose(const QTextCursor &at);

  QPlainTextEdit &edit_;
  std::vector<TMark> marks_;
  int writing_ = -1; // where the person types: a word that ends there isn't finished
  QTextCursor chosenPlace_;
};
