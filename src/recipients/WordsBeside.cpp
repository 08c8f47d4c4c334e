/*
 * Judges the words beside an address: harmless, the name of its owner, or a note that a person has
 * to read. WordsIn cuts the text into words without signs and numbers; the other checks look these
 * up in a fixed list, among titles, particles and first names, or in the address itself. ReadWords
 * puts the checks together, and their order matters, since later ones rely on what earlier ones
 * have taken out. Between calls only the list of harmless words is kept.
 */
#include "recipients/WordsBeside.h"
#include "recipients/NameForms.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_set>
#include <vector>

namespace {

// A hyphen parts groups of digits but not words, so "e-mail" and "Jean-Pierre" stay whole.
constexpr std::string_view AroundWords = " ,;.:!?\"*_()[]<>|/", AroundNumbers = " ,;.:()[]/-–+*";

/// None of them refuses anything, whatever stands beside it.
bool IsHarmlessWord(const std::string &word) {
  // Made at the first call and kept. The entries go through the same FoldText as the word that is
  // looked up; without that, an entry with an umlaut or accent might not be found.
  static const std::unordered_set<std::string> harmless = [] {
    constexpr std::string_view words =
        "and und et y e "
        "hello hi dear hallo liebe lieber lieben guten tag morgen abend sehr geehrte geehrter bonjour bonsoir cher "
        "chère "
        "chers hola estimado estimada querida querido buenos días buenas tardes all everybody alle zusammen tous todos "
        "thanks thank you many danke dank vielen besten herzlichen herzliche merci beaucoup gracias muchas please "
        "bitte "
        "for für your deine ihre nachricht message mensaje "
        "kind best warm regards wishes mit freundlichen freundliche viele beste schöne grüße grüßen gruß mfg lg vg "
        "cordialement bien salutations meilleures un saludo saludos abrazo abrazos cordial atentamente cheers bye see "
        "bis bald soon "
        "bientôt hasta pronto "
        "here hier voici aquí is are ist sind son the die der das den la le les el los las our unsere unser nos notre "
        "nuestros nuestro these those diese ces estas estos this list liste lista people leute personen personnes "
        "personas members mitglieder membres miembros colleagues kollegen collègues colegas add also auch in on write "
        "to schreib an escribir puedes a "
        "signed up registered joined subscribed added have has who want would like come haben hat sich angemeldet "
        "nehmt aufnehmen auf verteiler inscrits inscrites ajouter inscritos añadir "
        "new neu neue neuer neuen dabei nouveau nouveaux nouvelle nuevo nueva nuevos "
        "address addresses adresse adressen adresses dirección direcciones email emails e-mail e-mails mail mailto "
        "courriel correo contact contacts kontakt kontakte contacto contactos "
        "family familie fam famille familia tel telefon phone telephone mobile mobil handy fax tél téléphone teléfono "
        "móvil forwarded weitergeleitete original ursprüngliche transféré reenviado";
    std::unordered_set<std::string> folded;
    for (const std::string &each : ParseTokens(words, " ")) folded.insert(FoldText(each));
    return folded;
  }();
  return harmless.contains(FoldText(word));
}

bool HasLetters(std::string_view word) {
  return std::ranges::any_of(word, [](char c) {
    // In UTF-8 the letters beyond ASCII begin with the byte C3 or a higher one: "é" is C3 A9,
    // while "°" is C2 B0 and doesn't count. Signs such as "–" begin with E2 and would pass as
    // letters, so WordsIn takes them out first.
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || static_cast<unsigned char>(c) >= 0xC3;
  });
}

bool IsSmall(const std::string &word) { return LowerText(word) == word; }

std::vector<std::string> WordsIn(std::string_view text) {
  std::string plain = Replace(text, "’", "'");
  // AroundWords has ASCII signs only; these here take several bytes each and become blanks before
  // the text is cut.
  for (const char *sign : {"–", "—", "„", "“", "”", "…", "•", "«", "»"}) plain = Replace(plain, sign, " ");
  std::vector<std::string> words = ParseTokens(plain, AroundWords);
  for (std::string &word : words) UnWrap(word, '\'', '\'');
  // Numbers and lone signs go, so a text of digits alone gives no words at all.
  std::erase_if(words, [](const std::string &word) { return !HasLetters(word); });
  return words;
}

/// "jd@x.example" is Jean Dupont's.
bool AreInitialsIn(const std::vector<std::string> &words, std::string_view address) {
  // "Jean Dupont" gives "jd". The part before the @ may also be shorter than the initials: "j"
  // passes, too, but "jdu" doesn't. A single word never counts.
  std::string initials;
  for (const std::string &word : words) initials += FoldText(word).substr(0, 1);
  const std::string user = FoldText(address.substr(0, address.find('@')));
  return words.size() > 1 && !user.empty() && initials.starts_with(user);
}

/// "Hauptstr. 5", "04109 Leipzig".
bool IsPostalAddress(std::string_view text) {
  constexpr size_t postcode = 5;
  constexpr std::string_view streets[] = {"rue", "avenue", "calle", "avenida", "plaza", "street", "road", "lane"},
                             endings[] = {"str", "strasse", "straße", "weg", "platz", "gasse", "allee"};
  const std::vector<std::string> words = ParseTokens(text, " ,.");
  const auto isNumber = [](const std::string &word) { return IsInCharSet(word, "0123456789"); };
  const auto isStreet = [&](const std::string &word) { // "weg" alone means "gone"
    const std::string small = LowerText(word);
    return std::ranges::find(streets, small) != std::end(streets) ||
           (small != word && std::ranges::any_of(endings, [&](std::string_view ending) {
              return small.size() > ending.size() && small.ends_with(ending);
            }));
  };
  // "04109 Leipzig" is a city by its first word of five digits. "Hauptstr. 5" needs both a number
  // and a street: "Hauptstr" has a capital and something before its ending "str". Then each other
  // word must be a number, capitalised or a particle, so one small word like "verstorben" makes it
  // no postal address.
  const bool isCity = !words.empty() && words.front().size() == postcode && isNumber(words.front());
  return (isCity || (std::ranges::any_of(words, isNumber) && std::ranges::any_of(words, isStreet))) &&
         std::ranges::all_of(words, [&](const std::string &word) {
           return isNumber(word) || !IsSmall(word) || IsParticle(word) || isStreet(word);
         });
}

} // namespace

