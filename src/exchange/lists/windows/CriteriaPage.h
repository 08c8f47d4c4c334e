// What people did, link by link: ticked ones are looked for, each with how often or when.
#pragma once
#include "reports/LinkResults.h"
#include "reports/ResultCriteria.h"
#include <QWidget>
#include <vector>

class QCheckBox;
class QComboBox;
class QGridLayout;
class QLabel;

class TCriteriaPage : public QWidget {
  Q_OBJECT
public:
  /// Begins with what was chosen last.
  TCriteriaPage(const std::vector<TLinkResult> &links, const TRememberedCriteria &last);
  /// Those that are ticked.
  TCriteria Criteria() const;
  bool HasCriteria() const { return !Criteria().Items.empty(); }
  void Remember(TRememberedCriteria &last) const;

signals:
  void Changed();

private:
  struct TRow {
    int32_t Link;
    QCheckBox *OnOff;
    QComboBox *Kind, *Value;
    QLabel *Times;
    TCriterion Criterion() const;
  };
  QComboBox *MakeJoin(bool all);
  void Add(QGridLayout &grid, const TLinkResult &link, const TRememberedCriteria::TLink &last);
  void Enable(const TRow &row);

  QComboBox *join_;
  std::vector<TRow> rows_;
};
