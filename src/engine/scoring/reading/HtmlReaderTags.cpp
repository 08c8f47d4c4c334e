/*
 * Handles tags, comments and titles for the reader: what they hold goes to the context, what they
 * set goes to the stack of elements. DoStartTag has to read the parameters first, because later
 * steps look them up; then it opens the element or leaves the tag to DoOtherTag, and at last
 * records addresses, names, the tag and its parameter values. DoEndTag takes elements off the
 * stack and ends links and modes. DoTagProperties runs after a start tag is handled and decides
 * which break or blank precedes the next text.
 */
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"
#include "engine/scoring/reading/HtmlReader.h"
#include "engine/scoring/reading/HtmlText.h"
#include <algorithm>

namespace {

constexpr int32_t mostTags = 1000;
// Once so many different sizes are known, new ones are passed over, but the known ones are still
// counted.
constexpr size_t mostImageSizes = 32;

/// Parameters whose values differ from message to message.
bool IsUntoldParam(TBlock name) {
  static const std::unordered_set<TBlock, TFoldedHash, TFoldedEqual> untold = {
      "href",   "src",   "class",  "id",     "title",  "alt",     "name", "content", "width",
      "height", "value", "lowsrc", "action", "coords", "tableid", "text", "cite",    "usemap"};
  // Any byte that isn't a letter rules a name out, as in "http-equiv". The two beginnings cover
  // event handlers such as "onclick" and namespaces.
  return !BlockTestAllBitSet(name, AsciiLetters) || BlockBeginByStr(name, "on") || BlockBeginByStr(name, "xmlns") ||
         untold.contains(name);
}

/// Do colours and sizes hold until the end tag?
bool OpensElement(THtmlTag tag) {
  // DoStartTag and DoEndTag both ask here, so a tag added to the list is pushed and popped alike.
  // Links, tables and the body have their own ways onto the stack.
  switch (tag) {
  case tagFONT:
  case tagP:
  case tagDIV:
  case tagSPAN:
  case tagSTRONG:
  case tagLI:
  case tagSMALL:
  case tagUL:
  case tagH1:
  case tagH2:
  case tagH3:
  case tagH4:
  case tagH5:
  case tagH6: return true;
  default: return false;
  }
}

// The size a heading starts with, before styles and parameters change it. In text of size 14, <h2>
// gives 24 and <span> keeps 14.
uint8_t HeadingSize(THtmlTag tag, uint8_t otherwise) {
  switch (tag) {
  case tagH1: return 36;
  case tagH2: return 24;
  case tagH3: return 18;
  case tagH4: return 16;
  case tagH5: return 12;
  case tagH6: return 10;
  default: return otherwise;
  }
}

// A match at the very first byte doesn't count: "window.open(" contains "open(" behind its start,
// "open(" alone doesn't.
bool ContainsBehindStart(TBlock value, std::string_view text) {
  OffsetBlock(value, 1);
  return BlockContainStr(value, text);
}

/// Sizes, addresses and what an office program writes for itself say nothing about the sender.
bool IsToldProperty(TBlock name, TBlock value) {
  constexpr std::string_view untold[] = {"image", "mailto:", "cid:"};
  // Names are compared whole, so "width" is dropped and "max-width" stays, while "mso-" counts
  // anywhere in the name.
  return IsNotEmptyBlock(value) && !BlockCompareStr(name, "width") && !BlockCompareStr(name, "height") &&
         !BlockContainStr(name, "mso-") &&
         std::none_of(std::begin(untold), std::end(untold),
                      [&](std::string_view word) { return BlockContainStr(value, word); });
}

/// The text after `name` and "=", up to a space.
bool FindAssigned(TBlock text, std::string_view name, TBlock &value) {
  // In "text/html; charset=utf-8", "charset" gives "utf-8". The "=" must follow the name directly.
  BlockAfterStr(text, name, true, value);
  if (IsEmptyBlock(value) || *value.Ptr != '=') return false;
  OffsetBlock(value, 1);
  // Without this, a blank behind the "=" would end the value before it began.
  BlockLeftTrim(value);
  TBlock rest = value;
  BlockBeforeChar(rest, value, ' ');
  BlockUnquote(value);
  return IsNotEmptyBlock(value);
}

} // namespace

