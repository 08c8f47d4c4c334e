/*
 * Turns the text of a mail into rows of people, with what is said of them as a note beside their
 * addresses. RowsOfLetter answers with an empty text when it finds no letter, while PeopleOfMail
 * also passes on tables and text without an address. Both even out the blanks first, then rule out
 * tables, and leave the rest to TLetter, which reads line by line and keeps remarks until all
 * people are known. RowsOf writes the result with tabs between its columns.
 */
#include "recipients/PastedLetter.h"
#include "base/Errors.h"
#include "data/DataContents.h"
#include "data/Folding.h"
#include "deliverability/bounces/Wishes.h"
#include "recipients/Mailboxes.h"
#include "recipients/SameValues.h"
#include "recipients/WordsBeside.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <utility>
#include <vector>

namespace {

constexpr size_t LongestLetter = 1'000'000; // a list may have a million rows

std::string_view TakeLine(std::string_view &text) {
  // The last line has no line break: find gives npos, substr takes the rest, and min keeps
  // remove_prefix within the text. A blank line comes back empty as well, so callers must look at
  // `text` to know the end.
  const std::string_view line = text.substr(0, text.find('\n'));
  text.remove_prefix(std::min(line.size() + 1, text.size()));
  return TrimView(line);
}

/// "Name;Email;Newsletter?" above "Ann;ann@x.example;no".
bool NamesColumnsOf(std::string_view header, std::string_view row) {
  return std::ranges::any_of(std::string_view(";,|"), [&](char separator) {
    const auto count = std::ranges::count(header, separator);
    const auto isKnown = [](const std::string &name) {
      return TDataContents::FromHeader(Trim(name)) != ContentKind::None;
    };
    // One heading that is known is enough, as long as header and row have the same number of
    // separators.
    return count > 0 && count == std::ranges::count(row, separator) &&
           std::ranges::any_of(StringToList(header, separator), isKnown);
  });
}

/// Each line has as many signs between its values.
bool HasColumns(std::string_view text) {
  const auto isOfColumns = [&](char separator) {
    std::ptrdiff_t columns = 0, lines = 0;
    bool hasHeader = false;
    for (std::string_view rest = text; !rest.empty();) {
      const std::string_view line = TakeLine(rest);
      if (line.empty()) continue;
      const auto signs = std::ranges::count(line, separator), addresses = std::ranges::count(line, '@');
      if (lines++ == 0) {
        columns = signs;
        hasHeader = addresses == 0;
      }
      const bool isSentence = separator == ',' && line.find(", ") != line.npos,
                 arePeople = addresses > std::max<std::ptrdiff_t>(1, columns - 1) || line.find('<') != line.npos ||
                             (columns == 1 && line.find('@') > line.find(separator)); // "Anne Martin; anne@x.example"
      if (signs == 0 || signs != columns || isSentence || (arePeople && !hasHeader)) return false;
    }
    // A single line with separators proves no columns.
    return lines > 1;
  };
  return isOfColumns(';') || isOfColumns('|') || isOfColumns(',');
}

/// Nothing but people as mail programs write them, below the name of their column.
bool IsColumnOfPeople(std::string_view text) {
  std::string_view first;
  while (first.empty() && !text.empty()) first = TakeLine(text);
  if (TDataContents::FromHeader(first) == ContentKind::Email) return true;
  if (first.ends_with(':') || first.find('@') != first.npos || !AreHarmless(first)) return false;
  // Below a heading that isn't known, each line that isn't blank needs exactly one address; one
  // line of other text makes it a letter.
  while (!text.empty())
    if (const std::string_view line = TakeLine(text); std::ranges::count(line, '@') != (line.empty() ? 0 : 1))
      return false;
  return true;
}

/// With tabs or signs between its values, or below the names of its columns.
bool IsTable(std::string_view text) {
  std::string_view before;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = TakeLine(rest);
    if (line.find('\t') != line.npos) return true;
    if (line.find('@') != line.npos) {
      if (NamesColumnsOf(before, line)) return true;
      // Only the last line with text above the first address can be its header, so the search ends
      // here. The check below still finds tabs further down.
      break;
    }
    if (!line.empty()) before = line;
  }
  return text.find('\t') != text.npos || HasColumns(text);
}

