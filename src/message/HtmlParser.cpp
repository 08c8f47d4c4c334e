#include "message/HtmlParser.h"
#include "message/HtmlCharacters.h"
#include "shared/Entities.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <cctype>
#include <unordered_map>

namespace {

constexpr std::array<std::string_view, 86> TagNames = {
    "html",     "body",   "head",     "title",   "base",    "meta",     "style",   "link",   "address", "blockquote",
    "div",      "span",   "p",        "h1",      "h2",      "h3",       "h4",      "h5",     "h6",      "pre",
    "xmp",      "dir",    "dl",       "dt",      "dd",      "menu",     "ol",      "ul",     "li",      "b",
    "basefont", "big",    "blink",    "cite",    "i",       "code",     "em",      "font",   "kbd",     "plaintext",
    "s",        "small",  "strike",   "strong",  "sub",     "sup",      "tt",      "u",      "var",     "a",
    "img",      "area",   "map",      "table",   "caption", "td",       "tr",      "th",     "form",    "input",
    "select",   "option", "textarea", "isindex", "frame",   "frameset", "noframe", "iframe", "layer",   "ilayer",
    "nolayer",  "script", "noscript", "server",  "br",      "center",   "hr",      "nobr",   "wbr",     "applet",
    "param",    "embed",  "noembed",  "object",  "bgsound", "sbvar"};
static_assert(TagNames.size() == static_cast<size_t>(HtmlTag::UNKNOWN));

constexpr std::string_view Blanks = " \t\r\n\f";

bool IsHtmlBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

char AsciiLower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

HtmlTag TagByName(std::string_view name) {
  static const auto byName = [] {
    std::unordered_map<std::string_view, HtmlTag> map;
    for (size_t i = 0; i < TagNames.size(); ++i) map.emplace(TagNames[i], static_cast<HtmlTag>(i));
    return map;
  }();
  std::string lower(name);
  std::transform(lower.begin(), lower.end(), lower.begin(), AsciiLower);
  const auto found = byName.find(lower);
  return found == byName.end() ? HtmlTag::UNKNOWN : found->second;
}

std::string ParamValue(std::string_view raw) {
  std::string value;
  for (char c : raw)
    if (c != '\r' && c != '\n' && c != '\t' && c != '\0') value += c;
  return DecodeEntities(value);
}

/// Reads the attributes of the tag that begins at `start` from behind its name up to and with its ">", as browsers do:
/// quotes count only around a value.
std::vector<TTAGPARAM> ReadParams(std::string_view html, size_t start, size_t &at) {
  const size_t end = html.size();
  const auto skip = [&](std::string_view characters) { at = std::min(html.find_first_not_of(characters, at), end); };
  const auto goTo = [&](std::string_view characters) { at = std::min(html.find_first_of(characters, at), end); };
  std::vector<TTAGPARAM> params;
  for (skip(" \t\r\n\f/"); at < end && html[at] != '>'; skip(" \t\r\n\f/")) {
    TTAGPARAM param;
    const size_t name = at++;
    goTo(" \t\r\n\f/>=");
    param.Name = html.substr(name, at - name);
    skip(Blanks);
    if (at < end && html[at] == '=') {
      ++at;
      skip(Blanks);
      const size_t value = at;
      if (const char quote = at < end ? html[at] : '\0'; quote == '"' || quote == '\'') {
        at = std::min(html.find(quote, at + 1), end);
        param.Value = ParamValue(html.substr(value + 1, at - value - 1));
        at = std::min(at + 1, end);
      } else {
        goTo(" \t\r\n\f>");
        param.Value = ParamValue(html.substr(value, at - value));
      }
      param.From = value - start;
      param.Length = at - value;
    }
    params.push_back(std::move(param));
  }
  at = std::min(at + 1, end);
  return params;
}

/// A "<" that begins no tag is text.
size_t NextTag(std::string_view html, size_t at) {
  for (at = html.find('<', at); at != std::string_view::npos; at = html.find('<', at + 1))
    if (at + 1 < html.size() && (std::isalpha(static_cast<unsigned char>(html[at + 1])) ||
                                 std::string_view("/!?").find(html[at + 1]) != std::string_view::npos))
      return at;
  return html.size();
}

/// A declaration ends at its first ">", a comment at "-->".
size_t EndOfComment(std::string_view html, size_t at) {
  const std::string_view begin = html.substr(at, 5), close = begin.starts_with("<!--") ? "-->"
                                                             : begin == "<?php"        ? "?>"
                                                                                       : ">";
  const size_t end = html.find(close, at + 2);
  return end == std::string_view::npos ? html.size() : end + close.size();
}

} // namespace

const TTAGPARAM *THTMLITEM::Find(std::string_view name) const {
  for (const auto &param : params_)
    if (EqualNoCase(param.Name, name)) return &param;
  return nullptr;
}

std::string_view THTMLITEM::StringbyName(std::string_view name) const {
  const auto *param = Find(name);
  return param ? std::string_view(param->Value) : std::string_view();
}

std::string THTMLITEM::Text() const {
  std::string text;
  bool blank = false;
  for (char c : Source) {
    if (IsHtmlBlank(c)) {
      blank = true;
      continue;
    }
    if (blank && !text.empty()) text += ' ';
    blank = false;
    text += c;
  }
  return DecodeEntities(text);
}

void THTMLITEM::ChangeParam(std::string_view name, std::string_view value) {
  if (const auto *param = Find(name)) ChangeParam(*param, value);
}

