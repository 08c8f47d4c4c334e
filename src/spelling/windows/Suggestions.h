// The first entries of a pop-up menu that opens on a misspelt word: what it may mean, and what else can be done about it.
#pragma once
#include <QObject>
#include <functional>
#include <vector>

class QAction;
class QMenu;
class TSpelledView;
class TSpelling;

class TSuggestions : public QObject {
  Q_OBJECT
public:
  /// `view` gives the one on which the menu opens; none where no words are checked.
  TSuggestions(TSpelling &spelling, QMenu &menu, std::function<TSpelledView *()> view);

private:
  void Fill();
  void ShowFound(TSpelledView &view, const std::string &word, const std::vector<std::string> &found);
  QAction *Add(const QString &text, QAction *before, std::function<void()> run);
  TSpelling &spelling_;
  QMenu &menu_;
  std::function<TSpelledView *()> view_;
  std::vector<QAction *> actions_, hidden_;
};
