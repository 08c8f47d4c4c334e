// The dictionaries of the process, each loaded when it is first asked for. Any thread may ask.
#pragma once
#include "data/DicoPrenoms.h"
#include <functional>
#include <map>
#include <memory>
#include <mutex>

class TDictionaryList {
public:
  using TMaker = std::function<std::unique_ptr<TDico>(const std::string &name)>;

  /// Names the class that serves a dictionary: RegisterDictionary<TDicoCodePostaux>("Cat2/d3").
  template <class TDictionary> void RegisterDictionary(const std::string &name) {
    RegisterDictionary(name, [](const std::string &own) { return std::make_unique<TDictionary>(own); });
  }
  void RegisterDictionary(const std::string &name, TMaker maker);
  /// None when no class serves the name.
  std::shared_ptr<const TDico> Get(const std::string &name);
  /// Slot 2 is the dictionary of first names; there are no others.
  std::shared_ptr<const TDicoPrenoms> GetDefault(int slot);

private:
  friend TDictionaryList &LockDictionaries();
  TDictionaryList();
  struct TEntry {
    TMaker maker;
    std::shared_ptr<const TDico> dictionary;
  };
  std::mutex mutex_;
  std::map<std::string, TEntry> entries_;
};

/// The one list there is.
TDictionaryList &LockDictionaries();
