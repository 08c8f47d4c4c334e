/*
 * Lists the links of a page, changes the address of one of them, and makes, recognises and removes
 * the mark of the unsubscribe link. LinkPlaces and WithAddressAt count by the same test, IsPlace,
 * so an index from the first fits the second as long as the page is the same. Web addresses carry
 * the mark behind "#", mail addresses in their query. Mails to unsubscribe are recognised by their
 * words instead: WithMailsToUnsubscribe finds them in a text and hands them to its callback, and
 * MailOfReader builds the link that names the reader.
 */
#include "message/LinkPlaces.h"
#include "base/Paths.h"
#include "message/HtmlReferences.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <optional>

namespace {

constexpr std::string_view Mail = "mailto:", OfPage = "unsubscribe-link", OfMail = "keywords=unsubscribe-link";

/// Pictures that were made smaller have a number behind their name, "shop0001". Cameras write "IMG_0001".
std::string WithoutNumber(const std::string &name) {
  // Four digits need a character in front of them, which is looked at below. "shop0001" has "p"
  // there and becomes "shop"; "DSC0012" has a capital and stays, as does "shop1234", which doesn't
  // begin with 0.
  if (name.size() < 5) return name;
  const size_t end = name.size() - 4;
  const bool isNumber = name[end] == '0' && name.find_first_not_of("0123456789", end) == name.npos;
  const bool isOfCamera =
      name[end - 1] == '_' || name[end - 1] == '-' || (name[end - 1] >= 'A' && name[end - 1] <= 'Z');
  return isNumber && !isOfCamera ? name.substr(0, end) : name;
}

/// A picture without a text for those who don't see it has at least a file.
std::string NameOfPicture(const THTMLITEM &picture) {
  for (const char *attribute : {"alt", "title"})
    if (const std::string text = Trim(picture.StringbyName(attribute)); !text.empty()) return text;
  const std::string_view address = picture.StringbyName("src");
  const std::string name = ExtractFilenameNoExt(HTTPDecode(UrlToFilename(address), true));
  return address.find("/Included/") == address.npos ? name : WithoutNumber(name);
}

/// Of an item, with a blank where the page has one between it and the next.
void AddText(std::string &text, const THTMLITEM &item) {
  // Words of neighbouring items must neither run together nor get two blanks: "Shop " and "now"
  // give "Shop now", and an item of blanks alone adds at most one. Needs an item whose source
  // isn't empty.
  const auto isBlank = [](char c) { return std::string_view(" \t\r\n").find(c) != std::string_view::npos; };
  const bool isApart = !text.empty() && !isBlank(text.back());
  if (isApart && isBlank(item.Source.front())) text += ' ';
  text += Trim(item.Text());
  if (!text.empty() && !isBlank(text.back()) && isBlank(item.Source.back())) text += ' ';
}

// Defines what counts as a link for both reading and changing. Anchors without an address don't
// count.
bool IsPlace(const THTMLITEM &item) {
  return (item.Opens(HtmlTag::A) || item.Opens(HtmlTag::AREA)) && !item.StringbyName("href").empty();
}

bool IsPlaceholder(std::string_view address) {
  return EqualNoCase(TrimRightChars(address, "/"), UnsubscribePlaceholder);
}

} // namespace

std::vector<TLinkPlace> LinkPlaces(std::string_view html) {
  std::vector<TLinkPlace> places;
  std::string text, picture;
  // One more than the index, so that 0 is free. A pointer to the entry could dangle when the
  // vector grows.
  size_t open = 0; // the number of the link that is open; 0 for none
  THTMLPARSER::Parse(html, [&](const THTMLITEM &item) {
    if (open) {
      if (item.Kind == HtmlItemKind::Text) AddText(text, item);
      else if (item.Opens(HtmlTag::IMG) && picture.empty()) picture = NameOfPicture(item);
      else if (item.Opens(HtmlTag::BR)) text += ' ';
    }
    // Links don't nest, so an opening tag ends the link before it as well. Its text is known only
    // now and is filled in afterwards.
    if (item.Closes(HtmlTag::A) || item.Opens(HtmlTag::A)) {
      if (open) {
        places[open - 1].IsPicture = Trim(text).empty() && !picture.empty();
        places[open - 1].Text = Trim(text).empty() ? picture : Trim(text);
      }
      open = 0;
      text.clear(), picture.clear();
    }
    if (!IsPlace(item)) return;
    const bool isArea = item.Tag == HtmlTag::AREA;
    // An area has no content to wait for: its name comes from its own attributes, and it is never
    // the open link.
    places.push_back({Trim(item.StringbyName("href")), isArea ? NameOfPicture(item) : "", isArea});
    if (item.Tag == HtmlTag::A) open = places.size();
  });
  return places;
}

