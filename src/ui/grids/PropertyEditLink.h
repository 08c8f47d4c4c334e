// The cell editor of dialogs that pair the columns of two lists: a list of choices over the cell, opened by a click, F2,
// Space or, with EditSelected, as soon as its row is selected.
//
//   const auto editor = new TPropertyEditLink(*tree, 2);
//   editor->Prepare = [this](const QModelIndex &cell) { return ChoicesOf(cell.row()); };
//   editor->Chosen = [this](const QModelIndex &cell, int id) { Choose(cell.row(), id); };
#pragma once
#include <QIcon>
#include <QPointer>
#include <QStyledItemDelegate>
#include <functional>
#include <string>
#include <vector>

class QAbstractItemView;
class QComboBox;

class TPropertyEditLink : public QStyledItemDelegate {
  Q_OBJECT
public:
  /// Known by its number: two choices may have one text.
  struct TChoice {
    int Id = 0;
    std::string Text = {};
    QIcon Picture = {};
  };
  struct TCell {
    std::vector<TChoice> Choices = {}; // none: the cell can't be edited
    int Chosen = 0;
    std::string Hint = {};
  };
  std::function<TCell(const QModelIndex &cell)> Prepare;
  std::function<void(const QModelIndex &cell, int id)> Chosen;

  /// Edits that column of the view, which must be editable.
  TPropertyEditLink(QAbstractItemView &view, int column);
  /// Opens the choices of the selected row, anew when they are open already.
  void EditSelected();
  void EndEdit();

  QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option, const QModelIndex &index) const override;
  void setEditorData(QWidget *, const QModelIndex &) const override {}
  void setModelData(QWidget *editor, QAbstractItemModel *model, const QModelIndex &index) const override;
  void updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option,
                            const QModelIndex &index) const override;

protected:
  bool eventFilter(QObject *object, QEvent *event) override;

private:
  bool BelongsToView(QEvent &event);

  QAbstractItemView &view_;
  const int column_;
  mutable QPointer<QComboBox> list_; // while it is open
};
