/*
 * Copies a plain text into the context's buffer without quote marks, counts its tags and collects
 * its links. LsTextParse empties the context and hands it to a reader, which makes one pass over
 * the source and then searches the finished copy for domains. With PlainLinksOnly, written-out
 * addresses are already taken during the pass and only bare domains are left to find. Otherwise
 * each domain found is also checked for wording about leaving a list.
 */
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/reading/DomainFinder.h"
#include "engine/scoring/reading/HtmlText.h"
#include "engine/scoring/reading/TextContext.h"
#include "engine/scoring/reading/UnsubWording.h"
#include <algorithm>

// The buffer isn't emptied here: Read does that through Reserve before it writes.
void TTextContext::Clear() {
  Text = TBlock();
  StartsWithTag = false;
  Links.Clear();
  UnsubUrls.Clear();
  UnsubTexts.Clear();
  TagCount = UrlObfuscations = 0;
}

/// Copies the text byte by byte; each step below takes what begins at the current one.
class TTextReader {
public:
  TTextReader(TBlock source, TTextContext &context, TLsDico *dico)
      : context_(context), out_(context.buffer_), dico_(dico), rest_(source), end_(source.Ptr + source.Len) {}

  void Read() {
    // No step adds more bytes than it takes from the source, so this capacity suffices, nothing is
    // dropped and views of the buffer stay valid.
    out_.Reserve(std::max(rest_.Len, 0));
    while (IsNotEmptyBlock(rest_)) ReadNext();
    context_.Text = out_.Text();
    if (context_.profile_.PlainLinksOnly) FindBareDomains();
    else FindDomains();
  }

private:
  void ReadNext() {
    const char c = *rest_.Ptr;
    if (c == '\n' || c == '\r') {
      CopyBytes(1);
      atLineStart_ = true;
      return;
    }
    // The flag stays set here, so nested marks go too: ">>| a" becomes " a". A blank ends this,
    // and "> > a" becomes " > a".
    if (atLineStart_ && (c == '>' || c == '|')) return OffsetBlock(rest_, 1);
    atLineStart_ = false;
    if (c == '<' && ReadBracket()) return;
    if (context_.profile_.PlainLinksOnly && ReadUrl()) return;
    if (c != '\xA0') return CopyBytes(1);
    out_.Add(' ');
    OffsetBlock(rest_, 1);
  }

  void CopyBytes(int32_t count) {
    out_.Add(TBlock(rest_.Ptr, count));
    OffsetBlock(rest_, count);
  }

  /// False when the "<" is an ordinary character.
  bool ReadBracket() {
    constexpr std::string_view forwarded = "<<message.txt>>";
    if (rest_.View().starts_with(forwarded)) {
      CopyBytes(static_cast<int32_t>(forwarded.size()));
      return true;
    }
    if (const char *greater = greater_.FindChar(rest_.Ptr, end_, '>')) {
      const TBlock inner(rest_.Ptr + 1, static_cast<int32_t>(greater - rest_.Ptr - 1));
      if (context_.profile_.PlainLinksOnly && BlockBeginByStr(inner, "http://")) {
        OffsetBlock(rest_, inner.Len + 2);
        AddShownUrl(inner);
        out_.Add(' ');
        return true;
      }
      if (IsAddress(inner)) {
        CopyBytes(inner.Len + 2);
        return true;
      }
    }
    return ReadTag();
  }

  bool IsAddress(TBlock inner) {
    const char *at = at_.FindChar(inner.Ptr, end_, '@'), *last = inner.Ptr + inner.Len;
    return at && at < last && blank_.Find(inner.Ptr, [this](const char *from) {
      return std::find_if(from, end_, [](char c) { return CharClassTable.Has(c, cbBlank); });
    }) >= last;
  }

