/*
 * Cuts HTML source into a sequence of items: tags, texts, comments, and elements such as scripts
 * that are taken whole. GetFirstHtmlItem starts a source and GetNextHtmlItem goes on; both move
 * the source behind the item, and an item of kind Null means that it is used up. The same item
 * must be passed on from call to call, as it carries the InWord flag and the remembered searches.
 * Whatever can't be read as a tag or comment becomes text, so no input stops the reading. The
 * parameter functions then work on the text of a single tag.
 */
#include "engine/scoring/reading/HtmlItem.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"

namespace {

constexpr std::string_view tagBlanks = "\t\n\r ";
constexpr TByteSet tagBlankSet(tagBlanks), nameEnds("\t\n\r />\xA0"), valueOpeners("\t\n\r ="), tagMarks("\"'<>");

struct TRawContent {
  THtmlTag Tag;
  THtmlItemKind Kind;
};
// The index of an entry also picks its search in TSearches::EndTags, so that array needs a place
// for each of them.
constexpr TRawContent rawContents[] = {{tagTITLE, THtmlItemKind::Title},     {tagSTYLE, THtmlItemKind::Style},
                                       {tagSCRIPT, THtmlItemKind::Script},   {tagNOSCRIPT, THtmlItemKind::Useless},
                                       {tagCOMMENT, THtmlItemKind::Comment}, {tagXML, THtmlItemKind::Xml}};

const char *EndOf(TBlock block) { return block.Ptr + block.Len; }

void TakeItem(TBlock &source, THtmlItemRec &item, THtmlItemKind kind, const char *end) {
  item.Kind = kind;
  item.Text = TBlock(source.Ptr, static_cast<int32_t>(end - source.Ptr));
  OffsetBlock(source, item.Text.Len);
}

/// Searches of another source are forgotten.
THtmlItemRec::TSearches &SearchesIn(TBlock source, THtmlItemRec &item) {
  // Cutting items off the front leaves the end of a source where it was, so the end is enough to
  // tell one source from another while reading goes on.
  if (item.Searches.End != EndOf(source)) item.Searches = {.End = EndOf(source)};
  return item.Searches;
}

/// A comment that is never closed ends at the first ">"; without one it is text.
void ParseCommentItem(TBlock &source, THtmlItemRec &item) {
  const char *end = EndOf(source);
  THtmlItemRec::TSearches &searches = SearchesIn(source, item);
  // The length is checked before the dashes are read. "<!-->" is a whole comment, since the search
  // for "-->" starts at the "<" and may use the opening dashes. Declarations such as "<!DOCTYPE
  // html>" have no dashes and end at the first ">".
  if (source.Len >= 5 && source.Ptr[2] == '-' && source.Ptr[3] == '-') {
    const char *close = searches.CommentEnd.Find(source.Ptr, [end](const char *from) {
      const size_t at = std::string_view(from, static_cast<size_t>(end - from)).find("-->");
      return at == std::string_view::npos ? nullptr : from + at;
    });
    if (close) return TakeItem(source, item, THtmlItemKind::Comment, close + 3);
  }
  if (const char *greater = searches.Greater.FindChar(source.Ptr, end, '>'))
    TakeItem(source, item, THtmlItemKind::Comment, greater + 1);
}

/// Quotes hide ">" and "<" only where a value may begin.
const char *FindTagEnd(TBlock source) {
  const char *end = EndOf(source);
  for (const char *p = source.Ptr + 2; p < end; ++p) {
    if (!tagMarks.Has(*p)) continue;
    // A tag that was never closed ends before the next one: "<b <i>" gives "<b " and then "<i>".
    if (*p == '<') return p;
    if (*p == '>') return p + 1;
    // The apostrophe in "title=don't" opens nothing, as a letter stands before it. In title="x >
    // y" the quote follows "=", so the search jumps to the closing quote and passes the ">" by. A
    // quote that is never closed makes the tag reach to the end of the source.
    if (!valueOpeners.Has(p[-1])) continue;
    p = static_cast<const char *>(std::memchr(p + 1, *p, static_cast<size_t>(end - p - 1)));
    if (!p) return end;
  }
  return end;
}

TBlock TagName(TBlock tag) {
  OffsetBlock(tag, tag.Ptr[1] == '/' ? 2 : 1);
  int32_t length = 0;
  while (length < tag.Len && !nameEnds.Has(tag.Ptr[length])) ++length;
  return TBlock(tag.Ptr, length);
}

/// "</", the name, and a blank or ">".
const char *FindRawEnd(const char *from, const char *end, TBlock name) {
  while (from < end && (from = static_cast<const char *>(std::memchr(from, '<', static_cast<size_t>(end - from))))) {
    const TBlock rest(from, static_cast<int32_t>(end - from));
    // The length must leave room for one byte behind the name, which is read next. That byte keeps
    // "</scripts>" from ending a script.
    if (rest.Len > name.Len + 2 && from[1] == '/' && BlockCompareBuf(TBlock(from + 2, name.Len), name.Ptr, name.Len)) {
      const char after = from[2 + name.Len];
      if (after == '>' || tagBlankSet.Has(after)) return from;
    }
    ++from;
  }
  return nullptr;
}

/// Takes the content into the item, through the end tag.
void SkipRawContent(TBlock &source, THtmlItemRec &item) {
  for (size_t i = 0; i < std::size(rawContents); ++i) {
    if (rawContents[i].Tag != item.Tag) continue;
    item.Kind = rawContents[i].Kind;
    if (IsEmptyBlock(source)) return;
    const char *end = EndOf(source);
    THtmlItemRec::TSearches &searches = SearchesIn(source, item);
    const char *close = searches.EndTags[i].Find(
        source.Ptr, [&](const char *from) { return FindRawEnd(from, end, HtmlTags[item.Tag].Name); });
    // Without an end tag the item keeps its new kind but holds the start tag alone, and the
    // content is read as ordinary items.
    if (!close) return;
    const char *greater = searches.Greater.FindChar(close, end, '>');
    const char *start = item.Text.Ptr, *after = greater ? greater + 1 : end;
    // Start tag, content and end tag adjoin, so a longer length is all it takes. For
    // "<title>Hi</title>x" the text grows from 7 to 17 bytes and "x" is left in the source.
    item.Text.Len = static_cast<int32_t>(after - start);
    OffsetBlock(source, static_cast<int32_t>(after - source.Ptr));
  }
}

void ParseTextItem(TBlock &source, THtmlItemRec &item) {
  const char *end = EndOf(source);
  // The first byte is passed over because it may be a "<" that begins no tag. "< b <i>" thus gives
  // the text "< b ", and reading always moves on.
  const void *less = std::memchr(source.Ptr + 1, '<', static_cast<size_t>(source.Len - 1));
  TakeItem(source, item, THtmlItemKind::Text, less ? static_cast<const char *>(less) : end);
  item.SetFlag(THtmlItemRec::InWord, static_cast<uint8_t>(EndOf(item.Text)[-1]) > 32);
}

/// Cuts a value in quotes, or a bare one up to a byte of `ends`.
void CutParamValue(TBlock &source, TBlock &value, std::string_view ends) {
  const char quote = IsEmptyBlock(source) ? '\0' : *source.Ptr;
  if (quote == '"' || quote == '\'') {
    OffsetBlock(source, 1);
    BlockBeforeChar(source, quote, true, value);
  } else if (BlockBeforeSetofChars(source, value, ends, false)) OffsetBlock(source, 1);
  BlockTrim(value);
}

} // namespace

