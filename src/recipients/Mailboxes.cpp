#include "recipients/Mailboxes.h"
#include "base/Errors.h"
#include "data/DataContents.h"
#include "data/Folding.h"
#include "deliverability/bounces/Wishes.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <utility>
#include <vector>

namespace {

struct TMailbox {
  std::string Address, Name;
};

/// The text up to the next "," or ";" outside quotes, which is cut off with it.
std::string TakePart(std::string_view &line) {
  bool quoted = false;
  size_t end = 0;
  for (; end < line.size() && (quoted || (line[end] != ',' && line[end] != ';')); ++end) quoted ^= line[end] == '"';
  const std::string part = Trim(line.substr(0, end));
  line.remove_prefix(std::min(end + 1, line.size()));
  return part;
}

/// Nobody in the line has this address, but it names several others as mail programs do.
[[noreturn]] void RefuseEntry(const std::string &name) {
  constexpr int shown = 60; // letters
  const std::string entry = TrimRightChars(name, ", ");
  throw ETovarelle(LocFormat("qsImportWithoutAddress", Characters(entry, 0, shown)));
}

/// Without "1." or a dash, as people write one below the other.
std::string_view WithoutBullet(std::string_view line) {
  constexpr std::string_view bullets[] = {"*", "-", "–", "•", "·", ">"};
  const std::string_view first = line.substr(0, line.find(' '));
  const size_t digits = std::min(first.find_first_not_of("0123456789"), first.size());
  const bool isNumber = digits > 0 && (first.substr(digits) == "." || first.substr(digits) == ")");
  return isNumber || std::ranges::find(bullets, first) != std::end(bullets) ? TrimView(line.substr(first.size()))
                                                                            : line;
}

/// "Anne Martin" in "See you on Monday. Write to Anne Martin": what stands before a name in a sentence is none.
std::string_view NameAtEnd(std::string_view text, std::string_view address) {
  constexpr size_t longestParticle = 3, longestAbbreviation = 5; // "von", "Prof."
  const std::string owner = FoldText(address);
  size_t name = 0; // where it begins
  int others = 0;  // words that no name has
  bool isOwner = false, isOwnerBefore = false;
  for (size_t at = 0, end = 0; at < text.size(); at = end + 1) {
    end = std::min(text.find(' ', at), text.size());
    const std::string_view word = text.substr(at, end - at);
    const std::string folded = FoldText(TrimRightChars(word, ",.!?"));
    const bool isInAddress = folded.size() >= longestParticle && owner.find(folded) != owner.npos,
               leadsToName = word == "a" || word == "à" || word == "to" || word == "an",
               endsSentence =
                   word.ends_with('!') || word.ends_with('?') ||
                   (word.ends_with('.') && word.size() > longestAbbreviation && !IsTitle(word) && !isInAddress),
               isOther =
                   LowerText(word) == word && word.size() > longestParticle && !isInAddress && !word.ends_with('.');
    isOwner |= isInAddress;
    if (!leadsToName && !endsSentence && !isOther) continue;
    others += isOther ? 1 : 2;
    isOwnerBefore |= std::exchange(isOwner, false);
    name = std::min(end + 1, text.size());
  }
  const bool isSentence = !isOwnerBefore && (others > 1 || (others && isOwner)) && LowerText(text) != text;
  return isSentence ? text.substr(name) : text;
}

/// False when the line holds anything else.
bool ReadMailboxes(std::string_view line, std::vector<TMailbox> &people) {
  std::string name; // "Martin, Anne <...>" has a comma in it
  int named = 0;
  while (!line.empty()) {
    const std::string part = TakePart(line);
    if (part.empty()) continue;
    if (const std::string address = Trim(ExtractEmailAddress(part)); IsEmail(address)) {
      const size_t end = part.rfind('<');
      const std::string behind = Trim(TrimRightChars(part.substr(part.find('>', end) + 1), " .!?"));
      name += Trim(part.substr(0, end));
      named += behind.empty();
      const bool isQuoted = name.starts_with('"');
      name = Unquote(name);
      // Contacts are also renamed to "UNSUBSCRIBED". What isn't such a note is a name here, in small letters too.
      const bool isNote = !IsEmail(CorrectEmail(UpperText(name) + " <" + address + "> " + behind));
      const std::string_view owner = isQuoted ? name : NameAtEnd(name, address);
      const bool isWish = std::ranges::count(name, ' ') > 2 && SoundsLikeNo(name); // "please take Anne off the list"
      if (isNote && behind.empty()) people.push_back({address + " (" + name + ")", ""});
      else if (isNote || isWish) people.push_back({Trim(name + " <" + address + "> " + behind), ""});
      else people.push_back({address, std::string(owner)});
      name.clear();
      continue;
    }
    const std::vector<std::string> words = ParseTokens(part, " ");
    if (name.empty() && std::all_of(words.begin(), words.end(), IsEmail))
      for (const std::string &word : words) people.push_back({word, ""});
    else if (name.empty() && part.find('@') != part.npos && part.find('"') == part.npos)
      people.push_back({part, ""}); // with a note, which is this one's alone
    else name += part + ", ";
  }
  if (!name.empty() && named > 1) RefuseEntry(name);
  return name.empty();
}

} // namespace

