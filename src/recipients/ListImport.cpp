#include "recipients/ListImport.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "base/Utf8.h"
#include "data/DataContents.h"
#include "recipients/PastedLetter.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/NumberReader.h"
#include "shared/SheetFormulas.h"
#include "shared/Strings.h"
#include "shared/TextImport.h"
#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

namespace {

constexpr size_t SampleLength = 1 << 16, LongestLine = 1 << 20;
constexpr int MostColumns = 1000;

/// Few control characters stand in texts, and never a zero; those of two bytes a character begin with a mark.
bool IsBinary(std::string_view bytes) {
  if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF")) return false;
  const std::string_view sample = bytes.substr(0, SampleLength);
  const auto isControl = [](unsigned char c) {
    return c < ' ' && c != '\t' && c != '\r' && c != '\n' && c != '\f' && c != 0x1A && c != 0x1B;
  };
  const auto controls = static_cast<size_t>(std::count_if(sample.begin(), sample.end(), isControl));
  return sample.find('\0') != std::string_view::npos || controls * 50 > sample.size() ||
         bytes.starts_with("PK\x03\x04") || bytes.starts_with("%PDF-");
}

[[noreturn]] void Refuse(const char *key, const std::string &name) { throw ETovarelle(LocFormat(key, name)); }

void RefuseEndlessLine(std::string_view text, const std::string &name) {
  for (size_t at = 0; text.size() - at > LongestLine;) {
    const size_t end = text.substr(at, LongestLine).find_last_of("\r\n");
    if (end == text.npos) {
      if (text.find_first_of("\r\n") == text.npos) Refuse("qsImportEndlessLine", name);
      const std::string_view before = text.substr(0, at);
      const auto lines = std::max(std::ranges::count(before, '\n'), std::ranges::count(before, '\r'));
      throw ETovarelle(LocFormat("qsImportLongLine", lines + 1, name));
    }
    at += end + 1;
  }
}

/// Old programs end lines with CR alone. Cells may have line feeds then.
void MendLineEnds(std::string &text) {
  if (text.find("\r\n") != text.npos || text.find('\r') == text.npos) return;
  const bool hasFeeds = text.find('\n') != text.npos;
  bool isQuoted = false;
  for (const char c : text)
    if (c == '"') isQuoted = !isQuoted;
    else if (c == '\n' && !isQuoted) return;
  isQuoted = false;
  for (char &c : text)
    if (c == '"') isQuoted = !isQuoted;
    else if (c == '\r' && !(hasFeeds && isQuoted)) c = '\n';
}

// What other programs write around their lists

constexpr std::string_view Separators = "\t;,|";

std::string_view FirstLine(std::string_view text) {
  const std::string_view line = text.substr(0, text.find('\n'));
  return line.ends_with('\r') ? line.substr(0, line.size() - 1) : line;
}

void SkipLine(std::string_view &text) { text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1); }

/// Spreadsheets say their separator in a line of its own, "sep=;".
char TakeSeparatorLine(std::string_view &text) {
  constexpr std::string_view name = "sep=";
  const std::string_view line = FirstLine(text);
  if (!BeginsNoCase(line, name) || line.size() != name.size() + 1) return '\0';
  const char separator = line.back();
  SkipLine(text);
  return separator;
}

bool NamesAddresses(std::string_view line) {
  for (const std::string &field : ParseTokens(line, Separators))
    if (TDataContents::FromHeader(Unquote(Trim(field))) == ContentKind::Email) return true;
  return false;
}

/// A title may name the address of who has made the list among other words.
bool HoldsAddress(std::string_view line) {
  return std::ranges::any_of(ParseTokens(line, Separators), [](const std::string &field) {
    const std::string value = Unquote(Trim(field));
    return IsEmail(value) || (value.ends_with('>') && value.find('@') != value.npos);
  });
}

std::ptrdiff_t CountFilled(std::string_view line) {
  return std::ranges::count_if(ParseTokens(line, Separators),
                               [](const std::string &field) { return !TrimView(Unquote(Trim(field))).empty(); });
}

/// A cell that began within quotes goes on behind this text.
bool EndsWithinCell(std::string_view text) {
  const auto isOpening = [&](size_t quote) {
    return quote == 0 || text[quote - 1] == '\n' || Separators.find(text[quote - 1]) != Separators.npos;
  };
  size_t quote = text.find('"');
  while (quote != text.npos && !isOpening(quote)) quote = text.find('"', quote + 1);
  return quote != text.npos && std::ranges::count(text.substr(quote), '"') % 2;
}

