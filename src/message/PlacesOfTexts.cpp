#include "message/PlacesOfTexts.h"
#include "message/FieldWalk.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlTokens.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <optional>
#include <utility>

namespace {

bool IsBlankText(std::string_view text) {
  const std::string decoded = Replace(DecodeEntities(text), "\xC2\xA0", " ");
  return TrimView(decoded).empty();
}

bool HasNoEnd(std::string_view name) {
  return IsOneOf(name, {"area", "base", "br", "col", "embed", "hr", "img", "input", "link", "meta", "param", "source",
                        "track", "wbr"});
}

/// Cells keep those beside them in place: they go with their row.
bool GoesWithText(std::string_view name) {
  return !IsOneOf(name, {"html", "head", "body", "title", "textarea", "td", "th"}) && name.find(':') == name.npos;
}

class TPlaceFinder {
public:
  TPlaceFinder(std::string_view html, const std::function<bool(std::string_view)> &isText)
      : html_(html), isText_(isText) {}

  std::vector<TPlaceOfText> Find() {
    for (const THtmlToken &token : HtmlTokens(html_)) {
      if (token.Kind == HtmlTokenKind::Text) Text(token);
      else if (token.Kind == HtmlTokenKind::ClosingTag) Close(token);
      else if (token.Kind == HtmlTokenKind::Comment) others_ += IsConditionalComment(html_.substr(token.From));
      else if (token.Name == "br") EndLine(token);
      else if (token.Kind == HtmlTokenKind::OpeningTag && !HasNoEnd(token.Name)) Open(token);
      else others_ += IsOneOf(token.Name, {"img", "hr", "input", "embed"});
    }
    return std::move(places_);
  }

private:
  static constexpr size_t Deepest = 300; // no page nests deeper on purpose
  struct TOpen {
    std::string Name;
    size_t From, Others, Places; // what came before it
  };

  void Text(const THtmlToken &token) {
    const std::string_view text = html_.substr(token.From, token.To - token.From);
    const size_t first = places_.size();
    bool saysMore = false;
    size_t at = 0;
    for (size_t begin = text.find('{'); begin != text.npos; begin = text.find('{', begin + 1)) {
      const size_t end = text.find_first_of("{}", begin + 1);
      if (end == text.npos) break;
      if (text[end] == '{' || !isText_(text.substr(begin + 1, end - begin - 1))) continue;
      saysMore |= !IsBlankText(text.substr(at, begin - at));
      at = end + 1;
      const size_t from = token.From + begin, to = token.From + at;
      places_.push_back({from, to, from, to, false});
    }
    saysMore |= !IsBlankText(text.substr(at));
    others_ += saysMore;
    const bool isInParagraph = !open_.empty() && open_.back().Name == "p";
    for (size_t i = first; i < places_.size(); ++i) {
      places_[i].IsInLine = saysMore || isInParagraph;
      places_[i].Around = Around();
    }
  }

  TextAround Around() const {
    const size_t last = open_.size() - std::min(open_.size(), Deepest);
    for (size_t i = open_.size(); i-- > last;) {
      if (IsOneOf(open_[i].Name, {"table", "thead", "tbody", "tfoot", "tr"})) return TextAround::Rows;
      if (IsOneOf(open_[i].Name, {"ul", "ol"})) return TextAround::Points;
      if (IsOneOf(open_[i].Name, {"td", "th", "li"})) break;
    }
    return TextAround::Words;
  }

  /// Without a row that shares a cell with others these would move to other columns.
  void CountSharedRows(const THtmlToken &token) {
    if (token.Name == "table") sharedRows_.push_back(0);
    if (sharedRows_.empty()) return;
    int64_t &left = sharedRows_.back();
    if (token.Name == "tr") left = std::max<int64_t>(left - 1, 0);
    if (!IsOneOf(token.Name, {"td", "th"})) return;
    const std::string_view tag = html_.substr(token.From, token.To - token.From);
    for (const THtmlAttribute &a : HtmlAttributes(tag))
      if (a.Name == "rowspan") {
        const int64_t rows = converttoint(tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom), 1);
        if (rows != 1) left = std::max(left, rows == 0 ? std::numeric_limits<int64_t>::max() : rows);
      }
  }