MailLabel TakeMailLabel(std::string_view &line) {
  constexpr std::string_view people[] = {"from", "to", "cc", "bcc",  "reply-to", "von", "an",   "kopie",
                                         "de",   "à",  "a",  "pour", "copie à",  "cci", "para", "cco"},
                             others[] = {"subject", "date",       "sent",           "importance",    "attachments",
                                         "betreff", "datum",      "gesendet",       "wichtigkeit",   "anlagen",
                                         "objet",   "envoyé",     "pièces jointes", "asunto",        "fecha",
                                         "enviado", "enviado el", "importancia",    "datos adjuntos"};
  const size_t end = line.find_first_of(":\"<@,;");
  if (end == line.npos || line[end] != ':') return MailLabel::None;
  const std::string label = LowerText(Trim(Replace(line.substr(0, end), "\u00A0", " ")));
  const bool isOfPeople = std::ranges::find(people, label) != std::end(people);
  if (!isOfPeople && std::ranges::find(others, label) == std::end(others)) return MailLabel::None;
  line = TrimView(line.substr(end + 1));
  return isOfPeople ? MailLabel::People : MailLabel::Other;
}

/// "regards, Bob" directly below the people; the end of the text without it.
static size_t BeginOfClosing(std::string_view text) {
  for (size_t at = 0, end = 0; at < text.size(); at = end + 1) {
    end = std::min(text.find('\n', at), text.size());
    if (const std::string line = Trim(text.substr(at, end - at)); !line.empty() && IsClosing(line)) return at;
  }
  return text.size();
}

static std::string_view LastLine(std::string_view text) {
  text = TrimView(text);
  return text.substr(text.rfind('\n') + 1);
}

