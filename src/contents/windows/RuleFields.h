// One question about people as a sentence to fill in: [City] [is] [Portland].
#pragma once
#include "message/References.h"
#include "shared/Loc.h"
#include <QWidget>
#include <optional>

class QComboBox;
class QLineEdit;
class QStringListModel;
class TConditionalContents;

class TRuleFields : public QWidget {
  Q_OBJECT
public:
  explicit TRuleFields(const TConditionalContents &contents);
  void Show(const TRegle &rule);
  /// None while a column or a comparison is missing.
  std::optional<TRegle> Rule() const;
  void FocusFirstEmpty();

protected:
  bool eventFilter(QObject *object, QEvent *event) override;

signals:
  void Edited();

private:
  void ShowTexts();
  void ColumnChanged();
  void ListValues();
  const TConditionalContents &contents_;
  QComboBox *field_, *kind_;
  QLineEdit *value_;
  QStringListModel *values_;
  bool isAnd_ = true;
  TLanguageObserver language_{[this] { ShowTexts(); }};
};
