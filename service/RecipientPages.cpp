/*
 * Builds complete HTML pages as strings. Each public method picks the text keys for its case and
 * perhaps a button, then hands them to Page, which looks up the heading, adds the theme and the
 * sender's contact and fills pageFrame. Page takes the title as a key but inserts its text and
 * rest as they are, so callers must give it finished HTML for those two. Nothing is kept between
 * calls except the reference to the texts.
 */
#include "service/RecipientPages.h"
#include "service/PageThemes.h"
#include "shared/Emails.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <fmt/format.h>

namespace {

// {} in order: language, title, accent, background from and to, picture, heading, text, the rest.
constexpr std::string_view pageFrame = R"(<!DOCTYPE html>
<html lang="{}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex">
<title>{}</title>
<style>
:root {{ --accent: {} }}
* {{ box-sizing: border-box }}
body {{ margin: 0; min-height: 100vh; display: flex; align-items: center; justify-content: center; padding: 20px;
  background: linear-gradient(160deg, {}, {}) fixed; color: #22262b; font: 17px/1.5 system-ui, "Segoe UI", Roboto, Arial, sans-serif }}
main {{ width: 100%; max-width: 460px; padding: 36px 28px 32px; border-radius: 18px; background: #fff; text-align: center;
  box-shadow: 0 12px 40px rgba(20, 30, 50, .18) }}
svg {{ width: 72px; height: 72px; padding: 18px; border-radius: 50%; background: var(--accent); color: #fff; fill: none;
  stroke: currentColor; stroke-width: 1.8; stroke-linecap: round; stroke-linejoin: round }}
h1 {{ margin: 20px 0 10px; font-size: 24px; line-height: 1.25 }}
p {{ margin: 0 0 8px; overflow-wrap: anywhere }}
.button {{ display: block; width: 100%; margin-top: 20px; padding: 14px 20px; border: 0; border-radius: 12px; background: var(--accent); color: #fff;
  font: inherit; font-weight: 600; text-decoration: none; cursor: pointer }}
.button:hover {{ filter: brightness(1.08) }}
:focus-visible {{ outline: 3px solid #22262b; outline-offset: 2px }}
small {{ display: block; margin-top: 22px; color: #5d6570; overflow-wrap: anywhere }}
a {{ color: inherit }}
</style>
</head>
<body>
<main>
<svg viewBox="0 0 24 24" aria-hidden="true">{}</svg>
<h1>{}</h1>
<p>{}</p>
{}</main>
</body>
</html>
)";

// The action is escaped here and must come in raw, while the caption goes in unchanged and must be
// HTML already. A post needs a form; everything else is a plain link, whose "noreferrer" keeps the
// address of this page from the site it leads to.
std::string Button(std::string_view action, bool post, std::string_view caption) {
  if (post)
    return fmt::format("<form method=\"post\" action=\"{}\"><button class=\"button\">{}</button></form>\n",
                       HtmlToText(action), caption);
  return fmt::format("<a class=\"button\" href=\"{}\" rel=\"noreferrer\">{}</a>\n", HtmlToText(action), caption);
}

} // namespace

// When Email is empty or no e-mail address, general words take its place. The sentence still reads
// well after TRecipientRoutes has cleared an address that doesn't belong to the recipient's key.
std::string TRecipientPages::WithAddress(const TPageVisitor &visitor, std::string_view key) const {
  const std::string yours = texts_.Html(visitor.Language, "qsWebPage_YourAddress");
  return texts_.Html(visitor.Language, key, IsEmail(visitor.Email) ? visitor.Email : yours);
}

std::string TRecipientPages::Page(const TPageVisitor &visitor, std::string_view title, std::string_view text,
                                  std::string_view rest) const {
  const TPageTheme &theme = PageTheme(visitor.Theme);
  std::string contact;
  // Without a valid contact the whole line is left out, so no page shows a "mailto:" that leads
  // nowhere. The address is escaped once for both places, the attribute and the visible text.
  if (IsEmail(visitor.Admin)) {
    const std::string admin = HtmlToText(visitor.Admin);
    contact = fmt::format("<small>{} <a href=\"mailto:{}\">{}</a></small>\n",
                          texts_.Html(visitor.Language, "qsWebPage_Contact"), admin, admin);
  }
  const std::string heading = texts_.Html(visitor.Language, title);
  // The arguments must keep the order of the nine {} in pageFrame; the heading comes twice, for
  // the window's title and for the page. Braces of the styles are doubled there, as fmt would take
  // single ones for places to fill.
  return fmt::format(pageFrame, CommonLanguageCode(visitor.Language), heading, theme.Accent, theme.From, theme.To,
                     theme.Picture, heading, text, std::string(rest) + contact);
}

std::string TRecipientPages::Question(const TPageVisitor &visitor, std::string_view action,
                                      Confirmation confirmation) const {
  std::string button =
      Button(action, confirmation != Confirmation::Preview, texts_.Html(visitor.Language, "qsWebPage_Unsubscribe"));
  // The script has to follow the button, since it takes document.forms[0] as soon as it runs.
  // Nothing, not even a space, may be added between the script tags: the browser compares the
  // digest of exactly this content with the one in the page policy and wouldn't run it otherwise.
  if (confirmation == Confirmation::ByPage) button += fmt::format("<script>{}</script>\n", PageScript);
  if (confirmation == Confirmation::Again)
    return Page(visitor, "qsWebPage_Again", texts_.Html(visitor.Language, "qsWebPage_AgainText"), button);
  if (confirmation == Confirmation::ByPage)
    return Page(visitor, "qsWebPage_Unsubscribe", WithAddress(visitor, "qsWebPage_MovingText"), button);
  // ByPerson and Preview share this page. They differ only in the button made above: a form that
  // posts for the person, a link for the preview.
  return Page(visitor, "qsWebPage_Question", WithAddress(visitor, "qsWebPage_QuestionText"), button);
}

std::string TRecipientPages::Unsubscribed(const TPageVisitor &visitor) const {
  return Page(visitor, "qsWebPage_Done", WithAddress(visitor, "qsWebPage_DoneText"));
}

std::string TRecipientPages::Damaged(const TPageVisitor &visitor) const {
  return Page(visitor, "qsWebPage_Damaged", texts_.Html(visitor.Language, "qsWebPage_DamagedText"));
}

std::string TRecipientPages::NoLink(const TPageVisitor &visitor) const {
  return Page(visitor, "qsWebPage_NoLink", texts_.Html(visitor.Language, "qsWebPage_NoLinkText"));
}

// The address is passed on raw, as Button escapes it for the link. A link is enough here, because
// going on changes nothing in the service.
std::string TRecipientPages::Leave(const TPageVisitor &visitor, std::string_view url) const {
  return Page(visitor, "qsWebPage_Leave", texts_.Html(visitor.Language, "qsWebPage_LeaveText", url),
              Button(url, false, texts_.Html(visitor.Language, "qsWebPage_Continue")));
}

std::string TRecipientPages::WriteTo(const TPageVisitor &visitor, std::string_view url) const {
  // Expects an address that begins with "mailto:" in any case of letters, which the caller has
  // checked; the prefix is cut by its length of 7. From "mailto:a%2Bb@c?subject=Hi" this leaves
  // "a%2Bb@c", shown as "a+b@c". Without a "?" the whole rest is taken.
  const std::string_view address = url.substr(0, url.find('?')).substr(std::string_view("mailto:").size());
  const std::string target = HtmlToText(url);
  // The link and the refresh keep the whole address with its subject, only the visible text is
  // shortened. Decoding comes before escaping: the other way round, a "%3C" would turn into a real
  // "<" in the page.
  return Page(visitor, "qsWebPage_WriteTo",
              fmt::format("<a href=\"{}\">{}</a>", target, HtmlToText(HTTPDecode(address))),
              fmt::format("<meta http-equiv=\"refresh\" content=\"0; url={}\">\n", target));
}

std::string TRecipientPages::AskToCancel(const TPageVisitor &visitor, std::string_view action,
                                         int64_t recipients) const {
  return Page(visitor, "qsWebPage_CancelCampaign",
              texts_.Html(visitor.Language, "qsWebPage_CancelCampaignText", std::to_string(recipients)),
              Button(action, true, texts_.Html(visitor.Language, "qsWebPage_CancelCampaignButton")));
}

std::string TRecipientPages::Cancelled(const TPageVisitor &visitor, bool inTime) const {
  return Page(visitor, inTime ? "qsWebPage_Cancelled" : "qsWebPage_TooLate",
              texts_.Html(visitor.Language, inTime ? "qsWebPage_CancelledText" : "qsWebPage_TooLateText"));
}

std::string TRecipientPages::AskToSend(const TPageVisitor &visitor, std::string_view action, WhyAsked why,
                                       int64_t recipients, std::string_view awaited) const {
  // Whatever isn't one of the first two reasons gets the text for a late campaign, so a new value
  // of WhyAsked needs its own branch here.
  const char *text = why == WhyAsked::MayHaveLeft   ? "qsWebPage_RestoredText"
                     : why == WhyAsked::Unconfirmed ? "qsWebPage_UnconfirmedText"
                                                    : "qsWebPage_LateText";
  // The action must already contain a "?", as the answer is appended with "&": "?id=1" becomes
  // "?id=1&answer=send". Both buttons post, each in a form of its own.
  const auto button = [&](std::string_view answer, std::string_view caption) {
    return Button(fmt::format("{}&answer={}", action, answer), true, texts_.Html(visitor.Language, caption));
  };
  // A "*" among the awaited names stands for others and is put into words before the sentence is
  // filled. With no names the whole paragraph is left out.
  const std::string names = Replace(awaited, "*", texts_.Plain(visitor.Language, "qsAwaitedOthers"));
  const std::string others =
      names.empty() ? "" : "<p>" + texts_.Html(visitor.Language, "qsAwaitedComputers", names) + "</p>\n";
  return Page(visitor, "qsWebPage_Restored", texts_.Html(visitor.Language, text, std::to_string(recipients)),
              others + button("end", "qsWebPage_RestoredEnd") + button("send", "qsWebPage_RestoredSend"));
}

std::string TRecipientPages::Answered(const TPageVisitor &visitor, bool leaves) const {
  return Page(visitor, leaves ? "qsWebPage_RestoredSent" : "qsWebPage_RestoredEnded",
              texts_.Html(visitor.Language, leaves ? "qsWebPage_RestoredSentText" : "qsWebPage_RestoredEndedText"));
}

std::string TRecipientPages::LeavesLater(const TPageVisitor &visitor, std::string_view time) const {
  return Page(visitor, "qsWebPage_LeavesLater", texts_.Html(visitor.Language, "qsWebPage_LeavesLaterText", time));
}
