/*
 * Tells right words from wrong ones by the ticked dictionaries, the person's own words and those
 * ignored for now, and finds suggestions and corrections. Prepare() loads the settings, the
 * person's words and the dictionaries on first need; PrepareDictionnaries() loads them anew and
 * then sends Changed. Slow work runs in jobs, which hold their own share of the state, so that it
 * can be replaced while they run. Checked texts also serve to guess the language of the open
 * campaign, as long as the person hasn't chosen dictionaries.
 */
#include "spelling/Spelling.h"
#include "base/Errors.h"
#include "campaign/Campaign.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "spelling/Dictionaries.h"
#include "spelling/SpellWords.h"
#include <QStandardPaths>
#include <algorithm>
#include <string_view>
#include <utility>

namespace {

/// The path of its word list without extension; empty when it isn't installed.
std::string PathOf(const TMainDictionary &dictionary) {
  // The first folder that has the list wins, so hunspell goes before myspell.
  for (const char *folder : {"hunspell/", "myspell/dicts/"}) {
    const QString name = QString(folder) + dictionary.Words;
    const QString found = QStandardPaths::locate(QStandardPaths::GenericDataLocation, name + ".dic");
    // Takes off the four characters of ".dic": ".../hunspell/xx.dic" becomes ".../hunspell/xx".
    if (!found.isEmpty()) return found.chopped(4).toStdString();
  }
  return "";
}

/// "THis", typed with a key held too long.
std::string WithOneCapital(const std::string &word) {
  const QString text = QString::fromStdString(word);
  // At least three letters, two capitals and then small ones alone: "THis" becomes "This", while
  // "TV" is too short and "USA" has a third capital. Both give an empty string, which means that
  // there is nothing to correct.
  const bool isIt = text.size() > 2 && text[0].isUpper() && text[1].isUpper() &&
                    std::all_of(text.begin() + 2, text.end(), [](QChar c) { return c.isLower(); });
  return isIt ? (text[0] + text.mid(1).toLower()).toStdString() : "";
}

} // namespace

/// All that a check needs, for another thread.
class TSpelling::TJudge {
public:
  // Takes copies of the person's words, the ignored words and the rules, but shares the
  // dictionaries. A job thus sees the state at its start, whatever the person adds meanwhile.
  TJudge(std::shared_ptr<TDictionaries> dictionaries, TPersonalWords personal, std::set<std::string> ignored,
         const TSpellRules &rules)
      : dictionaries_(std::move(dictionaries)), personal_(std::move(personal)), ignored_(std::move(ignored)),
        rules_(rules) {}
  bool Knows(const std::string &word) const {
    // One source is enough. The dictionaries come last and are asked only about words that the
    // other two don't have.
    return ignored_.contains(word) || personal_.Knows(word) || dictionaries_->Knows(word);
  }
  std::vector<TSpellMistake> Check(const std::string &text) const {
    return FindMistakes(text, rules_, [this](const std::string &word) { return Knows(word); });
  }

private:
  std::shared_ptr<TDictionaries> dictionaries_;
  TPersonalWords personal_;
  std::set<std::string> ignored_;
  TSpellRules rules_;
};

TSpelling::TSpelling(TSession &session) : session_(session) {
  // The guess at the language belongs to one campaign. If there was one, the dictionaries are
  // prepared again, this time without it.
  connect(&session.Campaign, &TCampaign::Opened, this, [this] {
    small_ = {};
    if (!std::exchange(written_, "").empty()) PrepareDictionnaries();
  });
}
TSpelling::~TSpelling() = default;

void TSpelling::PrepareDictionnaries() {
  // Set before the work, since a listener of Changed may call Settings() or Personal(), whose
  // Prepare() would otherwise start all this again.
  isPrepared_ = true;
  const std::string &folder = session_.Folders.ApplicationData();
  const TOptionsFile options(folder);
  // Options and personal words are read in two steps, so that a failure in the first is told and
  // the second still runs.
  Store([&] {
    settings_ = TSpellSettings::Read(options.Read(), written_.empty() ? InterfaceLanguage() : written_);
    options.Change([&](TIni &ini) { settings_.Write(ini); });
  });
  Store([&] { personal_.Load(folder); });
  std::vector<std::string> paths;
  // Ticks and main dictionaries share their index. A dictionary that is ticked but not installed
  // is passed over.
  for (size_t i = 0; i < MainDictionaries.size(); ++i)
    if (settings_.Dictionaries[i])
      if (std::string path = PathOf(MainDictionaries[i]); !path.empty()) paths.push_back(std::move(path));
  // New objects take the place of the old ones; a job that still holds an old one keeps it alive
  // until it is done.
  checking_ = std::make_shared<TDictionaries>(paths);
  suggesting_ = std::make_shared<TDictionaries>(paths);
  emit Changed();
}

void TSpelling::Prepare() {
  if (!isPrepared_) PrepareDictionnaries();
}

/// Words count once: who writes on in one half of a message in two languages doesn't outweigh the other.
void TSpelling::NoteLanguage(const std::vector<std::string> &texts) {
  if (settings_.HasChosen) return;
  for (const std::string &text : texts)
    for (const TTextWord &found : WordsOf(text)) {
      // Small is searched for the word with a blank on either side, so that "de" isn't found
      // within "der".
      const std::string word = LowerText(std::string_view(text).substr(found.Begin, found.End - found.Begin));
      for (size_t i = 0; i < small_.size(); ++i)
        if (std::string_view(MainDictionaries[i].Small).find(" " + word + " ") != std::string_view::npos)
          small_[i].insert(word);
    }
  constexpr size_t enough = 3;
  for (size_t i = 0; i < small_.size(); ++i) {
    const size_t words = small_[i].size();
    // A language must have at least three times as many different words as each other one: 3
    // against 1 is enough, 3 against 2 is not, 6 against 2 is.
    const auto isRare = [&](const auto &other) { return &other == &small_[i] || other.size() * 3 <= words; };
    if (words < enough || !std::ranges::all_of(small_, isRare) || settings_.Dictionaries[i]) continue;
    const char *language = MainDictionaries[i].Language;
    if (written_ == language || !IsInstalled(MainDictionaries[i])) continue; // options that can't be read don't tick it
    // Must be set before preparing, which reads the settings for this language. The method then
    // ends, as the settings have changed under the loop.
    written_ = language;
    return PrepareDictionnaries();
  }
}

