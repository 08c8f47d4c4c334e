/*
 * Reads and changes how a tag looks through its attributes and the declarations inside its style
 * attribute. Each lookup cuts the current style text afresh into declarations whose views and
 * offsets refer to that text, so a change can replace one value and leave the letters around it
 * alone. Shorthands such as "margin" are taken apart on reading; when one of their parts is to be
 * removed, a declaration of its own overrules them. before_ stays as it was at construction, and
 * Changes compares now_ with it.
 */
#include "composition/TagLook.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include <algorithm>
#include <vector>

namespace {

// Name is a copy, but Value is a view into the style text, which has to outlive the declaration
// and stay unchanged while Value is in use. From and To are offsets in the same text.
struct TDeclaration {
  size_t From, To; // without the ";" behind it
  std::string Name;
  std::string_view Value;
};

/// Cuts at the character, but not inside quotes or brackets.
std::vector<std::string_view> Cut(std::string_view text, char at) {
  std::vector<std::string_view> parts;
  char quote = 0;
  int depth = 0;
  size_t from = 0;
  for (size_t i = 0; i <= text.size(); ++i) {
    // The end counts as one more separator, so the last part is pushed like the others, even when
    // a quote or bracket is still open. An empty text gives one empty part.
    const char c = i < text.size() ? text[i] : at;
    if (i < text.size() && quote) quote = c == quote ? 0 : quote;
    else if (c == '"' || c == '\'') quote = c;
    else if (c == '(') ++depth;
    else if (c == ')') --depth;
    if (i < text.size() && (quote || depth > 0 || c != at)) continue;
    parts.push_back(text.substr(from, i - from));
    from = i + 1;
  }
  return parts;
}

std::vector<TDeclaration> Declarations(std::string_view style) {
  std::vector<TDeclaration> found;
  for (const std::string_view part : Cut(style, ';')) {
    // This works because Cut returns views into style itself: the distance between the two
    // pointers is the offset of the part.
    const size_t colon = part.find(':'), from = static_cast<size_t>(part.data() - style.data());
    // Only the first colon divides, so "background: url(cid:a)" keeps "url(cid:a)" whole. A part
    // without a colon, like the empty one behind a last ";", is dropped.
    if (colon == std::string_view::npos) continue;
    found.push_back(
        {from, from + part.size(), LowerText(TrimView(part.substr(0, colon))), TrimView(part.substr(colon + 1))});
  }
  return found;
}

// A trimmed value is shortened only at its end, so the result begins where the value begins.
// SetStyle relies on this to find the letters it replaces.
std::string_view WithoutImportant(std::string_view value) { return TrimView(value.substr(0, value.find('!'))); }

/// Properties that can also stand inside another one, and what takes them back there.
struct TPart {
  std::string_view Name, Shorthand, Nothing;
};
constexpr TPart Parts[] = {{"background-color", "background", "transparent"},
                           {"background-image", "background", "none"},
                           {"border-color", "border", "currentcolor"},
                           {"border-width", "border", "0"},
                           {"margin-top", "margin", "0"},
                           {"margin-right", "margin", "0"},
                           {"margin-bottom", "margin", "0"},
                           {"margin-left", "margin", "0"}};

// A property that is not in the table gets a TPart of empty views.
TPart PartNamed(std::string_view property) {
  for (const TPart &part : Parts)
    if (part.Name == property) return part;
  return {};
}

bool IsUrl(std::string_view word) { return BeginsNoCase(word, "url("); }
bool IsSize(std::string_view word) { return word.find_first_of("0123456789.-") == 0; }

/// A word of "background" or "border" that is neither picture, size, place nor kind of line.
bool IsColor(std::string_view word) {
  constexpr std::string_view others[] = {
      "none",   "repeat", "repeat-x", "repeat-y", "no-repeat", "scroll", "fixed",  "center", "top",    "bottom",
      "left",   "right",  "cover",    "contain",  "/",         "space",  "round",  "local",  "solid",  "dashed",
      "dotted", "double", "groove",   "ridge",    "inset",     "outset", "hidden", "thin",   "medium", "thick"};
  // Of the functions only those beginning with rgb or hsl count as colours; url(a.png) or a
  // gradient does not. An unknown plain word passes as a colour, so a further keyword of these
  // shorthands has to join the list above.
  const bool isFunction = word.find('(') != std::string_view::npos;
  return !IsSize(word) && (!isFunction || BeginsNoCase(word, "rgb") || BeginsNoCase(word, "hsl")) &&
         std::none_of(std::begin(others), std::end(others),
                      [&](std::string_view other) { return EqualNoCase(word, other); });
}

/// The part of "background: #fff url(a.png)" or "margin: 0 auto" that the property names.
std::string PartOf(std::string_view shorthandValue, std::string_view property) {
  std::vector<std::string_view> words;
  // Blanks inside brackets don't divide, so "rgb(1, 2, 3)" stays one word. The empty parts between
  // several blanks are dropped.
  for (const std::string_view word : Cut(shorthandValue, ' '))
    if (!TrimView(word).empty()) words.push_back(TrimView(word));
  if (words.empty()) return "";
  if (property.starts_with("margin")) {
    // The sides count clockwise from the top. With "0 auto" the bottom (2) finds no third word and
    // takes words[0], "0", while the left (3) takes words[1], "auto", as the right does.
    const size_t side = property == "margin-top"      ? 0
                        : property == "margin-right"  ? 1
                        : property == "margin-bottom" ? 2
                                                      : 3;
    // One value for all, two for top and sides, three for top, sides and bottom.
    const size_t at = side < words.size() ? side : side == 3 && words.size() > 1 ? 1 : 0;
    return std::string(words[at]);
  }
  // The first fitting word wins. Of "1px solid red" border-width gets "1px" and border-color gets
  // "red", since "1px" is a size and "solid" is on the list of other words.
  for (const std::string_view word : words)
    if (property.ends_with("-color") ? IsColor(word) : property.ends_with("-image") ? IsUrl(word) : IsSize(word))
      return std::string(word);
  return "";
}

} // namespace

