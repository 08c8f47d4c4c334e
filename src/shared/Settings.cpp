/*
 * Keeps typed settings in memory and in one text file that several processes may write. Reading
 * methods look only at the copy in memory, which Load fills. Each change is applied there at once
 * and also noted in changes_; Store then takes the lock, loads the file again, repeats the noted
 * changes on it and writes the result, so that only what was changed here overrides others.
 * BeginUpdate and EndUpdate hold Store back until the outermost pair is closed.
 */
#include "shared/Settings.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Folders.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdlib>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace {

// Load splits the file at line ends and each line at its first "=", so none of these may stand
// bare in a name: "a=b" is written as a\eb. Quotes need no escape, since ParseSetting takes off
// just the outer two.
std::string EscapeSetting(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    if (c == '\\') escaped += "\\\\";
    else if (c == '\n') escaped += "\\n";
    else if (c == '\r') escaped += "\\r";
    else if (c == '=') escaped += "\\e";
    else escaped += c;
  }
  return escaped;
}

std::string UnescapeSetting(std::string_view text) {
  std::string plain;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\' || i + 1 == text.size()) {
      plain += text[i];
      continue;
    }
    const char code = text[++i];
    // A code without a meaning of its own stands for itself, which also turns a doubled backslash
    // into one.
    plain += code == 'n' ? '\n' : code == 'r' ? '\r' : code == 'e' ? '=' : code;
  }
  return plain;
}

std::string SettingText(const TSettings::TValue &value) {
  // The quotes carry the type: the text 5 is written as "5" and the number as 5, and ParseSetting
  // tells them apart by this.
  if (const auto *text = std::get_if<std::string>(&value)) return "\"" + EscapeSetting(*text) + "\"";
  if (const auto *number = std::get_if<int64_t>(&value)) return std::to_string(*number);
  return std::get<bool>(value) ? "true" : "false";
}

std::optional<TSettings::TValue> ParseSetting(std::string_view text) {
  if (text.size() >= 2 && text.front() == '"' && text.back() == '"')
    return UnescapeSetting(text.substr(1, text.size() - 2));
  if (text == "true" || text == "false") return text == "true";
  int64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The number must fill the whole text: "12x" stops before its end and is no setting, nor is an
  // empty text.
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

/// Keeps other processes from writing the file between our reading and writing it.
class TSettingsLock {
public:
  // Close-on-exec keeps a program started meanwhile from inheriting the handle, and with it the
  // lock. flock waits for the other holder and is called again when a signal breaks the wait;
  // closing the handle releases it.
  explicit TSettingsLock(const std::string &file) : handle_(open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {
    while (handle_ >= 0 && flock(handle_, LOCK_EX) != 0 && errno == EINTR) {
    }
  }
  ~TSettingsLock() {
    if (handle_ >= 0) close(handle_);
  }
  TSettingsLock(const TSettingsLock &) = delete;
  TSettingsLock &operator=(const TSettingsLock &) = delete;

private:
  int handle_;
};

} // namespace

std::string SettingsFile() {
  const char *configuration = std::getenv("XDG_CONFIG_HOME");
  // A relative path in the variable is passed over, as the XDG rules ask, and ".config" in the
  // home folder is used.
  const std::string folder = configuration && *configuration == '/' ? AddEndSlash(configuration)
                                                                    : GetSysFolder(ShellFolder::Home) + ".config/";
  return folder + "Tovarelle/Settings.ini";
}

TSettings::TSettings(const std::string &file) : file_(file) { Load(); }

bool TSettings::Load() {
  const std::string content = ReadFileIfExists(file_).value_or("");
  bool isWhole = true;
  keys_.clear();
  std::string_view text = content;
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(text.size(), line.size() + 1));
    if (line.ends_with('\r')) line.remove_suffix(1); // of somebody's editor
    // A value line can't be taken for a key, even when its name begins with "[": it ends with a
    // quote, a digit or a letter.
    if (line.starts_with('[') && line.ends_with(']')) {
      keys_.push_back({std::string(line.substr(1, line.size() - 2)), {}});
      continue;
    }
    // Without "=" the value is empty, ParseSetting refuses it, and the line counts as damage
    // unless it is blank. So does a value before the first key line, which would belong nowhere.
    const size_t equals = std::min(line.find('='), line.size());
    auto value = ParseSetting(line.substr(std::min(equals + 1, line.size())));
    if (value && !keys_.empty())
      keys_.back().values.emplace_back(UnescapeSetting(line.substr(0, equals)), std::move(*value));
    else isWhole = isWhole && line.empty();
  }
  return isWhole;
}

