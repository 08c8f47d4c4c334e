#include "message/TextOfHtml.h"
#include "base/Utf8.h"
#include "engine/blocks/Md5.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlTokens.h"
#include "message/UnseenByStyles.h"
#include "shared/Charsets.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <initializer_list>
#include <iterator>
#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace {

bool HasNoEnd(std::string_view name) {
  return IsOneOf(name, {"area", "base", "basefont", "bgsound", "br", "col", "embed", "frame", "hr", "img", "input",
                        "link", "meta", "param", "source", "track", "wbr"});
}

bool IsHidden(std::string_view name) {
  return IsOneOf(name, {"head", "title", "style", "script", "template", "xml"}) ||
         name.find(':') != std::string_view::npos; // "o:p" of word processors
}

bool IsHeading(std::string_view name) { return name.size() == 2 && name[0] == 'h' && name[1] >= '1' && name[1] <= '6'; }

bool IsCell(std::string_view name) { return name == "td" || name == "th"; }

bool IsList(std::string_view name) { return name == "ul" || name == "ol"; }

std::string_view ValueOf(std::string_view attribute, std::string_view tag) {
  for (const THtmlAttribute &a : HtmlAttributes(tag))
    if (a.Name == attribute) return tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom);
  return "";
}

/// A stranger's page may name any.
int64_t NumberOf(std::string_view attribute, std::string_view tag, int64_t otherwise) {
  return static_cast<int32_t>(converttoint(ValueOf(attribute, tag), otherwise));
}

/// Line ends behind an element, -1 for a blank.
int Ending(std::string_view name) {
  if (IsOneOf(name, {"br", "tr", "li", "dt", "dd", "caption"})) return 1;
  if (IsHeading(name) || IsOneOf(name, {"p", "div", "header", "footer", "main", "nav", "section", "article", "aside",
                                        "address", "blockquote", "pre", "figure", "figcaption", "center"}))
    return 2;
  return IsCell(name) ? -1 : 0;
}

/// Elements that end where this one begins, and those beyond which that isn't looked for.
bool Ends(std::string_view opened, std::string_view begins) {
  if (opened == "p" && begins != "br")
    return Ending(begins) > 0 || begins == "table" || IsList(begins) || begins == "hr";
  if (opened == "li") return begins == "li";
  if (opened == "dt" || opened == "dd") return begins == "dt" || begins == "dd";
  if (IsCell(opened)) return IsCell(begins) || begins == "tr";
  return opened == "tr" && begins == "tr";
}
/// Elements that others end, as bits: a stranger's page may have a million tags within hundreds of open ones.
constexpr std::array<std::string_view, 6> Endable = {"p", "li", "dt", "dd", "td", "tr"};
unsigned EndableBit(std::string_view name) {
  const auto found = std::ranges::find(Endable, name == "th" ? "td" : name);
  return found == Endable.end() ? 0 : 1u << (found - Endable.begin());
}
unsigned EndedBy(std::string_view begins) {
  unsigned ended = 0;
  for (const std::string_view name : Endable)
    if (Ends(name, begins)) ended |= EndableBit(name);
  return ended;
}
bool IsBarrier(std::string_view name) { return name == "table" || IsList(name) || name == "body"; }

/// Characters without a width.
bool IsNothing(char32_t c) {
  return c == 0xAD || c == 0x34F || c == 0x61C || c == 0x180E || (c >= 0x200B && c <= 0x200F) || c == 0x2060 ||
         c == 0xFEFF;
}

bool IsBlank(char32_t c) { return c == ' ' || c == 0xA0 || c == 0x2007 || c == '\n' || c == '\r' || c == '\t'; }

bool IsInk(char c) { return static_cast<uint8_t>(c) > ' '; }

/// Designers keep the first lines of a message out of the preview with blanks and characters that nobody sees, a hundred
/// of them in a row. Between letters these mean something.
std::string WithoutFiller(std::string text) {
  if (IsAscii(text)) return text;
  std::string out, run;
  bool isFiller = false;
  const auto endRun = [&] {
    out += isFiller ? " " : run;
    run.clear();
    isFiller = false;
  };
  char32_t last = ' ';
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    const char *from = at;
    const char32_t c = NextCharacter(at, end);
    const char *behind = at;
    const char32_t next = at < end ? NextCharacter(behind, end) : ' ';
    const bool isBlank = IsBlank(c), isNothing = IsNothing(c) && (last == ' ' || IsBlank(next) || IsNothing(next));
    if (!isBlank && !isNothing) endRun();
    (isBlank || isNothing ? run : out).append(from, at);
    isFiller |= isNothing;
    last = isBlank || isNothing ? ' ' : c;
  }
  endRun();
  return out;
}

std::string DigitsOf(std::string_view text) {
  std::string digits;
  std::ranges::copy_if(text, std::back_inserter(digits), [](char c) { return c >= '0' && c <= '9'; });
  return digits;
}

bool HasRule(std::string_view tag, std::initializer_list<const char *> rules) {
  const std::string style = Replace(LowerText(ValueOf("style", tag)), " ", "");
  return std::ranges::any_of(rules, [&](const char *rule) { return style.find(rule) != style.npos; });
}

