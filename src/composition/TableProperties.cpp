/*
 * Translates between the tag of a table or cell and the fields of a dialog. Most values can stand
 * in an attribute or in the style, so reading asks for both names and writing sets both. Read
 * comes first, and its result is later given to Write as the state before: a field that is the
 * same in both leaves the tag alone. That keeps values for which there is no field, since they
 * read as the default before and after.
 */
#include "composition/TableProperties.h"
#include "message/HtmlReferences.h"
#include "shared/Strings.h"
#include <array>
#include <charconv>

namespace {

// The place of a name is the number of its enum value, so these lists and HAlign and VAlign must
// keep the same order.
constexpr std::array<std::string_view, 4> Horizontal{"", "left", "center", "right"};
constexpr std::array<std::string_view, 5> Vertical{"", "top", "middle", "bottom", "baseline"};

template <size_t N> int IndexOf(const std::array<std::string_view, N> &names, std::string_view name) {
  // Begins behind the empty name: an unknown value gives 0, the default, just as a missing one
  // does.
  for (size_t i = 1; i < N; ++i)
    if (EqualNoCase(names[i], name)) return static_cast<int>(i);
  return 0;
}

/// The number that the value begins with; -1 when it begins with none. `unit` is what follows.
int Number(std::string_view value, std::string_view *unit = nullptr) {
  // Stays -1 when there are no digits or too many for an int, as from_chars then leaves it alone.
  int number = -1;
  const auto end = std::from_chars(value.data(), value.data() + value.size(), number).ptr;
  std::string_view rest = value.substr(static_cast<size_t>(end - value.data()));
  // A fraction is dropped, so that "12.5px" gives 12 and the unit "px".
  if (rest.starts_with('.')) rest.remove_prefix(std::min(rest.find_first_not_of("0123456789", 1), rest.size()));
  if (unit) *unit = TrimView(rest);
  return number;
}

// Negative numbers count as none, too.
int NumberOr(const std::string &value, int otherwise) {
  const int number = Number(value);
  return number < 0 ? otherwise : number;
}

/// Lengths of other units, such as "20em", have no field.
TTableLength ReadLength(const TTagLook &tag, const char *name) {
  std::string_view unit;
  const std::string value = tag.Get(name, name);
  const int size = Number(value, &unit);
  // "200" and "200px" are pixels and "75%" is percent. All else, 0 included, reads as no length,
  // which Write leaves in the tag while the field isn't changed.
  if (size <= 0 || (!unit.empty() && unit != "%" && !EqualNoCase(unit, "px"))) return {};
  return {size, unit == "%"};
}

void WriteLength(TTagLook &tag, const char *name, TTableLength length) {
  // The attribute takes a bare number for pixels, where the style needs the unit: "200" and
  // "200px". Percents are the same in both, and a size of 0 makes both empty.
  const std::string size = length.Size ? std::to_string(length.Size) : "", percent = length.IsPercent ? "%" : "";
  tag.Set(name, size.empty() ? "" : size + percent, name, size.empty() ? "" : size + (length.IsPercent ? "%" : "px"));
}

std::string_view Name(HAlign align) { return Horizontal[static_cast<size_t>(align)]; }

} // namespace

std::string AddressOfStyle(std::string_view value) {
  if (!BeginsNoCase(value, "url(") || !value.ends_with(')')) return "";
  // Leaves out the four characters of "url(" and the closing bracket: "url('a.png')" gives "a.png"
  // once the quotes are gone.
  return Unquote(value.substr(4, value.size() - 5));
}

std::string UrlInStyle(const std::string &address) {
  // No address gives no value, rather than a "url('')".
  return address.empty() ? "" : "url('" + AddressInStyle(address) + "')";
}

std::string ReadBackground(const TTagLook &tag) {
  const std::string value = tag.Get("background", "background-image");
  // Neither of these names a file that could be shown as an address.
  if (EqualNoCase(value, "none") || value.find("gradient(") != std::string::npos) return "";
  // The attribute holds the bare address, the style wraps it in "url(...)".
  return BeginsNoCase(value, "url(") ? AddressOfStyle(value) : value;
}

void WriteBackground(TTagLook &tag, const std::string &address) {
  tag.Set("background", address, "background-image", UrlInStyle(address));
}

std::string ReadBgColor(const TTagLook &tag) {
  const std::string color = tag.Get("bgcolor", "background-color");
  // The same as no colour to the dialog, which has an empty field for it.
  return EqualNoCase(color, "transparent") ? "" : color;
}

