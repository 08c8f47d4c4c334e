/*
 * Looks up the texts of the interface in an immutable table that all threads share. SetLanguage
 * only notes a choice; LoadLanguage reads and parses that table, puts it in place of the old one
 * and then tells the observers, so the two are called in this order, as InitTrad does. Loc holds
 * its own reference to the present table, follows fallback keys in it and turns "|" into line
 * breaks. Keys that it can't find are gathered for WriteMissingKeys. The mutex isn't recursive, so
 * nothing here may call Loc while holding it.
 */
#include "shared/Loc.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
#include "shared/NameMap.h"
#include "shared/Services.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

namespace {

// The text keeps its "|" as in the file; WithLineBreaks replaces them at each lookup, since HTML
// wants another break. An empty fallback ends the chain.
struct TLocRow {
  std::string text, fallback;
};
using TLocTable = TNameMap<TLocRow>;

// What was selected last, which needn't be loaded: a failed LoadLanguage leaves both this and the
// old table as they are.
struct TLanguageChoice {
  std::string code = "fr", userFile;
};

/// Guards everything below, for moments only: a table is replaced, never changed, so that it is read and
/// made without the lock.
std::mutex locMutex;
// Never null: it begins as an empty table, with which Loc gives back the keys themselves.
std::shared_ptr<const TLocTable> presentTable = std::make_shared<const TLocTable>();
TLanguageChoice languageChoice;
// Atomic, so that SetBritish and LanguageOfValues can do without the mutex.
std::atomic<bool> isBritish = false;
std::set<std::string> missingKeys;
// In order of rising ids, on which TellLanguageObservers relies.
std::vector<std::pair<int, std::function<void()>>> languageObservers;
int lastObserver = 0;

// The caller's reference keeps the table alive when another thread replaces it. FindLocText
// returns views into the table, so the reference must outlive them.
std::shared_ptr<const TLocTable> PresentTable() {
  const std::lock_guard lock(locMutex);
  return presentTable;
}

std::string TableOf(std::string_view language) { return AssetsFolder() + "Loc/" + std::string(language) + ".dat"; }

/// None when a row isn't one. A table of ours that is cut short or holds stray bytes is damaged too; a
/// user's own may have been written by any editor.
std::shared_ptr<TLocTable> ParseTable(std::string_view content, bool usersOwn) {
  // A byte order mark would otherwise become part of the first key.
  if (content.starts_with("\xEF\xBB\xBF")) content.remove_prefix(3);
  if (content.empty() || content.find('\0') != content.npos) return nullptr;
  if (!usersOwn && (!content.ends_with('\n') || !IsValidUtf8(content))) return nullptr;
  auto table = std::make_shared<TLocTable>();
  while (!content.empty()) {
    // A last line without a line end runs to the end of the content; the two std::min calls keep
    // npos and the step behind the line end within it.
    const size_t end = std::min(content.find('\n'), content.size());
    std::string_view line = content.substr(0, end);
    content.remove_prefix(std::min(end + 1, content.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.empty()) continue;
    const size_t text = line.find('\t');
    if (text == 0 || text == line.npos) return nullptr;
    // Without a second TAB the text runs to the end of the line and the fallback is empty: in "a",
    // TAB, "bc" the text begins at 2 and is 4 - 1 - 1 = 2 long. A key that comes twice keeps its
    // last row.
    const size_t fallback = std::min(line.find('\t', text + 1), line.size());
    (*table)[std::string(line.substr(0, text))] = {DecodeMixed(line.substr(text + 1, fallback - text - 1)),
                                                   std::string(line.substr(std::min(fallback + 1, line.size())))};
  }
  return table;
}

/// The row's text or that of its fallback key; none for a key that no row has.
std::optional<std::string_view> FindLocText(const TLocTable &table, std::string_view key) {
  constexpr int longestChain = 8; // rows that fall back to each other end here
  std::string_view text;
  for (int step = 0; step < longestChain; ++step) {
    const auto row = table.find(key);
    // Only the key asked for can be missing; a fallback key without a row serves as the text
    // itself. If "a" is empty and falls back to "b", which has no row, the result is "b".
    if (row == table.end()) return step == 0 ? std::nullopt : std::optional(key);
    text = row->second.text;
    if (!text.empty() || row->second.fallback.empty()) break;
    key = row->second.fallback;
  }
  return text;
}

std::string WithLineBreaks(std::string_view text, std::string_view lineBreak) {
  std::string result;
  result.reserve(text.size());
  for (const char c : text)
    if (c == '|') result += lineBreak;
    else result += c;
  return result;
}

/// One at a time, since each may end itself or others.
void TellLanguageObservers() {
  // Searches anew in each round, because a called function may add or remove observers and so
  // invalidate any iterator. Ids start at 1, so 0 comes before them all; an observer added
  // meanwhile has a higher id and is called in the same walk.
  for (int told = 0;;) {
    std::function<void()> languageChanged;
    {
      const std::lock_guard lock(locMutex);
      const auto next = std::find_if(languageObservers.begin(), languageObservers.end(),
                                     [&](const auto &observer) { return observer.first > told; });
      if (next == languageObservers.end()) return;
      told = next->first;
      // A copy, as the observer may be destroyed during its own call. It is called after the lock
      // is released, because Loc and the observers' constructor and destructor take the same
      // mutex.
      languageChanged = next->second;
    }
    languageChanged();
  }
}

/// What people read of a failed file or connection; empty leaves it to the system.
std::string LocSystemError(int systemError) {
  static constexpr std::array<std::pair<int, const char *>, 18> texts = {{{ENOENT, "qsSystemErrorMissing"},
                                                                          {EACCES, "qsSystemErrorDenied"},
                                                                          {EPERM, "qsSystemErrorDenied"},
                                                                          {EROFS, "qsSystemErrorReadOnly"},
                                                                          {ENOSPC, "qsSystemErrorFull"},
                                                                          {EDQUOT, "qsSystemErrorFull"},
                                                                          {EFBIG, "qsSystemErrorTooLarge"},
                                                                          {EISDIR, "qsSystemErrorIsFolder"},
                                                                          {ENOTDIR, "qsSystemErrorIsFile"},
                                                                          {ENAMETOOLONG, "qsSystemErrorLongName"},
                                                                          {EIO, "qsSystemErrorDevice"},
                                                                          {ENODEV, "qsSystemErrorAway"},
                                                                          {ECONNREFUSED, "qsSystemErrorRefused"},
                                                                          {ETIMEDOUT, "qsSystemErrorTimeout"},
                                                                          {ENETUNREACH, "qsSystemErrorUnreachable"},
                                                                          {EHOSTUNREACH, "qsSystemErrorUnreachable"},
                                                                          {ECONNRESET, "qsSystemErrorCutOff"},
                                                                          {EPIPE, "qsSystemErrorCutOff"}}};
  // Loc gives back the key when no row has it; the comparison keeps such a key from being shown as
  // a message. Nothing is reported as missing, since the system's own text can stand in.
  for (const auto &[error, key] : texts)
    if (error == systemError)
      if (const std::string text = Loc(key, false, false); text != key) return text;
  return "";
}

bool IsServiceKeyCharacter(char c) {
  return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '@' || c == '_';
}

} // namespace

std::string Loc(std::string_view key, bool html, bool report) {
  // An address that the services don't know is looked up in the table like any other key.
  if (key.starts_with('~'))
    if (auto address = FindServiceAddress(key)) return *std::move(address);
  const auto table = PresentTable();
  if (const auto text = FindLocText(*table, key)) return WithLineBreaks(*text, html ? "<br>" : "\r\n");
  if (report && !key.empty()) {
    const std::lock_guard lock(locMutex);
    missingKeys.emplace(key);
  }
  return std::string(key);
}

/// Others than that of the interface are asked for links, of which a page may have thousands.
static std::shared_ptr<TLocTable> OtherTable(std::string_view language) {
  static std::mutex mutex;
  static std::map<std::string, std::shared_ptr<TLocTable>, std::less<>> tables;
  const std::lock_guard lock(mutex);
  // A null table is kept too, so a missing or damaged file isn't read again for each link. The
  // function's own mutex is held while reading, which makes others who ask here wait but not those
  // who call Loc.
  const auto [table, isNew] = tables.try_emplace(std::string(language));
  if (isNew) table->second = ParseTable(ReadFileIfExists(TableOf(language)).value_or(""), false);
  return table->second;
}

std::string LocIn(std::string_view language, std::string_view key) {
  // The present table may be a user's own or have rows changed by SetLocText, so it is preferred
  // to the file of the same language. A key that the other language lacks takes the text of the
  // interface.
  if (language == InterfaceLanguage()) return Loc(key);
  const auto table = OtherTable(language);
  const auto text = table ? FindLocText(*table, key) : std::nullopt;
  return text ? WithLineBreaks(*text, "\r\n") : Loc(key);
}

std::string LocUrl(std::string_view key) {
  const std::string text = Loc(key);
  std::string result;
  // Cuts the text into "~" keys and single characters: "~Abc/x" gives "~Abc", "/" and "x". A lone
  // "~" is copied as it is.
  for (size_t at = 0; at < text.size();) {
    size_t end = at + 1;
    if (text[at] == '~')
      while (end < text.size() && IsServiceKeyCharacter(text[end])) ++end;
    const std::string_view piece = std::string_view(text).substr(at, end - at);
    if (piece.size() > 1) result += Loc(piece, false, false);
    else result += piece;
    at = end;
  }
  // Loc gives an unknown "~" key back unchanged, so a result that still begins with "~" has no
  // address to begin with. One further behind stays in the text.
  return result.starts_with('~') ? "" : result; // there is no such service
}

std::string InterfaceLanguage() {
  const std::lock_guard lock(locMutex);
  return languageChoice.code;
}

std::string LanguageOfValues() {
  const std::string language = InterfaceLanguage();
  // Only dates and numbers differ for the British; the texts still come from the "us" table.
  return language == "us" && isBritish ? std::string(BritishForms) : language;
}

void SetBritish(bool british) { isBritish = british; }

bool IsDayFirstLanguage() { return IsDayFirst(LanguageOfValues()); }

bool HasDecimalComma() { return HasDecimalComma(InterfaceLanguage()); }

std::string ProductTitle() { return Loc("qsProductName"); }

void SetLanguage(std::string_view code, std::string_view userFile) {
  std::string lowerCode(code.empty() ? "fr" : code);
  // The code becomes part of a file name and is compared with "us" and the like, so "DE" must
  // become "de".
  for (char &c : lowerCode) c = LowerLetter(c);
  const std::lock_guard lock(locMutex);
  languageChoice = {std::move(lowerCode), std::string(userFile)};
}

bool InitTrad(const TSettings &settings, std::string_view otherwise) {
  const std::string chosen = settings.ReadString("", "lng"), userFile = settings.ReadString("", "lngFile");
  // Tried in this order until one loads: with "de" and an unreadable file of the user's, "de.dat"
  // comes next, then `otherwise`, then English.
  const std::pair<std::string_view, std::string_view> choices[] = {
      {chosen, userFile}, {chosen, ""}, {otherwise, ""}, {"us", ""}};
  return std::ranges::any_of(choices, [](const auto &choice) {
    // SetLanguage would take an empty code for "fr" and end the search with French. A user's file
    // without a code is therefore passed over as well.
    if (choice.first.empty()) return false;
    SetLanguage(choice.first, choice.second);
    return LoadLanguage();
  });
}

std::string RetreiveInstallLng(const TSettings &settings) { return settings.ReadString("", "InstallLng", "US"); }

bool LoadLanguage() {
  TLanguageChoice choice;
  {
    const std::lock_guard lock(locMutex);
    // Copied, so that the file is read and parsed without holding up those who look up texts.
    choice = languageChoice;
  }
  const bool usersOwn = !choice.userFile.empty();
  std::shared_ptr<TLocTable> table;
  try {
    table = ParseTable(ReadFile(usersOwn ? choice.userFile : TableOf(choice.code)), usersOwn);
  } catch (const EFileError &) {
    return false;
  }
  if (!table) return false;
  {
    const std::lock_guard lock(locMutex);
    presentTable = std::move(table);
  }
  static std::once_flag firstLanguage;
  // Once is enough, since LocSystemError asks Loc anew for each error and so follows later changes
  // of language.
  std::call_once(firstLanguage, [] { SetSystemErrorTexts(LocSystemError); });
  TellLanguageObservers();
  return true;
}

void SetLocText(std::string_view key, std::string_view text) {
  const std::lock_guard lock(locMutex);
  // Copies the whole table, since readers may hold the present one. The lock spans copy and
  // exchange, or a table put in place between them would be lost. A key without a row gets one.
  auto table = std::make_shared<TLocTable>(*presentTable);
  (*table)[std::string(key)].text = text;
  presentTable = std::move(table);
}

void WriteMissingKeys(const std::string &applicationDataFolder) {
  std::string lines;
  {
    const std::lock_guard lock(locMutex);
    // The set holds each key once and in sorted order. The file is written after the lock is
    // released.
    for (const std::string &key : missingKeys) lines += key + "\r\n";
  }
  if (!lines.empty()) WriteFile(applicationDataFolder + "LocErrors.txt", lines);
}

TLanguageObserver::TLanguageObserver(std::function<void()> languageChanged) {
  const std::lock_guard lock(locMutex);
  id_ = ++lastObserver;
  languageObservers.emplace_back(id_, std::move(languageChanged));
}

TLanguageObserver::~TLanguageObserver() {
  const std::lock_guard lock(locMutex);
  std::erase_if(languageObservers, [&](const auto &observer) { return observer.first == id_; });
}