/// Former prices: a text can't strike them out.
bool IsStruckOut(std::string_view name, std::string_view tag) {
  return IsOneOf(name, {"s", "strike", "del"}) ||
         HasRule(tag, {"text-decoration:line-through", "text-decoration-line:line-through"});
}

bool IsRaised(std::string_view name, std::string_view tag) {
  return name == "sup" || (IsOneOf(name, {"span", "font", "small", "big", "b", "strong", "i", "em"}) &&
                           HasRule(tag, {"vertical-align:super", "vertical-align:top", "vertical-align:text-top"}));
}

/// "9" with a raised "99" behind it is no 999. What follows a separator can't be misread, and names of fields stay.
std::string WithRaisedDigits(std::string_view text) {
  static constexpr const char *digits[] = {"⁰", "¹", "²", "³", "⁴", "⁵", "⁶", "⁷", "⁸", "⁹"};
  const auto isDigit = [&](size_t i) { return i < text.size() && text[i] >= '0' && text[i] <= '9'; };
  if (text.starts_with(',') || text.starts_with('.')) return std::string(text);
  std::string raised;
  bool isField = false;
  for (size_t i = 0; i < text.size(); ++i) {
    isField = text[i] == '{' || (isField && text[i] != '}');
    if (isDigit(i) && !isField) raised += digits[text[i] - '0'];
    else if (text[i] == '-' && isDigit(i + 1) && !isField) raised += "⁻";
    else raised += text[i];
  }
  return raised;
}

/// How the points of a list are counted, as its attribute "type" says it: 1, a, A, i or I.
char CountOf(std::string_view tag) {
  const std::string_view type = ValueOf("type", tag);
  if (type.size() == 1) return type[0];
  constexpr std::pair<const char *, char> styles[] = {{"lower-alpha", 'a'}, {"lower-latin", 'a'}, {"upper-alpha", 'A'},
                                                      {"upper-latin", 'A'}, {"lower-roman", 'i'}, {"upper-roman", 'I'}};
  for (const auto &[name, count] : styles)
    if (HasRule(tag, {name})) return count;
  return '1';
}

constexpr std::initializer_list<const char *> NoMark = {"list-style:none", "list-style-type:none"};

std::string Counted(int64_t number, char count) {
  constexpr int64_t mostRoman = 3999;
  std::string small;
  if (number > 0 && (count == 'a' || count == 'A')) {
    for (int64_t rest = number; rest > 0; rest = (rest - 1) / 26) small.insert(0, 1, char('a' + (rest - 1) % 26));
  } else if (number > 0 && number <= mostRoman && (count == 'i' || count == 'I')) {
    constexpr std::pair<int, const char *> signs[] = {{1000, "m"}, {900, "cm"}, {500, "d"}, {400, "cd"}, {100, "c"},
                                                      {90, "xc"},  {50, "l"},   {40, "xl"}, {10, "x"},   {9, "ix"},
                                                      {5, "v"},    {4, "iv"},   {1, "i"}};
    int64_t rest = number;
    for (const auto &[value, sign] : signs)
      for (; rest >= value; rest -= value) small += sign;
  } else {
    return std::to_string(number);
  }
  return count == 'A' || count == 'I' ? UpperText(small) : small;
}

/// Numbered lists with fields between their points: as some people read more points there, no number is everybody's.
std::vector<size_t> ListsOfManyLengths(const std::vector<THtmlToken> &tokens, std::string_view html) {
  constexpr size_t deepest = 300; // no page nests deeper on purpose
  std::vector<size_t> lists;
  std::vector<const THtmlToken *> open; // lists and their points
  for (const THtmlToken &token : tokens) {
    const bool isInList = !open.empty() && IsList(open.back()->Name);
    if (token.Kind == HtmlTokenKind::Text && isInList &&
        html.substr(token.From, token.To - token.From).find('{') != html.npos)
      lists.push_back(open.back()->From);
    if (!IsList(token.Name) && token.Name != "li") continue;
    if (token.Kind == HtmlTokenKind::OpeningTag) {
      if (token.Name == "li" && !open.empty() && !isInList) open.pop_back();
      if (open.size() < deepest) open.push_back(&token);
    } else if (const auto begin = std::ranges::find(open.rbegin(), open.rend(), token.Name, &THtmlToken::Name);
               begin != open.rend())
      open.erase(begin.base() - 1, open.end());
  }
  std::ranges::sort(lists);
  return lists;
}

/// What stands in a text for the columns without words before a cell, by where that begins.
using TColumnMarks = std::map<size_t, std::string>;

