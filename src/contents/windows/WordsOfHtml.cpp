/*
 * Lets the words of an HTML fragment be edited as plain text while its tags stay. The constructor
 * makes one part of each token, with its source and the words it shows; all Words joined are
 * Text(), and positions given to Change count in that text. Change finds the parts an edit
 * touches, and Html writes untouched parts from their source and changed text from their words.
 * Instead puts other words into a copy: Places or MainWords choose where, JoinRows clears merged
 * tables, and Html drops the elements left empty.
 */
#include "contents/windows/WordsOfHtml.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlTokens.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include <QByteArrayView>
#include <QRegularExpression>
#include <QStringList>
#include <algorithm>
#include <array>
#include <span>
#include <utility>

namespace {

bool EndsLine(const THtmlToken &token) {
  constexpr std::array blocks = {"p", "div", "li", "td", "th", "tr", "blockquote", "h1", "h2", "h3", "h4", "h5", "h6"};
  return token.Kind == HtmlTokenKind::ClosingTag ? std::ranges::find(blocks, token.Name) != blocks.end()
                                                 : token.Kind == HtmlTokenKind::OpeningTag && token.Name == "br";
}

// The character after the name must end it, so that a start of "a" doesn't match an abbr tag.
bool IsLinkTag(std::string_view source, std::string_view start) {
  return BeginsNoCase(source, start) && source.substr(start.size()).find_first_of(" \t\r\n>") == 0;
}

/// Without its words it would be an empty line, point or frame, or a link that nobody can click. Cells keep the others in place.
bool GoesWithWords(std::string_view name) {
  return IsOneOf(name, {"a",  "p",  "div", "blockquote", "li", "ul", "ol", "dl",    "dt",    "dd",   "table",
                        "tr", "h1", "h2",  "h3",         "h4", "h5", "h6", "tbody", "thead", "tfoot"});
}

// Gives 1 when the attribute is missing, isn't a number or is below 1.
int SpanOf(std::string_view tag, std::string_view name) {
  for (const THtmlAttribute &a : HtmlAttributes(tag))
    if (a.Name == name) return std::max(1, QByteArrayView(tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom)).toInt());
  return 1;
}

bool IsCell(std::string_view name) { return IsOneOf(name, {"td", "th"}); }

/// The tag of a cell that stands alone in its row.
std::string AcrossAll(std::string tag, int columns) {
  const std::vector<THtmlAttribute> attributes = HtmlAttributes(tag);
  // Goes from the last attribute to the first, so that the positions of those still to come stay
  // right. The extra character is the blank before the attribute.
  for (auto a = attributes.rbegin(); a != attributes.rend(); ++a)
    if (IsOneOf(a->Name, {"rowspan", "colspan", "width"})) tag.erase(a->From - 1, a->To - a->From + 1);
  return columns > 1 ? tag.insert(tag.find_first_of(" \t\r\n>"), " colspan=\"" + std::to_string(columns) + "\"") : tag;
}

} // namespace

TWordsOfHtml::TWordsOfHtml(const std::string &html) {
  const QRegularExpression blanks("[ \\t\\r\\n]+"); // others are meant
  bool isLineStart = true;
  for (const THtmlToken &token : HtmlTokens(html)) {
    TPart part{html.substr(token.From, token.To - token.From)};
    if (token.Kind == HtmlTokenKind::Text) {
      part.Words = QString::fromStdString(DecodeEntities(part.Source)).replace(blanks, " ");
      // A blank at the start of a line isn't shown by a browser. If nothing else was in the text,
      // the part doesn't count as text and keeps only its source.
      if (isLineStart && part.Words.startsWith(' ')) part.Words.remove(0, 1);
      part.IsText = !part.Words.isEmpty();
      // A line end counts only after text, so the closing tags of a cell and its row give one line
      // break, not two.
      if (part.IsText) isLineStart = false;
    } else if (EndsLine(token) && !isLineStart) {
      part.Words = "\n";
      isLineStart = true;
    }
    if (token.Kind == HtmlTokenKind::OpeningTag) part.Opens = token.Name;
    if (token.Kind == HtmlTokenKind::ClosingTag) part.Closes = token.Name;
    hasPicture_ |= token.Name == "img";
    parts_.push_back(std::move(part));
  }
  // Line ends after the last text are dropped: two paragraphs A and B read as A, a break, B, with
  // no empty line behind.
  for (auto part = parts_.rbegin(); part != parts_.rend() && !part->IsText; ++part) part->Words.clear();
}

