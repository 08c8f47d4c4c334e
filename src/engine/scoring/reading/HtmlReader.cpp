/*
 * Turns an HTML text into the plain text that it shows and gathers links, words and counts into a
 * context along the way. Read takes one item after the other, decodes it and lets DoItem choose
 * the handler; EndParsing then closes what is open and finishes the text. Tags steer the texts
 * behind them through the flags of the context and the stack of elements, which DoText asks for
 * font size and visibility. A link lives from OpenAnchor to CloseAnchor, and its text is whatever
 * the buffer gained in between.
 */
#include "engine/scoring/reading/HtmlReader.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"
#include "engine/scoring/reading/DomainFinder.h"
#include "engine/scoring/reading/HtmlText.h"
#include "engine/scoring/reading/UnsubWording.h"
#include <algorithm>
#include <set>

namespace {

constexpr uint8_t smallestNamedSize = 7;

/// The addresses of links without what may be left out, to find those that begin with a domain.
class TLinkStarts {
public:
  explicit TLinkStarts(const TLinkList &links) {
    for (int32_t i = 0; i < links.Count(); ++i) Add(links.Get(i)->Url.Url);
  }
  void Add(TBlock url) {
    const TBareUrl bare(url);
    starts_.insert(Key(bare.Protocol, bare.Text));
  }
  // A domain without a protocol is looked up under each protocol from upNone to upJavascript, one
  // with a protocol under its own and under upNone. "shop.example" finds a link to
  // "shop.example/buy".
  bool Has(TBlock domain) const {
    const TBareUrl bare(domain);
    // An empty text would be the start of every key of a protocol.
    if (IsEmptyBlock(bare.Text)) return false;
    for (int protocol = upNone; protocol <= upJavascript; ++protocol) {
      if (bare.Protocol != upNone && protocol != upNone && protocol != bare.Protocol) continue;
      const std::string key = Key(protocol, bare.Text);
      // In a sorted set the keys that begin with `key` follow it directly, so looking at the first
      // one is enough.
      const auto next = starts_.lower_bound(key);
      if (next != starts_.end() && next->starts_with(key)) return true;
    }
    return false;
  }

private:
  static std::string Key(int protocol, TBlock text) {
    std::string key(1, static_cast<char>(protocol));
    for (char c : text.View()) key += static_cast<char>(LowerNoAccentTable[c]);
    return key;
  }
  std::set<std::string> starts_;
};

} // namespace

// A member outside THtmlFindings that must not survive into the next text needs a line of its own
// here.
void THtmlContext::Clear() {
  static_cast<THtmlFindings &>(*this) = {};
  Links.Clear();
  Images.Clear();
  Structure.Clear();
  Styles.Clear();
  BadTags.Clear();
  paramHash_.Clear();
  stack_.Clear();
}

// The title and the cid of the background stay views of the source, so the source has to live as
// long as they are read.
int32_t LsHtmlparse(TBlock source, THtmlContext &context, TLsDico *dico) {
  context.Clear();
  THtmlReader(source, context, dico).Read();
  return context.Text.Len;
}

// The buffer gets its full size at once, because blocks such as LastLinkText point into it and
// would dangle if it moved. A source of 100 bytes reserves 50 * 3 + 16 = 166.
THtmlReader::THtmlReader(TBlock source, THtmlContext &context, TLsDico *dico)
    : context_(context), out_(context.buffer_), stack_(context.stack_), dico_(dico),
      plainLinks_(context.Profile.PlainLinksOnly), hidesInLinks_(context.Profile.HideTextInLinks), rest_(source) {
  context_.Links.SetDico(dico);
  context_.Images.SetDico(dico);
  // A rule of four bytes writes six; nothing else grows.
  out_.Reserve(std::max(source.Len, 0) / 2 * 3 + 16);
}

void THtmlReader::Read() {
  for (GetFirstHtmlItem(rest_, item_); item_.Kind != THtmlItemKind::Null; GetNextHtmlItem(rest_, item_)) {
    // Decoded just before it is handled, so a charset or a <pre> from an earlier tag already
    // counts.
    DecodeText(item_, &context_.Charset, context_.Has(TFlag::InPre));
    DoItem();
  }
  EndParsing();
}

void THtmlReader::DoItem() {
  context_.params_.clear();
  switch (item_.Kind) {
  case THtmlItemKind::Text:
    if (context_.Has(TFlag::InSelect)) return;
    if (item_.Text.Len > 0) DoText();
    break;
  case THtmlItemKind::Tag: DoStartTag(); break;
  case THtmlItemKind::EndTag: DoEndTag(); break;
  case THtmlItemKind::Comment: DoComment(); break;
  case THtmlItemKind::Title: DoTitle(); break;
  case THtmlItemKind::Style: context_.Styles.ParseStyle(item_.Text); break;
  case THtmlItemKind::Script:
  case THtmlItemKind::Xml: {
    TBlock language;
    if (GetTagParam(item_.Text, "language", language) && BlockBeginByStr(language, "jscript.encode"))
      context_.SetFlag(TFlag::EncodedScript, true);
    break;
  }
  default: break;
  }
  // Comes after the handlers, since DoStartTag fills the parameters.
  context_.Structure.AddAdn(item_, context_.params_);
  if (item_.Kind == THtmlItemKind::Tag) DoTagProperties();
}

