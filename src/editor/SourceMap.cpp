/*
 * Splits HTML source into tokens, shows it as a page for the editor, and builds the new source
 * from what the page reports. Page writes indexes of tokens into the page and Merge takes them
 * back, so both need a map of the same source. Ranges reported as kept are copied byte for byte;
 * edited text, changed attributes and new HTML go through Edited, WithAttributes and FreshHtml.
 * Web addresses and fields between table rows take another form in the page, and WithBareFields
 * removes the rows around such fields. Rewritten serves a page that is taken as a whole.
 */
#include "editor/SourceMap.h"
#include "base/Utf8.h"
#include "editor/FreshHtml.h"
#include "message/MergeFields.h"
#include "shared/Entities.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>

namespace {

constexpr std::string_view Mark = " data-token-4a7=\"";
constexpr std::string_view ClassOfFields = "field-4a7"; // see tables.js

std::string Text(const QJsonValue &value) { return value.toString().toStdString(); }

// A string is new HTML, "a" and "z" bound a range of tokens, "old" and "now" come with edited
// text, and "tag" names one tag with changed attributes. From stays -1 for new HTML, which is how
// Merge knows it.
TSourcePart ReadPart(const QJsonValue &value) {
  TSourcePart part;
  if (value.isString()) {
    part.Fresh = Text(value);
    return part;
  }
  const QJsonObject object = value.toObject();
  part.From = object["a"].toInt(-1);
  part.To = object["z"].toInt(-1);
  if (object.contains("old")) {
    part.Old = Text(object["old"]);
    part.Now = Text(object["now"]);
  }
  if (object.contains("tag")) {
    part.From = object["tag"].toInt();
    part.To = part.From + 1;
    const QJsonObject set = object["set"].toObject();
    // Null takes an attribute away, while an empty string leaves it with an empty value.
    for (auto i = set.begin(); i != set.end(); ++i)
      part.Attributes.emplace_back(i.key().toStdString(),
                                   i->isNull() ? std::nullopt : std::optional<std::string>(Text(*i)));
  }
  return part;
}

bool IsWebAddress(std::string_view address) {
  return BeginsNoCase(address, "http://") || BeginsNoCase(address, "https://") || address.starts_with("//");
}

/// Text with its escapes, as it may stand between tags.
std::string EscapedText(std::string_view text) {
  std::string out;
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    const char32_t c = NextCharacter(at, end);
    if (c == '&') out += "&amp;";
    else if (c == '<') out += "&lt;";
    else if (c == '>') out += "&gt;";
    else if (c == 0xA0) out += "&nbsp;";
    else AppendCharacter(out, c);
  }
  return out;
}

/// What browsers read in a text of the source, and where each byte of it stands there.
struct TReadText {
  std::string Text;
  // One entry for each byte of Text. From "a&amp;b" at 10 come the text "a&b" and the places 10,
  // 11 and 16.
  std::vector<size_t> Places;

  void Read(std::string_view source, size_t from, bool hasReferences) {
    for (size_t at = 0; at < source.size();) {
      char32_t character = 0;
      const size_t size = hasReferences && source[at] == '&' ? ReferenceSize(source.substr(at), &character) : 0;
      const size_t before = Text.size();
      size_t length = std::max<size_t>(size, 1);
      if (size) AppendCharacter(Text, character);
      else if (source[at] == '\r') {
        // Browsers turn both CR LF and a lone CR into LF; without this the text would differ from
        // the one that the page reports.
        Text += '\n';
        if (source.substr(at, 2) == "\r\n") length = 2;
      } else Text += source[at];
      for (size_t i = before; i < Text.size(); ++i) Places.push_back(from + at);
      at += length;
    }
  }
};

bool IsInsideCharacter(std::string_view text, size_t at) { return at < text.size() && (text[at] & 0xC0) == 0x80; }

/// The attribute's value as it may stand between such quotes.
std::string EscapedValue(std::string_view value, char quote) {
  std::string out;
  for (const char *at = value.data(), *end = at + value.size(); at < end;) {
    const char32_t c = NextCharacter(at, end);
    if (c == '&') out += "&amp;";
    else if (c == 0xA0) out += "&nbsp;";
    else if (c == char32_t(quote)) out += quote == '"' ? "&quot;" : "&#39;";
    else AppendCharacter(out, c);
  }
  return out;
}

} // namespace

