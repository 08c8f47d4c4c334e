// What an HTML message says and how: its text as a reader sees it, what is hidden from him, its links and
// pictures, and measures of its markup. One object serves one message after the other.
#pragma once
#include "engine/hashing/HashCount.h"
#include "engine/scoring/mime/Charset.h"
#include "engine/scoring/mime/MimeProfile.h"
#include "engine/scoring/reading/HtmlStack.h"
#include "engine/scoring/reading/HtmlStructure.h"
#include "engine/scoring/reading/HtmlStyleSheet.h"
#include "engine/scoring/reading/LinkList.h"
#include "engine/scoring/reading/TextBuffer.h"
#include <array>
#include <map>

/// The names of META elements whose content is kept, in the order of THtmlContext::Metas.
inline constexpr std::string_view MetaNames[] = {"Title",     "Publisher",   "Keywords",      "Reply-to", "Category",
                                                 "Robots",    "Description", "Revisit-after", "Author",   "Copyright",
                                                 "Generator", "Abstract",    "IdentifierUrl"};

/// What is found out about one message.
struct THtmlFindings {
  enum TFlag : uint32_t {
    TextWritten = 0x1, // other than blanks
    InLink = 0x2,
    HtmlStart = 0x4,
    HtmlEnd = 0x8,
    BodyStart = 0x10,
    BodyEnd = 0x20,
    InWord = 0x40, // the text so far ends inside a word
    SpacePending = 0x80,
    BreakPending = 0x100,
    TextOutsideLinks = 0x200,
    ImageHidesUrl = 0x400, // a tag also holds another address, where none belongs
    LinkHidesUrl = 0x800,
    Invisible = 0x1000,
    TinyFragment = 0x2000, // the current text is a tiny piece of a word
    EmptyLink = 0x4000,    // the open link has no content yet
    EncodedScript = 0x8000,
    Iframe = 0x10000,
    ObjectUrl = 0x20000,
    InSelect = 0x40000,
    StyleSheetLink = 0x80000,
    BodyBackground = 0x100000, // a picture
    BodyCidBackground = 0x200000,
    Embed = 0x400000,
    InPre = 0x800000,
  };

  bool Has(TFlag flag) const { return (Flags & flag) != 0; }
  void SetFlag(TFlag flag, bool value) { Flags = value ? Flags | flag : Flags & ~flag; }

  uint32_t Flags = 0;
  TBlock Text, Title;
  int32_t TextLines = 0; // with text on them
  TCharset Charset;      // named by the page itself
  std::array<TBlock, std::size(MetaNames)> Metas;

  // Links and pictures
  TBlockList LinkWords, AltTexts;
  TBlockList UnsubUrls, UnsubTexts; // links by which people leave a list, and the words before them
  TBlock LastLinkText;              // the text last written in a link
  int32_t LinkCount = 0, EmptyLinks = 0, LinkExclamations = 0, UrlObfuscations = 0;
  int32_t ImageCount = 0, LinkedImages = 0, MapImages = 0, TableImages = 0, CidImages = 0, ImagesAfterBody = 0;
  int32_t ForeignLinkedImages = 0;                   // from another domain than their link's
  bool FirstImage = false, FirstImageLinked = false; // before any text
  int32_t FirstImageWidth = 0, FirstImageHeight = 0;
  std::map<std::string, int32_t> ImageSizes; // "600x400", and how often
  TBlock LastImgUrl, BodyBackgroundCid;
  TBlockList Backgrounds; // attached pictures

  // What a reader can't see
  TBlockList InvisibleTexts;
  int32_t InvisibleChars = 0, InvisibleWords = 0;
  int32_t TinyLetters = 0, TinyWords = 0, SmallLetters = 0;
  int32_t UnmappedChars = 0; // that Windows-1252 can't hold

  // The markup
  TBlockList Tags;        // start tags that are unknown or have parameters, each once
  TBlockList ParamValues; // "td.align=center", "p.style.color=red", each once
  TBlockList Comments, Classes, Names;
  int32_t FormCount = 0, Popups = 0;
};

class THtmlContext : public THtmlFindings {
public:
  explicit THtmlContext(TMimeProfile profile = ScoringMail) : Links(profile.PlainLinksOnly), Profile(profile) {}
  void Clear();

  TLinkList Links;
  TImgList Images;
  THtmlStructure Structure;
  THtmlStyleSheet Styles;
  THashCount BadTags; // unknown start tags, whole

  const TMimeProfile Profile;

private:
  friend class THtmlReader;
  TTextBuffer buffer_, decoded_;
  THtmlStack stack_;
  THashTab paramHash_;
  std::array<char, 100> joinedLetters_;
  TBlockList unsubWords_;
  THtmlParams params_;
};

/// Returns the length of the text. What is found are views of the source, in which texts and addresses are decoded
/// in place, and of the context; both must last as long as the results are used.
int32_t LsHtmlparse(TBlock source, THtmlContext &context, TLsDico *dico);
