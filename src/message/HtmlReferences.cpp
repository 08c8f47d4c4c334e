#include "message/HtmlReferences.h"
#include "message/HtmlCharacters.h"
#include "message/ReplacedAddresses.h"
#include "shared/Charsets.h"
#include "shared/Entities.h"
#include "shared/Strings.h"
#include <algorithm>
#include <set>

namespace {

std::string_view WithoutQuotes(std::string_view text) {
  const auto isAround = [](char c) { return static_cast<unsigned char>(c) <= ' ' || c == '"' || c == '\''; };
  while (!text.empty() && isAround(text.front())) text.remove_prefix(1);
  while (!text.empty() && isAround(text.back())) text.remove_suffix(1);
  return text;
}

/// What a declaration of a style refers to that begins so: "src" names a font, "@import" a style sheet.
AddressPlace PlaceInStyle(std::string_view before) {
  before = TrimView(before);
  const bool isSource =
      BeginsNoCase(before, "@import") || EqualNoCase(TrimView(before.substr(0, before.find(':'))), "src");
  return isSource ? AddressPlace::StyleSource : AddressPlace::StyleObject;
}

/// Only addresses inside "url(...)" change; none when nothing does.
std::optional<std::string> ChangedStyle(std::string_view style, const TAddressChanger &change) {
  constexpr std::string_view Start = "url(", Blanks = " \t\r\n";
  std::string out;
  size_t from = 0, looked = 0;
  AddressPlace place = AddressPlace::StyleObject;
  for (size_t at = PosFromNoCase(Start, style); at != std::string_view::npos;
       at = PosFromNoCase(Start, style, at + 1)) {
    const size_t open = std::min(style.find_first_not_of(Blanks, at + Start.size()), style.size() - 1);
    const bool isQuoted = style[open] == '"' || style[open] == '\'';
    const size_t end = style.find(isQuoted ? style[open] : ')', open + isQuoted);
    if (end == std::string_view::npos) break;
    const std::string_view address = WithoutQuotes(style.substr(open, end - open));
    const std::string_view before = style.substr(looked, at - looked);
    const size_t declaration = before.find_last_of(";{}") + 1; // 0: it goes on behind the address before
    if (declaration || !looked) place = PlaceInStyle(before.substr(declaration));
    at = looked = end;
    if (address.empty()) continue;
    if (const auto changed = change(address, place)) {
      const auto first = static_cast<size_t>(address.data() - style.data());
      out.append(style.substr(from, first - from)).append(*changed);
      from = first + address.size();
    }
  }
  if (from == 0) return {};
  return out.append(style.substr(from));
}

/// The attribute's value with its line ends, which Value lacks.
std::string WholeValue(const THTMLITEM &item, const TTAGPARAM &param) {
  std::string_view value = item.Source.substr(param.From, param.Length);
  if (value.size() > 1 && (value[0] == '"' || value[0] == '\'')) value = value.substr(1, value.size() - 2);
  return DecodeEntities(value);
}

void ChangeStyleAttribute(THTMLITEM &item, const TTAGPARAM &param, const TAddressChanger &change) {
  if (PosFromNoCase("url(", param.Value) == std::string_view::npos) return;
  if (const auto changed = ChangedStyle(WholeValue(item, param), change))
    item.ChangeParam(param.Name, AddressInHtml(*changed, true));
}

/// "a.png 1x, b.png 2x": each address ends at a blank or at a comma behind it.
void ChangeSourceSet(THTMLITEM &item, const TTAGPARAM &param, const TAddressChanger &change) {
  constexpr std::string_view Blanks = " \t\r\n\f", Separators = " \t\r\n\f,";
  const std::string value = WholeValue(item, param);
  std::string out;
  bool hasChanged = false;
  for (size_t at = 0; at < value.size();) {
    const size_t start = std::min(value.find_first_not_of(Separators, at), value.size());
    size_t end = std::min(value.find_first_of(Blanks, start), value.size());
    while (end > start && value[end - 1] == ',') --end;
    const std::string_view address = std::string_view(value).substr(start, end - start);
    const auto changed = address.empty() ? std::nullopt : change(address, AddressPlace::Object);
    hasChanged |= changed.has_value();
    out.append(value, at, start - at).append(changed ? *changed : AddressInHtml(address, true));
    at = std::min(value.find(',', end), value.size());
    out.append(value, end, at - end);
  }
  if (hasChanged) item.ChangeParam(param.Name, out);
}

struct TAddressAttribute {
  HtmlTag tag; // UNKNOWN: of every element
  std::string_view name;
  AddressPlace place;
};

constexpr TAddressAttribute AddressAttributes[] = {
    {HtmlTag::A, "href", AddressPlace::Link},
    {HtmlTag::AREA, "href", AddressPlace::Link},
    {HtmlTag::FORM, "action", AddressPlace::FormAction},
    {HtmlTag::IMG, "src", AddressPlace::Object},
    {HtmlTag::BGSOUND, "src", AddressPlace::Object},
    {HtmlTag::INPUT, "src", AddressPlace::Object},
    {HtmlTag::SCRIPT, "src", AddressPlace::Object},
    {HtmlTag::EMBED, "src", AddressPlace::Object},
    {HtmlTag::LINK, "href", AddressPlace::Object},
    {HtmlTag::LINK, "src", AddressPlace::Object},
    {HtmlTag::UNKNOWN, "background", AddressPlace::Object},
};

/// Outlook's own elements: "<v:fill src=...>", "<v:roundrect href=...>".
bool IsDrawing(const THTMLITEM &item) { return BeginsNoCase(item.Source, "<v:"); }

std::optional<AddressPlace> PlaceOf(const THTMLITEM &item, std::string_view attribute) {
  for (const auto &known : AddressAttributes)
    if ((known.tag == item.Tag || known.tag == HtmlTag::UNKNOWN) && EqualNoCase(known.name, attribute))
      return known.place;
  if (item.Tag == HtmlTag::PARAM && EqualNoCase(attribute, "value"))
    for (std::string_view name : {"filename", "movie", "src"})
      if (EqualNoCase(item.StringbyName("name"), name)) return AddressPlace::Object;
  if (IsDrawing(item) && EqualNoCase(attribute, "src")) return AddressPlace::Object;
  if (IsDrawing(item) && EqualNoCase(attribute, "href")) return AddressPlace::OutlookLink;
  return {};
}

/// What Outlook reads of "<!--[if mso]>...<![endif]-->".
void ChangeOutlookBlock(THTMLITEM &item, const TAddressChanger &change) {
  constexpr std::string_view Start = "<!--[if", End = "<![endif]-->";
  const size_t open = std::min(item.Source.find("]>"), item.Source.size()) + 2;
  if (!BeginsNoCase(item.Source, Start) || item.Source.size() < open + End.size() ||
      !EqualNoCase(item.Source.substr(item.Source.size() - End.size()), End))
    return;
  const std::string_view inside = item.Source.substr(open, item.Source.size() - End.size() - open);
  std::string changed = ChangeAddressesOf(inside, [&](std::string_view address, AddressPlace place) {
    return change(address, IsLink(place) ? AddressPlace::OutlookLink : place);
  });
  if (changed != inside) item.Replace(std::string(item.Source.substr(0, open)) + changed + std::string(End));
}

} // namespace