/// Tags whose address is a link without a text.
struct THtmlReader::TAddressTag {
  THtmlTag Tag;
  std::string_view Param;
  bool IsLink; // that people may click
  uint32_t Flag;
};
// The class declares the number of rows as well, so a new row needs a change there.
constexpr THtmlReader::TAddressTag THtmlReader::addressTags[] = {{tagAREA, "href", true, 0},
                                                                 {tagFORM, "action", true, 0},
                                                                 {tagBASE, "href", false, 0},
                                                                 {tagEMBED, "src", false, TFlag::Embed},
                                                                 {tagIFRAME, "src", false, TFlag::Iframe}};

/// Only a tag with a blank has any.
bool THtmlReader::Param(std::string_view name, TBlock &value) const {
  // A tag without parameters leaves the value empty, so callers such as NewElement may use it
  // without looking at the result.
  value = TBlock();
  return hasParams_ && GetTagParam(item_.Text, name, value);
}

void THtmlReader::AddParamText(std::string_view name, TBlockList &list) {
  if (TBlock value; Param(name, value)) list.AddBlock(value, false, false);
}

void THtmlReader::ReadParams() {
  hasParams_ = !BlockTestAllBitClear(item_.Text, cbBlank);
  if (!hasParams_) return;
  // A copy, because reading the parameters shrinks it. DoItem has emptied the list before.
  TBlock rest = item_.Text;
  THtmlParam param;
  for (bool is = GetFirstTagParam(rest, param.Name, param.Value); is;
       is = GetNextTagParam(rest, param.Name, param.Value))
    context_.params_.push_back(param);
}

void THtmlReader::DoStartTag() {
  ReadParams();
  if (OpensElement(item_.Tag)) {
    // A new paragraph ends the one before, as the end tag of <p> may be left out in HTML.
    if (item_.Tag == tagP) stack_.PopTag(tagP);
    if (item_.Tag == tagFONT) PushTag("color", "size");
    else PushTag();
  } else DoOtherTag();
  for (const TAddressTag &tag : addressTags)
    if (tag.Tag == item_.Tag) AddUrlParam(tag);
  AddParamText("class", context_.Classes);
  AddParamText("name", context_.Names);
  AddParamText("id", context_.Names);
  AddTag();
  AddTagParams();
}

void THtmlReader::DoOtherTag() {
  TBlock value;
  switch (item_.Tag) {
  case tagTABLE:
  case tagTR:
  case tagTD:
  case tagTH:
    PushTable();
    ParseBackgroundImg();
    break;
  case tagA:
    OpenAnchor();
    AddParamText("title", context_.AltTexts);
    PushTag();
    break;
  case tagIMG: DoImage(); break;
  case tagAREA: AddParamText("alt", context_.AltTexts); break;
  case tagBODY: DoBody(); break;
  case tagHTML: context_.SetFlag(TFlag::HtmlStart, true); break;
  case tagMETA: ParseMeta(); break;
  case tagHR: out_.Add("----"); break;
  case tagFORM: ++context_.FormCount; break;
  case tagPRE: context_.SetFlag(TFlag::InPre, true); break;
  case tagSELECT: context_.SetFlag(TFlag::InSelect, true); break;
  case tagLINK:
    if (Param("type", value) && BlockEndByStr(value, "/css")) context_.SetFlag(TFlag::StyleSheetLink, true);
    break;
  case tagOBJECT:
    if (Param("data", value) && isBlockUrl(value)) context_.SetFlag(TFlag::ObjectUrl, true);
    break;
  case tagNone:
    // An unknown name with "@" is more likely an address in angle brackets, and one with "=" has
    // parameters; neither counts as a bad tag.
    if (BlockChrPos(item_.Text, '@') < 0 && BlockChrPos(item_.Text, '=') < 0)
      context_.BadTags.incBlockCount(item_.Text, 1);
    break;
  default: break;
  }
}

void THtmlReader::DoEndTag() {
  if (OpensElement(item_.Tag)) return stack_.PopTag(item_.Tag);
  switch (item_.Tag) {
  case tagTD:
  case tagTR:
  case tagTABLE:
  case tagTH: stack_.CloseTable(item_.Tag); break;
  case tagA:
    CloseAnchor();
    stack_.PopTag(tagA);
    break;
  case tagBODY:
    stack_.PopTag(tagBODY);
    // Reading goes on behind the end tag; CountImage uses the flag to count images that follow it.
    context_.SetFlag(TFlag::BodyEnd, true);
    context_.SetFlag(TFlag::BreakPending, true);
    break;
  case tagHTML: context_.SetFlag(TFlag::HtmlEnd, true); break;
  case tagPRE: context_.SetFlag(TFlag::InPre, false); break;
  case tagSELECT: context_.SetFlag(TFlag::InSelect, false); break;
  default: break;
  }
}