std::optional<std::vector<TSourceDifference>> ReadDifferences(const QJsonValue &answer) {
  // Without an array there are no differences to merge, unlike an empty one, which says that
  // nothing has changed.
  if (!answer.isArray()) return {};
  std::vector<TSourceDifference> differences;
  for (const QJsonValue &value : answer.toArray()) {
    TSourceDifference difference{value["a"].toInt(), value["z"].toInt(), {}};
    for (const QJsonValue &part : value["parts"].toArray()) {
      TSourcePart read = ReadPart(part);
      if (!read.Fresh.empty() && !difference.Parts.empty() && difference.Parts.back().From < 0)
        difference.Parts.back().Fresh += read.Fresh; // written as one
      else difference.Parts.push_back(std::move(read));
    }
    differences.push_back(std::move(difference));
  }
  return differences;
}

namespace {

// Everything but ASCII letters, digits, "-", "." and "_" becomes a percent escape, so that the
// address is a single step of a path: "//a/b" gives "%2F%2Fa%2Fb". The casts keep bytes above 127
// from becoming negative indexes.
std::string EscapedAddress(std::string_view address) {
  constexpr char Digits[] = "0123456789ABCDEF";
  std::string out;
  for (char c : address)
    if ((c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '.' || c == '_')
      out += c;
    else (out += '%').append({Digits[uint8_t(c) >> 4], Digits[uint8_t(c) & 15]});
  return out;
}

} // namespace

std::string AddressInEditor(std::string_view address, const std::string &origin) {
  // An empty result tells the callers here to leave the address as it is.
  return origin.empty() || !IsWebAddress(address) ? "" : origin + "/web/" + EscapedAddress(address);
}

std::string AddressFromEditor(std::string_view path) {
  constexpr std::string_view Begin = "web/";
  return path.starts_with(Begin) ? std::string(path.substr(Begin.size())) : "";
}

// The tokens are offsets into source_, which is declared before tokens_ and so is filled first.
// The fields are split at once, before anyone sees an index.
TSourceMap::TSourceMap(std::string source) : source_(std::move(source)), tokens_(HtmlTokens(source_)) {
  FindFieldsBetweenRows();
}

std::string_view TSourceMap::TextOf(int token) const {
  const THtmlToken &t = tokens_[size_t(token)];
  return std::string_view(source_).substr(t.From, t.To - t.From);
}

std::string_view TSourceMap::TextOf(int from, int to) const {
  // An empty range ends here, as it may begin at Count(), where there is no token.
  if (from >= to) return {};
  const size_t begin = tokens_[size_t(from)].From;
  return std::string_view(source_).substr(begin, tokens_[size_t(to) - 1].To - begin);
}

namespace {

bool AreFields(std::string_view text) {
  text = TrimView(text);
  // Page puts such fields into a comment when they stand between cells, and "--" could end it
  // early. Blank text holds no field.
  if (text.empty() || text.find("--") != text.npos) return false;
  while (text.starts_with('{') && text.find('}') != text.npos) text = TrimView(text.substr(text.find('}') + 1));
  return text.empty();
}

} // namespace

/// Texts that hold only merge fields, where only rows and cells may stand. Each field becomes a token of its own.
void TSourceMap::FindFieldsBetweenRows() {
  // A stack, since a cell may hold another table: when that one closes, the place in the outer one
  // counts again.
  std::vector<PlaceInTable> open; // of each table
  std::vector<THtmlToken> tokens;
  tokens.reserve(tokens_.size());
  for (THtmlToken &token : tokens_) {
    const bool opens = token.Kind == HtmlTokenKind::OpeningTag, closes = token.Kind == HtmlTokenKind::ClosingTag;
    if (opens && token.Name == "table") open.push_back(PlaceInTable::BetweenRows);
    else if (closes && token.Name == "table" && !open.empty()) open.pop_back();
    else if ((opens || closes) && !open.empty()) {
      // A closed cell leads back to its row. HTML allows leaving out such closing tags, and then
      // the next opening tag sets the place by itself.
      if (IsOneOf(token.Name, {"td", "th"})) open.back() = opens ? PlaceInTable::Cell : PlaceInTable::Row;
      else if (token.Name == "caption") open.back() = opens ? PlaceInTable::Cell : PlaceInTable::BetweenRows;
      else if (IsOneOf(token.Name, {"tr", "colgroup"}))
        open.back() = opens ? PlaceInTable::Row : PlaceInTable::BetweenRows;
      else if (IsOneOf(token.Name, {"thead", "tbody", "tfoot"})) open.back() = PlaceInTable::BetweenRows;
    }
    const std::string_view text = std::string_view(source_).substr(token.From, token.To - token.From);
    if (token.Kind != HtmlTokenKind::Text || open.empty() || open.back() == PlaceInTable::Cell || !AreFields(text)) {
      tokens.push_back(std::move(token));
      continue;
    }
    // "{a} {b}" becomes three tokens: a field, the blank and the other field. AreFields has made
    // sure that each field is closed; otherwise npos + 1 would be 0 and send the loop back to the
    // start.
    for (size_t from = 0, to; from < text.size(); from = to) {
      const bool isField = text[from] == '{';
      to = isField ? text.find('}', from) + 1 : std::min(text.find('{', from), text.size());
      // The key is the index in the new list, which is the one that Page counts by.
      if (isField) fields_[tokens.size()] = open.back();
      tokens.push_back({token.Kind, token.From + from, token.From + to, ""});
    }
  }
  tokens_ = std::move(tokens);
}

std::string WithBareFields(const std::string &html) {
  if (html.find(ClassOfFields) == html.npos) return html;
  std::string out;
  size_t from = 0; // what comes next
  bool isField = false;
  for (const THtmlToken &token : HtmlTokens(html)) {
    const std::string_view text = std::string_view(html).substr(token.From, token.To - token.From);
    // The row that Page put around a field is undone: its tags and comments are dropped up to the
    // closing tr, and the trimmed text stays. A row whose one cell holds "{x}" leaves "{x}".
    if (token.Kind == HtmlTokenKind::OpeningTag && token.Name == "tr" && text.find(ClassOfFields) != text.npos) {
      out.append(html, from, token.From - from);
      isField = true;
    }
    if (!isField) continue;
    if (token.Kind == HtmlTokenKind::Text) out += TrimView(text);
    isField = token.Kind != HtmlTokenKind::ClosingTag || token.Name != "tr";
    from = token.To;
  }
  return out.append(html, from);
}

namespace {

/// The address inside "url(...)" of a style, wherever it stands.
std::string StyleInEditor(std::string_view style, const std::string &origin) {
  std::string out;
  size_t from = 0, last = 0; // behind the address before
  for (size_t at; (at = PosFromNoCase("url(", style, last)) != std::string_view::npos;) {
    const size_t begin = std::min(style.find_first_not_of(" \t\r\n'\"", at + 4), style.size());
    const size_t end = std::min(style.find_first_of("'\")& \t\r\n", begin), style.size());
    // An address with "&" goes on behind its reference.
    last = end;
    // In "url('//a/b?x=1&amp;y=2')" the first search stops at the "&", and this one goes on to the
    // quote. Another reference, such as "&quot;", ends the address.
    while (last < style.size() && style[last] == '&' && style.substr(last, 5) == "&amp;")
      last = std::min(style.find_first_of("'\")& \t\r\n", last + 5), style.size());
    const std::string address = Replace(style.substr(begin, last - begin), "&amp;", "&");
    const std::string shown = AddressInEditor(address, origin);
    if (shown.empty()) continue;
    out.append(style.substr(from, begin - from)).append(shown);
    from = last;
  }
  return out.append(style.substr(from));
}

/// The other sizes of a picture: there are no copies of them, so one that is there stands for all (see sourcemap.js).
std::string SizesInEditor(std::string_view sizes, std::string_view shownSource, const std::string &origin) {
  const std::string written = Replace(sizes, "&amp;", "&");
  if (written.find("//") == std::string::npos) return "";
  const std::string first = written.substr(0, written.find_first_of(" ,"));
  // The picture of src is preferred, else the first entry of the list is used. The whole list
  // travels behind it, escaped, so that the page still holds what was written.
  const std::string address = shownSource.empty() ? AddressInEditor(first, origin) : std::string(shownSource);
  return address.empty() ? "" : address + "#sizes-4a7=" + EscapedAddress(written);
}

/// An opening tag whose objects of the web are asked for at the origin.
std::string TagInEditor(std::string_view tag, const std::string &name, const std::string &origin) {
  if (origin.empty() || tag.find("//") == std::string_view::npos) return std::string(tag);
  std::string out, source;
  size_t from = 0;
  const std::vector<THtmlAttribute> attributes = HtmlAttributes(tag);
  const auto inEditor = [&](std::string_view value) {
    return AddressInEditor(TrimView(Replace(value, "&amp;", "&")), origin);
  };
  // Looks for src ahead of the other work, since it may stand behind the srcset that needs it. An
  // address that isn't of the web serves as it is.
  for (const THtmlAttribute &a : attributes)
    if (a.Name == "src") {
      const std::string_view value = tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom);
      source = inEditor(value);
      if (source.empty()) source = value;
    }
  for (const THtmlAttribute &a : attributes) {
    const std::string_view value = tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom);
    std::string shown;
    if (a.Name == "style") shown = StyleInEditor(value, origin);
    else if (a.Name == "src" || a.Name == "background" || a.Name == "poster" || (a.Name == "href" && name == "link"))
      shown = inEditor(value);
    else if (a.Name == "srcset") shown = SizesInEditor(value, source, origin);
    if (shown.empty() || shown == value) continue;
    out.append(tag.substr(from, a.ValueFrom - from)).append(shown);
    from = a.ValueTo;
  }
  return out.append(tag.substr(from));
}

