// Looks for a text in a list of people: goes to what it finds while the person types, or marks all of it.
#pragma once
#include "data/SearchOptions.h"
#include <QFrame>

class QComboBox;
class QGridLayout;
class QLineEdit;
class QTimer;
class QToolButton;
class TDataView;

class TSeekBar : public QFrame {
  Q_OBJECT
public:
  explicit TSeekBar(TDataView &grid);
  /// Shows the bar with the keyboard in its field.
  void Open();
  /// The columns have other captions now; the choice stays.
  void PrepareSeekSpaceCombo();
  /// False when nothing was found.
  bool SeekDest(bool fromStart);

signals:
  void Marked();
  void Closed();

protected:
  void keyPressEvent(QKeyEvent *event) override;
  void resizeEvent(QResizeEvent *event) override;

private:
  QComboBox *AddCombo(const char *name);
  /// Columns have come, gone or changed places.
  void FollowColumns();
  void FillSpaces(const QString &chosen, int otherwise);
  TSearchOptions Options(bool fromStart) const;
  bool Marks() const;
  bool CanStart() const;
  void TextChanged();
  void ChoiceChanged();
  void Start();
  void ShowFound(bool found);
  void GoToColumn(const TSearchOptions &options);

  TDataView &grid_;
  QLineEdit *text_;
  QToolButton *go_, *next_;
  QWidget *choices_;
  QGridLayout *rows_;
  QComboBox *space_, *kind_, *action_;
  QTimer *typing_;
  bool isRestoring_ = false, isNarrow_ = false;
  bool isTyped_ = false; // typing has found the row that is chosen
};
