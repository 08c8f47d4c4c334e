/*
 * Reads the attributes of a picture's element into the fields of a dialog, and works out from
 * changed fields the fewest attributes to write back. Of reads the element, ChangesSince compares
 * two sets of fields, and Attributes uses that same comparison against plain defaults for a new
 * element. Centring is kept in the style and the other alignments in "align", so both are looked
 * at together. The style helpers cut a style into rules, drop some and join the rest.
 * WithPictureSize works on the text of a page instead, when the file of its pictures got other
 * pixels.
 */
#include "composition/PictureProperties.h"
#include "message/HtmlParser.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"

namespace {

// A missing attribute and an empty one look the same here; where that matters, ChangesSince asks
// the element itself.
std::string ValueOf(const TPictureProperties::TAttributes &element, const char *name) {
  const auto found = element.find(name);
  return found == element.end() ? "" : found->second;
}

/// Each rule with its name and value.
template <class TEach> void ForRules(std::string_view style, const TEach &each) {
  while (!style.empty()) {
    const std::string_view rule = style.substr(0, style.find(';'));
    // The last rule may have no semicolon after it, so the step is held to what is left.
    style.remove_prefix(std::min(rule.size() + 1, style.size()));
    // Without a colon the whole rule is the name and the value is empty.
    const size_t colon = std::min(rule.find(':'), rule.size());
    if (!TrimView(rule).empty())
      each(TrimView(rule), LowerText(TrimView(rule.substr(0, colon))),
           LowerText(TrimView(rule.substr(std::min(colon + 1, rule.size())))));
  }
}

// Name and value come in lower case for the test, but the rule is kept in its own spelling:
// "width:10px; color:Red;" without its width becomes "color:Red".
template <class TGoes> std::string WithoutRules(std::string_view style, const TGoes &goes) {
  std::string result;
  ForRules(style, [&](std::string_view rule, const std::string &name, const std::string &value) {
    if (!goes(name, value)) result.append(result.empty() ? "" : "; ").append(rule);
  });
  return result;
}

/// A style's size would hide that of the attributes.
std::string WithoutSize(std::string_view style) {
  return WithoutRules(style, [](const std::string &name, const std::string &) {
    return name == "width" || name == "height" || name == "max-width";
  });
}

// Later rules overrule earlier ones, as in a browser: "margin: 0 auto" sets both sides, and a
// "margin-left: 0" after it takes the left one back.
bool IsCentred(std::string_view style) {
  bool isBlock = false, left = false, right = false;
  ForRules(style, [&](std::string_view, const std::string &name, const std::string &value) {
    const bool isAuto = value.find("auto") != value.npos;
    if (name == "display") isBlock = value.starts_with("block");
    if (name == "margin" || name == "margin-left") left = isAuto;
    if (name == "margin" || name == "margin-right") right = isAuto;
  });
  return isBlock && left && right;
}

// A margin without "auto" stays. The new rules stand behind it and so win at the sides: "margin:
// 4px" still counts above and below the picture. Without centring, the rules that could centre or
// float it just go.
std::string WithCentre(std::string_view style, bool isCentred) {
  const std::string rest = WithoutRules(style, [](const std::string &name, const std::string &value) {
    return name == "display" || name == "float" || name == "margin-left" || name == "margin-right" ||
           (name == "margin" && value.find("auto") != value.npos);
  });
  if (!isCentred) return rest;
  return rest + (rest.empty() ? "" : "; ") + "display: block; margin-left: auto; margin-right: auto";
}

// A picture centred by its style gets the one centred entry, whatever "align" says. Otherwise
// "center" is looked up as "absmiddle" and gives 7, and no value at all gives 0.
int AlignmentOf(const std::string &value, bool isCentred) {
  const std::string shown = EqualNoCase(value, "center") ? "absmiddle" : value; // the same to browsers
  for (size_t i = 0; i < PictureAlignments.size(); i++)
    if (PictureAlignments[i].IsCentred == isCentred && (isCentred || EqualNoCase(PictureAlignments[i].Value, shown)))
      return int(i);
  return -1;
}

std::string StyleFor(const std::string &style, const TPictureSize &size) {
  // The fluid style sets the height to auto, which would lose a height that doesn't fit the shape;
  // such sizes, and percents, are left to the attributes.
  const bool isFluid = PosFromNoCase("max-width", style) != std::string::npos && size.IsProportional();
  if (isFluid) return FluidPictureStyle(style, size.Pixels().width());
  const std::string rest = WithoutSize(style);
  // A style that came out no shorter is given back as it was, so that "color:red;border:0" isn't
  // changed by a mere space after the semicolon.
  return rest.size() < style.size() ? rest : style;
}

} // namespace