  /// Counts known tags. They stay in the text, unless the profile takes them out.
  bool ReadTag() {
    // Parsed on a copy of the position: when this returns false, the "<" is still there to be
    // copied as text.
    TBlock after = rest_;
    ClearHtmlItem(item_, 0);
    ParseTagItem(after, item_);
    if (item_.Kind == THtmlItemKind::Null || item_.Tag == tagNone || item_.Tag == tagXml) return false;
    ++context_.TagCount;
    // Quote marks and removed tags leave the buffer empty, so they may stand before this tag.
    if (out_.Length() == 0) context_.StartsWithTag = true;
    if (!context_.profile_.RemoveTags) return false;
    TBlock href;
    if (item_.Kind == THtmlItemKind::Tag && item_.Tag == tagA && GetTagParam(item_.Text, "href", href)) AddUrl(href);
    rest_ = after;
    return true;
  }

  /// An address as it stands, up to a blank or a bracket.
  bool ReadUrl() {
    if (!BlockBeginByStr(rest_, "http:") && !BlockBeginByStr(rest_, "www.")) return false;
    TBlock url, after = rest_;
    BlockBeforeBitSet(after, cbBlank | cbUnsafe, false, url);
    // If the address was cut off before its first dot, it is read again from the start, up to a
    // blank only.
    if (BlockChrPos(url, '.') < 0) BlockBeforeBitSet(after = rest_, cbBlank, false, url);
    rest_ = after;
    AddShownUrl(url);
    return true;
  }

  void AddShownUrl(TBlock url) {
    // Decoding changes the bytes it is given, so it gets the copy and the source stays as it was.
    const int32_t start = out_.Length();
    out_.Add(url);
    AddUrl(out_.From(start));
  }

  /// Takes out what line breaks and markup left in the address.
  TBlock AddUrl(TBlock url) {
    BlockTrim(url);
    BlockRightTrimChars(url, "\"<=>");
    BlockRemoveBitSet(url, cbBlank);
    DecodeUrl(url, context_.UrlObfuscations, true, url);
    context_.Links.AddLink(url, TBlock());
    return url;
  }

  void FindDomains() {
    TDomainFinder finder(context_.Text, dico_);
    const char *previous = context_.Text.Ptr;
    for (TBlock domain, wording; finder.Next(domain); previous = finder.Rest().Ptr) {
      // Begins behind the previous domain, so that the words before one link aren't credited to
      // the next.
      const TBlock before(previous, static_cast<int32_t>(domain.Ptr - previous));
      const TBlock url = AddUrl(domain);
      if (!BlockFindUnsub(url, before, wording, context_.unsubWords_, dico_)) continue;
      context_.UnsubUrls.AddBlock(url, false, false);
      context_.UnsubTexts.AddBlock(wording, false, false);
    }
  }

  void FindBareDomains() {
    constexpr std::string_view pattern = " [a-z]+\\.(com|net|org|biz|info)[ \\x0a\\x0d]";
    TRegExpr expression = NewRegex(pattern);
    for (TBlock rest = context_.Text; expression.ExecInPlace(rest);) {
      const TBlock match(rest.Ptr + expression.MatchPos(0) - 1, expression.MatchLen(0));
      AddUrl(match);
      // The closing blank is kept, for it may open the next match: " a.com b.net " has 7 bytes in
      // its first match, moves on by 6 and finds " b.net ".
      OffsetBlock(rest, static_cast<int32_t>(match.Ptr - rest.Ptr) + match.Len - 1);
    }
  }

  TTextContext &context_;
  TTextBuffer &out_;
  TLsDico *dico_;
  TBlock rest_;
  const char *end_;
  bool atLineStart_ = true;
  THtmlItemRec item_;
  TAhead greater_, at_, blank_;
};

int32_t LsTextParse(TBlock source, TTextContext &context, TLsDico *dico) {
  context.Clear();
  context.Links.SetDico(dico);
  TTextReader(source, context, dico).Read();
  return context.Text.Len;
}