/// A table of data, such as a timetable: who reads a row finds the column by counting.
class TColumns {
public:
  /// `isPart`: rows alone, such as those for some people. Nobody knows what the others have in a column.
  explicit TColumns(bool isPart) : isPart_(isPart) {}
  void BeginRow() { rows_.emplace_back(), isInCell_ = false; }
  void EndCell() { isInCell_ = false; }
  void BeginCell(const THtmlToken &cell, std::string_view tag) {
    if (rows_.empty()) BeginRow();
    const auto span = [&](const char *name) { return size_t(std::clamp<int64_t>(NumberOf(name, tag, 1), 1, most_)); };
    isInCell_ = !HasRule(tag, {"display:none"});
    if (!isInCell_) return;
    constexpr int64_t gap = 40; // pixels
    const bool isNarrow = NumberOf("width", tag, gap + 1) <= gap && !ValueOf("width", tag).ends_with('%');
    const bool isGap = isNarrow || HasRule(tag, {"font-size:0", "font-size:1px"});
    rows_.back().push_back({cell.From, span("colspan"), span("rowspan"), isPart_ && !isGap});
  }
  void AddText(std::string_view html) {
    if (!isInCell_) return;
    rows_.back().back().Letters += TrimView(Replace(DecodeEntities(html), "\xC2\xA0", " ")).size();
  }
  void AddPicture() {
    if (isInCell_) rows_.back().back().HasPicture = true;
  }

  void Mark(TColumnMarks &marks) const {
    size_t width = 0, widest = 0; // a heading may span more columns than there are
    EachRow([&](const TRow &row) {
      widest = std::max(widest, row.size());
      for (size_t column = width; column < row.size(); ++column)
        if (row[column].Part != TPart::Beside) width = column + 1;
    });
    std::vector<bool> hasWords(widest); // others are gaps of the layout
    EachRow([&](const TRow &row) {
      for (size_t column = 0; column < row.size() && row.size() >= width; ++column)
        if (row[column].Part == TPart::Whole && row[column].Cell->Letters) hasWords[column] = true;
    });
    EachRow([&](const TRow &row) {
      std::string before;
      for (size_t column = 0; column < row.size(); ++column) {
        const auto &[cell, part] = row[column];
        if ((part == TPart::Whole || part == TPart::First) && !cell->IsEmpty()) {
          if (!before.empty()) marks[cell->From] = std::exchange(before, "");
        } else if ((hasWords[column] || cell->IsColumn) && !cell->HasPicture) {
          before += cell->IsEmpty() ? '-' : part == TPart::Below ? '"' : '.';
        }
      }
    });
  }

private:
  struct TCell {
    size_t From, Columns, Rows;
    bool IsColumn; // whatever the other rows say
    size_t Letters = 0;
    bool HasPicture = false;
    bool IsEmpty() const { return !Letters && !HasPicture; }
  };
  enum class TPart { Whole, First, Beside, Below }; // of a cell that spans several columns or rows
  struct TPlace {
    const TCell *Cell;
    TPart Part;
  };
  using TRow = std::vector<TPlace>;

  /// Only those of few words: the columns of others are texts.
  template <class TEach> void EachRow(const TEach &each) const {
    constexpr size_t fewWords = 80;
    std::vector<std::pair<const TCell *, size_t>> above; // with the rows that are left
    TRow places;
    for (const std::vector<TCell> &row : rows_) {
      places.clear();
      const auto passAbove = [&] {
        while (places.size() < above.size() && above[places.size()].second) {
          auto &[cell, left] = above[places.size()];
          --left;
          places.push_back({cell, TPart::Below});
        }
      };
      for (const TCell &cell : row) {
        passAbove();
        for (size_t i = 0; i < cell.Columns && places.size() < most_; ++i) {
          if (above.size() <= places.size()) above.resize(places.size() + 1);
          above[places.size()] = {&cell, cell.Rows - 1};
          places.push_back({&cell, i ? TPart::Beside : cell.Columns > 1 ? TPart::First : TPart::Whole});
        }
      }
      passAbove();
      for (size_t column = places.size(); column < above.size(); ++column)
        above[column].second -= above[column].second > 0;
      if (std::ranges::all_of(row, [](const TCell &cell) { return cell.Letters <= fewWords; })) each(places);
    }
  }

  static constexpr size_t most_ = 100; // columns
  const bool isPart_;
  bool isInCell_ = false;
  std::vector<std::vector<TCell>> rows_;
};

TColumnMarks MarksOfColumns(const std::vector<THtmlToken> &tokens, std::string_view html) {
  TColumnMarks marks;
  std::optional<TColumns> table; // the innermost; those around it lay out the page
  bool isPart = true;
  for (const THtmlToken &token : tokens) {
    const std::string_view text = html.substr(token.From, token.To - token.From);
    if (token.Name == "table") {
      if (token.Kind == HtmlTokenKind::ClosingTag && table) table->Mark(marks);
      table.reset();
      const bool isLayout = IsOneOf(LowerText(ValueOf("role", text)), {"presentation", "none"});
      if (token.Kind == HtmlTokenKind::OpeningTag && !isLayout) table.emplace(false);
      isPart = false;
    }
    if (isPart && !table && token.Name == "tr") table.emplace(true);
    if (!table) continue;
    if (token.Kind == HtmlTokenKind::ClosingTag && (IsCell(token.Name) || token.Name == "tr")) table->EndCell();
    if (token.Kind == HtmlTokenKind::Text) table->AddText(text);
    if (token.Kind != HtmlTokenKind::OpeningTag) continue;
    if (token.Name == "tr") table->BeginRow();
    if (token.Name == "img") table->AddPicture();
    if (IsCell(token.Name)) table->BeginCell(token, text);
  }
  if (table && isPart) table->Mark(marks);
  return marks;
}

