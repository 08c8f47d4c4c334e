#include "shared/Entities.h"
#include "base/Utf8.h"
#include <algorithm>
#include <cctype>
#include <charconv>
#include <iterator>
#include <map>

namespace {

struct TEntity {
  std::string_view name;
  char32_t character;
};

// clang-format off
// The named references of HTML 4, sorted by name.
constexpr TEntity Entities[] = {
  {"AElig", 198}, {"Aacute", 193}, {"Acirc", 194}, {"Agrave", 192}, {"Alpha", 913}, {"Aring", 197}, {"Atilde", 195},
  {"Auml", 196}, {"Beta", 914}, {"Ccedil", 199}, {"Chi", 935}, {"Dagger", 8225}, {"Delta", 916}, {"ETH", 208},
  {"Eacute", 201}, {"Ecirc", 202}, {"Egrave", 200}, {"Epsilon", 917}, {"Eta", 919}, {"Euml", 203}, {"Gamma", 915},
  {"Iacute", 205}, {"Icirc", 206}, {"Igrave", 204}, {"Iota", 921}, {"Iuml", 207}, {"Kappa", 922}, {"Lambda", 923},
  {"Mu", 924}, {"Ntilde", 209}, {"Nu", 925}, {"OElig", 338}, {"Oacute", 211}, {"Ocirc", 212}, {"Ograve", 210},
  {"Omega", 937}, {"Omicron", 927}, {"Oslash", 216}, {"Otilde", 213}, {"Ouml", 214}, {"Phi", 934}, {"Pi", 928},
  {"Prime", 8243}, {"Psi", 936}, {"Rho", 929}, {"Scaron", 352}, {"Sigma", 931}, {"THORN", 222}, {"Tau", 932},
  {"Theta", 920}, {"Uacute", 218}, {"Ucirc", 219}, {"Ugrave", 217}, {"Upsilon", 933}, {"Uuml", 220}, {"Xi", 926},
  {"Yacute", 221}, {"Yuml", 376}, {"Zeta", 918}, {"aacute", 225}, {"acirc", 226}, {"acute", 180}, {"aelig", 230},
  {"agrave", 224}, {"alefsym", 8501}, {"alpha", 945}, {"amp", 38}, {"and", 8743}, {"ang", 8736}, {"aring", 229},
  {"asymp", 8776}, {"atilde", 227}, {"auml", 228}, {"bdquo", 8222}, {"beta", 946}, {"brvbar", 166}, {"bull", 8226},
  {"cap", 8745}, {"ccedil", 231}, {"cedil", 184}, {"cent", 162}, {"chi", 967}, {"circ", 710}, {"clubs", 9827},
  {"cong", 8773}, {"copy", 169}, {"crarr", 8629}, {"cup", 8746}, {"curren", 164}, {"dArr", 8659}, {"dagger", 8224},
  {"darr", 8595}, {"deg", 176}, {"delta", 948}, {"diams", 9830}, {"divide", 247}, {"eacute", 233}, {"ecirc", 234},
  {"egrave", 232}, {"empty", 8709}, {"emsp", 8195}, {"ensp", 8194}, {"epsilon", 949}, {"equiv", 8801}, {"eta", 951},
  {"eth", 240}, {"euml", 235}, {"euro", 8364}, {"exist", 8707}, {"fnof", 402}, {"forall", 8704}, {"frac12", 189},
  {"frac14", 188}, {"frac34", 190}, {"frasl", 8260}, {"gamma", 947}, {"ge", 8805}, {"gt", 62}, {"hArr", 8660},
  {"harr", 8596}, {"hearts", 9829}, {"hellip", 8230}, {"iacute", 237}, {"icirc", 238}, {"iexcl", 161},
  {"igrave", 236}, {"image", 8465}, {"infin", 8734}, {"int", 8747}, {"iota", 953}, {"iquest", 191}, {"isin", 8712},
  {"iuml", 239}, {"kappa", 954}, {"lArr", 8656}, {"lambda", 955}, {"lang", 9001}, {"laquo", 171}, {"larr", 8592},
  {"lceil", 8968}, {"ldquo", 8220}, {"le", 8804}, {"lfloor", 8970}, {"lowast", 8727}, {"loz", 9674}, {"lrm", 8206},
  {"lsaquo", 8249}, {"lsquo", 8216}, {"lt", 60}, {"macr", 175}, {"mdash", 8212}, {"micro", 181}, {"middot", 183},
  {"minus", 8722}, {"mu", 956}, {"nabla", 8711}, {"nbsp", 160}, {"ndash", 8211}, {"ne", 8800}, {"ni", 8715},
  {"not", 172}, {"notin", 8713}, {"nsub", 8836}, {"ntilde", 241}, {"nu", 957}, {"oacute", 243}, {"ocirc", 244},
  {"oelig", 339}, {"ograve", 242}, {"oline", 8254}, {"omega", 969}, {"omicron", 959}, {"oplus", 8853}, {"or", 8744},
  {"ordf", 170}, {"ordm", 186}, {"oslash", 248}, {"otilde", 245}, {"otimes", 8855}, {"ouml", 246}, {"para", 182},
  {"part", 8706}, {"permil", 8240}, {"perp", 8869}, {"phi", 966}, {"pi", 960}, {"piv", 982}, {"plusmn", 177},
  {"pound", 163}, {"prime", 8242}, {"prod", 8719}, {"prop", 8733}, {"psi", 968}, {"quot", 34}, {"rArr", 8658},
  {"radic", 8730}, {"rang", 9002}, {"raquo", 187}, {"rarr", 8594}, {"rceil", 8969}, {"rdquo", 8221}, {"real", 8476},
  {"reg", 174}, {"rfloor", 8971}, {"rho", 961}, {"rlm", 8207}, {"rsaquo", 8250}, {"rsquo", 8217}, {"sbquo", 8218},
  {"scaron", 353}, {"sdot", 8901}, {"sect", 167}, {"shy", 173}, {"sigma", 963}, {"sigmaf", 962}, {"sim", 8764},
  {"spades", 9824}, {"sub", 8834}, {"sube", 8838}, {"sum", 8721}, {"sup", 8835}, {"sup1", 185}, {"sup2", 178},
  {"sup3", 179}, {"supe", 8839}, {"szlig", 223}, {"tau", 964}, {"there4", 8756}, {"theta", 952}, {"thetasym", 977},
  {"thinsp", 8201}, {"thorn", 254}, {"tilde", 732}, {"times", 215}, {"trade", 8482}, {"uArr", 8657}, {"uacute", 250},
  {"uarr", 8593}, {"ucirc", 251}, {"ugrave", 249}, {"uml", 168}, {"upsih", 978}, {"upsilon", 965}, {"uuml", 252},
  {"weierp", 8472}, {"xi", 958}, {"yacute", 253}, {"yen", 165}, {"yuml", 255}, {"zeta", 950}, {"zwj", 8205},
  {"zwnj", 8204}};

// Names of HTML 5 that pages use; they are read, but never written. Sorted too.
constexpr TEntity NewerEntities[] = {
  {"NewLine", 10}, {"NoBreak", 8288}, {"Tab", 9}, {"ZeroWidthSpace", 8203}, {"apos", 39}, {"ast", 42},
  {"bigstar", 9733}, {"bsol", 92}, {"check", 10003}, {"colon", 58}, {"comma", 44}, {"commat", 64}, {"cross", 10007},
  {"dash", 8208}, {"dollar", 36}, {"emsp13", 8196}, {"emsp14", 8197}, {"equals", 61}, {"excl", 33}, {"female", 9792},
  {"grave", 96}, {"hairsp", 8202}, {"horbar", 8213}, {"hyphen", 8208}, {"lbrace", 123}, {"lbrack", 91},
  {"lcub", 123}, {"lowbar", 95}, {"lpar", 40}, {"lsqb", 91}, {"male", 9794}, {"num", 35}, {"numsp", 8199},
  {"percnt", 37}, {"period", 46}, {"phone", 9742}, {"plus", 43}, {"puncsp", 8200}, {"quest", 63}, {"rbrace", 125},
  {"rbrack", 93}, {"rcub", 125}, {"rpar", 41}, {"rsqb", 93}, {"semi", 59}, {"sol", 47}, {"square", 9633},
  {"star", 9734}, {"starf", 9733}, {"verbar", 124}, {"vert", 124}};

template <size_t count> const TEntity *FindEntity(const TEntity (&entities)[count], std::string_view name) {
  const TEntity *entity = std::lower_bound(std::begin(entities), std::end(entities), name,
                                           [](const TEntity &other, std::string_view sought) { return other.name < sought; });
  return entity == std::end(entities) || entity->name != name ? nullptr : entity;
}

// clang-format on
constexpr size_t LongestReference = 16; // "&ZeroWidthSpace;"

bool ReadNumber(std::string_view digits, char32_t &character) {
  const bool isHex = !digits.empty() && (digits[0] == 'x' || digits[0] == 'X');
  if (isHex) digits.remove_prefix(1);
  uint32_t value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, isHex ? 16 : 10);
  character = value;
  return error == std::errc() && end == digits.data() + digits.size() && value > 0 && value < InvalidByte &&
         (value < 0xD800 || value > 0xDFFF);
}

} // namespace

