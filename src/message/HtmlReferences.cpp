#include "message/HtmlReferences.h"
#include "shared/Entities.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

void ChangeAttribute(THTMLITEM &item, std::string_view attribute, AddressPlace place, const TAddressChanger &change) {
  const std::string_view address = item.StringbyName(attribute);
  if (address.empty()) return;
  if (const auto changed = change(address, place)) item.ChangeParam(attribute, *changed);
}

std::string_view WithoutQuotes(std::string_view text) {
  const auto isAround = [](char c) { return static_cast<unsigned char>(c) <= ' ' || c == '"' || c == '\''; };
  while (!text.empty() && isAround(text.front())) text.remove_prefix(1);
  while (!text.empty() && isAround(text.back())) text.remove_suffix(1);
  return text;
}

/// Only the address inside "background-image: url(...)" changes.
void ChangeStyle(THTMLITEM &item, const TAddressChanger &change) {
  constexpr std::string_view Property = "background-image", Blanks = " \t\r\n";
  const std::string_view style = item.Source;
  std::string out;
  size_t from = 0;
  for (size_t at = PosFromNoCase(Property, style); at != std::string_view::npos;
       at = PosFromNoCase(Property, style, at + 1)) {
    const size_t colon = style.find_first_not_of(Blanks, at + Property.size());
    if (colon == std::string_view::npos || style[colon] != ':') continue;
    const size_t url = style.find_first_not_of(Blanks, colon + 1);
    if (url == std::string_view::npos || !EqualNoCase(style.substr(url, 4), "url(")) continue;
    const size_t open = std::min(style.find_first_not_of(Blanks, url + 4), style.size() - 1);
    const bool isQuoted = style[open] == '"' || style[open] == '\'';
    const size_t end = style.find(isQuoted ? style[open] : ')', open + isQuoted);
    if (end == std::string_view::npos) break;
    at = end;
    const std::string_view address = WithoutQuotes(style.substr(open, end - open));
    if (address.empty()) continue;
    if (const auto changed = change(address, AddressPlace::StyleObject)) {
      const auto first = static_cast<size_t>(address.data() - style.data());
      out.append(style.substr(from, first - from)).append(*changed);
      from = first + address.size();
    }
  }
  if (from > 0) item.Replace(out.append(style.substr(from)));
}

/// What parts an address from the text around it: blanks, quotes and the marks of a sentence before them.
bool EndsAddress(std::string_view rest) {
  rest.remove_prefix(std::min(rest.find_first_not_of(".,;:!?)"), rest.size()));
  if (rest.empty() || std::string_view(" \t\r\n\"'<>()[]").find(rest[0]) != std::string_view::npos) return true;
  for (std::string_view quote : {"&quot;", "&#39;", "&apos;", "&lt;", "&gt;", "&nbsp;"})
    if (rest.starts_with(quote)) return true;
  return false;
}

bool BeginsAddress(std::string_view before) {
  return before.empty() || std::string_view(" \t\r\n\"'<>()[],;").find(before.back()) != std::string_view::npos;
}

} // namespace

void ChangeAddresses(THTMLITEM &item, const TAddressChanger &change) {
  if (item.Kind == HtmlItemKind::StyleText) return ChangeStyle(item, change);
  if (item.Kind != HtmlItemKind::OpeningTag) return;
  const auto object = [&](std::string_view attribute) {
    ChangeAttribute(item, attribute, AddressPlace::Object, change);
  };
  switch (item.Tag) {
  case HtmlTag::A:
  case HtmlTag::AREA: return ChangeAttribute(item, "href", AddressPlace::Link, change);
  case HtmlTag::FORM: return ChangeAttribute(item, "action", AddressPlace::FormAction, change);
  case HtmlTag::BODY:
  case HtmlTag::TABLE:
  case HtmlTag::TD:
  case HtmlTag::TR: return object("background");
  case HtmlTag::IMG:
  case HtmlTag::BGSOUND:
  case HtmlTag::INPUT:
  case HtmlTag::SCRIPT:
  case HtmlTag::EMBED: return object("src");
  case HtmlTag::LINK: object("href"); return object("src");
  case HtmlTag::PARAM:
    for (std::string_view name : {"filename", "movie", "src"})
      if (EqualNoCase(item.StringbyName("name"), name)) return object("value");
    return;
  default: return;
  }
}

std::string AddressInHtml(std::string_view address, bool correctSeparator) {
  std::string text;
  for (size_t at = 0; at < address.size(); ++at) {
    text += address[at];
    if (address[at] == '&' && (correctSeparator || ReferenceSize(address.substr(at)) > 0)) text += "amp;";
  }
  return text;
}

std::string AddressInStyle(std::string_view address) {
  constexpr char Digits[] = "0123456789ABCDEF";
  std::string text;
  for (char c : address) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte > ' ' && std::string_view("\"'()<>").find(c) == std::string_view::npos) text += c;
    else text += {'%', Digits[byte >> 4], Digits[byte & 15]};
  }
  return text;
}

std::string ReplaceAddress(std::string_view text, std::string_view address, std::string_view replacement) {
  std::string out;
  size_t from = 0;
  for (size_t at = text.find(address); at != std::string_view::npos && !address.empty(); at = text.find(address, at)) {
    const size_t end = at + address.size();
    if (BeginsAddress(text.substr(0, at)) && EndsAddress(text.substr(end))) {
      out.append(text.substr(from, at - from)).append(replacement);
      from = end;
    }
    at = end;
  }
  return out.append(text.substr(from));
}

std::string ReplaceAddressInHtml(std::string_view html, std::string_view address, std::string_view replacement,
                                 bool correctSeparator) {
  const std::string inHtml = AddressInHtml(replacement, correctSeparator);
  const std::string changed = THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    ChangeAddresses(item, [&](std::string_view found, AddressPlace place) -> std::optional<std::string> {
      if (found != address) return {};
      return place == AddressPlace::StyleObject ? AddressInStyle(replacement) : inHtml;
    });
  });
  // What is left stands in texts, in style attributes and in comments that some mail programs read.
  return ReplaceAddress(ReplaceAddress(changed, AddressInHtml(address, true), inHtml), address, inHtml);
}
