/*
 * Parses one test of a rule into the fields of a TLumaExpr and runs it on values of a message.
 * ParseCriterion cuts the text from left to right into count, variable, operator and pattern; only
 * then does it strip range and function from the variable's text. In testing, EvalValues passes
 * the values to EvalNumbers, which applies range, operator and bounds and asks MatchValue about
 * single values. MatchValue converts a value first, then holds it against the regular expression
 * or the section.
 */
#include "engine/scoring/words/LumaExpr.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/words/RuleName.h"
#include <algorithm>

namespace {

/// The number of a name is its place, from 1. Numbers are part of the language: programs know variables by them.
constexpr std::string_view VariableNames[] = {
    "Id",          "Bound",       "Url",        "Img",       "Cid",      "FromDom",     "Subject",
    "Html",        "Table",       "Class",      "Name",      "From",     "Generator",   "AdnFrom",
    "Charset",     "Domain",      "Content",    "FirstLine", "LastLine", "@Hdr",        "Lang",
    "Mailer",      "ContentType", "MimeType",   "Multipart", "Tags",     "Host",        "HttpHost",
    "List",        "SpamState",   "SpamCause",  "FullText",  "Locu",     "Filename",    "Received",
    "AdnRec",      "Rcvd",        "AdnRcvd",    "Labo",      "AdnLabo",  "AdnId",       "AdnCid",
    "AdnBound",    "AdnHtml",     "AdnTable",   "AdnText",   "Unsub",    "XSpamStatus", "Thid",
    "AdnThid",     "ById",        "AdnById",    "Addr",      "Alias",    "User",        "md5",
    "UrlParam",    "Comments",    "Date",       "Agent",     "To",       "Phone",       "adnRecip",
    "Counts",      "AddrWords",   "http",       "HtmlTags",  "Replyto",  "Encoding",    "Virus",
    "Disponible",  "ImgSize",     "BadTag",     "Cause",     "AdnUrl",   "AdnFilename", "TagParam",
    "AdnTagParam", "Emails",      "AdnSubject", "Ole",       "UrlPath",  "ImgPath",     "Ip",
    "RcvdFrom",    "AdnRcvdFrom", "RcvdBy",     "AdnRcvdBy", "RcvdWith", "AdnRcvdWith", "Words",
    "SpamType",    "AdnDates",    "AdnLines",   "LineWords", "AdnTab",   "CharCounts",  "AdnCharCounts",
    "Lines",       "ImgWeight",   "Hdr",        "Tokens",    "AttExt",   "Linktext",    "Score",
    "Cc",          "Invisible",   "adnParts",   "For",       "Style",    "AdnAttach",   "PartMimeType",
    "linkTags",    "ImgFile",     "ImgLink",    "Zip",       "AdnUrl2",  "Country",     "Profil",
    "Param",       "ImgDomain",   "UnsubText",  "Sender",    "AdnSize",
};
// Catches a changed count or a shift among the first twenty names, but not two later names
// swapped. TRuleBook::IsVolatile relies on places too, such as 105 for "Score".
static_assert(std::size(VariableNames) == VariableCount && VariableNames[HeaderFieldVariable - 1] == "@Hdr");

// FunctionNames has to keep this order: CutFunction stores a name's place from 1, so "cvd" gives
// fnCvd, and 0 stays free for no function.
enum TFunction : int32_t { fnNone, fnCvd, fnSort, fnBefAt, fnAftAt, fnClass, fnAlpha, fnAtSort, fnLen, fnRev, fnLower };
constexpr std::string_view FunctionNames[] = {"cvd",   "sort",   "befat", "aftat", "class",
                                              "alpha", "atsort", "len",   "rev",   "lower"};

/// Its place from 1, 0 for none.
template <class TNames> int32_t FindName(const TNames &names, TBlock name) {
  const auto found =
      std::find_if(std::begin(names), std::end(names), [name](std::string_view n) { return BlockCompareStr(name, n); });
  // An empty name counts as not found, whatever the comparison made of it.
  return found == std::end(names) || IsEmptyBlock(name) ? 0 : static_cast<int32_t>(found - std::begin(names)) + 1;
}

[[noreturn]] void Refuse(const std::string &what, TBlock text) {
  std::string shown;
  ShortText(text, 40, shown);
  throw ERuleError(what + " : -> " + shown);
}

/// Vowels become "v", consonants "c", digits "d"; capitals stay capitals.
char LetterKind(char c) {
  // Setting this bit turns an ASCII capital into its small letter. Digits need their own test, as
  // they lie below 'a' and would come back unchanged.
  const char lower = static_cast<char>(c | 0x20);
  if (c >= '0' && c <= '9') return 'd';
  if (lower < 'a' || lower > 'z') return c;
  const bool isVowel = std::string_view("aeiouy").find(lower) != std::string_view::npos;
  // The difference is 32 for a capital and 0 for a small letter, so "Bob12" becomes "Cvcdd".
  return static_cast<char>((isVowel ? 'v' : 'c') - (lower - c));
}

// Cuts its own copy of the block, so the caller's value stays whole.
TBlock BeforeAt(TBlock value) {
  TBlock before;
  BlockBeforeChar(value, before, '@');
  return before;
}

// A negative result leaves that side of the range open in EvalNumbers.
int32_t IndexNumber(TBlock text) {
  BlockTrim(text);
  return BlockToInt(text, -1);
}

} // namespace

