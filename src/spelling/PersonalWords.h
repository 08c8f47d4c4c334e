// What this person writes: words that no dictionary has, and what to write instead of others. "DCustom.dic" has a word on
// each line, or "wrong=right" for what is corrected while typing; "DLearn.dic" has "wrong=right" for what was chosen
// from the suggestions, the latest last. Both are UTF-8 and are replaced with each change.
#pragma once
#include <map>
#include <set>
#include <string>
#include <vector>

class TPersonalWords {
public:
  /// Throws EFileError for a file that can't be read; it is then never saved over.
  void Load(const std::string &folder);

  /// Also with a capital at its start, or in capitals.
  bool Knows(const std::string &word) const;
  const std::set<std::string> &Words() const { return words_; }
  const std::map<std::string, std::string> &Corrections() const { return corrections_; }
  /// What to write instead; empty for nothing. It takes over the word's capitals.
  std::string CorrectionOf(const std::string &word) const;
  /// What was chosen for that word before; empty for nothing.
  std::string LearnedFor(const std::string &word) const;

  // These are stored at once. Throw EFileError; then nothing has changed.
  void Add(const std::string &word);
  void AddCorrection(const std::string &wrong, const std::string &right);
  void Learn(const std::string &wrong, const std::string &right);
  /// All of both, as edited in the options.
  void Set(std::set<std::string> words, std::map<std::string, std::string> corrections);

private:
  /// Saving over files that couldn't be read would lose what is in them.
  void NeedFiles();
  std::string folder_;
  std::set<std::string> words_;
  std::map<std::string, std::string> corrections_;
  std::vector<std::pair<std::string, std::string>> learned_; // the latest last
  bool isReadable_ = false;
};

/// The word with the capitals that another one has: all, the first one, or its own.
std::string WithCapitalsOf(const std::string &word, const std::string &model);
