// Telephone numbers written in a message, told from dates, prices, references and other runs of digits.
#pragma once
#include "engine/blocks/Block.h"
#include <string>
#include <unordered_set>
#include <vector>

struct TBlockPhone {
  TBlock Text; // as found
  std::string Digits;
  uint8_t Flags = 0;

  static constexpr uint8_t LetterAsDigit = 1;
};

/// Each number once.
class TBlockPhoneList {
public:
  int32_t Count() const { return static_cast<int32_t>(phones_.size()); }
  const TBlockPhone &operator[](int32_t index) const { return phones_[static_cast<size_t>(index)]; }
  void AddPhone(TBlock text);
  /// The digits; without such a number the block stays as it was.
  void getPhone(int32_t index, TBlock &digits) const;

private:
  std::vector<TBlockPhone> phones_;
  std::unordered_set<std::string> known_;
};

void BlockParsePhones(TBlock text, TBlockPhoneList &list);
