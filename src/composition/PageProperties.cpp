/*
 * Reads the page's colours, background and margins from the body's tag and writes changed ones
 * back. Read prefers what the tag says and falls back on the look of the page; Write compares with
 * an earlier state and touches only what differs. Both walk the same two tables, so a margin or
 * link colour added there is read and written alike.
 */
#include "composition/PageProperties.h"
#include "composition/TableProperties.h"
#include <charconv>

namespace {

// A margin, with the attribute and the style property that express it.
struct TMargin {
  int TPageProperties::*Value;
  const char *Attribute, *Property;
};
constexpr TMargin Margins[] = {{&TPageProperties::Top, "topmargin", "margin-top"},
                               {&TPageProperties::Bottom, "bottommargin", "margin-bottom"},
                               {&TPageProperties::Left, "leftmargin", "margin-left"},
                               {&TPageProperties::Right, "rightmargin", "margin-right"}};

// Link colours have no style property beside the attribute, so they are read and written as
// attributes alone.
struct TLinkColor {
  std::string TPageProperties::*Value;
  const char *Attribute;
};
constexpr TLinkColor LinkColors[] = {{&TPageProperties::LinkColor, "link"},
                                     {&TPageProperties::VisitedLinkColor, "vlink"},
                                     {&TPageProperties::ActiveLinkColor, "alink"}};

} // namespace

TPageProperties TPageProperties::Read(const TTagLook &body, const TTagLook::TAttributes &shown) {
  // A property that isn't in the map counts as empty, like one without a value.
  const auto look = [&](const char *property) {
    const auto found = shown.find(property);
    return found == shown.end() ? "" : found->second;
  };
  const auto or_ = [](const std::string &value, const std::string &otherwise) {
    return value.empty() ? otherwise : value;
  };
  TPageProperties page;
  page.TextColor = or_(body.Get("text", "color"), look("color"));
  page.BackColor = or_(ReadBgColor(body), look("background-color"));
  page.Background = or_(ReadBackground(body), AddressOfStyle(look("background-image")));
  for (const auto &[value, attribute] : LinkColors) page.*value = body.Get(attribute, "");
  for (const auto &[value, attribute, property] : Margins) {
    // Reads the leading whole number and ignores the rest: "12px" gives 12 and "7.5px" gives 7.
    // Text such as "auto" leaves the margin at 0.
    const std::string size = look(property);
    std::from_chars(size.data(), size.data() + size.size(), page.*value);
  }
  return page;
}

void TPageProperties::Write(TTagLook &body, const TPageProperties &before) const {
  // `nothing` takes back what the rules of the page say.
  const auto set = [&](const char *attribute, const std::string &value, const char *property, const std::string &style,
                       const char *nothing = "") {
    // Has to be asked before the attribute is set, which would change the answer. If a colour is
    // emptied that the tag never named, it came from the rules, and only a style such as "initial"
    // overrules them; if the tag named it, an empty style is enough.
    const bool isFromRules = body.Get(attribute, property).empty();
    body.Set(attribute, value, "", "");
    body.SetStyle(property, style.empty() && isFromRules ? nothing : style);
  };
  if (TextColor != before.TextColor) set("text", TextColor, "color", TextColor, "initial");
  if (BackColor != before.BackColor) set("bgcolor", BackColor, "background-color", BackColor, "transparent");
  if (Background != before.Background)
    set("background", Background, "background-image", UrlInStyle(Background), "none");
  for (const auto &[value, attribute] : LinkColors)
    if (this->*value != before.*value) body.Set(attribute, this->*value, "", "");
  for (const auto &[value, attribute, property] : Margins)
    if (this->*value != before.*value) {
      // A margin of 0 is written as "0" and "0px", so its style is never empty and needs no value
      // for `nothing`.
      const std::string size = std::to_string(this->*value);
      set(attribute, size, property, size + "px");
    }
}
