// What the writer of a mail says himself, and not in the mail that he answers. Mail programs put that below his words, above
// them or around them, and mark it in many ways.
#pragma once
#include "engine/scoring/message/ParsedMsg.h"
#include <string>

/// Lines in UTF-8, none of them empty.
struct TOwnWords {
  /// His signature is among them where nothing sets it apart. A line right below a quoted one begins with ">": it may be his
  /// answer, or the end of a line that his mail program has broken.
  std::string Words;
  /// In his signature, or where the answered mail seems to stand: he may have written it all the same.
  std::string Beside;
};
/// The message must have been read with the profile ReturnedMail.
TOwnWords OwnWords(const TParsedMsg &msg);
/// Somebody else's, whose mail he forwards or answers.
struct TForwardedWords {
  std::string Who, Words; // his address
};
TForwardedWords ForwardedWords(const TParsedMsg &msg);
/// Some write below a mail that nothing sets apart: what it ends with, for whoever has to judge an answer without own words.
std::string LastWords(const TParsedMsg &msg);
