// A message that came from somebody else is judged by what would leave. Its fields, variables, texts for some and the values of its
// list may each hold a piece of an address that no part of it shows.
#pragma once
#include "data/Row.h"
#include <string>
#include <vector>

class TSession;

struct TGivenMessage {
  TGivenMessage() = default;
  /// Empty for one that was written here. `values`: HTML that only some read.
  TGivenMessage(const TSession &session, const std::string &values);
  // Those that the person has agreed to with an earlier message of this sender aren't among them.
  std::vector<std::string> Told;    // servers that would learn from its pictures who reads it, and when
  std::vector<std::string> Clicked; // servers that get values of whoever clicks a link
  std::vector<std::string> Answers; // to whom or where its links lead people who answer, or want no more
};

/// When the person looks at such a message as one of its readers gets it: its pictures would tell strangers who that is.
bool TellsWhoReads(const TSession &session, const TRow &reader);
