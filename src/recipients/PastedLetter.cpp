#include "recipients/PastedLetter.h"
#include "data/DataContents.h"
#include "deliverability/bounces/Wishes.h"
#include "recipients/Mailboxes.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <vector>

namespace {

constexpr size_t LongestLetter = 1'000'000; // a list may have a million rows

/// "regards, Bob" directly below the people; the end of the text without it.
size_t BeginOfClosing(std::string_view text) {
  for (size_t at = 0, end = 0; at < text.size(); at = end + 1) {
    end = std::min(text.find('\n', at), text.size());
    if (const std::string line = Trim(text.substr(at, end - at)); !line.empty() && IsClosing(line)) return at;
  }
  return text.size();
}

std::string_view LastLine(std::string_view text) {
  text = TrimView(text);
  return text.substr(text.rfind('\n') + 1);
}

/// "Name;Email;Newsletter?" above "Ann;ann@x.example;no".
bool NamesColumnsOf(std::string_view header, std::string_view row) {
  return std::ranges::any_of(std::string_view(";,|"), [&](char separator) {
    const auto count = std::ranges::count(header, separator);
    const auto isKnown = [](const std::string &name) {
      return TDataContents::FromHeader(Trim(name)) != ContentKind::None;
    };
    return count > 0 && count == std::ranges::count(row, separator) &&
           std::ranges::any_of(StringToList(header, separator), isKnown);
  });
}

/// "Hello," above them, and the regards below.
std::string_view WithoutLetter(std::string_view text) {
  const size_t first = text.find('@'), last = text.rfind('@');
  if (first == text.npos || text.find('\t') != text.npos) return text;
  const auto isApart = [](std::string_view lines) {
    return Replace(lines, "\r", "").find("\n\n") != std::string::npos;
  };
  size_t begin = text.rfind('\n', first) + 1;
  const size_t end = std::min(text.find('\n', last), text.size());
  if (const std::string_view before = text.substr(0, begin), line = LastLine(before);
      NamesColumnsOf(line, text.substr(begin, text.find('\n', begin) - begin)))
    begin = static_cast<size_t>(line.data() - text.data());
  const std::string_view above = text.substr(0, begin), below = text.substr(end);
  const bool isGreeting = !TrimView(above).empty() &&
                          (isApart(above) || std::string_view(",:!.?").find(TrimView(above).back()) != above.npos);
  const size_t from = isGreeting ? begin : 0;
  return text.substr(from, (isApart(below) ? end : end + BeginOfClosing(below)) - from);
}

/// "Please remove:" above the people of a letter, or below them: a line that holds for all of them.
std::string WishAround(std::string_view text, std::string_view people) {
  constexpr size_t longest = 300;
  const size_t begin = static_cast<size_t>(people.data() - text.data());
  const std::string_view above = TrimView(text.substr(0, begin)), below = TrimView(text.substr(begin + people.size()));
  const auto offers = [](std::string_view words) { // what a mail has at its end often names a way to unsubscribe
    return std::ranges::any_of(std::array{"clic", "klick", "http", "www."},
                               [&](const char *way) { return PosFromNoCase(way, words) != words.npos; });
  };
  for (const std::string_view part : {above, below})
    if (const std::string words(part); words.size() <= longest && SoundsLikeNo(words) && !offers(words))
      return Trim(TrimRightChars(Replace(Replace(words, "\r", ""), "\n", " "), " .:!")) + ":\n";
  return "";
}

/// "Ann <ann@x.example>, Bob <bob@x.example>"
bool HasSeveralMailboxes(std::string_view line) {
  return std::ranges::count(line, '@') > 1 && std::ranges::count(line, '<') > 1;
}

/// Where addresses alone stand beside each other, a line above may name their columns.
bool HasSeveralOnLine(std::string_view text) {
  const bool hasHeader = text.substr(0, text.find('\n')).find('@') == text.npos;
  return std::ranges::any_of(ParseTokens(text, "\r\n"), [&](const std::string &line) {
    return HasSeveralMailboxes(line) || (!hasHeader && std::ranges::count(line, '@') > 1);
  });
}

/// "Anne Martin anne@x.example", "Anne Martin: anne@x.example (pays in May)": the address goes between brackets, as mail programs
/// write it. "jean dupont@x.example" may be somebody else's, and "Gone: ann@x.example" a wish: they stay.
std::string WithBrackets(std::string_view line) {
  constexpr std::string_view around = " ,;:|()[]";
  constexpr size_t longestParticle = 3; // "von", "de"
  std::string_view unlabelled = line;
  if (std::ranges::count(line, '@') != 1 || line.find_first_of("<\"\t") != line.npos ||
      TakeMailLabel(unlabelled) != MailLabel::None)
    return std::string(line);
  const size_t at = line.find('@'), begin = line.find_last_of(around, at) + 1,
               end = std::min(line.find_first_of(around, at), line.size());
  const std::string address = TrimRightChars(line.substr(begin, end - begin), ".!?"), owner = FoldText(address);
  std::string name = TrimRightChars(WithoutBullet(TrimView(line.substr(0, begin))), std::string(around));
  for (const std::string_view dash : {" -", " –", " —"})
    if (name.ends_with(dash)) name = Trim(name.substr(0, name.size() - dash.size()));
  const std::vector<std::string> words = ParseTokens(name, " ");
  const auto isKnown = [&](const std::string &word) {
    return word.size() >= longestParticle && owner.find(FoldText(word)) != owner.npos;
  };
  const auto isName = [&](const std::string &word) { return LowerText(word) != word || isKnown(word); };
  const auto mayBeInName = [&](const std::string &word) { return word.size() <= longestParticle || isName(word); };
  const bool isPerson = !words.empty() && isName(words.front()) && isName(words.back()) &&
                        std::ranges::all_of(words, mayBeInName) && (words.size() > 1 || isKnown(words.front())) &&
                        TDataContents::FromHeader(name) == ContentKind::None;
  if (!isPerson || !IsEmail(address) || SoundsLikeNo(std::string(line))) return std::string(line);
  const size_t note = line.find_first_not_of(" ,;:|)]", end);
  const std::string behind = note == line.npos ? "" : " " + Replace(Replace(line.substr(note), ",", " "), ";", " ");
  return name + " <" + address + ">" + behind;
}

/// Of people one below the other, unless they are a table with signs between its columns.
std::string WithBracketsOnLines(std::string_view text) {
  const auto hasColumns = [](const std::string &line) {
    const auto signs = std::ranges::count_if(line, [](char c) { return c == ',' || c == ';' || c == '|'; });
    return line.find('@') == line.npos ? signs > 0 : signs > 1;
  };
  const std::vector<std::string> lines = ParseTokens(text, "\r\n");
  if (lines.empty() || std::ranges::all_of(lines, hasColumns) ||
      (hasColumns(lines[0]) && lines[0].find('@') == std::string::npos))
    return std::string(text);
  std::string people;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    people += WithBrackets(TrimView(line)) + "\n";
  }
  return people;
}

