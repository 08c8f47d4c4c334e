// The pages that recipients see, in the theme that the campaign chose. They hold all they need in themselves: no
// picture, style or script is fetched from anywhere.
#pragma once
#include "shared/PageTexts.h"
#include <cstdint>
#include <string>
#include <string_view>

/// Who looks at a page, and how it looks.
struct TPageVisitor {
  std::string_view Language = "us"; // one of TPageTexts::LanguageOf
  int Theme = 0;                    // as the program lists them
  std::string Email, Admin;         // the visitor's and the sender's contact, only shown
};

/// Who sends the post that unsubscribes.
enum class Confirmation : uint8_t {
  ByPerson,
  ByPage, // as soon as the person moves, types or touches anything; where scripts are off there is the button
  Again,  // the same person, as it couldn't be written down
  Preview // nobody: the button shows the next page
};

/// Whether a campaign leaves.
enum class WhyAsked : uint8_t {
  MayHaveLeft, // before a restore: so many people may have it already
  Unconfirmed, // before a restore; its time is still to come
  Late
};

/// The only script of the pages, and its SHA-256 digest, by which they allow it. Programs that check mails run scripts, too, but
/// nothing moves there.
constexpr std::string_view PageScript =
    "const form=document.forms[0];onpointermove=onpointerdown=onkeydown=onscroll=()=>{"
    "onpointermove=onpointerdown=onkeydown=onscroll=null;form.onsubmit=()=>false;form.submit()}";
constexpr std::string_view PageScriptDigest = "YuGioAMGu3ZgxFkuZWccoY9roqPnct8er40+x7c+cYo=";

class TRecipientPages {
public:
  explicit TRecipientPages(const TPageTexts &texts) : texts_(texts) {}

  /// Asks before it unsubscribes, by `action`.
  std::string Question(const TPageVisitor &visitor, std::string_view action, Confirmation confirmation) const;
  std::string Unsubscribed(const TPageVisitor &visitor) const;
  /// The link of an unsubscription doesn't say any more who it was sent to.
  std::string Damaged(const TPageVisitor &visitor) const;
  std::string NoLink(const TPageVisitor &visitor) const;
  /// Names the site that a link leads to, for links whose sender can't answer for it.
  std::string Leave(const TPageVisitor &visitor, std::string_view url) const;
  /// Opens the person's mail program, and shows whoever has none the address of "mailto:...".
  std::string WriteTo(const TPageVisitor &visitor, std::string_view url) const;

  // For the company's own people: a campaign that is to leave later
  std::string AskToCancel(const TPageVisitor &visitor, std::string_view action, int64_t recipients) const;
  /// Whether it leaves. Posts `action` with "&answer=send" or "&answer=end". `awaited`: who may know of a "no" that the service
  /// has forgotten.
  std::string AskToSend(const TPageVisitor &visitor, std::string_view action, WhyAsked why, int64_t recipients,
                        std::string_view awaited) const;
  std::string Answered(const TPageVisitor &visitor, bool leaves) const;
  /// It does, but not yet.
  std::string LeavesLater(const TPageVisitor &visitor, std::string_view time) const;
  /// `inTime`: it worked.
  std::string Cancelled(const TPageVisitor &visitor, bool inTime) const;

private:
  std::string Page(const TPageVisitor &visitor, std::string_view title, std::string_view text,
                   std::string_view rest = "") const;
  /// The text of a key that names the person's address.
  std::string WithAddress(const TPageVisitor &visitor, std::string_view key) const;
  const TPageTexts &texts_;
};
