/*
 * Turns foreign HTML into a fragment that the message can take in. CleanPastedHtml cuts out the
 * chosen part, runs its tokens through TCleaner and gathers the style rules of the whole source
 * beside it. TCleaner writes the output anew from tags, attributes and text that pass its tests,
 * so what no branch handles is left out. Pictures from this machine reach the result only through
 * the caller's function, whose answer replaces the address. TellsStrangers merely looks at HTML
 * and changes nothing.
 */
#include "editor/PastedHtml.h"
#include "message/CellNotes.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlReferences.h"
#include "message/HtmlTokens.h"
#include "message/PageForAll.h"
#include "message/ReceivedMessage.h"
#include "message/UnseenByStyles.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <QByteArray>
#include <algorithm>
#include <utility>

namespace {

/// These go with all that is in them.
bool IsForbidden(std::string_view name) {
  return IsOneOf(name, {"script", "style", "title", "iframe", "object", "applet", "xml", "select", "button", "textarea",
                        "svg", "math"});
}

/// Of these only the content stays.
bool IsDropped(std::string_view name) {
  // A name with a colon, like "o:p" from a word processor, is dropped as well, but the text within
  // it stays.
  return IsOneOf(name, {"html", "head", "body", "meta", "link", "base", "embed", "form", "input", "source", "video",
                        "audio", "param", "bgsound"}) ||
         name.find(':') != std::string_view::npos;
}

/// Nobody saw it where it was copied, but the text version would tell it.
bool IsHidden(std::string_view tag) {
  for (const THtmlAttribute &a : HtmlAttributes(tag)) {
    if (a.Name != "style") continue;
    if (IsUnseen(tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom), false)) return true;
  }
  return false;
}

/// A picture of a pixel or two, which tells its server who has opened the message.
bool IsCounter(std::string_view name, std::string_view tag) {
  if (name != "img") return false;
  // Accepts "0" to "2", alone or with "px". "10" fails, because what follows the first digit isn't
  // "px".
  const auto isTiny = [](std::string_view size) {
    return !size.empty() && size[0] >= '0' && size[0] <= '2' && (size.size() == 1 || size.substr(1) == "px");
  };
  // Width and height may come from different places, one from an attribute and the other from the
  // style. Both must be tiny, so a line of 600 by 1 stays. Spaces were removed, so "width: 1px" is
  // read as "width:1px".
  bool isNarrow = false, isLow = false;
  for (const THtmlAttribute &a : HtmlAttributes(tag)) {
    const std::string value = Replace(LowerText(tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom)), " ", "");
    isNarrow |= a.Name == "width" && isTiny(value);
    isLow |= a.Name == "height" && isTiny(value);
    if (a.Name == "style")
      for (const std::string &rule : ParseTokens(value, ";")) {
        isNarrow |= rule.starts_with("width:") && isTiny(std::string_view(rule).substr(6));
        isLow |= rule.starts_with("height:") && isTiny(std::string_view(rule).substr(7));
      }
  }
  return isNarrow && isLow;
}

bool BeginsParagraph(std::string_view name) {
  return IsOneOf(name, {"p", "div", "h1", "h2", "h3", "h4", "h5", "h6", "li", "td", "th"});
}

/// Names mean something only on the page where they come from; programs are none of ours.
bool KeepsAttribute(std::string_view name) {
  return !IsOneOf(name,
                  {"id", "lang", "srcset", "sizes", "contenteditable", "tabindex", "originalsrc", "shash", "ping"}) &&
         !name.starts_with("on") && !name.starts_with("data-") && !name.starts_with("aria-") &&
         name.find(':') == std::string_view::npos;
}

/// What a page says of its own site stays, too: the checklist asks for its beginning.
bool IsLink(std::string_view address) {
  // Kinds that aren't listed, such as files of this machine, pass only as "tel:".
  switch (KindOfReference(address)) {
  case ReferenceKind::SitePath:
    return std::ranges::none_of(address, [](unsigned char c) { return c < ' '; }); // "java\nscript:"
  case ReferenceKind::Web:
  case ReferenceKind::Anchor:
  case ReferenceKind::Mail:
  case ReferenceKind::MergeField: return true;
  default: return BeginsNoCase(address, "tel:");
  }
}

