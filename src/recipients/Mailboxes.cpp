/*
 * Reads the people out of a line of text that holds mail addresses, such as the head of a message.
 * ReadMailboxes finds the words with an "@" and goes from one to the next: the text between two of
 * them is split at commas, its beginning goes to the person before, its end to the one behind, and
 * what is left becomes details or people without an address. ReadPart tells names from notes and
 * details. One note that may concern everybody puts the words of the whole line beside each person
 * who has no note of his own. The other functions make a cell with a note and take bullets and
 * mail labels off a line.
 */
#include "recipients/Mailboxes.h"
#include "data/Folding.h"
#include "deliverability/bounces/Wishes.h"
#include "recipients/NameForms.h"
#include "recipients/WordsBeside.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <utility>

namespace {

// Begin and End span the whole word in the line, with the quotes and stops that are cut from
// Address, so that these don't turn up among the words around it.
struct TFoundAddress {
  std::string Address;
  size_t Begin, End;
};

std::vector<TFoundAddress> AddressesOn(std::string_view line) {
  constexpr std::string_view around = " ,;:|<>()[]\"";
  std::vector<TFoundAddress> found;
  for (size_t at = line.find('@'); at != line.npos; at = line.find('@', at)) {
    // At the start of the line find_last_of gives npos, and adding 1 makes it 0. The search goes
    // on at the end of the word, so a word with two "@" counts once.
    const size_t begin = line.find_last_of(around, at) + 1, end = std::min(line.find_first_of(around, at), line.size());
    std::string address = TrimRightChars(line.substr(begin, end - begin), ".!?'");
    if (address.starts_with('\'')) address.erase(0, 1);
    found.push_back({std::move(address), begin, end});
    at = end;
  }
  return found;
}

/// "Anne Martin (pays in May)" is a name with a note: each of its parts counts.
struct TPart {
  bool HasNote = false;
  std::string Name, Details;
};

void AddDetails(std::string &details, std::string_view words) {
  if (!words.empty()) details.append(details.empty() ? "" : ", ").append(words);
}

/// "Carla" in "Write to Carla".
std::string WithoutPoliteness(std::string_view text) {
  // The last word stays even if it is harmless, and a particle stops the loop because it belongs
  // to the name behind it.
  for (text = TrimView(text); text.find(' ') != text.npos;) {
    const std::string_view first = text.substr(0, text.find(' '));
    if (!AreHarmless(first) || IsParticle(LowerText(first))) break;
    text = TrimView(text.substr(first.size()));
  }
  return std::string(text);
}

TPart ReadPart(std::string_view text, std::string_view address, Leading leading) {
  constexpr size_t longestAbbreviation = 5; // "Prof."
  std::string parts(text);
  for (const char *sign : {" - ", " – ", " — ", "(", ")", "[", "]", ":", "!", "?"}) parts = Replace(parts, sign, "\n");
  // A full stop ends a part only behind a word of five bytes or more: "Martin. " is cut, "Prof. "
  // with its four is not.
  for (size_t dot = parts.find(". "); dot != parts.npos; dot = parts.find(". ", dot + 1))
    if (const size_t word = parts.find_last_of(" \n", dot) + 1; dot - word >= longestAbbreviation) parts[dot] = '\n';
  // A number in front of a name is no note: of "12 Anne Martin" only "Anne Martin" is searched for
  // other numbers. Where no letter follows the digits, the whole text is searched.
  const size_t begin = std::min(text.find_first_not_of("0123456789 "), text.size()); // "12 Anne Martin"
  TPart read{HasOtherNumber(begin < text.size() && text[begin] > '9' ? text.substr(begin) : text)};
  const auto addDetails = [&](std::string_view words) { // greetings tell nothing
    if (words.find_first_of("0123456789") != words.npos) AddDetails(read.Details, TrimView(words));
  };
  if (AreHarmless(text)) {
    addDetails(text);
    return read;
  }
  // When the text ends with one of the signs, its last part doesn't touch the address, and
  // `leading` must not count for it.
  const bool isLastNext = !parts.ends_with('\n');
  const std::vector<std::string> all = ParseTokens(parts, "\n");
  for (const std::string &part : all) {
    const bool isNext = isLastNext && &part == &all.back();
    const Beside kind = ReadWords(part, address, isNext ? leading : Leading::Sign);
    if (kind == Beside::Nothing) {
      addDetails(part);
      continue;
    }
    // The first part that is neither a note nor nothing becomes the name. Whatever else says
    // something after it makes the whole a note.
    if (kind == Beside::Note || !read.Name.empty()) read.HasNote = true;
    else read.Name = TrimRightChars(WithoutPoliteness(part), " -–,;");
  }
  return read;
}

/// "Anne" in `Bob Hill, "Anne" <`, which is cut off: what mail programs put between quotes is a name.
std::string TakeQuotedName(std::string &text) {
  const std::string trimmed = Trim(text);
  // An empty text makes `end` wrap around, but then there is no closing quote and it isn't used. A
  // single quote sign is no pair and gives no name.
  const size_t end = trimmed.size() - 1,
               begin = trimmed.ends_with('"') && end ? trimmed.rfind('"', end - 1) : trimmed.npos;
  if (begin == trimmed.npos) return "";
  text = trimmed.substr(0, begin);
  return Trim(trimmed.substr(begin + 1, end - begin - 1));
}

/// The words of a line without its addresses.
std::string WordsWithout(std::string_view line, const std::vector<TFoundAddress> &addresses) {
  constexpr size_t longest = 200; // letters: many people may get it
  std::string words;
  size_t from = 0;
  for (const TFoundAddress &each : addresses) {
    words += line.substr(from, each.Begin - from);
    from = each.End;
  }
  words += line.substr(from);
  for (const auto &[sign, other] : {std::pair("\"", ""), {"<", ""}, {">", ""}, {"()", ""}, {"[]", ""}, {"\t", " "}})
    words = Replace(words, sign, other);
  while (words.find("  ") != words.npos) words = Replace(words, "  ", " ");
  words = Replace(words, " - - ", " - ");
  for (const char *sign : {" ,", " ;", ",,", ";;", ",:", ";:"}) words = Replace(words, sign, std::string(1, sign[1]));
  const size_t begin = std::min(words.find_first_not_of(" ,;:"), words.size());
  words = TrimRightChars(words.substr(begin), " ,;:");
  if (UnWrap(words, '(', ')')) words = Trim(words);
  return std::string(Characters(words, 0, longest));
}

} // namespace

