// Into which file a list leaves, and what becomes of one that is there already.
#pragma once
#include "exchange/lists/ExportFormats.h"
#include <QWidget>

class QCheckBox;
class QLabel;
class QLineEdit;

class TFilePage : public QWidget {
  Q_OBJECT
public:
  TFilePage(std::string folder, std::string name);
  /// Offers a file name, as long as the person has chosen none.
  void SetFormat(ExportFormat format);
  void Apply(TExportOptions &options) const;
  bool IsOpenedAtEnd() const;
  /// The folder is there.
  bool HasFile() const;
  /// A workbook goes with all its sheets.
  bool ReplacesWorkbook() const;

signals:
  void Changed();

private:
  std::string FileName() const;
  void EnterFileName();
  void Update();

  std::string folder_; // the last one chosen
  const std::string name_;
  ExportFormat format_ = ExportFormat::Text;
  QLineEdit *file_, *table_;
  QLabel *tableLabel_, *news_;
  QCheckBox *erase_, *opens_;
};
