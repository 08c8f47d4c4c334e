/*
 * Judges addresses with FindEmailError, and mends them by trial: a changed text counts when
 * IsEmail accepts it, otherwise the typed one comes back. Both correcting functions run through
 * Corrected, which drops invisible characters, puts domains into their ASCII form, lets
 * CorrectedAscii look for a complete address or mend slips, and at the end looks for swapped
 * letters in the names of known providers. The list functions split text with FillTestEmails and
 * gather valid entries in a map by lower-case form, which sorts them and removes duplicates. Sizes
 * are bytes of UTF-8, but the position of a fault is told in characters.
 */
#include "shared/Emails.h"
#include "base/Utf8.h"
#include "engine/blocks/CharTables.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>
#include <unicode/uchar.h>
#include <unicode/uidna.h>

namespace {

constexpr size_t npos = std::string_view::npos;
constexpr uint32_t HostCharacters = cbLower | cbUpper | cbDigit | cbDot | cbDash;
constexpr uint32_t UserCharacters = cbLower | cbUpper | cbDigit | cbMailSpecial;

// An "@" between double quotes belongs to the user part: in "a@b"@x.fr, quotes included, the
// result is 5 and not 2. Behind a quote that is left open no "@" counts.
size_t FindAt(std::string_view address) {
  bool quoted = false;
  for (size_t at = 0; at < address.size(); ++at) {
    if (address[at] == '"') quoted = !quoted;
    if (address[at] == '@' && !quoted) return at;
  }
  return npos;
}

// Between double quotes all is allowed but control characters: a line end would begin another header line.
size_t FindRefused(std::string_view text, uint32_t allowed, bool mayBeQuoted) {
  bool quoted = false;
  for (size_t at = 0; at < text.size(); ++at) {
    if (mayBeQuoted && text[at] == '"') quoted = !quoted;
    // The cast matters: as a signed char, a byte of "é" would be negative and pass for a control
    // character. The quote that closes is looked up in the table, since quoted is false again by
    // then.
    if (static_cast<uint8_t>(text[at]) < ' ' || (!quoted && !CharClassTable.Has(text[at], allowed))) return at;
  }
  return npos;
}

int CharacterNumber(std::string_view text, size_t at) {
  return 1 + static_cast<int>(std::count_if(text.begin(), text.begin() + at,
                                            [](char c) { return (static_cast<uint8_t>(c) & 0xC0) != 0x80; }));
}

// Valid, and nothing in it that a correction would touch.
bool IsPlainEmail(std::string_view address) {
  // IsEmail stands first because front() and back() need a text that is not empty. It asks for
  // some dot in the domain and no more, so doubled dots and dots at the ends are looked for here.
  return IsEmail(address) && address.find_first_of("\"'/") == npos && address.find("..") == npos &&
         address.find(".@") == npos && address.find("@.") == npos && address.front() != '.' && address.back() != '.' &&
         !BeginsNoCase(address, "www.");
}

/// '"ann"@x.example' is the mailbox of "ann": quotes and backslashes say nothing of their own. Empty when they are needed.
std::string WithoutNeedlessQuotes(std::string_view address) {
  const size_t at = FindAt(address);
  if (at == npos || address.find('"') == npos || !IsEmail(address)) return "";
  std::string user;
  for (size_t i = 0; i < at; ++i) {
    if (address[i] == '"') continue;
    // A backslash gives way to the character behind it, which is kept as it is. One directly
    // before the "@" has nothing to protect, and the quotes then stay.
    if (address[i] == '\\' && ++i == at) return "";
    user += address[i];
  }
  // Settled before the next line appends the domain to user, as these tests are about the user
  // part alone. "a..b" needs its quotes, for without them the dots would be taken for a slip.
  const bool isPlain =
      !user.starts_with('.') && !user.ends_with('.') && user.find("..") == npos && user.find('"') == npos;
  const std::string plain = user.append(address.substr(at));
  return isPlain && IsEmail(plain) ? plain : "";
}

constexpr std::string_view Wrapping = " \"'<>()[]";

// Cells of other people's lists may have any length.
constexpr size_t longestAddress = 320, longestTypo = 1000;

/// Addresses that need no correction, wherever they stand in the text.
std::vector<std::string_view> CompleteAddresses(std::string_view text) {
  // The views point into text, which must outlive them. SurplusOf finds out from such a pointer
  // where the address stands.
  std::vector<std::string_view> addresses;
  const std::string ends = std::string(Wrapping) + ",;/|";
  while (!text.empty()) {
    std::string_view word = text.substr(0, text.find_first_of(ends));
    // The separator goes with its word; behind the last word there is none, hence the limit.
    text.remove_prefix(std::min(word.size() + 1, text.size()));
    while (word.ends_with('.')) word.remove_suffix(1);
    if (word.size() <= longestAddress && IsEmail(word)) addresses.push_back(word);
  }
  return addresses;
}

// Beside letters, digits, dots and dashes. Others may stand there too, but people put them between an address and a note.
constexpr std::string_view SignsOfUsers = "#$%&'+~";

/// Chinese and Japanese words have no blanks around them.
bool IsBesideAddresses(char32_t character) {
  constexpr char32_t firstOfEastAsia = 0x2E80;
  if (character < 0x80)
    return !u_isalnum(static_cast<UChar32>(character)) &&
           (std::string(SignsOfUsers) + "._-@").find(static_cast<char>(character)) == npos;
  // "ü" stays with its word, and so does a combining accent, which is a character of its own
  // behind the letter. A long dash or a no-break blank is neither, and parts words.
  const auto letter = static_cast<UChar32>(character);
  return character >= firstOfEastAsia || (!u_isalnum(letter) && !u_getCombiningClass(letter));
}

// Digits count too. EmailsBesideNote takes the letters of the addresses from those of the whole
// text, and what is left over belongs to the words beside them.
std::ptrdiff_t CountLetters(std::string_view text) {
  std::ptrdiff_t count = 0;
  for (const char *at = text.data(), *end = at + text.size(); at < end;)
    count += u_isalnum(static_cast<UChar32>(NextCharacter(at, end))) != 0;
  return count;
}

/// "müller.example" as mail servers know it: "xn--mller-kva.example".
std::string AsciiDomain(std::string_view domain) {
  if (IsAscii(domain)) return LowerText(domain);
  UErrorCode error = U_ZERO_ERROR;
  // Opened at the first domain that is not ASCII, and kept for later calls. Nontransitional means
  // that "ß" stays a letter of its own and does not become "ss".
  static const UIDNA *const names = uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &error);
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  std::string ascii(longestAddress, '\0');
  const int length = uidna_nameToASCII_UTF8(names, domain.data(), static_cast<int>(domain.size()), ascii.data(),
                                            static_cast<int>(ascii.size()), &info, &error);
  // error tells of the call, such as a result too long for the 320 bytes of the buffer;
  // info.errors tells of the domain, such as an empty label. After either the result is empty,
  // which is no valid domain, so callers drop the address or keep the letters as typed.
  if (U_FAILURE(error) || info.errors) return "";
  ascii.resize(static_cast<size_t>(length));
  return ascii;
}

