// In which format a list leaves, and how it is written there.
#pragma once
#include "exchange/lists/ExportFormats.h"
#include "reports/EventRule.h"
#include <QWidget>
#include <optional>

class QCheckBox;
class QComboBox;
class QLabel;
class QSpinBox;
class TAsk;
class TSeparatorBox;

class TFormatPage : public QWidget {
  Q_OBJECT
public:
  /// `hasEvents`: the list tells who opened and clicked. `hasSql`: it can go into a database of the company.
  TFormatPage(TAsk &ask, bool hasEvents, bool hasSql);
  /// None for that database.
  std::optional<ExportFormat> Format() const;
  TExportOptions Options() const;
  TEventExport Events() const;
  /// Two separators are the same, which was told.
  bool IsRefused() const;

signals:
  void FormatChanged();

private:
  enum class Side { Columns, Dates };
  QWidget *MakeTextOptions();
  QWidget *MakeTableOptions();
  QWidget *MakeEvents();
  void Update();
  /// CSV files have their own, and show them.
  void ShowSeparators(bool ofCsv);
  /// Dates that are separated like columns can't be told from them: the last change is taken back.
  void VerifySeparator(Side changed);

  TAsk &ask_;
  QComboBox *format_, *quotes_, *events_;
  TSeparatorBox *columns_, *rows_, *dates_;
  QLabel *lengthLabel_, *datesLabel_;
  QSpinBox *length_;
  QCheckBox *header_, *upperCase_, *dos_;
  QWidget *text_, *table_, *eventGroup_;
  TSeparator lastColumns_, lastDates_;
  struct TSeparators {
    TSeparator Columns, Rows;
  };
  std::optional<TSeparators> ofTexts_; // while those of CSV files are shown
};