int32_t GetVariableId(TBlock name) {
  // "@X-Mailer" gives 20, and the test keeps the field's name in Variable. A lone "@" goes to the
  // table and gets 0.
  if (name.Len > 1 && *name.Ptr == '@') return HeaderFieldVariable;
  return FindName(VariableNames, name);
}

void ShortText(TBlock text, int32_t limit, std::string &result) {
  // The limit doesn't include the dots: with 40, a text of 41 bytes becomes 43 long.
  result = text.View().substr(0, static_cast<size_t>(limit));
  if (text.Len > limit) result += "...";
}

void GetRuleName(TBlock &text, TBlock &name) { SplitRuleName(text, name); }

// ---- parsing ----

bool TLumaExpr::ParseCriterion(TBlock text) {
  Clear();
  // Stays set on every way out but the last, by return or by exception.
  Invalid = true;
  BlockLeftTrim(text);
  if (IsEmptyBlock(text)) throw ERuleError("Critere vide");
  if (CharClassTable.Has(*text.Ptr, cbDigit)) {
    text = CutCount(text);
    if (IsEmptyBlock(text)) return false;
  }
  const TBlock whole = text;
  if (!BlockBeforeSetofChars(text, Variable, "=<>!#$", true)) Refuse("Variable manquante", whole);
  // The "$" has to go before CutOperator looks for its sign. It makes the pattern a name instead
  // of a regular expression.
  const bool namesSection = *text.Ptr == '$';
  if (namesSection) OffsetBlock(text, 1);
  if (IsEmptyBlock(text)) return false;
  CutOperator(text);
  Pattern = text;
  if (IsEmptyBlock(Pattern)) throw ERuleError("expression reguliere manquante");
  if (IsEmptyBlock(Variable)) throw ERuleError("Variable manquante");
  // Compiled before the variable is taken apart, so a bad pattern is reported ahead of an unknown
  // function or variable.
  if (!namesSection) Regex = NewRegex(Pattern.View()).Program();
  // In "alpha(Subject)[0]" the range has to go first, or CutFunction wouldn't find the ")" at the
  // end.
  CutRange();
  CutFunction();
  CutRange(); // "alpha(Subject[0])" is the same as "alpha(Subject)[0]"
  if (IsEmptyBlock(Variable)) throw ERuleError("Variable manquante");
  VariableId = GetVariableId(Variable);
  // Needs VariableId. With "$" an unknown variable is no mistake yet, since it may be the name of
  // a section.
  if (namesSection) FindSection();
  else if (VariableId == 0) Refuse("Variable inconnue", Variable);
  Invalid = false;
  return true;
}

/// "2<" and the like in front of the variable. Returns what follows.
TBlock TLumaExpr::CutCount(TBlock text) {
  TBlock digits;
  BlockBeforeBitClear(text, cbDigit, digits);
  BlockLeftTrim(text);
  if (IsEmptyBlock(text)) return text;
  const int32_t count = BlockToInt(digits, 0);
  // The count stands on the left of the comparison: "1<" asks for at least 2, "3>" for at most 2.
  // ApplyBounds includes both bounds.
  switch (*text.Ptr) {
  case '<': MinCount = count + 1; break;
  case '>': MaxCount = count - 1; break;
  case '=': MinCount = MaxCount = count; break;
  default: Refuse("Operateur inconnu", text);
  }
  OffsetBlock(text, 1);
  BlockLeftTrim(text);
  return text;
}

void TLumaExpr::CutOperator(TBlock &text) {
  // "==" has to come before "=", or "==^from" would be read as One with the pattern "=^from".
  constexpr std::pair<std::string_view, TOperator> operators[] = {
      {"==", All}, {"=", One}, {"<>", OneNot}, {"!=", None}};
  for (const auto &[sign, meaning] : operators) {
    if (!text.View().starts_with(sign)) continue;
    Operator = meaning;
    OffsetBlock(text, static_cast<int32_t>(sign.size()));
    return;
  }
  Refuse("operateur inconnu", text);
}

