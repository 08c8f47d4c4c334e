/*
 * Turns objects into XML and back through one Publish for both directions; `reading_` decides
 * which way the values go. Numbers, booleans, colours, enumerations and sets first make a text of
 * their present value, pass it through TXmlProperties::Text and then interpret what comes back.
 * Save goes through Write to a file, while Load decodes and parses the bytes and publishes from
 * the root element.
 */
#include "shared/Xml.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "shared/TextImport.h"
#include <algorithm>
#include <charconv>
#include <optional>

namespace {

struct TNamedColor {
  const char *name;
  uint32_t value;
};
// Red stands in the lowest byte: clRed is 0x0000FF and clBlue 0xFF0000.
constexpr TNamedColor namedColors[] = {
    {"clBlack", 0x000000},      {"clMaroon", 0x000080},  {"clGreen", 0x008000}, {"clOlive", 0x008080},
    {"clNavy", 0x800000},       {"clPurple", 0x800080},  {"clTeal", 0x808000},  {"clGray", 0x808080},
    {"clSilver", 0xC0C0C0},     {"clRed", 0x0000FF},     {"clLime", 0x00FF00},  {"clYellow", 0x00FFFF},
    {"clBlue", 0xFF0000},       {"clFuchsia", 0xFF00FF}, {"clAqua", 0xFFFF00},  {"clWhite", 0xFFFFFF},
    {"clMoneyGreen", 0xC0DCC0}, {"clSkyBlue", 0xF0CAA6}, {"clCream", 0xF0FBFF}, {"clMedGray", 0xA4A0A0},
};

// The whole text must be a number that fits the type: "", " 12", "12a" and an overflow give none.
template <class TNumber> std::optional<TNumber> ParseXmlNumber(std::string_view text, int base = 10) {
  TNumber number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return number;
}

std::string_view WithoutXmlPrefix(std::string_view name) {
  const size_t colon = name.find(':');
  return colon == name.npos ? name : name.substr(colon + 1);
}

/// The value of encoding="..." in the first line.
std::string_view DeclaredXmlEncoding(std::string_view bytes) {
  if (!bytes.starts_with("<?xml")) return {};
  const std::string_view declaration = bytes.substr(0, bytes.find("?>"));
  const size_t name = declaration.find("encoding");
  const size_t open = name == declaration.npos ? name : declaration.find_first_of("\"'", name);
  if (open == declaration.npos) return {};
  // The value ends at the same kind of quote that opened it.
  const size_t close = declaration.find(declaration[open], open + 1);
  return close == declaration.npos ? std::string_view() : declaration.substr(open + 1, close - open - 1);
}

// A file that declares UTF-8 is decoded just like one without a known encoding.
std::string DecodeXml(std::string_view bytes) {
  const int codePage = CodePageOfMark(DeclaredXmlEncoding(bytes));
  return codePage < 0 || codePage == Utf8CodePage ? DecodeMixed(bytes) : DecodeText(bytes, codePage);
}

// An empty label matches every element. An element without labels has an empty text here and fails
// any other.
bool HasXmlLabel(pugi::xml_node element, std::string_view label) {
  return label.empty() || SameText(XmlChild(XmlChild(element, "LabelCollection"), "Label").child_value(), label);
}

} // namespace

// When the element is missing `value` isn't touched. The other property methods rely on this: they
// get their own text back and so keep their value. An element that is there but empty does empty
// the text.
void TXmlProperties::Text(const char *name, std::string &value) {
  if (!reading_) element_.append_child(name).text().set(value.c_str());
  else if (const pugi::xml_node child = XmlChild(element_, name)) value = child.child_value();
}

void TXmlProperties::Number(const char *name, int64_t &value) {
  std::string text = std::to_string(value);
  Text(name, text);
  value = ParseXmlNumber<int64_t>(text).value_or(value);
}

void TXmlProperties::Bool(const char *name, bool &value) {
  int choice = value;
  Choice(name, choice, {"False", "True"});
  value = choice != 0;
}

// Writes the name if the table has one, else eight hex digits: 0xC08040 becomes "$00C08040".
void TXmlProperties::Color(const char *name, uint32_t &value) {
  const auto named = std::find_if(std::begin(namedColors), std::end(namedColors),
                                  [&](const TNamedColor &color) { return color.value == value; });
  // "$", eight digits and the closing zero.
  char digits[10];
  std::snprintf(digits, sizeof digits, "$%08X", value);
  std::string text = named != std::end(namedColors) ? named->name : digits;
  Text(name, text);
  if (!reading_) return;
  for (const TNamedColor &color : namedColors)
    if (TSameName()(text, color.name)) value = color.value;
  // A colour name doesn't parse as a number, so `value_or` keeps what the loop has just found.
  // Digits without "$" are decimal: "255" is red.
  if (text.starts_with('$')) value = ParseXmlNumber<uint32_t>(std::string_view(text).substr(1), 16).value_or(value);
  else value = ParseXmlNumber<uint32_t>(text).value_or(value);
}

// A value outside `names` is written as an empty element. A text that matches no name leaves
// `value` alone when read.
void TXmlProperties::Choice(const char *name, int &value, std::initializer_list<const char *> names) {
  const bool known = value >= 0 && value < static_cast<int>(names.size());
  std::string text = known ? names.begin()[value] : "";
  Text(name, text);
  const auto found =
      std::find_if(names.begin(), names.end(), [&](const char *each) { return TSameName()(text, each); });
  if (found != names.end()) value = static_cast<int>(found - names.begin());
}