bool HasOtherNumber(std::string_view text) {
  constexpr std::string_view phones[] = {"tel",    "telefon", "phone", "telephone", "telefono",
                                         "mobile", "mobil",   "movil", "handy",     "fax"};
  constexpr std::ptrdiff_t shortest = 7, longest = 9; // digits
  for (const std::string &word : WordsIn(text))
    if (std::ranges::find(phones, FoldText(word)) != std::end(phones)) return false;
  // A word for telephone or a postal address explains the digits, whatever they look like, so both
  // are ruled out before anything is counted.
  if (IsPostalAddress(text)) return false;
  std::vector<std::string> groups = ParseTokens(text, AroundNumbers);
  std::erase_if(groups, [](const std::string &group) { return !IsInCharSet(group, "0123456789"); });
  if (groups.empty()) return false;
  std::ptrdiff_t digits = 0;
  for (const std::string &group : groups) digits += std::ssize(group);
  // "12.05.2024" falls into 12, 05 and 2024: three groups, the first two of at most two digits.
  const bool isDate = groups.size() == 3 && groups[0].size() < 3 && groups[1].size() < 3;
  const auto years = std::ranges::count_if(groups, [](const std::string &group) {
    return group.size() == 4 && (group.starts_with("19") || group.starts_with("20"));
  });
  const size_t first = text.find_first_of("+0123456789");
  // "4711" is too short for a telephone. With seven or eight digits the beginning decides: "0341
  // 234" may be one, "2345678" is not taken for one. From nine digits on only dates and two years
  // count, as in "1941-2024". There is a digit at this point, so `first` is a valid position.
  return isDate || years > 1 || digits < shortest || (digits < longest && text[first] != '+' && text[first] != '0');
}