/// Which version of the program made a text.
enum class MadeBy { Present, Parted, Counted, Newest, Last, Later, Recent, Former, First };

class TTextWriter {
public:
  TTextWriter(std::string_view html, bool correctSeparator, MadeBy version = MadeBy::Present)
      : html_(html), correct_(correctSeparator), isFirst_(version == MadeBy::First),
        isRecent_(version <= MadeBy::Recent), isLater_(version <= MadeBy::Later), isLast_(version <= MadeBy::Last),
        isTight_(version <= MadeBy::Newest), isCounted_(version <= MadeBy::Counted),
        isByLooks_(version <= MadeBy::Parted), isPlaced_(version == MadeBy::Present) {}

  std::string Write() {
    const std::vector<THtmlToken> tokens = HtmlTokens(html_);
    if (isCounted_) withoutNumbers_ = ListsOfManyLengths(tokens, html_);
    if (isPlaced_) marks_ = MarksOfColumns(tokens, html_);
    for (const THtmlToken &token : tokens) {
      const std::string_view text = html_.substr(token.From, token.To - token.From);
      if (token.Name == "img") hasWordsBehind_ = HasWordsBehind(std::span(tokens).subspan(size_t(&token - &tokens[0])));
      if (token.Kind == HtmlTokenKind::Text && IsBetweenRows()) AddFields(text);
      else if (token.Kind == HtmlTokenKind::Text) AddText(text);
      else if (token.Kind == HtmlTokenKind::OpeningTag) Open(token.Name, text);
      else if (token.Kind == HtmlTokenKind::ClosingTag) Close(token.Name);
      else if (token.Kind == HtmlTokenKind::RawText && isStyle_) styles_.Read(text);
    }
    while (!open_.empty()) CloseLast();
    return std::move(out_);
  }

private:
  struct TOpen {
    std::string name, address;
    size_t from; // where its text begins
    unsigned endable;
    bool isBarrier;
    std::string picture = {}; // what a link without a text shows
    bool isHidden = false, isRaised = false;
    size_t marks = 0;    // the length of those before a cell
    int cells = 0;       // of a row, so far
    size_t lastCell = 0; // where the text of the last one begins
    bool isLine = false, hasPicture = false;
  };

  /// Blanks count once, and not at all where a line begins.
  void AddText(std::string_view source) {
    if (hidden_) return;
    std::string text = WithoutFiller(DecodeEntities(source));
    if (out_.size() == endOfLineByLooks_) {
      if (std::ranges::none_of(text, IsInk)) return;
      NewLines(1);
    }
    if (out_.size() == endOfRows_ && std::ranges::any_of(text, IsInk)) NewLines(2);
    if (raised_) {
      if (text.starts_with('{') && !out_.empty() && (out_.back() == '}' || (out_.back() >= '0' && out_.back() <= '9')))
        out_ += ' ';
      text = WithRaisedDigits(text);
    }
    if (out_.size() == endOfPicture_ && !text.empty() && IsInk(text[0])) out_ += ' ';
    for (size_t i = 0; i < text.size(); ++i) {
      const char c = text[i];
      const bool isBlank = c == ' ' || c == '\t' || c == '\r' || c == '\n';
      if (text.compare(i, 2, "\xC2\xA0") == 0) {
        if (!out_.empty() || pre_) out_ += ' '; // designs begin with empty cells
        ++i;
      } else if (!isBlank) out_ += c;
      else if (pre_) c == '\n' ? NewLines(1, false) : void(c == '\r' || (out_ += c, true));
      else if (!out_.empty() && out_.back() != ' ' && out_.back() != '\n') out_ += ' ';
    }
  }

  /// Between the rows of a table or the points of a list, where fields stand for more of them.
  bool IsBetweenRows() const {
    return !open_.empty() && IsOneOf(open_.back().name, {"table", "thead", "tbody", "tfoot", "ul", "ol"});
  }
  void AddFields(std::string_view source) {
    while (std::ranges::any_of(source, IsInk)) {
      const size_t end = std::min(source.find('}'), source.size() - 1) + 1;
      if (isCounted_ && !hidden_ && !lists_.empty()) Indent();
      AddText(source.substr(0, end));
      source.remove_prefix(end);
      if (lists_.empty()) endOfLine_ = out_.size(); // it may end the table
      if (!hidden_) NewLines(1);
    }
  }

  /// Nested tables and blocks all end at once: more than one empty line says nothing.
  void NewLines(int count, bool joined = true) {
    DropMark();
    while (!pre_ && out_.ends_with(' ')) out_.pop_back();
    int have = 0;
    for (size_t end = out_.size(); have < 2 && end >= 2 && out_.compare(end - 2, 2, "\r\n") == 0; end -= 2) ++have;
    if (out_.empty() && joined) return;
    for (int i = 0; i < count && (!joined || have < 2); ++i, ++have) out_ += "\r\n";
  }

