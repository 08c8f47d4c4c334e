/*
 * Searches a page for the first address of a local file, and removes notes from its source.
 * FindLocalAddress hands text to FindLocalAddressInText, which asks whether the file exists. In
 * other items it looks at the addresses that ChangeAddresses knows, then for "file:/" anywhere in
 * the source. PageWithoutNotes works on its own: it drops meta tags and comments that IsNote
 * picks, empties remarks in styles and cuts document properties out of the comments that stay.
 */
#include "message/LocalAddresses.h"
#include "base/Files.h"
#include "message/HtmlParser.h"
#include "message/HtmlReferences.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>

namespace {

constexpr std::string_view FileScheme = "file:/";

/// As much of a tag or line as a person needs to find it.
std::string Excerpt(std::string_view text) {
  constexpr size_t Longest = 150;
  std::string excerpt;
  // Line breaks and tabs become blanks, so the excerpt is one line. Without the cast, bytes of
  // UTF-8 could be negative and would be replaced, too.
  for (char c : TrimView(text)) excerpt += static_cast<unsigned char>(c) < ' ' ? ' ' : c;
  if (excerpt.size() <= Longest) return excerpt;
  // Steps back to the start of a UTF-8 character. If one takes bytes 149 to 151, byte 150 is a
  // continuation, and the cut moves to 149.
  size_t end = Longest;
  while (end > 0 && (static_cast<unsigned char>(excerpt[end]) & 0xC0) == 0x80) --end;
  return excerpt.substr(0, end) + "...";
}

std::string_view AddressIn(std::string_view text, size_t at) {
  text.remove_prefix(at);
  return text.substr(0, text.find_first_of(" \t\r\n\"'<>)"));
}

/// Other attributes ("poster", "data" ...) and what styles and comments hold.
std::string AnyFileAddress(const THTMLITEM &item) {
  // Text is left out because it has the stricter test for an existing file.
  if (item.Kind == HtmlItemKind::Text || item.Kind == HtmlItemKind::ClosingTag) return {};
  const size_t at = PosFromNoCase(FileScheme, item.Source);
  return at == std::string_view::npos ? std::string() : std::string(AddressIn(item.Source, at));
}

} // namespace

TLocalAddress FindLocalAddressInText(std::string_view text) {
  std::string_view address;
  // Goes on behind the address just refused. It holds at least "file:/", so the search always
  // advances.
  for (size_t at = PosFromNoCase(FileScheme, text); at != std::string_view::npos;
       at = PosFromNoCase(FileScheme, text, at + address.size())) {
    address = AddressIn(text, at);
    const auto path = PathOfReference(address);
    if (!path || !FileExists(FindWhateverCase(*path))) continue;
    // Without a line break in front, npos + 1 gives 0, the start of the text.
    const size_t start = text.rfind('\n', at) + 1, end = std::min(text.find('\n', at), text.size());
    return {std::string(address), Excerpt(text.substr(start, end - start))};
  }
  return {};
}

TLocalAddress FindLocalAddress(std::string_view html) {
  TLocalAddress found;
  // Used for reading alone: the callback below returns no new address, and the rewritten page is
  // dropped.
  THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    // The walk can't be stopped from here, so later items are passed over to keep the first find.
    if (!found.Address.empty()) return;
    if (item.Kind == HtmlItemKind::Text) {
      found = FindLocalAddressInText(item.Source);
      return;
    }
    ChangeAddresses(item, [&](std::string_view address, AddressPlace) -> std::optional<std::string> {
      if (found.Address.empty() && KindOfReference(address) == ReferenceKind::LocalFile) found.Address = address;
      return {};
    });
    if (found.Address.empty()) found.Address = AnyFileAddress(item);
    if (!found.Address.empty()) found.Where = Excerpt(item.Source);
  });
  return found;
}

/// Whether mail programs and browsers heed what a page says of itself under that name.
static bool IsHeeded(std::string_view name) {
  return std::ranges::any_of(std::array{"viewport", "color-scheme", "supported-color-schemes", "format-detection",
                                        "theme-color", "robots", "googlebot", "google", "referrer",
                                        "x-apple-disable-message-reformatting"},
                             [&](const char *heeded) { return EqualNoCase(name, heeded); });
}

static bool IsNote(const THTMLITEM &item) {
  if (item.Opens(
          HtmlTag::META)) { // Design shows none of them: they may be left of the letter from which this one was made
    const std::string_view name = TrimView(item.StringbyName("name"));
    if (EqualNoCase(TrimView(item.StringbyName("http-equiv")), "refresh"))
      return true; // leads readers away, unseen here
    // "generator" goes and "viewport" stays. A tag with neither name nor property, such as one for
    // the character set, stays as well.
    return !item.StringbyName("property").empty() || (!name.empty() && !IsHeeded(name));
  }
  if (item.Kind != HtmlItemKind::Comment || !item.Source.starts_with("<!--") || item.Source == "<!-->") return false;
  const std::string_view text = TrimView(item.Source.substr(4));
  // Conditional comments come in pairs. If one half went, the other would hide or show the wrong
  // part of the page.
  return !BeginsNoCase(text, "[if") && !BeginsNoCase(text, "[endif]") && !BeginsNoCase(text, "<![endif]");
}

/// The words of its remarks go. Their marks may stand between two values.
static std::string StyleWithoutNotes(std::string_view style) {
  std::string kept;
  for (size_t at = 0; at < style.size();) {
    size_t end = at + 1;
    if (style.substr(at).starts_with("/*")) {
      kept += "/**/";
      // A remark that isn't closed reaches to the end of the style.
      end = style.find("*/", at + 2);
      at = end == style.npos ? style.size() : end + 2;
      continue;
    }
    if (style[at] == '"' || style[at] == '\'') {
      while (end < style.size() && style[end] != style[at] && style[end] != '\n') end += style[end] == '\\' ? 2 : 1;
      ++end;
    } else if (BeginsNoCase(style.substr(at), "url(")) {
      end = style.find(')', at);
    }
    // An open string or address leaves `end` behind the text, or at npos.
    end = std::min(end, style.size());
    kept += style.substr(at, end - at);
    at = end;
  }
  return kept;
}

/// Office writes them into what Outlook reads.
static std::string WithoutProperties(std::string text) {
  for (const std::string_view name : {"o:DocumentProperties>", "o:CustomDocumentProperties>"})
    for (size_t from; (from = PosFromNoCase("<" + std::string(name), text)) != text.npos;) {
      const std::string last = "</" + std::string(name);
      const size_t end = PosFromNoCase(last, text, from);
      // Without a closing tag nothing is erased, and the same place would be found forever.
      if (end == text.npos) break;
      text.erase(from, end + last.size() - from);
    }
  return text;
}

std::string PageWithoutNotes(std::string_view html) {
  return THTMLPARSER::Rewrite(html, [](THTMLITEM &item) {
    // Notes are tested first, so the comments that reach the last branch are those to be kept.
    if (IsNote(item)) item.Replace("");
    else if (item.Kind == HtmlItemKind::StyleText) item.Replace(StyleWithoutNotes(item.Source));
    else if (item.Kind == HtmlItemKind::Comment) item.Replace(WithoutProperties(std::string(item.Source)));
  });
}