size_t ReferenceSize(std::string_view text, char32_t *character) {
  char32_t unused;
  char32_t &found = character ? *character : unused;
  const size_t end = text.substr(0, LongestReference).find(';');
  if (end == std::string_view::npos || end < 2 || text[0] != '&') return 0;
  const std::string_view name = text.substr(1, end - 1);
  if (name[0] == '#') return ReadNumber(name.substr(1), found) ? end + 1 : 0;
  const TEntity *entity = FindEntity(Entities, name);
  if (!entity && !(entity = FindEntity(NewerEntities, name))) return 0;
  found = entity->character;
  return end + 1;
}

size_t OpenReferenceSize(std::string_view text, bool inAttribute) {
  const auto isLetterOrDigit = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) && c > 0; };
  const auto end = [&](size_t size) {
    const bool goesOn = inAttribute && size < text.size() && (isLetterOrDigit(text[size]) || text[size] == '=');
    return goesOn ? 0 : size;
  };
  if (text.starts_with("&#")) {
    const size_t digits = std::min(text.find_first_not_of("0123456789", 2), text.size());
    return digits > 2 ? end(digits) : 0;
  }
  for (size_t size = std::min<size_t>(text.size(), 7); size > 2; --size) { // "&frac12"
    const TEntity *entity = text[0] == '&' ? FindEntity(Entities, text.substr(1, size - 1)) : nullptr;
    if (entity && entity->character < 0x100) return end(size);
  }
  return 0;
}

std::string Iso885Parse(std::string_view text) {
  std::string result;
  for (size_t at = 0; at < text.size();) {
    char32_t character = 0;
    const size_t size =
        text[at] == '&' && text.substr(at + 1, 1) != "#" ? ReferenceSize(text.substr(at), &character) : 0;
    if (size > 0 && character < 0x100) AppendCharacter(result, character);
    else result.append(text, at, std::max<size_t>(size, 1));
    at += std::max<size_t>(size, 1);
  }
  return result;
}

std::string StringToHtml(std::string_view text) {
  static const std::map<char32_t, std::string_view> names = [] {
    std::map<char32_t, std::string_view> map;
    for (const TEntity &entity : Entities) map[entity.character] = entity.name;
    return map;
  }();
  std::string result;
  for (const char *at = text.data(), *end = at + text.size(); at < end;) {
    const char32_t character = NextCharacter(at, end);
    const auto name = names.find(character);
    if (name != names.end()) result.append("&").append(name->second).append(";");
    else if (character < 0x80 && character != '\'') result += static_cast<char>(character);
    else result.append("&#").append(std::to_string(character < InvalidByte ? character : 0xFFFD)).append(";");
  }
  return result;
}
