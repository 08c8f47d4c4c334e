/*
 * Keeps a person's own words, corrections and earlier choices in memory and in two text files.
 * Load gives the folder and has to come first. A change is made in a copy, written to the file,
 * and only then taken over by the members, so a failed write leaves them as they were. Knows and
 * CorrectionOf also try the word in lower case, so that one entry serves several ways of writing
 * it.
 */
#include "spelling/PersonalWords.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *CustomFile = "DCustom.dic", *LearnFile = "DLearn.dic";
constexpr size_t MostLearned = 1000;

// In bytes, so that cutting there never splits a letter such as "é"; 0 for an empty text.
size_t FirstLength(const std::string &text) {
  const char *at = text.data();
  if (!text.empty()) NextCharacter(at, at + text.size());
  return static_cast<size_t>(at - text.data());
}

std::string WithFirstCapital(const std::string &word) {
  const size_t first = FirstLength(word);
  return UpperText(word.substr(0, first)) + word.substr(first);
}

std::vector<std::string> LinesOf(const std::string &path) {
  std::vector<std::string> lines;
  for (const std::string &line : StringToList(DecodeMixed(ReadFileIfExists(path).value_or("")), '\n'))
    if (std::string trimmed = Trim(line); !trimmed.empty()) lines.push_back(std::move(trimmed));
  return lines;
}

// Splits at the first "=": "a=b=c" gives "a" and "b=c". Without any, the second part is empty,
// which marks a plain word.
std::pair<std::string, std::string> PairOf(const std::string &line) {
  const size_t equals = line.find('=');
  return equals == std::string::npos ? std::pair(line, std::string())
                                     : std::pair(Trim(line.substr(0, equals)), Trim(line.substr(equals + 1)));
}

/// A word that stands in these files has none of their signs.
std::string Stored(const std::string &word) { return Trim(CleanChars(word, "=\r\n")); }

} // namespace

std::string WithCapitalsOf(const std::string &word, const std::string &model) {
  const std::string first = model.substr(0, FirstLength(model));
  // A single capital such as "A" counts as a first capital, not as all capitals, so its
  // replacement isn't written in capitals throughout. A model without letters, such as "12",
  // equals its lower case and is left out too.
  if (first.size() < model.size() && UpperText(model) == model && LowerText(model) != model) return UpperText(word);
  return LowerText(first) != first ? WithFirstCapital(word) : word;
}

void TPersonalWords::Load(const std::string &folder) {
  folder_ = folder;
  // Stays false until both files are read. If reading throws, the next change tries again before
  // it writes anything.
  isReadable_ = false;
  words_.clear();
  corrections_.clear();
  learned_.clear();
  // The folder is put directly before the file name, so it has to end with its separator.
  for (const std::string &line : LinesOf(folder + CustomFile)) {
    auto [word, right] = PairOf(line);
    if (word.empty()) continue;
    if (right.empty()) words_.insert(std::move(word));
    else corrections_[word] = right;
  }
  for (const std::string &line : LinesOf(folder + LearnFile))
    if (auto [word, right] = PairOf(line); !word.empty() && !right.empty()) learned_.emplace_back(word, right);
  isReadable_ = true;
}

bool TPersonalWords::Knows(const std::string &word) const {
  if (words_.contains(word)) return true;
  // A word in lower case has no other form to try.
  if (LowerText(word) == word) return false;
  const std::string lower = LowerText(word);
  const bool isUpper = UpperText(word) == word;
  if (words_.contains(lower) && (isUpper || WithFirstCapital(lower) == word)) return true;
  // For own words with capitals inside: a stored "eBook" makes "EBOOK" right, though "ebook" isn't
  // stored. "Ebook" stays unknown.
  return isUpper && std::ranges::any_of(words_, [&](const std::string &own) { return UpperText(own) == word; });
}

std::string TPersonalWords::CorrectionOf(const std::string &word) const {
  // An entry for exactly this spelling is used as it stands. Otherwise "teh=the" turns "Teh" into
  // "The" and "TEH" into "THE".
  if (const auto found = corrections_.find(word); found != corrections_.end()) return found->second;
  const auto found = corrections_.find(LowerText(word));
  return found == corrections_.end() ? "" : WithCapitalsOf(found->second, word);
}

std::string TPersonalWords::LearnedFor(const std::string &word) const {
  // Searched from the back, so the latest choice wins should the file have a word twice.
  const auto found =
      std::ranges::find(learned_.rbegin(), learned_.rend(), word, &std::pair<std::string, std::string>::first);
  return found == learned_.rend() ? "" : found->second;
}

void TPersonalWords::NeedFiles() {
  if (!isReadable_) Load(folder_);
}

void TPersonalWords::Add(const std::string &word) {
  // Has to come before the copy: the call in Set would be too late, and the words in the file
  // would be missing from what is written.
  NeedFiles();
  std::set<std::string> words = words_;
  words.insert(word);
  Set(std::move(words), corrections_);
}

void TPersonalWords::AddCorrection(const std::string &wrong, const std::string &right) {
  NeedFiles();
  std::map<std::string, std::string> corrections = corrections_;
  corrections[wrong] = right;
  Set(words_, std::move(corrections));
}

void TPersonalWords::Set(std::set<std::string> words, std::map<std::string, std::string> corrections) {
  NeedFiles();
  std::string text;
  // Stored takes out "=" and line ends, which would make a word read back as a correction or as
  // two words. What is empty after that gets no line.
  for (const std::string &word : words)
    if (!Stored(word).empty()) text += Stored(word) + "\r\n";
  for (const auto &[wrong, right] : corrections)
    if (!Stored(wrong).empty() && !Stored(right).empty()) text += Stored(wrong) + "=" + Stored(right) + "\r\n";
  WriteFile(folder_ + CustomFile, text);
  words_ = std::move(words);
  corrections_ = std::move(corrections);
}

void TPersonalWords::Learn(const std::string &wrong, const std::string &right) {
  NeedFiles();
  // The same choice again needs no writing.
  if (LearnedFor(wrong) == right) return;
  auto learned = learned_;
  // The old choice goes and the new one is put last, so the first pair is the oldest, and the one
  // to drop when there are 1001.
  std::erase_if(learned, [&](const auto &pair) { return pair.first == wrong; });
  learned.emplace_back(wrong, right);
  if (learned.size() > MostLearned) learned.erase(learned.begin());
  std::string text;
  for (const auto &[word, chosen] : learned) text += Stored(word) + "=" + Stored(chosen) + "\r\n";
  WriteFile(folder_ + LearnFile, text);
  learned_ = std::move(learned);
}