void WriteBgColor(TTagLook &tag, const std::string &color) { tag.Set("bgcolor", color, "background-color", color); }

TTableAttrs TTableAttrs::Read(const TTagLook &tag) {
  TTableAttrs table;
  table.Width = ReadLength(tag, "width");
  table.Align = static_cast<HAlign>(IndexOf(Horizontal, tag.Get("align", "")));
  // A "border" attribute without a usable number still draws a border, so it counts as 1; without
  // the attribute it is 0.
  table.BorderSize = NumberOr(tag.Get("border", "border-width"), tag.Has("border") ? 1 : 0);
  // The defaults of the struct stay when the tag has no number here.
  table.CellSpacing = NumberOr(tag.Get("cellspacing", ""), table.CellSpacing);
  table.CellPadding = NumberOr(tag.Get("cellpadding", ""), table.CellPadding);
  table.BorderColor = tag.Get("bordercolor", "border-color");
  table.BgColor = ReadBgColor(tag);
  table.Background = ReadBackground(tag);
  return table;
}

// `before` has to be what Read gave for this same tag. Against other values, fields that nobody
// changed would be written, or changed ones left out.
void TTableAttrs::Write(TTagLook &tag, const TTableAttrs &before) const {
  if (Width != before.Width) WriteLength(tag, "width", Width);
  // Without a style: "text-align" would move the text in the table, not the table itself.
  if (Align != before.Align) tag.Set("align", std::string(Name(Align)), "", "");
  if (BorderSize != before.BorderSize)
    tag.Set("border", std::to_string(BorderSize), "border-width", std::to_string(BorderSize) + "px");
  if (CellSpacing != before.CellSpacing)
    tag.Set("cellspacing", std::to_string(CellSpacing), "border-spacing", std::to_string(CellSpacing) + "px");
  // Without a style, too, as padding in CSS belongs to each cell and not to the table.
  if (CellPadding != before.CellPadding) tag.Set("cellpadding", std::to_string(CellPadding), "", "");
  if (BorderColor != before.BorderColor) tag.Set("bordercolor", BorderColor, "border-color", BorderColor);
  if (BgColor != before.BgColor) WriteBgColor(tag, BgColor);
  if (Background != before.Background) WriteBackground(tag, Background);
}

TTableCellAttrs TTableCellAttrs::Read(const TTagLook &tag) {
  TTableCellAttrs cell;
  cell.Width = ReadLength(tag, "width");
  cell.Height = ReadLength(tag, "height");
  cell.Align = static_cast<HAlign>(IndexOf(Horizontal, tag.Get("align", "text-align")));
  cell.VerticalAlign = static_cast<VAlign>(IndexOf(Vertical, tag.Get("valign", "vertical-align")));
  // The attribute counts by being there, whatever its value; either source is enough.
  cell.NoWrap = EqualNoCase(tag.Get("", "white-space"), "nowrap") || tag.Has("nowrap");
  cell.BorderColor = tag.Get("bordercolor", "border-color");
  cell.BgColor = ReadBgColor(tag);
  cell.Background = ReadBackground(tag);
  return cell;
}

void TTableCellAttrs::Write(TTagLook &tag, const TTableCellAttrs &before) const {
  if (Width != before.Width) WriteLength(tag, "width", Width);
  if (Height != before.Height) WriteLength(tag, "height", Height);
  // In a cell the attribute does align the content, so here "text-align" says the same.
  if (Align != before.Align) tag.Set("align", std::string(Name(Align)), "text-align", std::string(Name(Align)));
  if (VerticalAlign != before.VerticalAlign) {
    const std::string name(Vertical[static_cast<size_t>(VerticalAlign)]);
    tag.Set("valign", name, "vertical-align", name);
  }
  // Switched off, both get an empty value, as either alone would make Read find it again.
  if (NoWrap != before.NoWrap) tag.Set("nowrap", NoWrap ? "nowrap" : "", "white-space", NoWrap ? "nowrap" : "");
  if (BorderColor != before.BorderColor) tag.Set("bordercolor", BorderColor, "border-color", BorderColor);
  if (BgColor != before.BgColor) WriteBgColor(tag, BgColor);
  if (Background != before.Background) WriteBackground(tag, Background);
}

TTableProperties TTableProperties::New() {
  TTableProperties table;
  // 75 percent of the space there is. Padding, alignment and colours stay at the defaults of the
  // struct.
  table.Table.Width = {75, true};
  table.Table.BorderSize = table.Table.CellSpacing = 1;
  return table;
}