void ClearHtmlItem(THtmlItemRec &item, uint8_t flags) {
  item.Kind = THtmlItemKind::Null;
  item.Text = TBlock();
  item.Tag = tagNone;
  item.Flags = flags;
}

void GetFirstHtmlItem(TBlock &source, THtmlItemRec &item) {
  ClearHtmlItem(item, 0);
  // A new source can end at the same address as the last one, for instance in a reused buffer, and
  // SearchesIn would not notice. ClearHtmlItem leaves the searches alone, as they serve all items
  // of a source.
  item.Searches = {};
  GetNextHtmlItem(source, item);
}

void GetNextHtmlItem(TBlock &source, THtmlItemRec &item) {
  ClearHtmlItem(item, item.Flags & THtmlItemRec::InWord);
  // Blanks in front matter only if the text before ended inside a word. In "one<b> two" the flag
  // outlives the tag and " two" keeps its space; behind a tag that breaks the line the blank is
  // dropped.
  if (!item.Has(THtmlItemRec::InWord)) BlockLeftTrimBitSet(source, cbBlank);
  if (IsEmptyBlock(source)) return;
  if (*source.Ptr == '<') ParseTagItem(source, item);
  if (item.Kind == THtmlItemKind::Null) ParseTextItem(source, item);
}

void ParseTagItem(TBlock &source, THtmlItemRec &item) {
  // Returning with the kind still Null hands the "<" over to ParseTextItem.
  if (source.Len <= 2) return;
  const char second = source.Ptr[1];
  if (second == '!') return ParseCommentItem(source, item);
  if (second != '/' && second != '?' && !CharClassTable.Has(second, AsciiLetters)) return;

  TakeItem(source, item, second == '/' ? THtmlItemKind::EndTag : THtmlItemKind::Tag, FindTagEnd(source));
  item.Tag = FindHtmlTag(TagName(item.Text));
  // End tags stop here, so they neither set Break nor end the word.
  if (item.Kind != THtmlItemKind::Tag) return;
  SkipRawContent(source, item);
  // The kind is asked again, because SkipRawContent may have made a script or title of the tag.
  if (item.Kind == THtmlItemKind::Tag && (HtmlTags[item.Tag].Properties & (tfBlock | tfLine))) {
    item.SetFlag(THtmlItemRec::Break, true);
    item.SetFlag(THtmlItemRec::InWord, false);
  }
}

