// The spelling checker of the program: what is right is told by the ticked dictionaries and the person's own words.
//
//   spelling.Check({"A tset"}, [](const auto &mistakes) { ... mistakes[0][0].Word == "tset" ... });
//
// Dictionaries take a while to load and to make suggestions, so all answers come from the event loop.
#pragma once
#include "session/Session.h"
#include "shared/Loc.h"
#include "spelling/Mistakes.h"
#include "spelling/PersonalWords.h"
#include "spelling/SpellSettings.h"
#include <QObject>
#include <array>
#include <memory>
#include <set>

class TDictionaries;

class TSpelling : public QObject {
  Q_OBJECT
public:
  using TMistakes = std::vector<std::vector<TSpellMistake>>; // of each text

  explicit TSpelling(TSession &session);
  ~TSpelling() override;

  /// Reads the settings and the person's words: at the start and after the options dialog.
  void PrepareDictionnaries();
  const TSpellSettings &Settings();
  void ChangeSettings(TSpellSettings settings);
  const TPersonalWords &Personal();
  /// False for the last dictionary, which stays.
  bool ToggleDictionary(size_t dictionary);
  /// Its word list is on this machine.
  static bool IsInstalled(const TMainDictionary &dictionary);

  void Check(std::vector<std::string> texts, std::function<void(const TMistakes &)> then);
  void Suggest(const std::string &word, std::function<void(const std::vector<std::string> &)> then);
  /// What to write instead of a word that has just been typed; empty to leave it.
  void Correct(const std::string &word, std::function<void(const std::string &right)> then);

  // What the person says of a word. What can't be stored is told to them.

  void Add(const std::string &word);
  void AddCorrection(const std::string &wrong, const std::string &right);
  void Learn(const std::string &wrong, const std::string &right);
  void SetPersonal(std::set<std::string> words, std::map<std::string, std::string> corrections);
  /// Until the program ends.
  void IgnoreAll(const std::string &word);
  /// Takes back IgnoreAll.
  void Heed(const std::string &word);

signals:
  /// Other words are right now.
  void Changed();

private:
  class TJudge;
  void Prepare();
  void NoteLanguage(const std::vector<std::string> &texts);
  void Store(const std::function<void()> &change);
  std::shared_ptr<const TJudge> Judge();

  TSession &session_;
  TSpellSettings settings_;
  TPersonalWords personal_;
  std::set<std::string> ignored_;
  std::array<std::set<std::string>, MainDictionaries.size()> small_; // words of each language in the open campaign
  std::string written_; // the language of its message; empty: not known, and taken for that of the interface
  std::shared_ptr<TDictionaries> checking_, suggesting_; // apart, since suggestions take long
  bool isPrepared_ = false;
  TLanguageObserver language_{[this] {
    if (isPrepared_) PrepareDictionnaries();
  }};
};