// What may be done with the text beside an address: None leaves the way open for mending slips,
// Harmless allows dropping it, and Doubtful hands the whole text back unmended.
enum class Surplus { None, Harmless, Doubtful };

/// "Anne Martin", and no note such as "unsubscribed", which also stands beside addresses. What mail programs put before an
/// address is a name, unless it reads like a note; behind it people write what they want, so that the address must know it.
bool IsNameOf(std::string_view address, std::string_view words, bool isBefore) {
  constexpr std::string_view refusals[] = {
      "abgemeldet",  "abmelden",     "abbestellt",  "kein",       "keine",        "werbung",   "nein",
      "nicht",       "no",           "non",         "not",        "stop",         "opt-out",   "desinscrit",
      "desinscrite", "desabonne",    "desabonnee",  "publicite",  "unsubscribed", "deceased",  "verstorben",
      "decede",      "decedee",      "baja",        "borrar",     "publicidad",   "fallecido", "fallecida",
      "remove",      "delete",       "unsubscribe", "loschen",    "loscht",       "entfernen", "entfernt",
      "streichen",   "streicht",     "austragen",   "supprimer",  "supprimez",    "retirer",   "retirez",
      "enlever",     "enlevez",      "borren",      "borrad",     "borra",        "borre",     "quitar",
      "quiten",      "quitad",       "quite",       "eliminar",   "eliminen",     "eliminad",  "elimine",
      "quita",       "elimina",      "sacar",       "saquen",     "supprime",     "retire",    "enleve",
      "desinscrire", "desinscrivez", "desabonner",  "desabonnez", "losche",       "entferne",  "streiche",
      "removed",     "deleted"};
  if (!isBefore && words.find('?') != npos) return false; // somebody is to look at it
  constexpr size_t longestParticle = 3;                   // "von", "de"
  // "MAIL" in "ann@gmail.example" says nothing of Ann.
  constexpr size_t longestGeneric = 4;
  const std::string owner = FoldText(address), user = owner.substr(0, owner.find('@'));
  bool hasCapital = false, isKnown = false;
  for (const std::string &word : ParseTokens(words, std::string(Wrapping) + ",;.:!")) {
    const std::string folded = FoldText(word);
    if (std::ranges::find(refusals, folded) != std::end(refusals)) return false;
    const bool isCapital = LowerText(word) != word,
               isInAddress = folded.size() >= longestParticle &&
                             (folded.size() > longestGeneric ? owner : user).find(folded) != npos;
    if (!isCapital && !isInAddress && word.size() > longestParticle) return false;
    hasCapital |= isCapital;
    isKnown |= isInAddress;
  }
  return isKnown || (isBefore && hasCapital);
}