/// Exports often begin with a title and a date. The column of the addresses may have no name.
void SkipTitle(std::string_view &text) {
  constexpr int longestTitle = 10; // lines
  std::string_view rest = text, names;
  for (int line = 0; line < longestTitle && !rest.empty(); ++line, SkipLine(rest)) {
    const std::string_view first = FirstLine(rest);
    if (EndsWithinCell(text.substr(0, static_cast<size_t>(rest.data() - text.data())))) return;
    if (HoldsAddress(first)) {
      if (CountFilled(FirstLine(text)) == 1 && !names.empty() && CountFilled(FirstLine(names)) > 1) text = names;
      return;
    }
    if (NamesAddresses(first)) {
      text = rest;
      return;
    }
    if (CountFilled(first) > 0) names = rest;
  }
}

/// Zeros in front outlive a spreadsheet as a formula: ="0472". Formulas may have failed, or left as texts. Lines without any value are no
/// recipients.
void MendRows(TDataList &list) {
  for (TFieldDef &column : list.Fields()) column.FName = std::string(WithoutTextMark(column.FName));
  std::vector<std::string_view> fields;
  for (const TRow row : list.Rows()) {
    const std::string_view line = row.TabLine();
    if (line.find("=\"") != line.npos || line.find('#') != line.npos || line.find("Err") != line.npos ||
        line.find('\'') != line.npos) {
      row.GetFields(fields);
      for (std::string_view &value : fields)
        if (value.size() > 2 && value.starts_with("=\"") && value.ends_with('"'))
          value = value.substr(2, value.size() - 3);
        else if (IsSheetError(value)) value = "";
        else value = WithoutTextMark(value);
      row.SetFields(fields);
    }
    if (row.IsEmpty()) row.SetFlag(RowFlag::ToDelete, true);
  }
  list.Rows().PackToDelete();
}

/// "Total", and nothing else but numbers.
bool IsSum(std::string_view line) {
  constexpr std::string_view names[] = {"total", "totals", "grand total",   "sum",         "summe",        "gesamt",
                                        "suma",  "somme",  "total general", "gesamtsumme", "total général"};
  std::vector<std::string> cells;
  for (const std::string &cell : ParseTokens(line, "\t"))
    if (std::string value = Trim(cell); !value.empty()) cells.push_back(std::move(value));
  if (cells.size() < 2) return false;
  const std::string name = LowerText(TrimRightChars(cells[0], " :"));
  return std::ranges::find(names, name) != std::end(names) &&
         std::all_of(cells.begin() + 1, cells.end(),
                     [](const std::string &value) { return TNumberReader().Learn(value); });
}

/// Reports end with sums, and with lines of text: who made them, and when.
void DropClosingLines(TDataList &list) {
  if (list.GetfieldCount() < 2) return;
  for (int i = list.GetCount() - 1; i >= 0; --i) {
    const std::string_view line = list.Get(i).TabLine();
    if (line.find_first_of("\t@") != std::string_view::npos && !IsSum(line)) break;
    list.Get(i).SetFlag(RowFlag::ToDelete, true);
  }
  list.Rows().PackToDelete();
}

/// What other programs export beside lists, by how it begins; the texts tell people how to get one.
const char *OtherFormat(std::string_view text) {
  text = TrimView(text.substr(0, SampleLength));
  if (BeginsNoCase(text, "BEGIN:VCARD")) return "qsImportContactCards";
  if (text.starts_with('<') && text.find('>') != std::string_view::npos && !IsEmail(text.substr(1, text.find('>') - 1)))
    return "qsImportWebPage";
  const bool isLdif = BeginsNoCase(text, "dn:") || PosFromNoCase("\ndn:", text) != std::string_view::npos;
  const size_t second = text.empty() ? 0 : std::min(text.find_first_not_of(" \r\n\t", 1), text.size());
  const bool isJson = (text.starts_with('{') || text.starts_with('[')) && second < text.size() &&
                      std::string_view("{[\"}]").find(text[second]) != std::string_view::npos;
  const auto hasLine = [&](std::string_view begin) {
    return BeginsNoCase(text, begin) || PosFromNoCase("\n" + std::string(begin), text) != std::string_view::npos;
  };
  const bool isOfDatabase = hasLine("INSERT INTO ") || hasLine("CREATE TABLE ") || hasLine("COPY public.");
  return isLdif || isJson || isOfDatabase ? "qsImportDataFile" : nullptr;
}

