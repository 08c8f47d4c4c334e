// Workbooks with one sheet, whose cells are all texts: "01234" and "=1+1" stay what they are.
#pragma once
#include "exchange/lists/ExportFormats.h"

struct lxw_workbook;
struct lxw_worksheet;

class TPluginExcel : public TDataExportPlugin {
public:
  explicit TPluginExcel(TExportOptions options) : options_(std::move(options)) {}
  ~TPluginExcel() override;
  /// Replaces an old workbook with all its sheets.
  void BeginExport(const std::vector<std::string> &names, int64_t rows) override;
  void AddRecord(std::span<const std::string_view> values) override;
  void EndExport() override;

private:
  void Close();
  const TExportOptions options_;
  lxw_workbook *workbook_ = nullptr;
  lxw_worksheet *sheet_ = nullptr;
  uint32_t row_ = 0;
};
