/*
 * Holds the table of known HTML tags and finds the tag that belongs to a name. The table is
 * indexed by THtmlTag, so its rows must stand in the order of that enum; a row that is moved or
 * inserted alone would give tags a wrong name and code. The last row belongs to tagNone, so code
 * that indexes with an unknown tag still gets a row, with the code "NO". FindHtmlTag tests
 * prefixes first and then looks for the exact name in a map made from the same table.
 */
#include "engine/scoring/reading/HtmlTags.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/blocks/FoldedKey.h"
#include <unordered_map>

// clang-format off
constexpr THtmlTagRow HtmlTags[tagNone + 1] = {
  {"FONT", "FT", 1}, {"BR", "BR", 8}, {"P", "P", 5}, {"TD", "TD", 3}, {"DIV", "DV", 5}, {"SPAN", "SP", 1},
  {"B", "B", 1}, {"A", "A", 1}, {"TR", "TR", 5}, {"IMG", "IM", 2}, {"I", "I", 1}, {"TABLE", "TA", 5},
  {"O:*", "XO", 1}, {"STRONG", "SG", 1}, {"BODY", "BO", 1}, {"HTML", "HT", 1}, {"HEAD", "HD", 1}, {"META", "MT", 0},
  {"LI", "LI", 9}, {"TBODY", "TB", 1}, {"CENTER", "CE", 5}, {"TITLE", "TI", 1}, {"BLOCKQUOTE", "BQ", 5},
  {"SMALL", "SM", 1}, {"INPUT", "IN", 2}, {"U", "U", 1}, {"STYLE", "ST", 1}, {"OPTION", "OP", 1}, {"HR", "HR", 8},
  {"H4", "H4", 9}, {"UL", "UL", 5}, {"EM", "EM", 1}, {"LINK", "LK", 1}, {"SUP", "SU", 1}, {"MARQUEE", "MQ", 3},
  {"AREA", "AR", 0}, {"TT", "TT", 3}, {"BIG", "BG", 1}, {"FORM", "FO", 3}, {"PARAM", "PA", 2}, {"PRE", "PR", 1},
  {"DD", "DD", 3}, {"H2", "H2", 9}, {"DT", "DT", 5}, {"H1", "H1", 9}, {"SCRIPT", "SC", 5}, {"H3", "H3", 9},
  {"TH", "TH", 5}, {"MAP", "MA", 1}, {"SELECT", "SE", 3}, {"BASE", "BA", 0}, {"COL", "CL", 1}, {"OL", "OL", 5},
  {"EMBED", "EB", 3}, {"OBJECT", "OB", 3}, {"BGSOUND", "BS", 1}, {"X-", "X", 1}, {"DL", "DL", 5}, {"S", "S", 1},
  {"H5", "H5", 5}, {"LABEL", "LB", 3}, {"STRIKE", "SK", 1}, {"NOBR", "NB", 1}, {"IFRAME", "IF", 3},
  {"NOEMBED", "NE", 1}, {"TEXTAREA", "XA", 3}, {"NOSCRIPT", "NS", 1}, {"H6", "H6", 9}, {"COMMENT", "CM", 1},
  {"BASEFONT", "BF", 0}, {"ADDRESS", "AD", 1}, {"CAPTION", "CA", 1}, {"CODE", "CD", 1}, {"BLINK", "BL", 1},
  {"LAYER", "LA", 1}, {"MENU", "ME", 1}, {"DIR", "DI", 1}, {"XML", "XL", 1}, {"PLAINTEXT", "PT", 5},
  {"FRAMESET", "FS", 5}, {"SERVER", "SV", 1}, {"ILAYER", "IL", 1}, {"ISINDEX", "II", 4}, {"NOFRAMES", "NF", 1},
  {"NOLAYER", "NL", 1}, {"APPLET", "AP", 1}, {"FRAME", "FR", 0}, {"COLOR", "CO", 1}, {"CITE", "CI", 1},
  {"XMP", "XM", 1}, {"KBD", "KB", 1}, {"SUB", "SB", 1}, {"VAR", "VA", 1}, {"WBR", "WB", 0}, {"CF", "CF", 1},
  {"THEAD", "TE", 1}, {"TFOOT", "TF", 1}, {"ID", "ID", 1}, {"EMAIL", "EL", 1}, {"ABBR", "AB", 1},
  {"ACRONYM", "AC", 1}, {"BDO", "BD", 1}, {"BUTTON", "BU", 3}, {"COLGROUP", "CG", 1}, {"DEL", "DE", 1},
  {"DFN", "DF", 1}, {"FIELDSET", "FD", 1}, {"INS", "IS", 1}, {"LEGEND", "LE", 1}, {"OPTGROUP", "OG", 1},
  {"Q", "Q", 1}, {"SAMP", "SA", 1}, {"SPACER", "SR", 0}, {"LISTING", "LG", 1}, {"KEYGEN", "KG", 0},
  {"MULTICOL", "MC", 1}, {"TEXT", "TX", 0}, {"", "NO", 0}};
// clang-format on

THtmlTag FindHtmlTag(TBlock name) {
  // These families are known by how they begin or by a colon, so they must be tested before the
  // map, which finds just whole names: "cfoutput" is tagCF and "o:p" is tagXml.
  if (BlockBeginByStr(name, "cf")) return tagCF;
  if (BlockBeginByStr(name, "x-")) return tagX;
  if (BlockChrPos(name, ':') >= 0 || BlockBeginByStr(name, "?xml") || BlockBeginByStr(name, "xsl")) return tagXml;
  // Built on the first call and read-only from then on, so later calls can share it without a
  // lock.
  static const auto tags = [] {
    std::unordered_map<TBlock, THtmlTag, TFoldedHash, TFoldedEqual> byName;
    // Stops before the row of tagNone. The counter is one byte, so tagNone can be at most 255, or
    // the loop would never end. If two rows shared a name, emplace would keep the first.
    for (uint8_t tag = 0; tag < tagNone; ++tag) byName.emplace(HtmlTags[tag].Name, static_cast<THtmlTag>(tag));
    return byName;
  }();
  const auto found = tags.find(name);
  return found == tags.end() ? tagNone : found->second;
}