void THtmlReader::EndParsing() {
  // A link without an end tag ends with the text. This must come first, as it still reads the
  // buffer by its offsets.
  CloseAnchor();
  context_.Text = out_.Text();
  TBlock rest = context_.Text;
  for (TBlock line; IsNotEmptyBlock(rest);) {
    BlockNextLine(rest, line);
    context_.TextLines += !BlockTestAllBitSet(line, cbBlank);
  }
  DecodeCharset();
  if (!plainLinks_ && dico_) AddHiddenDomains();
}

/// Into memory of its own: the texts of links stay where they are.
void THtmlReader::DecodeCharset() {
  if (!context_.Charset.Exists()) return;
  context_.decoded_.Reserve(context_.Text.Len);
  context_.decoded_.Add(context_.Text);
  context_.Text = context_.decoded_.Text();
  context_.Charset.BlockToCp1252(context_.Text, context_.Text);
}

/// Domains that tags split in the source stand whole in the text.
void THtmlReader::AddHiddenDomains() {
  if (BlockChrPos(context_.Text, '.') < 0) return;
  TLinkStarts starts(context_.Links);
  TDomainFinder finder(context_.Text, dico_);
  for (TBlock domain; finder.Next(domain);) {
    if (starts.Has(domain)) continue;
    context_.Links.AddLink(domain, LinkText::Hidden);
    // A domain that stands in the text several times is added once.
    starts.Add(domain);
  }
}

void THtmlReader::DoText() {
  const TBlock text = item_.Text;
  const bool isTiny = IsTiny(text), inLink = context_.Has(TFlag::InLink);
  // Blanks are written even where text is invisible, to keep words apart. Invisible text in a link
  // is written too, unless the profile hides it.
  const bool isShown = !stack_.Invisible || item_.Has(THtmlItemRec::WhiteOnly) || (inLink && !hidesInLinks_);
  context_.SetFlag(TFlag::TinyFragment, isTiny);
  context_.SetFlag(TFlag::Invisible, stack_.Invisible);
  if (!isTiny && isShown) WriteText(text);
  // With HideTextInLinks, neither the text of links nor one that begins with "http:" is counted.
  // Without it, the text of a link can be both written and counted here.
  if (stack_.Invisible && text.Len >= 2 && !(hidesInLinks_ && (inLink || BlockBeginByStr(text, "http:"))))
    CountInvisible(text);
  if (!plainLinks_ && dico_) AddShownDomains(text);
  if (isTiny) WriteTinyMark(text);
  if (stack_.CurFontSize >= 1 && stack_.CurFontSize <= 4) context_.SmallLetters += BlockBitCount(text, AllLetters);
}

/// Nobody reads the letters that stand tiny inside a word.
bool THtmlReader::IsTiny(TBlock text) const {
  // After a text of size 16 that ended inside a word, "x" is tiny at size 9, but "xy" only below
  // 7. Tiny texts change neither InWord nor prevFontSize_, so several in a row are all measured
  // against the last text written.
  return context_.Has(TFlag::InWord) && prevFontSize_ >= 14 &&
         (stack_.CurFontSize < 7 || (stack_.CurFontSize < 10 && text.Len == 1));
}

void THtmlReader::WritePending() {
  // A break takes the place of a blank, and several block tags in a row leave one break.
  if (context_.Has(TFlag::BreakPending)) out_.Add("\r\n");
  else if (context_.Has(TFlag::SpacePending)) out_.Add(' ');
  context_.SetFlag(TFlag::BreakPending, false);
  context_.SetFlag(TFlag::SpacePending, false);
}

void THtmlReader::WriteText(TBlock text) {
  WritePending();
  const int32_t start = out_.Length();
  out_.Add(text);
  context_.SetFlag(TFlag::EmptyLink, false);
  if (context_.Has(TFlag::InLink)) context_.LastLinkText = out_.From(start);
  if (!item_.Has(THtmlItemRec::Blank)) {
    context_.SetFlag(TFlag::TextWritten, true);
    if (!context_.Has(TFlag::InLink)) context_.SetFlag(TFlag::TextOutsideLinks, true);
  }
  // The text can't be empty here; DoItem sees to that.
  const char last = text.Ptr[text.Len - 1];
  context_.SetFlag(TFlag::InWord, last != ' ' && last != '~');
  context_.UnmappedChars += BlockCharCount(text, static_cast<char>(cmOther));
  if (stack_.CurFontSize == smallestNamedSize && prevFontSize_ == smallestNamedSize)
    context_.TinyWords += BlockWordCount(text);
  // Only now, as the count of tiny words above needs the size of the text before.
  prevFontSize_ = stack_.CurFontSize;
}

void THtmlReader::WriteTinyMark(TBlock text) {
  if (*text.Ptr != ' ') context_.TinyLetters += BlockBitCount(text, AllLetters);
  out_.Add(hidesInLinks_ ? '\xA0' : '~');
  context_.SetFlag(TFlag::EmptyLink, false);
}

