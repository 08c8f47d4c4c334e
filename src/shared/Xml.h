// Objects kept as XML files. An object publishes its properties, in the order in which they are stored;
// the same list writes and reads them:
//
//   void TUploadFTPSite::Publish(TXmlProperties &properties) {
//     properties.Text("HostName", HostName);
//     properties.Integer("HostPort", HostPort);
//     properties.Enum("TransfertMode", TransfertMode, {"ftmActive", "ftmPassive"});
//   }
//
// Each property is one element of its name. Texts are stored as they are, integers in decimal, booleans and
// enumerations by name, sets as "[fsBold,fsItalic]", colours as "clBlack" or "$00C08040" (blue, green, red),
// objects and lists as elements inside. Names compare without letter case. A property that is missing or
// makes no sense when read keeps the value it has.
#pragma once
#include "shared/NameMap.h"
#include <cstdint>
#include <initializer_list>
#include <pugixml.hpp>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

class TXmlProperties;

/// What can be stored: the root of a file, an object within another, an item of a list.
class TXmlDomObject {
public:
  virtual ~TXmlDomObject() = default;
  virtual void Publish(TXmlProperties &properties) = 0;
};

class TXmlProperties {
public:
  void Text(const char *name, std::string &value);
  template <class TInteger> void Integer(const char *name, TInteger &value);
  void Bool(const char *name, bool &value);
  void Color(const char *name, uint32_t &value);
  /// `names` in the order of the enumeration's values, which count from 0.
  template <class TEnum> void Enum(const char *name, TEnum &value, std::initializer_list<const char *> names);
  /// Bit n of `value` is the nth name.
  void Set(const char *name, unsigned &value, std::initializer_list<const char *> names);
  void Object(const char *name, TXmlDomObject &value);
  /// One element named `itemName` an item. Items read are added to those in the list.
  template <class TItem> void Items(const char *itemName, std::vector<TItem> &items);

private:
  friend class TXmlClassManager;
  TXmlProperties(pugi::xml_node element, bool reading) : element_(element), reading_(reading) {}
  void Number(const char *name, int64_t &value);
  void Choice(const char *name, int &value, std::initializer_list<const char *> names);

  pugi::xml_node element_;
  bool reading_;
};

class TXmlClassManager {
public:
  static void ObjectToXmlElement(TXmlDomObject &object, pugi::xml_node element);
  static void XmlElementToObject(TXmlDomObject &object, pugi::xml_node element);

  /// The file's text, in UTF-8. `declaredEncoding` appears in its first line; without it none does.
  static std::string Write(TXmlDomObject &object, const char *rootName, const char *declaredEncoding = "");
  /// For the person alone: servers have passwords.
  static void Save(const std::string &path, TXmlDomObject &object, const char *rootName,
                   const char *declaredEncoding = "");

  /// Reads what can be read, never throws. False when some of it couldn't: the file is then copied to
  /// "<name>.damaged", since the object is going to be saved over it. A missing file is no error.
  static bool Load(const std::string &path, TXmlDomObject &object, const char *rootName);
};

/// Both are stored alike.
template <class TObject> bool IsSameXml(TObject one, TObject other) {
  return TXmlClassManager::Write(one, "x") == TXmlClassManager::Write(other, "x");
}

/// The first child of that name, whatever its letter case and name-space prefix.
pugi::xml_node XmlChild(pugi::xml_node element, std::string_view name);
/// The first descendant reached by a path of element names joined by dots. With a label, the element's parent
/// must carry that label as the first "Label" of its "LabelCollection", as in files of address books.
pugi::xml_node XMLGetItem(pugi::xml_node element, std::string_view path, std::string_view label = "");

/// The document in a file's bytes, whose encoding is the declared one, else UTF-8, else Windows-1252. False
/// when it isn't well-formed: the document holds what stands before the fault.
bool ParseXml(std::string_view bytes, pugi::xml_document &document);

template <class TInteger> void TXmlProperties::Integer(const char *name, TInteger &value) {
  int64_t number = static_cast<int64_t>(value);
  Number(name, number);
  if (static_cast<int64_t>(static_cast<TInteger>(number)) == number) value = static_cast<TInteger>(number);
}

template <class TEnum>
void TXmlProperties::Enum(const char *name, TEnum &value, std::initializer_list<const char *> names) {
  int choice = static_cast<int>(value);
  Choice(name, choice, names);
  value = static_cast<TEnum>(choice);
}

template <class TItem> void TXmlProperties::Items(const char *itemName, std::vector<TItem> &items) {
  if (!reading_) {
    for (TItem &item : items) TXmlClassManager::ObjectToXmlElement(item, element_.append_child(itemName));
    return;
  }
  for (const pugi::xml_node child : element_.children())
    if (TSameName()(child.name(), itemName)) TXmlClassManager::XmlElementToObject(items.emplace_back(), child);
}
