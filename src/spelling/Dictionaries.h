// Several dictionaries as one: a word is right when any of them knows it. They are read when the first word is asked for,
// which takes a while; each call may come from any thread, and waits for the one before.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

class TDictionaries {
public:
  /// Paths of Hunspell dictionaries without ".aff" and ".dic".
  explicit TDictionaries(std::vector<std::string> paths);
  ~TDictionaries();

  bool Knows(const std::string &word);
  /// The nearest first.
  std::vector<std::string> Suggest(const std::string &word);

private:
  struct TDictionary;
  void Load();
  bool Find(const std::string &word);
  const std::vector<std::string> paths_;
  std::vector<std::unique_ptr<TDictionary>> dictionaries_;
  std::unordered_map<std::string, bool> known_; // judged before
  std::unordered_map<std::string, std::vector<std::string>> suggested_;
  std::mutex mutex_;
  bool isLoaded_ = false;
};

/// How many letters have to be changed, left out, put in or swapped. Letter case and accents count half.
double DistanceOf(const std::string &a, const std::string &b);