  void Open(const THtmlToken &token) {
    CountSharedRows(token);
    open_.push_back({token.Name, token.From, others_, places_.size()});
    if (IsOneOf(token.Name, {"body", "p", "div", "td", "th", "li"})) line_ = token.To;
  }

  /// A text that has a line to itself takes that along.
  void EndLine(const THtmlToken &token) {
    const auto isBlank = [this](size_t from, size_t to) { return TrimView(html_.substr(from, to - from)).empty(); };
    if (!places_.empty() && places_.back().From >= line_ && isBlank(line_, places_.back().From) &&
        isBlank(places_.back().To, token.From))
      places_.back().To = token.To;
    line_ = token.To;
  }

  void Close(const THtmlToken &token) {
    const auto end = open_.rend() - static_cast<std::ptrdiff_t>(open_.size() - std::min(open_.size(), Deepest));
    const auto found = std::find_if(open_.rbegin(), end, [&](const TOpen &open) { return open.Name == token.Name; });
    if (found == end) return;
    const bool isWhole = found == open_.rbegin();
    const TOpen element = *found;
    open_.resize(open_.size() - 1 - static_cast<size_t>(found - open_.rbegin()));
    if (!isWhole) ++others_; // tags within it have no end: it can't be taken out
    if (element.Name == "table" && !sharedRows_.empty()) sharedRows_.pop_back();
    if (element.Name == "tr" && !sharedRows_.empty() && sharedRows_.back() > 0) return;
    if (element.Others == others_ && places_.size() == element.Places + 1 && GoesWithText(element.Name)) {
      places_.back().From = element.From;
      places_.back().To = token.To;
    }
  }

  const std::string_view html_;
  const std::function<bool(std::string_view)> &isText_;
  std::vector<TPlaceOfText> places_;
  std::vector<TOpen> open_;
  std::vector<int64_t> sharedRows_; // of each open table: this row and those below it that a cell stands in
  size_t line_ = 0;                 // where it begins
  size_t others_ = 0;               // texts, pictures ... so far
};

} // namespace

std::vector<TPlaceOfText> PlacesOfTexts(std::string_view html, const std::function<bool(std::string_view)> &isText) {
  return TPlaceFinder(html, isText).Find();
}

static bool BeginsWithTag(std::string_view html, std::string_view tag) {
  html = TrimView(html);
  return BeginsNoCase(html, tag) && html.substr(tag.size()).find_first_of("> \t\r\n") == 0;
}
bool IsRow(std::string_view html) { return BeginsWithTag(html, "<tr"); }
bool IsPoint(std::string_view html) { return BeginsWithTag(html, "<li"); }

/// Tables within its cells have columns of their own.
static int64_t ColumnsOfFirstRow(std::string_view html) {
  int64_t columns = 0;
  int depth = 0;
  for (const THtmlToken &token : HtmlTokens(html)) {
    const bool opens = token.Kind == HtmlTokenKind::OpeningTag;
    if (token.Name == "table") depth += opens ? 1 : -1;
    if (depth > 0) continue;
    if (!opens && token.Name == "tr") break;
    if (!opens || !IsOneOf(token.Name, {"td", "th"})) continue;
    const std::string_view tag = html.substr(token.From, token.To - token.From);
    int64_t span = 1;
    for (const THtmlAttribute &a : HtmlAttributes(tag))
      if (a.Name == "colspan") span = converttoint(tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom), 1);
    columns += std::clamp<int64_t>(span, 1, 1000); // as browsers do
  }
  return columns;
}

/// The attributes by which the first of these elements differs from the text around it.
static std::string LooksOfFirst(std::initializer_list<std::string_view> names, std::string_view html) {
  std::string looks;
  for (const THtmlToken &token : HtmlTokens(html)) {
    if (token.Kind != HtmlTokenKind::OpeningTag || !IsOneOf(token.Name, names)) continue;
    const std::string_view tag = html.substr(token.From, token.To - token.From);
    for (const THtmlAttribute &a : HtmlAttributes(tag))
      if (IsOneOf(a.Name, {"align", "bgcolor", "class", "style", "valign"}))
        looks.append(" ").append(tag.substr(a.From, a.To - a.From));
    break;
  }
  return looks;
}