QString TWordsOfHtml::Text() const {
  QString text;
  for (const TPart &part : parts_) text += part.Words;
  return text;
}

void TWordsOfHtml::Change(qsizetype at, qsizetype removed, const QString &added) {
  qsizetype start = 0;
  TPart *replaced = nullptr;
  for (TPart &part : parts_) {
    // Cuts the removed range to this part, in positions from before the edit. With Hello, a break
    // and World, removing 4 at 3 takes "lo", the break and "W".
    const qsizetype length = part.Words.size(), from = std::clamp<qsizetype>(at - start, 0, length),
                    to = std::clamp<qsizetype>(at + removed - start, 0, length);
    start += length;
    if (from == to) continue;
    part.Words.remove(from, to - from);
    part.IsChanged = true;
    // The break is gone from the text, so its tag must go as well.
    if (IsLinkTag(part.Source, "<br")) part.Source.clear();
    // Words typed over a selection that spans several parts take the look of the first text in it.
    if (part.IsText && !replaced) replaced = &part;
  }
  // Kept as an index, since Insert may move the parts and make the pointer invalid.
  if (replaced) latest_ = {static_cast<size_t>(replaced - parts_.data()), at};
  if (added.isEmpty()) return;
  const bool goesOn = latest_ && latest_->At == at; // what is typed in the place of words stands where they stood
  if (!goesOn) latest_ = {Insert(at), at};
  TPart &part = parts_[latest_->Part];
  // Counted anew, because the removal and a new part have changed what stands before.
  for (start = 0; const TPart &before : std::span(parts_).first(latest_->Part)) start += before.Words.size();
  part.Words.insert(std::clamp<qsizetype>(at - start, 0, part.Words.size()), added);
  part.IsChanged = true;
  // The next letter typed right behind goes into the same part, without asking Insert again.
  latest_->At = at + added.size();
}

/// A link that is a line of its own, such as a button, has all the words of the line.
bool TWordsOfHtml::IsWholeLine(size_t index) const {
  const auto hasWords = [](const TPart &part) { return part.IsText && !part.Words.trimmed().isEmpty(); };
  const auto ends = [](const TPart &part) { return !part.IsText && part.Words == "\n"; };
  // Looks to both sides as far as the nearest line end. Blanks between don't count as words.
  for (size_t i = index; i-- > 0 && !ends(parts_[i]);)
    if (hasWords(parts_[i])) return false;
  for (size_t i = index + 1; i < parts_.size() && !ends(parts_[i]); ++i)
    if (hasWords(parts_[i])) return false;
  return true;
}

/// The part that gets new words: they go on as the letter before them, but a link ends where it ended.
size_t TWordsOfHtml::Insert(qsizetype at) {
  const auto make = [this](size_t index) {
    // The new part has no source. Being marked as changed text, it is written from its words.
    parts_.insert(parts_.begin() + static_cast<std::ptrdiff_t>(index), {"", "", true, true});
    return index;
  };
  qsizetype start = 0;
  for (size_t i = 0; i < parts_.size(); start += parts_[i++].Words.size()) {
    const TPart &part = parts_[i];
    const qsizetype end = start + part.Words.size();
    if (!part.IsText && !part.Words.isEmpty() && at == start) return make(i); // in an empty line
    if (!part.IsText || at > end) continue;
    // Typed before the first word of a link inside a line: the new part goes before the opening
    // tag.
    if (at == start && i > 0 && IsLinkTag(parts_[i - 1].Source, "<a") && !IsWholeLine(i)) return make(i - 1);
    // Typed behind the last word of such a link: the new part goes after the closing tag, two
    // further on.
    if (at == end && i + 1 < parts_.size() && IsLinkTag(parts_[i + 1].Source, "</a") && !IsWholeLine(i))
      return make(i + 2);
    return i;
  }
  // No text or line end could take the words, as in a fragment without any text.
  return make(parts_.size());
}