/// "Anne Martin    anne@x.example    Ulm" on each line, or below headings. Empty for any other text.
std::string ColumnsBetweenBlanks(std::string_view text) {
  std::string rows;
  std::ptrdiff_t columns = 0;
  for (const std::string &line : ParseTokens(text, "\r\n")) {
    if (std::ranges::count(line, '@') > 1) return "";
    std::string row;
    std::ptrdiff_t count = 0;
    for (size_t at = 0; at < line.size(); ++count) {
      const size_t end = std::min(line.find("  ", at), line.size());
      row += (count ? "\t" : "") + line.substr(at, end - at);
      at = std::min(line.find_first_not_of(' ', end), line.size());
    }
    // A line with one value and no address may stand between the rows once the number of columns
    // is known. Any other line that differs from it makes the whole text no table.
    const bool isAlone = columns && count == 1 && line.find('@') == line.npos; // of one value
    if (!isAlone && (count < 2 || (columns && count != columns))) return "";
    columns = std::max(columns, count);
    rows += row + "\n";
  }
  // Without headings two columns are not enough: a name and an address with some blanks between
  // them may as well stand in a letter.
  const bool hasHeadings = rows.substr(0, rows.find('\n')).find('@') == rows.npos;
  return rows.find('@') != rows.npos && (hasHeadings || columns > 2) ? rows : "";
}

/// Hilde in "On 3 January Hilde <hilde@x.example> wrote:", as programs put it above what somebody answers.
std::string_view WithoutAnswerLine(std::string_view line) {
  if (!line.ends_with(':') || std::ranges::count(line, '@') != 1) return line;
  for (const std::string_view verb : {"schrieb ", "wrote:", "a écrit", "escribió:"}) {
    const size_t at = line.find(verb);
    if (at == line.npos) continue;
    const size_t from = verb.ends_with(' ') ? at + verb.size() : line.rfind(',', at) + 1,
                 end = verb.ends_with(' ') ? line.size() - 1 : at;
    return TrimView(line.substr(from, end - from));
  }
  return line;
}

/// "To unsubscribe from this group, click here": what a mail has at its end.
bool OffersLink(std::string_view words) {
  return std::ranges::any_of(std::array{"click", "klick", "clique", "clic ", "http", "www."},
                             [&](const char *way) { return PosFromNoCase(way, words) != words.npos; });
}

/// "ann.x.example", "ann (at) x.example": somebody's, and no word.
bool IsMistypedAddress(std::string_view line) {
  const size_t dot = line.find('.');
  // Something must follow the first dot, so "Thanks." is a word with its full stop, while
  // "ann.x.example" counts.
  const bool isWord = line.find(' ') == line.npos && dot != line.npos && dot + 1 < line.size();
  return isWord || line.find("(at)") != line.npos || line.find("[at]") != line.npos;
}

/// "Bob Hill", "Lyon": no sentence.
bool AreCapitalized(std::string_view words) {
  return std::ranges::all_of(ParseTokens(words, " ,;()"),
                             [](const std::string &word) { return LowerText(word) != word || AreHarmless(word); });
}

/// "Hola Marta, te paso los que faltan en la lista del club:" says nothing of the people below.
bool IsIntroduction(std::string_view line) {
  // Blanks around the list and around the word that is sought let only whole words match: "grup"
  // isn't found in "grupo". Both sides are folded, so new words may be added here with their
  // accents.
  static const std::string known =
      " " +
      FoldText("i'm i am sending you from of at our my te os le paso mando envío que faltan en del de con "
               "ich schicke dir euch noch fehlen von vom aus dem kurs je t'envoie vous envoie qui manquent du des "
               "club clubs verein vereins association asociación fair feria messe foire course curso cours "
               "workshop taller atelier event evento veranstaltung événement party fiesta fest fête concert "
               "concierto konzert class clase klasse classe group grupo gruppe groupe team equipo équipe meeting "
               "reunión treffen réunion school escuela schule école trip viaje ausflug spring summer autumn winter "
               "primavera verano otoño invierno frühling sommer herbst printemps été automne hiver") +
      " ";
  const auto isKnown = [](const std::string &word) {
    return AreHarmless(word) || known.find(" " + FoldText(word) + " ") != known.npos;
  };
  // Each part between commas has to pass by itself, either as a greeting with names or with
  // nothing but known words. One unknown word is enough for the line to be read as a heading that
  // may say something.
  return line.ends_with(':') && std::ranges::all_of(ParseTokens(line, ",:"), [&](const std::string &part) {
           return (IsClosing(Trim(part)) && AreCapitalized(part)) ||
                  std::ranges::all_of(ParseTokens(part, " "), isKnown);
         });
}