/// What stands beside the only address of a text. "anna@site.co m" lacks the end of its domain, "jean dupont@site.com"
/// and "Dupont,jean@site.com" may be one name or two: taken out or joined, they could be somebody else's.
Surplus SurplusOf(std::string_view text, std::string_view address, bool mayHaveRemark) {
  constexpr size_t longestEnd = 3; // of a domain
  // address must be a view into text itself, since its place comes from the distance between the
  // two pointers. An equal text elsewhere in memory would not do.
  const std::string_view before = text.substr(0, static_cast<size_t>(address.data() - text.data())),
                         after = text.substr(before.size() + address.size());
  const auto isBlank = [](std::string_view rest) {
    return rest.find_first_not_of(std::string(Wrapping) + ",;.") == npos;
  };
  if (isBlank(before) && isBlank(after)) return Surplus::None;
  const bool isWrapped = !before.empty() && !after.empty() && (before.back() == '<' || before.back() == '(') &&
                         (after.front() == '>' || after.front() == ')');
  const size_t words = after.find_first_not_of(",;");
  const bool isApart =
      isBlank(before) && words != npos && after[words] == ' ' && TrimView(after.substr(words)).size() > longestEnd;
  const bool isName =
      (isBlank(before) || IsNameOf(address, before, true)) && (isBlank(after) || IsNameOf(address, after, false));
  return (isWrapped || isApart) && (mayHaveRemark || isName) ? Surplus::Harmless : Surplus::Doubtful;
}

void RestoreAt(std::string &address) {
  constexpr std::string_view typed = "à";
  const size_t at = address.rfind(typed);
  const bool isWord = at == npos || at == 0 || address[at - 1] == ' ' || address.substr(at + typed.size(), 1) == " ";
  if (!isWord && address.find('@') == npos) address.replace(at, typed.size(), "@");
}

