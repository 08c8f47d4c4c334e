/*
 * Leads through the mistakes of a text and carries out commands on them. Resume reads the text and
 * has it checked, Take turns the result into places, and Tell selects the current one and prompts,
 * or reports the end. Each command except Undo first saves places and position with Begin;
 * Exchange then changes the own copy and the target alike. These two have to stay equal, since all
 * places are byte offsets into both.
 */
#include "spelling/SpellWalk.h"
#include <QScopedValueRollback>
#include <algorithm>

TSpellWalk::TSpellWalk(TSpelling &spelling, TSpellTarget &target) : spelling_(spelling), target_(&target) {
  connect(&spelling, &TSpelling::Changed, this, [this] { isStale_ |= !isWorking_; });
}

void TSpellWalk::Resume() {
  if (!target_) return emit Finished();
  // The answer may come when this object is gone, hence the guarded pointer here and in the check
  // below.
  target_->Read([self = QPointer(this)](const std::vector<std::string> &texts) {
    if (!self) return;
    // If neither the text nor the known words have changed, the place is just selected again, and
    // the places stay without a new check.
    const bool isSame = texts == self->texts_;
    if (isSame && !self->isStale_) return self->Select();
    if (!isSame) self->done_.clear(); // its places are others now
    self->texts_ = texts;
    self->isStale_ = false;
    self->spelling_.Check(texts, [self](const TSpelling::TMistakes &mistakes) {
      if (self) self->Take(mistakes);
    });
  });
}

/// What stands before the place where the person is has been decided.
void TSpellWalk::Take(const TSpelling::TMistakes &mistakes) {
  // Taken before the places are cleared, as Mistake() points into them. Stopped at byte 20 of text
  // 1, all of text 0 and what begins before byte 20 is left out; without a current mistake
  // everything is kept.
  const std::pair<size_t, size_t> from =
      Mistake() ? std::pair(places_[at_].text, Mistake()->Begin) : std::pair(size_t(0), size_t(0));
  places_.clear();
  at_ = 0;
  for (size_t text = 0; text < mistakes.size(); ++text)
    for (const TSpellMistake &mistake : mistakes[text])
      if (std::pair(text, mistake.Begin) >= from) places_.push_back({text, mistake});
  Tell();
}

void TSpellWalk::Select() {
  if (target_ && Mistake()) target_->Select(places_[at_].text, Mistake()->Begin, Mistake()->End);
}

void TSpellWalk::Tell() {
  if (!Mistake()) return emit Finished();
  Select();
  emit Prompt();
}

// Saves the state before the command; Replace adds its edits to this step afterwards.
void TSpellWalk::Begin(std::function<void()> takeBack) { done_.push_back({places_, at_, {}, std::move(takeBack)}); }

void TSpellWalk::Exchange(size_t text, size_t begin, size_t end, const std::string &by) {
  texts_[text].replace(begin, end - begin, by);
  if (target_) target_->Replace(text, begin, end, by);
}

/// What comes behind it in the same text moves.
void TSpellWalk::Replace(size_t place, const std::string &by) {
  const auto [text, mistake] = places_[place];
  // Needs the step that Begin has put there. It notes the length of the new text and the old text
  // itself, which is what Undo needs to swap them back.
  done_.back().edits.push_back(
      {text, mistake.Begin, by.size(), texts_[text].substr(mistake.Begin, mistake.End - mistake.Begin)});
  Exchange(text, mistake.Begin, mistake.End, by);
  // The places are in order, so the first one of another text ends the loop. If "teh" at 4 to 7
  // becomes "their", a mistake at 10 to 13 moves to 12 to 15. For a shorter word the unsigned
  // difference wraps around, and the addition wraps it back.
  for (size_t i = place + 1; i < places_.size() && places_[i].text == text; ++i) {
    places_[i].mistake.Begin += by.size() - (mistake.End - mistake.Begin);
    places_[i].mistake.End += by.size() - (mistake.End - mistake.Begin);
  }
}