/// "alpha(Subject)"
void TLumaExpr::CutFunction() {
  if (!BlockEndByStr(Variable, ")")) return;
  // Without the ")", the cut below leaves "alpha" in name and "Subject" in Variable.
  --Variable.Len;
  TBlock name;
  BlockBeforeChar(Variable, name, '(');
  FunctionIndex = FindName(FunctionNames, name);
  if (FunctionIndex == 0) Refuse("Fonction inconnue", name);
}

/// "http[0]", "http[1,3]"
void TLumaExpr::CutRange() {
  if (!BlockEndByStr(Variable, "]")) return;
  TBlock range(Variable.Ptr, Variable.Len - 1), first;
  BlockBeforeChar(range, Variable, '[');
  // Asked before the next cut, which takes the comma away. A single number is both ends: "[0]" is
  // 0 to 0.
  const bool isPair = BlockChrPos(range, ',') >= 0;
  BlockBeforeChar(range, first, ',');
  FirstIndex = IndexNumber(first);
  LastIndex = isPair ? IndexNumber(range) : FirstIndex;
  // "[3,1]" means "[1,3]". An open side is negative and must stay where it is: 2 and -1 mean from
  // the third on, -1 and 2 up to the third.
  if (FirstIndex >= 0 && LastIndex >= 0 && FirstIndex > LastIndex) std::swap(FirstIndex, LastIndex);
}

void TLumaExpr::FindSection() {
  // "Alias$=EmailNames" has a known variable, so the pattern names the section. In
  // "Newsletter$=Shop*" the left side names it, and Pattern keeps the name of the rules.
  Section = Base ? Base->FindSection(VariableId != 0 ? Pattern : Variable) : nullptr;
  if (!Section) throw ERuleError("Section inconnue");
}

// ---- testing ----

TBlock TLumaExpr::Convert(TBlock value, std::string &buffer) const {
  if (FunctionIndex == fnNone) return value;
  TBlock result = value;
  switch (FunctionIndex) {
  case fnBefAt: return BeforeAt(value);
  case fnAftAt: BlockAfterLastChar(value, '@', false, result); return result;
  case fnClass: BlockBeforeLastChar(value, '.', false, result); return result;
  // Leaves only the part before "@" for the sorting below: "cab@x" gives "abc".
  case fnAtSort: value = BeforeAt(value); break;
  case fnLen: buffer = std::to_string(value.Len); return buffer;
  default: break;
  }
  // The functions left change bytes and need a copy. The block returned is then a view of the
  // buffer and mustn't outlive it.
  buffer = value.View();
  switch (FunctionIndex) {
  case fnCvd: std::transform(buffer.begin(), buffer.end(), buffer.begin(), LetterKind); break;
  case fnSort:
  case fnAtSort:
    // Compared as unsigned, so bytes from 0x80 sort behind ASCII even where char is signed.
    std::sort(buffer.begin(), buffer.end(),
              [](char a, char b) { return static_cast<uint8_t>(a) < static_cast<uint8_t>(b); });
    break;
  case fnAlpha: std::erase_if(buffer, [](char c) { return CharClassTable.Has(c, cbBlank | cbPunct); }); break;
  case fnRev: std::reverse(buffer.begin(), buffer.end()); break;
  case fnLower: StrToLower(value.View(), buffer); break;
  default: break;
  }
  return buffer;
}

bool TLumaExpr::MatchValue(TBlock value, TLsDico *dico) const {
  // Has to live until MatchRaw is done, as the converted value may be a view of it.
  std::string buffer;
  return MatchRaw(Convert(value, buffer), dico);
}

// Expects a value that has been through Convert already. Without a dictionary no value is in the
// section.
bool TLumaExpr::MatchRaw(TBlock value, TLsDico *dico) const {
  const TLsLine *line;
  return Section ? dico && dico->FindInSection(Section, value, line) : ExecRegex(value, Regex);
}

// With no values, "<>" and "!=" hold: the result is 1 and `matched` stays empty. When only the
// bounds fail, the result is 0 though `matched` has entries, as for "1=Domain=." with two values
// that pass.
int32_t TLumaExpr::EvalValues(const TBlockList &values, TBlockList &matched, TLsDico *dico) const {
  return EvalNumbers(
      values.Count(), [&](int32_t i) { return MatchValue(values[i], dico); },
      [&](int32_t i) { matched.AddBlock(values[i], true, true); }, [&] { matched.Clear(); });
}