void ChangeAddresses(THTMLITEM &item, const TAddressChanger &change) {
  if (item.Kind == HtmlItemKind::Comment) return ChangeOutlookBlock(item, change);
  if (item.Kind == HtmlItemKind::StyleText)
    if (auto changed = ChangedStyle(item.Source, change)) return item.Replace(std::move(*changed));
  if (item.Kind != HtmlItemKind::OpeningTag) return;
  std::set<std::string> seen; // of two alike the first one counts, and there may be very many
  for (const TTAGPARAM &param : item.Params()) {
    const bool isStyle = EqualNoCase(param.Name, "style"), isSet = EqualNoCase(param.Name, "srcset"),
               dependsOnName = item.Tag == HtmlTag::PARAM;
    auto place = isStyle || isSet || dependsOnName ? std::nullopt : PlaceOf(item, param.Name);
    if (!(place || isStyle || isSet || dependsOnName)) continue;
    if (!seen.insert(LowerText(param.Name)).second || param.Value.empty()) continue;
    if (dependsOnName) place = PlaceOf(item, param.Name);
    if (isStyle) ChangeStyleAttribute(item, param, change);
    else if (isSet) ChangeSourceSet(item, param, change);
    else if (const auto changed = place ? change(param.Value, *place) : std::nullopt)
      item.ChangeParam(param.Name, *changed);
  }
}

std::string ChangeAddressesOf(std::string_view html, const TAddressChanger &change) {
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) { ChangeAddresses(item, change); });
}

std::string AddressAt(AddressPlace place, std::string_view address, bool correctSeparator) {
  return IsInStyle(place) ? AddressInStyle(address) : AddressInHtml(address, correctSeparator);
}

std::string AddressInHtml(std::string_view address, bool correctSeparator) {
  std::string text;
  for (size_t at = 0; at < address.size(); ++at) {
    text += address[at];
    const std::string_view rest = address.substr(at);
    const bool isMisread = rest[0] == '&' && (ReferenceSize(rest) > 0 || OpenReferenceSize(rest, true) > 0);
    if (isMisread || (correctSeparator && rest[0] == '&')) text += "amp;";
  }
  return text;
}

std::string AddressInStyle(std::string_view address) {
  constexpr char Digits[] = "0123456789ABCDEF";
  std::string text;
  for (char c : address) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte > ' ' && std::string_view("\"'()<>").find(c) == std::string_view::npos) text += c;
    else text += {'%', Digits[byte >> 4], Digits[byte & 15]};
  }
  return text;
}

std::string ReplaceAddress(std::string_view text, std::string_view address, std::string_view replacement) {
  return ReplaceAddresses(text, {{std::string(address), std::string(replacement)}});
}

std::string ReplaceAddressInHtml(std::string_view html, std::string_view address, std::string_view replacement,
                                 bool correctSeparator) {
  return ReplaceAddressesInHtml(html, {{std::string(address), std::string(replacement)}}, correctSeparator);
}
