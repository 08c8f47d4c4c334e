#include "message/HtmlParser.h"
#include "message/Entities.h"
#include "shared/Entities.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <unordered_map>

namespace {

constexpr std::array<std::string_view, 86> TagNames = {
    "html", "body", "head", "title", "base", "meta", "style", "link", "address", "blockquote", "div", "span", "p",
    "h1", "h2", "h3", "h4", "h5", "h6", "pre", "xmp", "dir", "dl", "dt", "dd", "menu", "ol", "ul", "li", "b",
    "basefont", "big", "blink", "cite", "i", "code", "em", "font", "kbd", "plaintext", "s", "small", "strike",
    "strong", "sub", "sup", "tt", "u", "var", "a", "img", "area", "map", "table", "caption", "td", "tr", "th",
    "form", "input", "select", "option", "textarea", "isindex", "frame", "frameset", "noframe", "iframe", "layer",
    "ilayer", "nolayer", "script", "noscript", "server", "br", "center", "hr", "nobr", "wbr", "applet", "param",
    "embed", "noembed", "object", "bgsound", "sbvar"};
static_assert(TagNames.size() == static_cast<size_t>(HtmlTag::UNKNOWN));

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
    if (c != '\r' && c != '\n' && c != '\t') value += c;
  return DecodeEntities(value);
}

/// Reads the attributes of a tag from the place behind its name to its ">".
std::vector<TTAGPARAM> ReadParams(std::string_view source, size_t at) {
  std::vector<TTAGPARAM> params;
  const size_t end = source.ends_with('>') ? source.size() - 1 : source.size();
  const auto skipBlanks = [&] { while (at < end && IsHtmlBlank(source[at])) ++at; };
  for (skipBlanks(); at < end; skipBlanks()) {
    TTAGPARAM param;
    const size_t nameStart = at;
    while (at < end && !IsHtmlBlank(source[at]) && source[at] != '=') ++at;
    param.Name = source.substr(nameStart, at - nameStart);
    skipBlanks();
    if (at < end && source[at] == '=') {
      ++at;
      skipBlanks();
      param.From = at;
      const char quote = at < end ? source[at] : '\0';
      if (quote == '"' || quote == '\'') {
        const size_t close = std::min(source.find(quote, at + 1), end);
        param.Value = ParamValue(source.substr(at + 1, close - at - 1));
        at = std::min(close + 1, end);
      } else {
        while (at < end && !IsHtmlBlank(source[at])) ++at;
        param.Value = ParamValue(source.substr(param.From, at - param.From));
      }
      param.Length = at - param.From;
    }
    if (!param.Name.empty() && param.Name != "/") params.push_back(std::move(param));
  }
  return params;
}

size_t EndOfTag(std::string_view html, size_t at) {
  for (bool quoted = false; at < html.size(); ++at) {
    if (html[at] == '"') quoted = !quoted;
    else if (html[at] == '>' && !quoted) return at + 1;
  }
  return html.size();
}

/// `at` is behind "<!". A declaration ends at its first ">", a comment at "-->".
size_t EndOfComment(std::string_view html, size_t at) {
  if (html.substr(at, 2) != "--") return std::min(html.find('>', at), html.size() - 1) + 1;
  const size_t end = html.find("-->", at);
  return end == std::string_view::npos ? html.size() : end + 3;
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
  const auto *param = Find(name);
  if (!param || param->Length == 0) return;
  std::string text = "\"";
  for (char c : value)
    if (c == '"') text += "&quot;";
    else text += c;
  text += '"';
  std::erase_if(changes_, [&](const TChange &change) { return change.from == param->From; });
  const auto place = std::find_if(changes_.begin(), changes_.end(),
                                  [&](const TChange &change) { return change.from > param->From; });
  changes_.insert(place, {param->From, param->Length, std::move(text)});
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

/// The item that begins at `at`, which moves behind it.
THTMLITEM THTMLPARSER::NextItem(std::string_view html, size_t &at, bool inStyle) {
  THTMLITEM item;
  const size_t start = at;
  if (html[at] != '<') {
    item.Kind = inStyle ? HtmlItemKind::StyleText : HtmlItemKind::Text;
    at = std::min(html.find('<', at), html.size());
    item.Source = html.substr(start, at - start);
    return item;
  }
  if (html.substr(at, 2) == "<!") {
    item.Kind = HtmlItemKind::Comment;
    at = EndOfComment(html, at + 2);
    item.Source = html.substr(start, at - start);
    return item;
  }
  at = EndOfTag(html, at + 1);
  item.Source = html.substr(start, at - start);
  size_t name = std::min(item.Source.find_first_not_of(" \t\r\n", 1), item.Source.size());
  const bool closing = item.Source.substr(name, 1) == "/";
  if (closing) ++name;
  const size_t nameEnd = std::min(item.Source.find_first_of(" \t\r\n/>", name), item.Source.size());
  item.Kind = closing ? HtmlItemKind::ClosingTag : HtmlItemKind::OpeningTag;
  item.Tag = TagByName(item.Source.substr(name, nameEnd - name));
  if (!closing && item.Tag != HtmlTag::UNKNOWN) item.params_ = ReadParams(item.Source, nameEnd);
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

std::string CorrectAmpersands(std::string_view html) {
  std::string out;
  out.reserve(html.size() + 64);
  for (size_t at = 0; at < html.size(); ++at) {
    out += html[at];
    if (html[at] == '&' && ReferenceSize(html.substr(at)) == 0) out += "amp;";
  }
  return out;
}