/// "Anne Martin    anne@x.example    Ulm" on each line, or below headings. Empty for any other text.
std::string ColumnsBetweenBlanks(std::string_view text) {
  std::string rows;
  std::ptrdiff_t columns = 0;
  for (const std::string &line : ParseTokens(text, "\r\n")) {
    std::string row;
    std::ptrdiff_t count = 0;
    for (size_t at = 0; at < line.size(); ++count) {
      const size_t end = std::min(line.find("  ", at), line.size());
      row += (count ? "\t" : "") + line.substr(at, end - at);
      at = std::min(line.find_first_not_of(' ', end), line.size());
    }
    const bool isAlone = columns && count == 1 && line.find('@') == line.npos; // of one value
    if (!isAlone && (count < 2 || (columns && count != columns))) return "";
    columns = std::max(columns, count);
    rows += row + "\n";
  }
  const bool hasHeadings = rows.substr(0, rows.find('\n')).find('@') == rows.npos;
  return rows.find('@') != rows.npos && (hasHeadings || columns > 2) ? rows : "";
}

/// "Lyon" or "Dave has left us" among people: such lines take no name from the others.
bool IsListButForWords(std::string_view text) {
  if (text.size() > LongestLetter || text.find('@') == text.npos) return false;
  std::string people;
  bool hasWords = false, saysNo = false, isTable = false;
  for (const std::string &line : ParseTokens(text, "\r\n")) {
    const bool hasSigns = line.find_first_of(",;|\t") != line.npos;
    if (hasSigns || line.find('@') != line.npos) {
      people += line + "\n";
      isTable |= hasSigns;
    } else if (!people.empty() || TDataContents::FromHeader(Trim(line)) == ContentKind::None) {
      hasWords = true;
      saysNo |= NotesNo(line);
    }
  }
  return hasWords && ((saysNo && !isTable) || !RowsOfMailboxes(people).empty());
}

} // namespace

std::string RowsOfLetter(std::string_view text) {
  const bool isLetter = text.size() <= LongestLetter && WithoutLetter(text).size() < TrimView(text).size() &&
                        std::ranges::any_of(ParseTokens(text, "\r\n"), HasSeveralMailboxes);
  return isLetter ? PeopleOfMail(text, false) : "";
}

std::string PeopleOfMail(std::string_view text, bool areNamesDivided) {
  const std::string mail =
      Replace(Replace(text, ": \t", ":\t"), ":\t", ": "); // some programs align the names above a mail
  const std::string_view people = WithoutLetter(mail);
  const std::string wish = WishAround(mail, people);
  if (std::string columns = wish.empty() ? ColumnsBetweenBlanks(people) : ""; !columns.empty()) return columns;
  const std::string list = wish + WithBracketsOnLines(people);
  const std::string rows = RowsOfMailboxes(list, areNamesDivided, HasSeveralOnLine(people) || IsListButForWords(list));
  if (!rows.empty()) return rows;
  return std::string(wish.empty() ? WithoutLetter(text) : text);
}