std::string TTagLook::Style() const {
  const auto style = now_.find("style");
  return style == now_.end() ? "" : style->second;
}

std::string TTagLook::Get(const std::string &attribute, std::string_view property) const {
  // A named copy, because the declarations hold views into it.
  const std::string style = Style();
  std::string value;
  if (!property.empty())
    for (const TDeclaration &declaration : Declarations(style)) {
      // Later declarations overrule earlier ones. A shorthand that doesn't mention the part
      // empties the value again: after "background-color: red; background: url(a.png)" the colour
      // comes from the attribute.
      if (declaration.Name == property) value = WithoutImportant(declaration.Value);
      else if (declaration.Name == PartNamed(property).Shorthand)
        value = PartOf(WithoutImportant(declaration.Value), property);
    }
  const auto found = now_.find(attribute);
  return !value.empty() || found == now_.end() ? value : Trim(found->second);
}

void TTagLook::SetAttribute(const std::string &name, const std::string &value) {
  if (name.empty()) return;
  if (value.empty()) now_.erase(name);
  else now_[name] = value;
}

void TTagLook::Set(const std::string &attribute, const std::string &value, std::string_view property,
                   const std::string &styleValue) {
  SetAttribute(attribute, value);
  if (property.empty()) return;
  const std::string style = Style();
  // The shorthand counts as well: with "background: red" in the style, a new background-color is
  // added behind it. One match is enough, since SetStyle goes through the declarations again
  // itself.
  for (const TDeclaration &declaration : Declarations(style))
    if (declaration.Name == property || declaration.Name == PartNamed(property).Shorthand)
      return SetStyle(property, styleValue);
}

void TTagLook::SetStyle(std::string_view property, const std::string &value) {
  std::string style = Style();
  const TPart part = PartNamed(property);
  // Ends up as the last declaration of the property, the one that Get would follow if it stands
  // there twice.
  std::optional<TDeclaration> former;
  bool hasShorthand = false;
  for (const TDeclaration &declaration : Declarations(style)) {
    if (declaration.Name == property) former = declaration;
    hasShorthand |= declaration.Name == part.Shorthand;
  }
  // What the shorthand says has to be taken back.
  const std::string_view now = value.empty() && hasShorthand ? part.Nothing : value;
  // Removing background-color beside "background: red" has made now "transparent", so this case is
  // a replacement or an addition, not a removal.
  if (former && !now.empty()) {
    // Only the value's own letters go: "color: red !important" set to blue becomes "color: blue
    // !important". The offset is taken before the replacement, which may invalidate the views in
    // former.
    const size_t from = static_cast<size_t>(former->Value.data() - style.data());
    style.replace(from, WithoutImportant(former->Value).size(), now);
  } else if (former) {
    // The extra 1 takes the ";" along. Behind a last declaration without one, erase stops at the
    // end of the text.
    style.erase(former->From, former->To + 1 - former->From);
  } else if (!now.empty()) {
    style = Trim(style);
    // "color: red" and "color: red;" both become "color: red; width: 1px" when a width is added.
    if (!style.empty()) style += style.ends_with(';') ? " " : "; ";
    style.append(property).append(": ").append(now);
  }
  // When no declaration is left, the whole style attribute goes.
  SetAttribute("style", Trim(style));
}

// Both maps are compared as they are now, so a value that was changed and set back is not
// reported.
std::map<std::string, std::optional<std::string>> TTagLook::Changes() const {
  std::map<std::string, std::optional<std::string>> changes;
  for (const auto &[name, value] : before_)
    if (!now_.contains(name)) changes[name] = std::nullopt;
  for (const auto &[name, value] : now_)
    if (const auto old = before_.find(name); old == before_.end() || old->second != value) changes[name] = value;
  return changes;
}

std::string TTagLook::Text() const {
  std::string text;
  for (const auto &[name, value] : now_) text += " " + name + "=\"" + HtmlToText(value) + "\"";
  return text;
}