bool GetTagParam(TBlock tag, std::string_view name, TBlock &value) {
  value = TBlock();
  // An empty name would not move the search below forward.
  if (name.empty()) return false;
  const char *start = tag.Ptr;
  for (;;) {
    const int32_t at = BlockStrPos(tag, name);
    if (at < 0) return false;
    const char *found = tag.Ptr + at;
    OffsetBlock(tag, at + static_cast<int32_t>(name.size()));
    // The name must stand behind a blank or a quote, so "href" is not found in "xhref=". The
    // distance is tested first, since found[-1] would otherwise reach before the tag.
    if (found - start < 2 || !(tagBlankSet.Has(found[-1]) || found[-1] == '"' || found[-1] == '\'')) continue;
    BlockLeftTrim(tag);
    // The "=" may be missing if a double quote or "http" follows; any other text means that the
    // name was only a word, and the search goes on behind it.
    if (IsNotEmptyBlock(tag) && (*tag.Ptr == '=' || *tag.Ptr == '"' || BlockBeginByStr(tag, "http"))) break;
  }
  if (*tag.Ptr == '=') OffsetBlock(tag, 1);
  BlockLeftTrim(tag);
  CutParamValue(tag, value, " \t\n\r>\"");
  return true;
}

bool GetFirstTagParam(TBlock &tag, TBlock &name, TBlock &value) {
  BlockLeftTrim(tag);
  // This takes the tag's own name, such as "<a", out of the way; GetNextTagParam empties the
  // variable again.
  BlockBeforeBitSet(tag, cbBlank, false, name);
  return GetNextTagParam(tag, name, value);
}

bool GetNextTagParam(TBlock &tag, TBlock &name, TBlock &value) {
  name = value = TBlock();
  BlockLeftTrimBitSet(tag, cbBlank | cbEqual | cbGreater);
  TBlock word;
  BlockBeforeBitSet(tag, cbBlank | cbEqual | cbGreater, false, word);
  BlockLeftTrim(tag);
  // A word without "=" also returns false, with the name empty but the tag moved on. In "<td
  // nowrap align=center>" the first call stops at "nowrap" and the next finds "align", so only an
  // empty tag tells that nothing is left.
  if (IsEmptyBlock(tag) || *tag.Ptr != '=') return false;
  name = word;
  OffsetBlock(tag, 1);
  BlockLeftTrim(tag);
  CutParamValue(tag, value, " \t\n\r>");
  return true;
}