// The former size rules go first, so repeated calls don't pile them up:
// "max-width:300px;color:red" with 200 becomes "width:100%;max-width:200px;height:auto;color:red".
std::string FluidPictureStyle(std::string_view style, int width) {
  return "width:100%;max-width:" + std::to_string(width) + "px;height:auto;" + WithoutSize(style);
}

TPictureProperties TPictureProperties::Of(const TAttributes &element, QSize own) {
  const auto number = [&](const char *name) { return int(converttoint(ValueOf(element, name))); };
  return {.Address = ValueOf(element, "src"),
          .AltText = ValueOf(element, "alt"),
          .Alignment = AlignmentOf(ValueOf(element, "align"), IsCentred(ValueOf(element, "style"))),
          .Border = number("border"),
          .HSpace = number("hspace"),
          .VSpace = number("vspace"),
          .Size = TPictureSize(own, ValueOf(element, "width"), ValueOf(element, "height"))};
}

TPictureProperties TPictureProperties::New(QSize own, int room) {
  TPictureProperties properties;
  properties.Size = TPictureSize(own);
  // The height follows, as a new size keeps its proportions: 1200 x 800 in a room of 600 becomes
  // 600 x 400.
  if (own.width() > room) properties.Size.SetWidth(room);
  return properties;
}

TPictureProperties::TChanges TPictureProperties::ChangesSince(const TPictureProperties &before,
                                                              const TAttributes &element) const {
  TChanges changes;
  // An empty value asks for removal, but just where the element has the attribute; otherwise there
  // is nothing to change.
  const auto set = [&](const char *name, const std::string &value) {
    if (!value.empty()) changes[name] = value;
    else if (element.contains(name)) changes[name] = std::nullopt;
  };
  // Not by way of set: a text that was emptied stays as an empty "alt" instead of being removed.
  if (AltText != before.AltText) changes["alt"] = AltText;
  const std::string former = ValueOf(element, "style");
  // Alignment and size may both change the style, one after the other; it is compared with the
  // former one at the end and written once.
  std::string style = former;
  // An alignment that the list doesn't know is -1, and its attribute stays.
  if (Alignment != before.Alignment && Alignment >= 0) {
    const TPictureAlignment &alignment = PictureAlignments[size_t(Alignment)];
    set("align", alignment.Value);
    // From left to right, for example, the style isn't touched. The centred entry has an empty
    // value, so "align" goes when it is chosen.
    if (alignment.IsCentred != IsCentred(style)) style = WithCentre(style, alignment.IsCentred);
  }
  for (const auto &[name, now, old] : {std::tuple("border", Border, before.Border),
                                       {"hspace", HSpace, before.HSpace},
                                       {"vspace", VSpace, before.VSpace}})
    if (now != old) changes[name] = std::to_string(now);
  // Attributes equal to the file's own size are left out, so another file needs them worked out
  // again even if the shown size is the same: 400 x 300 needs none for a file of that size, but
  // does for one of 800 x 600.
  const bool sameFile = Size.Own() == before.Size.Own();
  if (!sameFile || Size.Width() != before.Size.Width() || Size.Height() != before.Size.Height()) {
    set("width", Size.WidthAttribute());
    set("height", Size.HeightAttribute());
    style = StyleFor(style, Size);
  }
  if (style != former) set("style", style);
  return changes;
}

TPictureProperties::TAttributes TPictureProperties::Attributes() const {
  // These two are written even when empty or 0. The border is therefore handed to the comparison
  // as unchanged.
  TAttributes attributes{{"alt", AltText}, {"border", std::to_string(Border)}};
  for (const auto &[name, value] : ChangesSince({.Border = Border, .Size = TPictureSize(Size.Own())}, {}))
    if (value) attributes[name] = *value;
  return attributes;
}

std::string WithPictureSize(std::string_view html, std::string_view address, QSize before, QSize own) {
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &picture) {
    if (!picture.Opens(HtmlTag::IMG) || picture.StringbyName("src") != address) return;
    const auto value = [&](const char *name) { return std::string(picture.StringbyName(name)); };
    // The attributes are read against the former file and then fitted to the new one: 600 wide
    // stays 600 x 450 in a file of 1200 x 900, and becomes 600 x 600 if that was cropped to a
    // square of 1000.
    const TPictureSize shown(before, value("width"), value("height")), size = shown.InFile(own);
    for (const auto &[name, pixels] : {std::pair("width", size.Pixels().width()), {"height", size.Pixels().height()}})
      if (!picture.Find(name) && !size.IsOwn()) picture.AddParam(name, std::to_string(pixels));
      else if (value(name).find('%') == std::string::npos) picture.ChangeParam(name, std::to_string(pixels));
    // With a measure in percent the style stays too. The style goes back into markup, hence the
    // entity for "&".
    if (shown.CanKeepProportions()) picture.ChangeParam("style", Replace(StyleFor(value("style"), size), "&", "&amp;"));
  });
}
