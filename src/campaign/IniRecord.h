// Reads or writes the values of a record under the same list of keys, so that what was written always comes back:
//
//   void Fields(TIniRecord &ini, TWindow &window) { ini.Field("Window", "Width", window.Width, 1024); }
//
// A value whose key is missing takes the one given for that case, or stays as it is when none is given.
#pragma once
#include "campaign/StoredText.h"
#include "shared/Charsets.h"
#include "shared/Ini.h"
#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>

class TIniRecord {
public:
  /// Texts stand in the file in the charset of this code page.
  static TIniRecord Reader(const TIni &ini, int codePage = Utf8CodePage) { return TIniRecord(&ini, nullptr, codePage); }
  static TIniRecord Writer(TIni &ini, int codePage = Utf8CodePage) { return TIniRecord(&ini, &ini, codePage); }

  bool Reads() const { return !out_; }
  bool Has(std::string_view section, std::string_view key) const { return in_->Find(section, key).has_value(); }

  template <class T> void Field(std::string_view section, std::string_view key, T &value) {
    Field(section, key, value, T(value));
  }
  void Field(std::string_view section, std::string_view key, std::string &value, std::string_view missing) {
    Text(section, key, value, missing, codePage_);
  }
  void Field(std::string_view section, std::string_view key, bool &value, bool missing) {
    if (out_) out_->WriteBool(section, key, value);
    else value = in_->ReadBool(section, key, missing);
  }
  template <std::integral T>
  requires(!std::same_as<T, bool>) void Field(std::string_view section, std::string_view key, T &value,
                                              std::type_identity_t<T> missing) {
    if (out_) out_->WriteInteger(section, key, value);
    else value = static_cast<T>(in_->ReadInteger(section, key, missing));
  }
  /// For keys that are UTF-8 in a file of any charset.
  void Utf8Field(std::string_view section, std::string_view key, std::string &value, std::string_view missing) {
    Text(section, key, value, missing, Utf8CodePage);
  }

  /// For texts that stand in the file as they are, with quotes and the blanks they begin with.
  void RawField(std::string_view section, std::string_view key, std::string &value);

private:
  TIniRecord(const TIni *in, TIni *out, int codePage) : in_(in), out_(out), codePage_(codePage) {}
  void Text(std::string_view section, std::string_view key, std::string &value, std::string_view missing,
            int codePage) {
    if (out_) out_->WriteString(section, key, EncodeStored(value, codePage));
    else if (const auto stored = in_->Find(section, key)) value = DecodeStored(*stored, codePage);
    else value = std::string(missing);
  }

  const TIni *in_;
  TIni *out_;
  int codePage_;
};
