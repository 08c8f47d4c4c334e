// The texts that people see, by key, in the language they chose. One table serves the whole process;
// any thread may read it, also while the language changes. Letter case doesn't count in keys.
//
// The tables are "Loc/<language>.dat" among the assets: UTF-8 rows of key TAB text TAB fallback key. Keys
// that begin with "~" are addresses of online services (see Services.h).
#pragma once
#include <array>
#include <functional>
#include <span>
#include <string>
#include <string_view>

class TSettings;

/// The languages of the program in the order in which files number them: French, English, German, Spanish.
inline constexpr std::array<std::string_view, 4> Languages = {"fr", "us", "de", "es"};
/// As pages, servers and libraries name a language: "en" for "us".
constexpr std::string_view CommonLanguageCode(std::string_view language) { return language == "us" ? "en" : language; }

/// The text of a key in the present language; "|" becomes a line break (CR LF, "<br>" with `html`). An
/// empty text takes that of the row's fallback key. A key that no row has gives itself and, with `report`,
/// is noted for "LocErrors.txt".
std::string Loc(std::string_view key, bool html = false, bool report = true);
/// For what others read: in one of `Languages`.
std::string LocIn(std::string_view language, std::string_view key);
/// For labels that show HTML: their line breaks are CR LF too.
inline std::string LocHtml(std::string_view key) { return Loc(key); }
/// Loc with its places ("%s", "%d", "%.1f", "%%") filled in order. Too few values leave a place empty.
/// "%d %(message/messages)" takes the word that the language wants with the number before it.
/// A place in quotation marks takes a name (ShownName), any other a text as it is, with its line breaks.
template <class... TValues> std::string LocFormat(std::string_view key, const TValues &...values);
/// Loc in which every embedded "~" key is replaced by its own text.
std::string LocUrl(std::string_view key);

/// In lower case: "fr", "us", "de", "es" or the code of a user's own table; "fr" before the first SetLanguage.
std::string InterfaceLanguage();
/// The same for dates and numbers, see ValueForms.h: "gb" for English where the desktop isn't American.
std::string LanguageOfValues();
/// To be told at the start; until then English is American.
void SetBritish(bool british);
/// Day before month: French, German, Spanish and British.
bool IsDayFirstLanguage();
/// The first three write "1,5" where others write "1.5".
bool HasDecimalComma();
std::string ProductTitle();

/// At start: selects and loads the language that the person has chosen in the options. Where the settings name none, or one
/// that this version can't read, it is `otherwise`, and English without that.
bool InitTrad(const TSettings &settings, std::string_view otherwise = "us");
/// The language in which the program was installed.
std::string RetreiveInstallLng(const TSettings &settings);

/// Selects the table that LoadLanguage reads.
void SetLanguage(std::string_view code, std::string_view userFile = "");
/// False when the table is missing or damaged; the texts stay as they were.
bool LoadLanguage();
/// Rewrites one row in memory until the next LoadLanguage, for texts that depend on this machine.
void SetLocText(std::string_view key, std::string_view text);
/// Writes the keys that were asked for and missing to "LocErrors.txt" in the folder, when there are any.
void WriteMissingKeys(const std::string &applicationDataFolder);

/// Calls a function after each LoadLanguage that succeeded, on the thread that loaded, as long as it lives.
/// Windows and models that keep texts refresh them there; the oldest observer comes first.
class TLanguageObserver {
public:
  explicit TLanguageObserver(std::function<void()> languageChanged);
  ~TLanguageObserver();
  TLanguageObserver(const TLanguageObserver &) = delete;
  TLanguageObserver &operator=(const TLanguageObserver &) = delete;

private:
  int id_;
};

/// A value for the places of FormatText, which does with a text at hand what LocFormat does by key. Its
/// numbers are written as the language writes them: for people, not for files or servers.
class TFormatValue {
public:
  TFormatValue(std::string_view text) : text_(text) {}
  TFormatValue(const char *text) : text_(text) {}
  TFormatValue(const std::string &text) : text_(text) {}
  TFormatValue(int value) : integer_(value), kind_(Integer) {}
  TFormatValue(long value) : integer_(value), kind_(Integer) {}
  TFormatValue(long long value) : integer_(value), kind_(Integer) {}
  TFormatValue(unsigned value) : integer_(value), kind_(Integer) {}
  TFormatValue(unsigned long value) : integer_(static_cast<long long>(value)), kind_(Integer) {}
  TFormatValue(double value) : real_(value), kind_(Real) {}

private:
  friend std::string FormatText(std::string_view format, const TFormatValue *values, size_t count);
  enum TKind { Text, Integer, Real };
  std::string text_;
  long long integer_ = 0;
  double real_ = 0;
  TKind kind_ = Text;
};
std::string FormatText(std::string_view format, const TFormatValue *values, size_t count);

/// A name that perhaps somebody else has chosen: on one line, without quotation marks, and no longer than people read. Else it
/// could add lines to a question, and tell what to answer.
std::string ShownName(std::string_view name);

/// For a question, a line each; the first ten.
std::string NamesOf(std::span<const std::string> names);
/// For questions in which a stranger could hide one of them behind the others: the window scrolls.
std::string AllNamesOf(std::span<const std::string> names);
/// The same in a sentence.
std::string NamesInLine(std::span<const std::string> names, size_t shown = 10);

template <class... TValues> std::string LocFormat(std::string_view key, const TValues &...values) {
  const TFormatValue list[] = {TFormatValue(values)..., TFormatValue("")};
  return FormatText(Loc(key), list, sizeof...(values));
}