/// For a file whose rows differ so much that no separator makes the same columns of them: the one that most lines have.
char MostUsedSeparator(std::string_view text) {
  constexpr int enough = 50;
  int lines = 0, with[Separators.size()] = {};
  for (; !text.empty() && lines < enough; ++lines) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    for (size_t i = 0; i < Separators.size(); ++i) with[i] += line.find(Separators[i]) != std::string_view::npos;
  }
  const auto most = std::max_element(std::begin(with), std::end(with));
  return *most * 2 > lines ? Separators[static_cast<size_t>(most - with)] : '\0';
}

/// Reading a list takes none of these away, wherever its lines end.
std::ptrdiff_t CountLetters(std::string_view text) {
  return std::ranges::count_if(text, [](unsigned char c) {
    return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || c >= 0x80;
  });
}

/// In which line of this text a row begins: those before it may have several.
int LineOfRow(std::string_view text, const TDataList &rows, int row) {
  int line = 1;
  const auto next = [&] { SkipLine(text), ++line; };
  for (int i = 0; !text.empty(); ++i) {
    std::ptrdiff_t left = CountLetters(rows.Get(i).TabLine());
    while (left > 0 && !text.empty() && !CountLetters(FirstLine(text))) next(); // the end of the row before
    if (i == row) break;
    do {
      left -= CountLetters(FirstLine(text));
      next();
    } while (left > 0 && !text.empty());
  }
  return line;
}

/// Without the last ones that the header doesn't name.
int CountNamedColumns(const TDataList &list) {
  int columns = list.GetfieldCount();
  const std::string unnamed = Loc("qsDTL_ChampStr") + "_";
  while (columns > 1 && list.Fields()[columns - 1].FName == unnamed + std::to_string(columns)) --columns;
  return columns;
}

/// `text` ends with the list. A text editor counts its lines, and a spreadsheet the rows: the address is the same in both.
void CountUnevenRows(TImportedList &imported, std::string_view text, std::string_view list, const std::string &name) {
  const int columns = CountNamedColumns(imported.List);
  int first = -1;
  for (int i = 0; i < imported.List.GetCount(); ++i) {
    const TRow row = imported.List.Get(i);
    if (row.GetfieldCount() <= columns) continue;
    const auto tabs = std::ranges::count(TrimRightChars(row.TabLine(), "\t"), '\t');
    if (tabs >= MostColumns) Refuse("qsImportTooManyColumns", name);
    if (tabs >= columns && !imported.UnevenRows++) first = i;
  }
  if (imported.UnevenRows * 2 > imported.List.GetCount()) imported.UnevenRows = 0; // it is the header that lacks names
  if (!imported.UnevenRows) return;
  TDataList rows; // with the header
  rows.LoadFromText(list, {.Separator = imported.List.GetSplit(), .Header = HeaderLine::Absent});
  if (imported.List.GetFormatFlags() & ffHeader) ++first;
  const auto before = std::ranges::count(text.substr(0, text.size() - list.size()), '\n');
  imported.FirstUneven = std::to_string(before + LineOfRow(list, rows, first));
  for (const std::string &field : ParseTokens(rows.Get(first).TabLine(), "\t"))
    if (IsEmail(field)) {
      imported.FirstUneven += ", " + field;
      break;
    }
}

/// Each row has a line, and what is more was within quotes.
int BreaksInCells(std::string_view text, const TDataList &list) {
  const auto lines = 1 + std::ranges::count(text.substr(0, text.find_last_not_of("\r\n") + 1), '\n');
  const int header = list.GetFormatFlags() & ffHeader ? 1 : 0;
  return std::max(0, static_cast<int>(lines) - list.GetCount() - header);
}

bool IsOneOf(char32_t c, std::u32string_view characters) { return characters.find(c) != characters.npos; }

bool IsLetter(char32_t c) {
  const bool isSign = c >= 0x2000 && c < 0x2C00;
  return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= U'À' && !isSign);
}

bool IsCapital(char32_t c) { return LowerCharacter(c) != c || c == U'Ÿ'; }