void THTMLITEM::ChangeParam(const TTAGPARAM &param, std::string_view value) {
  if (param.Length == 0) return;
  const char quote = Source[param.From] == '\'' ? '\'' : '"';
  std::string text(1, quote);
  for (char c : value)
    if (c == quote) text += quote == '"' ? "&quot;" : "&#39;";
    else text += c;
  text += quote;
  std::erase_if(changes_, [&](const TChange &change) { return change.from == param.From; });
  const auto place =
      std::find_if(changes_.begin(), changes_.end(), [&](const TChange &change) { return change.from > param.From; });
  changes_.insert(place, {param.From, param.Length, std::move(text)});
}

void THTMLITEM::AddParam(std::string_view name, std::string_view value) {
  const size_t place = std::min(Source.find_first_of(" \t\r\n\f/>", 1), Source.size());
  const auto next = std::ranges::find_if(changes_, [&](const TChange &change) { return change.from > place; });
  changes_.insert(next, {place, 0, " " + std::string(name) + "=\"" + ::Replace(value, "\"", "&quot;") + "\""});
}
void THTMLITEM::Replace(std::string text) {
  replacement_ = std::move(text);
  replaced_ = true;
}

void THTMLITEM::InsertBefore(std::string_view text) { before_.append(text); }
void THTMLITEM::InsertAfter(std::string_view text) { after_.append(text); }

void THTMLITEM::WriteTo(std::string &out) const {
  out += before_;
  if (replaced_) {
    out += replacement_;
  } else {
    size_t at = 0;
    for (const auto &change : changes_) {
      out += Source.substr(at, change.from - at);
      out += change.text;
      at = change.from + change.length;
    }
    out += Source.substr(at);
  }
  out += after_;
}

/// Browsers leave a style only there: "</styled" is still one.
static size_t EndOfStyle(std::string_view html, size_t at) {
  constexpr std::string_view tag = "</style";
  for (at = PosFromNoCase(tag, html, at); at < html.size(); at = PosFromNoCase(tag, html, at + 1))
    if (const size_t end = at + tag.size();
        end == html.size() || IsHtmlBlank(html[end]) || html[end] == '/' || html[end] == '>')
      return at;
  return html.size();
}

/// The item that begins at `at`, which moves behind it.
THTMLITEM THTMLPARSER::NextItem(std::string_view html, size_t &at, bool inStyle) {
  THTMLITEM item;
  const size_t start = at;
  if (const size_t end = inStyle ? EndOfStyle(html, at) : NextTag(html, at); end > at) {
    item.Kind = inStyle ? HtmlItemKind::StyleText : HtmlItemKind::Text;
    at = end;
  } else if (html[at + 1] == '!' || html[at + 1] == '?') {
    item.Kind = HtmlItemKind::Comment;
    at = EndOfComment(html, at);
  } else if (html[at + 1] == '/' &&
             (at + 2 >= html.size() || !std::isalpha(static_cast<unsigned char>(html[at + 2])))) {
    item.Kind = HtmlItemKind::Comment; // for browsers, whatever quotation marks it has
    at = std::min(html.find('>', at), html.size() - 1) + 1;
  } else {
    const bool closing = html[at + 1] == '/';
    const size_t name = at + (closing ? 2 : 1);
    at = std::min(html.find_first_of(" \t\r\n\f/>", name), html.size());
    item.Kind = closing ? HtmlItemKind::ClosingTag : HtmlItemKind::OpeningTag;
    item.Tag = TagByName(html.substr(name, at - name));
    auto params = ReadParams(html, start, at);
    if (!closing) item.params_ = std::move(params);
  }
  item.Source = html.substr(start, at - start);
  return item;
}

std::string THTMLPARSER::Rewrite(std::string_view html, const TItemHandler &handler) {
  std::string out;
  out.reserve(html.size() + html.size() / 8);
  bool inStyle = false;
  for (size_t at = 0; at < html.size();) {
    THTMLITEM item = NextItem(html, at, inStyle);
    if (item.Tag == HtmlTag::STYLE) inStyle = item.Kind == HtmlItemKind::OpeningTag;
    const bool onlyBlanks = std::all_of(item.Source.begin(), item.Source.end(), IsHtmlBlank);
    if (!onlyBlanks) handler(item);
    item.WriteTo(out);
  }
  return out;
}

void THTMLPARSER::Parse(std::string_view html, const std::function<void(const THTMLITEM &)> &handler) {
  Rewrite(html, [&](THTMLITEM &item) { handler(item); });
}

bool HasBareAmpersand(std::string_view html) {
  for (size_t at = html.find('&'); at != std::string_view::npos; at = html.find('&', at + 1))
    if (ReferenceSize(html.substr(at)) == 0) return true;
  return false;
}

std::string CorrectAmpersands(std::string_view html) {
  if (!HasBareAmpersand(html)) return std::string(html);
  bool inScript = false;
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    if (item.Tag == HtmlTag::SCRIPT) inScript = item.Kind == HtmlItemKind::OpeningTag;
    const bool isCode = item.Kind == HtmlItemKind::Comment || item.Kind == HtmlItemKind::StyleText ||
                        (inScript && item.Tag != HtmlTag::SCRIPT);
    if (isCode || item.Source.find('&') == std::string_view::npos) return;
    std::string text;
    for (size_t at = 0; at < item.Source.size(); ++at) {
      text += item.Source[at];
      const std::string_view rest = item.Source.substr(at);
      const bool isBare =
          rest[0] == '&' && ReferenceSize(rest) == 0 && OpenReferenceSize(rest, item.Kind != HtmlItemKind::Text) == 0;
      if (isBare) text += "amp;";
    }
    item.Replace(std::move(text));
  });
}
