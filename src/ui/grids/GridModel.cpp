#include "ui/grids/GridModel.h"
#include "shared/Loc.h"
#include "ui/grids/CustomGrille.h"

TGridModel::TGridModel(TCustomGrille &grid) : QAbstractTableModel(&grid), grid_(grid) {}

QVariant TGridModel::data(const QModelIndex &index, int role) const {
  const TCol *col = grid_.ColOfSection(index.column());
  if (!col || index.row() >= filled_ || grid_.IsBehind()) return {};
  if (role == Qt::CheckStateRole && grid_.IsCheckCol(*col))
    return grid_.IsChecked(*col, index.row()) ? Qt::Checked : Qt::Unchecked;
  const bool isText = role == Qt::EditRole || (role == Qt::DisplayRole && col->GetVisible()); // else it would be spoken
  if (isText && !grid_.IsCheckCol(*col)) return QString::fromStdString(grid_.GetCellText(*col, index.row()));
  return {};
}

bool TGridModel::setData(const QModelIndex &index, const QVariant &value, int role) {
  const TCol *col = grid_.ColOfSection(index.column());
  if (!col) return false;
  if (role == Qt::CheckStateRole) grid_.SetChecked(*col, index.row(), value.toInt() == Qt::Checked);
  else grid_.SetCellText(*col, index.row(), value.toString().toStdString());
  emit dataChanged(index, index);
  return true;
}

QVariant TGridModel::headerData(int section, Qt::Orientation orientation, int role) const {
  if (role != Qt::DisplayRole && role != Qt::AccessibleTextRole) return {};
  if (orientation == Qt::Vertical) return section + 1;
  const TCol *col = grid_.ColOfSection(section);
  if (col && !col->GetVisible()) return {};
  if (role == Qt::AccessibleTextRole && col && col->Caption.empty() && grid_.IsCheckCol(*col))
    return QString::fromStdString(Loc("qsDTL_Marked"));
  return col ? QString::fromStdString(col->Caption) : QString();
}

Qt::ItemFlags TGridModel::flags(const QModelIndex &index) const {
  Qt::ItemFlags flags = Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemNeverHasChildren;
  const TCol *col = grid_.ColOfSection(index.column());
  if (!col || !grid_.CanChange(*col)) return flags;
  return flags | (grid_.IsCheckCol(*col) ? Qt::ItemIsUserCheckable : Qt::ItemIsEditable);
}

void TGridModel::SetRows(int rows) {
  filled_ = rows;
  if (rows > rows_) {
    beginInsertRows({}, rows_, rows - 1);
    rows_ = rows;
    endInsertRows();
  } else if (rows < rows_) {
    beginRemoveRows({}, rows, rows_ - 1);
    rows_ = rows;
    endRemoveRows();
  }
}

void TGridModel::InsertSection(int section, const std::function<void()> &change) {
  beginInsertColumns({}, section, section);
  change();
  ++columns_;
  endInsertColumns();
}

void TGridModel::RemoveSection(int section, const std::function<void()> &change) {
  beginRemoveColumns({}, section, section);
  change();
  --columns_;
  endRemoveColumns();
}
