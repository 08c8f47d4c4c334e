// The formats in which lists leave, and what people can choose for each. Access isn't among them: nothing here can write
// its files.
#pragma once
#include "exchange/lists/DataExport.h"
#include "exchange/lists/Separators.h"
#include <array>
#include <memory>

enum class ExportFormat : uint8_t { Text, Csv, Dbase3, Dbase4, Excel };
inline constexpr std::array AllExportFormats = {ExportFormat::Text, ExportFormat::Csv, ExportFormat::Excel,
                                                ExportFormat::Dbase3, ExportFormat::Dbase4};

struct TExportOptions {
  std::string FileName = {};
  /// What the file holds already goes. Otherwise texts and dBASE tables are added to; workbooks are always new.
  bool Erase = false;
  bool UpperCase = false; // tables lose the accents of French letters, too

  // Texts: UTF-16 with its mark. A value with a separator or quotes in it stands between double quotes.
  TSeparator ColumnSeparator{SeparatorCode::Tab}, RowSeparator{SeparatorCode::CrLf};
  QuoteStyle Quotes = QuoteStyle::None;
  bool Header = true;

  // Tables
  int MaxLength = 128;        // dBASE: of each column
  bool DosCharSet = false;    // dBASE IV: code page 850, as dBASE III always has, otherwise Windows-1252
  std::string TableName = {}; // the sheet; that of the file when it is empty
};
constexpr int LongestDbaseText = 254;

struct TExportFormatInfo {
  const char *Name;      // key of what people read
  const char *Extension; // with its dot
  const char *Kinds;     // of the file dialog
  bool IsText, IsDbase;
};
const TExportFormatInfo &InfoOf(ExportFormat format);

/// CSV files have ";" and CR LF, whatever the options say.
std::unique_ptr<TDataExportPlugin> MakeExportPlugin(ExportFormat format, TExportOptions options);

/// "Export" of "/a/Export.2.txt".
std::string MakeTableName(std::string_view path);
/// Names that databases take: "M_" and the plain letters and digits, each once.
std::vector<std::string> BuildTableFields(const std::vector<std::string> &names, size_t maxLength);
/// Capital letters, those of French without their accents.
std::string UnaccentUpperCase(std::string_view text);
