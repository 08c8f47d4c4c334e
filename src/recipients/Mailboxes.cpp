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

std::string_view WithoutBullet(std::string_view line) {
  constexpr std::string_view bullets[] = {"*", "-", "–", "•", "·", ">"};
  const std::string_view first = line.substr(0, line.find(' '));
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

/// A line that says something else: each address in it is a row, and so is a line without one.
static void AddOthersOf(std::string_view line, std::vector<TMailbox> &people) {
  std::vector<std::string> addresses = ParseTokens(line, " ,;:<>()[]\"'|");
  for (std::string &address : addresses) address = TrimRightChars(address, ".!?");
  std::erase_if(addresses, [](const std::string &address) { return !IsEmail(address); });
  if (addresses.size() < 2) return people.push_back({Replace(line, "\"", ""), ""});
  const std::string note = SoundsLikeNo(std::string(line)) ? " (" + Replace(line, "@", " ") + ")" : "";
  for (const std::string &address : addresses) people.push_back({address + note, ""});
}

/// "Dave has left us, no more mails to him": it holds for whom it names, else for everybody, until a person has read it.
static void NoteWish(std::string_view wish, std::vector<TMailbox> &people) {
  constexpr size_t shortest = 3;
  std::vector<std::string> names = ParseTokens(wish, " ,.;:!()\"'");
  std::erase_if(names, [](const std::string &word) { return word.size() < shortest || LowerText(word) == word; });
  const auto isNamed = [&](const TMailbox &person) {
    const std::string owner = FoldText(person.Name + " " + person.Address.substr(0, person.Address.find('@')));
    return std::ranges::any_of(names,
                               [&](const std::string &name) { return owner.find(FoldText(name)) != owner.npos; });
  };
  const bool isForAll = std::ranges::none_of(people, isNamed);
  bool isNoted = false;
  for (TMailbox &person : people)
    if (IsEmail(person.Address) && (isForAll || isNamed(person))) {
      person.Address += " (" + std::string(wish) + ")";
      isNoted = true;
    }
  if (!isNoted) people.push_back({std::string(wish), ""});
}

std::string RowsOfMailboxes(std::string_view text, bool areNamesDivided, bool isLetter) {
  std::vector<TMailbox> people;
  bool isList = isLetter; // with people above it
  std::string_view unaddressed;
  size_t lines = 0;
  bool isMail = false, isBelow = false; // in the text of the mail
  bool areItems = false;
  std::string_view wish; // "unsubscribed:" above some of them
  std::vector<std::string_view> wishes;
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
      if (line.find('@') == line.npos && NotesNo(std::string(line))) wishes.push_back(line);
      else AddOthersOf(line, people);
    } else {
      return "";
    }
    for (size_t i = before; i < people.size() && !wish.empty(); ++i)
      if (IsEmail(people[i].Address)) people[i].Address += " (" + std::string(wish) + ")";
  }
  if (!unaddressed.empty() && !people.empty()) RefuseEntry(std::string(unaddressed));
  for (const std::string_view each : wishes) NoteWish(each, people);
  areItems |= !wishes.empty();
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