std::string WithAddressAt(std::string_view html, size_t place, std::string_view address, bool correctSeparator) {
  size_t count = 0;
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    // The order of the two tests matters: the counter moves for links alone. A `place` behind the
    // last one changes no link.
    if (IsPlace(item) && count++ == place) item.ChangeParam("href", AddressInHtml(address, correctSeparator));
  });
}

// Joins the mark to what is there: "#top" becomes "#top&unsubscribe-link", and a mail with
// "?subject=Hi" gets "&keywords=unsubscribe-link". Calling it again changes nothing.
std::string AddressToUnsubscribe(std::string_view address) {
  if (IsPlaceholder(address) || IsAddressToUnsubscribe(address)) return std::string(address);
  const bool isMail = BeginsNoCase(address, Mail);
  const char first = isMail ? '?' : '#';
  return std::string(address) + (address.find(first) == address.npos ? first : '&') +
         std::string(isMail ? OfMail : OfPage);
}

std::string LocOfPages(const TAutoLanguage &pages, std::string_view key) {
  const bool isForAll = pages.Mode >= 0 && pages.Mode < static_cast<int>(Languages.size());
  return isForAll ? LocIn(Languages[static_cast<size_t>(pages.Mode)], key) : Loc(key);
}

std::string UnsubscribeWords(const TAutoLanguage &pages) { return LocOfPages(pages, "qsUnsubscribeLine"); }

// In a mail address a plus sign stands for itself, so blanks have to be "%20" or the subject would
// show plus signs.
static std::string SubjectOfMail(const std::string &words) { return Replace(UrlStr(words), "+", "%20"); }

std::string MailToUnsubscribe(const std::string &address) {
  return std::string(Mail) + address + "?subject=" + SubjectOfMail(Loc("qsUnsubscribeLine"));
}

/// None for any other link. Office programs write an address in other letters, and a message that somebody has taken out of his
/// mailbox has the words of that reader, too.
static std::optional<std::string> SubjectToUnsubscribe(std::string_view link) {
  constexpr size_t longest = 2000; // bytes: no reader's address needs more
  const size_t query = link.find('?');
  if (!BeginsNoCase(link, Mail) || query == link.npos || link.size() - query > longest) return {};
  std::string subject, body;
  // The link may come from HTML or from plain text, so both ways to write the separator are read.
  for (const std::string &field : ParseTokens(Replace(link.substr(query + 1), "&amp;", "&"), "&")) {
    // Keeps `is + 1` within what substr allows when a field has no "=". In "subject=Stop" it is 7
    // and the value begins at 8.
    const size_t is = std::min(field.find('='), field.size() - 1);
    const std::string name = LowerText(field.substr(0, is)), value = HTTPDecode(field.substr(is + 1), true);
    // Another field, such as "cc", shows that somebody else has made the link.
    if (name != "subject" && name != "body") return {};
    (name == "body" ? body : subject) = value;
  }
  const auto isSubject = [&](std::string_view language) { return subject == LocIn(language, "qsUnsubscribeLine"); };
  const auto isBody = [&](std::string_view language) {
    const std::string sentence = LocIn(language, "qsUSBMailtoBody");
    // Compares the sentence up to the placeholder, because a real address may stand there by now.
    return body.starts_with(sentence.substr(0, sentence.find("{email}")));
  };
  // Made by a colleague, or last year: each may be in another language than today's.
  const bool isOurs =
      std::ranges::any_of(Languages, isSubject) && (body.empty() || std::ranges::any_of(Languages, isBody));
  return isOurs ? std::optional(subject) : std::nullopt;
}

