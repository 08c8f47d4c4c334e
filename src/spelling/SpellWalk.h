// Goes through a text from mistake to mistake, with the commands of the spelling dialog. Each can be undone, as often as
// wanted. The text may be changed meanwhile: Resume looks again.
#pragma once
#include "spelling/Spelling.h"
#include <QPointer>
#include <QRect>
#include <optional>

/// The text that is checked, in pieces that no word spans. Places are bytes of a piece.
class TSpellTarget : public QObject {
  Q_OBJECT
public:
  using QObject::QObject;
  virtual void Read(std::function<void(const std::vector<std::string> &texts)> then) = 0;
  virtual void Select(size_t text, size_t begin, size_t end) = 0;
  virtual void Replace(size_t text, size_t begin, size_t end, const std::string &by) = 0;
  /// All that `change` replaces is one step for the undo of the view.
  virtual void Together(const std::function<void()> &change) { change(); }

signals:
  /// Where what was selected is seen, on the screen.
  void Selected(const QRect &place);
};

class TSpellWalk : public QObject {
  Q_OBJECT
public:
  TSpellWalk(TSpelling &spelling, TSpellTarget &target);
  /// To the first mistake, or after changes from outside to that where it stopped.
  void Resume();
  /// None at the end.
  const TSpellMistake *Mistake() const { return at_ < places_.size() ? &places_[at_].mistake : nullptr; }

  void Ignore();
  void IgnoreAll();
  /// A repeated word is written once, whatever `by` says.
  void Change(const std::string &by);
  void ChangeAll(const std::string &by);
  void Add();
  void AutoCorrect(const std::string &by);
  void Undo();
  bool CanUndo() const { return !done_.empty(); }

signals:
  /// At another mistake.
  void Prompt();
  /// There is no mistake any more.
  void Finished();

private:
  struct TPlace {
    size_t text;
    TSpellMistake mistake;
  };
  struct TEdit {
    size_t text, begin, length; // of what stands there now
    std::string before;
  };
  /// What a command did.
  struct TStep {
    std::vector<TPlace> places;
    size_t at;
    std::vector<TEdit> edits;
    std::function<void()> takeBack;
  };
  void Begin(std::function<void()> takeBack = {});
  void Replace(size_t place, const std::string &by);
  void ReplaceAll(const std::string &by);
  void Exchange(size_t text, size_t begin, size_t end, const std::string &by);
  void Drop(const std::string &word);
  void Take(const TSpelling::TMistakes &mistakes);
  void Select();
  void Tell();

  TSpelling &spelling_;
  QPointer<TSpellTarget> target_;
  std::vector<std::string> texts_;
  std::vector<TPlace> places_; // of all mistakes
  size_t at_ = 0;
  std::vector<TStep> done_;
  bool isStale_ = true;    // other words are right than when the text was checked
  bool isWorking_ = false; // it is this object that says so
};
