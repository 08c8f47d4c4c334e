// Whom a message would tell about its readers. Pieces of it come from anywhere, by signatures, texts for some, templates or the
// clipboard, so whoever gets values of readers is named once for each company that sends, whoever wrote the link. Of a message
// that is known to be somebody else's, all that it loads and whom it lets people write to is named as well.
//
// It is judged by what would leave. Fields, variables, texts for some and the values of the list may each hold a piece of an
// address that no part of the message shows.
#pragma once
#include "data/Row.h"
#include <map>
#include <string>
#include <vector>

class TSession;

struct TGivenMessage {
  explicit TGivenMessage(const TSession &session);
  /// `values`: HTML that a stranger's list brings.
  TGivenMessage(const TSession &session, const std::string &values);
  // Those that the person has agreed to with an earlier message of this sender aren't among them.
  std::vector<std::string> Told;             // servers that would learn from its pictures who reads it, and when
  std::map<std::string, std::string> ToldBy; // of these, the field "{Offer}" whose values bring the pictures
  std::vector<std::string> Clicked;          // servers that get values of whoever clicks a link
  std::vector<std::string> Answers;          // to whom or where its links lead people who answer, or want no more
};

/// When the person looks at such a message as one of its readers gets it: strangers would hear who that is from the
/// program that shows it. Only words that people read, and links, may then differ from reader to reader.
bool TellsWhoReads(const TSession &session, const TRow &reader);