/// Behind these tags a comment would be text, or keep browsers from dropping the line end there.
bool BeginsWithText(const THtmlToken &token) {
  if (token.Kind != HtmlTokenKind::OpeningTag) return false;
  return token.Name == "title" || token.Name == "textarea" || token.Name == "pre" || token.Name == "listing";
}

} // namespace

std::string TSourceMap::Page(const std::string &origin, bool numbered) const {
  std::string out;
  out.reserve(source_.size() * (numbered ? 2 : 1) + 64);
  // Such a comment holds \x01, the kind, the index and perhaps a name, as in "\x01e 7 td" for a
  // closing td. The control character sets it apart from ordinary comments of the source.
  const auto mark = [&](char kind, size_t token, const std::string &name = "") {
    if (numbered) out.append("<!--\x01").append(1, kind).append(" " + std::to_string(token) + " " + name + "-->");
  };
  for (size_t i = 0; i < tokens_.size(); ++i) {
    const THtmlToken &token = tokens_[i];
    const std::string_view text = TextOf(int(i));
    switch (token.Kind) {
    case HtmlTokenKind::OpeningTag: {
      const std::string tag = TagInEditor(text, token.Name, origin);
      const size_t behindName = token.Name.size() + 1;
      out.append(tag, 0, behindName);
      if (numbered) out.append(Mark).append(std::to_string(i)).append("\"");
      out.append(tag, behindName);
      break;
    }
    case HtmlTokenKind::Text:
      if (const auto field = fields_.find(i); field != fields_.end()) {
        // Between rows the field gets a row and a cell around it, between cells it becomes a
        // comment, since browsers would move bare text out of the table from either place. The
        // added row and cell have no index of their own.
        const bool isRow = field->second == PlaceInTable::BetweenRows;
        if (isRow) out.append("<tr class=\"").append(ClassOfFields).append("\"><td>");
        mark('t', i);
        out.append(isRow ? "" : "<!--").append(text).append(isRow ? "</td></tr>" : "-->");
        break;
      }
      if (!i || !BeginsWithText(tokens_[i - 1])) mark('t', i);
      out += text;
      break;
    case HtmlTokenKind::RawText: out += StyleInEditor(text, origin); break;
    case HtmlTokenKind::ClosingTag: {
      // In raw text, a title or a textarea a comment would be read as text, so their closing tags
      // get no number.
      const bool endsText = i && tokens_[i - 1].Kind == HtmlTokenKind::RawText;
      if (!endsText && token.Name != "title" && token.Name != "textarea") mark('e', i, token.Name);
      // What follows them belongs to the body all the same, but comments don't: the numbers would go astray.
      if (!numbered || (token.Name != "body" && token.Name != "html")) out += text;
      break;
    }
    case HtmlTokenKind::Comment:
      mark('c', i);
      out += text;
      break;
    case HtmlTokenKind::Other: out += text; break;
    }
  }
  return out;
}

