// The links of the message in a grid: two columns of marks, which a double click sets and clears, the stars of the last
// check, and the addresses with what the check has found.
#pragma once
#include "publishing/MessageLinks.h"
#include "ui/grids/CustomGrille.h"

class TLinksGrid : public TCustomGrille {
  Q_OBJECT
public:
  explicit TLinksGrid(TMessageLinks &links);
  /// After the list, a mark or the language has changed. The same link stays chosen.
  void Refresh();
  /// Asks before people unsubscribe by a link. False when they don't.
  bool ChangeUnsubscribe(int row);

  std::string GetCellText(const TCol &col, int row) const override;

protected:
  void resizeEvent(QResizeEvent *event) override;

private:
  enum TColumn { Address, Tracked, Unsubscribe, Check }; // tags
  const TMessageLink *Link(int row) const;
  bool PaintCell(QPainter &painter, const TCol &col, int row, const QRect &area) const;
  void PaintAddress(QPainter &painter, const TMessageLink &link, int row, const QRect &area) const;
  void DoubleClicked(int column, int row);
  void ShowHint(const TCol *col, int row);
  void FitColumns();

  TMessageLinks &links_;
  std::string chosen_;
};
