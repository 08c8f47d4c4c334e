#include "message/HtmlCharacters.h"
#include "base/Utf8.h"
#include "message/HtmlTokens.h"
#include "shared/Charsets.h"
#include "shared/Entities.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>

std::string DecodeEntities(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  while (!text.empty()) {
    const size_t plain = std::min(text.find('&'), text.size());
    out += text.substr(0, plain);
    text.remove_prefix(plain);
    char32_t character = 0;
    const size_t size = text.empty() ? 0 : ReferenceSize(text, &character);
    if (size > 0) AppendCharacter(out, character);
    else if (!text.empty()) out += '&';
    text.remove_prefix(std::min(std::max<size_t>(size, 1), text.size()));
  }
  return out;
}

std::string EncodeHtml(std::string_view html, int codePage) {
  bool lost = false;
  std::string bytes = EncodeText(html, codePage, &lost);
  if (!lost) return bytes;
  std::string held;
  for (const char *at = html.data(), *end = at + html.size(); at < end;) {
    const char *start = at;
    const char32_t character = NextCharacter(at, end);
    const std::string_view text(start, static_cast<size_t>(at - start));
    lost = false;
    if (character >= 128) EncodeText(text, codePage, &lost);
    if (lost && character < InvalidByte) held += "&#" + std::to_string(static_cast<uint32_t>(character)) + ";";
    else held += text;
  }
  return EncodeText(held, codePage);
}

namespace {

/// An address that a click or a picture may ask for; no script.
bool IsPlainAddress(std::string_view written) {
  const std::string address = Trim(DecodeEntities(written));
  const size_t end = address.find_first_of(":/?#");
  return end == address.npos || address[end] != ':' ||
         IsOneOf(LowerText(address.substr(0, end)), {"http", "https", "ftp", "mailto", "tel", "cid"});
}

/// What tells how something looks, but neither where it stands nor how much of the page it takes.
std::string LookOf(std::string_view style) {
  std::string look;
  for (const std::string &part : StringToList(DecodeEntities(style), ';')) {
    const size_t colon = std::min(part.find(':'), part.size());
    const std::string name = LowerText(TrimView(part.substr(0, colon)));
    const std::string_view value = TrimView(std::string_view(part).substr(std::min(colon + 1, part.size())));
    const bool isSize = name == "font-size" && value.find_first_not_of("0123456789") <= 2 &&
                        (value.ends_with("px") || value.ends_with("pt")) && value.size() <= 4;
    if ((isSize || IsOneOf(name, {"color", "background-color", "font-family", "font-style", "font-weight", "text-align",
                                  "text-decoration"})) &&
        value.find_first_of("&\\") == value.npos)
      look.append(look.empty() ? "" : "; ").append(name).append(": ").append(value);
  }
  return look;
}

/// Besides its style.
bool MayHave(const std::string &tag, const std::string &attribute, std::string_view value) {
  if (IsOneOf(attribute, {"href", "src"})) return IsPlainAddress(value);
  if (IsOneOf(attribute, {"width", "height"})) return tag == "img";
  if (attribute == "size") return tag == "font";
  return IsOneOf(attribute,
                 {"align", "alt", "bgcolor", "color", "colspan", "face", "rowspan", "target", "title", "valign"});
}

std::string OpeningTagOfValue(std::string_view tag, const std::string &name) {
  std::string text = "<" + name;
  for (const THtmlAttribute &attribute : HtmlAttributes(tag)) {
    const std::string_view value = tag.substr(attribute.ValueFrom, attribute.ValueTo - attribute.ValueFrom);
    const bool isCutOff =
        attribute.Quote != 0 && (attribute.ValueTo >= tag.size() || tag[attribute.ValueTo] != attribute.Quote);
    if (isCutOff) continue;
    if (attribute.Name == "style") text += " style=\"" + ValueInAttribute(LookOf(value)) + "\"";
    else if (MayHave(name, attribute.Name, value))
      text.append(" ").append(tag.substr(attribute.From, attribute.To - attribute.From));
  }
  return text + ">";
}

bool StandsAlone(std::string_view name) { return IsOneOf(name, {"br", "hr", "img"}); }

/// Where elements of a name are closed for the last time: a value may have any number that never are.
class TLastEnds {
public:
  explicit TLastEnds(std::string_view value) : value_(value) {
    std::ranges::transform(value_, value_.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
  }
  bool IsBehind(size_t at, const std::string &name) {
    const auto [end, isNew] = ends_.try_emplace(name);
    if (isNew) end->second = value_.rfind("</" + name);
    return end->second != value_.npos && end->second >= at;
  }

private:
  std::string value_;
  std::map<std::string, size_t> ends_;
};

/// An opening tag that has neither an attribute nor an end could as well be a name: "Anna <B>".
bool IsMarkup(const THtmlToken &token, std::string_view value, TLastEnds &ends) {
  if (token.Kind != HtmlTokenKind::OpeningTag && token.Kind != HtmlTokenKind::ClosingTag) return false;
  if (StandsAlone(token.Name)) return true;
  if (!IsOneOf(token.Name, {"a",     "b",     "big", "blockquote", "center", "code",   "div",    "em",  "font",
                            "h1",    "h2",    "h3",  "h4",         "h5",     "h6",     "i",      "li",  "ol",
                            "p",     "pre",   "s",   "small",      "span",   "strike", "strong", "sub", "sup",
                            "table", "tbody", "td",  "th",         "thead",  "tr",     "u",      "ul"}))
    return false;
  return token.Kind == HtmlTokenKind::ClosingTag ||
         value.substr(token.From, token.To - token.From).find('=') != value.npos || ends.IsBehind(token.To, token.Name);
}

} // namespace

/// "&region=" isn't "®ion=", but "&amp;" and "&#39;" mean what they say.
std::string WordsInHtml(std::string_view value) {
  std::string html;
  for (size_t i = 0; i < value.size(); ++i) {
    const std::string_view rest = value.substr(i);
    if (value[i] == '<') html += "&lt;";
    else if (value[i] == '&' && ReferenceSize(rest) == 0 && OpenReferenceSize(rest, false) > 0) html += "&amp;";
    else html += value[i];
  }
  return html;
}

std::string ValueInHtml(std::string_view value) {
  std::string text;
  std::vector<std::string> open;
  const auto closeTo = [&](size_t count) {
    for (; open.size() > count; open.pop_back()) text += "</" + open.back() + ">";
  };
  TLastEnds ends(value);
  for (const THtmlToken &token : HtmlTokens(value)) {
    const std::string_view written = value.substr(token.From, token.To - token.From);
    if (!IsMarkup(token, value, ends)) {
      text += WordsInHtml(written);
    } else if (token.Kind == HtmlTokenKind::OpeningTag) {
      text += OpeningTagOfValue(written, token.Name);
      const bool endsLast = !open.empty() && open.back() == token.Name && IsOneOf(token.Name, {"li", "p"});
      if (!StandsAlone(token.Name) && !endsLast) open.push_back(token.Name);
    } else if (const auto last = std::find(open.rbegin(), open.rend(), token.Name); last != open.rend()) {
      closeTo(static_cast<size_t>(open.rend() - last) - 1);
    }
  }
  closeTo(0);
  return text;
}

std::string ValueInAttribute(std::string_view value) {
  std::string text(value);
  for (const auto &[sign, reference] : {std::pair("\"", "&quot;"), {"'", "&#39;"}, {"<", "&lt;"}, {">", "&gt;"}})
    text = Replace(text, sign, reference);
  return text;
}
