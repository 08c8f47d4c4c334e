// A parameter of a header field in the forms that can hold any letter and any length:
//
//   filename*=utf-8''caf%C3%A9.txt
//   filename*0*=utf-8''caf%C3%A9; filename*1=".txt"
#pragma once
#include "engine/blocks/Block.h"
#include <vector>

class TContinuedParam {
public:
  explicit TContinuedParam(std::string_view name) : name_(name) {}

  /// Keeps the item when it is a piece of the parameter.
  bool Take(TBlock item);
  /// All pieces in the order of their numbers, in Windows-1252; empty when there were none.
  std::string Value() const;

private:
  struct TPiece {
    int32_t Number;
    bool Encoded;
    TBlock Text;
  };
  std::string_view name_;
  std::vector<TPiece> pieces_;
};
