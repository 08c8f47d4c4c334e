/*
 * Replaces the places of a text in one pass from left to right. FillPageTemplate finds them and
 * copies what lies between; PlaceText chooses by the first word what goes in. Inserted text is not
 * searched again, so braces in a translation stay as they are.
 */
#include "ui/web/PageTemplate.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/RichText.h"
#include <QFile>
#include <algorithm>

namespace {

struct TNamedColor {
  std::string_view name;
  QColor TColors::*color;
};
const TNamedColor NamedColors[] = {
    {"window", &TColors::window},
    {"panel", &TColors::panel},
    {"surface", &TColors::surface},
    {"hover", &TColors::hover},
    {"border", &TColors::border},
    {"control", &TColors::control},
    {"text", &TColors::text},
    {"mutedText", &TColors::mutedText},
    {"disabledText", &TColors::disabledText},
    {"accent", &TColors::accent},
    {"fill", &TColors::fill},
    {"fillHover", &TColors::fillHover},
    {"onFill", &TColors::onFill},
    {"accentSoft", &TColors::accentSoft},
    {"success", &TColors::success},
    {"successSoft", &TColors::successSoft},
    {"warning", &TColors::warning},
    {"warningSoft", &TColors::warningSoft},
    {"danger", &TColors::danger},
    {"dangerSoft", &TColors::dangerSoft},
    {"dangerFill", &TColors::dangerFill},
};

std::string IconDrawing(const std::string &name) {
  QFile file(":/icons/" + QString::fromStdString(name) + ".svg");
  // The class and the hiding from screen readers go in by replacing "<svg ", so the drawing needs
  // a blank right after the tag name.
  return file.open(QIODevice::ReadOnly)
             ? file.readAll().replace("<svg ", "<svg class=\"icon\" aria-hidden=\"true\" ").toStdString()
             : std::string();
}

std::string PlaceText(std::string_view place) {
  // "icon mail" splits into "icon" and "mail". Without a blank the whole place is the first word
  // and the name is empty.
  const auto blank = std::min(place.find(' '), place.size());
  const auto what = place.substr(0, blank);
  const std::string name(place.substr(std::min(blank + 1, place.size())));
  if (what == "scheme") return IsDark() ? "dark" : "light";
  if (what == "html") return Loc(name, true);
  if (what == "icon") return IconDrawing(name);
  if (what == "color") {
    const auto known = std::ranges::find(NamedColors, name, &TNamedColor::name);
    // An unknown name gives "inherit", which keeps the style sheet valid.
    return known == std::end(NamedColors) ? "inherit" : (Colors().*known->color).name().toStdString();
  }
  auto text = EscapeHtml(Loc(place));
  std::erase(text, '\r');
  return text;
}

} // namespace

std::string FillPageTemplate(std::string_view text) {
  std::string filled;
  while (true) {
    // In "a {{x}} b" begin is 2 and end is 5, so the place is "x" and " b" remains. A place that
    // is never closed is copied as it stands.
    const auto begin = text.find("{{"), end = text.find("}}", begin);
    if (begin == text.npos || end == text.npos) break;
    filled += text.substr(0, begin);
    filled += PlaceText(text.substr(begin + 2, end - begin - 2));
    text.remove_prefix(end + 2);
  }
  return filled += text;
}
