/*
 * Keeps the people of an address book as lists of text. loadFile fills contacts and, at the same
 * positions, ids_; getPropertiesOf finds a name in the first, asks the library with the id from
 * the second and fills properties with lines like NAME=value, which Value then searches. So
 * loadFile has to come first, contacts must keep its order, and each getPropertiesOf replaces what
 * the one before it found.
 */
#include "exchange/sheets/WinAddressBook.h"
#include "base/Errors.h"
#include "exchange/sheets/CellFormat.h"
#include "exchange/sheets/LittleEndian.h"
#include "shared/Charsets.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include <fmt/format.h>

namespace {

/// Those that an import uses; others are named by their numbers.
std::string NameOf(uint32_t tag) {
  // The upper half of the tag is looked up; 0x3A1C001E isn't in the list and becomes [3a1c].
  constexpr std::pair<uint16_t, const char *> names[] = {
      {0x0FFE, "OBJECT_TYPE"},       {0x0FFF, "ENTRYID"},      {0x3001, "DISPLAY_NAME"},
      {0x3003, "EMAIL_ADDRESS"},     {0x3A06, "GIVEN_NAME"},   {0x3A08, "BUSINESS_TELEPHONE_NUMBER"},
      {0x3A11, "SURNAME"},           {0x3A16, "COMPANY_NAME"}, {0x3A26, "COUNTRY"},
      {0x3A50, "PERSONAL_HOME_PAGE"}};
  for (const auto &[id, name] : names)
    if (id == tag >> 16) return name;
  return fmt::format("[{:x}]", tag >> 16);
}

std::string TextOf(const TAddressBookProperty &property) {
  // A value that isn't held the way the type in its tag demands gives an empty text.
  const auto *number = std::get_if<int64_t>(&property.Value);
  const auto *real = std::get_if<double>(&property.Value);
  const auto *text = std::get_if<std::string>(&property.Value);
  const uint32_t type = property.Tag & 0xFFFF;
  switch (type) {
  case TAddressBookProperty::Int16:
  case TAddressBookProperty::Int32:
  case TAddressBookProperty::Bool: return number ? std::to_string(*number) : "";
  case TAddressBookProperty::Float:
  case TAddressBookProperty::Double: return real ? TCellFormat().Text(*real) : "";
  case TAddressBookProperty::Error: return "";
  case TAddressBookProperty::Text: return text ? *text : "";
  case TAddressBookProperty::Time: return number ? InterfaceDateTime(UTCToLocal(TDateTime::FromUnixTime(*number))) : "";
  case TAddressBookProperty::Bytes: {
    if (!text) return "";
    const std::string size = fmt::format("[Binary - Size: {} bytes]", text->size());
    // Four bytes are also shown as a number, the first byte lowest: 01 00 00 00 gives (00000001).
    return text->size() == 4 ? size + fmt::format(" ({:08x})", LittleEndian<uint32_t>(*text, 0)) : size;
  }
  default: return fmt::format("[Unknown type {:x}]", type);
  }
}

} // namespace

bool TWinAddressBook::connect() {
  // A library that is already open stays; loadFile drops it first, since fileName may have
  // changed.
  if (!library_ && open_) library_ = open_(fileName);
  return library_ != nullptr;
}

void TWinAddressBook::loadFile() {
  library_.reset();
  contacts.clear();
  ids_.clear();
  if (!connect()) throw ETovarelle(Loc("qsNoAddressBook"));
  for (TAddressBookLibrary::TEntry &entry : library_->Contents()) {
    if (entry.ObjectType != TAddressBookLibrary::TEntry::Person) continue;
    contacts.push_back(std::move(entry.DisplayName));
    ids_.push_back(std::move(entry.Id));
  }
}

void TWinAddressBook::getPropertiesOf(std::string_view name) {
  properties.clear();
  for (size_t i = 0; i < contacts.size(); ++i) {
    if (LowerText(contacts[i]) != LowerText(name)) continue;
    for (const TAddressBookProperty &property : library_->Properties(ids_[i]))
      properties.push_back(NameOf(property.Tag) + "=" + TextOf(property));
    return;
  }
}

std::string TWinAddressBook::Value(std::string_view property) const {
  // The sign right behind the name is needed, else COUNTRY would also match a longer name that
  // starts with it.
  for (const std::string &line : properties)
    if (line.starts_with(property) && line.substr(property.size(), 1) == "=") return line.substr(property.size() + 1);
  return "";
}
