#include "composition/PictureProperties.h"
#include "message/HtmlParser.h"
#include "shared/Strings.h"

namespace {

std::string ValueOf(const TPictureProperties::TAttributes &element, const char *name) {
  const auto found = element.find(name);
  return found == element.end() ? "" : found->second;
}

int AlignmentOf(const std::string &value) {
  for (size_t i = 0; i < PictureAlignments.size(); i++)
    if (EqualNoCase(PictureAlignments[i].Value, value)) return int(i);
  return -1;
}

/// A style's size would hide that of the attributes.
std::string WithoutSize(std::string_view style) {
  std::string result;
  while (!style.empty()) {
    const std::string_view rule = style.substr(0, style.find(';'));
    style.remove_prefix(std::min(rule.size() + 1, style.size()));
    const std::string name(TrimView(rule.substr(0, rule.find(':'))));
    if (TrimView(rule).empty() || EqualNoCase(name, "width") || EqualNoCase(name, "height") ||
        EqualNoCase(name, "max-width"))
      continue;
    if (!result.empty()) result += "; ";
    result += TrimView(rule);
  }
  return result;
}

std::string StyleFor(const std::string &style, const TPictureSize &size) {
  const bool isFluid = PosFromNoCase("max-width", style) != std::string::npos && size.IsProportional();
  if (isFluid) return FluidPictureStyle(style, size.Pixels().width());
  const std::string rest = WithoutSize(style);
  return rest.size() < style.size() ? rest : style;
}

} // namespace

std::string FluidPictureStyle(std::string_view style, int width) {
  return "width:100%;max-width:" + std::to_string(width) + "px;height:auto;" + WithoutSize(style);
}

TPictureProperties TPictureProperties::Of(const TAttributes &element, QSize own) {
  const auto number = [&](const char *name) { return int(converttoint(ValueOf(element, name))); };
  return {.Address = ValueOf(element, "src"),
          .AltText = ValueOf(element, "alt"),
          .Alignment = AlignmentOf(ValueOf(element, "align")),
          .Border = number("border"),
          .HSpace = number("hspace"),
          .VSpace = number("vspace"),
          .Size = TPictureSize(own, ValueOf(element, "width"), ValueOf(element, "height"))};
}

TPictureProperties TPictureProperties::New(QSize own, int room) {
  TPictureProperties properties;
  properties.Size = TPictureSize(own);
  if (own.width() > room) properties.Size.SetWidth(room);
  return properties;
}

TPictureProperties::TChanges TPictureProperties::ChangesSince(const TPictureProperties &before,
                                                              const TAttributes &element) const {
  TChanges changes;
  const auto set = [&](const char *name, const std::string &value) {
    if (!value.empty()) changes[name] = value;
    else if (element.contains(name)) changes[name] = std::nullopt;
  };
  if (AltText != before.AltText) changes["alt"] = AltText;
  if (Alignment != before.Alignment && Alignment >= 0) set("align", PictureAlignments[size_t(Alignment)].Value);
  for (const auto &[name, now, old] : {std::tuple("border", Border, before.Border),
                                       {"hspace", HSpace, before.HSpace},
                                       {"vspace", VSpace, before.VSpace}})
    if (now != old) changes[name] = std::to_string(now);
  const bool sameFile = Size.Own() == before.Size.Own();
  if (sameFile && Size.Width() == before.Size.Width() && Size.Height() == before.Size.Height()) return changes;
  set("width", Size.WidthAttribute());
  set("height", Size.HeightAttribute());
  const std::string style = ValueOf(element, "style"), sized = StyleFor(style, Size);
  if (sized != style) set("style", sized);
  return changes;
}

TPictureProperties::TAttributes TPictureProperties::Attributes() const {
  TAttributes attributes{{"alt", AltText}, {"border", std::to_string(Border)}};
  for (const auto &[name, value] : ChangesSince({.Border = Border, .Size = TPictureSize(Size.Own())}, {}))
    if (value) attributes[name] = *value;
  return attributes;
}

std::string WithPictureSize(std::string_view html, std::string_view address, QSize before, QSize own) {
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &picture) {
    if (!picture.Opens(HtmlTag::IMG) || picture.StringbyName("src") != address) return;
    const auto value = [&](const char *name) { return std::string(picture.StringbyName(name)); };
    const TPictureSize shown(before, value("width"), value("height")), size = shown.InFile(own);
    for (const auto &[name, pixels] : {std::pair("width", size.Pixels().width()), {"height", size.Pixels().height()}})
      if (!picture.Find(name) && !size.IsOwn()) picture.AddParam(name, std::to_string(pixels));
      else if (value(name).find('%') == std::string::npos) picture.ChangeParam(name, std::to_string(pixels));
    if (shown.CanKeepProportions()) picture.ChangeParam("style", Replace(StyleFor(value("style"), size), "&", "&amp;"));
  });
}