void TSettings::Store() {
  ForcePath(FolderOf(file_));
  // The lock is on a file of its own because the settings file is replaced by each write, and a
  // lock on the old one would hold nobody back. It must come before Load, or a change written in
  // between would be lost.
  const TSettingsLock lock(file_ + ".lock");
  // Load has dropped the lines it couldn't read, and the write below would lose them for good, so
  // the file is copied first.
  if (!Load()) {
    WritePrivateFile(file_ + ".damaged", ReadFile(file_));
    keptFile_ = file_ + ".damaged";
  }
  for (const TChange &change : changes_) Apply(change);
  std::string text;
  for (const TKey &key : keys_) {
    text += "[" + key.name + "]\n";
    for (const auto &[name, value] : key.values) text += EscapeSetting(name) + "=" + SettingText(value) + "\n";
  }
  WritePrivateFile(file_, text);
  // Cleared only after the write: if that throws, the changes stay noted for the next Store.
  changes_.clear();
}

// The pointer is into keys_ and holds only until the next change or Load.
const TSettings::TValue *TSettings::Find(std::string_view key, std::string_view name) const {
  for (const TKey &known : keys_)
    if (EqualNoCase(known.name, key))
      for (const auto &value : known.values)
        if (EqualNoCase(value.first, name)) return &value.second;
  return nullptr;
}

void TSettings::Apply(const TChange &change) {
  // The key itself or one below it. For "\Options" the first 9 characters are compared with
  // "\Options\", so "\Options\Fonts" goes too but "\Options2" stays.
  const auto isSubKey = [&](const TKey &known) {
    return EqualNoCase(known.name, change.key) ||
           EqualNoCase(known.name.substr(0, change.key.size() + 1), change.key + "\\");
  };
  if (change.name.empty() && !change.value) {
    std::erase_if(keys_, isSubKey);
    return;
  }
  auto key =
      std::find_if(keys_.begin(), keys_.end(), [&](const TKey &known) { return EqualNoCase(known.name, change.key); });
  if (key == keys_.end()) {
    // Erasing from a key that doesn't exist must not create it.
    if (!change.value) return;
    key = keys_.insert(keys_.end(), {change.key, {}});
  }
  const auto value = std::find_if(key->values.begin(), key->values.end(),
                                  [&](const auto &known) { return EqualNoCase(known.first, change.name); });
  if (!change.value) {
    if (value != key->values.end()) key->values.erase(value);
  } else if (value != key->values.end()) value->second = *change.value;
  else key->values.emplace_back(change.name, *change.value);
}

void TSettings::Change(TChange change) {
  // Applied at once so that reads between BeginUpdate and EndUpdate already see it; Store starts
  // from the file again and needs the noted copy.
  Apply(change);
  changes_.push_back(std::move(change));
  if (updating_ == 0) Store();
}

std::optional<std::string> TSettings::FindString(std::string_view key, std::string_view name) const {
  const TValue *value = Find(key, name);
  if (!value || !std::holds_alternative<std::string>(*value)) return std::nullopt;
  return std::get<std::string>(*value);
}

std::string TSettings::ReadString(std::string_view key, std::string_view name, std::string_view missing) const {
  return FindString(key, name).value_or(std::string(missing));
}

int64_t TSettings::ReadInteger(std::string_view key, std::string_view name, int64_t missing) const {
  const TValue *value = Find(key, name);
  // A text isn't converted, even one of digits: the caller gets `missing`. A bool counts as 1 or
  // 0, and ReadBool relies on this.
  if (!value || std::holds_alternative<std::string>(*value)) return missing;
  if (const bool *flag = std::get_if<bool>(value)) return *flag;
  return std::get<int64_t>(*value);
}

bool TSettings::ReadBool(std::string_view key, std::string_view name, bool missing) const {
  return ReadInteger(key, name, missing) != 0;
}

bool TSettings::Has(std::string_view key, std::string_view name) const { return Find(key, name) != nullptr; }

std::vector<std::string> TSettings::Names(std::string_view key) const {
  std::vector<std::string> names;
  for (const TKey &known : keys_)
    if (EqualNoCase(known.name, key))
      for (const auto &value : known.values) names.push_back(value.first);
  return names;
}

void TSettings::Write(std::string_view key, std::string_view name, const TValue &value) {
  Change({std::string(key), std::string(name), value});
}

void TSettings::Erase(std::string_view key, std::string_view name) {
  // A change with neither name nor value means the whole key, so an empty name must not get
  // through from here.
  if (!name.empty()) Change({std::string(key), std::string(name), std::nullopt});
}

void TSettings::EraseKey(std::string_view key) { Change({std::string(key), "", std::nullopt}); }

void TSettings::BeginUpdate() { ++updating_; }

void TSettings::EndUpdate() {
  // Pairs may be nested: only the last EndUpdate stores, and without changes the file isn't
  // touched.
  if (--updating_ == 0 && !changes_.empty()) Store();
}
