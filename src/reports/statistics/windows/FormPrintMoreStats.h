// Which pages of the report are printed or exported together, and with which period.
#pragma once
#include "reports/statistics/ReportDocument.h"
#include "ui/TradForm.h"
#include <map>
#include <set>
#include <vector>

class QCheckBox;
class QComboBox;

class TFormPrintMoreStats : public TTradForm {
  Q_OBJECT
public:
  enum class Purpose { Print, Export };
  /// `periods` are those that the pages show now. Pages that are `empty` can't be chosen.
  TFormPrintMoreStats(Purpose purpose, const std::map<ReportPage, size_t> &periods, const std::set<ReportPage> &empty);

  /// The global page, which the others explain, comes first; the rest in the order of the boxes.
  std::vector<TDocumentPage> Chosen() const;

private:
  struct TChoice {
    ReportPage Page;
    QCheckBox *Box;
    QComboBox *Period; // none for pages without one
  };
  std::vector<TChoice> choices_;
};