// With the names a, b and c the value 5 has bits 0 and 2 and is written as "[a,c]". Bits beyond
// the names aren't written.
void TXmlProperties::Set(const char *name, unsigned &value, std::initializer_list<const char *> names) {
  std::string text;
  for (size_t i = 0; i < names.size(); ++i)
    if (value >> i & 1) text += (text.empty() ? "" : ",") + std::string(names.begin()[i]);
  text = "[" + text + "]";
  Text(name, text);
  // Only a text in brackets may clear the old value. Names that aren't known are then passed over.
  if (!reading_ || !text.starts_with('[') || !text.ends_with(']')) return;
  value = 0;
  std::string_view rest = std::string_view(text).substr(1, text.size() - 2);
  while (!rest.empty()) {
    const size_t comma = std::min(rest.find(','), rest.size());
    for (size_t i = 0; i < names.size(); ++i)
      if (TSameName()(rest.substr(0, comma), names.begin()[i])) value |= 1u << i;
    // Behind the last name there is no comma to skip; the limit keeps `remove_prefix` within the
    // text.
    rest.remove_prefix(std::min(comma + 1, rest.size()));
  }
}

void TXmlProperties::Object(const char *name, TXmlDomObject &value) {
  if (!reading_) TXmlClassManager::ObjectToXmlElement(value, element_.append_child(name));
  else if (const pugi::xml_node child = XmlChild(element_, name)) TXmlClassManager::XmlElementToObject(value, child);
}

void TXmlClassManager::ObjectToXmlElement(TXmlDomObject &object, pugi::xml_node element) {
  TXmlProperties properties(element, false);
  object.Publish(properties);
}

void TXmlClassManager::XmlElementToObject(TXmlDomObject &object, pugi::xml_node element) {
  TXmlProperties properties(element, true);
  object.Publish(properties);
}

std::string TXmlClassManager::Write(TXmlDomObject &object, const char *rootName, const char *declaredEncoding) {
  struct TTextWriter : pugi::xml_writer {
    std::string text;
    void write(const void *data, size_t size) override { text.append(static_cast<const char *>(data), size); }
  } writer;
  pugi::xml_document document;
  pugi::xml_node declaration = document.append_child(pugi::node_declaration);
  declaration.append_attribute("version") = "1.0";
  if (*declaredEncoding) declaration.append_attribute("encoding") = declaredEncoding;
  ObjectToXmlElement(object, document.append_child(rootName));
  document.save(writer, "  ", pugi::format_indent, pugi::encoding_utf8);
  // A member of a local object isn't moved by itself on return.
  return std::move(writer.text);
}

void TXmlClassManager::Save(const std::string &path, TXmlDomObject &object, const char *rootName,
                            const char *declaredEncoding) {
  WritePrivateFile(path, Write(object, rootName, declaredEncoding));
}

// The object gets what stands before a fault even when the result is false. A missing file leaves
// it as it is and gives true; a missing root counts as damage. If the file can't be read, or the
// copy can't be written, the result is false as well.
bool TXmlClassManager::Load(const std::string &path, TXmlDomObject &object, const char *rootName) {
  try {
    const auto bytes = ReadFileIfExists(path);
    if (!bytes) return true;
    pugi::xml_document document;
    const bool whole = ParseXml(*bytes, document);
    const pugi::xml_node root = XmlChild(document, rootName);
    if (root) XmlElementToObject(object, root);
    if (whole && root) return true;
    WritePrivateFile(path + ".damaged", *bytes);
  } catch (const EFileError &) {
  }
  return false;
}

// An empty node has no children and tests as false, so calls can be nested without checks between
// them.
pugi::xml_node XmlChild(pugi::xml_node element, std::string_view name) {
  for (const pugi::xml_node child : element.children())
    if (TSameName()(WithoutXmlPrefix(child.name()), name)) return child;
  return {};
}

// Follows the path downwards and tries the next child of the same name when one leads nowhere.
// With the path "List.Item.Address" and the label "Home", an Item with another label yields
// nothing and the search goes on with the next Item.
pugi::xml_node XMLGetItem(pugi::xml_node element, std::string_view path, std::string_view label) {
  const size_t dot = path.find('.');
  for (const pugi::xml_node child : element.children()) {
    if (!TSameName()(WithoutXmlPrefix(child.name()), path.substr(0, dot))) continue;
    // `element` is the parent of the hit here, and it is the one that must carry the label.
    if (dot == path.npos) return HasXmlLabel(element, label) ? child : pugi::xml_node();
    if (const pugi::xml_node found = XMLGetItem(child, path.substr(dot + 1), label)) return found;
  }
  return {};
}

bool ParseXml(std::string_view bytes, pugi::xml_document &document) {
  // Blanks alone and CR LF are part of a stored text.
  constexpr unsigned options = (pugi::parse_default & ~pugi::parse_eol) | pugi::parse_ws_pcdata_single;
  // UTF-16 goes to pugixml as it is, which tells the byte order from the mark.
  const bool wide = bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF");
  if (wide) return static_cast<bool>(document.load_buffer(bytes.data(), bytes.size(), options));
  const std::string text = DecodeXml(bytes);
  // The text is UTF-8 by now, whatever its first line declares. Naming the encoding keeps pugixml
  // from decoding it again by that declaration. `load_buffer` copies the text, so the document
  // outlives it.
  return static_cast<bool>(document.load_buffer(text.data(), text.size(), options, pugi::encoding_utf8));
}
