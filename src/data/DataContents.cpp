/*
 * Tells from a column's caption which kind of content it holds, and gives the name to show for a
 * kind. Both ways search constant tables from the top, and the first match wins. Captions pass
 * through WordsOf before they are compared, so case, accents and punctuation between words hardly
 * matter. FromHeader wants the caption to equal a known header, apart from exported names and
 * dated columns, while TellsOfBirth is content with a header somewhere inside.
 */
#include "data/DataContents.h"
#include "data/Folding.h"
#include "shared/Loc.h"
#include <algorithm>
#include <iterator>

namespace {

// `headers` is a list split by "|". Its entries must look as WordsOf leaves a caption: one with a
// dot, dash, underscore or double blank would never match.
struct TKnownContent {
  ContentKind kind;
  std::string_view name;    // a key, or the name itself when it is the same in every language
  std::string_view headers; // in all languages, folded
};

// The user fields and comments have no headers: they are here for their names and for Get, and
// FromHeader never returns them.
constexpr TKnownContent KnownContents[] = {
    {ContentKind::Greeting, "qsDTL_fcGreeting", "civilite|titre|greeting|salutation|title|anrede|tratamiento"},
    {ContentKind::FirstName, "qsDTL_fcFirstName",
     "prenom|first|firstname|first name|fname|forename|givenname|given name|vorname|rufname|nombre|nombre "
     "de pila"},
    {ContentKind::LastName, "qsDTL_fcLastName",
     "nom|name|last|lastname|last name|lname|surname|nachname|familienname|zuname|apellido|apellidos|nom de "
     "famille|family name|primer apellido|apellido 1|apellido1|nom complet|full "
     "name|fullname|contact name|voller name|vollstandiger name|ansprechpartner|kontaktperson|nombre completo|nombre y "
     "apellidos|persona de contacto"},
    {ContentKind::Address, "qsDTL_fcAddress", "adresse|address|direccion|rue|street|strasse|strase|straße"},
    {ContentKind::ExtraAddress, "qsDTL_fcExtraAddress",
     "complement adresse|complement d'adresse|address2|adresse2|address line 2|adresszusatz|complemento de direccion"},
    {ContentKind::Zip, "qsDTL_fcZip",
     "code postal|cp|c p|zip|zipcode|zip code|postcode|plz|postleitzahl|codigo postal"},
    {ContentKind::City, "qsDTL_fcCity", "ville|city|town|stadt|ort|ciudad|poblacion|localidad"},
    {ContentKind::Country, "qsDTL_fcCountry", "pays|country|land|pais"},
    {ContentKind::Phone, "qsDTL_fcPhone",
     "telephone|tel|phone|telefon|telefono|phone number|telefonnummer|numero de telephone|numero de telefono"},
    {ContentKind::Mobile, "qsDTL_fcMobile",
     "mobile|portable|gsm|handy|mobiltelefon|movil|mobil|"
     "mobile phone|mobile number|cell|cell phone|cellphone|telephone portable|telephone mobile|tel portable|"
     "mobilnummer|handynummer|mobilfunk|telefono movil|celular"},
    {ContentKind::Fax, "qsDTL_fcFax", "fax|telecopie"},
    {ContentKind::Email, "Email",
     "email|e mail|mail|courriel|adresse email|email address|correo|emails|e mails|mails|adresse mail|adresse e "
     "mail|adresse courriel|"
     "adresse electronique|adresse de messagerie|courrier electronique|mail address|e mail address|email adresse|e "
     "mail adresse|emailadresse|"
     "mailadresse|mail adresse|correo electronico|correo e|e correo|direccion electronica|direccion de "
     "correo|direccion de correo electronico|direccion de "
     "email|"
     "e mail 1|email 1|e mail 1 value|primary email|main email|email principal|customer email|billing email|contact "
     "email|user email"},
    {ContentKind::Url, "qsDTL_fcUrl", "url|site|site web|web|website|webseite|sitio web"},
    {ContentKind::Company, "qsDTL_fcCompany", "societe|company|firma|empresa"},
    {ContentKind::Job, "qsDTL_fcJob", "profession|job|job title|beruf|profesion"},
    {ContentKind::Domain, "qsDTL_fcDomain", "domaine|domain|dominio"},
    {ContentKind::BirthDate, "qsDTL_fcBirthDate",
     "date de naissance|birthdate|birth date|birthday|date of birth|geburtsdatum|geburtstag|fecha de nacimiento|fecha "
     "nacimiento|"
     "cumpleanos|nacimiento|naissance|anniversaire|date d'anniversaire|date anniversaire|ne le|nee le|geb|geb "
     "datum|geb am|"
     "geboren|geboren am|nacido el|nacida el|born|born on|dob"},
    {ContentKind::ExtraAddress2, "qsDTL_fcExtraAddress2",
     "complement adresse 2|complement d'adresse 2|address3|adresse3|address line 3|adresszusatz 2|complemento de "
     "direccion 2"},
    {ContentKind::UserField1, "qsDTL_UserField1", ""},
    {ContentKind::UserField2, "qsDTL_UserField2", ""},
    {ContentKind::UserField3, "qsDTL_UserField3", ""},
    {ContentKind::UserField4, "qsDTL_UserField4", ""},
    {ContentKind::Comments, "qsDTL_Comments", ""},
};

// Columns of the program itself, by the captions they have in files.
constexpr TKnownContent OwnContents[] = {
    {ContentKind::Sent, "Envoyé", "envoye"},
    {ContentKind::Md5, "MD5", "md5"},
    {ContentKind::CampaignId, "CID", "cid"},
    {ContentKind::BounceCause, "BounceCause", "bouncecause"},
    {ContentKind::BounceDate, "BounceDate", "bouncedate"},
    {ContentKind::AbuseDate, "AbuseDate", "abusedate"},
    {ContentKind::AbuseCampaignId, "AbuseCID", "abusecid"},
    {ContentKind::AbuseType, "AbuseType", "abusetype"},
};

std::string NameOfContent(const TKnownContent &content) {
  return content.name.starts_with("qs") ? Loc(content.name) : std::string(content.name);
}

// Compares whole entries, so "tel" isn't found in "telephone". An empty list holds no word, not
// even an empty one.
bool HasWord(std::string_view words, std::string_view word) {
  while (!words.empty()) {
    const size_t stop = words.find('|');
    if (words.substr(0, stop) == word) return true;
    if (stop == std::string_view::npos) break;
    words.remove_prefix(stop + 1);
  }
  return false;
}

/// Folded, with single blanks between: "C.P.", "Tel."
std::string WordsOf(std::string_view caption) {
  // "C.P." folds to "c.p.", becomes "c p " with blanks for dots, and ends as "c p", a header of
  // Zip. A caption of blanks and dots alone comes out empty, which FromHeader takes for None.
  std::string word;
  AppendFolded(word, caption);
  for (const char between : {'_', '-', '.'}) std::replace(word.begin(), word.end(), between, ' ');
  word.erase(std::unique(word.begin(), word.end(), [](char a, char b) { return a == ' ' && b == ' '; }), word.end());
  word.erase(0, word.find_first_not_of(' '));
  word.erase(word.find_last_not_of(' ') + 1);
  return word;
}

/// Our own tables for other programs have names such as "M_first_name", in dBASE cut to "M_first_na".
ContentKind FromExportedName(std::string_view word) {
  // A dBASE name has 10 characters, and "M_" takes two. Seven are enough below because a cut after
  // a blank loses it in WordsOf: "M_contact_" arrives as "contact" and still finds "contact name".
  // Words longer than eight match only in full.
  constexpr size_t longestOfDbase = 8;
  for (const TKnownContent &content : KnownContents)
    if (HasWord(content.headers, word)) return content.kind;
  // Starts only when no header equals the word: "address" would otherwise pass for a cut
  // "address2" and give ExtraAddress instead of Address.
  for (const TKnownContent &content : KnownContents)
    for (std::string_view rest = content.headers; word.size() >= longestOfDbase - 1 && !rest.empty();) {
      const std::string_view known = rest.substr(0, rest.find('|'));
      const bool isCut = known.substr(0, longestOfDbase).starts_with(word) && known.size() > word.size();
      // isCut must be tested first: it ensures that `known` is longer than the word, so the index
      // is within it.
      const bool isGuess =
          isCut && content.kind == ContentKind::Email && known[word.size()] == ' '; // "customer" has gone on in any way
      if (isCut && !isGuess) return content.kind;
      // The last header has no "|" behind it, so one more than its size would go past the end.
      rest.remove_prefix(std::min(known.size() + 1, rest.size()));
    }
  return ContentKind::None;
}

} // namespace