void THtmlReader::DoTagProperties() {
  const uint8_t properties = HtmlTags[item_.Tag].Properties;
  // A line is written at once, so two such tags in a row give two line ends, while blocks only
  // note a break and two of them give one. This comes before tfBlock, as it clears the break that
  // a tag with both must set again.
  if (properties & tfLine) {
    out_.Add("\r\n");
    context_.SetFlag(TFlag::BreakPending, false);
  }
  if (properties & tfBlock) context_.SetFlag(TFlag::BreakPending, true);
  if (properties & tfSpace) context_.SetFlag(TFlag::SpacePending, true);
  // The next text starts a new word, so IsTiny can't take it for a fragment.
  if (properties & (tfLine | tfBlock | tfSpace)) context_.SetFlag(TFlag::InWord, false);
}

void THtmlReader::DoBody() {
  TBlock value;
  if (Param("onload", value) && ContainsBehindStart(value, "open(")) ++context_.Popups;
  // Popups are counted for each <body>, but only the first one sets colours and opens an element.
  if (context_.Has(TFlag::BodyStart)) return;
  if (Param("link", value)) bodyLinkColor_ = ParseHtmlColor(value);
  if (Param("text", value)) bodyTextColor_ = ParseHtmlColor(value);
  // What was counted as invisible before the body was judged without its colours, so the count
  // starts again.
  context_.InvisibleChars = context_.InvisibleWords = 0;
  context_.InvisibleTexts.Clear();
  // The two colours have to be read before this, because NewElement starts from them.
  stack_.Push(NewElement(true));
  ParseBackgroundImg();
  PushTable();
  context_.SetFlag(TFlag::BodyStart, true);
}

void THtmlReader::ParseBackgroundImg() {
  TBlock value;
  const bool isBody = item_.Tag == tagBODY;
  if (!Param("background", value)) return;
  // Any background sets this flag; only one with "cid:" goes into the list, without these four
  // bytes.
  if (isBody) context_.SetFlag(TFlag::BodyBackground, true);
  if (!BlockBeginByStr(value, "cid:")) return;
  OffsetBlock(value, 4);
  context_.Backgrounds.AddBlock(value, false, false);
  if (!isBody) return;
  context_.SetFlag(TFlag::BodyCidBackground, true);
  context_.BodyBackgroundCid = value;
}

void THtmlReader::DoImage() {
  const bool inLink = context_.Has(TFlag::InLink);
  if (inLink) context_.SetFlag(TFlag::EmptyLink, false);
  CountImage(inLink);
  TBlock url, alt;
  Param("alt", alt);
  if (Param("src", url)) {
    // Decoded first, so that the tests for "cid:" and the list of images see the plain address.
    DecodeUrl(url, context_.UrlObfuscations, true, url);
    context_.Images.AddImg(url, link_.Url, alt);
    // Has to be asked before the mark is written, since LastText would contain it.
    const bool isCid = BlockBeginByStr(url, "cid:"), startsText = inLink && IsEmptyBlock(LastText());
    context_.CidImages += isCid;
    WritePending();
    out_.Add(isCid ? "!%CID%!" : "!%IMG%!");
    if (inLink) context_.LastImgUrl = link_.Img = url;
    // If nothing was written since the last link, the text of this link begins behind the mark: an
    // image followed by "Buy" gives "Buy", without the mark.
    if (startsText) link_.TextStart = out_.Length();
    if (DetectHideUrl("src,dynsrc,longdesc,lowsrc,alt,name,title,id,onclick,onmouse*", url))
      context_.SetFlag(TFlag::ImageHidesUrl, true);
  }
  AddImageSize();
  context_.AltTexts.AddBlock(alt, false, false);
  if (TBlock source; Param("dynsrc", source) && ContainsBehindStart(source, "window.open")) ++context_.Popups;
}

void THtmlReader::CountImage(bool isLinked) {
  ++context_.ImageCount;
  context_.LinkedImages += isLinked;
  // An image with a map counts as linked even outside a link, because its areas can be clicked.
  if (BlockContainStr(item_.Text, "usemap")) {
    ++context_.LinkedImages;
    ++context_.MapImages;
    isLinked = true;
  }
  context_.ImagesAfterBody += context_.Has(TFlag::BodyEnd);
  context_.TableImages += stack_.TableDepth > 0;
  // From here on only images count that stand before the first text that isn't blank. There may be
  // several; the largest width and height win, each on its own, so 600x50 and 200x90 give 600 and
  // 90.
  if (context_.Has(TFlag::TextWritten)) return;
  context_.FirstImage = true;
  context_.FirstImageLinked |= isLinked;
  TBlock value;
  if (Param("width", value)) context_.FirstImageWidth = std::max(context_.FirstImageWidth, BlockToInt(value, -1));
  if (Param("height", value)) context_.FirstImageHeight = std::max(context_.FirstImageHeight, BlockToInt(value, -1));
}

