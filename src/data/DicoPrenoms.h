// First names with the gender of those who bear them.
#pragma once
#include "data/Dico.h"

enum class Gender { Either = 0, Man = 1, Woman = 2, Unknown = 3 };

class TDicoPrenoms : public TDico {
public:
  explicit TDicoPrenoms(const std::string &name = "Cat2/d2");

  struct TPrenom {
    std::string Name; // as the dictionary has it
    Gender Sex = Gender::Unknown;
  };
  /// The whole text, else what stands before its first blank, else before its first "-". False when none is known.
  bool GetBestPrenom(std::string_view name, TPrenom &result) const;

private:
  int name_, sex_;
};
