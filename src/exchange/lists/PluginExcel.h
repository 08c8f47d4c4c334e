// Workbooks with one sheet. Amounts and dates are such for the spreadsheet too; "01234" and "=1+1" stay what they are.
#pragma once
#include "exchange/lists/CellReader.h"
#include "exchange/lists/ExportFormats.h"

struct lxw_format;
struct lxw_workbook;
struct lxw_worksheet;

class TPluginExcel : public TDataExportPlugin {
public:
  explicit TPluginExcel(TExportOptions options) : options_(std::move(options)) {}
  ~TPluginExcel() override;
  bool Learns() const override { return true; }
  void BeginLearning(const std::vector<TFieldDef> &columns) override;
  void Learn(std::span<const std::string_view> values) override;
  /// Replaces an old workbook with all its sheets.
  void BeginExport(const std::vector<std::string> &names, int64_t rows) override;
  void AddRecord(std::span<const std::string_view> values) override;
  void EndExport() override;

private:
  void Close();
  void Prepare(uint16_t column);
  /// False for a value that stays text.
  bool WriteValue(uint16_t column, std::string_view value);
  struct TColumn {
    TCellReader Reader;
    TCellReader::Kind Kind = TCellReader::Kind::Text;
    lxw_format *Format = nullptr, *OfDays = nullptr; // some of the dates may have no time
  };
  std::vector<TColumn> columns_;
  const TExportOptions options_;
  lxw_workbook *workbook_ = nullptr;
  lxw_worksheet *sheet_ = nullptr;
  uint32_t row_ = 0;
};