void THtmlReader::AddImageSize() {
  TBlock width, height;
  if (!Param("width", width) || !Param("height", height)) return;
  // Width 600 and height 80 give the key "600x80".
  key_ = std::to_string(BlockToInt(width, -1)) + "x" + std::to_string(BlockToInt(height, -1));
  if (context_.ImageSizes.size() < mostImageSizes || context_.ImageSizes.contains(key_)) ++context_.ImageSizes[key_];
}

void THtmlReader::DoComment() {
  // "<!-- hi -->" loses its angle brackets, then the "!", then the dashes, and " hi " is left.
  TBlock text = item_.Text;
  BlockTrimBitSet(text, cbLess | cbGreater);
  OffsetBlock(text, 1);
  BlockTrimBitSet(text, cbDash);
  // Without an <html> tag there is no telling where the head ends, so every comment counts as one
  // of the body.
  const bool isInBody = context_.Has(TFlag::BodyStart) || !context_.Has(TFlag::HtmlStart);
  if (isInBody && !BlockContainStr(text, "[if ") && !BlockContainStr(item_.Text, "<xml>"))
    context_.Comments.AddBlock(text, false, false);
}

void THtmlReader::DoTitle() {
  // Keeps what lies between the first ">" and the last "<": "<title>Sale</title>" gives "Sale". A
  // later title replaces an earlier one.
  TBlock start, text = item_.Text;
  BlockBeforeChar(text, start, '>');
  if (const int32_t end = BlockLastCharPos(text, '<'); end >= 0) text.Len = end;
  context_.Title = text;
}

void THtmlReader::ParseMeta() {
  TBlock kind, content, value;
  Param("content", content);
  Param("http-equiv", kind);
  if (BlockCompareStr(kind, "content-type")) {
    // Takes effect from the next item on, as this one is already decoded, and again when the whole
    // text is converted at the end.
    if (FindAssigned(content, "charset", value)) context_.Charset.SetName(value);
  } else if (BlockCompareStr(kind, "refresh")) {
    if (FindAssigned(content, "url", value)) context_.Links.AddLink(value, LinkText::Refresh);
  } else if (Param("name", kind)) {
    const auto name = std::find_if(std::begin(MetaNames), std::end(MetaNames),
                                   [&](std::string_view known) { return BlockCompareStr(kind, known); });
    // The place in MetaNames is the place in Metas, so both must keep the same order and length.
    // The last tag of a name wins.
    if (name != std::end(MetaNames)) context_.Metas[static_cast<size_t>(name - std::begin(MetaNames))] = content;
  }
}

void THtmlReader::AddUrlParam(const TAddressTag &tag) {
  // Set even when the tag has no usable address.
  context_.Flags |= tag.Flag;
  TBlock url;
  if (!ParseURL(tag.Param, url)) return;
  context_.Links.AddLink(url, TBlock());
  context_.LinkCount += tag.IsLink;
}

bool THtmlReader::ParseURL(std::string_view name, TBlock &url) {
  if (!Param(name, url)) return false;
  DecodeUrl(url, context_.UrlObfuscations, true, url);
  // "#top" only jumps within the message and is no link.
  if (IsEmptyBlock(url) || *url.Ptr == '#') return false;
  const std::string_view allowed = plainLinks_ ? "href,datafld,onclick,onmouse*,urn,title,action"
                                               : "href,datafld,onclick,onmouse*,urn,title,action,style,xmlns";
  if (DetectHideUrl(allowed, url)) context_.SetFlag(TFlag::LinkHidesUrl, true);
  return true;
}

/// Another address in front of the real one, where a mail program may show it instead.
bool THtmlReader::DetectHideUrl(std::string_view allowedNames, TBlock url) const {
  if (BlockStrCount(item_.Text, "http://") < 2) return false;
  return std::any_of(context_.params_.begin(), context_.params_.end(), [&](const THtmlParam &param) {
    return param.Value.Ptr < url.Ptr && BlockContainStr(param.Value, "http://") &&
           BlockMatchWord(param.Name, allowedNames, cbComma) < 0;
  });
}

