// The settings of the user on this machine: values with a type, under keys that read like paths
// ("\Options"). "Missing" and "empty" are kept apart. One file in the user's configuration folder,
// readable only by its owner; each write replaces the file, and keeps what another process wrote meanwhile. One in which
// something can't be read is kept beside it first, as "<name>.damaged".
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

class TSettings {
public:
  using TValue = std::variant<std::string, int64_t, bool>;

  /// `file` is normally SettingsFile(); tests give one of their own.
  explicit TSettings(const std::string &file);

  /// `key` is "" for the product's own key, or a sub-key such as "\Options" or "\Header\Charsets".
  std::optional<std::string> FindString(std::string_view key, std::string_view name) const;
  std::string ReadString(std::string_view key, std::string_view name, std::string_view missing = "") const;
  int64_t ReadInteger(std::string_view key, std::string_view name, int64_t missing = 0) const;
  bool ReadBool(std::string_view key, std::string_view name, bool missing = false) const;
  bool Has(std::string_view key, std::string_view name) const;
  std::vector<std::string> Names(std::string_view key) const;

  void Write(std::string_view key, std::string_view name, const TValue &value);
  void Erase(std::string_view key, std::string_view name);
  void EraseKey(std::string_view key);

  /// Between the two, writes are gathered and stored once.
  void BeginUpdate();
  void EndUpdate();

  const std::string &File() const { return file_; }
  /// Where this object has kept a damaged file; empty without one.
  const std::string &KeptFile() const { return keptFile_; }

private:
  // Format: "[key]" lines, each followed by its values: name=number, name=true, name="text". In names and
  // texts "\\", "\n", "\r" and "\e" (for "=") stand for the characters that would end them.
  using TValues = std::vector<std::pair<std::string, TValue>>;
  struct TKey {
    std::string name;
    TValues values;
  };
  struct TChange {
    std::string key, name;
    std::optional<TValue> value; // none: erased, with no name the whole key
  };
  const TValue *Find(std::string_view key, std::string_view name) const;
  void Change(TChange change);
  void Apply(const TChange &change);
  /// False when it isn't all settings.
  bool Load();
  void Store();

  std::string file_, keptFile_;
  std::vector<TKey> keys_;
  std::vector<TChange> changes_; // not yet stored
  int updating_ = 0;
};

/// The key of the web-address collector, whose value "VessolinaTxt" names the file of collected addresses.
constexpr std::string_view VessolinaRegistryKey = "\\Vessolina";

/// The settings file of the person who runs the program.
std::string SettingsFile();