std::string CellWithNote(const std::string &address, const std::string &note) {
  const std::string cell = address + " (" + note + ")";
  // If the cell would pass for an address once it is corrected, note and all, a question mark is
  // put behind the note.
  return IsEmail(CorrectEmail(cell)) ? address + " (" + note + "?)" : cell;
}

// Appends to `people` and leaves those who were there before alone. The line must contain an "@",
// since the text behind the last address goes to people.back(). Returns the words of the line if
// they are a note for all, else nothing.
std::string ReadMailboxes(std::string_view line, std::vector<TMailbox> &people) {
  const std::vector<TFoundAddress> addresses = AddressesOn(line);
  const bool isBetweenSemicolons = line.find(';') != line.npos, hasBrackets = line.find('<') != line.npos,
             isOnly = addresses.size() == 1;
  size_t behind = 0;
  const bool areLastFirst =
      std::ranges::all_of(addresses, [&](const TFoundAddress &each) { // "Martin, Anne <...>, Hill, Bob <...>"
        // One comma before the first address and two before each later one, as the second also
        // parts the people. The commas are counted before `behind` moves on.
        const auto commas = std::ranges::count(line.substr(behind, each.Begin - behind), ',');
        return commas == (std::exchange(behind, each.End) ? 2 : 1);
      });
  const size_t first = people.size();
  bool hasNote = false;
  size_t from = 0;
  std::string details; // of who comes next
  const auto addDetails = [&](const std::string &words) {
    AddDetails(people.size() > first ? people.back().Details : details, words);
  };
  const auto addOther = [&](const std::string &words) { // no address is his
    const TPart part = ReadPart(words, "", Leading::Sign);
    hasNote |= part.HasNote;
    if (part.HasNote) return;
    // With a single address in the line the words tell something about its owner. With several
    // they are a person of their own, whose name stands in Address.
    if (part.Name.empty()) addDetails(part.Details);
    else if (isOnly) addDetails(words); // "York"
    else people.push_back({.Address = part.Name, .Details = part.Details});
  };
  const auto addBehind = [&](const std::string &words) { // "anne@x.example (Anne Martin)"
    TMailbox &person = people.back();
    const TPart part = ReadPart(words, person.Address, Leading::Sign);
    // A second name that differs from the one before the address can't be his as well, so it makes
    // a note.
    hasNote |= part.HasNote || (!part.Name.empty() && !person.Name.empty() && part.Name != person.Name);
    if (person.Name.empty() && !part.HasNote) person.Name = part.Name;
    addDetails(part.Details);
  };
  for (const auto &[address, begin, end] : addresses) {
    std::string before(line.substr(from, begin - from));
    const bool isFirst = from == 0;
    from = end;
    if (before.find_first_not_of(" ,;") == before.npos) { // of a long list
      people.push_back({address, "", ""});
      continue;
    }
    const bool isBracket = before.ends_with('<');
    if (isBracket) before.pop_back();
    const Leading leading = isBracket ? Leading::Bracket : before.ends_with(' ') ? Leading::Blank : Leading::Sign;
    std::string name = isBracket ? TakeQuotedName(before) : "";
    const bool isQuoted = !name.empty();
    before = Replace(Replace(Replace(before, "\"", ""), ">", ""), "<", "");
    if (!isFirst && EqualNoCase(people.back().Address, address) && AreHarmless(before))
      continue; // "a@x.example <a@x.example>"
    std::vector<std::string> parts = StringToList(Replace(before, ";", ","), ',');
    for (std::string &part : parts) part = Trim(part);
    if (parts.empty()) parts.emplace_back();
    // With a comma between two addresses the first part belongs to the person before; without one
    // everything belongs to the next.
    if (!isFirst && parts.size() > 1) {
      addBehind(parts.front());
      parts.erase(parts.begin());
    }
    std::string next = isQuoted ? "" : parts.back();
    if (!isQuoted) parts.pop_back();
    const bool isNameBefore =
        next.empty() && !isQuoted && !isBracket && !hasBrackets && !parts.empty(); // "Anne Martin, anne@x.example"
    if (isNameBefore) {
      const std::string &whole = parts.front(); // "Anne Martin, York, anne@x.example"
      const bool isWhole = isOnly && whole.find(' ') != whole.npos && BeginsWithFirstName(whole);
      const auto named = isWhole ? parts.begin() : parts.end() - 1;
      next = *named;
      parts.erase(named);
    }
    std::string lastName;
    // In "Martin, Anne <" `next` is "Anne" and the last part "Martin", which is taken out of the
    // parts and put back in front below: "Martin, Anne". It needs a capital letter and at most two
    // blanks.
    if (!next.empty() && !parts.empty() &&
        (!isNameBefore || (isOnly && next.find(' ') == next.npos))) { // "Martin, Anne <"
      const std::string &last = parts.back();
      const std::vector<std::string> others = ParseTokens(next, " ");
      const auto blanks = std::ranges::count(last, ' ');
      const bool isAlone = isBetweenSemicolons || isOnly,
                 mayBeLast = areLastFirst || (isFirst && !BeginsWithFirstName(last)) || (isAlone && blanks == 0) ||
                             IsInAddress(last, address);
      if (!last.empty() && LowerText(last) != last && blanks < 3 && last.find_first_of(":.!?") == last.npos &&
          mayBeLast && (others.size() == 1 || std::ranges::all_of(others, BeginsWithFirstName))) {
        lastName = last;
        parts.pop_back();
      }
    }
    // Before this address gets its person: until the line has one, the details wait for him, and
    // later they go to the one before.
    for (const std::string &part : parts) addOther(part);
    bool isOwnNote = false;
    if (!isQuoted) {
      const TPart part = ReadPart(next, address, isNameBefore ? Leading::Sign : leading);
      // A contact that somebody has renamed says nothing of the others.
      isOwnNote = part.HasNote && isBracket && next.find_first_of(":.!?(") == next.npos && LowerText(next) != next &&
                  (next.find(' ') == next.npos || !isFirst);
      hasNote |= part.HasNote && !isOwnNote;
      if (!part.HasNote) name = part.Name;
      AddDetails(details, part.Details);
      if (!lastName.empty() && !name.empty()) name = lastName + ", " + name;
      else if (!lastName.empty()) addOther(lastName);
    }
    // The name is tried in capitals before a sample address. If no valid address comes out, the
    // words can't serve as a name and become his own note.
    isOwnNote |= !name.empty() && !IsEmail(CorrectEmail(UpperText(name) + " <a@x.example>"));
    if (isOwnNote) people.push_back({address, "", name.empty() ? next : name});
    else people.push_back({address, name, ""});
    people.back().Details = std::exchange(details, "");
  }
  std::vector<std::string> tail =
      StringToList(Replace(Replace(Replace(line.substr(from), "\"", ""), ">", ""), ";", ","), ',');
  for (size_t i = 0; i < tail.size(); ++i) {
    std::string words = Trim(tail[i]);
    i ? addOther(words) : addBehind(words);
    UnWrap(words, '(', ')');
    // ReadPart keeps harmless words only if they have a digit, so those with letters are added
    // here, unless the details have them already. Empty words are found in any text and so are
    // left out.
    if (people.back().Details.find(words) == words.npos && AreHarmless(words) && LowerText(words) != UpperText(words) &&
        !IsAnd(words) && !IsClosing(words))
      addDetails(words); // "new"
  }
  if (!hasNote) return "";
  std::string words = WordsWithout(line, addresses);
  // Details are dropped here, because the words of the whole line contain them already. Who has a
  // note of his own keeps it.
  for (size_t i = first; i < people.size(); ++i)
    if (people[i].Note.empty()) people[i] = {people[i].Address, people[i].Name, words};
  return words;
}

std::string_view WithoutBullet(std::string_view line) {
  constexpr std::string_view bullets[] = {"*", "-", "–", "•", "·", ">"};
  const std::string_view first = line.substr(0, line.find(' '));
  // The bullet must be a word by itself: "12) Anne" gives "Anne", while "-Anne" and "12 Anne" stay
  // as they are.
  const size_t digits = std::min(first.find_first_not_of("0123456789"), first.size());
  const bool isNumber = digits > 0 && (first.substr(digits) == "." || first.substr(digits) == ")");
  return isNumber || std::ranges::find(bullets, first) != std::end(bullets) ? TrimView(line.substr(first.size()))
                                                                            : line;
}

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
