// A hash table whose entries are objects that it owns.
#pragma once
#include "engine/hashing/HashTab.h"
#include <memory>

template <class T> class THashObject {
public:
  explicit THashObject(uint32_t options = THashTab::LowerKeys) : keys_(options & ~THashTab::Duplicates) {}

  int32_t Count() const { return keys_.Count(); }
  int32_t FindKey(TBlock key) const { return keys_.FindKey(key); }

  /// Takes the object when the key is new; otherwise it stays the caller's and the result is false.
  bool InsertObject(TBlock key, std::unique_ptr<T> &&object) {
    if (!keys_.Insert(key, static_cast<uint32_t>(objects_.size()))) return false;
    objects_.push_back(std::move(object));
    return true;
  }
  /// Null when there is none.
  T *GetObject(int32_t index) const { return index < 0 ? nullptr : objects_[keys_.GetData(index)].get(); }
  T *getStrObject(std::string_view key) const { return GetObject(FindKey(key)); }

  void Delete(int32_t index) {
    if (GetObject(index)) objects_[keys_.GetData(index)].reset();
    keys_.Delete(index);
  }
  void Clear() {
    keys_.Clear();
    objects_.clear();
  }

private:
  THashTab keys_; // the number of a key is its place in objects_
  std::vector<std::unique_ptr<T>> objects_;
};