const TSpellSettings &TSpelling::Settings() { return Prepare(), settings_; }
const TPersonalWords &TSpelling::Personal() { return Prepare(), personal_; }

void TSpelling::ChangeSettings(TSpellSettings settings) {
  if (settings == Settings()) return;
  // Only other ticks count as a choice and end the guessing in NoteLanguage; a change of the rules
  // alone doesn't.
  settings.HasChosen |= settings.Dictionaries != settings_.Dictionaries;
  Store([&] { TOptionsFile(session_.Folders.ApplicationData()).Change([&](TIni &ini) { settings.Write(ini); }); });
  // Takes the settings from the options file again rather than from the argument, and loads the
  // dictionaries that are ticked now.
  PrepareDictionnaries();
}

bool TSpelling::ToggleDictionary(size_t dictionary) {
  // Works on a copy, so that ChangeSettings can still compare it with the settings in force.
  TSpellSettings settings = Settings();
  if (!settings.Toggle(dictionary)) return false;
  ChangeSettings(settings);
  return true;
}

bool TSpelling::IsInstalled(const TMainDictionary &dictionary) { return !PathOf(dictionary).empty(); }

// Checks

std::shared_ptr<const TSpelling::TJudge> TSpelling::Judge() {
  Prepare();
  return std::make_shared<TJudge>(checking_, personal_, ignored_, settings_.Rules);
}

void TSpelling::Check(std::vector<std::string> texts, std::function<void(const TMistakes &)> then) {
  Prepare();
  // Goes before Judge(), since it may replace the dictionaries that the judge takes along.
  NoteLanguage(texts);
  session_.Jobs
      .Start<TMistakes>(
          [judge = Judge(), texts = std::move(texts)](TJob &job, TMistakes &mistakes) {
            for (const std::string &text : texts) {
              // Looks between texts whether the job is to stop; a text once begun is checked to
              // its end.
              if (job.Stop().stop_requested()) return;
              mistakes.push_back(judge->Check(text));
            }
          },
          {.OnEnd = [then = std::move(then)](TMistakes &mistakes) { then(mistakes); }})
      .Detach();
}

void TSpelling::Suggest(const std::string &word, std::function<void(const std::vector<std::string> &)> then) {
  using TWords = std::vector<std::string>;
  Prepare();
  session_.Jobs
      .Start<TWords>([dictionaries = suggesting_, word](TJob &, TWords &found) { found = dictionaries->Suggest(word); },
                     {.OnEnd =
                          [learned = personal_.LearnedFor(word), then = std::move(then)](TWords &found) {
                            // What the person chose before for this word goes first, and is erased
                            // from the others so that it doesn't stand there twice: "test, set"
                            // with "set" learned becomes "set, test".
                            if (!learned.empty()) {
                              std::erase(found, learned);
                              found.insert(found.begin(), learned);
                            }
                            then(found);
                          }})
      .Detach();
}

void TSpelling::Correct(const std::string &word, std::function<void(const std::string &)> then) {
  if (!Settings().LiveCorrection) return;
  // The person's own correction needs no dictionary, so `then` runs before this method returns.
  // Where there is nothing to correct, `then` isn't called at all.
  if (const std::string right = personal_.CorrectionOf(word); !right.empty()) return then(right);
  const std::string right = settings_.TwoInitialCapitals ? WithOneCapital(word) : "";
  if (right.empty()) return;
  session_.Jobs
      .Start<bool>(
          [judge = Judge(), word, right](TJob &, bool &is) { is = !judge->Knows(word) && judge->Knows(right); },
          {.OnEnd =
               [right, then = std::move(then)](bool &is) {
                 if (is) then(right);
               }})
      .Detach();
}

// The person's words

void TSpelling::Store(const std::function<void()> &change) {
  // Tells the person of an ETovarelle and returns as usual, so callers go on after a failure.
  // Other exceptions pass through.
  try {
    change();
  } catch (const ETovarelle &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
  }
}

void TSpelling::Add(const std::string &word) {
  Prepare();
  Store([&] { personal_.Add(word); });
  emit Changed();
}

void TSpelling::AddCorrection(const std::string &wrong, const std::string &right) {
  Prepare();
  Store([&] { personal_.AddCorrection(wrong, right); });
}

void TSpelling::Learn(const std::string &wrong, const std::string &right) {
  Prepare();
  Store([&] { personal_.Learn(wrong, right); });
}

void TSpelling::SetPersonal(std::set<std::string> words, std::map<std::string, std::string> corrections) {
  // Personal() prepares first, so that the comparison is with loaded words. Without a difference
  // nothing is written and no Changed is sent.
  if (words == Personal().Words() && corrections == personal_.Corrections()) return;
  Store([&] { personal_.Set(std::move(words), std::move(corrections)); });
  emit Changed();
}

void TSpelling::IgnoreAll(const std::string &word) {
  // Kept in memory alone and left as it is by PrepareDictionnaries(), so it outlasts a change of
  // dictionaries.
  ignored_.insert(word);
  emit Changed();
}

void TSpelling::Heed(const std::string &word) {
  ignored_.erase(word);
  emit Changed();
}