// Later sources override earlier ones: first the size around the tag or that of a heading and the
// body's colours, then style sheets, the colour parameter, the style parameter and last the size
// parameter. So a style beats <font color>, but <font size> beats a style.
TTagParam THtmlReader::NewElement(bool withBackground, std::string_view colorParam, std::string_view sizeParam) {
  const THtmlTag tag = item_.Tag;
  TTagParam element{tag, NoColor, NoColor, HeadingSize(tag, stack_.CurFontSize)};
  if (tag == tagA) element.Color = bodyLinkColor_;
  if (tag == tagBODY || tag == tagTD) element.Color = bodyTextColor_;
  TBlock value, className, id, style;
  Param("class", className);
  Param("id", id);
  if (withBackground && hasParams_) GetTagBackgroundColor(item_.Text, element.BgColor);
  context_.Styles.GetStyleValues(tag, className, id, element);
  if (!colorParam.empty() && Param(colorParam, value)) element.Color = ParseHtmlColor(value);
  if (Param("style", style)) {
    // A background image found so far stays, even if the style parameter names a colour.
    const bool isImage = element.BgColor == ImageBackground;
    GetStyleColor(style, element.Color);
    GetStyleBackgroundColor(style, element.BgColor);
    GetStyleFontSize(style, element.FontSize);
    if (isImage) element.BgColor = ImageBackground;
  }
  if (!sizeParam.empty() && Param(sizeParam, value)) ParseHtmlFontSize(value, element.FontSize);
  return element;
}

void THtmlReader::PushTag(std::string_view colorParam, std::string_view sizeParam) {
  stack_.Push(NewElement(false, colorParam, sizeParam));
}

void THtmlReader::PushTable() {
  // NewElement reads the current font size from the stack, so it runs only after OpenTable has
  // dealt with the table's state.
  if (stack_.OpenTable(item_.Tag)) stack_.PushTable(NewElement(true));
}

/// Line breaks in the tag become spaces.
void THtmlReader::AddTag() {
  TBlock text = item_.Text;
  // A known tag without a blank has no parameters and tells nothing: "<b>" is left out, "<p
  // align=center>" is kept. Unknown tags are kept either way.
  if (context_.Tags.Count() >= mostTags || (item_.Tag != tagNone && BlockTestAllBitClear(text, cbBlank))) return;
  // Changes the bytes of the tag itself, so the parameter values that AddTagParams reads
  // afterwards have spaces as well.
  BlockSwapChar(text, '\r', ' ');
  BlockSwapChar(text, '\n', ' ');
  // The set holds views, not copies, so the bytes of a tag must not change any more while the
  // reader lives.
  if (tagHash_.insert(text.View()).second) context_.Tags.AddBlock(text, false, false);
}

void THtmlReader::AddTagParams() {
  if (item_.Tag == tagXml || item_.Tag == tagX || item_.Tag == tagCF || item_.Tag == tagNone) return;
  for (const THtmlParam &param : context_.params_) {
    if (IsUntoldParam(param.Name)) continue;
    // Values with a slash or a backslash are mostly addresses. The test comes before styles are
    // split, so a style that contains one is passed over whole.
    if (IsEmptyBlock(param.Value) || BlockChrPos(param.Value, '/') >= 0 || BlockChrPos(param.Value, '\\') >= 0 ||
        BlockBeginByStr(param.Value, "mailto:") || BlockBeginByStr(param.Value, "cid:"))
      continue;
    if (!BlockCompareStr(param.Name, "style")) {
      AddParamValue({}, param.Name, param.Value);
      continue;
    }
    // In a <td>, style="color:red" becomes "td.style.color=red".
    TBlock style = param.Value, name, value;
    for (bool is = GetFirstStyleProp(style, name, value); is; is = GetNextStyleProp(style, name, value))
      if (IsToldProperty(name, value)) AddParamValue("style.", name, value);
  }
}

/// "td.align=center"
void THtmlReader::AddParamValue(std::string_view prefix, TBlock name, TBlock value) {
  // Only the name of the tag is lowered here; parameter and value stay as they were written.
  StrToLower(HtmlTags[item_.Tag].Name, key_);
  key_.append(".").append(prefix).append(name.View()).append("=").append(value.View());
  int32_t index;
  // A value that is already known adds nothing, so the list holds each one once per text.
  if (!context_.paramHash_.InsertKey(key_, 0, index)) return;
  TBlock stored;
  // The list gets the block that the hash stores, because key_ is overwritten by the next value.
  context_.paramHash_.getBlock(index, stored);
  context_.ParamValues.AddBlock(stored, false, false);
}
