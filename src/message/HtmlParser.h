// Cuts HTML into items (text, opening tag, closing tag, comment, text of a style element) and hands each to
// a handler, which may change it. What the handler leaves alone comes out byte for byte as it went in, and
// changing an attribute touches nothing of the tag but that attribute's value. So any page, however odd,
// survives a pass in which one address is replaced.
//
// It is no browser: there is no tree, scripts are cut like text, and the content of a comment (with everything
// that some mail programs read in it) is one item, as is that of a style element.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

/// The order is that of the table of names.
enum class HtmlTag : uint8_t {
  HTML,
  BODY,
  HEAD,
  TITLE,
  BASE,
  META,
  STYLE,
  LINK,
  ADDRESS,
  BLOCKQUOTE,
  DIV,
  SPAN,
  P,
  H1,
  H2,
  H3,
  H4,
  H5,
  H6,
  PRE,
  XMP,
  DIR,
  DL,
  DT,
  DD,
  MENU,
  OL,
  UL,
  LI,
  B,
  BASEFONT,
  BIG,
  BLINK,
  CITE,
  I,
  CODE,
  EM,
  FONT,
  KBD,
  PLAINTEXT,
  S,
  SMALL,
  STRIKE,
  STRONG,
  SUB,
  SUP,
  TT,
  U,
  VAR,
  A,
  IMG,
  AREA,
  MAP,
  TABLE,
  CAPTION,
  TD,
  TR,
  TH,
  FORM,
  INPUT,
  SELECT,
  OPTION,
  TEXTAREA,
  ISINDEX,
  FRAME,
  FRAMESET,
  NOFRAME,
  IFRAME,
  LAYER,
  ILAYER,
  NOLAYER,
  SCRIPT,
  NOSCRIPT,
  SERVER,
  BR,
  CENTER,
  HR,
  NOBR,
  WBR,
  APPLET,
  PARAM,
  EMBED,
  NOEMBED,
  OBJECT,
  BGSOUND,
  SBVAR,
  UNKNOWN
};

enum class HtmlItemKind : uint8_t { OpeningTag = 0, ClosingTag = 1, Text = 2, Comment = 4, StyleText = 6 };

struct TTAGPARAM {
  std::string_view Name;
  std::string Value;           // entities decoded, line ends and tabs dropped
  size_t From = 0, Length = 0; // the value in the item's source, with its quotes; nothing for a name alone
};

class THTMLITEM {
public:
  HtmlItemKind Kind = HtmlItemKind::Text;
  HtmlTag Tag = HtmlTag::UNKNOWN;
  std::string_view Source; // exactly as read, with "<" and ">"

  bool Opens(HtmlTag tag) const { return Kind == HtmlItemKind::OpeningTag && Tag == tag; }
  bool Closes(HtmlTag tag) const { return Kind == HtmlItemKind::ClosingTag && Tag == tag; }
  /// Of an opening tag, in their order.
  const std::vector<TTAGPARAM> &Params() const { return params_; }
  const TTAGPARAM *Find(std::string_view name) const;
  /// Empty when the tag has no such attribute.
  std::string_view StringbyName(std::string_view name) const;
  /// Text with runs of blanks as one and entities decoded.
  std::string Text() const;

  /// Replaces the value of the first attribute of that name in the tag's text; nothing when there is none.
  /// `value` is written as it stands but for the quotes around it, which stay: "&" is the caller's matter.
  void ChangeParam(std::string_view name, std::string_view value);
  /// The same of one of Params(), whatever its name: a tag may have two of one name.
  void ChangeParam(const TTAGPARAM &param, std::string_view value);
  /// An attribute that the tag lacks, before its others; `value` as for ChangeParam.
  void AddParam(std::string_view name, std::string_view value);
  /// Puts another text in the item's place.
  void Replace(std::string text);
  void InsertBefore(std::string_view text);
  void InsertAfter(std::string_view text);

private:
  friend class THTMLPARSER;
  std::vector<TTAGPARAM> params_;
  struct TChange {
    size_t from, length;
    std::string text;
  };
  std::vector<TChange> changes_; // of attribute values, in order of their places
  std::string before_, after_, replacement_;
  bool replaced_ = false;
  void WriteTo(std::string &out) const;
};

class THTMLPARSER {
public:
  using TItemHandler = std::function<void(THTMLITEM &)>;

  /// The document with what the handler changed.
  static std::string Rewrite(std::string_view html, const TItemHandler &handler);
  /// Only looks.
  static void Parse(std::string_view html, const std::function<void(const THTMLITEM &)> &handler);

private:
  static THTMLITEM NextItem(std::string_view html, size_t &at, bool inStyle);
};

/// Every "&" of texts and tags that begins no character reference written as "&amp;"; scripts, styles and comments stay.
/// References without ";" count where browsers read them.
std::string CorrectAmpersands(std::string_view html);