void THtmlReader::CountInvisible(TBlock text) {
  // Windows-1252 has no character for the five bytes behind the question mark. They count as
  // letters, so a word with a badly converted letter is still a word.
  constexpr TByteSet replacements("?\x81\x8D\x8F\x90\x9D");
  context_.InvisibleChars += text.Len;
  context_.InvisibleTexts.AddBlock(text, false, false);
  for (TBlock word; IsNotEmptyBlock(text);) {
    BlockBeforeBitSet(text, cbBlank | cbDot | cbComma, true, word);
    const std::string_view view = word.View();
    context_.InvisibleWords += view.size() > 1 && std::all_of(view.begin(), view.end(), [&](char c) {
                                 return HasClass(c, AllLetters) || replacements.Has(c);
                               });
  }
}

/// A text that shows an address leads there, or should.
void THtmlReader::AddShownDomains(TBlock text) {
  const int32_t dot = BlockChrPos(text, '.');
  if (dot < 0 || dot == text.Len - 1) return;
  TDomainFinder finder(text, dico_);
  for (TBlock domain; finder.Next(domain);) {
    if (!context_.Has(TFlag::InLink)) context_.Links.AddLink(domain, LinkText::WithoutLink);
    else if (!BlockSameUrl(link_.Url, domain)) context_.Links.AddLink(domain, LinkText::OtherThanLink);
  }
}

void THtmlReader::OpenAnchor() {
  TBlock url;
  // An anchor without a usable address, such as a mere name, leaves the open link open.
  if (!ParseURL("href", url)) return;
  CloseAnchor();
  context_.SetFlag(TFlag::InLink, true);
  context_.SetFlag(TFlag::EmptyLink, true);
  ++context_.LinkCount;
  // LastText is taken after CloseAnchor, which moves its start behind the closed link.
  link_ = {url, TBlock(), LastText(), out_.Length()};
}

void THtmlReader::CloseAnchor() {
  if (!context_.Has(TFlag::InLink)) return;
  TBlock text = out_.From(link_.TextStart);
  BlockTrim(text); // one that begins a paragraph or a cell begins with a line break
  AddTextLink(text);
  TBlock linkDomain, imageDomain;
  if (BlockHttpDomain(link_.Url, linkDomain) && BlockHttpDomain(link_.Img, imageDomain))
    context_.ForeignLinkedImages += !BlockCompare(linkDomain, imageDomain);
  // Neither text nor image was written: the link is only counted, and the text before it stays for
  // the next one.
  if (context_.Has(TFlag::EmptyLink)) ++context_.EmptyLinks;
  else {
    TLink *link = context_.Links.AddLink(link_.Url, text);
    if (IsEmptyBlock(link->TextBefore)) link->TextBefore = link_.TextBefore;
    TBlock wording;
    // LastText runs from the end of the last link through the text of this one, so lastTextStart_
    // may move only afterwards.
    if (!plainLinks_ && BlockFindUnsub(link_.Url, LastText(), wording, context_.unsubWords_, dico_)) {
      context_.UnsubUrls.AddBlock(link_.Url, false, false);
      context_.UnsubTexts.AddBlock(wording, false, false);
    }
    lastTextStart_ = out_.Length();
  }
  context_.SetFlag(TFlag::InLink, false);
  link_ = {};
}

/// The words of a link's text. Letters that stand alone, "b u y", are joined.
void THtmlReader::AddTextLink(TBlock text) {
  BlockTrim(text);
  if (IsEmptyBlock(text) || BlockBeginByStr(text, "http://") || BlockContainStr(text, "www.") || IsBlockEmail(text))
    return;
  context_.LinkExclamations += BlockCharCount(text, '!');
  for (TBlock word; IsNotEmptyBlock(text);) {
    // "b u y now" collects b, u and y; "now" ends the run, which adds "buy" first and then "now".
    // The end of the text ends a run too.
    BlockBeforeBitSet(text, WordSeparators, true, word);
    if (word.Len == 1) AddLetter(word);
    if (word.Len != 1 || IsEmptyBlock(text)) AddLetter(TBlock());
    if (word.Len > 1) context_.LinkWords.AddBlock(word, false, false);
  }
}

/// An empty letter ends the run. What doesn't fit stays pending, so nothing that follows fits either.
void THtmlReader::AddLetter(TBlock letter) {
  std::array<char, 100> &letters = context_.joinedLetters_;
  // The words of all links share one array and lie one behind the other. With 98 letters used, a
  // run of three ends at 101 and is never added; its letters stay pending, which keeps `end` above
  // 100 from then on.
  const size_t end = joinedLength_ + pendingLetters_;
  if (letter.Len == 1) {
    if (end < letters.size()) letters[end] = *letter.Ptr;
    ++pendingLetters_;
  } else if (pendingLetters_ > 0 && end <= letters.size()) {
    context_.LinkWords.AddBlock(TBlock(letters.data() + joinedLength_, static_cast<int32_t>(pendingLetters_)), false,
                                false);
    joinedLength_ = end;
    pendingLetters_ = 0;
  }
}