void TSpellWalk::Ignore() {
  if (!Mistake()) return;
  Begin();
  ++at_;
  Tell();
}

/// The word is no mistake any more, from here on.
void TSpellWalk::Drop(const std::string &word) {
  places_.erase(std::remove_if(places_.begin() + std::ptrdiff_t(at_), places_.end(),
                               [&](const TPlace &place) {
                                 // The second test also drops other forms: once "lego" is added,
                                 // "Lego" is known too.
                                 return place.mistake.Word == word || spelling_.Personal().Knows(place.mistake.Word);
                               }),
                places_.end());
}

void TSpellWalk::IgnoreAll() {
  if (!Mistake()) return;
  // A copy, since Drop removes the place that holds the word.
  const std::string word = Mistake()->Word;
  Begin([this, word] { spelling_.Heed(word); });
  // Keeps a Changed signal that this command causes from marking the check as stale.
  const QScopedValueRollback working(isWorking_, true);
  spelling_.IgnoreAll(word);
  Drop(word);
  Tell();
}

void TSpellWalk::Change(const std::string &by) {
  if (!Mistake()) return;
  const TSpellMistake mistake = *Mistake();
  Begin();
  // Writing a repeated word once is no choice of spelling, so it isn't learned below.
  Replace(at_, mistake.IsRepeated ? mistake.Once() : by);
  if (!mistake.IsRepeated) spelling_.Learn(mistake.Word, by);
  ++at_;
  Tell();
}

void TSpellWalk::ChangeAll(const std::string &by) {
  if (!Mistake()) return;
  Begin();
  ReplaceAll(by);
}

void TSpellWalk::ReplaceAll(const std::string &by) {
  const std::string word = Mistake()->Word;
  const auto replace = [&] {
    // Goes forward, as each replacement moves the places behind it before their turn comes.
    for (size_t i = at_; i < places_.size(); ++i)
      if (places_[i].mistake.Word == word) Replace(i, by);
  };
  if (target_) target_->Together(replace);
  spelling_.Learn(word, by);
  Drop(word);
  Tell();
}

void TSpellWalk::Add() {
  if (!Mistake()) return;
  const std::string word = Mistake()->Word;
  Begin([this, word] {
    // Starts from the words at the time of the undo, so others added since then stay.
    std::set<std::string> words = spelling_.Personal().Words();
    words.erase(word);
    spelling_.SetPersonal(std::move(words), spelling_.Personal().Corrections());
  });
  const QScopedValueRollback working(isWorking_, true);
  spelling_.Add(word);
  Drop(word);
  Tell();
}

void TSpellWalk::AutoCorrect(const std::string &by) {
  if (!Mistake()) return;
  const std::string word = Mistake()->Word;
  // Copied before the change, because the undo puts back this whole map.
  const auto corrections = spelling_.Personal().Corrections();
  Begin([this, corrections] { spelling_.SetPersonal(spelling_.Personal().Words(), corrections); });
  const QScopedValueRollback working(isWorking_, true);
  spelling_.AddCorrection(word, by);
  ReplaceAll(by);
}

void TSpellWalk::Undo() {
  if (done_.empty()) return;
  TStep step = std::move(done_.back());
  done_.pop_back();
  // The last edit goes first, because each offset counts the edits before it. With "teh teh"
  // changed to "their their", the second edit begins at 6, which is only right while the first is
  // still in place.
  const auto takeBack = [&] {
    for (auto edit = step.edits.rbegin(); edit != step.edits.rend(); ++edit)
      Exchange(edit->text, edit->begin, edit->begin + edit->length, edit->before);
  };
  if (target_) target_->Together(takeBack);
  const QScopedValueRollback working(isWorking_, true);
  if (step.takeBack) step.takeBack();
  places_ = std::move(step.places);
  at_ = step.at;
  Tell();
}