/// Files of a Mac or of DOS have letters where Windows-1252 has signs, and some of its rarer letters: "Müller" reads "MŸller",
/// "Köln" "Kšln" or "K”ln", "García" "Garc’a" or "Garc¡a", "Straße" "Stra§e" or
/// "Straáe". `letters` stand before it in the word.
bool IsLetterOfOldFile(int letters, char32_t before, char32_t c, char32_t after) {
  constexpr std::u32string_view vowels = U"aeiouyáéíóúýěůAEIOUYÁÉÍÓÚÝĚŮ", elided = U"uUdDnNlLtT";
  const bool isInside = letters > 0 && IsLetter(after), isBeforeSmall = IsLetter(after) && !IsCapital(after);
  if (c == U'’') { // "aujourd’hui", "dell’Acqua", "Anna’s"
    const bool isElided = IsOneOf(before, elided) && (IsOneOf(after, vowels) || after == 'h' || after == 'H');
    return isInside && letters > 2 && !isElided && !IsOneOf(after, U"sStT");
  }
  if (IsOneOf(c, U"‘“”„–—…§¡")) return isInside && isBeforeSmall;
  if (c == U'€') return isBeforeSmall;
  if (c == U'á') return before == 'a';
  if (IsOneOf(c, U"ŸŠŽŒ")) return letters > 0 && (isBeforeSmall || !IsCapital(before));
  if (IsOneOf(c, U"šž")) return isInside && !IsOneOf(before, vowels) && !IsOneOf(after, vowels);
  return c == U'œ' && letters > 0 && !IsOneOf(after, U"uUtT");
}

/// Names of western Europe in Windows-1252. Files of its neighbours use the same bytes for other letters: "Dvořák" reads
/// "Dvoøák", "Paweł" "Pawe³". There the letters beside it tell.
bool IsWesternCharacter(char32_t before, char32_t c, char32_t after) {
  constexpr std::u32string_view known = U"àâäáæçéèêëíîïñóôöœßúùûüÿÀÂÄÁÆÇÉÈÊËÍÎÏÑÓÔÖŒÚÙÛÜŸåÅýÝšŠžŽ"
                                        U"€«»‘’“”„–—…°ºª¡§½·´\u00A0";
  if (IsOneOf(c, U"ãÃ")) return IsOneOf(after, U"oeOE"); // João, Guimarães
  if (IsOneOf(c, U"õÕ")) return IsOneOf(after, U"eE");   // Simões
  if (IsOneOf(c, U"øØ"))                                 // Søren, Øivind, Bøe
    return !IsOneOf(after, U"aáeéiíouúAÁEÉIÍOUÚ") || (!IsLetter(before) && IsOneOf(after, U"iI"));
  if (IsOneOf(c, U"²³")) return !IsLetter(before) || IsOneOf(before, U"mM");
  return IsOneOf(c, known) || (c == U'¿' && !IsLetter(before));
}

/// Western texts have few of them, and hardly ever three in a row.
bool IsWestern(std::string_view text) {
  int inARow = 0, letters = 0;
  char32_t before = ' ', c = ' ';
  for (const char *at = text.data(), *end = at + text.size(); c;) {
    const char32_t after = at < end ? NextCharacter(at, end) : 0;
    inARow = c < 0x80 ? 0 : inARow + 1;
    if (c >= 0x80 &&
        (inARow > 2 || !IsWesternCharacter(before, c, after) || IsLetterOfOldFile(letters, before, c, after)))
      return false;
    letters = IsLetter(c) ? letters + 1 : 0;
    before = std::exchange(c, after);
  }
  return true;
}

/// Old Unixes have "œ" where Windows-1252 has a fraction: "Sœur" reads "S½ur".
bool HasFractionInWord(std::string_view text) {
  char32_t before = ' ', c = ' ';
  for (const char *at = text.data(), *end = at + text.size(); c;) {
    const char32_t after = at < end ? NextCharacter(at, end) : 0;
    if (IsOneOf(c, U"½¼") && IsLetter(after) && (IsLetter(before) || c == U'¼')) return true;
    before = std::exchange(c, after);
  }
  return false;
}