/// Only what lies between the unchanged beginning and end of the text is written anew.
std::string TSourceMap::Edited(const TSourcePart &part) const {
  TReadText read;
  bool isRaw = false;
  for (int i = part.From; i < part.To; ++i) {
    const THtmlToken &token = tokens_[size_t(i)];
    isRaw |= token.Kind == HtmlTokenKind::RawText;
    if (isRaw || token.Kind == HtmlTokenKind::Text) read.Read(TextOf(i), token.From, !isRaw);
  }
  const std::string_view source = source_, old = read.Text, now = part.Now;
  const size_t begin = tokens_[size_t(part.From)].From, end = tokens_[size_t(part.To) - 1].To;
  const auto fresh = [&](std::string_view text) { return isRaw ? std::string(text) : EscapedText(text); };
  // If the page has read another text than was read here, the places don't fit it, and the whole
  // range is written from the new text.
  if (old != *part.Old) return fresh(now);
  // From "a & b" to "a & c" first becomes 4 and last 0, so "a &amp; " stays as written and just
  // the "c" is new. Both are drawn back to whole characters, since "é" and "è" share their first
  // byte in UTF-8.
  size_t first = 0, last = 0;
  while (first < old.size() && first < now.size() && old[first] == now[first]) ++first;
  while (IsInsideCharacter(old, first) || IsInsideCharacter(now, first)) --first;
  // The common end may not reach into the common beginning: from "aa" to "aaa" first is 2, which
  // leaves nothing for last.
  while (last < old.size() - first && last < now.size() - first &&
         old[old.size() - 1 - last] == now[now.size() - 1 - last])
    ++last;
  while (last && (IsInsideCharacter(old, old.size() - last) || IsInsideCharacter(now, now.size() - last))) --last;
  // One more place, for the end: from and to may lie behind the last byte that was read, as when
  // text is appended.
  read.Places.push_back(end);
  const size_t from = read.Places[first], to = read.Places[old.size() - last];
  return std::string(source.substr(begin, from - begin)) + fresh(now.substr(first, now.size() - first - last)) +
         std::string(source.substr(to, end - to));
}