int TDataContents::GetCount() { return static_cast<int>(std::size(KnownContents)); }

// `index` must be from 0 to GetCount() - 1. The columns of OwnContents aren't among these.
TDataContent TDataContents::Get(int index) {
  const TKnownContent &content = KnownContents[index];
  return {content.kind, NameOfContent(content)};
}

// Kinds in neither table, such as None and TrackedLink, have an empty name.
std::string TDataContents::NameFromContent(ContentKind kind) {
  for (const TKnownContent &content : KnownContents)
    if (content.kind == kind) return NameOfContent(content);
  for (const TKnownContent &content : OwnContents)
    if (content.kind == kind) return NameOfContent(content);
  return "";
}

ContentKind TDataContents::FromHeader(std::string_view caption) {
  const std::string word = WordsOf(caption);
  if (word.empty()) return ContentKind::None;
  for (const TKnownContent &content : KnownContents)
    if (HasWord(content.headers, word)) return content.kind;
  // A caption that begins so is settled here, even with None: OwnContents isn't tried for it.
  // "M_first_name" has become "m first name" by now, and "first name" is passed on.
  if (word.starts_with("m ")) return FromExportedName(std::string_view(word).substr(2));
  for (const TKnownContent &content : OwnContents)
    if (HasWord(content.headers, word)) return content.kind;
  // Brackets survive WordsOf, and only the start is compared, so whatever stands between them
  // makes no difference.
  if (word.starts_with("firstdate[")) return ContentKind::FirstHitDate;
  if (word.starts_with("lastdate[")) return ContentKind::LastHitDate;
  return ContentKind::None;
}

bool TDataContents::TellsOfBirth(std::string_view caption) {
  // Used below without a check: KnownContents must keep its entry for BirthDate.
  const auto birth = std::ranges::find(KnownContents, ContentKind::BirthDate, &TKnownContent::kind);
  // The blanks at both ends let a header match as whole words at the start or end, too: "Customer
  // birthday" contains " birthday ", while "Newborn" doesn't contain " born ".
  const std::string words = " " + WordsOf(caption) + " ";
  for (std::string_view rest = birth->headers; !rest.empty();) {
    const std::string_view known = rest.substr(0, rest.find('|'));
    if (words.find(" " + std::string(known) + " ") != words.npos) return true;
    rest.remove_prefix(std::min(known.size() + 1, rest.size()));
  }
  return false;
}