/// The text of a file whose lines are UTF-8 or Windows-1252 beyond doubt, each for itself: nobody has to be asked.
std::optional<std::string> DecodeWestern(std::string_view bytes) {
  if (IsValidUtf8(bytes)) return std::nullopt;
  constexpr int oldUnix = 28605; // ISO-8859-15
  std::string text;
  text.reserve(bytes.size() + bytes.size() / 16);
  bool isOfUnix = false;
  const auto decode = [&](std::string_view left) {
    text.clear();
    while (!left.empty()) {
      const std::string_view line = left.substr(0, std::min(left.find('\n'), left.size() - 1) + 1);
      left.remove_prefix(line.size());
      std::string decoded = DecodeMixed(line);
      if (decoded != line && !IsWestern(decoded)) return false;
      isOfUnix = isOfUnix || (decoded != line && HasFractionInWord(decoded));
      text += decoded != line && isOfUnix ? DecodeText(line, oldUnix) : decoded;
    }
    return true;
  };
  if (!decode(bytes)) return std::nullopt;
  if (isOfUnix) decode(bytes); // also the lines before
  return text;
}

} // namespace

bool IsSheetError(std::string_view cell) {
  constexpr size_t longest = 16;
  if (cell.size() > longest || !(cell.starts_with('#') || cell.starts_with("Err"))) return false;
  constexpr std::string_view errors[] = {"#DIV/0!", "#N/A",     "#NAME?",   "#NULL!",   "#NUM!",  "#REF!",
                                         "#VALUE!", "#NV",      "#BEZUG!",  "#WERT!",   "#ZAHL!", "#NOM?",
                                         "#NUL!",   "#NOMBRE!", "#VALEUR!", "#NOMBRE?", "#NULO!", "#VALOR!"};
  std::string error(cell);
  for (const char *sign : {" ", "\u00A0", "\u202F", "¡", "¿"}) error = Replace(error, sign, ""); // "#¡REF!", "#REF !"
  return std::ranges::find(errors, error) != std::end(errors) ||
         (error.starts_with("Err:") && IsNumeric(std::string_view(error).substr(4)));
}

TImportedList RecipientsTextImport(std::string text, const std::string &name, char separator) {
  constexpr std::string_view mark = "\xEF\xBB\xBF";
  if (text.starts_with(mark)) text.erase(0, mark.size());
  if (const char *refusal = OtherFormat(text)) Refuse(refusal, name);
  RefuseEndlessLine(text, name);
  MendLineEnds(text);
  if (std::string people = RowsOfLetter(text); !people.empty()) text = std::move(people);
  std::string_view list = text;
  if (!separator) separator = TakeSeparatorLine(list);
  SkipTitle(list);
  TImportedList imported;
  if (!imported.List.LoadFromText(list, {.Separator = separator})) throw ETovarelle(imported.List.LastError());
  if (imported.List.GetfieldCount() == 1)
    if (const char used = MostUsedSeparator(list)) imported.List.LoadFromText(list, {.Separator = used});
  if (imported.List.GetfieldCount() > MostColumns) Refuse("qsImportTooManyColumns", name);
  imported.LineBreaks = BreaksInCells(list, imported.List);
  CountUnevenRows(imported, text, list, name);
  MendRows(imported.List);
  DropClosingLines(imported.List);
  return imported;
}

TImportedList RecipientsFileImport(const std::string &path, TAsk &ask) {
  std::string bytes = ReadFile(path);
  if (IsBinary(bytes)) Refuse("qsImportNoText", FileNameOf(path));
  std::optional<std::string> text = DecodeWestern(bytes);
  if (!text) text = StreamConvertCodePageToUnicode(bytes, false, ask);
  if (!text) throw EAbort();
  bytes = {};
  return RecipientsTextImport(std::move(*text), FileNameOf(path));
}

std::optional<TImportedList> ReadListFile(std::string path, const std::string &start, TAsk &ask) {
  constexpr int64_t longFile = 5'000'000; // shorter ones take a moment only
  if (path.empty()) path = ask.AskFile({.kinds = "Lists,all", .start = start}).value_or("");
  if (path.empty()) return std::nullopt;
  TImportedList imported;
  const auto read = [&] { imported = RecipientsFileImport(path, ask); };
  try {
    if (FileSize(path) < longFile) read();
    else
      ask.RunWithProgress(Loc("qsImportReading"), true, [&](TProgress &progress) {
        read();
        if (!progress.Step(1, 1)) throw EAbort();
      });
  } catch (const EAbort &) {
    return std::nullopt;
  } catch (const ETovarelle &error) {
    ask.Ask({.text = error.what(), .caption = Loc("qsImportCaption"), .picture = Picture::Error});
    return std::nullopt;
  }
  imported.Source = path;
  return imported;
}