bool IsMailToUnsubscribe(std::string_view link) { return SubjectToUnsubscribe(link).has_value(); }

// Takes for granted that the link begins with "mailto:" and cuts off as many characters.
std::string AddressOfMail(std::string_view link) {
  link.remove_prefix(std::min(Mail.size(), link.size()));
  return std::string(link.substr(0, link.find('?')));
}

// One of our mails is rebuilt with today's subject and loses its old body; any other link stays as
// it is. Such a link must have its "?" already, since the body follows behind `separator`. The
// braces of "{email}" are restored after encoding, or the placeholder couldn't be found any more.
std::string MailOfReader(std::string_view mailTo, const TAutoLanguage &pages, std::string_view separator) {
  const std::string own = "?subject=" + SubjectOfMail(UnsubscribeWords(pages)),
                    plain = IsMailToUnsubscribe(mailTo) ? std::string(Mail) + AddressOfMail(mailTo) + own
                                                        : std::string(mailTo),
                    words = Replace(HTTPEncode(LocOfPages(pages, "qsUSBMailtoBody"), true), "%7Bemail%7D", "{email}");
  return plain + std::string(separator) + "body=" + words + "%20({$messageproof})";
}

std::string WithMailsToUnsubscribe(std::string text,
                                   const std::function<std::string(const std::string &link)> &change) {
  const std::string_view all = text;
  std::string changed;
  size_t done = 0, word = 0, bracket = 0; // where the word ends in which the last one stood, and behind its last "("
  for (size_t at = all.find(Mail); at != all.npos; at = all.find(Mail, at)) {
    // Several "mailto:" may stand in one word. Its end is looked up once, which keeps a long word
    // from being searched again for each.
    if (at >= word) {
      word = std::min(all.find_first_of(" \t\r\n\"'<>)", at), all.size());
      bracket = at + all.substr(at, word - at).rfind('(') + 1; // npos + 1 is 0
    }
    // A closing bracket belongs to the link if its opening one stands inside, as in
    // "({$messageproof})". In "(mailto:...)" it stands in front, so the bracket stays outside.
    const size_t end = word + (word < all.size() && all[word] == ')' && bracket > at); // of a proof
    const std::string_view link = all.substr(at, end - at);
    if (IsMailToUnsubscribe(link)) {
      changed.append(all, done, at - done) += change(std::string(link));
      at = done = end;
    } else {
      at += std::min(link.find('?'), link.size()); // another one before it would ask for the same
    }
  }
  // `done` is above 0 after any change, so 0 means that the text can go back as it came.
  return done == 0 ? text : changed.append(text, done);
}

bool IsAddressToUnsubscribe(std::string_view address) { return AddressBeforeUnsubscribing(address) != address; }

std::string AddressBeforeUnsubscribing(std::string_view address) {
  const std::string_view added = BeginsNoCase(address, Mail) ? OfMail : OfPage;
  const size_t at = address.rfind(added);
  // The mark counts only behind a separator. The test for 0 comes first because the character in
  // front is read.
  if (at == address.npos || at == 0 || std::string_view("?#&").find(address[at - 1]) == address.npos)
    return std::string(address);
  const std::string_view number = address.substr(at + added.size());
  // Accepts the number that AddressOfFormer adds: "#unsubscribe-link-17" is a mark,
  // "#unsubscribe-links" isn't.
  const bool isMade = number.empty() || (number[0] == '-' && number.find_first_not_of("0123456789", 1) == number.npos);
  // The separator goes with the mark, so "#top&unsubscribe-link" becomes "#top" again.
  return std::string(isMade ? address.substr(0, at - 1) : address);
}

// Takes off the old mark first, so that numbers don't pile up: "#unsubscribe-link-3" with 17 gives
// "#unsubscribe-link-17".
std::string AddressOfFormer(std::string_view address, int32_t linkId) {
  return AddressToUnsubscribe(AddressBeforeUnsubscribing(address)) + "-" + std::to_string(linkId);
}
