// What a recipient's browser or mail program asks for, and what it gets.
#pragma once
#include "service/Store.h"
#include <optional>
#include <string>
#include <string_view>

struct TVisit {
  std::string_view Method, Target; // "GET", "/qv/ev?3&..."
  std::string_view AcceptLanguage;
};

struct TVisitAnswer {
  int Status = 200;
  std::string Location = {};    // the address to go to
  std::string Page = {};        // or a page; without both it is the picture that tells of an opening
  std::optional<THit> Hit = {}; // to be kept before the answer leaves
  std::string PageIfLost = {};  // what is answered when it can't be kept, where that matters to the person
};