/// "Un abrazo, Sole", "Sent from my phone".
bool AreRegards(std::string_view line) {
  constexpr size_t longest = 3; // names
  const size_t end = std::min(line.find_first_of(",!"), line.size());
  const std::string first(line.substr(0, end)), rest(line.substr(end));
  const bool isGreeting = AreHarmless(first.substr(0, first.find(' '))); // "Hello Ann has died"
  // "Un abrazo, Sole" is divided at the comma: the first part has to be a closing, and the rest at
  // most three capitalized names. The whole line is asked for a "no" as well, so that one in the
  // same line isn't passed over as regards.
  return (AreHarmless(first) || (IsClosing(first) && !isGreeting)) && AreCapitalized(rest) &&
         ParseTokens(rest, " ,!").size() <= longest && !MayBeNo(std::string(line));
}

/// What a line without an address says: each of its parts counts.
Beside ReadSentence(std::string_view line) {
  Beside all = Beside::Nothing;
  for (const std::string &part : ParseTokens(line, ",;"))
    for (const std::string &words : AreHarmless(part) ? std::vector<std::string>() : ParseTokens(part, ".!?:()[]"))
      if (const Beside kind = ReadWords(words, ""); kind != Beside::Nothing && all != Beside::Note) all = kind;
  return all;
}

bool HasRemark(std::string_view text) {
  return std::ranges::any_of(ParseTokens(text, "\r\n"),
                             [](const std::string &line) { return ReadSentence(line) == Beside::Note; });
}

// The constructor reads the whole text, and `People` is the result. Kept lines are views into that
// text, so it has to outlive the reading. A label for people without an address raises an error if
// others were found, since somebody would be lost silently.
class TLetter {
public:
  explicit TLetter(std::string_view text) : isShort_(text.size() <= LongestLetter) {
    const size_t last = text.rfind('@');
    for (std::string_view rest = text; !rest.empty();) {
      // The difference is where the line begins. If the last '@' is at 40, a line from 52 on is
      // below all people, while the line with that '@' begins at 40 or before and is not.
      isBelow_ = text.size() - rest.size() > last;
      Read(TakeLine(rest));
    }
    // The last paragraph needs no blank line after it, yet must be closed before NoteRemarks looks
    // it up.
    EndParagraph();
    if (!isHeadingUsed_) Add(forAll_, heading_);
    // This has to come before NoteRemarks, which adds entries to `People` for those without an
    // address.
    if (!unaddressed_.empty() && !People.empty())
      throw ETovarelle(LocFormat("qsImportWithoutAddress", Characters(unaddressed_, 0, 60)));
    NoteRemarks();
  }
  std::vector<TMailbox> People;

private:
  // A range of `People` by index, with `End` behind the last one; both are equal when the
  // paragraph names nobody.
  struct TParagraph {
    size_t Begin, End;
    std::string Remark;
  };
  // A line without an address, kept until all people are known, as it may speak of somebody
  // further down.
  struct TWords {
    std::string_view Line;
    size_t Paragraph;
    bool IsName, IsSignature;
  };

  static void Add(std::string &note, std::string_view words) {
    constexpr size_t longest = 300;
    // Words that the note already contains are left out, also as a part: "left" adds nothing to
    // "has left". From 300 characters on a note takes nothing more.
    if (!words.empty() && note.size() < longest && note.find(words) == note.npos)
      note.append(note.empty() ? "" : "; ").append(words);
  }

  void EndParagraph() {
    // Details that are still open belong to the last person of this paragraph; if it has none,
    // they are dropped.
    if (People.size() > begin_) AddDetails(People.back());
    details_.clear();
    paragraphs_.push_back({begin_, People.size(), ""});
    begin_ = People.size();
    isContinued_ = false;
    // A heading right above its people ends with their paragraph. If a blank line came between
    // them, it was unused at that line and is marked as apart, and then holds for all paragraphs
    // until the next heading. So this check has to come before the mark is set.
    if (isHeadingUsed_ && !isHeadingApart_) heading_.clear();
    isHeadingApart_ |= !isHeadingUsed_; // blank lines stand between all of them, perhaps
  }