std::pair<std::string, std::string> TagsOfPart(std::string_view part) {
  if (IsPoint(part)) return {"<li" + LooksOfFirst({"li"}, part) + ">", "</li>"};
  if (!IsRow(part)) return {};
  return {"<tr" + LooksOfFirst({"tr"}, part) + "><td colspan=\"" + std::to_string(ColumnsOfFirstRow(part)) + "\"" +
              LooksOfFirst({"td", "th"}, part) + ">",
          "</td></tr>"};
}

std::string WithFrame(std::string html, TextAround around) {
  if (IsRow(html) && around != TextAround::Rows) return "<table>" + html + "</table>";
  if (IsPoint(html) && around != TextAround::Points) return "<ul>" + html + "</ul>";
  return html;
}

std::string WithoutFrame(std::string html) {
  const std::vector<THtmlToken> tokens = HtmlTokens(html);
  const auto isFrame = [&](const THtmlToken &token) {
    const std::string_view source = std::string_view(html).substr(token.From, token.To - token.From);
    return token.Kind == HtmlTokenKind::Text ? IsBlankText(source) : IsOneOf(token.Name, {"table", "tbody", "ul"});
  };
  const auto begin = std::ranges::find_if_not(tokens, isFrame);
  if (begin == tokens.end() || !IsOneOf(begin->Name, {"tr", "li"})) return html;
  const auto end = std::find_if_not(tokens.rbegin(), tokens.rend(), isFrame);
  return end->Name == begin->Name ? html.substr(begin->From, end->To - begin->From) : html;
}

std::vector<TPlaceOfText> LinesOfTexts(std::string_view text, const std::function<bool(std::string_view)> &isText,
                                       const std::function<bool(std::string_view)> &needsRoom,
                                       const std::function<bool(std::string_view)> &isParagraph) {
  constexpr std::string_view point = "- ";
  std::vector<TPlaceOfText> places;
  bool isBehindEmpty = true;
  for (size_t at = 0; at < text.size();) {
    const auto behindLine = [&](size_t from) { return std::min(text.find('\n', from), text.size() - 1) + 1; };
    const auto isBlank = [&](size_t from, size_t to) { return TrimView(text.substr(from, to - from)).empty(); };
    const size_t end = behindLine(at);
    size_t begin = std::min(text.find_first_not_of(' ', at), end); // of the words
    if (text.substr(begin, point.size()) == point) begin += point.size();
    const std::string newLine = "\r\n" + std::string(begin - at, ' ');
    size_t next = end;
    bool isAlone = false;
    const std::string_view toEnd = text.substr(0, end);
    for (size_t from = toEnd.find('{', at); from != toEnd.npos && !isAlone; from = toEnd.find('{', from + 1)) {
      const size_t to = toEnd.find_first_of("{}", from + 1);
      if (to == toEnd.npos || text[to] != '}') continue;
      const std::string_view field = text.substr(from + 1, to - from - 1);
      if (!isText(field)) continue;
      const bool isFirst = isBlank(begin, from), isLast = isBlank(to + 1, end);
      isAlone = isFirst && isLast;
      if (isAlone) {
        const size_t behind = end < text.size() ? behindLine(end) : end;
        const bool isBeforeEmpty = isBlank(end, behind);
        if (isBehindEmpty && isBeforeEmpty) next = behind;
        places.push_back({at, next, from, to + 1, false});
        if (isBehindEmpty && !isBeforeEmpty && isParagraph(field)) places.back().LineBehind = "\r\n";
      } else if (needsRoom(field))
        places.push_back({from, to + 1, from, to + 1, true, isFirst ? "" : newLine, isLast ? "" : newLine});
    }
    if (!isAlone) isBehindEmpty = isBlank(at, end);
    at = next;
  }
  return places;
}

std::string Indented(std::string text, std::string_view before) {
  const size_t indent = before.size() - (before.rfind('\n') + 1);
  if (indent == 0) return text;
  const std::string line = "\r\n" + std::string(indent, ' ');
  return Replace(Replace(text, "\r\n", line), line + "\r\n", "\r\n\r\n");
}

