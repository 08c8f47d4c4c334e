// Texts between UTF-8 and the bytes of "CRM.db", and the comparison of such bytes by characters.
#pragma once
#include <memory>
#include <string>
#include <string_view>

/// Windows-1252; a text that this charset can't hold is stored as UTF-8.
std::string ToCrm(std::string_view text);
std::string FromCrm(std::string_view bytes);
void AppendFromCrm(std::string &text, std::string_view bytes);

/// The operator LIKE: "%" stands for any characters, "_" for one, and neither case nor accents nor the kind of an apostrophe
/// count. SQLite's own takes the bytes for UTF-8 and so finds "Møller" for "Müller".
class TCrmLike {
public:
  TCrmLike();
  bool operator()(std::string_view pattern, std::string_view bytes);

private:
  std::shared_ptr<struct TLikePattern> last_; // of the running statement, which asks it for each row
};