/// "Name;Email;Newsletter?" above "Ann;ann@x.example;no".
static bool NamesColumnsOf(std::string_view header, std::string_view row) {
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
static std::string_view WithoutLetter(std::string_view text) {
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
static std::string WishAround(std::string_view text, std::string_view people) {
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
static bool HasSeveralMailboxes(std::string_view line) {
  return std::ranges::count(line, '@') > 1 && std::ranges::count(line, '<') > 1;
}

/// Where addresses alone stand beside each other, a line above may name their columns.
static bool HasSeveralOnLine(std::string_view text) {
  const bool hasHeader = text.substr(0, text.find('\n')).find('@') == text.npos;
  return std::ranges::any_of(ParseTokens(text, "\r\n"), [&](const std::string &line) {
    return HasSeveralMailboxes(line) || (!hasHeader && std::ranges::count(line, '@') > 1);
  });
}

/// "Anne Martin anne@x.example", "Anne Martin: anne@x.example (pays in May)": the address goes between brackets, as mail programs
/// write it. "jean dupont@x.example" may be somebody else's, and "Gone: ann@x.example" a wish: they stay.
static std::string WithBrackets(std::string_view line) {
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
static std::string WithBracketsOnLines(std::string_view text) {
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
static std::string ColumnsBetweenBlanks(std::string_view text) {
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
    if (count < 2 || (columns && count != columns)) return "";
    columns = count;
    rows += row + "\n";
  }
  const bool hasHeadings = rows.substr(0, rows.find('\n')).find('@') == rows.npos;
  return rows.find('@') != rows.npos && (hasHeadings || columns > 2) ? rows : "";
}

std::string RowsOfLetter(std::string_view text) {
  constexpr size_t longest = 1'000'000; // a list may have a million rows
  const bool isLetter = text.size() <= longest && WithoutLetter(text).size() < TrimView(text).size() &&
                        std::ranges::any_of(ParseTokens(text, "\r\n"), HasSeveralMailboxes);
  return isLetter ? PeopleOfMail(text, false) : "";
}

std::string PeopleOfMail(std::string_view text, bool areNamesDivided) {
  const std::string mail =
      Replace(Replace(text, ": \t", ":\t"), ":\t", ": "); // some programs align the names above a mail
  const std::string_view people = WithoutLetter(mail);
  const std::string wish = WishAround(mail, people);
  if (std::string columns = wish.empty() ? ColumnsBetweenBlanks(people) : ""; !columns.empty()) return columns;
  const std::string rows =
      RowsOfMailboxes(wish + WithBracketsOnLines(people), areNamesDivided, HasSeveralOnLine(people));
  if (!rows.empty()) return rows;
  return std::string(wish.empty() ? WithoutLetter(text) : text);
}

/// A line that says something else: each address in it is a row, and so is a line without one.
static void AddOthersOf(std::string_view line, std::vector<TMailbox> &people) {
  std::vector<std::string> addresses = ParseTokens(line, " ,;:<>()[]\"'|");
  for (std::string &address : addresses) address = TrimRightChars(address, ".!?");
  std::erase_if(addresses, [](const std::string &address) { return !IsEmail(address); });
  if (addresses.size() < 2) return people.push_back({Replace(line, "\"", ""), ""});
  const std::string note = SoundsLikeNo(std::string(line)) ? " (" + Replace(line, "@", " ") + ")" : "";
  for (const std::string &address : addresses) people.push_back({address + note, ""});
}

std::string RowsOfMailboxes(std::string_view text, bool areNamesDivided, bool isLetter) {
  std::vector<TMailbox> people;
  bool isList = isLetter; // with people above it
  std::string_view unaddressed;
  size_t lines = 0;
  bool isMail = false, isBelow = false; // in the text of the mail
  bool areItems = false;
  std::string_view wish; // "unsubscribed:" above some of them
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (line.find('\t') != line.npos && !TrimView(line).empty()) return "";
    line = TrimView(line);
    if (line.empty()) isBelow = isMail;
    const MailLabel label = TakeMailLabel(line);
    isMail |= label != MailLabel::None;
    const bool isText = line.starts_with("--") || (isBelow && line.find('@') == line.npos);
    if (line.ends_with(':') && line.find('@') == line.npos && (!wish.empty() || SoundsLikeNo(std::string(line)))) {
      wish = SoundsLikeNo(std::string(line)) ? line.substr(0, line.size() - 1) : "";
      areItems = true;
      continue;
    }
    if (line.empty() || label == MailLabel::Other || (isText && label == MailLabel::None)) continue;
    lines += label == MailLabel::None;
    const std::string_view item = WithoutBullet(line);
    areItems |= item != line;
    line = item;
    const size_t before = people.size();
    const auto isWhole = [&] { // else some stand between quotes
      return !isLetter || std::ranges::count(line, '<') <= std::ssize(people) - static_cast<std::ptrdiff_t>(before);
    };
    if (ReadMailboxes(line, people) && isWhole()) {
      isList |= label == MailLabel::People;
    } else if (label != MailLabel::None) {
      unaddressed = line;
    } else if (isList) { // a sentence: it may say that somebody wants no messages
      people.resize(before);
      AddOthersOf(line, people);
    } else {
      return "";
    }
    for (size_t i = before; i < people.size() && !wish.empty(); ++i)
      if (IsEmail(people[i].Address)) people[i].Address += " (" + std::string(wish) + ")";
  }
  if (!unaddressed.empty() && !people.empty()) RefuseEntry(std::string(unaddressed));
  const bool haveNames = std::ranges::any_of(people, [](const TMailbox &one) { // or signs that stand between columns
    return !one.Name.empty() || one.Address.find_first_of(",;|") != one.Address.npos;
  });
  if (people.size() <= lines && !haveNames && !areItems) return "";
  std::string rows;
  if (haveNames) rows = "Email\t" + TDataContents::NameFromContent(ContentKind::LastName);
  if (haveNames && areNamesDivided) rows += "\t" + TDataContents::NameFromContent(ContentKind::FirstName);
  if (haveNames) rows += "\n";
  for (const auto &[address, name] : people) {
    const TNameParts parts = areNamesDivided ? DividedName(name) : TNameParts{"", name};
    rows += address;
    if (haveNames) rows.append("\t").append(parts.Last);
    if (haveNames && areNamesDivided) rows.append("\t").append(parts.First);
    rows += "\n";
  }
  return rows;
}