// A blank between words of the user part stays, and with it the fault: joining "Ann ann@site.com" would
// make the address of somebody else.
void RemoveBlanks(std::string &address) {
  const size_t at = FindAt(address);
  if (at == npos) return;
  // A trimmed copy: no blank is first or last in it, so the two neighbours read below exist, and
  // giving up half way leaves address untouched.
  std::string domain = Trim(address.substr(at + 1));
  for (size_t blank = 0; (blank = domain.find(' ', blank)) != npos;) {
    // A run of blanks is judged as one, by the characters on its two sides. "site . fr" closes up
    // in two steps, "site. fr" and "site.fr".
    const size_t next = domain.find_first_not_of(' ', blank);
    const bool isAtDot = domain[blank - 1] == '.' || domain[next] == '.';
    if (!isAtDot) return; // "firma west.example" may be "firma-west.example": nobody knows
    domain.erase(blank, next - blank);
  }
  address = Trim(address.substr(0, at)) + "@" + domain;
}

/// "müller" writes himself "mueller", and "muller" is somebody else: these letters are more than an accent.
bool HasLetterOfItsOwn(std::string_view address) {
  constexpr std::string_view letters[] = {"ä", "ö", "ü", "å", "ø", "ñ", "Ä", "Ö", "Ü", "Å", "Ø", "Ñ"};
  return std::any_of(std::begin(letters), std::end(letters),
                     [&](std::string_view letter) { return address.find(letter) != npos; });
}

void RestoreLastDot(std::string &address) {
  const size_t slash = address.rfind('/');
  // One or two characters must follow the slash. In "ann@site/fr" it is at 8, and 8 + 3 reaches
  // the length of 11, so it becomes a dot; "ann@site/com" and a slash at the very end stay.
  if (slash != npos && slash + 3 >= address.size() && slash + 1 < address.size()) address[slash] = '.';
}

// One kind of slip is mended at a time; false when there was none.
bool CorrectEmailAddress(std::string &address) {
  const std::string before = address;
  for (std::string_view prefix : {"mailto:", "www."})
    if (BeginsNoCase(address, prefix)) {
      address.erase(0, prefix.size());
      return true;
    }
  for (const auto &[wrong, right] : {std::pair(",", "."), {";", "."}, {"..", "."}, {".@", "@"}, {"@.", "@"}})
    if ((address = Replace(address, wrong, right)) != before) return true;
  while (address.starts_with('.')) address.erase(0, 1);
  while (address.ends_with('.')) address.pop_back();
  return address != before;
}

/// "Jan <jan@müller.example>" with the domain as mail servers know it. What may be a note behind an address stays.
std::string WithAsciiDomains(std::string_view text) {
  const std::string ends = std::string(Wrapping) + ",;/|";
  std::string ascii;
  while (!text.empty()) {
    // Up to the "@" and with it. Without one, npos is cut down to the last character, and the
    // whole rest is copied.
    const size_t at = std::min(text.find('@'), text.size() - 1) + 1;
    ascii += text.substr(0, at);
    text.remove_prefix(at);
    const std::string_view domain = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(domain.size());
    // A domain in ASCII is copied as it is. So is one with a character at which an address would
    // end, such as ":" or a Chinese letter, because a note may hang on it.
    bool isDomain = !IsAscii(domain) && domain.size() <= longestAddress;
    for (const char *next = domain.data(), *end = next + domain.size(); isDomain && next < end;)
      isDomain = !IsBesideAddresses(NextCharacter(next, end));
    const std::string known = isDomain ? AsciiDomain(domain) : "";
    ascii += known.empty() ? domain : known;
  }
  return ascii;
}