  bool HasManyLengths(std::string_view list) const {
    return std::ranges::binary_search(withoutNumbers_, static_cast<size_t>(list.data() - html_.data()));
  }
  void Indent() {
    constexpr size_t deepest = 10;
    out_.append(2 * std::min(lists_.size() - !lists_.empty(), deepest), ' ');
  }
  void BeginPoint(std::string_view tag) {
    DropMark(); // a list may begin with another
    if (!out_.empty() && !out_.ends_with('\n')) NewLines(1);
    if (isTight_) JoinPoints();
    mark_ = out_.size();
    Indent();
    int64_t *number = lists_.empty() || !lists_.back().Next ? nullptr : &*lists_.back().Next;
    if (number) *number = NumberOf("value", tag, *number);
    const std::string mark = number ? Counted((*number)++, lists_.back().Count) + ". " : "- ";
    if (!number || !isCounted_ || (lists_.back().IsMarked && !HasRule(tag, NoMark))) out_ += mark;
    endOfMark_ = out_.size();
  }
  /// Lists within a list and the points behind them follow without an empty line, and so does what ends with a "br".
  void JoinPoints() {
    const size_t end = EndOfWords();
    if (lists_.empty() || end <= lists_.front().From) return;
    if (lists_.size() > 1 || end == endOfInnerList_ || end == endOfBrokenLine_) out_.replace(end, out_.npos, "\r\n");
  }
  /// Before the line ends, of which few follow each other.
  size_t EndOfWords() const {
    constexpr size_t most = 8;
    size_t end = out_.size();
    while (end > 0 && out_.size() - end < most && !IsInk(out_[end - 1])) --end;
    return end;
  }
  /// Of a point that says nothing.
  void DropMark() {
    const size_t end = std::exchange(endOfMark_, std::string::npos);
    if (end <= out_.size() && out_.find_first_not_of(' ', end) == std::string::npos) out_.resize(mark_);
  }

  /// Where the row's text ends without empty lines; none when that from there on has several lines, or a table of its own.
  std::optional<size_t> EndOfLine(const TOpen &row, size_t from) const {
    size_t end = out_.size();
    while (end >= row.from + 2 && out_.compare(end - 2, 2, "\r\n") == 0) end -= 2;
    return out_.size() == endOfTable_ || out_.find('\n', std::min(from, end)) < end ? std::nullopt : std::optional(end);
  }

  /// Office programs put a paragraph into each cell. A cell of one line stays beside the next, and so does a row of one line.
  void BeginCell(const TOpen &row) {
    if (const auto end = row.cells ? EndOfLine(row, row.lastCell) : std::nullopt; end && *end < out_.size())
      out_.replace(*end, std::string::npos, *end > row.from ? BetweenCells() : "");
  }
  /// Who reads "9:00  -  Art" doesn't take it for the first column's.
  size_t MarkColumns(std::string_view tag) {
    const auto marks = marks_.find(static_cast<size_t>(tag.data() - html_.data()));
    if (marks == marks_.end()) return 0;
    const size_t from = out_.size();
    for (const char mark : marks->second) {
      AddText(mark == '.' ? "..." : std::string_view(&mark, 1));
      EndLineOfCell();
    }
    return out_.size() - from;
  }
  /// Columns that hold texts follow each other: only a value or a few words stay beside the next cell.
  void EndCell(const TOpen &row, const TOpen &cell) {
    const bool isBeside = row.cells && cell.from && cell.from <= out_.size() && out_[cell.from - 1] == ' ';
    if (isFirst_ || !isBeside || Reached()) return;
    constexpr size_t few = 40;
    const size_t end = out_.find("\r\n\r\n", cell.from);                           // of the first paragraph
    const bool isForSome = isByLooks_ && out_.compare(cell.from, 5, "{ref_") == 0; // perhaps of several paragraphs
    const bool isLong = isForSome || (end != std::string::npos && end > cell.from + few);
    const bool areTexts = isLong && (cell.from > row.lastCell + few || (isForSome && row.hasPicture));
    if (!areTexts && out_.find_first_not_of("\r\n ", end) == std::string::npos) return;
    size_t from = cell.from - cell.marks;
    while (from > row.from && out_[from - 1] == ' ') --from;
    out_.replace(from, cell.from - from, from > row.from && out_[from - 1] != '\n' ? "\r\n\r\n" : "");
  }
  void NoteCell(TOpen &row, const TOpen &cell) const {
    const bool isGap = out_.find_first_not_of("\r\n ", cell.from) == std::string::npos; // between columns
    if (row.cells++ && isGap && isByLooks_) return;
    row.lastCell = cell.from;
    row.hasPicture = cell.hasPicture && !isGap;
  }
  const char *BetweenCells() const { return isCounted_ ? "  " : " "; }
  void EndLineOfCell() {
    while (isCounted_ && !pre_ && out_.ends_with(' ')) out_.pop_back();
    if (!out_.empty() && out_.back() != ' ' && out_.back() != '\n') out_ += BetweenCells();
  }
  void EndRow(const TOpen &row) { endOfLine_ = row.cells > 1 ? EndOfLine(row, row.from).value_or(0) : 0; }
  void BeginRow() {
    if (endOfLine_ && endOfLine_ + 4 == out_.size()) out_.resize(endOfLine_ + 2);
  }