  void AddDetails(TMailbox &person) {
    Add(person.Details, details_);
    details_.clear();
  }

  void Read(std::string_view line) {
    // A bare address can take the short way only while no heading, details or unfinished sentence
    // wait for it.
    if (heading_.empty() && details_.empty() && !isContinued_ && IsEmail(line)) { // of a long list
      People.push_back({std::string(line), "", ""});
      return;
    }
    // Bullets may stand one behind another. The loop ends when WithoutBullet returns a view with
    // the same beginning.
    for (std::string_view item = WithoutBullet(line); item.data() != line.data(); item = WithoutBullet(line))
      line = item;
    if (line.empty()) return EndParagraph();
    const MailLabel label = TakeMailLabel(line);
    isLetter_ |= label != MailLabel::None;
    // A label with nothing behind it isn't a blank line and must not end the paragraph.
    if (label == MailLabel::Other || line.empty()) return;
    if (line.find('@') != line.npos) ReadPeople(WithoutAnswerLine(line));
    else if (label == MailLabel::People) unaddressed_ = line;
    else ReadWithoutAddress(line);
  }

  void ReadPeople(std::string_view line) {
    const size_t begin = People.size();
    // A sentence goes on when the line before ended with a comma or an "and", or when this one
    // begins with "and". Otherwise its note starts anew.
    if (!isContinued_ && !IsAnd(line.substr(0, line.find(' ')))) {
      sentence_ = begin;
      sentenceNote_.clear();
    }
    const std::string note = ReadMailboxes(line, People);
    // Details between two lines of people go to the person before, unless they stand ahead of
    // their people or nobody precedes in this paragraph; then the first new one gets them.
    AddDetails(People[areDetailsAhead_ || begin == begin_ ? begin : begin - 1]);
    const bool isFirstNote = sentenceNote_.empty();
    Add(sentenceNote_, note);
    for (size_t i = isFirstNote ? sentence_ : begin; i < People.size() && !sentenceNote_.empty(); ++i)
      if (People[i].Note.empty()) People[i].Note = sentenceNote_;
    for (size_t i = begin; i < People.size(); ++i) Add(People[i].Note, heading_);
    isHeadingUsed_ = true;
    isContinued_ = line.ends_with(',') || IsAnd(line.substr(line.rfind(' ') + 1));
    // Words with a colon at the end may also be said of those below, so they become the next
    // heading.
    if (line.ends_with(':') && !note.empty()) SetHeading(note);
  }

  void SetHeading(std::string words) {
    // A heading that nobody stood under isn't lost: it goes to everyone. Empty words mean that
    // there is no heading, which counts as used.
    if (!isHeadingUsed_) Add(forAll_, heading_);
    isHeadingUsed_ = words.empty();
    isHeadingApart_ = false;
    heading_ = std::move(words);
  }

  void ReadWithoutAddress(std::string_view line) {
    isContinued_ = false;
    isFooter_ |= isBelow_ && line == "--";
    // Below the last address, all that follows "--" is skipped, and so is a line that offers a
    // link, as it would otherwise be noted for the people.
    if (isBelow_ && (isFooter_ || OffersLink(line))) return;
    const ContentKind column = TDataContents::FromHeader(line);
    if (People.empty() && (column == ContentKind::Email || column == ContentKind::LastName)) return;
    const Beside kind = ReadSentence(line);
    if (IsIntroduction(line)) return SetHeading("");
    if (line.ends_with(':')) return SetHeading(kind == Beside::Note ? TrimRightChars(line, " :") : "");
    const bool isHarmless = kind == Beside::Nothing || (isBelow_ && AreRegards(line)) ||
                            (kind == Beside::Name && AreHarmless(line.substr(0, line.find_first_of(" ,"))));
    if (isHarmless && line.find_first_of("0123456789") == line.npos) {
      isLetter_ = true;
      isSignedOff_ |= isBelow_;
    } else if (isHarmless && !isSignedOff_) { // "04109 Leipzig"
      // The first detail decides for those that follow. If "04109 Leipzig" stands above the first
      // address of its paragraph, a town after the first person belongs to the second. Below the
      // last address nobody is left to come, so it goes back to the person before.
      if (details_.empty()) areDetailsAhead_ = People.size() == begin_ || (areDetailsAhead_ && !isBelow_);
      Add(details_, line);
    }
    // After the regards, capitalized lines belong to whoever signs and say nothing of the people.
    if (isHarmless || (isSignedOff_ && AreCapitalized(line))) return;
    const bool isSignature = isBelow_ && isLetter_ && line.find(' ') == line.npos;
    // The size of `paragraphs_` is the index that the open paragraph gets when EndParagraph adds
    // it.
    others_.push_back({line, paragraphs_.size(), kind == Beside::Name, isSignature});
  }

