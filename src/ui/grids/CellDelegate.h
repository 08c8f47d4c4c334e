// Draws and edits the cells of a grid.
#pragma once
#include <QPointer>
#include <QStyledItemDelegate>

class TCustomGrille;

class TCellDelegate : public QStyledItemDelegate {
  Q_OBJECT
public:
  explicit TCellDelegate(TCustomGrille &grid);
  QWidget *Editor() const { return editor_; }

  void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override;
  QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option, const QModelIndex &index) const override;
  void setEditorData(QWidget *editor, const QModelIndex &index) const override;
  void setModelData(QWidget *editor, QAbstractItemModel *model, const QModelIndex &index) const override;
  bool editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
                   const QModelIndex &index) override;

protected:
  bool eventFilter(QObject *editor, QEvent *event) override;

private:
  bool SelectBeside(int step);
  bool LeavesCell(const QEvent &event);
  void PaintCheck(QPainter &painter, const QStyleOptionViewItem &option, const class TCol &col, bool checked) const;
  TCustomGrille &grid_;
  mutable QPointer<QWidget> editor_;
  bool byMouse_ = false; // the cell is edited by a click
  bool byTab_ = false;   // the keyboard came to the grid with the Tab key, and leaves with it
};
