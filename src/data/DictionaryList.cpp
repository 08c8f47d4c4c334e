/*
 * Keeps dictionaries under their names and builds each at its first Get. One mutex covers
 * registering, lookup and loading, so two threads never build the same one twice, but others wait
 * while one loads.
 */
#include "data/DictionaryList.h"
#include "data/DicoCodePostaux.h"

namespace {
const std::string FirstNames = "Cat2/d2";
}

TDictionaryList &LockDictionaries() {
  static TDictionaryList list;
  return list;
}

TDictionaryList::TDictionaryList() {
  RegisterDictionary<TDicoPrenoms>(FirstNames);
  RegisterDictionary<TDicoCodePostaux>("Cat2/d3");
}

void TDictionaryList::RegisterDictionary(const std::string &name, TMaker maker) {
  const std::lock_guard lock(mutex_);
  // Registering a name again drops the loaded dictionary from the list; whoever holds a pointer to
  // it keeps the old one.
  entries_[name] = {std::move(maker), nullptr};
}

std::shared_ptr<const TDico> TDictionaryList::Get(const std::string &name) {
  const std::lock_guard lock(mutex_);
  const auto found = entries_.find(name);
  if (found == entries_.end()) return nullptr;
  // The mutex is held here and isn't recursive, so a maker must not ask this list for another
  // dictionary.
  if (!found->second.dictionary) found->second.dictionary = found->second.maker(name);
  return found->second.dictionary;
}

std::shared_ptr<const TDicoPrenoms> TDictionaryList::GetDefault(int slot) {
  return slot == 2 ? std::dynamic_pointer_cast<const TDicoPrenoms>(Get(FirstNames)) : nullptr;
}