// Goes from the surest step to the boldest: a text that needs nothing, needless quotes, a complete
// address with words beside it, and last the mending of slips. Where a step finds a doubt the
// trimmed text comes back, so callers must ask IsEmail what they got.
std::string CorrectedAscii(std::string_view text, bool mayHaveRemark) {
  text = TrimView(text);
  if (IsPlainEmail(text)) return std::string(text);
  if (std::string plain = WithoutNeedlessQuotes(text); !plain.empty()) return plain;
  // complete holds views into this string, so it has to live as long as they do and stay
  // unchanged.
  const std::string unwrapped = Unquote(Replace(text, "\u00A0", " "));
  const std::vector<std::string_view> complete = CompleteAddresses(unwrapped);
  const std::string_view first = complete.empty() ? std::string_view() : complete[0];
  const bool areOne =
      std::all_of(complete.begin(), complete.end(), [&](std::string_view other) { return EqualNoCase(other, first); });
  const Surplus surplus = complete.empty() ? Surplus::None : SurplusOf(unwrapped, complete.back(), mayHaveRemark);
  if (!areOne || surplus == Surplus::Doubtful) return std::string(text);
  if (surplus == Surplus::Harmless) return std::string(first);
  if (text.size() > longestTypo) return std::string(text);

  // Quotes stay where the address is valid with them; otherwise they go, wherever they stand.
  std::string address = IsEmail(unwrapped) ? unwrapped : Replace(unwrapped, "\"", "");
  while (!address.empty() && address.find_first_of("<([") == 0) address.erase(0, 1);
  while (!address.empty() && address.find_last_of(">)]") == address.size() - 1) address.pop_back();
  const std::string_view domain = std::string_view(address).substr(std::min(address.rfind('@'), address.size()));
  if (std::any_of(domain.begin(), domain.end(), [](char c) { return static_cast<uint8_t>(c) >= 0x80; }))
    return std::string(text); // without its accents it is another owner's
  if (HasLetterOfItsOwn(address)) return std::string(text);
  // "à" must become "@" before Dessacentue takes the accents away, or an "a" would be left.
  // RemoveBlanks comes later as well, since it finds the domain by its "@".
  RestoreAt(address);
  RestoreLastDot(address);
  RemoveBlanks(address);
  address = Dessacentue(address);
  // With a quote still in it the address is left alone, as dots and commas count between quotes.
  // Otherwise ten rounds are the limit, with one kind of slip in each.
  if (address.find('"') == npos)
    for (int round = 0; round < 10 && CorrectEmailAddress(address); ++round) {
    }
  return IsEmail(address) ? address : std::string(text);
}

/// They come along from web pages and chats, and nobody sees what is wrong with such an address.
std::string WithoutInvisible(std::string_view text) {
  constexpr std::pair<char32_t, char32_t> invisible[] = {
      {0xAD, 0xAD}, {0x200B, 0x200F}, {0x202A, 0x202E}, {0x2060, 0x2069}, {0xFEFF, 0xFEFF}};
  std::string visible;
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    const char32_t character = NextCharacter(at, end);
    if (std::ranges::none_of(invisible,
                             [=](const auto &range) { return character >= range.first && character <= range.second; }))
      AppendCharacter(visible, character);
  }
  return visible;
}

/// "ann@gmial.com": two letters of a large provider's name are swapped, and nobody has a mailbox there.
std::string WithKnownProvider(std::string address) {
  // A name with a dot at its end is compared without regard to what follows, while "gmail.com"
  // must be the whole domain.
  constexpr std::string_view providers[] = {"gmail.com", "googlemail.", "hotmail.", "icloud.",
                                            "laposte.",  "outlook.",    "wanadoo.", "yahoo."};
  const std::string domain = EmailDomain(address);
  for (const std::string_view right : providers) {
    const std::string_view typed = std::string_view(domain).substr(0, right.size());
    // In "gmial.com" the first difference is at 2, where "ia" stands for "ai", and the rest
    // "l.com" agrees. Without a difference letter is the full length, and the first test below
    // stops before a character out of range is read.
    const auto letter = static_cast<size_t>(std::ranges::mismatch(typed, right).in2 - right.begin());
    const bool isSwapped = letter + 1 < typed.size() && typed[letter] == right[letter + 1] && typed[letter] != '.' &&
                           typed[letter + 1] == right[letter] && typed.substr(letter + 2) == right.substr(letter + 2);
    if (isSwapped && (right.ends_with('.') || typed == domain) && IsEmail(address))
      return address.replace(address.size() - domain.size(), right.size(), right);
  }
  return address;
}