/// Where such an element begins, browsers end the paragraph around it.
static bool HasRoomOfItsOwn(const THtmlToken &token) {
  return IsOneOf(token.Name, {"table", "tr", "td", "ul", "ol", "li", "dl", "h1", "h2", "h3", "h4", "h5", "h6", "hr",
                              "blockquote", "pre", "center"});
}

bool HasMoreThanLines(std::string_view html) { return std::ranges::any_of(HtmlTokens(html), HasRoomOfItsOwn); }

bool IsParagraph(std::string_view html) {
  const std::vector<THtmlToken> tokens = HtmlTokens(html);
  const auto isTag = [](const THtmlToken &token) { return token.Kind == HtmlTokenKind::OpeningTag; };
  const auto first = std::ranges::find_if(tokens, isTag);
  return first != tokens.end() && IsBlankText(html.substr(0, first->From)) &&
         (first->Name == "p" || (HasRoomOfItsOwn(*first) && !IsOneOf(first->Name, {"tr", "li"})));
}

/// The tag of a box that looks like the paragraph.
static std::string AsBox(std::string_view paragraph) {
  constexpr std::string_view margins = "margin-top:1em;margin-bottom:1em";
  std::string box = "<div" + std::string(paragraph.substr(2));
  for (const THtmlAttribute &a : HtmlAttributes(paragraph))
    if (a.Name == "style") return box.insert(a.ValueFrom + 2, std::string(margins) + ";");
  return box.insert(4, " style=\"" + std::string(margins) + "\"");
}

std::string WithRoomForTexts(std::string html, const std::function<bool(std::string_view)> &needsRoom) {
  std::string page;
  size_t done = 0;
  std::optional<THtmlToken> paragraph; // the open one
  bool isNeeded = false;
  for (const THtmlToken &token : HtmlTokens(html)) {
    const std::string_view source = std::string_view(html).substr(token.From, token.To - token.From);
    if (token.Kind == HtmlTokenKind::Text && paragraph)
      for (size_t begin = source.find('{'); begin != source.npos && !isNeeded; begin = source.find('{', begin + 1)) {
        const size_t end = source.find_first_of("{}", begin + 1);
        isNeeded = end != source.npos && source[end] == '}' && needsRoom(source.substr(begin + 1, end - begin - 1));
      }
    if (token.Name == "p" && token.Kind == HtmlTokenKind::ClosingTag && paragraph && isNeeded) {
      page.append(html, done, paragraph->From - done);
      page += AsBox(std::string_view(html).substr(paragraph->From, paragraph->To - paragraph->From));
      page.append(html, paragraph->To, token.From - paragraph->To);
      page += "</div>";
      done = token.To;
    }
    if (token.Name != "p" && token.Name != "div" && !HasRoomOfItsOwn(token)) continue;
    paragraph.reset();
    isNeeded = false;
    if (token.Name == "p" && token.Kind == HtmlTokenKind::OpeningTag) paragraph = token;
  }
  return done == 0 ? html : page.append(html, done);
}

std::string AsLines(std::string_view html) {
  const std::vector<THtmlToken> tokens = HtmlTokens(html);
  const auto isParagraph = [](const THtmlToken &token) { return IsOneOf(token.Name, {"p", "div"}); };
  if (std::ranges::none_of(tokens, isParagraph) || std::ranges::any_of(tokens, HasRoomOfItsOwn))
    return std::string(html);
  std::string lines, ending;
  bool hasBegun = false;
  for (const THtmlToken &token : tokens) {
    const std::string_view source = html.substr(token.From, token.To - token.From);
    if (token.Kind == HtmlTokenKind::Text && IsBlankText(source) && (!hasBegun || !ending.empty())) continue;
    if (isParagraph(token)) {
      const bool opens = token.Kind == HtmlTokenKind::OpeningTag;
      if (hasBegun && ending.size() < 2 * std::string_view("<br>").size())
        ending = token.Name == "p" ? "<br><br>" : "<br>";
      if (opens) (lines += std::exchange(ending, "")) += "<span";
      lines += opens ? source.substr(1 + token.Name.size()) : "</span>";
      continue;
    }
    hasBegun |= token.Kind == HtmlTokenKind::Text || token.Name == "img";
    (lines += std::exchange(ending, "")) += source;
  }
  return lines;
}