  /// No page nests deeper on purpose. In one with thousands of unclosed tags each would look at all before it.
  size_t Reached() const {
    constexpr size_t deepest = 300;
    return open_.size() - std::min(open_.size(), deepest);
  }

  /// The lines that mail programs show beside the subject, and what is only for small screens.
  bool IsUnseen(std::string_view name, std::string_view tag) const {
    if (isLast_ && IsStruckOut(name, tag)) return true;
    return isLater_ ? styles_.Hide(name, tag) : isRecent_ && TUnseenByStyles().Hide(name, tag);
  }

  void Open(const std::string &name, std::string_view tag) {
    isStyle_ = name == "style" && IsOneOf(LowerText(ValueOf("media", tag)), {"", "all"});
    size_t ended = open_.size(); // the outermost that ends here
    if (const unsigned ends = EndedBy(name))
      for (size_t i = open_.size(); i-- > Reached() && !open_[i].isBarrier;)
        if (open_[i].endable & ends) ended = i;
    while (open_.size() > ended) CloseLast();
    if (HasNoEnd(name)) {
      if (!hidden_ && name == "br") NewLines(1, isRecent_ && !pre_);
      if (name == "br") endOfBrokenLine_ = EndOfWords();
      if (!hidden_ && name == "hr" && isRecent_) AddRule();
      if (name == "img") Describe(tag);
      return;
    }
    // One that was typed below another.
    if (name == "div" && typed_.second && typed_ == std::pair(open_.size(), out_.size())) {
      out_.resize(out_.size() - 2);
      typed_ = {};
    }
    // People who type get a text, then a "div" for each further line. The first block of a table's cell stays beside the
    // cell before it.
    const bool isLine = isByLooks_ && Ending(name) == 0 && HasRule(tag, {"display:block"});
    const bool isBlock = Ending(name) == 2 || name == "table" || IsList(name) || isLine;
    if (isBlock && !hidden_ && out_.size() > (open_.empty() ? 0 : open_.back().from) && !out_.ends_with('\n'))
      NewLines(1);
    if (isBlock && isRecent_ && endOfList_ && out_.size() == endOfList_) NewLines(2);
    if (IsCell(name) && !hidden_ && !open_.empty()) BeginCell(open_.back());
    if (name == "tr") BeginRow();
    const bool isHidden = IsHidden(name) || IsUnseen(name, tag);
    const size_t marks = IsCell(name) && !hidden_ && !isHidden ? MarkColumns(tag) : 0;
    if (name == "li" && !hidden_ && !isFirst_ && !(isHidden && isCounted_)) BeginPoint(tag);
    if (IsList(name))
      lists_.push_back({name == "ol" && !HasManyLengths(tag) ? std::optional(NumberOf("start", tag, 1)) : std::nullopt,
                        isLast_ ? CountOf(tag) : '1', out_.size(), !HasRule(tag, NoMark)});
    hidden_ += isHidden;
    pre_ += name == "pre";
    open_.push_back({name, AddressOf(name, tag), out_.size(), EndableBit(name), IsBarrier(name)});
    open_.back().isHidden = isHidden;
    open_.back().marks = marks;
    open_.back().isLine = isLine;
    open_.back().isRaised = isLast_ && IsRaised(name, tag);
    raised_ += open_.back().isRaised;
    if (isLast_ && name == "q") AddText("\"");
  }

  void AddRule() {
    if (out_.empty()) return;
    NewLines(2);
    out_ += std::string(20, '-');
    NewLines(2);
  }

  /// In the same line.
  bool HasWordsBehind(std::span<const THtmlToken> picture) const {
    constexpr size_t most = 10; // tags
    for (const THtmlToken &token : picture.subspan(1, std::min(most, picture.size() - 1))) {
      const std::string_view text = html_.substr(token.From, token.To - token.From);
      if (token.Kind == HtmlTokenKind::Text && std::ranges::any_of(DecodeEntities(text), IsInk)) return true;
      if (Ending(token.Name) != 0 || token.Name == "table" || IsList(token.Name)) return false;
    }
    return false;
  }