std::string Corrected(std::string_view text, bool mayHaveRemark) {
  // text may point into this string until the end, so it must not be moved into a smaller scope.
  const std::string visible = IsAscii(text) ? "" : WithoutInvisible(text);
  if (!visible.empty()) text = visible;
  // The first try has its domains in ASCII and counts when it gives a valid address. The second
  // starts again from the letters as typed, so that a text that cannot be mended does not come
  // back with an "xn--" domain nobody wrote.
  if (!IsAscii(text) && text.size() <= longestTypo)
    if (std::string address = CorrectedAscii(WithAsciiDomains(text), mayHaveRemark); IsEmail(address))
      return WithKnownProvider(std::move(address));
  return WithKnownProvider(CorrectedAscii(text, mayHaveRemark));
}

// By lower-case form, as they were written.
using TAddresses = std::map<std::string, std::string>;

TAddresses ValidAddresses(std::string_view text) {
  TAddresses addresses;
  for (const std::string &entry : FillTestEmails(text, false))
    if (IsEmail(entry)) addresses.try_emplace(LowerText(entry), entry);
  return addresses;
}

std::string Joined(const TAddresses &addresses) {
  std::string text;
  for (const auto &[key, address] : addresses) text.append(text.empty() ? "" : ";").append(address);
  return text;
}

} // namespace

// The checks run in a fixed order and the first fault ends them. position may be null, and without
// a fault it keeps its old value.
EmailError FindEmailError(std::string_view address, int *position) {
  const auto fault = [&](EmailError error, size_t at) {
    if (position) *position = CharacterNumber(address, at);
    return error;
  };
  if (address.empty()) return fault(EmailError::Empty, 0);
  const size_t separator = FindAt(address);
  // Told as the place just behind the text: 4 for "ann".
  if (separator == npos) return fault(EmailError::NoAt, address.size());
  if (separator == 0) return fault(EmailError::NothingBeforeAt, 0);
  if (const size_t at = FindRefused(address.substr(0, separator), UserCharacters, true); at != npos)
    return fault(EmailError::CharacterBeforeAt, at);
  if (address.substr(0, separator) == "*") // everybody there, as people write it
    return fault(EmailError::CharacterBeforeAt, 0);
  const std::string_view domain = address.substr(separator + 1);
  // at counts from the beginning of the domain; the separator and one more make it a place in the
  // whole address.
  if (const size_t at = FindRefused(domain, HostCharacters, false); at != npos)
    return fault(EmailError::CharacterInDomain, separator + 1 + at);
  // The fault is put where the domain begins: 5 for "ann@site", and also for "ann@", whose domain
  // is empty.
  return domain.find('.') == npos ? fault(EmailError::DomainWithoutDot, separator + 1) : EmailError::None;
}

bool IsEmail(std::string_view address) { return FindEmailError(address) == EmailError::None; }

std::string CorrectEmail(std::string_view address) { return Corrected(address, false); }

std::string CorrectEmailWithNote(std::string_view address) { return Corrected(address, true); }

