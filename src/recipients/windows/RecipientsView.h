// The recipient list as both of its pages show it: the grid, at its left the groups of its rows, above it the search.
// Marks, groups and order are those of the page's view of the list.
#pragma once
#include "data/CustomDataList.h"
#include <QWidget>

class QTimer;
class TKeyView;
class TRecipientsGrid;
class TSeekBar;
class TWorkspace;

/// What rows are grouped by.
enum class Indexation { None, Domains, Sent, Marks, Greeting, Link };

class TRecipientsView : public QWidget, private TTableListener {
  Q_OBJECT
public:
  TRecipientsView(TWorkspace &workspace, bool forResults);
  ~TRecipientsView() override;
  TRecipientsGrid &Grid() const { return *grid_; }
  TSeekBar &SeekBar() const { return *seekBar_; }
  TKeyView &Keys() const { return *keys_; }

  /// False when there is nothing to group by: then the rows aren't grouped. Whoever cancels keeps the groups of before.
  bool IndexationBtnClick(Indexation by, int linkId = 0);
  Indexation IndexedBy() const { return indexation_; }
  void HideKeyView() { IndexationBtnClick(Indexation::None); }
  void ShowSeek(bool show);
  /// Values have changed: the groups follow soon.
  void RowsEdited();

signals:
  void IndexationChanged();
  /// Once for a burst of changes.
  void MarksChanged();

protected:
  void showEvent(QShowEvent *event) override;
  void hideEvent(QHideEvent *event) override;

private:
  void RowsChanged() override;
  void ColumnsChanged(const std::vector<int> &origins) override;
  int KeyFieldOf(Indexation by, int linkId);
  bool AreGroupsSame() const;
  void DestFileChanged();
  void PaintKey(QPainter &painter, QString &text, bool &drawText, int &offset, const QRect &area) const;

  TWorkspace &workspace_;
  TRecipientsGrid *grid_;
  TSeekBar *seekBar_;
  QWidget *keyPanel_;
  TKeyView *keys_;
  QTimer *marksTimer_, *keysTimer_;
  Indexation indexation_ = Indexation::None;
  int linkId_ = 0, countedRows_ = 0;
  std::vector<std::string> chosenKeys_; // before a refresh
};