  /// Those whose first names stand in the line; none when it may speak of somebody else, too.
  std::vector<size_t> NamedIn(std::string_view line) const {
    std::vector<size_t> named;
    // Each first name is compared with all people, which would take too long in a huge text.
    if (!isShort_) return named;
    bool isInName = false; // "Dave Reed"
    for (const std::string &word : ParseTokens(line, " ,.;:!?()\"'")) {
      if (IsAnd(word)) return {};
      const bool isFirst = !isInName && BeginsWithFirstName(word);
      // Capitalized words after a first name belong to it, so "Reed" isn't sought as another
      // person.
      isInName = isFirst || (isInName && LowerText(word) != word);
      if (!isFirst) continue;
      const size_t before = named.size();
      for (size_t i = 0; i < People.size(); ++i)
        if (PosFromNoCase(word, People[i].Name) != std::string::npos || IsInAddress(word, People[i].Address))
          named.push_back(i);
      // A first name that fits nobody means that the line speaks of somebody else, so those found
      // before are dropped, too.
      if (named.size() == before) return {};
    }
    return named;
  }

  void NoteRemarks() {
    // Kept apart until the end, so that no name is sought among them and no remark for all is
    // added to them.
    std::vector<TMailbox> unaddressed;
    for (const TWords &other : others_) {
      const std::vector<size_t> named = NamedIn(other.Line);
      if (other.IsName) {
        // A line with nothing but a name completes the one person whose address fits it. If it
        // fits nobody, it becomes an entry of its own, unless it looks like the signature.
        if (named.size() == 1 && People[named[0]].Name.empty()) People[named[0]].Name = other.Line;
        else if (named.empty() && !other.IsSignature) unaddressed.push_back({std::string(other.Line), "", ""});
        continue;
      }
      const bool isAddress = IsMistypedAddress(other.Line);
      std::string words(other.Line);
      if (UnWrap(words, '(', ')')) words = Trim(words);
      for (const size_t i : named) Add(People[i].Note, words);
      if (!named.empty()) continue;
      // What looks like a person or a mistyped address gets a row of its own, so that somebody
      // sees it.
      if (isAddress || AreCapitalized(other.Line) || BeginsWithFirstName(other.Line))
        unaddressed.push_back({std::string(other.Line), "", ""});
      TParagraph &paragraph = paragraphs_[other.Paragraph];
      // A remark holds for the people of its paragraph, or for everyone if that has none. A
      // mistyped address is no remark.
      if (!isAddress) Add(paragraph.Begin < paragraph.End ? paragraph.Remark : forAll_, words);
    }
    for (const TParagraph &paragraph : paragraphs_)
      for (size_t i = paragraph.Begin; i < paragraph.End; ++i) Add(People[i].Note, paragraph.Remark);
    for (TMailbox &person : People) Add(person.Note, forAll_);
    std::ranges::move(unaddressed, std::back_inserter(People));
  }

  std::vector<TParagraph> paragraphs_;
  std::vector<TWords> others_;
  size_t begin_ = 0, sentence_ = 0; // the first person of the paragraph, and of the sentence
  // The note of the present sentence, the heading above, what holds for everyone, and details that
  // wait for their person.
  std::string sentenceNote_, heading_, forAll_, details_;
  bool areDetailsAhead_ = false; // of those who stand below
  std::string_view unaddressed_;
  bool isShort_, isBelow_ = false, isFooter_ = false, isLetter_ = false, isSignedOff_ = false, isContinued_ = false;
  bool isHeadingUsed_ = true, isHeadingApart_ = false;
};