std::vector<std::string> EmailsBesideNote(std::string_view text) {
  std::string apart;
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    const char32_t character = NextCharacter(at, end);
    if (IsBesideAddresses(character)) apart += ' ';
    else AppendCharacter(apart, character);
  }
  std::vector<std::string> addresses;
  std::ptrdiff_t letters = CountLetters(text);
  for (std::string_view word : ParseTokens(apart, " ")) {
    const size_t at = word.find('@');
    if (at == npos || word.size() > longestAddress) continue;
    word = word.substr(0, word.find_first_of(std::string(SignsOfUsers) + "_@", at + 1));
    // Signs in front go, which moves the "@" forward. From here on at is out of date, and the "@"
    // is sought anew below.
    word.remove_prefix(std::min(word.find_first_not_of(std::string(SignsOfUsers) + ".-"), at));
    while (word.ends_with('.') || word.ends_with('-')) word.remove_suffix(1);
    std::string address = LowerText(word.substr(0, word.find('@') + 1)) + AsciiDomain(word.substr(word.find('@') + 1));
    if (!IsEmail(address)) continue;
    // Taken off before the look for duplicates, because an address that is repeated is no note
    // either.
    letters -= CountLetters(word);
    if (std::ranges::find(addresses, address) == addresses.end()) addresses.push_back(std::move(address));
  }
  if (addresses.size() < 2) return addresses;
  // FillTestEmails does not part entries at commas, so the comma between two mailboxes is turned
  // into ";".
  const std::vector<std::string> mailboxes = FillTestEmails(Replace(text, ">,", ">;"), true);
  return letters == 0 || std::ranges::all_of(mailboxes, IsEmail) ? std::vector<std::string>() : addresses;
}

std::vector<std::string> SeveralEmails(std::string_view text) {
  if (text.size() > longestTypo || std::ranges::count(text, '@') < 2) return {};
  std::vector<std::string> addresses;
  for (const std::string &part :
       ParseTokens(WithAsciiDomains(WithoutInvisible(Replace(text, "\u00A0", " "))), ",;/| \t\r\n")) {
    const std::string &address = part;
    if (address.size() > longestAddress || !IsPlainEmail(address)) return {};
    const auto isSame = [&](const std::string &other) { return EqualNoCase(address, other); };
    if (std::ranges::none_of(addresses, isSame)) addresses.push_back(address);
  }
  return addresses.size() < 2 ? std::vector<std::string>() : addresses;
}

std::string ReadableEmail(std::string_view address) {
  const size_t domain = address.rfind('@') + 1; // 0 without one
  // The search begins behind the "@", because "xn--" in a user part is no encoded domain.
  if (address.find("xn--", domain) == npos || address.size() > longestAddress) return std::string(address);
  UErrorCode error = U_ZERO_ERROR;
  static const UIDNA *const names = uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_UNICODE, &error);
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  std::string readable(3 * longestAddress, '\0');
  const int length = uidna_nameToUnicodeUTF8(names, address.data() + domain, static_cast<int>(address.size() - domain),
                                             readable.data(), static_cast<int>(readable.size()), &info, &error);
  if (U_FAILURE(error) || info.errors) return std::string(address);
  readable.resize(static_cast<size_t>(length));
  return std::string(address.substr(0, domain)) + readable;
}

std::string EmailDomain(std::string_view address) {
  // The last "@", since a quoted user part may hold others and a valid domain cannot.
  const size_t at = address.rfind('@');
  return at == npos ? "" : LowerText(address.substr(at + 1));
}

