// The pages that recipients see, in the theme that the campaign chose. They hold all they need in themselves: no
// picture, style or script is fetched from anywhere.
#pragma once
#include "service/PageTexts.h"
#include <string>
#include <string_view>

/// Who looks at a page, and how it looks.
struct TPageVisitor {
  std::string_view Language = "us"; // one of TPageTexts::LanguageOf
  int Theme = 0;                    // as the program lists them
  std::string Email, Admin;         // from the address of the page, so only shown
};

class TRecipientPages {
public:
  explicit TRecipientPages(const TPageTexts &texts) : texts_(texts) {}

  /// Asks before it unsubscribes; the button posts to `action`, or opens it.
  std::string Question(const TPageVisitor &visitor, std::string_view action, bool post) const;
  std::string Unsubscribed(const TPageVisitor &visitor) const;
  std::string NoLink(const TPageVisitor &visitor) const;
  /// Names the site that a link leads to, for links whose sender can't answer for it.
  std::string Leave(const TPageVisitor &visitor, std::string_view url) const;

private:
  std::string Page(const TPageVisitor &visitor, std::string_view title, std::string_view text,
                   std::string_view rest = "") const;
  /// The text of a key that names the person's address.
  std::string WithAddress(const TPageVisitor &visitor, std::string_view key) const;
  const TPageTexts &texts_;
};