  /// In a link that has words these say enough. Others would miss an offer that stands only in a picture.
  void Describe(std::string_view picture) {
    const std::string_view words = TrimView(ValueOf("alt", picture));
    const auto end = open_.rend() - static_cast<std::ptrdiff_t>(Reached());
    const auto cell = std::find_if(open_.rbegin(), end, [](const TOpen &open) { return IsCell(open.name); });
    if (cell != end) cell->hasPicture = true;
    const auto link = std::find_if(open_.rbegin(), end, [](const TOpen &open) { return open.name == "a"; });
    if (!isLater_) {
      if (link != end && link->picture.empty()) link->picture = ValueOf("alt", picture);
      return;
    }
    constexpr int64_t spacer = 2; // pixels
    if (hidden_ || words.empty() || IsUnseen("img", picture) || NumberOf("width", picture, spacer + 1) <= spacer ||
        NumberOf("height", picture, spacer + 1) <= spacer)
      return;
    if (link != end && IsShown(link->address)) {
      link->picture.append(link->picture.empty() ? "" : " ").append(words);
      return;
    }
    if (out_.size() == endOfLineByLooks_) NewLines(1);
    if (!out_.empty() && IsInk(out_.back())) out_ += ' ';
    const bool isAfterPicture = out_.size() == endOfPicture_ + 1;
    const bool isInLine = !out_.empty() && !out_.ends_with('\n') && !out_.ends_with("  ") && !isAfterPicture;
    const bool isInSentence = isCounted_ && (hasWordsBehind_ || isInLine || (isAfterPicture && out_.ends_with("] ")));
    AddText(isInSentence ? "[" + std::string(words) + "]" : std::string(words));
    endOfPicture_ = out_.size();
  }
  /// Programs, and pages beside this one: no reader of a text can follow them.
  bool IsShown(std::string_view address) const {
    if (address.empty() || address.starts_with('#')) return false;
    const bool isBeside = KindOfReference(address) == ReferenceKind::SitePath && !BeginsNoCase(address, "www.");
    return !isLast_ || (!isBeside && !BeginsNoCase(address, "javascript:"));
  }

  std::string AddressOf(const std::string &name, std::string_view tag) const {
    const std::string_view attribute = name == "a" ? "href" : name == "form" ? "action" : "";
    if (attribute.empty()) return "";
    std::string address = AddressInText(TrimView(ValueOf(attribute, tag)));
    for (const char *blank : {"about:blank", "ABOUT:BLANK"}) address = Replace(address, blank, "");
    return correct_ ? Replace(address, "&amp;", "&") : address;
  }

  void Close(const std::string &name) {
    const auto end = open_.rend() - static_cast<std::ptrdiff_t>(Reached());
    const auto found = std::find_if(open_.rbegin(), end, [&](const TOpen &open) { return open.name == name; });
    if (found == end) return;
    const size_t from = open_.size() - 1 - size_t(found - open_.rbegin());
    while (open_.size() > from) CloseLast();
  }

  /// A typed address that is a link, too: nobody needs it twice.
  bool SaysItself(const TOpen &link) const {
    const std::string_view words = std::string_view(out_).substr(std::min(link.from, out_.size()));
    if (isLast_ && BeginsNoCase(link.address, "tel:")) { // "030 12 34 56" for "+4930123456"
      constexpr size_t same = 6;
      const std::string typed = DigitsOf(words), called = DigitsOf(link.address);
      return typed.size() >= same && called.size() >= same &&
             typed.substr(typed.size() - same) == called.substr(called.size() - same);
    }
    return words.size() <= link.address.size() + 2 &&
           TrimRightChars(TrimView(words), "/") == TrimRightChars(link.address, "/");
  }

  void CloseLast() {
    const TOpen last = std::move(open_.back());
    open_.pop_back();
    if (!hidden_ && IsShown(last.address)) {
      // From the end, where the address of a link within this one stands: a thousand of them may enclose the same blanks.
      const auto own = out_.rend() - static_cast<std::ptrdiff_t>(std::min(last.from, out_.size()));
      if (std::none_of(out_.rbegin(), own, IsInk)) AddText(last.picture);
      if (!SaysItself(last)) {
        if (!out_.empty() && out_.back() != ' ' && out_.back() != '\n') out_ += ' ';
        out_ += "( \"" + last.address + "\" )";
      }
    }
    if (isLast_ && last.name == "q") AddText("\"");
    hidden_ -= last.isHidden;
    raised_ -= last.isRaised;
    pre_ -= last.name == "pre";
    const bool isUnseenPoint = isCounted_ && last.isHidden && last.name == "li";
    const int ending = hidden_ || isUnseenPoint ? 0 : Ending(last.name);
    const bool isLine = isRecent_ && last.name == "div" && out_.size() > last.from && !out_.ends_with('\n');
    if (ending > 0) NewLines(ending);
    if (isLine) typed_ = {open_.size(), out_.size()};
    else if (ending < 0) EndLineOfCell();
    if (last.name == "tr") EndRow(last);
    // Behind rows with several columns.
    if (isCounted_ && last.name == "table" && endOfLine_ && endOfLine_ + 2 == out_.size()) endOfRows_ = out_.size();
    if (last.name == "table" || (IsList(last.name) && !isFirst_)) endOfTable_ = out_.size();
    if (IsList(last.name)) {
      lists_.pop_back();
      if (lists_.empty()) endOfList_ = out_.size();
      else endOfInnerList_ = EndOfWords();
    }
    if (last.isLine && !hidden_ && out_.size() > last.from) endOfLineByLooks_ = out_.size();
    if (IsCell(last.name) && !open_.empty()) EndCell(open_.back(), last), NoteCell(open_.back(), last);
  }

