// The rules of one content, read as a sentence: "City is Portland", "and Age begins with 4".
#pragma once
#include "message/References.h"
#include "shared/Loc.h"
#include "ui/grids/CustomGrille.h"

class TRuleGrid : public TCustomGrille {
  Q_OBJECT
public:
  TRuleGrid();
  /// Rules whose column isn't among the captions are marked. Keeps what is chosen; else the first rule is.
  void Show(const TContenu *content, std::vector<std::string> captions);
  /// The only chosen one; -1 without one.
  int SelectedRule() const { return GetFirstRow() == GetLastRow() ? GetFirstRow() : -1; }

signals:
  void AddWanted();
  void DeleteWanted();
  void EditWanted();
  void JoinWanted();

protected:
  void resizeEvent(QResizeEvent *event) override;
  void paintEvent(QPaintEvent *event) override;

private:
  bool PaintCell(QPainter &painter, const TCol &col, int row, const QRect &area);
  void MouseOver(const TCol *col, int row);
  void SetCaptions();
  TCol *join_, *rule_;
  std::vector<TRegle> rules_;
  std::vector<std::string> captions_;
  bool hasContent_ = false;
  TLanguageObserver language_{[this] { SetCaptions(); }};
};
