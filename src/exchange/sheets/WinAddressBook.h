// The Windows address book of older mail programs, read through the library that Windows has for it. There is none on
// this system: the program opens no book, and everything here works with any library that gives one.
//
//   TWinAddressBook book(open);
//   book.loadFile();
//   book.getPropertiesOf(book.contacts[0]);   // book.properties[0] is "DISPLAY_NAME=Anne"
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

/// A property as the library gives it: its tag, the number of the property above the type of the value.
struct TAddressBookProperty {
  enum Type : uint16_t {
    Int16 = 2,
    Int32 = 3,
    Float = 4,
    Double = 5,
    Error = 10,
    Bool = 11,
    Text = 30,
    Time = 64,
    Bytes = 258
  };
  uint32_t Tag = 0;
  std::variant<int64_t, double, std::string> Value = {}; // a time is milliseconds since 1970 in UTC
};

/// Everything may throw ETovarelle.
class TAddressBookLibrary {
public:
  struct TEntry {
    static constexpr int Person = 6, Group = 8;
    int ObjectType = Person;
    std::string Id, DisplayName;
  };
  virtual ~TAddressBookLibrary() = default;
  /// Of the personal address book, in its order.
  virtual std::vector<TEntry> Contents() = 0;
  virtual std::vector<TAddressBookProperty> Properties(const std::string &id) = 0;
};
/// Opens a file, its own one for an empty name. Gives none when the library isn't installed.
using TOpenAddressBook = std::function<std::unique_ptr<TAddressBookLibrary>(const std::string &file)>;

class TWinAddressBook {
public:
  explicit TWinAddressBook(TOpenAddressBook open) : open_(std::move(open)) {}

  std::string fileName;
  std::vector<std::string> contacts;   // names of people, not of groups
  std::vector<std::string> properties; // of the contact asked for last: "NAME=value"

  void setToDefaultAddressBook() { fileName.clear(); }
  /// The library is there.
  bool connect();
  void loadFile();
  /// Of the first contact of that name.
  void getPropertiesOf(std::string_view name);
  /// Among `properties`.
  std::string Value(std::string_view property) const;

private:
  TOpenAddressBook open_;
  std::unique_ptr<TAddressBookLibrary> library_;
  std::vector<std::string> ids_; // of the contacts
};
