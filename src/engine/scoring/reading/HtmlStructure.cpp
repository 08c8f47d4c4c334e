/*
 * Turns HTML items, one AddAdn call each and in the order of the text, into two layout signatures.
 * An item becomes a short code, with marks for the parameters of a start tag, and is added to
 * Signature; table parts, line breaks, images and text then go on to TableSignature in a shorter
 * form. Each signature has its own flag for ending in text, so a run of text adds a single TX. An
 * element that would pass the limit is left out whole. Clear starts the next text.
 */
#include "engine/scoring/reading/HtmlStructure.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"
#include "engine/scoring/reading/HtmlStyle.h"

namespace {

constexpr size_t longestSignature = 4096, longestTableSignature = 2048;
constexpr std::string_view textCode = "TX";

struct TNamedMark {
  std::string_view Name, Mark;
};
constexpr TNamedMark valueMarks[] = {{"size", ",siz="}, {"color", ",col="}, {"bgcolor", ",bgc="}, {"text", ",tex="}};
constexpr TNamedMark alignments[] = {{"left", "l"},   {"right", "r"},    {"top", "t"},   {"middle", "m"},
                                     {"bottom", "b"}, {"baseline", "s"}, {"center", "c"}};

bool EndsInQuote(TBlock emptyValue) {
  // The byte before an empty value tells align="" from a bare align=, so a Ptr that isn't null
  // must have a readable byte in front of it.
  return emptyValue.Ptr && (emptyValue.Ptr[-1] == '"' || emptyValue.Ptr[-1] == '\'');
}

void AddAlignment(TBlock value, std::string &element) {
  // "center" gives ",al=#c"; a value that isn't in the list leaves just ",al=".
  element += ",al=";
  if (IsEmptyBlock(value)) element += EndsInQuote(value) ? "_" : "!";
  for (const TNamedMark &alignment : alignments)
    if (BlockCompareStr(value, alignment.Name)) element.append("#").append(alignment.Mark);
}

void AddParam(const THtmlParam &param, std::string &element) {
  const auto is = [&](std::string_view name) { return BlockCompareStr(param.Name, name); };
  // None of these names is tested again below, so one parameter leaves at most one mark.
  for (const TNamedMark &mark : valueMarks)
    if (is(mark.Name)) element.append(mark.Mark).append(param.Value.View());
  if (is("src")) element += BlockBeginByStr(param.Value, "cid") ? ",cid" : ",src";
  else if (is("background")) element += BlockBeginByStr(param.Value, "cid") ? ",bac=cid" : ",bac=url";
  else if (is("onload")) element += ",onl";
  else if (is("align")) AddAlignment(param.Value, element);
  else if (is("style")) {
    TBlock side;
    if (GetStyleProp(param.Value, "float", side) && BlockCompareStr(side, "right")) element += ",right";
  }
}

void AppendLower(std::string_view code, std::string &element) {
  for (char c : code) element += static_cast<char>(LowerTable[c]);
}

std::string_view RawContentCode(THtmlItemKind kind) {
  switch (kind) {
  case THtmlItemKind::Comment: return "CM";
  case THtmlItemKind::Title: return "TI";
  case THtmlItemKind::Script: return "SC";
  case THtmlItemKind::Style: return "ST";
  case THtmlItemKind::Xml: return "XL";
  default: return "";
  }
}

bool IsTableTag(const THtmlItemRec &item) {
  switch (item.Tag) {
  case tagTD:
  case tagTR:
  case tagTABLE: return true;
  case tagBR:
  case tagIMG: return item.Kind == THtmlItemKind::Tag;
  default: return false;
  }
}

} // namespace

void THtmlStructure::Clear() {
  Signature.clear();
  TableSignature.clear();
  endsInText_ = tableEndsInText_ = false;
}

bool THtmlStructure::Add(std::string_view element) {
  // The 1 is the slash. A refused element changes nothing, so a shorter one may still fit later.
  if (Signature.size() + 1 + element.size() > longestSignature) return false;
  Signature.append("/").append(element);
  return true;
}

void THtmlStructure::AddToTable(std::string_view element) {
  const std::string_view separator = TableSignature.empty() ? "" : "/";
  if (TableSignature.size() + separator.size() + element.size() > longestTableSignature) return;
  TableSignature.append(separator).append(element);
  tableEndsInText_ = element == textCode;
}

void THtmlStructure::AddAdn(const THtmlItemRec &item, const THtmlParams &params) {
  if (item.Kind == THtmlItemKind::Text) {
    if (BlockTestAllBitClear(item.Text, AllLetters)) return;
    if (!endsInText_ && !Add(textCode)) return;
    endsInText_ = true;
    // Tags such as B don't reach the table signature: text, B, text gives "/TX/B/TX" in Signature
    // but one TX here, hence the separate flag.
    if (!tableEndsInText_) AddToTable(textCode);
    return;
  }
  const bool isStart = item.Kind == THtmlItemKind::Tag;
  const std::string_view code = HtmlTags[item.Tag].Code;
  element_ = isStart ? code : RawContentCode(item.Kind);
  if (isStart)
    for (const THtmlParam &param : params) AddParam(param, element_);
  else if (item.Kind == THtmlItemKind::EndTag) AppendLower(code, element_);
  // A kind without a code leaves element_ empty. What Signature refuses doesn't reach
  // TableSignature either.
  if (element_.empty() || !Add(element_)) return;
  endsInText_ = false;

  if (!IsTableTag(item)) return;
  // Drops the marks from AddParam and keeps the code; this needs the codes of all table tags here
  // to have two letters, as TD, TR, TA, BR and IM do.
  element_.resize(2);
  for (const THtmlParam &param : params) {
    if (BlockCompareStr(param.Name, "colspan")) element_ += ",col";
    if (BlockCompareStr(param.Name, "rowspan")) element_ += ",row";
  }
  AddToTable(element_);
}
