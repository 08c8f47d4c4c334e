// Texts with a separator between the values of a row: UTF-16 with the mark FF FE, which spreadsheets recognise.
#pragma once
#include "exchange/lists/ExportFormats.h"
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class TPluginText : public TDataExportPlugin {
public:
  explicit TPluginText(TExportOptions options);
  /// Adds to a file of the same kind that has these columns, in whatever order.
  void BeginExport(const std::vector<std::string> &names, int64_t rows) override;
  void AddRecord(std::span<const std::string_view> values) override;
  void EndExport() override;

private:
  /// True when it held more than the mark.
  bool CopyOldFile(const std::vector<std::string> &names);
  void FindPlaces(std::string_view oldRows, const std::vector<std::string> &names);
  void AddRecord(std::span<const std::string_view> values, QuoteStyle quotes);
  void AddValue(std::string_view value, QuoteStyle quotes);
  void AddText(std::string_view text);
  void WriteLines();

  const TExportOptions options_;
  const std::string columnSeparator_, rowSeparator_;
  std::array<bool, 256> isSpecial_{}; // bytes with which something begins that needs quotes
  std::u16string text_;               // not written yet
  std::vector<size_t> places_;        // of the values in the lines of an old file
  std::vector<std::string_view> line_;
};
