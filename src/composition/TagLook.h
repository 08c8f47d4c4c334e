// What one tag says of its look. Most of it can stand in two places, an attribute (bgcolor) and a property of its
// style (background-color), of which browsers follow the style; so this reads the style first and changes both.
//
//   TTagLook look(attributes);
//   if (look.Get("bgcolor", "background-color") == "red") look.Set("bgcolor", "blue", "background-color", "blue");
//   editor.SetAttributes({{id, look.Changes()}});
//
// A name may be empty where only the other place exists. The rest of the style keeps every letter, since mail programs
// read properties that no browser knows.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>

class TTagLook {
public:
  using TAttributes = std::map<std::string, std::string>;
  explicit TTagLook(TAttributes attributes = {}) : before_(attributes), now_(std::move(attributes)) {}

  /// Empty when neither place says anything. Of "background", "border" and "margin", which hold several
  /// properties, the part that the property names.
  std::string Get(const std::string &attribute, std::string_view property) const;
  bool Has(const std::string &attribute) const { return now_.contains(attribute); }
  /// An empty value takes it away. The style gets its value only where it has that property already.
  void Set(const std::string &attribute, const std::string &value, std::string_view property,
           const std::string &styleValue);
  /// The same for what only a style can say against the rules of the page.
  void SetStyle(std::string_view property, const std::string &value);

  /// The attributes that differ from before; none for one that has gone.
  std::map<std::string, std::optional<std::string>> Changes() const;
  /// All of them as they stand in a tag, each with a blank before it.
  std::string Text() const;

private:
  std::string Style() const;
  void SetAttribute(const std::string &name, const std::string &value);
  TAttributes before_, now_;
};