  const std::string_view html_;
  const bool correct_, isFirst_, isRecent_, isLater_, isLast_, isTight_, isCounted_, isByLooks_, isPlaced_;
  bool isStyle_ = false, hasWordsBehind_ = false; // the picture
  TUnseenByStyles styles_;
  std::string out_;
  std::vector<TOpen> open_;
  int hidden_ = 0, pre_ = 0, raised_ = 0;
  std::pair<size_t, size_t> typed_; // the last line in a "div" of its own: the elements around it, and where it ends
  size_t endOfLine_ = 0;            // of the last row, if that is one line
  size_t endOfTable_ = std::string::npos;       // or of a list
  size_t endOfRows_ = std::string::npos;        // with columns
  size_t endOfLineByLooks_ = std::string::npos; // of an element that is no block by its name
  size_t mark_ = 0, endOfMark_ = std::string::npos;
  size_t endOfList_ = 0, endOfPicture_ = std::string::npos;
  size_t endOfInnerList_ = 0, endOfBrokenLine_ = 0; // without line ends
  struct TList {
    std::optional<int64_t> Next; // the number of the next point
    char Count;
    size_t From; // where its text begins
    bool IsMarked;
  };
  std::vector<TList> lists_;           // around
  std::vector<size_t> withoutNumbers_; // where these lists begin
  TColumnMarks marks_;
};

} // namespace

std::string AddressInText(std::string_view address) {
  std::string written;
  bool isField = false;
  for (const char c : address) {
    isField = c == '{' || (isField && c != '}');
    if (c == ' ' && !isField) written += "%20";
    else written += c;
  }
  return written;
}

std::string EditorHtml2Text(std::string_view html, bool correctSeparator) {
  return TTextWriter(html, correctSeparator).Write();
}

std::array<std::string, 9> TextsOfHtml(std::string_view html) {
  thread_local std::pair<std::string, std::array<std::string, 9>> last; // several checks ask before a send
  if (html.empty() || html != last.first)
    last = {std::string(html),
            {EditorHtml2Text(html, true), TTextWriter(html, true, MadeBy::First).Write(),
             TTextWriter(html, true, MadeBy::Former).Write(), TTextWriter(html, true, MadeBy::Recent).Write(),
             TTextWriter(html, true, MadeBy::Later).Write(), TTextWriter(html, true, MadeBy::Last).Write(),
             TTextWriter(html, true, MadeBy::Newest).Write(), TTextWriter(html, true, MadeBy::Counted).Write(),
             TTextWriter(html, true, MadeBy::Parted).Write()}};
  return last.second;
}

std::string DigestOfText(std::string_view html) { return StringToMD5(EditorHtml2Text(html, true)); }

std::string TextOfContent(std::string_view text) {
  const auto isHtml = [](const THtmlToken &token) { return token.Kind != HtmlTokenKind::Text; };
  if (std::ranges::none_of(HtmlTokens(text), isHtml) && DecodeEntities(text) == text) return std::string(text);
  std::string plain = EditorHtml2Text(text, true);
  while (plain.ends_with("\r\n")) plain.resize(plain.size() - 2);
  return (WithPlainEnds(text).starts_with(' ') ? " " : "") + plain;
}

std::string WithDigitsOf(int codePage, std::string_view text) {
  if (codePage == Utf8CodePage || IsAscii(text)) return std::string(text);
  constexpr std::u32string_view raised = U"⁰¹²³⁴⁵⁶⁷⁸⁹⁻";
  std::string out;
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    const char *const start = at, *behind = at; // the raised digits
    std::string digits;
    while (at < end) {
      const size_t digit = raised.find(NextCharacter(at, end));
      if (digit == raised.npos) break;
      digits += "0123456789-"[digit];
      behind = at;
    }
    bool lost = false;
    if (!digits.empty()) EncodeText({start, behind}, codePage, &lost);
    out += lost ? "^" + digits : std::string(start, behind);
    out.append(behind, at);
  }
  return out;
}

std::string PartOfPage(std::string_view html) {
  std::string part;
  bool isPage = false, isTitle = false;
  for (const THtmlToken &token : HtmlTokens(html)) {
    const bool isOfPage =
        token.Kind == HtmlTokenKind::Other || IsOneOf(token.Name, {"html", "head", "body", "meta", "base", "title"});
    if (token.Name == "title") isTitle = token.Kind == HtmlTokenKind::OpeningTag;
    isPage |= isOfPage;
    if (!isOfPage && !isTitle) part += html.substr(token.From, token.To - token.From);
  }
  return isPage ? Trim(part) : std::string(html);
}

namespace {

constexpr std::string_view NoBreakSpace = "&nbsp;";

bool IsWithinLine(std::string_view html) {
  return std::ranges::none_of(HtmlTokens(html), [](const THtmlToken &token) { return Ends("p", token.Name); });
}

void ReplaceEnds(std::string &text, std::string_view from, std::string_view to) {
  if (text.starts_with(from)) text.replace(0, from.size(), to);
  if (text.ends_with(from)) text.replace(text.size() - from.size(), from.size(), to);
}

} // namespace

std::string WithShownEnds(std::string_view html) {
  std::string shown(html);
  if (IsWithinLine(html)) ReplaceEnds(shown, " ", NoBreakSpace);
  return shown;
}

std::string WithPlainEnds(std::string_view html) {
  std::string plain(html);
  if (IsWithinLine(html))
    for (const std::string_view space : {NoBreakSpace, std::string_view("\xC2\xA0")}) ReplaceEnds(plain, space, " ");
  return plain;
}