/// Where most of it stands in plain letters, and in a link only when all of it does: a title or a name in bold comes first in many.
size_t TWordsOfHtml::MainWords(size_t from, size_t to) const {
  constexpr qsizetype plainCounts = 3;
  std::pair<bool, qsizetype> most;
  size_t main = to;
  int links = 0, looks = 0;
  // Starts at 0 and not at from, because a link or bold opened earlier may still be open there.
  for (size_t i = 0; i < to; ++i) {
    const TPart &part = parts_[i];
    const int opens = !part.Opens.empty() - !part.Closes.empty();
    const std::string &name = part.Opens.empty() ? part.Closes : part.Opens;
    if (name == "a") links += opens;
    if (IsOneOf(name, {"b", "strong", "i", "em", "u", "h1", "h2", "h3", "h4", "h5", "h6"})) looks += opens;
    const auto letters =
        part.IsText ? std::ranges::count_if(part.Words, [](QChar c) { return c.isLetterOrNumber(); }) : 0;
    // The pair compares the link first: any letters outside a link beat all inside one. Then plain
    // letters count three times, so 10 plain ones (30) beat 25 bold ones. On a tie the earlier
    // part stays, and without letters the result is to.
    const std::pair size(links <= 0 && letters > 0, looks > 0 ? letters : letters * plainCounts);
    if (i >= from && size > most) main = i, most = size;
  }
  return main;
}

/// The main words of each line, or of each cell and point.
std::vector<size_t> TWordsOfHtml::Places(bool ofLines) const {
  std::vector<size_t> places;
  // A range runs from one beginning to the next, and the end of the parts closes the last one.
  for (size_t from = 0, to = 1; to <= parts_.size(); ++to) {
    const bool begins = to == parts_.size() || (ofLines ? !parts_[to - 1].IsText && parts_[to - 1].Words == "\n"
                                                        : IsOneOf(parts_[to].Opens, {"td", "th", "li"}));
    if (!begins) continue;
    size_t place = MainWords(from, to);
    // Without letters in the range the first text part serves, such as a dash. A range without
    // text gives no place.
    for (size_t i = from; place == to && i < to; ++i)
      if (parts_[i].IsText) place = i;
    if (place < to) places.push_back(place);
    from = to;
  }
  return places;
}

/// Where a cell spans several rows, these can't go without moving others aside: the words have one row across all columns.
void TWordsOfHtml::JoinRows(size_t place) {
  size_t from = place, to = 0; // the table around them, or its rows
  // Walks back to the opening tag of the table around the words. Inner tables that were closed on
  // the way are counted and skipped.
  for (int depth = 0; from > 0; --from) {
    const TPart &part = parts_[from - 1];
    if (part.Closes == "table") ++depth;
    if (part.Opens == "table" && depth-- == 0) break;
  }
  struct TWhere {
    size_t Row = 0, Cell = 0; // counted from 1
  };
  std::vector<TWhere> where(parts_.size());
  TWhere at;
  size_t cells = 0, rows = 0, ownTag = 0;
  int depth = 0, columns = 0;
  bool isMerged = false;
  // Notes row and cell for every part up to the end of this table. Only depth 0 sets them, so an
  // inner table belongs to the cell it stands in.
  for (to = from; to < parts_.size() && depth >= 0; ++to) {
    const TPart &part = parts_[to];
    if (part.Closes == "table") --depth;
    if (depth == 0 && part.Opens == "tr") at = {++rows, 0};
    if (depth == 0 && IsCell(part.Opens)) {
      at.Cell = ++cells;
      if (to < place) ownTag = to;
      // The first row tells the width of the table: cells spanning 2 and 1 make 3 columns.
      if (at.Row == 1) columns += SpanOf(part.Source, "colspan");
      isMerged |= SpanOf(part.Source, "rowspan") > 1;
    }
    where[to] = at;
    if (depth == 0 && IsCell(part.Closes)) at.Cell = 0;
    if (depth == 0 && part.Closes == "tr") at = {};
    if (part.Opens == "table") ++depth;
  }
  const TWhere own = where[place];
  // Without a cell that spans rows, or with words outside the cells, Html can drop what is empty
  // by itself.
  if (!isMerged || !own.Cell) return;
  // Clears the other rows and the other cells of this row, with their tags. The tags of the own
  // row and cell stay, and so does what stands outside the rows.
  for (size_t i = from; i < to; ++i)
    if (where[i].Row && (where[i].Row != own.Row || (where[i].Cell && where[i].Cell != own.Cell)))
      parts_[i] = {.Source = "", .Words = "", .IsText = true, .IsChanged = true};
  parts_[ownTag].Source = AcrossAll(parts_[ownTag].Source, columns);
}