std::string TSourceMap::WithAttributes(const TSourcePart &part) const {
  std::string tag(TextOf(part.From));
  for (const auto &[name, value] : part.Attributes) {
    // Read anew for each attribute, since the change before may have moved the positions.
    const auto attributes = HtmlAttributes(tag);
    const auto found = std::find_if(attributes.begin(), attributes.end(),
                                    [&, &name = name](const auto &a) { return EqualNoCase(a.Name, name); });
    if (found == attributes.end()) {
      if (!value) continue;
      // The new attribute goes before the closing bracket or slash. A slash gets a blank in front
      // as well: "br/" becomes "br a="1" /".
      const size_t end = tag.size() - (tag.ends_with("/>") ? 2 : 1);
      const std::string blank = tag[end - 1] == ' ' ? "" : " ";
      tag.insert(end, blank + name + "=\"" + EscapedValue(*value, '"') + "\"" + (tag.ends_with("/>") ? " " : ""));
    } else if (!value) {
      size_t from = found->From;
      while (from > 1 && std::string_view(" \t\r\n\f").find(tag[from - 1]) != std::string_view::npos) --from;
      tag.erase(from, found->To - from);
    } else {
      // The quotes of the source stay. A value without any gets double ones, because the new one
      // may hold blanks: width=5 becomes width="6".
      const char quote = found->Quote ? found->Quote : '"';
      const std::string written = EscapedValue(*value, quote);
      if (found->Quote) tag.replace(found->ValueFrom, found->ValueTo - found->ValueFrom, written);
      else {
        const size_t nameEnd = found->From + found->Name.size();
        tag.replace(nameEnd, found->To - nameEnd, std::string("=") + quote + written + quote);
      }
    }
  }
  return tag;
}

std::optional<std::string> TSourceMap::Merge(const std::vector<TSourceDifference> &differences,
                                             const TSourceOptions *options) const {
  std::string out;
  // The first token that isn't written yet. Differences have to come in order and without overlap,
  // or there is no result.
  int at = 0;
  const auto isKnown = [&](int from, int to) { return from >= 0 && from <= to && to <= Count(); };
  for (const TSourceDifference &difference : differences) {
    if (!isKnown(difference.From, difference.To) || difference.From < at) return {};
    out += TextOf(at, difference.From);
    // The parts replace the tokens of the difference; without any, these are deleted. A part may
    // name tokens from elsewhere in the source, so a piece that was moved keeps its bytes.
    for (const TSourcePart &part : difference.Parts) {
      // Has to be the first test, since new HTML has no range to look up. Without options it goes
      // in as it came.
      if (part.From < 0) out += options ? FreshHtml(part.Fresh, *options, out) : part.Fresh;
      else if (!isKnown(part.From, part.To) || part.From == part.To) return {};
      else if (part.Old) out += Edited(part);
      else if (!part.Attributes.empty()) out += WithAttributes(part);
      else out += TextOf(part.From, part.To);
    }
    at = difference.To;
  }
  return WithBareFields(out.append(TextOf(at, Count())));
}

std::string TSourceMap::Rewritten(std::string_view page, const TSourceOptions &options) const {
  std::string before;
  for (int i = 0; i < Count() && tokens_[size_t(i)].Kind != HtmlTokenKind::OpeningTag; ++i) {
    const HtmlTokenKind kind = tokens_[size_t(i)].Kind;
    // Blank text, comments and the like in front of the first tag are kept. Other text belongs to
    // the page itself and ends the search, or it would come twice.
    if (kind == HtmlTokenKind::Text && !TrimView(TextOf(i)).empty()) break;
    before += TextOf(i);
  }
  return before + WithBareFields(FreshHtml(page, options, before));
}