/// Between the marks that programs put around what was chosen, else the whole. Spreadsheets put them inside the table,
/// whose tag is needed all the same.
std::string Chosen(std::string_view html) {
  constexpr std::string_view Begin = "<!--StartFragment-->", End = "<!--EndFragment-->";
  const size_t from = html.find(Begin), to = html.rfind(End);
  if (from == std::string_view::npos) return std::string(html);
  const std::string chosen(
      html.substr(from + Begin.size(), to == std::string_view::npos || to < from ? to : to - from - Begin.size()));
  const std::vector<THtmlToken> tokens = HtmlTokens(chosen);
  const auto first = std::find_if(tokens.begin(), tokens.end(),
                                  [](const THtmlToken &token) { return token.Kind == HtmlTokenKind::OpeningTag; });
  // A browser ignores rows and cells that stand outside a table, so a fragment that begins with
  // one needs a table around it.
  if (first == tokens.end() || !IsOneOf(first->Name, {"col", "colgroup", "thead", "tbody", "tr", "td", "th"}))
    return chosen;
  size_t table = std::string_view::npos;
  // Each hit replaces the one before, which leaves the last table that opens before the mark. From
  // "<table border=1>", the mark and "<tr>" comes "<table border=1><tr>" and, at the end,
  // "</table>". Where no such tag is found, a bare "<table>" serves.
  for (size_t at = 0; (at = PosFromNoCase("<table", html, at, from)) < from; ++at) table = at;
  const size_t end = table == std::string_view::npos ? table : html.find('>', table);
  return (end < from ? std::string(html.substr(table, end + 1 - table)) : "<table>") + chosen + "</table>";
}

/// Other programs write "%7BFirst%20name%7D" for a field in an address.
std::string WithFields(std::string_view address) {
  // Works from one closing brace to the next: "?n=%7BFirst%20name%7D&x" gives "?n={First name}",
  // and "&x" is appended after the loop. Without an opening brace, `open` stays at `end`, the
  // field is empty and the text passes unchanged.
  std::string text;
  for (size_t close; (close = PosFromNoCase("%7D", address)) != address.npos;) {
    const size_t end = close + 3;
    size_t open = end; // the last one: a name holds no brace
    for (size_t at = 0; (at = PosFromNoCase("%7B", address, at, close)) != address.npos; ++at) open = at;
    const auto written = QByteArray::fromStdString(std::string(address.substr(open, end - open)));
    const std::string field = QByteArray::fromPercentEncoding(written).toStdString();
    // Braces also enclose data in addresses. "%7B%22a%22:1%7D" decodes to a text with quotes and a
    // colon, so it keeps its encoded form.
    const bool isData = field.find_first_of("\"':,<>&=") != field.npos;
    text.append(address.substr(0, open)).append(isData ? address.substr(open, end - open) : field);
    address.remove_prefix(end);
  }
  return text.append(address);
}

std::string InQuotes(std::string_view value) {
  // The ampersand has to come first, or those of "&quot;" and "&lt;" would be encoded a second
  // time.
  return Replace(Replace(Replace(value, "&", "&amp;"), "\"", "&quot;"), "<", "&lt;");
}

// Writes a clean copy of a fragment, token by token. It holds only a reference to the caller's
// function, which must outlive it.
class TCleaner {
public:
  explicit TCleaner(const std::function<std::string(const std::string &)> &take) : take_(take) {}

