// A map whose keys are names of the program, found without regard to letter case and without a copy.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

constexpr char LowerLetter(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c; }

struct TNameHash {
  using is_transparent = void;
  size_t operator()(std::string_view name) const {
    uint64_t hash = 14695981039346656037u; // FNV-1a
    for (const char c : name) hash = (hash ^ static_cast<unsigned char>(LowerLetter(c))) * 1099511628211u;
    return hash;
  }
};

struct TSameName {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const {
    if (a.size() != b.size()) return false;
    for (size_t i = 0; i < a.size(); ++i)
      if (LowerLetter(a[i]) != LowerLetter(b[i])) return false;
    return true;
  }
};

template <class TValue> using TNameMap = std::unordered_map<std::string, TValue, TNameHash, TSameName>;