bool IsInAddress(std::string_view word, std::string_view address) {
  constexpr size_t shortest = 3, longestGeneric = 4; // "MAIL" in "ann@gmail.example" says nothing of Ann
  const std::string owner = FoldText(address), user = owner.substr(0, owner.find('@')), folded = FoldText(word),
                    small = LowerText(word);
  if (folded.size() < shortest) return false;
  if (small == word) { // "weg" isn't Wegner
    const std::vector<std::string> parts = ParseTokens(owner, "@._-+0123456789");
    return std::ranges::find(parts, folded) != parts.end();
  }
  // The address may have "Müller" as "mueller", so this spelling is tried beside the folded one.
  std::string written = small;
  for (const auto &[letter, plain] : {std::pair("ä", "ae"), {"ö", "oe"}, {"ü", "ue"}, {"ß", "ss"}})
    written = Replace(written, letter, plain);
  const std::string &place = folded.size() > longestGeneric ? owner : user;
  return place.find(folded) != place.npos || place.find(written) != place.npos;
}

bool BeginsWithFirstName(std::string_view words) {
  // Titles are passed over; the first other word decides alone.
  for (const std::string &word : WordsIn(words))
    if (!IsTitle(word)) return !IsSmall(word) && IsFirstName(word);
  return false;
}

// True for a text without words, too, as for an empty one.
bool AreHarmless(std::string_view words) {
  return std::ranges::all_of(WordsIn(words), IsHarmlessWord) || IsPostalAddress(words);
}

Beside ReadWords(std::string_view text, std::string_view address, Leading leading) {
  constexpr size_t longest = 4;
  std::vector<std::string> words = WordsIn(text);
  // From here on at least one word isn't harmless. The next step erases only what stands before
  // it, so words.front() exists.
  if (AreHarmless(text)) return Beside::Nothing;
  words.erase(words.begin(), std::ranges::find_if_not(words, IsHarmlessWord));
  // Asked before the titles are erased, because a title makes a name of what follows even if no
  // word is known.
  const bool hasTitle = !IsSmall(words.front()) && IsTitle(words.front());
  // WordsIn has taken the dot from "dr.", so a small word gets it back for the question. Harmless
  // words behind the first unknown one go only when they are small: with a capital they may be
  // part of a name.
  std::erase_if(words, [](const std::string &word) {
    return IsTitle(IsSmall(word) ? word + "." : word) ||
           (IsSmall(word) && (IsParticle(word) || IsHarmlessWord(word) || word == "sans"));
  });
  if (words.empty()) return Beside::Nothing;
  if (words.size() > longest) return Beside::Note;
  const bool isBracket = leading == Leading::Bracket;
  // A double name counts by its first half as well: "Jean-Pierre" by "Jean". The dictionary alone
  // isn't enough for a single word that leads to the address by a mere blank, nor for a small word
  // outside of a bracket.
  const auto isKnown = [&](const std::string &word) {
    return IsInAddress(word, address) || IsInAddress(word.substr(0, word.find('-')), address) ||
           ((isBracket || !IsSmall(word)) && (leading != Leading::Blank || words.size() > 1) && IsFirstName(word));
  };
  const bool areInitials = isBracket && AreInitialsIn(words, address);
  // One small word that is neither in the address nor a known first name makes a note of
  // everything, unless the initials fit.
  if (!areInitials &&
      !std::ranges::all_of(words, [&](const std::string &word) { return !IsSmall(word) || isKnown(word); }))
    return Beside::Note;
  if (hasTitle || areInitials || isKnown(words.front())) return Beside::Name;
  // "Verstorben Anne Martin": something stands before her name.
  const bool isUnknown = std::ranges::none_of(words, isKnown);
  // Several capitalised words of which none is known pass as a name only before a bracket, and not
  // when the text is all in capitals.
  return isBracket && isUnknown && words.size() > 1 && !IsInCapitals(text) ? Beside::Name : Beside::Note;
}

// Compares as written: "Und" with a capital isn't one.
bool IsAnd(std::string_view word) {
  constexpr std::string_view words[] = {"and", "und", "et", "y", "e", "&", "+"};
  return std::ranges::find(words, word) != std::end(words);
}