  std::string Clean(std::string_view html) {
    std::string out, forbidden;
    int depth = 0;
    bool isBegin = false; // of a paragraph: the engine would make a space of a line break there
    for (const THtmlToken &token : HtmlTokens(html)) {
      const bool opens = token.Kind == HtmlTokenKind::OpeningTag, closes = token.Kind == HtmlTokenKind::ClosingTag;
      const std::string_view text = html.substr(token.From, token.To - token.From);
      // True only for the token right after the paragraph's tag: "<p>" with a line break and
      // "Hello" gives "Hello" at once, but in "<p><b>" the text after "<b>" keeps its space.
      const bool follows = std::exchange(isBegin, opens && BeginsParagraph(token.Name));
      if (!forbidden.empty()) {
        // Only tags of the same name count, so that an inner one doesn't end the part too early:
        // two nested "div" take the depth to 2, and the second closing tag brings it back to 0.
        if (token.Name == forbidden) depth += opens ? 1 : -1;
        if (depth == 0) forbidden.clear();
      } else if (opens && (IsForbidden(token.Name) || IsHidden(text) || IsCounter(token.Name, text) ||
                           BeginsNote(token.Name, text))) {
        // These have no closing tag, and waiting for one would swallow the rest of the fragment.
        // HTML ignores the slash in "<script/>", so a script is skipped up to its closing tag.
        if ((text.ends_with("/>") && token.Name != "script") || IsOneOf(token.Name, {"img", "br", "hr", "col"}))
          continue;
        forbidden = token.Name;
        depth = 1;
      } else if (token.Kind == HtmlTokenKind::Text) {
        // In a text of nothing but white space the search finds no end, and the smaller value, the
        // size, leaves an empty string.
        out += text.substr(follows ? std::min(text.find_first_not_of(" \t\r\n"), text.size()) : 0);
      } else if (closes && !IsForbidden(token.Name) && !IsDropped(token.Name)) {
        out += "</" + token.Name + ">";
      } else if (opens && !IsDropped(token.Name)) {
        out += Tag(token.Name, text);
      }
    }
    return out;
  }

private:
  std::string Tag(const std::string &name, std::string_view tag) {
    std::string out = "<" + name;
    for (const THtmlAttribute &a : HtmlAttributes(tag)) {
      if (!KeepsAttribute(a.Name)) continue;
      // Entities are decoded before the tests, since "java&#115;cript:" is a script to a browser,
      // too. InQuotes encodes the value again when it is written.
      std::string value = DecodeEntities(tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom));
      if (a.Name == "href") value = AddressWithoutLogin(AddressForAll(WithFields(value)));
      // Only the attribute goes; the tag and the words of the link stay.
      if (a.Name == "href" && !IsLink(Trim(value))) continue;
      if (a.Name == "style") value = Style(value);
      if (a.Name == "src" || a.Name == "background") {
        value = Picture(Trim(value));
        // The whole tag gives way to its description, so the reader still learns what was shown.
        // In other tags only the attribute is lost.
        if (value.empty() && name == "img") return HtmlToText(Trim(DescriptionIn(tag)));
      }
      // An attribute without a value, like "nowrap", is written as an empty one, while an empty
      // value in quotes is left out. "alt" is the exception: empty, it says that the picture is
      // decoration, and without it some screen readers read out the file name.
      if (!value.empty() || !a.Quote) out += " " + a.Name + "=\"" + InQuotes(value) + "\"";
      else if (a.Name == "alt") out += " alt=\"\"";
    }
    return out + ">";
  }

  static std::string DescriptionIn(std::string_view tag) {
    for (const THtmlAttribute &a : HtmlAttributes(tag))
      if (a.Name == "alt") return DecodeEntities(tag.substr(a.ValueFrom, a.ValueTo - a.ValueFrom));
    return "";
  }

  std::string Picture(const std::string &address) {
    const ReferenceKind kind = KindOfReference(address);
    if (kind == ReferenceKind::Web && AddressForAll(address) != address) return ""; // it tells who has opened a message
    // A message has no page from which "//host/a.png" could take its protocol, so it gets
    // "https:".
    if (kind == ReferenceKind::Web) return address.starts_with("//") ? "https:" + address : address;
    const bool isBesidePage = kind == ReferenceKind::SitePath; // of one on a disk; browsers complete those of the web
    return kind == ReferenceKind::LocalFile || isBesidePage || BeginsNoCase(address, "data:") ? take_(address) : "";
  }

  /// What only one program understands, and backgrounds of its own places, are left out.
  std::string Style(std::string_view style) {
    std::string out;
    size_t from = 0;
    const auto add = [&](size_t end) {
      const std::string_view rule = TrimView(style.substr(from, end - from));
      const size_t address = PosFromNoCase("url(", rule);
      const bool isOurs = !BeginsNoCase(rule, "mso-") && !BeginsNoCase(rule, "behavior") &&
                          PosFromNoCase("expression(", rule) == std::string_view::npos;
      // Looks for "http" right after the bracket and once more a character further, behind a
      // quote. The smaller value keeps a rule that ends in "url(" from being cut beyond its end,
      // which would throw.
      const bool isWeb = address == std::string_view::npos ||
                         BeginsNoCase(TrimRightChars(rule.substr(address + 4), ")"), "http") ||
                         BeginsNoCase(rule.substr(std::min(address + 5, rule.size())), "http");
      if (!rule.empty() && isOurs && isWeb) (out += out.empty() ? "" : "; ") += rule;
      from = end + 1;
    };
    int depth = 0;
    for (size_t i = 0; i < style.size(); ++i) {
      depth += style[i] == '(' ? 1 : style[i] == ')' ? -1 : 0;
      // A semicolon within brackets belongs to the value, as in "url(data:image/png;base64,...)".
      // A stray closing bracket makes the depth negative, and rules are still split there.
      if (style[i] == ';' && depth <= 0) add(i);
    }
    add(style.size());
    return out;
  }

  const std::function<std::string(const std::string &)> &take_;
};

/// The rules of the page that the fragment comes from.
std::string StylesOf(std::string_view html) {
  std::string styles;
  bool isStyle = false;
  for (const THtmlToken &token : HtmlTokens(html)) {
    // Old pages wrap their rules in comment marks, which don't belong to the rules.
    if (isStyle && token.Kind == HtmlTokenKind::RawText)
      styles += Replace(Replace(html.substr(token.From, token.To - token.From), "<!--", ""), "-->", "") + "\n";
    isStyle = token.Kind == HtmlTokenKind::OpeningTag && token.Name == "style";
  }
  return styles;
}

} // namespace

bool TellsStrangers(std::string_view html) {
  bool tells = false;
  ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) {
    // In a link, a field may be written in braces or encoded, so it is decoded before the search.
    // Elsewhere an address of the web is enough.
    tells |= ::IsLink(place) ? BeginsNoCase(address, "mailto:") || WithFields(address).find('{') != std::string::npos
                             : KindOfReference(address) == ReferenceKind::Web;
    return std::nullopt;
  });
  return tells;
}

TPastedHtml CleanPastedHtml(std::string_view html, const std::function<std::string(const std::string &)> &take) {
  // The rules are read from the whole source, since they usually stand in its head, outside the
  // marks of the fragment.
  return {TCleaner(take).Clean(Chosen(html)), StylesOf(html)};
}