std::string CompanyOf(std::string_view address) {
  // With any country behind them.
  constexpr std::string_view brands[] = {"aliceadsl",  "aol",        "caramail",   "fastmail", "gmail",   "gmx",
                                         "googlemail", "hotmail",    "hushmail",   "icloud",   "laposte", "mailfence",
                                         "msn",        "naver",      "outlook",    "posteo",   "proton",  "protonmail",
                                         "qq",         "rediffmail", "rocketmail", "tiscali",  "tuta",    "tutamail",
                                         "tutanota",   "yahoo",      "yandex",     "ymail",    "zoho",    "zohomail"};
  // Compared with the whole domain in small letters, so entries must be in small letters too.
  // Their order does not matter, since the list is searched from end to end.
  constexpr std::string_view domains[] = {
      "126.com",          "163.com",          "a1.net",         "abv.bg",        "aon.at",
      "arcor.de",         "att.net",          "bbox.fr",        "bellsouth.net", "bigpond.com",
      "blueyonder.co.uk", "bluewin.ch",       "btinternet.com", "centrum.cz",    "charter.net",
      "chello.at",        "club-internet.fr", "comcast.net",    "cox.net",       "duck.com",
      "earthlink.net",    "email.cz",         "email.de",       "free.fr",       "freenet.de",
      "hey.com",          "hispeed.ch",       "inbox.com",      "inbox.lv",      "interia.pl",
      "kabelmail.de",     "libero.it",        "live.be",        "live.co.uk",    "live.com",
      "live.de",          "live.fr",          "live.it",        "live.nl",       "mac.com",
      "magenta.at",       "mail.bg",          "mail.com",       "mail.de",       "mail.ru",
      "mailbox.org",      "me.com",           "movistar.es",    "netcologne.de", "neuf.fr",
      "ntlworld.com",     "numericable.fr",   "o2.pl",          "o2online.de",   "online.de",
      "onet.pl",          "ono.com",          "orange.es",      "orange.fr",     "pm.me",
      "rambler.ru",       "sapo.pt",          "sbcglobal.net",  "seznam.cz",     "sfr.fr",
      "shaw.ca",          "sky.com",          "skynet.be",      "sunrise.ch",    "sympatico.ca",
      "t-online.de",      "talktalk.net",     "telefonica.net", "telenet.be",    "terra.es",
      "unitybox.de",      "verizon.net",      "videotron.ca",   "virgilio.it",   "virginmedia.com",
      "wanadoo.es",       "live.es",          "ya.com",         "euskaltel.net", "mundo-r.com",
      "telecable.es",     "voila.fr",         "noos.fr",        "cegetel.net",   "nordnet.fr",
      "vodafone.de",      "wanadoo.fr",       "web.de",         "wp.pl",         "ziggo.nl"};
  const std::string domain = EmailDomain(TrimView(address));
  const bool isAnybodys = std::ranges::count(brands, std::string_view(domain).substr(0, domain.find('.'))) ||
                          std::ranges::count(domains, domain);
  return isAnybodys || domain.empty() ? LowerText(TrimView(address)) : domain;
}

// Without "@", npos + 1 wraps round to 0, and the whole text remains.
std::string MailDomain(std::string_view text) { return Trim(text.substr(text.find('@') + 1)); }

std::string KeepOnlyEmails(std::string_view text) { return Joined(ValidAddresses(text)); }

std::string AddTestEmailsToRepository(std::string_view addresses, std::string_view repository) {
  TAddresses all = ValidAddresses(repository);
  // merge passes over keys that are there already, so the spelling in the repository wins.
  all.merge(ValidAddresses(addresses));
  return Joined(all);
}

std::string DelTestEmailsInRepository(std::string_view addresses, std::string_view repository) {
  TAddresses kept = ValidAddresses(repository);
  for (const auto &[key, address] : ValidAddresses(addresses)) kept.erase(key);
  return Joined(kept);
}

// Blank entries fall away, but invalid and repeated ones stay. With correct, an entry that cannot
// be mended is still in the result, so the caller has to judge what comes out.
std::vector<std::string> FillTestEmails(std::string_view text, bool correct) {
  std::vector<std::string> entries;
  for (const std::string &token : ParseTokens(text, ";\r\n"))
    if (const std::string entry = Trim(token); !entry.empty()) entries.push_back(correct ? CorrectEmail(entry) : entry);
  return entries;
}

std::string ExtractEmailAddress(std::string_view mailbox) {
  // The last "<" begins the address, so the name may hold one itself. Without a ">" behind it the
  // result is empty.
  const size_t open = mailbox.rfind('<');
  if (open == std::string_view::npos) return {};
  const size_t close = mailbox.find('>', open);
  return close == std::string_view::npos ? std::string() : std::string(mailbox.substr(open + 1, close - open - 1));
}

std::string ExtractEmailName(std::string_view mailbox) { return std::string(mailbox.substr(0, mailbox.rfind(" <"))); }