std::string RowsOf(const std::vector<TMailbox> &people, bool areNamesDivided) {
  const bool haveNames = std::ranges::any_of(people, [](const TMailbox &one) { // or signs that stand between columns
    return !(one.Name + one.Details).empty() || (one.Address + one.Note).find_first_of(",;|") != std::string::npos;
  });
  // Details make `haveNames` true as well, so their column never comes without the header and the
  // column of names.
  const bool haveDetails = std::ranges::any_of(people, [](const TMailbox &one) { return !one.Details.empty(); });
  std::string rows;
  if (haveNames) rows = "Email\t" + TDataContents::NameFromContent(ContentKind::LastName);
  if (haveNames && areNamesDivided) rows += "\t" + TDataContents::NameFromContent(ContentKind::FirstName);
  if (haveDetails) rows += "\t" + Loc("qsWordsColumn");
  if (haveNames) rows += "\n";
  for (const auto &[address, name, note, details] : people) {
    // An undivided name goes into the column of last names as a whole.
    const TNameParts parts = areNamesDivided ? DividedName(name) : TNameParts{"", name};
    rows += note.empty() ? address : CellWithNote(address, note);
    if (haveNames) rows.append("\t").append(parts.Last);
    if (haveNames && areNamesDivided) rows.append("\t").append(parts.First);
    if (haveDetails) rows.append("\t").append(details);
    rows += "\n";
  }
  return rows;
}

/// Some programs align the names above a mail, and some put no usual blanks there.
std::string WithPlainBlanks(std::string_view text) {
  // From the inside out, "To:", a blank and a tab lose the blank, and then the tab becomes a
  // blank. Tabs after a colon would otherwise make IsTable take a letter for a table.
  return Replace(Replace(Replace(text, "\u00A0", " "), ": \t", ":\t"), ":\t", ": ");
}

/// Its names of columns and its rows, without a greeting above and regards below; empty when more is said there.
std::string_view TableOfLetter(std::string_view text) {
  const size_t first = text.find('@');
  if (text.find('\t') != text.npos || first == text.npos) return text;
  const size_t row = text.rfind('\n', first) + 1, last = std::min(text.find('\n', text.rfind('@')), text.size());
  const std::string_view above = TrimView(text.substr(0, row));
  const size_t header = above.rfind('\n') + 1;
  if (!NamesColumnsOf(TrimView(above.substr(header)), text.substr(row, text.find('\n', row) - row))) return text;
  // `above` is a view into `text`, so the distance of their beginnings gives the place of the
  // header even after trimming.
  const size_t begin = static_cast<size_t>(above.data() - text.data()) + header;
  // A remark outside the table would be lost with it. The empty result lets PeopleOfMail read all
  // of it as a letter.
  if (HasRemark(text.substr(0, begin)) || HasRemark(text.substr(last))) return "";
  return text.substr(begin, std::min(last + 1, text.size()) - begin);
}

} // namespace

std::string RowsOfLetter(std::string_view text) {
  if (text.find('@') == text.npos) return "";
  const std::string mail = WithPlainBlanks(text);
  bool isLetter = false;
  for (std::string_view rest = mail; !isLetter && !rest.empty();) {
    const std::string_view line = TakeLine(rest);
    const auto addresses = std::ranges::count(line, '@');
    // Signs of a letter: two addresses in one line, a '<' before the address, or a line without an
    // address that ends with a colon.
    isLetter = addresses > 1 || (addresses && line.find('<') < line.find('@')) || (!addresses && line.ends_with(':'));
  }
  if (!isLetter || IsTable(mail) || IsColumnOfPeople(mail)) return "";
  return RowsOf(TLetter(mail).People, false);
}

std::string PeopleOfMail(std::string_view text, bool areNamesDivided) {
  if (text.find('@') == text.npos) return std::string(text);
  const std::string mail = WithPlainBlanks(text);
  if (std::string columns = ColumnsBetweenBlanks(mail); !columns.empty()) return columns;
  if (IsTable(mail))
    if (const std::string_view table = TableOfLetter(text); !table.empty()) return std::string(table);
  return RowsOf(TLetter(mail).People, areNamesDivided);
}
