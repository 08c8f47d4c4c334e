// People whose address is missing or mistyped, or has a note beside it in some row. They stay in the list without
// getting the message, and are named wherever a send tells about itself, so that somebody corrects them; the next send
// then goes to them alone.
#pragma once
#include "data/DataList.h"
#include <string>
#include <vector>

class TTestAddresses;

struct TUnaddressed {
  TUnaddressed() = default;
  TUnaddressed(const TDataList &list, const TTestAddresses &tests);
  struct TPeople {
    int Count = 0;
    std::vector<std::string> Names; // of the first thousand, such as "Ann Lee (ann.site.example)"
  };
  int Rows = 0;   // of both; who stands in several alike is one person
  TPeople Faulty; // by their own address
  TPeople Noted;  // it is good, and has a note beside it in another row
  /// How many they are, and the first of them.
  std::string TextOfFaulty() const;
  std::string TextOfNoted() const;
  std::string Text() const;
};