std::string TWordsOfHtml::Instead(const QString &words) const {
  const auto hasWords = [](const TPart &part) { return part.IsText && !part.Words.trimmed().isEmpty(); };
  const auto isPicture = [](const TPart &part) { return part.Opens == "img"; };
  QStringList lines = words.split('\n');
  while (lines.size() > 1 && lines.back().isEmpty()) lines.pop_back();
  // With as many lines as the original, each new line can take the place of an old one. Otherwise
  // the lines go to cells and list points.
  const bool isAlike = lines.size() == Text().count('\n') + 1;
  std::vector<size_t> places = lines.size() > 1 ? Places(isAlike) : std::vector<size_t>();
  if (places.size() < 2) {
    // One place for all words: the main ones, else the first text that isn't blank, else a
    // picture. With none of these the words stand alone, without tags.
    auto place = parts_.begin() + static_cast<std::ptrdiff_t>(MainWords(0, parts_.size()));
    if (place == parts_.end()) place = std::ranges::find_if(parts_, hasWords);
    if (place == parts_.end()) place = std::ranges::find_if(parts_, isPicture);
    if (place == parts_.end()) return HtmlToText(words.toStdString());
    places = {static_cast<size_t>(place - parts_.begin())};
  } else if (lines.size() > std::ssize(places)) lines.removeAll("");
  TWordsOfHtml other = *this;
  // Clears the old text, pictures, rules and breaks before the new words go in. Breaks that end a
  // line stay when the lines match, as they part the new ones too.
  for (TPart &part : other.parts_)
    if (part.IsText || isPicture(part) || part.Opens == "hr" ||
        (part.Opens == "br" && !(isAlike && part.Words == "\n")))
      part = {.Source = "", .Words = "", .IsText = true, .IsChanged = true};
  for (size_t i = 0; i < places.size() && !lines.empty(); ++i) { // the last one has all that are left
    const qsizetype count = i + 1 < places.size() ? 1 : lines.size();
    other.parts_[places[i]].Words = lines.first(count).join('\n');
    lines.remove(0, count);
  }
  if (places.size() == 1) other.JoinRows(places.front());
  return other.Html();
}

/// Elements of which all words have gone aren't among it.
std::string TWordsOfHtml::Html() const {
  struct TElement {
    std::string Name;
    size_t At;
    bool HasLost = false, Says = false;
  };
  std::string html;
  // The nameless entry at the bottom stands for the whole fragment and is never closed, so the
  // stack can't run empty.
  std::vector<TElement> open{{"", 0}};
  const bool isMerged = std::ranges::any_of(
      parts_, [](const TPart &part) { return IsCell(part.Opens) && SpanOf(part.Source, "rowspan") > 1; });
  const auto close = [&] {
    const TElement inner = std::move(open.back());
    open.pop_back();
    // What an element lost or says counts for the one around it too, so a list goes when all its
    // points have gone.
    open.back().HasLost |= inner.HasLost;
    open.back().Says |= inner.Says;
    return inner;
  };
  for (const TPart &part : parts_) {
    // These have no closing tag but show something, so they keep the element around them.
    if (IsOneOf(part.Opens, {"img", "hr", "input"})) open.back().Says = true;
    else if (!part.Opens.empty() && part.Opens != "br") open.push_back({part.Opens, html.size()});
    if (part.IsText) {
      open.back().Says |= !part.Words.trimmed().isEmpty();
      // Only text emptied by an edit counts as lost. A paragraph that was empty from the start
      // stays.
      open.back().HasLost |= part.IsChanged && part.Words.isEmpty();
    }
    html += part.IsText && part.IsChanged ? HtmlToText(part.Words.toStdString()) : part.Source;
    // A closing tag that fits no open element is written but closes nothing. Otherwise elements
    // left open inside are closed along with it.
    if (part.Closes.empty() || std::ranges::find(open, part.Closes, &TElement::Name) == open.end()) continue;
    while (open.back().Name != part.Closes) close();
    if (const TElement element = close(); element.HasLost && !element.Says && GoesWithWords(element.Name) &&
                                          !(isMerged && element.Name == "tr")) // the others would move aside
      html.resize(element.At);
  }
  // Rows are kept in a table with merged cells, so an emptied one would leave its frame behind;
  // nothing is returned instead.
  return isMerged && open.front().HasLost && !open.front().Says ? "" : html;
}
